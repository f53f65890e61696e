#pragma once

#include "engine/compiler/fields.hpp"
#include "engine/core/enumerations.hpp"

namespace zelk {

/// The buses. Voltages are per unit, angles in radians.
struct BusData {
  std::uint64_t nbus;
  TextColumn idtag;
  TextColumn names;
  Flags active;
  arma::cx_vec Vbus;  // initial voltage
  arma::vec Vmin;
  arma::vec Vmax;
  arma::vec Vnom;    // kV
  arma::vec cost_v;  // of leaving the voltage limits
  arma::vec angle_min;
  arma::vec angle_max;
  arma::vec cost_a;
  std::vector<BusMode> bus_types;    // 0: not set yet
  std::vector<BusMode> given_types;  // by the grid or a script; 0: the type follows from the devices, see bus_types.hpp
  arma::vec set_points;              // what the device that holds the voltage asks for, 0: none. `Vbus` may differ.
  Bits is_p_controlled;
  Bits is_q_controlled;
  Bits is_va_controlled;
  Bits is_vm_controlled;
  arma::vec installed_power;       // MW
  arma::vec srap_available_power;  // MW
  arma::ivec is_dc;
  arma::ivec areas;        // position in the grid's list, -1: none
  arma::ivec substations;  // likewise
  arma::vec q_shared_total;
  arma::vec q_fixed;
  arma::vec ii_fixed;
  arma::vec b_fixed;
  arma::uvec original_idx;

  explicit BusData(std::uint64_t nbus = 0);

  /// Gives bus i a type, whatever its devices want.
  void set_type(std::size_t i, BusMode type);
  /// Does so where the types differ from the present ones.
  void set_types(std::vector<BusMode> types);
  /// Writes a type, given or not, and the control flags that go with it. On a DC bus the angle is what stands still.
  void write_type(std::size_t i, BusMode type);

  static constexpr auto fields() {
    using Record = BusData;
    return std::tuple(COLUMN(idtag), COLUMN(names), COLUMN(active, 1), COLUMN(Vbus), COLUMN_OF(Limits, Vmin),
                      COLUMN_OF(Limits, Vmax), COLUMN(Vnom), COLUMN(cost_v), COLUMN(angle_min, -3.14),
                      COLUMN(angle_max, 3.14), COLUMN(cost_a), COLUMN(bus_types), HIDDEN(given_types),
                      HIDDEN(set_points), COLUMN(is_p_controlled), COLUMN(is_q_controlled), COLUMN(is_va_controlled),
                      COLUMN(is_vm_controlled), COLUMN_OF(BusTotals, installed_power),
                      COLUMN_OF(BusTotals, srap_available_power), COLUMN(is_dc), COLUMN(areas), COLUMN(substations),
                      COLUMN_OF(BusTotals, q_shared_total), COLUMN_OF(BusTotals, q_fixed),
                      COLUMN_OF(BusTotals, ii_fixed), COLUMN_OF(BusTotals, b_fixed), COLUMN_OF(Origins, original_idx));
  }
};

/// What the grid asks of groups of buses: an entry for each group of a list. The columns of `BusData` tell which group
/// each bus belongs to, and every island has them all.
struct GroupData {
  arma::vec area_reserves;  // MW that the units of each area hold ready
};

}  // namespace zelk
