/*
 * Holds the water side of a circuit as three records of columns that name each other by position.
 * Paths run between nodes through `source` and `target`, while a plant names both a node and a
 * generator and so reaches a bus only by way of that generator.
 */
#pragma once

#include "engine/compiler/fields.hpp"

namespace zelk {

/// Reservoirs. Levels are in m³.
struct FluidNodeData {
  std::uint64_t nelm;
  TextColumn idtag;
  TextColumn names;
  arma::vec min_level;
  arma::vec max_level;
  arma::vec min_soc;
  arma::vec max_soc;
  arma::vec initial_level;
  arma::vec inflow;
  arma::vec spillage_cost;

  explicit FluidNodeData(std::uint64_t nelm = 0);

  static constexpr auto fields() {
    using Record = FluidNodeData;
    // The order has to follow the members above, because `fill_columns` computes the expected size
    // from it. An unset `max_soc` is 1, the other numbers are 0.
    return std::tuple(COLUMN(idtag), COLUMN(names), COLUMN(min_level), COLUMN(max_level), COLUMN(min_soc),
                      COLUMN(max_soc, 1), COLUMN(initial_level), COLUMN(inflow), COLUMN(spillage_cost));
  }
};

/// Rivers and channels between reservoirs.
struct FluidPathData {
  std::uint64_t nelm;
  TextColumn idtag;
  TextColumn names;
  arma::ivec source;  // upstream node
  arma::ivec target;  // downstream node
  arma::vec min_flow;
  arma::vec max_flow;

  explicit FluidPathData(std::uint64_t nelm = 0);

  static constexpr auto fields() {
    using Record = FluidPathData;
    // As `FluidNodes`, both ends are checked against the number of nodes; -1 passes as an end
    // without a node.
    return std::tuple(COLUMN(idtag), COLUMN(names), COLUMN_OF(FluidNodes, source, -1),
                      COLUMN_OF(FluidNodes, target, -1), COLUMN(min_flow), COLUMN(max_flow));
  }
};

/// Turbines, pumps and power-to-X plants: each ties a reservoir to a generator.
struct FluidInjectionData {
  std::uint64_t nelm;
  TextColumn idtag;
  TextColumn names;
  arma::vec efficiency;
  arma::vec max_flow_rate;
  // A cut leaves this position unchanged.
  arma::ivec plant_idx;      // fluid node
  // It decides the island of the plant; with -1 the plant goes to none.
  arma::ivec generator_idx;  // its position in the generators

  explicit FluidInjectionData(std::uint64_t nelm = 0);

  static constexpr auto fields() {
    using Record = FluidInjectionData;
    return std::tuple(COLUMN(idtag), COLUMN(names), COLUMN(efficiency), COLUMN(max_flow_rate),
                      COLUMN_OF(FluidNodes, plant_idx, -1), COLUMN_OF(Generators, generator_idx, -1));
  }
};

using FluidTurbineData = FluidInjectionData;
using FluidPumpData = FluidInjectionData;
using FluidP2xData = FluidInjectionData;

}  // namespace zelk
