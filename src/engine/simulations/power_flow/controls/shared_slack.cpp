#include "engine/simulations/power_flow/controls/shared_slack.hpp"

#include <cmath>

namespace zelk {

SharedSlack::SharedSlack(const IslandProblem& problem, arma::vec P_links)
    : P_links_(std::move(P_links)), Sbase_(problem.circuit.Sbase) {
  arma::vec installed(problem.S.n_elem, arma::fill::zeros);
  const auto add = [&](const GeneratorData& machines) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      if (machines.active[i] && machines.bus_idx[i] >= 0) installed(machines.bus_idx[i]) += machines.installed_p[i];
    }
  };
  add(problem.circuit.generator_data);
  add(problem.circuit.battery_data);
  installed_ = arma::accu(installed);
  if (installed_ > 0.0 && std::isfinite(installed_)) parts_ = installed / installed_;
}

bool SharedSlack::act(IslandProblem& problem, const SolvedState& state) {
  const arma::uvec& vd = problem.indices.vd;
  const double delivered = arma::accu(arma::real(state.Scalc.elem(vd))) - arma::accu(P_links_(vd));
  const double missing = delivered - P_ * arma::accu(parts_(vd));
  if (std::abs(missing) <= state.noise) return false;

  // Losses change with P. The secant through the last two points foresees it.
  const double slope = (missing - last_missing_) / (P_ - last_P_);
  const double step = missing / (slope > -2.0 && slope < -0.5 ? -slope : 1.0);
  last_P_ = P_;
  last_missing_ = missing;
  P_ += step;
  problem.S += arma::conv_to<arma::cx_vec>::from(parts_ * step);
  return true;
}

}  // namespace zelk
