/*
 * Predicts the flows after an outage from those of the solved intact grid, without a new power
 * flow, or gives the reason why they do not follow linearly. The constructor settles what rules
 * out every outage, and `why_not_linear` looks at the single one. `flows_after` then finds the
 * parts into which the grid falls, balances the lost powers within them and superposes the effects
 * on the intact flows. It leaves factors and parts in the given `OutageFactors`, which
 * `slack_feeds_after` and `sensitivity` read, so it has to run before them.
 */
#include "engine/simulations/contingencies/linear_outages.hpp"

#include <algorithm>
#include <array>
#include <ranges>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/start_voltages.hpp"
#include "engine/core/unlimited.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

// Shares have to agree to the last digit, because `flows_after` reuses its factors only while the
// parts compare equal.
bool OutagePart::operator==(const OutagePart& other) const {
  return is_live == other.is_live && std::ranges::equal(buses, other.buses) &&
         std::ranges::equal(balancing, other.balancing) && std::ranges::equal(shares, other.shares);
}

namespace {

constexpr Reason in_dc_grid = "Part of a DC grid fails";
constexpr Reason changes_voltage = "A voltage changes on which the power of a load depends";

/// The buses whose active power depends on their voltage.
Bits find_voltage_dependence(const NumericalCircuit& nc) {
  Bits depends(nc.bus_data.nbus);
  const LoadData& loads = nc.load_data;
  for (std::size_t k = 0; k < loads.nelm; ++k) {
    // Only real parts count, as reactive power has no place in the DC power flow. A load with a
    // purely reactive current still counts as constant.
    const bool is_constant = loads.I[k].real() == 0.0 && loads.Y[k].real() == 0.0;
    if (loads.active[k] && loads.bus_idx[k] >= 0 && !is_constant) depends[loads.bus_idx[k]] = true;
  }
  const ShuntData& shunts = nc.shunt_data;
  for (std::size_t k = 0; k < shunts.nelm; ++k) {
    if (shunts.active[k] && shunts.bus_idx[k] >= 0 && shunts.Y[k].real() != 0.0) depends[shunts.bus_idx[k]] = true;
  }
  return depends;
}

/// Whether the set points of a converter alone say how much active power it hands on.
bool keeps_power(const VscData& converters, std::size_t k) {
  using enum ConverterControlType;
  // One control has to settle the DC side or the active power, the other the AC voltage or the
  // reactive power, in either slot. P_ac with Q_ac passes, two controls of the first kind do not,
  // and neither does an angle droop, which is in no list.
  const auto is_pair = [](ConverterControlType one, ConverterControlType other) {
    return std::ranges::contains(std::array{Vm_dc, P_dc, P_ac, P_dc_droop}, one) &&
           std::ranges::contains(std::array{Vm_ac, Q_ac, Q_droop}, other);
  };
  return is_pair(converters.control1[k], converters.control2[k]) ||
         is_pair(converters.control2[k], converters.control1[k]);
}

}  // namespace

// The circuit comes by value, so the caller's converters stay in service. Without them, the grids
// that only converters join become islands of their own, and power lost on one side is not
// balanced on the other.
NumericalCircuit part_at_converters(NumericalCircuit nc) {
  nc.share_structure(nullptr);
  nc.vsc_data.active.zeros();
  return nc;
}

std::shared_ptr<const LinearNetwork> make_outage_network(const NumericalCircuit& nc) {
  if (!arma::any(nc.vsc_data.active)) return std::make_shared<const LinearNetwork>(nc);
  return std::make_shared<const LinearNetwork>(part_at_converters(nc));
}

