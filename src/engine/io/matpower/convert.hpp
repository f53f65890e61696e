#pragma once

#include <map>
#include <memory>

#include "engine/core/units.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/io/matpower/case.hpp"

// The steps that turn the tables of a case into the devices of a grid, in their order. A number that several rows claim
// names the device of the first one.

namespace zelk {

using AreaMap = std::map<std::int32_t, std::shared_ptr<Area>>;
using BusMap = std::map<std::int32_t, std::shared_ptr<Bus>>;

AreaMap convert_matpower_areas(MultiCircuit& grid, const MatpowerCase& data);
/// AC buses with the loads and shunts that their rows carry.
BusMap convert_matpower_buses(MultiCircuit& grid, const MatpowerCase& data, const AreaMap& areas, Logger& logger);
BusMap convert_matpower_dc_buses(MultiCircuit& grid, const MatpowerCase& data);
void convert_matpower_generators(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses, Logger& logger);
/// Lines, transformers, and the converters of the extended format.
void convert_matpower_branches(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses, Logger& logger);
/// Converters between the DC and the AC buses.
void convert_matpower_converters(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses,
                                 const BusMap& dc_buses, Logger& logger);
void convert_matpower_dc_branches(MultiCircuit& grid, const MatpowerCase& data, const BusMap& dc_buses, Logger& logger);

/// All of these steps.
MultiCircuit convert_matpower_case(const MatpowerCase& data, std::string name, Logger& logger);

}  // namespace zelk
