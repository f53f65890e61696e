#pragma once

#include <deque>
#include <map>

#include "engine/compiler/compile.hpp"
#include "engine/devices/groups.hpp"

namespace zelk {

using Events = std::deque<std::shared_ptr<Contingency>>;

/// The events of each contingency group, by its idtag, in the order of the grid.
std::map<std::string, Events> events_by_group(const MultiCircuit& grid);

/// The events with those on transformers of several windings as events on each of the windings.
Events events_on_windings(const MultiCircuit& grid, const Events& events);

/// What fails at once: the devices that the events of a contingency group switch off or scale down.
struct Outage {
  std::shared_ptr<ContingencyGroup> group;
  arma::uvec branches;
  std::vector<DeviceLoss> units;  // all other devices
};

/// The outages that the groups in use stand for. `circuit` is the grid at any step. The log names
/// the contingencies that change nothing, as the grid does not have their device or group, or for want of a power.
std::vector<Outage> find_outages(const MultiCircuit& grid, const DeviceList<ContingencyGroup>& groups,
                                 NumericalCircuit circuit, Logger& logger);

/// MW that the machines left by an outage can shed at each bus. The circuit is the intact one, or what the outage has
/// made of it.
arma::vec find_srap_power(const NumericalCircuit& circuit, const Outage& outage);

/// MW that the loads at each bus ask for at nominal voltage. What feeds in does not count.
arma::vec find_demand(const LoadData& loads);

/// The step that the compiler has compiled last, as it would be after an outage and what else is shed then.
NumericalCircuit compile_without(const StepCompiler& compiler, const Outage& outage,
                                 const std::vector<DeviceLoss>& shed = {});

}  // namespace zelk