// `nc_` reads `results` before `results_` takes it over, and `followers_` is built from `nc_`,
// `results_` and `network_`. Members are initialised in the order of their declaration, so that
// order has to stay.
LinearStep::LinearStep(const NumericalCircuit& nc, NumericPowerFlowResults results,
                       std::shared_ptr<const LinearNetwork> network, const PowerFlowOptions& options)
    : nc_(results.circuit_after_controls(nc)),
      results_(std::move(results)),
      network_(std::move(network)),
      followers_(nc_, results_, *network_, options),
      distributed_slack_(options.distributed_slack),
      ignores_single_buses_(options.ignore_single_node_islands),
      flows_(arma::real(flows_at_stronger_ends(results_))),
      P_(arma::real(nc_.get_power_injections())),
      sources_(find_sources(nc_)),
      follows_voltage_(nc_.bus_data.nbus),
      joins_areas_(nc_.bus_data.nbus),
      sets_start_voltage_(nc_.passive_branch_data.nelm) {
  // Only the flows of the DC power flow change linearly to the last digit.
  if (options.solver_type == SolverType::DC) follows_voltage_ = find_voltage_dependence(nc_);
  // `describe` refuses a part that needs a new reference and contains one of the buses marked
  // here.
  for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
    if (nc_.vsc_data.active[k] && nc_.vsc_data.T[k] >= 0) joins_areas_[nc_.vsc_data.T[k]] = true;
  }
  for (const AngleFollowers::Device& device : followers_.devices()) {
    if (device.element.kind == DeviceKindCode::Hvdc) joins_areas_[device.F] = joins_areas_[device.T] = true;
  }
  // This reads `follows_voltage_` and `followers_`, so it can only run once both are filled.
  for_all_ = look_at_grid(options.solver_type);

  const std::vector<StartTap> start = find_start_taps(nc_.passive_branch_data);
  for (std::size_t bus = 0; bus < start.size(); ++bus) {
    const bool is_free = follows_voltage_[bus] && !nc_.bus_data.is_vm_controlled[bus];
    // Where nothing holds the voltage, a load that depends on it sees the start voltage. If that
    // is disputed, losing the branch that decides it would change the load, so `why_not_linear`
    // refuses this branch.
    if (is_free && start[bus].is_disputed) sets_start_voltage_[start[bus].branch] = true;
  }
}

std::expected<arma::vec, Reason> LinearStep::flows_after(const Outage& outage, OutageFactors& factors) const {
  const NetworkOutage& rest = factors.outage;
  if (const Reason reason = why_not_linear(outage)) return std::unexpected(reason);
  if (!rest.is_accurate()) return std::unexpected("The remaining network is nearly singular");
  if (!outage.units.empty() && !rest.parts.empty()) {
    return std::unexpected("The outage splits an island and takes other devices with it");
  }
  arma::vec installed = nc_.bus_data.installed_power;
  // This also takes the failed machines out of `installed`, from which `find_parts` derives the
  // shares of the slack. It has to come first.
  arma::vec P = lost_power(outage, installed);
  // Machines that share the imbalance share what HVDC lines lose more, too.
  const bool may_lose_more = distributed_slack_ && !followers_.devices().empty();
  // When only branches fail and no island splits, no power is missing anywhere. The list of parts
  // can stay empty, and `balance` then changes nothing.
  const bool moves_power_alone = outage.units.empty() && rest.parts.empty() && !may_lose_more;
  const auto parts = moves_power_alone ? std::vector<OutagePart>() : find_parts(rest, installed);
  if (!parts) return std::unexpected(parts.error());
  add_lost_links(*parts, P);

  // Makes each column of powers sum to zero within a part. If 30 MW are missing and the shares are
  // 0.25 and 0.75, `missing` is -30 and the two buses feed in 7.5 and 22.5 MW more. A live part
  // without balancing buses is left to the references of the network.
  const auto balance = [&](arma::mat powers) {
    for (const OutagePart& part : *parts) {
      if (!part.is_live) {
        powers.rows(part.buses).zeros();
      } else if (!part.balancing.is_empty()) {
        const arma::rowvec missing = arma::sum(powers.rows(part.buses), 0);
        powers.rows(part.balancing) -= part.shares * missing;
      }
    }
    return powers;
  };
  // The factors depend on the parts through `balance`. They are kept from one call to the next and
  // made again when the parts have changed.
  if (factors.per_MW.is_empty() || factors.parts != *parts) {
    // A transfer between the two ends of a branch sums to zero, so it needs balancing only where
    // the outage splits an island and the ends lie in different parts.
    const arma::mat angles = rest.parts.empty() ? rest.transfer_angles() : rest.angles(balance(rest.lost_transfers()));
    factors.per_MW = network_->flows(angles);
    factors.parts = *parts;
  }
  // Each failed branch adds its column times the flow that it carried before: 80 MW and a factor
  // of 0.25 give 20 MW more.
  arma::vec flows = flows_ + factors.per_MW * flows_.elem(rest.branches);
  if (!followers_.devices().empty()) {
    const arma::vec lost = rest.lost_transfers() * flows_.elem(rest.branches) + P;
    // The devices' own losses of power depend on the angles, which depend on these losses in turn.
    // `after` therefore gets a function that balances the powers for any losses it tries.
    const auto effect = followers_.after(rest, outage, [&](const arma::vec& losses) { return balance(lost - losses); });
    if (!effect) return std::unexpected("A device with angle droop reaches or leaves its limit");
    flows += effect->flows;
    // The flows in `effect` are added already. The losses go into P, so that the next step spreads
    // them together with the other lost powers.
    P -= effect->losses;
  }
  if (!P.is_zero()) flows += network_->flows(rest.angles(balance(P)));
  // This has to follow all additions: `network_->flows` still knows the failed branches and gives
  // them a flow from the angles at their ends.
  flows.elem(outage.branches).zeros();
  for (const OutagePart& part : *parts) {
    if (part.is_live) continue;
    Bits is_dead(nc_.bus_data.nbus);
    for (const auto bus : part.buses) is_dead[bus] = true;
    for (std::size_t k = 0; k < flows.n_elem; ++k) {
      // A conducting branch that remains has both ends in the same part, so its F bus decides.
      // Without the test of b, branches that do not conduct would be judged by the placeholder bus
      // 0.
      if (network_->b[k] != 0.0 && is_dead[network_->F[k]]) flows[k] = 0.0;
    }
  }
  return flows;
}

