/*
 * Wraps a program so that each limit gets a variable s of its own, appended to x after the
 * program's variables. The limits double: first h - s, then -s, and the Jacobian keeps that order
 * of rows. Values and derivatives come from the wrapped program and are scaled or extended here.
 */
#include "engine/simulations/opf/nonlinear/relaxed_limits.hpp"

namespace zelk {

namespace {

constexpr double weight = 1e-6;  // so small that no cost makes a breach worth its while

}  // namespace

RelaxedLimits::RelaxedLimits(NonlinearProgram& program, const arma::vec& start)
    : program_(program), n_variables_(start.n_elem) {
  constexpr double to_spare = 0.1;  // a solver starts within all limits
  NlpFunctionValues values;
  // Evaluated once at the start to learn how many limits and equations there are.
  program.evaluate(start, values);
  n_limits_ = values.h.n_elem;
  // A limit at 0.3 gets s = 0.4 and one at -2 gets 0.1, so both h - s and -s start at -0.1 or
  // less.
  start_ = arma::join_cols(start, arma::clamp(values.h, 0.0, arma::datum::inf) + to_spare);
  Jg_.restart(values.g.n_elem, start_.n_elem);
  Jh_.restart(2 * n_limits_, start_.n_elem);
  H_.restart(start_.n_elem, start_.n_elem);
}

void RelaxedLimits::evaluate(const arma::vec& x, NlpFunctionValues& values) {
  const arma::vec s = breaches(x);
  program_.evaluate(variables(x), values);
  values.f = 1.0 + weight * values.f + arma::accu(s);
  values.h = arma::join_cols(values.h - s, -s);
}

void RelaxedLimits::differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu,
                                  NlpDerivatives& derivatives) {
  // weight f + λᵀg + μᵀh = weight (f + (λ/weight)ᵀg + (μ/weight)ᵀh)
  program_.differentiate(variables(x), lambda / weight, mu.head(n_limits_) / weight, derivatives_);
  derivatives.df = arma::join_cols(weight * derivatives_.df, arma::vec(n_limits_, arma::fill::ones));
  Jg_.begin();
  Jh_.begin();
  H_.begin();
  for_each_entry(derivatives_.Jg, [&](arma::uword i, arma::uword j, double value) { Jg_.add(i, j, value); });
  for_each_entry(derivatives_.Jh, [&](arma::uword i, arma::uword j, double value) { Jh_.add(i, j, value); });
  // Scaling back undoes the division of the multipliers. The Jacobians aren't scaled, as only the
  // objective carries the weight, and s is linear, so it adds nothing to H.
  for_each_entry(derivatives_.H, [&](arma::uword i, arma::uword j, double value) { H_.add(i, j, weight * value); });
  for (arma::uword k = 0; k < n_limits_; ++k) {
    Jh_.add(k, n_variables_ + k, -1.0);
    Jh_.add(n_limits_ + k, n_variables_ + k, -1.0);
  }
  derivatives.Jg = Jg_.end();
  derivatives.Jh = Jh_.end();
  derivatives.H = H_.end();
}

}  // namespace zelk
