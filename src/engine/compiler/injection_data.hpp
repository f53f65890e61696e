#pragma once

#include <map>

#include "engine/compiler/fields.hpp"
#include "engine/core/enumerations.hpp"
#include "engine/devices/generator.hpp"

// Powers are in MW and MVAr, admittances in MW and MVAr at 1 per unit of voltage, costs per MWh, times in hours.

namespace zelk {

struct GeneratorData {
  std::uint64_t nelm;
  std::uint64_t nbus;
  TextColumn names;
  TextColumn idtag;
  Flags controllable;  // holds a voltage
  arma::vec installed_p;
  Flags active;
  arma::vec p;
  arma::vec q;
  arma::vec v;
  arma::vec qmin;
  arma::vec qmax;
  std::vector<GeneratorQCurve> q_curve;  // what these limits are at another power; empty: the same
  arma::vec snom;
  arma::vec q_share;
  std::vector<GeneratorControlMode> control_mode;
  arma::vec k_droop;
  arma::vec dead_band;
  arma::vec mttf;
  arma::vec mttr;
  arma::ivec bus_idx;               // -1: none
  arma::ivec given_bus_idx;         // its bus in the grid, whichever stands for that behind closed switches
  arma::ivec controllable_bus_idx;  // bus whose voltage it holds, -1: its own
  arma::vec r0;                     // sequence impedances, per unit
  arma::vec r1;
  arma::vec r2;
  arma::vec x0;
  arma::vec x1;
  arma::vec x2;
  Flags dispatchable;
  Flags must_run;
  arma::vec pmax;
  arma::vec pmin;
  arma::vec cost_1;
  arma::vec cost_0;
  arma::vec cost_2;
  arma::vec startup_cost;
  arma::vec shutdown_cost;
  arma::vec availability;
  arma::vec ramp_up;
  arma::vec ramp_down;
  arma::vec min_time_up;
  arma::vec min_time_down;
  arma::vec shift_key;  // weight when power is shifted between areas
  arma::vec capex;      // per MW
  Flags investment_candidate;
  arma::vec investment_rate;  // percent per year
  arma::vec srap_p;           // what a remedial action may take
  arma::uvec original_idx;
  Flags is_at_dc_bus;
  std::map<std::string, std::int32_t> name_to_idx;

  explicit GeneratorData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  // Sums over the active units of each bus.
  arma::cx_vec get_injections_per_bus() const;
  arma::vec get_p_per_bus() const;

  static constexpr auto fields() {
    using G = GeneratorData;
    return std::tuple{
        field(&G::names, "names"),
        field(&G::idtag, "idtag"),
        field(&G::controllable, "controllable"),
        field(&G::installed_p, "installed_p"),
        field(&G::active, "active"),
        field(&G::p, "p"),
        field(&G::q, "q"),
        field(&G::v, "v"),
        field<Holds::Limits>(&G::qmin, "qmin"),
        field<Holds::Limits>(&G::qmax, "qmax"),
        hidden(&G::q_curve, "q_curve"),
        field(&G::snom, "snom"),
        field(&G::q_share, "q_share"),
        field(&G::control_mode, "control_mode", GeneratorControlMode::V),
        field(&G::k_droop, "k_droop"),
        field(&G::dead_band, "dead_band"),
        field(&G::mttf, "mttf"),
        field(&G::mttr, "mttr"),
        field<Holds::Buses>(&G::bus_idx, "bus_idx"),
        hidden(&G::given_bus_idx, "given_bus_idx"),
        field<Holds::Buses>(&G::controllable_bus_idx, "controllable_bus_idx"),
        field(&G::r0, "r0"),
        field(&G::r1, "r1"),
        field(&G::r2, "r2"),
        field(&G::x0, "x0"),
        field(&G::x1, "x1"),
        field(&G::x2, "x2"),
        field(&G::dispatchable, "dispatchable"),
        hidden(&G::must_run, "must_run"),
        field<Holds::Limits>(&G::pmax, "pmax"),
        field<Holds::Limits>(&G::pmin, "pmin"),
        field(&G::cost_1, "cost_1"),
        field(&G::cost_0, "cost_0"),
        field(&G::cost_2, "cost_2"),
        field(&G::startup_cost, "startup_cost"),
        hidden(&G::shutdown_cost, "shutdown_cost"),
        field(&G::availability, "availability"),
        field(&G::ramp_up, "ramp_up"),
        field(&G::ramp_down, "ramp_down"),
        field(&G::min_time_up, "min_time_up"),
        field(&G::min_time_down, "min_time_down"),
        hidden(&G::shift_key, "shift_key"),
        hidden(&G::capex, "capex"),
        hidden(&G::investment_candidate, "investment_candidate"),
        hidden(&G::investment_rate, "investment_rate"),
        hidden(&G::srap_p, "srap_p"),
        field<Holds::Origins>(&G::original_idx, "original_idx"),
        field(&G::is_at_dc_bus, "is_at_dc_bus"),
    };
  }
};

/// Batteries: generators that store. Energies are in MWh, states of charge per unit.
struct BatteryData : GeneratorData {
  using Base = GeneratorData;

