#pragma once

#include <string>

#include "engine/simulations/opf/results.hpp"

namespace zelk {

// A time step as text tables, with a line for each device of a family: its position in the results, then its values.

std::string get_buses_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_branches_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_hvdc_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_vsc_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_generators_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_batteries_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);
std::string get_shunts_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx);

/// Prints all of them.
void print(const OptimalPowerFlowResults& results, std::uint64_t t_idx);

}  // namespace zelk
