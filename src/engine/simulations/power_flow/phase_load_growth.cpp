// With all loads times s, a solution of s = 1 is looked for on the way from s = 0. A step that Newton's method does not
// follow, or after which a phase stands far from where it was, is tried again with half its length.

#include "engine/simulations/power_flow/phase_load_growth.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"

namespace zelk {

namespace {

PhaseCircuit with_loads(const PhaseCircuit& circuit, double part, const arma::cx_vec& V0) {
  PhaseCircuit grown = circuit;
  for (PhaseLoad& load : grown.loads) {
    load.S *= part;
    load.I *= part;
  }
  grown.V0 = V0;
  return grown;
}

double largest_move(const PhaseCircuit& circuit, const arma::cx_vec& from, const arma::cx_vec& to) {
  double largest = 0.0;
  for (const auto node : circuit.free) {
    if (circuit.is_phase(node)) largest = std::max(largest, std::abs(to[node] - from[node]));
  }
  return largest;
}

}  // namespace

LoadGrowth grow_loads(const PhaseCircuit& circuit, const SolverSettings& settings) {
  constexpr double smallest_step = 1e-3;
  constexpr double near = 0.1;
  LoadGrowth growth{.part = 0.0, .V = circuit.V0, .iterations = 0};
  double step = 0.1;
  while (growth.part < 1.0 && step >= smallest_step) {
    const double part = std::min(1.0, growth.part + step);
    const PhaseCircuit grown = with_loads(circuit, part, growth.V);
    PfBasicFormulation3Ph formulation(grown);
    Logger silent;
    const SolverOutcome outcome = newton_raphson(formulation, settings, silent);
    growth.iterations += outcome.iterations;
    if (outcome.converged && largest_move(circuit, growth.V, formulation.V()) < near) {
      growth.part = part;
      growth.V = formulation.V();
      step *= 2.0;
    } else {
      step /= 2.0;
    }
  }
  return growth;
}

}  // namespace zelk