/// A bus feeds in what its branches carry away, and what the loads and links ask for that are left there.
std::vector<SlackFeed> LinearStep::slack_feeds_after(const Outage& outage, const OutageFactors& factors,
                                                     const arma::vec& flows) const {
  std::vector<SlackFeed> feeds = results_.slack_feeds;
  for (const OutagePart& part : factors.parts) {
    for (const auto bus : part.balancing) feeds[bus].is_slack = true;
  }
  for (std::size_t k = 0; k < flows.n_elem; ++k) {
    if (network_->b[k] == 0.0) continue;
    // A bus has to feed in more when more flows away. If a flow rises from 50 to 70 MW, the F bus
    // gains 20 MW and the T bus loses 20 MW.
    feeds[network_->F[k]].power += flows[k] - flows_[k];
    feeds[network_->T[k]].power -= flows[k] - flows_[k];
  }
  // Machines are kept out of the lost powers: their missing output already shows in the changed
  // flows, or other machines at the same bus replace it. They lower `most` instead, and only when
  // they fail entirely.
  Outage others;
  for (const DeviceLoss& unit : outage.units) {
    const bool is_battery = unit.device.kind == DeviceKindCode::Battery;
    if (!is_battery && unit.device.kind != DeviceKindCode::Generator) {
      others.units.push_back(unit);
      continue;
    }
    const GeneratorData& machines = is_battery ? nc_.battery_data : nc_.generator_data;
    const auto k = unit.device.position;
    if (!unit.is_off || !machines.active[k] || machines.bus_idx[k] < 0) continue;
    feeds[machines.bus_idx[k]].most -= distributed_slack_ ? unlimited_power : machines.pmax[k];
  }
  // `lost_power` asks for this copy but leaves it as it is, since `others` contains no machines.
  arma::vec installed = nc_.bus_data.installed_power;
  arma::vec lost = lost_power(others, installed);
  add_lost_links(factors.parts, lost);
  // A positive entry means that less is drawn at the bus. If a load of 30 MW fails, the bus has to
  // feed in 30 MW less than its flows alone suggest.
  for (std::size_t bus = 0; bus < feeds.size(); ++bus) feeds[bus].power -= lost[bus];
  return feeds;
}

/// What balances the part of the branch balances what enters there, and no other part notices.
arma::mat LinearStep::sensitivity(const Outage& outage, const OutageFactors& factors,
                                  const arma::uvec& branches) const {
  arma::mat change = followers_.sensitivity(factors.outage, outage, branches);
  std::vector<OutagePart> parts = factors.parts;
  // `flows_after` leaves the list empty when only power moves between branches. A power that
  // enters at a bus is still balanced by the machines that share the slack, so the parts are
  // needed here after all.
  if (parts.empty() && distributed_slack_) {
    parts = find_parts(factors.outage, nc_.bus_data.installed_power).value_or(std::vector<OutagePart>());
  }
  for (arma::uword i = 0; i < branches.n_elem; ++i) {
    const auto bus = static_cast<arma::uword>(nc_.passive_branch_data.F[branches[i]]);
    const auto part = std::ranges::find_if(parts, [&](const auto& p) { return std::ranges::contains(p.buses, bus); });
    if (part == parts.end()) continue;
    // A copy, because the column is overwritten while its old values are still read. Buses outside
    // the part keep the zeros.
    const arma::vec whole = change.col(i);
    change.col(i).zeros();
    for (const arma::uword k : part->buses)
      change(k, i) = whole[k] - arma::dot(part->shares, whole.elem(part->balancing));
  }
  // Merged buses each get the row of the bus that stands for them in `bus_map`.
  return nc_.branches_reduced ? arma::mat(change.rows(arma::conv_to<arma::uvec>::from(nc_.bus_map))) : change;
}

