#pragma once

#include <unordered_map>

#include "engine/core/logger.hpp"
#include "engine/core/units.hpp"
#include "engine/devices/branch.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/io/psse/case.hpp"

namespace zelk {

/// Makes a grid from the records of a file, in this order: areas, zones, substations, buses, injections, branches,
/// links. A record whose bus is missing is left out and logged; a branch or link without one ends the import.
MultiCircuit convert_raw_case(const PSSeCircuit& data, std::size_t nt, std::string name, Logger& logger);

/// What the steps share.
struct RawConversion {
  const PSSeCircuit& data;
  MultiCircuit& grid;
  Logger& logger;
  std::unordered_map<std::int32_t, std::shared_ptr<Bus>> buses;  // by number; the first of several

  /// Nothing when the file has no such bus.
  std::shared_ptr<Bus> find_bus(std::int32_t number) const;
  /// Promise: the errors of missing buses end in a blank. They name the device.
  std::shared_ptr<Bus> find_bus(std::int32_t number, const char* error, const std::string& device) const;
  /// Ends the import when the file has no such bus. The device that names it goes by its class and its code.
  std::shared_ptr<Bus> get_bus(std::int32_t number, std::string_view device_class, std::string code) const;
};

/// Loads, generators and shunts.
void convert_raw_injections(RawConversion& raw);
/// Transformers and lines, with the shunts at their ends.
void convert_raw_branches(RawConversion& raw);
/// DC links and FACTS devices.
void convert_raw_links(RawConversion& raw);
void convert_raw_switches(RawConversion& raw);

}  // namespace zelk
