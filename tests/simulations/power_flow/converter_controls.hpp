#pragma once

#include <random>

#include "tests/grids.hpp"

namespace zelk::test {

struct ConverterControl {
  ConverterControlType type;
  double value;
};

enum class ConverterSide { Active, Reactive };

/// Any control of active power, or of reactive power, with a set point that small grids bear.
template <typename Between>
ConverterControl any_control(ConverterSide side, std::mt19937& random, const Between& between) {
  using enum ConverterControlType;
  for (;;) {
    const auto type = any_mode<ConverterControlType>(random);
    const auto is_active = side == ConverterSide::Active;
    switch (type) {
      case P_dc:
      case P_ac:
        if (is_active) return {type, between(-20.0, 20.0)};
        break;
      case P_dc_droop:
        if (is_active) return {type, between(-0.1, 0.1)};
        break;
      case Q_ac:
        if (!is_active) return {type, between(-10.0, 10.0)};
        break;
      case Vm_ac:
        if (!is_active) return {type, between(0.99, 1.03)};
        break;
      case Q_droop:
        if (!is_active) return {type, between(-0.1, 0.1)};
        break;
      case Vm_dc:  // each DC grid has one
      case Va_ac:  // only for an area without other sources
      case P_dc_angle_droop:
      case P_droop:
      case Imax:
      case Fault1:
      case Fault2:  // iterative solvers refuse these
        break;
    }
  }
}

}  // namespace zelk::test
