#pragma once

#include <armadillo>
#include <cstdint>
#include <vector>

#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// How a load gets its power, the better the higher.
enum class Supply : std::uint8_t { None, TooWeak, Full };

/// The supply of each load. One out of service wants for nothing.
///
/// An area without a slack bus lives on what stands in it. A power flow lets one of its machines deliver whatever is
/// missing, but where all of them together are too weak, the lights go out.
std::vector<Supply> find_supply(const NumericalCircuit& circuit);

/// The same after a power flow: a bus below half its nominal voltage supplies nobody, nor does one whose loads a
/// control has lowered.
std::vector<Supply> find_supply(const NumericalCircuit& circuit, const NumericPowerFlowResults& results);

/// MW of those loads whose supply is worse than in the grid as it is given.
double lost_supply(const NumericalCircuit& circuit, const std::vector<Supply>& supply,
                   const std::vector<Supply>& given);

void warn_of_lost_supply(Logger& logger, const std::string& combination, double lost, std::uint64_t t);

}  // namespace zelk
