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
  arma::ivec areas;        // -1: none
  arma::ivec substations;  // -1: none
  arma::vec q_shared_total;
  arma::vec q_fixed;
  arma::vec ii_fixed;
  arma::vec b_fixed;
  arma::uvec original_idx;

  explicit BusData(std::uint64_t nbus = 0);

  /// Refuses a position beyond the end with std::out_of_range.
  std::string get_name(std::size_t i) const { return names[i]; }
  void set_va_controlled(std::size_t i, bool flag) { is_va_controlled.at(i) = flag; }
  /// Gives bus i a type, whatever its devices want.
  void set_type(std::size_t i, BusMode type);
  /// Does so where the types differ from the present ones.
  void set_types(std::vector<BusMode> types);
  /// Writes a type, given or not, and the control flags that go with it. On a DC bus the angle is what stands still.
  void write_type(std::size_t i, BusMode type);

  static constexpr auto fields() {
    using B = BusData;
    return std::tuple{
        field(&B::idtag, "idtag"),
        field(&B::names, "names"),
        field(&B::active, "active", 1),
        field(&B::Vbus, "Vbus"),
        field<Holds::Limits>(&B::Vmin, "Vmin"),
        field<Holds::Limits>(&B::Vmax, "Vmax"),
        field(&B::Vnom, "Vnom"),
        field(&B::cost_v, "cost_v"),
        field(&B::angle_min, "angle_min", -3.14),
        field(&B::angle_max, "angle_max", 3.14),
        field(&B::cost_a, "cost_a"),
        field(&B::bus_types, "bus_types"),
        hidden(&B::given_types, "given_types"),
        hidden(&B::set_points, "set_points"),
        field(&B::is_p_controlled, "is_p_controlled"),
        field(&B::is_q_controlled, "is_q_controlled"),
        field(&B::is_va_controlled, "is_va_controlled"),
        field(&B::is_vm_controlled, "is_vm_controlled"),
        field<Holds::BusTotals>(&B::installed_power, "installed_power"),
        field<Holds::BusTotals>(&B::srap_available_power, "srap_available_power"),
        field(&B::is_dc, "is_dc"),
        field(&B::areas, "areas"),
        field(&B::substations, "substations"),
        field<Holds::BusTotals>(&B::q_shared_total, "q_shared_total"),
        field<Holds::BusTotals>(&B::q_fixed, "q_fixed"),
        field<Holds::BusTotals>(&B::ii_fixed, "ii_fixed"),
        field<Holds::BusTotals>(&B::b_fixed, "b_fixed"),
        field<Holds::Origins>(&B::original_idx, "original_idx"),
    };
  }
};

}  // namespace zelk
