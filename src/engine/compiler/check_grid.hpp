#pragma once

#include <limits>
#include <string>

#include "engine/compiler/positions.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

/// What is wrong with a grid at whatever step: devices without a bus, transformers whose windings the grid doesn't
/// list, values that can't be meant, and dense series that don't have the grid's steps. Sparse ones hold their default
/// for ever.
struct GridFindings {
  Logger log;                                                   // each device's once
  std::size_t steps = std::numeric_limits<std::size_t>::max();  // that all series have
  std::string shortest_series;

  /// Refuses a step that a series lacks with std::out_of_range.
  void require_step(std::size_t t) const;
};
/// `reads_phases`: the study does, and not their sum alone.
GridFindings check_grid(const MultiCircuit& grid, const Positions<Bus>& bus_position, bool reads_phases = false);

/// For studies that find devices by their idtags: warns once where those of several kinds share one.
void check_idtags(const MultiCircuit& grid, Logger& logger);

}  // namespace zelk