// What else may change

Reason LinearStep::look_at_grid(SolverType solver) const {
  // A null result leaves the decision to the single outage. Otherwise the reason found here holds
  // for each of them.
  if (!results_.converged) return "The intact grid has no solution";
  if (results_.flows_are_controlled) return "A control may change the flows when something fails";
  const auto is_solved_by_others = [](const ConvergenceReport& island) {
    if (island.attempts.empty()) return false;
    // Only the last attempt counts, as an island may have been tried with several methods.
    const SolverType method = island.attempts.back().method;
    return method != SolverType::DC && method != SolverType::NoSolver;
  };
  if (solver == SolverType::DC && std::ranges::any_of(results_.reports, is_solved_by_others)) {
    return "The DC power flow has no solution: another solver takes its place";
  }
  for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
    if (nc_.vsc_data.active[k] && !keeps_power(nc_.vsc_data, k))
      return "The power of a converter depends on the AC grid";
  }
  const auto regulates_elsewhere = [&](const auto& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      const auto own = units.bus_idx[k];
      const auto target = units.controllable_bus_idx[k];
      if (!units.active[k] || !units.controllable[k] || own < 0 || target < 0 || own == target) continue;
      // `follows_voltage_` is only filled for the DC solver. With others no bus is marked and
      // remote regulation rules nothing out.
      if (follows_voltage_[own] || follows_voltage_[target]) return true;
    }
    return false;
  };
  if (regulates_elsewhere(nc_.generator_data) || regulates_elsewhere(nc_.battery_data) ||
      regulates_elsewhere(nc_.shunt_data)) {
    return "An outage can change which unit regulates a remote bus";
  }
  if (!distributed_slack_) return nullptr;
  // Balanced powers leave nothing for a single reference to take up. Between several references
  // power could still flow, although the machines have already shared the imbalance.
  const auto has_several = [](const LinearNetwork::Island& island) { return island.references.n_elem > 1; };
  if (std::ranges::any_of(network_->islands, has_several)) return "Several slack buses share the imbalance";
  const auto joins_islands = [&](const AngleFollowers::Device& device) {
    return network_->island_of_bus[device.F] != network_->island_of_bus[device.T];
  };
  if (std::ranges::any_of(followers_.devices(), joins_islands)) return "An HVDC line with angle droop joins AC areas";
  return nullptr;
}

Reason LinearStep::why_not_linear(const Outage& outage) const {
  if (for_all_) return for_all_;
  const PassiveBranchData& branches = nc_.passive_branch_data;
  for (const auto k : outage.branches) {
    // A branch that was out of service before changes nothing by failing.
    if (!branches.active[k]) continue;
    if (branches.is_closed_switch(k)) return "A switch opens between buses that it has merged";
    if (nc_.bus_data.is_dc[branches.F[k]]) return in_dc_grid;
    const ActiveBranchData& taps = nc_.active_branch_data;
    const auto regulated = taps.tap_controlled_buses[k];
    const bool sets_voltage = taps.tap_module_control_mode[k] == TapModuleControl::Vm && regulated >= 0;
    if (sets_voltage && follows_voltage_.at(regulated)) return changes_voltage;
    if (sets_start_voltage_[k]) return changes_voltage;
  }
  for (const DeviceLoss& unit : outage.units) {
    if (const Reason reason = why_not_linear(unit)) return reason;
  }
  return nullptr;
}

/// Without a slack bus in the data, the units decide which bus is the reference.
bool LinearStep::is_at_set_reference(arma::sword bus) const {
  // A bus outside the solved islands has no references to look at, so its own type in the data
  // decides.
  if (network_->island_of_bus[bus] < 0) return nc_.bus_data.bus_types[bus] == BusMode::Slack;
  const arma::uvec& references = network_->islands[network_->island_of_bus[bus]].references;
  // This asks the types in the data. Those in `network_->types` also contain slack buses that an
  // island has chosen for itself, and such a choice may turn out differently once a unit is gone.
  return std::ranges::all_of(references, [&](auto i) { return nc_.bus_data.bus_types[i] == BusMode::Slack; });
}

