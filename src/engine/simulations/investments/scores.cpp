// The scores of a power flow, all of them to be as small as possible:
//
//     losses         sum of the active losses of branches, HVDC lines and converters
//     overload       sum of max(|S| / rate - 1, 0) overload_cost         over the branches that have a rating, with
//                                                                        the power S at the end that carries more
//     voltage        sum of (how far |V| is beyond Vmin or Vmax) cost_v   over the buses in service
//     voltage angle  sum of (how far arg V is beyond its limits) cost_a   over the buses in service

#include "engine/simulations/investments/scores.hpp"

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "engine/simulations/power_flow/branch_flow.hpp"

namespace zelk {

namespace {

double beyond(double value, double low, double high) { return std::max({low - value, value - high, 0.0}); }

double overload_score(const PassiveBranchData& branches, const NumericPowerFlowResults& results) {
  double score = 0.0;
  for (std::size_t i = 0; i < branches.nelm; ++i) {
    if (!(branches.rates[i] > 0.0)) continue;
    const double loading = std::abs(flow_at_stronger_end(results, i)) / branches.rates[i];
    score += std::max(loading - 1.0, 0.0) * branches.overload_cost[i];
  }
  return score;
}

}  // namespace

void log_failure(Logger& logger, const char* message, const std::string& combination, const std::string& value,
                 const Logger& study) {
  logger.add_warning(message, combination, value);
  std::ranges::copy_if(study.entries, std::back_inserter(logger.entries),
                       [](const LogEntry& entry) { return entry.severity == LogSeverity::Error; });
}

bool is_scored_by_power_flow(InvestmentsEvaluationObjectives type) {
  return type == InvestmentsEvaluationObjectives::PowerFlow ||
         type == InvestmentsEvaluationObjectives::TimeSeriesPowerFlow;
}

std::vector<std::string> objective_names(InvestmentsEvaluationObjectives type) {
  if (is_scored_by_power_flow(type)) {  // Promise: "voltage module_score"
    return {"losses score",        "overload score",  "voltage module_score",
            "voltage angle score", "financial score", "Technical score"};
  }
  if (type == InvestmentsEvaluationObjectives::OptimalPowerFlow ||
      type == InvestmentsEvaluationObjectives::TimeSeriesOptimalPowerFlow) {
    return {"Average nodal price", "CAPEX", "OPEX", "Load shedding", "Generation shedding", "Fuel usage"};
  }
  throw std::runtime_error("Unsupported investment objective type");
}

arma::vec::fixed<4> score_power_flow(const NumericalCircuit& circuit, const NumericPowerFlowResults& results) {
  const BusData& buses = circuit.bus_data;
  double voltage = 0.0;
  double angle = 0.0;
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    const auto stands_for = circuit.branches_reduced ? static_cast<std::size_t>(circuit.bus_map[i]) : i;
    if (!buses.active[stands_for]) continue;
    voltage += beyond(std::abs(results.V[i]), buses.Vmin[i], buses.Vmax[i]) * buses.cost_v[i];
    angle += beyond(std::arg(results.V[i]), buses.angle_min[i], buses.angle_max[i]) * buses.cost_a[i];
  }
  const double losses =
      (arma::accu(results.losses) + arma::accu(results.losses_hvdc)).real() + arma::accu(results.losses_vsc);
  return {losses, overload_score(circuit.passive_branch_data, results), voltage, angle};
}

}  // namespace zelk
