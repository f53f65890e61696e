#pragma once

#include <doctest/doctest.h>

#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

namespace zelk::test {

/// Moves every unknown away from the flat start and holds the Jacobian there against central differences, twice: the
/// second one is filled into the pattern of the first.
inline void check_jacobian_away_from_start(PfFormulationTemplate& formulation, double distance) {
  arma::vec x = formulation.get_x();
  for (std::size_t i = 0; i < x.n_elem; ++i) x[i] += distance * std::sin(static_cast<double>(i + 1));
  formulation.set_x(x);
  const arma::mat J(formulation.compute_J());
  const arma::sp_mat again = formulation.compute_J();
  CHECK(arma::abs(arma::mat(again) - J).max() < 1e-12 * arma::abs(J).max());
  REQUIRE(J.n_rows == J.n_cols);
  REQUIRE(J.n_cols == formulation.x_names().size());
  REQUIRE(J.n_rows == formulation.fx_names().size());
  constexpr double h = 1e-6;
  for (std::size_t i = 0; i < x.n_elem; ++i) {
    arma::vec ahead = x;
    arma::vec behind = x;
    ahead[i] += h;
    behind[i] -= h;
    const arma::vec slope = (formulation.compute_fx(ahead) - formulation.compute_fx(behind)) / (2.0 * h);
    const arma::vec off = arma::abs(slope - J.col(i)) / (1.0 + arma::abs(J.col(i)));
    INFO(formulation.x_names()[i], " in ", formulation.fx_names()[off.index_max()]);
    CHECK(off.max() < 1e-6);
  }
}

}  // namespace zelk::test
