#pragma once

#include <armadillo>
#include <string>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// All objectives of a combination that cannot stand. Whatever reaches it is as bad.
constexpr double penalty = 1e12;

/// What a solver's tolerance leaves open of an objective, as a share of its largest value.
constexpr double solver_noise = 1e-6;

/// What a study makes of a combination, and what it has to say.
struct Score {
  arma::rowvec objectives;
  Logger log;
};

/// Adds that no study solves a combination, and the study's errors: whatever else it has tried would fill pages.
void log_failure(Logger& logger, const char* message, const std::string& combination, const std::string& value,
                 const Logger& study);

/// Whether an investments evaluation scores by power flows, and not by optimal power flows.
bool is_scored_by_power_flow(InvestmentsEvaluationObjectives type);

/// What each column of the objectives means. Refuses a kind of objectives that no study stands behind.
std::vector<std::string> objective_names(InvestmentsEvaluationObjectives type);

/// Losses in MW, and what overloads, voltages and voltage angles beyond their limits cost.
arma::vec::fixed<4> score_power_flow(const NumericalCircuit& circuit, const NumericPowerFlowResults& results);

}  // namespace zelk
