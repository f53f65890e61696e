#pragma once

#include "engine/compiler/fields.hpp"
#include "engine/compiler/hvdc_passage.hpp"
#include "engine/core/enumerations.hpp"

namespace zelk {

// Promise: a loading is the power over the rating and this, in linear studies the smaller one.
inline constexpr double no_rating = 1e-9;
inline constexpr double no_linear_rating = 1e-20;

/// What every element between two buses has. Ratings are in MW.
struct BranchParentData {
  std::uint64_t nelm;
  std::uint64_t nbus;
  TextColumn names;
  TextColumn idtag;
  arma::ivec dc;
  Flags active;
  arma::vec rates;
  arma::vec contingency_rates;
  arma::vec protection_rates;
  arma::ivec F;    // from bus, -1: none
  arma::ivec T;    // to bus, -1: none
  arma::vec mttf;  // h
  arma::vec mttr;  // h
  Flags monitor_loading;
  arma::vec overload_cost;
  arma::uvec original_idx;
  Bits reducible;  // without impedance: its two buses may become one

  explicit BranchParentData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  /// Gives element k its two buses. Refuses positions beyond the record with std::out_of_range.
  void set_bus_from_to(std::size_t k, std::int64_t f, std::int64_t t);

  // Incidence, element by bus: 1 at (k, F[k]) and at (k, T[k]). An element between one and the same bus has no entry.
  arma::SpMat<std::int32_t> C_branch_bus_f() const;
  arma::SpMat<std::int32_t> C_branch_bus_t() const;

  /// Positions of the elements whose loading is monitored.
  arma::uvec get_flagged_branch_indices() const;

  static constexpr auto fields() {
    using Record = BranchParentData;
    return std::tuple(COLUMN(names), COLUMN(idtag), COLUMN(dc), COLUMN(active, 1), COLUMN_OF(Limits, rates),
                      COLUMN_OF(Limits, contingency_rates), COLUMN_OF(Limits, protection_rates), COLUMN_OF(Buses, F),
                      COLUMN_OF(Buses, T), COLUMN(mttf), COLUMN(mttr), COLUMN(monitor_loading, 1),
                      COLUMN(overload_cost), COLUMN_OF(Origins, original_idx), COLUMN(reducible));
  }
};

/// The impedances of lines, transformers and the other passive branches, per unit.
struct PassiveBranchData : BranchParentData {
  using Base = BranchParentData;

  arma::vec R;  // positive sequence
  arma::vec X;
  arma::vec G;
  arma::vec B;
  arma::vec R0;  // zero sequence
  arma::vec X0;
  arma::vec G0;
  arma::vec B0;
  arma::vec R2;  // negative sequence
  arma::vec X2;
  arma::vec G2;
  arma::vec B2;
  std::vector<WindingsConnection> conn;
  std::vector<WindingType> conn_f;
  std::vector<WindingType> conn_t;
  std::vector<PhaseMatrix> Yff_3ph;
  std::vector<PhaseMatrix> Yft_3ph;
  std::vector<PhaseMatrix> Ytf_3ph;
  std::vector<PhaseMatrix> Ytt_3ph;
  arma::ivec phN;  // 1: the element has this conductor
  arma::ivec phA;
  arma::ivec phB;
  arma::ivec phC;
  arma::vec virtual_tap_t;  // ratios that follow from the nominal voltages of the buses
  arma::vec virtual_tap_f;

  explicit PassiveBranchData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  /// Gives every element its three-phase entries, all zero. A circuit for balanced studies does without them.
  void add_phases();

  /// A branch without any impedance is reducible, unless its flow or something that lies beside it has to count.
  void check_reducible(std::size_t k, bool has_to_count);
  /// Between two ends that have become one bus, no equation knows what flows through it.
  bool is_closed_switch(std::size_t k) const { return F[k] == T[k] && reducible[k]; }

  static constexpr auto fields() {
    using Record = PassiveBranchData;
    return std::tuple(COLUMN(R), COLUMN(X), COLUMN(G), COLUMN(B), COLUMN(R0), COLUMN(X0), COLUMN(G0), COLUMN(B0),
                      COLUMN(R2), COLUMN(X2), COLUMN(G2), COLUMN(B2), COLUMN(conn), HIDDEN(conn_f), HIDDEN(conn_t),
                      COLUMN_OF(PhaseValues, Yff_3ph), COLUMN_OF(PhaseValues, Yft_3ph), COLUMN_OF(PhaseValues, Ytf_3ph),
                      COLUMN_OF(PhaseValues, Ytt_3ph), HIDDEN(phN), HIDDEN(phA), HIDDEN(phB), HIDDEN(phC),
                      COLUMN(virtual_tap_t, 1), COLUMN(virtual_tap_f, 1));
  }
};

/// Taps and set points of the same branches, entry by entry.
struct ActiveBranchData {
  std::uint64_t nelm;
  std::uint64_t nbus;
  Flags is_controlled;
  arma::vec m_taps;
  arma::vec tau_taps;
  arma::vec tap_module;
  arma::vec tap_module_min;
  arma::vec tap_module_max;
  arma::vec tap_angle;  // rad
  arma::vec tap_angle_min;
  arma::vec tap_angle_max;
  std::vector<TapModuleControl> tap_module_control_mode;
  std::vector<TapPhaseControl> tap_phase_control_mode;
  arma::ivec tap_controlled_buses;  // where the tap holds a voltage; an island keeps the whole circuit's positions
  arma::vec Pset;                   // per unit
  arma::vec Qset;                   // per unit
  arma::vec vset;
  bool any_pf_control = false;  // some branch or converter controls a power flow

