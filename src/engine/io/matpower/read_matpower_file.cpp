/*
 * Turns a MATPOWER file into a grid in two stages, first from text to plain tables and then, when
 * these have buses, from the tables to grid elements, one kind after the other.
 */
#include "engine/io/matpower/read_matpower_file.hpp"

#include <filesystem>

#include "engine/io/matpower/convert.hpp"

namespace zelk {

MultiCircuit convert_matpower_case(const MatpowerCase& data, std::string name, Logger& logger) {
  if (data.generators.empty()) logger.add_warning("The case has no generators");
  if (data.branches.empty() && data.buses.size() > 1) logger.add_warning("The case has no branches");
  MultiCircuit grid(1, std::move(name), "", data.base_mva, 50.0);
  // The order matters: the buses need the map of the areas, and the conversions after them need
  // the maps of the buses.
  const AreaMap areas = convert_matpower_areas(grid, data);
  const BusMap buses = convert_matpower_buses(grid, data, areas, logger);
  const BusMap dc_buses = convert_matpower_dc_buses(grid, data);
  convert_matpower_generators(grid, data, buses, logger);
  convert_matpower_branches(grid, data, buses, logger);
  convert_matpower_converters(grid, data, buses, dc_buses, logger);
  convert_matpower_dc_branches(grid, data, dc_buses, logger);
  return grid;
}

std::optional<MultiCircuit> read_matpower_file(const std::string& file_name, Logger& logger) {
  MatpowerCase data;
  const bool has_buses = read_matpower_case(data, file_name);
  // Comes before the return, so that the messages of a failed read reach the caller too.
  logger.merge(data.logger);
  if (!has_buses) return std::nullopt;
  return convert_matpower_case(data, std::filesystem::path(file_name).filename().string(), logger);
}

}  // namespace zelk
