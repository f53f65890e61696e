#pragma once

#include "engine/simulations/power_flow/formulations/phase_circuit.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"

namespace zelk {

/// How far the loads of a circuit can grow together, from nothing to their size.
struct LoadGrowth {
  double part;     // of their size, 1 when the circuit carries them all
  arma::cx_vec V;  // there
  std::int64_t iterations;
};

/// Follows the voltages while the loads grow. Where they end short of their size, the voltages collapse: the circuit
/// has no solution that a grid could come to.
/// Usual term: continuation power flow.
LoadGrowth grow_loads(const PhaseCircuit& circuit, const SolverSettings& settings);

}  // namespace zelk