  arma::vec enom;
  arma::vec e_min;
  arma::vec e_max;
  arma::vec min_soc;
  arma::vec max_soc;
  arma::vec soc_0;
  arma::vec discharge_efficiency;
  arma::vec charge_efficiency;
  arma::vec efficiency;

  explicit BatteryData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  static constexpr auto fields() {
    using B = BatteryData;
    return std::tuple{
        field(&B::enom, "enom"),
        field(&B::e_min, "e_min"),
        field(&B::e_max, "e_max"),
        field(&B::min_soc, "min_soc"),
        field(&B::max_soc, "max_soc", 1),
        field(&B::soc_0, "soc_0", 1),
        field(&B::discharge_efficiency, "discharge_efficiency", 1),
        field(&B::charge_efficiency, "charge_efficiency", 1),
        field(&B::efficiency, "efficiency", 1),
    };
  }
};

/// Loads and everything else with a given power, current or admittance. Demand is positive.
struct LoadData {
  std::uint64_t nelm;
  std::uint64_t nbus;
  TextColumn names;
  TextColumn idtag;
  Flags active;
  Flags controllable;  // holds a voltage, as a neighbouring grid may
  Flags is_slack;      // holds the angle as well
  arma::vec vm;        // that voltage, per unit
  arma::vec va;        // rad
  arma::cx_vec S;
  arma::cx_vec I;
  arma::cx_vec Y;
  std::vector<PhaseVector> S_delta_3ph;
  std::vector<PhaseVector> S_star_3ph;
  std::vector<PhaseVector> S_floating_3ph;
  std::vector<PhaseVector> I_delta_3ph;
  std::vector<PhaseVector> I_star_3ph;
  std::vector<PhaseVector> I_floating_3ph;
  std::vector<PhaseMatrix> Y_delta_3ph;
  std::vector<PhaseMatrix> Y_3ph;
  arma::vec mttf;
  arma::vec mttr;
  arma::ivec bus_idx;  // -1: none
  arma::vec cost;      // of shedding it
  arma::uvec original_idx;

  explicit LoadData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  /// Gives every element its three-phase entries, all zero. A circuit for balanced studies does without them.
  void add_phases();

  void set_S(std::size_t k, double P, double Q) { S(k) = {P, Q}; }
  /// Brings a load that was given in kW to MW.
  void scale_from_kilo(std::size_t k);

  // Sums over the active loads of each bus.
  arma::cx_vec get_injections_per_bus() const;
  arma::cx_vec get_current_injections_per_bus() const;
  arma::cx_vec get_admittance_injections_per_bus() const;