Reason LinearStep::why_not_linear(const DeviceLoss& unit) const {
  const auto k = static_cast<std::size_t>(unit.device.position);
  const auto at = [&](arma::sword bus, bool holds_voltage) -> Reason {
    // A unit without a bus takes nothing along.
    if (bus < 0) return nullptr;
    if (nc_.bus_data.is_dc[bus]) return in_dc_grid;
    if (!is_at_set_reference(bus)) return "Without a slack bus the units decide which bus is the reference";
    // A unit that only loses a share of its power still holds its voltage. One that fails lets go
    // of it, which matters where a load depends on that voltage.
    return unit.is_off && holds_voltage && follows_voltage_[bus] ? changes_voltage : nullptr;
  };
  const auto why = [&](const auto& units) { return at(units.bus_idx[k], units.controllable[k]); };
  switch (unit.device.kind) {
    case DeviceKindCode::Generator:
      return why(nc_.generator_data);
    case DeviceKindCode::Battery:
      return why(nc_.battery_data);
    case DeviceKindCode::Shunt:
      return why(nc_.shunt_data);
    case DeviceKindCode::Load:
      if (unit.is_off && nc_.load_data.is_slack[k]) return "An external grid fails that is a slack bus";
      return why(nc_.load_data);
    case DeviceKindCode::Hvdc: {
      if (!unit.is_off) return "An HVDC line carries less";
      const Reason reason = at(nc_.hvdc_data.F[k], true);
      // Both ends are treated as holding their voltage, whatever the line's controls are.
      return reason ? reason : at(nc_.hvdc_data.T[k], true);
    }
    default:
      return "There are no outage factors for such a device";
  }
}

// Power that the buses lose, as a change of what enters them

arma::vec LinearStep::lost_power(const Outage& outage, arma::vec& installed) const {
  // Positive entries mean that more enters the bus than before: a generator that fed in 100 MW
  // leaves -100, a load of 40 MW leaves +40.
  arma::vec P(nc_.bus_data.nbus, arma::fill::zeros);
  const auto add = [&](arma::sword bus, double power) {
    if (bus >= 0) P[bus] += power;
  };
  for (const DeviceLoss& unit : outage.units) {
    const auto k = static_cast<std::size_t>(unit.device.position);
    const double lost = unit.lost_share();
    const auto lose = [&](const GeneratorData& machines, const arma::vec& output) {
      if (!machines.active[k] || machines.bus_idx[k] < 0) return;
      // A machine that fails takes away its solved output, which may differ from its set point.
      // One that is reduced loses a share of the set point: half of p = 80 MW gives -40.
      add(machines.bus_idx[k], -lost * (unit.is_off ? output[k] : machines.p[k]));
      if (unit.is_off) installed[machines.bus_idx[k]] -= machines.installed_p[k];
    };
    const auto voltage = [&](arma::sword bus) { return bus < 0 ? 0.0 : std::abs(results_.V[bus]); };
    if (unit.device.kind == DeviceKindCode::Generator) {
      lose(nc_.generator_data, results_.gen_p);
    } else if (unit.device.kind == DeviceKindCode::Battery) {
      lose(nc_.battery_data, results_.battery_p);
    } else if (unit.device.kind == DeviceKindCode::Load && nc_.load_data.active[k]) {
      const LoadData& loads = nc_.load_data;
      const double Vm = unit.is_off ? voltage(loads.bus_idx[k]) : 0.0;  // only constant power is scaled
      // With Vm = 0 the terms of current and admittance vanish. For a load that fails with real
      // parts S = 10, I = 5, Y = 4 at Vm = 1.1, the bus gains 10 + (5 + 4.4) · 1.1 = 20.34 MW.
      add(loads.bus_idx[k], lost * (loads.S[k] + (loads.I[k] + loads.Y[k] * Vm) * Vm).real());
    } else if (unit.device.kind == DeviceKindCode::Shunt && nc_.shunt_data.active[k]) {
      const double Vm = voltage(nc_.shunt_data.bus_idx[k]);
      add(nc_.shunt_data.bus_idx[k], lost * nc_.shunt_data.Y[k].real() * Vm * Vm);
    } else if (unit.device.kind == DeviceKindCode::Hvdc) {
      // Sf and St are what the line draws from its two buses. A line that takes 100 MW and
      // delivers 98 has St = -98, so its loss adds 100 at one end and removes 98 at the other.
      add(nc_.hvdc_data.F[k], results_.Sf_hvdc[k].real());
      add(nc_.hvdc_data.T[k], results_.St_hvdc[k].real());
    }
  }
  return P;
}

