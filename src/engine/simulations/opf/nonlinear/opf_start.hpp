#pragma once

#include "engine/simulations/opf/nonlinear/opf_model.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

// Where the AC optimal power flow may start other than from its flat start.

namespace zelk {

/// Voltages and the power fed into each bus, per unit. The dispatchable generators of a bus share what the others
/// leave.
OpfPoint opf_point_of(const OpfModel& model, const arma::cx_vec& V, const arma::cx_vec& S);

/// The flat start with other powers: together the units deliver what the loads take, each the same share of what it
/// can.
OpfPoint balanced_point(const OpfModel& model);

/// The solution of a power flow of the island.
OpfPoint opf_point_of(const OpfModel& model, const NumericPowerFlowResults& solution);

}  // namespace zelk
