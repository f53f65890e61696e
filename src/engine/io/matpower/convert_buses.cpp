/*
 * Builds the areas, the AC and DC buses with their loads and shunts, and the generators of a case.
 * The bus and area steps return maps from the numbers of the case to the devices, through which
 * later steps find what their rows refer to. Areas must come before the AC buses and those before
 * the generators, which also read the bus type to choose what they control. An unknown area leaves
 * a bus without one, a generator without a bus is logged and skipped, but an unknown bus type
 * throws.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/io/matpower/convert.hpp"

namespace zelk {

namespace {

// Such a bus stays in the grid but is inactive, so that rows that refer to its number still find
// it.
constexpr std::int32_t isolated = 4;

BusMode bus_mode(const MatpowerBus& row, Logger& logger) {
  if (row.type == isolated) return BusMode::PQ;
  // The number is compared with the declared members before the cast, which would otherwise accept
  // any integer and yield a mode that nothing handles.
  for (const EnumMember& mode : enum_members<BusMode>()) {
    if (mode.value == row.type) return static_cast<BusMode>(row.type);
  }
  logger.add_error("Unknown bus type", std::to_string(row.bus_i), std::to_string(row.type));
  throw Noted(std::runtime_error("BusMode from int failed"),  // Promise: this text
              zelk::format("bus {} is of type {}, which the format doesn't have", row.bus_i, row.type));
}

/// The larger of the limits. An unlimited reactive power says nothing about the size of a machine.
double nominal_power(const MatpowerGenerator& row) {
  const double P = std::abs(row.Pmax);
  // Pmax = 80 with Qmax = 100 gives 100; with an infinite or NaN Qmax it gives 80. The magnitude
  // counts, so a Pmax of -50 is a size of 50.
  return std::isfinite(row.Qmax) ? std::max(P, std::abs(row.Qmax)) : P;
}

}  // namespace

AreaMap convert_matpower_areas(MultiCircuit& grid, const MatpowerCase& data) {
  AreaMap areas;
  for (const MatpowerArea& row : data.areas) {
    const std::string number = std::to_string(row.area);
    const auto area = std::make_shared<Area>("Area " + number, "", number);
    // If a number comes twice, the map keeps the first area, yet both are added to the grid.
    areas.emplace(row.area, area);
    grid.add_area(area);
  }
  return areas;
}

BusMap convert_matpower_buses(MultiCircuit& grid, const MatpowerCase& data, const AreaMap& areas, Logger& logger) {
  BusMap buses;
  for (const MatpowerBus& row : data.buses) {
    const std::string number = std::to_string(row.bus_i);
    // May find nothing, as a case can have buses with area numbers but no area table; the bus then
    // gets a null area.
    const auto area = areas.find(row.area);
    const auto bus = std::make_shared<Bus>(BusArgs{.nt = grid.nt,
                                                   .name = row.name,
                                                   .code = number,
                                                   .Vnom = row.baseKV,
                                                   .vmin = row.Vmin,
                                                   .vmax = row.Vmax,
                                                   .angle_min = -2.0 * std::numbers::pi,
                                                   .angle_max = 2.0 * std::numbers::pi,
                                                   .xpos = row.xpos,
                                                   .ypos = row.ypos,
                                                   .active_default = row.type != isolated,
                                                   .is_slack = row.type == static_cast<int>(BusMode::Slack),
                                                   .area = area == areas.end() ? nullptr : area->second,
                                                   .Vm0 = row.Vm,
                                                   .Va0 = row.Va * degree});
    // Throws on an unknown type before the bus gets into the map or the grid. The generators rely
    // on the mode set here.
    bus->type = bus_mode(row, logger);
    buses.emplace(row.bus_i, bus);
    grid.add_bus(bus);
    // One nonzero part is enough for a load. It is tied to the bus of this row and not looked up
    // in the map, so with a doubled number the second row's load and shunt stay at the second bus.
    if (row.Pd != 0.0 || row.Qd != 0.0) {
      grid.add_load(std::make_shared<Load>(
          LoadArgs{.nt = grid.nt, .bus = bus, .name = "Load@" + bus->name, .code = number, .P = row.Pd, .Q = row.Qd}));
    }
    if (row.Gs != 0.0 || row.Bs != 0.0) {
      grid.add_shunt(std::make_shared<Shunt>(ShuntArgs{
          .nt = grid.nt, .bus = bus, .name = "Shunt@" + bus->name, .code = number, .G = row.Gs, .B = row.Bs}));
    }
  }
  return buses;
}

// DC buses get a map of their own, since their numbers may repeat those of AC buses. They are
// marked as DC at once, whereas an AC bus gets the mark only when a converter in the branch table
// starts at it.
BusMap convert_matpower_dc_buses(MultiCircuit& grid, const MatpowerCase& data) {
  BusMap buses;
  for (const MatpowerDcBus& row : data.dc_buses) {
    const std::string number = std::to_string(row.busdc_i);
    const auto bus = std::make_shared<Bus>(BusArgs{.nt = grid.nt,
                                                   .name = number,
                                                   .code = number,
                                                   .Vnom = row.basekVdc,
                                                   .vmin = row.Vdcmin,
                                                   .vmax = row.Vdcmax,
                                                   .angle_min = -2.0 * std::numbers::pi,
                                                   .angle_max = 2.0 * std::numbers::pi,
                                                   .is_dc = true,
                                                   .Vm0 = row.Vdc});
    buses.emplace(row.busdc_i, bus);
    grid.add_bus(bus);
    // DC loads have active power only, so Pdc alone decides.
    if (row.Pdc != 0.0) {
      grid.add_load(std::make_shared<Load>(
          LoadArgs{.nt = grid.nt, .bus = bus, .name = "DcLoad@" + number, .code = number, .P = row.Pdc}));
    }
  }
  return buses;
}

void convert_matpower_generators(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses, Logger& logger) {
  for (const MatpowerGenerator& row : data.generators) {
    const std::string number = std::to_string(row.bus);
    const auto bus = buses.find(row.bus);
    if (bus == buses.end()) {
      logger.add_error("Generator bus is missing", number);
      continue;
    }
    // An isolated bus has the mode PQ as well, so its generators hold reactive power.
    const bool holds_voltage = bus->second->type != BusMode::PQ;  // else its reactive power
    // The costs come from the row of the same position in gencost, Cost being the linear term:
    // coefficients 0.1, 20, 5 give Cost2 = 0.1, Cost = 20 and Cost0 = 5.
    grid.add_generator(std::make_shared<Generator>(
        GeneratorArgs{.nt = grid.nt,
                      .bus = bus->second,
                      .name = row.name.empty() ? "gen" : row.name,
                      .code = number,
                      .P = row.Pg,
                      .Q = row.Qg,
                      .vset = row.Vg,
                      .Qmin = row.Qmin,
                      .Qmax = row.Qmax,
                      .Snom = nominal_power(row),
                      .active = row.status != 0,
                      .Pmin = row.Pmin,
                      .Pmax = row.Pmax,
                      .Cost = row.cost_c1,
                      .Cost2 = row.cost_c2,
                      .Cost0 = row.cost_c0,
                      .Sbase = row.mBase,
                      .control_mode = holds_voltage ? GeneratorControlMode::V : GeneratorControlMode::Q}));
  }
}

}  // namespace zelk