/// An HVDC line carries no power to a dead part.
void LinearStep::add_lost_links(const std::vector<OutagePart>& parts, arma::vec& P) const {
  const HvdcData& lines = nc_.hvdc_data;
  if (lines.nelm == 0) return;
  Bits is_dead(nc_.bus_data.nbus);
  for (const OutagePart& part : parts) {
    for (const auto bus : part.buses) is_dead[bus] = !part.is_live;
  }
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    // Lines with both ends alive carry on. One dead end is enough to stop a line.
    if (lines.F[k] < 0 || lines.T[k] < 0 || (!is_dead[lines.F[k]] && !is_dead[lines.T[k]])) continue;
    // The live end gets back what the line drew or fed in there. In `flows_after` the entry at the
    // dead end has no effect, since `balance` clears it.
    P[lines.F[k]] += results_.Sf_hvdc[k].real();
    P[lines.T[k]] += results_.St_hvdc[k].real();
  }
}

// Parts

std::expected<OutagePart, Reason> LinearStep::describe(const arma::uvec& buses, const arma::vec& installed) const {
  OutagePart part{.buses = buses, .is_live = true, .balancing = {}, .shares = {}};
  const auto is_slack = [&](arma::uword bus) { return nc_.bus_data.bus_types[bus] == BusMode::Slack; };
  if (std::ranges::none_of(buses, is_slack)) {
    // The island's slack bus lies in another part, or the data name none. The strongest source
    // then becomes the reference, and a part without any source is dead.
    const auto slack = strongest_source(buses, sources_, P_);
    // If the chosen bus was the slack bus of the intact network already, the reference does not
    // move and devices that join areas do no harm.
    const bool is_reference = slack && network_->types[*slack] == BusMode::Slack;
    if (!is_reference && std::ranges::any_of(buses, [&](arma::uword bus) { return joins_areas_[bus]; })) {
      return std::unexpected("The outage isolates an end of a converter, or of an HVDC line with angle droop");
    }
    part.is_live = slack.has_value();
    if (!slack) return part;
    part.balancing = {*slack};
    part.shares = {1.0};
  }
  // A single bus without a source has returned as dead by now, so only one that could live on gets
  // here.
  if (ignores_single_buses_ && buses.n_elem == 1) return std::unexpected("The outage isolates a bus, which is ignored");
  if (distributed_slack_) {
    const arma::vec shares = slack_shares(installed.elem(buses));
    if (!shares.is_empty()) {
      // `find` and `nonzeros` go through the vector in the same order, so buses and shares stay
      // paired: shares {0, 0.25, 0.75} keep the second and third bus. If there are no shares, the
      // choice made above stands.
      part.balancing = buses.elem(arma::find(shares));
      part.shares = arma::nonzeros(shares);
    }
  }
  return part;
}

std::expected<std::vector<OutagePart>, Reason> LinearStep::find_parts(const NetworkOutage& outage,
                                                                      const arma::vec& installed) const {
  std::vector<OutagePart> parts;
  std::vector<arma::uvec> all;
  // Machines share what is missing in whole islands too: an HVDC line from there may have lost its other end.
  Bits is_split(network_->islands.size());
  // Each part lies within one island, so its first bus tells which one is split.
  for (const arma::uvec& buses : outage.parts) is_split[network_->island_of_bus[buses[0]]] = true;
  // Without a distributed slack, whole islands are left to their own references and do not appear
  // in the list.
  for (std::size_t i = 0; distributed_slack_ && i < is_split.size(); ++i) {
    if (!is_split[i]) all.push_back(network_->islands[i].buses);
  }
  all.insert(all.end(), outage.parts.begin(), outage.parts.end());
  for (const arma::uvec& buses : all) {
    auto part = describe(buses, installed);
    // One part that cannot be described makes the whole outage unfit, so the search ends with the
    // first reason.
    if (!part) return std::unexpected(part.error());
    parts.push_back(std::move(*part));
  }
  return parts;
}

}  // namespace zelk
