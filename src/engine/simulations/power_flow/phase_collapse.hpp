#pragma once

#include <optional>

#include "engine/simulations/power_flow/formulations/phase_circuit.hpp"

namespace zelk {

/// Where the loads of a circuit grow together, from nothing to their size, until the voltages collapse.
struct PhaseCollapse {
  double share;     // of their size
  arma::uword bus;  // with the lowest phase
};

/// Says why a circuit has no solution. Nothing where it carries all of its loads, or none. V0 is a point to start from.
/// Usual term: loadability limit.
std::optional<PhaseCollapse> find_collapse(const PhaseCircuit& circuit, const arma::cx_vec& V0);

}  // namespace zelk
