#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// What a grid without a solution can't carry. open_power.cpp begins with the equations.
struct OpenPower {
  double size = 0.0;  // MVA
  arma::vec slopes;   // MVA per MW that enters at each bus
};

/// Looks for the state that leaves least open, from the voltages `V` on.
OpenPower find_open_power(const NumericalCircuit& nc, PowerFlowOptions options, const arma::cx_vec& V);

}  // namespace zelk
