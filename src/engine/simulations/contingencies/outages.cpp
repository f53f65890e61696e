/*
 * Turns contingency groups into outages and derives what the studies need to know about one. The
 * events are gathered by the idtag of their group, spread over transformer windings, looked up in
 * the compiled circuit and sorted into branches and other devices; whatever has no effect goes to
 * the log. An outage can then be turned into a circuit without its devices, or into the power left
 * at the buses for remedial action. Positions in an outage refer to the circuit that was searched,
 * so they hold for circuits with the same device order.
 */
#include "engine/simulations/contingencies/outages.hpp"

#include <algorithm>
#include <unordered_set>

#include "engine/compiler/check_grid.hpp"
#include "engine/compiler/events.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

// Null events and events without a group are dropped here. A group that no event names gets no
// entry, which `find_outages` takes as the sign of an empty group.
std::map<std::string, Events> events_by_group(const MultiCircuit& grid) {
  std::map<std::string, Events> groups;
  for (const auto& event : grid.contingencies) {
    if (event && event->group) groups[event->group->idtag].push_back(event);
  }
  return groups;
}

// An event on a transformer with three windings becomes three events, one for each winding. The
// events must not be null, which `events_by_group` ensures.
Events events_on_windings(const MultiCircuit& grid, const Events& events) {
  Events all;
  for (const auto& event : events) {
    const std::size_t before = all.size();
    const auto add_windings = [&](const auto& transformers) {
      const auto transformer =
          std::ranges::find(transformers, event->device_idtag, [](const auto& t) { return t->idtag; });
      if (transformer == transformers.end()) return;
      for (const auto& winding : (*transformer)->windings()) {
        if (!winding) continue;
        // A copy, because the event belongs to the grid and must keep naming the transformer.
        const auto part = std::make_shared<Contingency>(*event);
        part->device_idtag = winding->idtag;
        part->tpe = DeviceType::WindingDevice;
        all.push_back(part);
      }
    };
    add_windings(grid.transformer_3ws);
    add_windings(grid.transformers_nw);
    // Nothing was added, so the event names some other device, or none at all. It passes
    // unchanged, and `find_outages` can still report an unknown device.
    if (all.size() == before) all.push_back(event);
  }
  return all;
}

namespace {

/// Which of the devices that share the record of the loads have a constant power at any step: others draw a current
/// alone.
Bits find_powered_loads(const MultiCircuit& grid) {
  // A profile that varies counts as a power without a look at its values; one that is constant has
  // to differ from zero.
  const auto is_zero = [](const Profile<double>& power) { return power.is_constant() && power.default_value() == 0.0; };
  Bits are_powered;
  for_each_device(grid.load_like_lists(), [&](const auto& load, std::size_t) {
    bool is_powered = false;
    // Decided at compile time for each type of device: those without a member `P` stay false but
    // still take a place, so that the flags can be indexed by the position of the load.
    if constexpr (requires { load.P; }) is_powered = !is_zero(load.P) || !is_zero(load.Q);
    are_powered.push_back(is_powered);
  });
  return are_powered;
}

}  // namespace

