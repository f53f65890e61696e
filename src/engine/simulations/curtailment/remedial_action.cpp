/*
 * Checks by repeated power flows whether machines that shed power after an outage can end its
 * overloads. Each round picks buses by how they affect the overloaded flows, turns the power they
 * shed into partial losses of their machines, compiles the circuit anew with the losses of all
 * rounds and solves it again. The caller learns only whether that works, not what was shed.
 */
#include "engine/simulations/curtailment/remedial_action.hpp"

#include <algorithm>

#include "engine/simulations/contingencies/flow_sensitivities.hpp"
#include "engine/simulations/contingencies/overloads.hpp"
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
void shed(const NumericalCircuit& circuit, const std::vector<GeneratorRole>& roles, const arma::vec& power,
          std::vector<DeviceLoss>& losses) {
  const arma::vec available = find_available_power(circuit, roles);
  const GeneratorData& machines = circuit.generator_data;
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    const auto bus = machines.bus_idx[i];
    if (!may_shed(machines, roles, i) || power[bus] == 0.0) continue;
    // Every machine of a bus that may shed keeps the same share of its power: where 30 of 120 MW
    // are asked, 0.75 remains. The reliefs of several branches add up and may ask for more than
    // the bus has, hence the cap at 1.
    losses.push_back({.device = {static_cast<std::int64_t>(i), DeviceKindCode::Generator},
                      .remaining = 1.0 - std::min(power[bus] / available[bus], 1.0)});
  }
}

}  // namespace

bool finds_remedial_action(const CurtailmentStudy& study, const StepCompiler& compiler, const Outage& outage,
                           const PassiveBranchData& branches, NumericalCircuit circuit,
                           NumericPowerFlowResults results) {
  constexpr int most_rounds = 6;  // the first is linear, the others correct it
  double most_power = 1400.0;     // MW
  std::vector<DeviceLoss> losses;
  const arma::uvec monitored = branches.get_flagged_branch_indices();
  const arma::vec ratings = branches.contingency_rates.elem(monitored);
  const arma::vec protection = branches.protection_rates.elem(monitored);
  for (int round = 0; round < most_rounds && results.converged; ++round) {
    const arma::vec flows = directed(flows_at_stronger_ends(results).elem(monitored));
    // These are positions among the monitored branches, not branch numbers: flows and ratings take
    // them as they are, the sensitivities need them looked up in monitored.
    const arma::uvec overloaded = arma::find(as_solved * arma::abs(flows) > ratings);
    if (overloaded.is_empty()) return true;
    // Shedding sets in after the outage, so a flow above its protection rating ends the search,
    // even if an earlier round brought it about.
    if (arma::any(as_solved * arma::abs(flows) > protection)) return false;
    const arma::mat sensitivity = FlowSensitivities(circuit, results, study.power_flow).of(monitored.elem(overloaded));
    const std::vector<Shed> able = find_able(find_available_power(circuit, study.roles));
    arma::vec used(circuit.bus_data.nbus, arma::fill::zeros);
    for (arma::uword i = 0; i < overloaded.n_elem; ++i) {
      const auto sheds = find_relief(flows[overloaded[i]], (1.0 - clearance) * ratings[overloaded[i]],
                                     sensitivity.cols(arma::uvec{i, overloaded.n_elem + i}), able,
                                     study.options.srap_top_n, most_power);
      if (sheds.empty()) return false;
      for (const auto& [bus, power] : sheds) used[bus] += power;
    }
    most_power -= arma::accu(used);
    shed(circuit, study.roles, used, losses);
    // The losses of all rounds are applied to the outage afresh; only the voltages carry over, as
    // the start of the next power flow.
    circuit = compile_without(compiler, outage, losses);
    results = multi_island_pf_nc(circuit, study.power_flow, start_from(circuit, results.V));
  }
  return false;
}

}  // namespace zelk
