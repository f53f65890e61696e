/*
 * Checks the analytic derivatives of a nonlinear program against finite differences of its own
 * functions. Slopes of f, g and h come from evaluate, while the Hessian is held against slopes of
 * the Lagrangian's gradient, which is itself built from the analytic first derivatives. Lambda and
 * mu need one entry per row of g and h.
 */
#pragma once

#include <doctest/doctest.h>

#include "engine/simulations/opf/nonlinear/nonlinear_program.hpp"

namespace zelk::test {

/// Holds gradient, Jacobians and Hessian at x against central differences, twice: the second time they are filled into
/// the patterns of the first.
inline void check_derivatives(NonlinearProgram& program, const arma::vec& x, const arma::vec& lambda,
                              const arma::vec& mu) {
  constexpr double step = 1e-6;
  constexpr double tolerance = 1e-6;
  NlpDerivatives elsewhere;
  program.differentiate(program.start(), lambda, mu, elsewhere);
  NlpDerivatives at_x;
  program.differentiate(x, lambda, mu, at_x);
  // An entry that happens to be zero at one point must still be stored there, or the pattern would
  // depend on x.
  CHECK(at_x.H.n_nonzero == elsewhere.H.n_nonzero);
  CHECK(at_x.Jg.n_nonzero == elsewhere.Jg.n_nonzero);
  CHECK(at_x.Jh.n_nonzero == elsewhere.Jh.n_nonzero);

  const auto holds = [&](const arma::vec& slope, const arma::vec& expected) {
    // Absolute near zero, relative for large values: 1e-6 is allowed at an expected 0, about 1e-4
    // at 100.
    return arma::all(arma::abs(slope - expected) <= tolerance * (1.0 + arma::abs(expected)));
  };
  // Lambda and mu stay fixed while the point moves, so the slope of this along x(i) is column i of
  // H.
  const auto gradient_of_lagrangian = [&](const arma::vec& point) {
    NlpDerivatives d;
    program.differentiate(point, lambda, mu, d);
    return arma::vec(d.df + d.Jg.t() * lambda + d.Jh.t() * mu);
  };
  const arma::mat Jg(at_x.Jg);
  const arma::mat Jh(at_x.Jh);
  const arma::mat H(at_x.H);
  for (std::size_t i = 0; i < x.n_elem; ++i) {
    CAPTURE(i);
    arma::vec ahead = x;
    arma::vec behind = x;
    ahead[i] += step;
    behind[i] -= step;
    NlpFunctionValues after;
    NlpFunctionValues before;
    program.evaluate(ahead, after);
    program.evaluate(behind, before);
    CHECK((after.f - before.f) / (2.0 * step) == doctest::Approx(at_x.df[i]).epsilon(tolerance));
    CHECK(holds((after.g - before.g) / (2.0 * step), Jg.col(i)));
    CHECK(holds((after.h - before.h) / (2.0 * step), Jh.col(i)));
    CHECK(holds((gradient_of_lagrangian(ahead) - gradient_of_lagrangian(behind)) / (2.0 * step), H.col(i)));
  }
}

}  // namespace zelk::test