  explicit ActiveBranchData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  static constexpr auto fields() {
    using Record = ActiveBranchData;
    return std::tuple(COLUMN(is_controlled), COLUMN(m_taps), COLUMN(tau_taps), COLUMN(tap_module, 1),
                      COLUMN_OF(Limits, tap_module_min, 0.1), COLUMN_OF(Limits, tap_module_max, 1.5), COLUMN(tap_angle),
                      COLUMN_OF(Limits, tap_angle_min, -6.28), COLUMN_OF(Limits, tap_angle_max, 6.28),
                      COLUMN(tap_module_control_mode), COLUMN(tap_phase_control_mode), COLUMN(tap_controlled_buses),
                      COLUMN(Pset), COLUMN(Qset), COLUMN(vset, 1));
  }
};

/// HVDC lines. Powers are in MW and MVAr.
struct HvdcData : BranchParentData {
  using Base = BranchParentData;

  Flags dispatchable;
  arma::vec r;     // ohm
  arma::vec Pset;  // from -> to
  arma::vec Pt;
  arma::vec Vset_f;  // per unit
  arma::vec Vset_t;
  arma::vec Vnf;  // kV
  arma::vec Vnt;
  arma::vec angle_droop;  // MW/deg
  std::vector<HvdcControlType> control_mode;
  arma::vec Qmin_f;
  arma::vec Qmax_f;
  arma::vec Qmin_t;
  arma::vec Qmax_t;

  explicit HvdcData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  HvdcPassage passage(std::size_t k) const;

  static constexpr auto fields() {
    using Record = HvdcData;
    return std::tuple(COLUMN(dispatchable), COLUMN(r), COLUMN(Pset), COLUMN(Pt), COLUMN(Vset_f), COLUMN(Vset_t),
                      COLUMN(Vnf), COLUMN(Vnt), COLUMN(angle_droop), COLUMN(control_mode, HvdcControlType::type_1_Pset),
                      COLUMN(Qmin_f), COLUMN(Qmax_f), COLUMN(Qmin_t), COLUMN(Qmax_t));
  }
};

/// What the HVDC lines do to the grid at given voltage angles.
struct HvdcInjections {
  arma::vec Pbus;  // per unit, into each bus
  arma::vec losses;
  arma::vec loading;
  arma::vec Pf;  // per unit, into the from bus
  arma::vec Pt;
  std::size_t n_free = 0;  // lines that follow the angle difference
};
HvdcInjections compute_hvdc_injections(const HvdcData& hvdc, const arma::vec& Va, double Sbase);

/// Voltage-source converters: the DC side is `F`, the AC side `T`.
struct VscData : BranchParentData {
  using Base = BranchParentData;

  arma::ivec F_dcn;  // bus of the negative pole
  arma::vec Kdp;     // droop gain
  arma::vec alpha1;  // losses: constant, linear and quadratic in the current
  arma::vec alpha2;
  arma::vec alpha3;
  std::vector<ConverterControlType> control1;
  std::vector<ConverterControlType> control2;
  arma::vec control1_val;
  arma::vec control2_val;
  arma::vec control1_val_min;
  arma::vec control1_val_max;
  arma::vec control1_val_droop;
  arma::vec control1_droop_val;
  arma::vec control1_droop_val_min;
  arma::vec control1_droop_val_max;
  arma::vec control2_val_min;
  arma::vec control2_val_max;
  arma::vec control2_val_droop;
  arma::vec control2_droop_val;
  arma::vec control2_droop_val_min;
  arma::vec control2_droop_val_max;
  arma::ivec control1_bus_idx;  // -1: acts on its own bus
  arma::ivec control2_bus_idx;
  arma::ivec control1_branch_idx;  // converter whose flow it controls, -1: none
  arma::ivec control2_branch_idx;
  arma::vec min_ac_voltage;
  arma::vec ysvs;  // MVAr at 1 per unit of voltage

  explicit VscData(std::uint64_t nelm = 0, std::uint64_t nbus = 0);

  static constexpr auto fields() {
    using Record = VscData;
    return std::tuple(COLUMN_OF(Buses, F_dcn, -1), COLUMN(Kdp, 1), COLUMN(alpha1), COLUMN(alpha2), COLUMN(alpha3),
                      COLUMN(control1, ConverterControlType::Vm_ac), COLUMN(control2, ConverterControlType::P_ac),
                      COLUMN(control1_val, 1), COLUMN(control2_val, 1), COLUMN(control1_val_min),
                      COLUMN(control1_val_max, 9999), COLUMN(control1_val_droop, 0.1), COLUMN(control1_droop_val, 1),
                      COLUMN(control1_droop_val_min, 0.9), COLUMN(control1_droop_val_max, 1.1),
                      COLUMN(control2_val_min), COLUMN(control2_val_max, 9999), COLUMN(control2_val_droop, 0.1),
                      COLUMN(control2_droop_val, 1), COLUMN(control2_droop_val_min, 0.9),
                      COLUMN(control2_droop_val_max, 1.1), COLUMN_OF(Buses, control1_bus_idx, -1),
                      COLUMN_OF(Buses, control2_bus_idx, -1), COLUMN_OF(Elements, control1_branch_idx, -1),
                      COLUMN_OF(Elements, control2_branch_idx, -1), COLUMN(min_ac_voltage, 0.1), COLUMN(ysvs));
  }
};

}  // namespace zelk
