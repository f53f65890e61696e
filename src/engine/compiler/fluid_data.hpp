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
    using F = FluidNodeData;
    return std::tuple{
        field(&F::idtag, "idtag"),
        field(&F::names, "names"),
        field(&F::min_level, "min_level"),
        field(&F::max_level, "max_level"),
        field(&F::min_soc, "min_soc"),
        field(&F::max_soc, "max_soc", 1),
        field(&F::initial_level, "initial_level"),
        field(&F::inflow, "inflow"),
        field(&F::spillage_cost, "spillage_cost"),
    };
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
    using F = FluidPathData;
    return std::tuple{
        field(&F::idtag, "idtag"),
        field(&F::names, "names"),
        field<Holds::FluidNodes>(&F::source, "source", -1),
        field<Holds::FluidNodes>(&F::target, "target", -1),
        field(&F::min_flow, "min_flow"),
        field(&F::max_flow, "max_flow"),
    };
  }
};

/// Turbines, pumps and power-to-X plants: each ties a reservoir to a generator.
struct FluidInjectionData {
  std::uint64_t nelm;
  TextColumn idtag;
  TextColumn names;
  arma::vec efficiency;
  arma::vec max_flow_rate;
  arma::ivec plant_idx;      // fluid node
  arma::ivec generator_idx;  // its position in the generators

  explicit FluidInjectionData(std::uint64_t nelm = 0);

  static constexpr auto fields() {
    using F = FluidInjectionData;
    return std::tuple{
        field(&F::idtag, "idtag"),
        field(&F::names, "names"),
        field(&F::efficiency, "efficiency"),
        field(&F::max_flow_rate, "max_flow_rate"),
        field<Holds::FluidNodes>(&F::plant_idx, "plant_idx", -1),
        field<Holds::Generators>(&F::generator_idx, "generator_idx", -1),
    };
  }
};

using FluidTurbineData = FluidInjectionData;
using FluidPumpData = FluidInjectionData;
using FluidP2xData = FluidInjectionData;

}  // namespace zelk
