#pragma once

#include "engine/compiler/fields.hpp"
#include "engine/core/enumerations.hpp"

namespace zelk {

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
    using B = BranchParentData;
    return std::tuple{
        field(&B::names, "names"),
        field(&B::idtag, "idtag"),
        field(&B::dc, "dc"),
        field(&B::active, "active", 1),
        field<Holds::Limits>(&B::rates, "rates"),
        field<Holds::Limits>(&B::contingency_rates, "contingency_rates"),
        field<Holds::Limits>(&B::protection_rates, "protection_rates"),
        field<Holds::Buses>(&B::F, "F"),
        field<Holds::Buses>(&B::T, "T"),
        field(&B::mttf, "mttf"),
        field(&B::mttr, "mttr"),
        field(&B::monitor_loading, "monitor_loading", 1),
        field(&B::overload_cost, "overload_cost"),
        field<Holds::Origins>(&B::original_idx, "original_idx"),
        field(&B::reducible, "reducible"),
    };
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

  void set_R(std::size_t k, double value) { R(k) = value; }
  /// A branch without any impedance is reducible.
  void check_reducible(std::size_t k);
  /// Between two ends that have become one bus, no equation knows what flows through it.
  bool is_closed_switch(std::size_t k) const { return F[k] == T[k] && reducible[k]; }

  static constexpr auto fields() {
    using P = PassiveBranchData;
    return std::tuple{
        field(&P::R, "R"),
        field(&P::X, "X"),
        field(&P::G, "G"),
        field(&P::B, "B"),
        field(&P::R0, "R0"),
        field(&P::X0, "X0"),
        field(&P::G0, "G0"),
        field(&P::B0, "B0"),
        field(&P::R2, "R2"),
        field(&P::X2, "X2"),
        field(&P::G2, "G2"),
        field(&P::B2, "B2"),
        field(&P::conn, "conn"),
        hidden(&P::conn_f, "conn_f"),
        hidden(&P::conn_t, "conn_t"),
        hidden<Holds::PhaseValues>(&P::Yff_3ph, "Yff_3ph"),
        hidden<Holds::PhaseValues>(&P::Yft_3ph, "Yft_3ph"),
        hidden<Holds::PhaseValues>(&P::Ytf_3ph, "Ytf_3ph"),
        hidden<Holds::PhaseValues>(&P::Ytt_3ph, "Ytt_3ph"),
        hidden(&P::phN, "phN"),
        hidden(&P::phA, "phA"),
        hidden(&P::phB, "phB"),
        hidden(&P::phC, "phC"),
        field(&P::virtual_tap_t, "virtual_tap_t", 1),
        field(&P::virtual_tap_f, "virtual_tap_f", 1),
    };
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
    using A = ActiveBranchData;
    return std::tuple{
        field(&A::is_controlled, "is_controlled"),
        field(&A::m_taps, "m_taps"),
        field(&A::tau_taps, "tau_taps"),
        field(&A::tap_module, "tap_module", 1),
        field<Holds::Limits>(&A::tap_module_min, "tap_module_min", 0.1),
        field<Holds::Limits>(&A::tap_module_max, "tap_module_max", 1.5),
        field(&A::tap_angle, "tap_angle"),
        field<Holds::Limits>(&A::tap_angle_min, "tap_angle_min", -6.28),
        field<Holds::Limits>(&A::tap_angle_max, "tap_angle_max", 6.28),
        field(&A::tap_module_control_mode, "tap_module_control_mode"),
        field(&A::tap_phase_control_mode, "tap_phase_control_mode"),
        field(&A::tap_controlled_buses, "tap_controlled_buses"),
        field(&A::Pset, "Pset"),
        field(&A::Qset, "Qset"),
        field(&A::vset, "vset", 1),
    };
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

  static constexpr auto fields() {
    using H = HvdcData;
    return std::tuple{
        field(&H::dispatchable, "dispatchable"),
        field(&H::r, "r"),
        field(&H::Pset, "Pset"),
        field(&H::Pt, "Pt"),
        field(&H::Vset_f, "Vset_f"),
        field(&H::Vset_t, "Vset_t"),
        field(&H::Vnf, "Vnf"),
        field(&H::Vnt, "Vnt"),
        field(&H::angle_droop, "angle_droop"),
        field(&H::control_mode, "control_mode", HvdcControlType::type_1_Pset),
        field(&H::Qmin_f, "Qmin_f"),
        field(&H::Qmax_f, "Qmax_f"),
        field(&H::Qmin_t, "Qmin_t"),
        field(&H::Qmax_t, "Qmax_t"),
    };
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
    using V = VscData;
    return std::tuple{
        field<Holds::Buses>(&V::F_dcn, "F_dcn", -1),
        field(&V::Kdp, "Kdp", 1),
        field(&V::alpha1, "alpha1"),
        field(&V::alpha2, "alpha2"),
        field(&V::alpha3, "alpha3"),
        field(&V::control1, "control1", ConverterControlType::Vm_ac),
        field(&V::control2, "control2", ConverterControlType::P_ac),
        field(&V::control1_val, "control1_val", 1),
        field(&V::control2_val, "control2_val", 1),
        field(&V::control1_val_min, "control1_val_min"),
        field(&V::control1_val_max, "control1_val_max", 9999),
        field(&V::control1_val_droop, "control1_val_droop", 0.1),
        field(&V::control1_droop_val, "control1_droop_val", 1),
        field(&V::control1_droop_val_min, "control1_droop_val_min", 0.9),
        field(&V::control1_droop_val_max, "control1_droop_val_max", 1.1),
        field(&V::control2_val_min, "control2_val_min"),
        field(&V::control2_val_max, "control2_val_max", 9999),
        field(&V::control2_val_droop, "control2_val_droop", 0.1),
        field(&V::control2_droop_val, "control2_droop_val", 1),
        field(&V::control2_droop_val_min, "control2_droop_val_min", 0.9),
        field(&V::control2_droop_val_max, "control2_droop_val_max", 1.1),
        field<Holds::Buses>(&V::control1_bus_idx, "control1_bus_idx", -1),
        field<Holds::Buses>(&V::control2_bus_idx, "control2_bus_idx", -1),
        field<Holds::Elements>(&V::control1_branch_idx, "control1_branch_idx", -1),
        field<Holds::Elements>(&V::control2_branch_idx, "control2_branch_idx", -1),
        field(&V::min_ac_voltage, "min_ac_voltage", 0.1),
        field(&V::ysvs, "ysvs"),
    };
  }
};

}  // namespace zelk