  static constexpr auto fields() {
    using L = LoadData;
    return std::tuple{
        field(&L::names, "names"),
        field(&L::idtag, "idtag"),
        field(&L::active, "active"),
        hidden(&L::controllable, "controllable"),
        hidden(&L::is_slack, "is_slack"),
        hidden(&L::vm, "vm", 1),
        hidden(&L::va, "va"),
        field(&L::S, "S"),
        field(&L::I, "I"),
        field(&L::Y, "Y"),
        hidden<Holds::PhaseValues>(&L::S_delta_3ph, "S_delta_3ph"),
        hidden<Holds::PhaseValues>(&L::S_star_3ph, "S_star_3ph"),
        hidden<Holds::PhaseValues>(&L::S_floating_3ph, "S_floating_3ph"),
        hidden<Holds::PhaseValues>(&L::I_delta_3ph, "I_delta_3ph"),
        hidden<Holds::PhaseValues>(&L::I_star_3ph, "I_star_3ph"),
        hidden<Holds::PhaseValues>(&L::I_floating_3ph, "I_floating_3ph"),
        hidden<Holds::PhaseValues>(&L::Y_delta_3ph, "Y_delta_3ph"),
        hidden<Holds::PhaseValues>(&L::Y_3ph, "Y_3ph"),
        field(&L::mttf, "mttf"),
        field(&L::mttr, "mttr"),
        field<Holds::Buses>(&L::bus_idx, "bus_idx"),
        field(&L::cost, "cost"),
        field<Holds::Origins>(&L::original_idx, "original_idx"),
    };
  }
};

struct ShuntData {
  std::uint64_t nelm;
  std::uint64_t nbus;
  TextColumn names;
  TextColumn idtag;
  Flags active;
  Flags controllable;  // continuously
  std::vector<ShuntControlMode> control_mode;
  arma::cx_vec Y;
  arma::ivec step;
  std::vector<std::vector<double>> g_steps;
  std::vector<std::vector<double>> b_steps;
  std::vector<PhaseMatrix> Y_3ph;
  std::vector<PhaseMatrix> Y_delta_3ph;
  arma::vec qmin;
  arma::vec qmax;
  arma::vec q_share;
  arma::vec vmin;  // voltage band of a controllable shunt
  arma::vec vmax;
  arma::vec cost;
  arma::vec mttf;
  arma::vec mttr;
  arma::ivec bus_idx;               // -1: none
  arma::ivec controllable_bus_idx;  // bus whose voltage it holds, -1: its own
  arma::uvec original_idx;
  arma::vec vset;

  explicit ShuntData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  /// Gives every element its three-phase entries, all zero. A circuit for balanced studies does without them.
  void add_phases();

  /// Sum over the active shunts of each bus.
  arma::cx_vec get_admittance_per_bus() const;

  static constexpr auto fields() {
    using S = ShuntData;
    return std::tuple{
        field(&S::names, "names"),
        field(&S::idtag, "idtag"),
        field(&S::active, "active"),
        field(&S::controllable, "controllable"),
        hidden(&S::control_mode, "control_mode", ShuntControlMode::Locked),
        field(&S::Y, "Y"),
        hidden(&S::step, "step"),
        hidden(&S::g_steps, "g_steps"),
        hidden(&S::b_steps, "b_steps"),
        hidden<Holds::PhaseValues>(&S::Y_3ph, "Y_3ph"),
        hidden<Holds::PhaseValues>(&S::Y_delta_3ph, "Y_delta_3ph"),
        field<Holds::Limits>(&S::qmin, "qmin"),
        field<Holds::Limits>(&S::qmax, "qmax"),
        field(&S::q_share, "q_share"),
        hidden(&S::vmin, "vmin"),
        hidden(&S::vmax, "vmax"),
        field(&S::cost, "cost"),
        field(&S::mttf, "mttf"),
        field(&S::mttr, "mttr"),
        field<Holds::Buses>(&S::bus_idx, "bus_idx"),
        field<Holds::Buses>(&S::controllable_bus_idx, "controllable_bus_idx"),
        field<Holds::Origins>(&S::original_idx, "original_idx"),
        field(&S::vset, "vset"),
    };
  }
};

/// The entry is zero where the element is out of service.
arma::cx_vec mask_by_active(const arma::cx_vec& values, const Flags& active);

/// Adds every element's value to its bus; elements without a bus are left out.
arma::cx_vec accumulate_per_bus(std::size_t nbus, const arma::ivec& bus_idx, const arma::cx_vec& values);

}  // namespace zelk
