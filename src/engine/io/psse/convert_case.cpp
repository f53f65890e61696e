/*
 * Builds the grid model from a parsed PSS/E case. Areas, zones, substations and buses come first;
 * the buses are kept by number in a RawConversion, which the steps for injections, branches, links
 * and switches then share along with the grid and the logger. A step that needs a bus looks it up
 * there and picks how an unknown number is met: a silent null, a logged error with null, or a
 * logged error and an exception.
 */
#include <algorithm>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/substation.hpp"
#include "engine/io/psse/convert.hpp"

namespace zelk {

namespace {

enum BusCode { generator_bus = 2, swing_bus = 3, isolated_bus = 4 };

template <typename Group>
using Groups = std::unordered_map<std::int32_t, std::shared_ptr<Group>>;

template <typename Group>
std::shared_ptr<Group> find(const Groups<Group>& groups, std::int32_t number) {
  const auto group = groups.find(number);
  // Null is an ordinary answer: a bus whose ZONE or AREA has no record simply belongs to none.
  return group == groups.end() ? nullptr : group->second;
}

std::shared_ptr<Bus> convert_raw_bus(const PsseBus& record, std::size_t nt) {
  // VA is multiplied by degree here, and convert_sources divides Va0 by it again, so the two have
  // to change together.
  const auto bus = std::make_shared<Bus>(BusArgs{.nt = nt,
                                                 .name = record.NAME,
                                                 .code = std::to_string(record.I),
                                                 .Vnom = record.BASKV,
                                                 .vmin = record.EVLO,
                                                 .vmax = record.EVHI,
                                                 .active_default = record.IDE != isolated_bus,
                                                 .is_slack = record.IDE == swing_bus,
                                                 .Vm0 = record.VM,
                                                 .Va0 = record.VA * degree});
  // Other codes keep the type the bus was built with. The generators and external grids are
  // converted by this type, so it has to be set before them.
  if (record.IDE == generator_bus) bus->type = BusMode::PV;
  if (record.IDE == swing_bus) bus->type = BusMode::Slack;
  return bus;
}

void convert_substations(MultiCircuit& grid, const PSSeCircuit& data) {
  for (const PsseSubstation& record : data.substations) {
    if (record.IS <= 0) continue;
    const auto substation = std::make_shared<Substation>(grid.nt, record.NAME, "", std::to_string(record.IS));
    substation->latitude = record.LATI;
    substation->longitude = record.LONG;
    grid.add_substation(substation);
  }
}

void convert_buses(RawConversion& raw) {
  MultiCircuit& grid = raw.grid;
  Groups<Area> areas;
  for (const PsseArea& record : raw.data.areas) {
    grid.add_area(std::make_shared<Area>(record.ARNAME, "", std::to_string(record.I)));
    // The back of the list is the area just added, so nothing may come between the two lines. If a
    // number occurs twice, emplace keeps the first area for the lookup.
    areas.emplace(record.I, grid.areas.back());
  }
  Groups<Zone> zones;
  for (const PsseZone& record : raw.data.zones) {
    grid.add_zone(std::make_shared<Zone>(record.ZONAME, "", std::to_string(record.I)));
    zones.emplace(record.I, grid.zones.back());
  }
  convert_substations(grid, raw.data);
  for (const PsseBus& record : raw.data.buses) {
    const auto bus = convert_raw_bus(record, grid.nt);
    bus->zone = find(zones, record.ZONE);
    bus->area = find(areas, record.AREA);
    raw.buses.emplace(record.I, bus);
    grid.add_bus(bus);
    if (record.GL != 0.0 || record.BL != 0.0) {
      // A bus record can carry an admittance of its own, which becomes a separate shunt: bus 12
      // gives 12_1.
      const std::string code = zelk::format("{}_1", record.I);
      grid.add_shunt(std::make_shared<Shunt>(
          ShuntArgs{.nt = grid.nt, .bus = bus, .name = code, .code = code, .G = record.GL, .B = record.BL}));
    }
  }
}

}  // namespace

std::shared_ptr<Bus> RawConversion::find_bus(std::int32_t number) const { return find(buses, number); }

std::shared_ptr<Bus> RawConversion::find_bus(std::int32_t number, const char* error, const std::string& device) const {
  const auto bus = find_bus(number);
  if (!bus) logger.add_error(error, device);
  return bus;
}

std::shared_ptr<Bus> RawConversion::get_bus(std::int32_t number, std::string_view device_class,
                                            std::string code) const {
  if (const auto bus = find_bus(number)) return bus;
  logger.add_error("The file has no such bus", code, std::to_string(number));
  // The code is a copy, so the log keeps 1_2_1 while the exception text says 1-2-1.
  std::ranges::replace(code, '_', '-');
  throw Noted(std::out_of_range("map::at"),  // Promise: this text
              zelk::format("{} {} names bus {}, which the file doesn't have", device_class, code, number));
}

MultiCircuit convert_raw_case(const PSSeCircuit& data, std::size_t nt, std::string name, Logger& logger) {
  MultiCircuit grid(nt, std::move(name), "", data.SBASE, data.BASFRQ);
  RawConversion raw{.data = data, .grid = grid, .logger = logger};
  // The other steps find their buses in raw.buses, which is empty until this call.
  convert_buses(raw);
  convert_raw_injections(raw);
  convert_raw_branches(raw);
  convert_raw_links(raw);
  convert_raw_switches(raw);
  return grid;
}

}  // namespace zelk
