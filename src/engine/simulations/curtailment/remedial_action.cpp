#include "engine/simulations/curtailment/remedial_action.hpp"

#include <algorithm>

#include "engine/simulations/contingencies/flow_sensitivities.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

bool may_shed(const GeneratorData& machines, const std::vector<GeneratorRole>& roles, std::size_t i) {
  return roles[i].sheds && machines.active[i] && machines.srap_p[i] > 0.0 && machines.p[i] > 0.0;
}

namespace {

arma::vec find_available_power(const NumericalCircuit& circuit, const std::vector<GeneratorRole>& roles) {
  const GeneratorData& machines = circuit.generator_data;
  arma::vec power(circuit.bus_data.nbus, arma::fill::zeros);
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    if (may_shed(machines, roles, i)) power[machines.bus_idx[i]] += machines.p[i];
  }
  return power;
}

/// Lowers the machines of each bus alike.
void shed(NumericalCircuit& circuit, const std::vector<GeneratorRole>& roles, const arma::vec& power) {
  const arma::vec available = find_available_power(circuit, roles);
  GeneratorData& machines = circuit.generator_data;
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    if (!may_shed(machines, roles, i)) continue;
    const auto bus = machines.bus_idx[i];
    machines.p[i] *= 1.0 - std::min(power[bus] / available[bus], 1.0);
  }
}

}  // namespace

bool finds_remedial_action(OverloadJudge judge, NumericalCircuit circuit, NumericPowerFlowResults results,
                           const std::vector<GeneratorRole>& roles, const PowerFlowOptions& options) {
  constexpr int most_rounds = 6;  // the first is linear, the others correct it
  for (int round = 0; round < most_rounds; ++round) {
    arma::vec flows(judge.rates.n_elem);
    for (std::size_t k = 0; k < flows.n_elem; ++k) {
      const std::complex<double> S = flow_at_stronger_end(results, k);
      flows[k] = std::copysign(std::abs(S), S.real());
    }
    const arma::vec none(flows.n_elem, arma::fill::zeros);
    const arma::vec loading = flows / judge.rates;
    std::optional<FlowSensitivities> sensitivities;
    ContingencyResultsReport report;
    arma::vec used(circuit.bus_data.nbus, arma::fill::zeros);
    judge.judge({.position = 0,
                 .name = "",
                 .base_flow = none,
                 .base_loading = none,
                 .flow = flows,
                 .loading = loading,
                 .sensitivity =
                     [&](const arma::uvec& branches) {
                       if (!sensitivities) sensitivities.emplace(circuit, results, options);
                       return sensitivities->of(branches);
                     },
                 .available_power = find_available_power(circuit, roles)},
                report, used);
    if (report.size() == 0) return true;
    const auto is_relieved = [](const ContingencyTableEntry& row) { return row.msg_ov == "Overload acceptable"; };
    if (!std::ranges::all_of(report.entries, is_relieved)) return false;
    judge.srap_max_power -= arma::accu(used);
    shed(circuit, roles, used);
    results = multi_island_pf_nc(circuit, options, start_from(circuit, results.V));
    if (!results.converged) return false;
  }
  return false;
}

}  // namespace zelk