std::vector<Outage> find_outages(const MultiCircuit& grid, const DeviceList<ContingencyGroup>& groups,
                                 NumericalCircuit circuit, Logger& logger) {
  const auto events = events_by_group(grid);
  const auto tell = [&](const char* message, const Contingency& event) {
    logger.add_warning(message, event.device_idtag, "", "", "", "", event.group ? event.group->name : "");
  };
  check_idtags(grid, logger);
  fill_idtags(grid, circuit);
  const Bits powered_loads = find_powered_loads(grid);
  const auto has_power = [&](const DevicePosition& device) {
    // A factor of 1.0 leaves a power as it is, so the call serves for its answer: whether the
    // device has a power to scale.
    return device.kind == DeviceKindCode::Load ? powered_loads[device.position] : scale_power(circuit, device, 1.0);
  };
  std::vector<Outage> outages;
  for (const auto& group : groups) {
    if (!group || !group->active) continue;
    Outage outage{.group = group, .branches = {}, .units = {}};
    const auto entry = events.find(group->idtag);
    const bool is_empty = entry == events.end();
    if (is_empty) logger.add_warning("A contingency group without contingencies is no outage", group->name);
    std::vector<arma::uword> branches;
    // An empty group skips the loop, as `entry` must not be dereferenced then, but it still yields
    // an outage without devices. The outages thus match the active groups in number and order.
    for (const auto& event : is_empty ? Events() : events_on_windings(grid, entry->second)) {
      const DevicePosition device = circuit.find_device_by_idtag(event->device_idtag);
      const std::optional<double> remaining = remaining_share(event->prop, event->value);
      // Has to be the first case: the others use the position, which means nothing for a device
      // that was not found.
      if (device.kind == DeviceKindCode::NotFound) {
        tell("The grid does not have a device that a contingency names", *event);
      } else if (remaining && !has_power(device)) {
        tell("A contingency changes nothing: PowerPercentage does not apply to its device", *event);
      } else if (device.kind != DeviceKindCode::Branch) {
        const auto known = std::ranges::find_if(outage.units, [&](const DeviceLoss& unit) {
          return unit.device.kind == device.kind && unit.device.position == device.position;
        });
        DeviceLoss& unit = known == outage.units.end() ? outage.units.emplace_back(device) : *known;
        if (remaining) {
          // Several events on one device share a single entry and their shares multiply: 0.5 and
          // then 0.4 leave 0.2 of the power.
          unit.remaining *= *remaining;
        } else {
          unit.is_off = true;
        }
      } else {
        branches.push_back(device.position);
      }
      const bool may_mean_closing = device.kind != DeviceKindCode::NotFound && !remaining && event->value > 0.0;
      if (may_mean_closing && !active_flags(circuit, device.kind)(device.position)) {
        tell("A contingency closes nothing: it takes its device out of service, whatever its value", *event);
      }
    }
    outage.branches = branches;
    outages.push_back(std::move(outage));
  }
  // Groups of the grid count as known even if they are inactive or were not passed in `groups`, so
  // leaving them out on purpose causes no warning.
  std::unordered_set<std::string> known;
  for (const auto* list : {&groups, &grid.contingency_groups}) {
    for (const auto& group : *list) {
      if (group) known.insert(group->idtag);
    }
  }
  for (const auto& event : grid.contingencies) {
    if (!event || (event->group && known.contains(event->group->idtag))) continue;
    tell("A contingency is not studied: its group is not in the grid", *event);
  }
  return outages;
}

arma::vec find_srap_power(const NumericalCircuit& circuit, const Outage& outage) {
  arma::vec power = circuit.bus_data.srap_available_power;
  for (const DeviceLoss& unit : outage.units) {
    const bool is_battery = unit.device.kind == DeviceKindCode::Battery;
    if (!is_battery && unit.device.kind != DeviceKindCode::Generator) continue;
    const GeneratorData& machines = is_battery ? circuit.battery_data : circuit.generator_data;
    const auto k = static_cast<std::size_t>(unit.device.position);
    // A machine that is already off in this circuit takes nothing away. Otherwise 100 MW with a
    // lost share of 0.4 lower the power at the bus by 40 MW.
    if (machines.active[k] && machines.bus_idx[k] >= 0) {
      power[machines.bus_idx[k]] -= machines.srap_p[k] * unit.lost_share();
    }
  }
  return power;
}

arma::vec find_demand(const LoadData& loads) {
  arma::vec demand(loads.nbus, arma::fill::zeros);
  for (std::size_t k = 0; k < loads.nelm; ++k) {
    // The sign is tested for each load, not for the bus: loads of 30 and -10 at one bus make a
    // demand of 30, not 20.
    const double power = (loads.S[k] + loads.I[k] + loads.Y[k]).real();
    if (loads.active[k] && loads.bus_idx[k] >= 0 && power > 0.0) demand[loads.bus_idx[k]] += power;
  }
  return demand;
}

NumericalCircuit compile_without(const StepCompiler& compiler, const Outage& outage,
                                 const std::vector<DeviceLoss>& shed) {
  // Branches are held as bare positions, so they are turned into losses here and joined with the
  // units and what is shed in one list.
  std::vector<DeviceLoss> losses = outage.units;
  losses.append_range(shed);
  for (const arma::uword k : outage.branches) {
    losses.push_back({.device = {static_cast<std::int64_t>(k), DeviceKindCode::Branch}, .is_off = true});
  }
  Logger known;  // from the intact grid
  return compiler.compile_without(known, losses);
}

}  // namespace zelk
