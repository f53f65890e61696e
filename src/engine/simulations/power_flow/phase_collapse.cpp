/*
 * Bisects for the largest share of the loads at which Newton's method still converges, and names
 * the bus with the lowest phase there. Each trial scales the loads anew from the untouched circuit
 * and starts from the voltages of the last share that was carried.
 */
#include "engine/simulations/power_flow/phase_collapse.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"

namespace zelk {

namespace {

arma::uword find_lowest_bus(const PhaseCircuit& circuit, const arma::cx_vec& V) {
  // Nodes that are no phase get an infinite size, so that a phase wins over them.
  const auto size = [&](arma::uword node) { return circuit.is_phase(node) ? std::abs(V[node]) : HUGE_VAL; };
  return *std::ranges::min_element(circuit.free, {}, size) / conductors;
}

}  // namespace

std::optional<PhaseCollapse> find_collapse(const PhaseCircuit& circuit, const arma::cx_vec& V0) {
  constexpr double precision = 1e-3;  // of the loads
  PhaseCircuit grown = circuit;
  PfBasicFormulation3Ph formulation(grown, V0);
  const auto carries = [&](double share) {
    for (std::size_t i = 0; i < circuit.loads.size(); ++i) {
      grown.loads[i].S = share * circuit.loads[i].S;
      grown.loads[i].I = share * circuit.loads[i].I;
    }
    Logger silent;
    return newton_raphson(formulation, {.max_iter = 25}, silent).converged;
  };
  double carried = 0.0;
  double too_much = 1.0;
  arma::cx_vec V = V0;
  // The gap starts at 1 and halves each round; 1/1024 is the first value below the precision, so
  // there are ten trials.
  while (too_much - carried > precision) {
    const double share = std::midpoint(carried, too_much);
    formulation.restart(V);
    if (carries(share)) {
      carried = share;
      V = formulation.V();
    } else {
      too_much = share;
    }
  }
  // too_much is still 1 only if every trial was carried. The full load itself has not been tried
  // until then, and decides.
  if (carried == 0.0 || (too_much == 1.0 && carries(too_much))) return std::nullopt;
  return PhaseCollapse{carried, find_lowest_bus(circuit, V)};
}

}  // namespace zelk
