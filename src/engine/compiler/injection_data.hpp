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
  arma::vec srap_p;  // what a remedial action may take
  arma::uvec original_idx;
  Flags is_at_dc_bus;
  std::map<std::string, std::int32_t> name_to_idx;

  explicit GeneratorData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  /// Sums over the active units of each bus.
  arma::cx_vec get_injections_per_bus() const;

  /// Whether a unit delivers the reactive power that it is set to, whatever the voltage.
  bool has_given_q(std::size_t k) const;

  /// Sets the active power of a unit, and the reactive limits that it has there.
  void set_power(std::size_t k, double P);

  static constexpr auto fields() {
    using Record = GeneratorData;
    return std::tuple(
        COLUMN(names), COLUMN(idtag), COLUMN(controllable), COLUMN(installed_p), COLUMN(active), COLUMN(p), COLUMN(q),
        COLUMN(v), COLUMN_OF(Limits, qmin), COLUMN_OF(Limits, qmax), HIDDEN(q_curve), COLUMN(snom), COLUMN(q_share),
        COLUMN(control_mode, GeneratorControlMode::V), COLUMN(k_droop), COLUMN(dead_band), COLUMN(mttf), COLUMN(mttr),
        COLUMN_OF(Buses, bus_idx), HIDDEN(given_bus_idx), COLUMN_OF(Buses, controllable_bus_idx), COLUMN(r0),
        COLUMN(r1), COLUMN(r2), COLUMN(x0), COLUMN(x1), COLUMN(x2), COLUMN(dispatchable), HIDDEN(must_run),
        COLUMN_OF(Limits, pmax), COLUMN_OF(Limits, pmin), COLUMN(cost_1), COLUMN(cost_0), COLUMN(cost_2),
        COLUMN(startup_cost), HIDDEN(shutdown_cost), COLUMN(availability), COLUMN(ramp_up), COLUMN(ramp_down),
        COLUMN(min_time_up), COLUMN(min_time_down), HIDDEN(shift_key), HIDDEN(capex), HIDDEN(investment_candidate),
        HIDDEN(srap_p), COLUMN_OF(Origins, original_idx), COLUMN(is_at_dc_bus));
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
    using Record = BatteryData;
    return std::tuple(COLUMN(enom), COLUMN(e_min), COLUMN(e_max), COLUMN(min_soc), COLUMN(max_soc, 1), COLUMN(soc_0, 1),
                      COLUMN(discharge_efficiency, 1), COLUMN(charge_efficiency, 1), COLUMN(efficiency, 1));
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

  /// Brings a load that was given in kW to MW.
  void scale_from_kilo(std::size_t k);

  // Sums over the active loads of each bus.
  arma::cx_vec get_injections_per_bus() const;
  arma::cx_vec get_current_injections_per_bus() const;
  arma::cx_vec get_admittance_injections_per_bus() const;

  static constexpr auto fields() {
    using Record = LoadData;
    return std::tuple(
        COLUMN(names), COLUMN(idtag), COLUMN(active), HIDDEN(controllable), HIDDEN(is_slack), HIDDEN(vm, 1), HIDDEN(va),
        COLUMN(S), COLUMN(I), COLUMN(Y), COLUMN_OF(PhaseValues, S_delta_3ph), COLUMN_OF(PhaseValues, S_star_3ph),
        COLUMN_OF(PhaseValues, S_floating_3ph), COLUMN_OF(PhaseValues, I_delta_3ph), COLUMN_OF(PhaseValues, I_star_3ph),
        COLUMN_OF(PhaseValues, I_floating_3ph), COLUMN_OF(PhaseValues, Y_delta_3ph), COLUMN_OF(PhaseValues, Y_3ph),
        COLUMN(mttf), COLUMN(mttr), COLUMN_OF(Buses, bus_idx), COLUMN(cost), COLUMN_OF(Origins, original_idx));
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
    using Record = ShuntData;
    return std::tuple(COLUMN(names), COLUMN(idtag), COLUMN(active), COLUMN(controllable),
                      HIDDEN(control_mode, ShuntControlMode::Locked), COLUMN(Y), HIDDEN(step), HIDDEN(g_steps),
                      HIDDEN(b_steps), COLUMN_OF(PhaseValues, Y_3ph), COLUMN_OF(PhaseValues, Y_delta_3ph),
                      COLUMN_OF(Limits, qmin), COLUMN_OF(Limits, qmax), COLUMN(q_share), HIDDEN(vmin), HIDDEN(vmax),
                      COLUMN(cost), COLUMN(mttf), COLUMN(mttr), COLUMN_OF(Buses, bus_idx),
                      COLUMN_OF(Buses, controllable_bus_idx), COLUMN_OF(Origins, original_idx), COLUMN(vset));
  }
};

}  // namespace zelk
