/*
 * Adds the resistance, the other impedances and the fault data to a bound class of branches, by
 * templates that take the class object and read the C++ type from it. Where types differ in their
 * members, `requires` settles while compiling what gets bound. The help of a constructor is copied
 * from these properties, so call the templates before binding the constructor. The texts for tap
 * changers are constants, to be passed with the arguments.
 */
#pragma once

// What several classes of branches have, with one text for all of them.

#include <concepts>

#include "engine/devices/dc_line.hpp"
#include "python/bind.hpp"

namespace zelk {

/// Binds the resistance and what changes it.
template <typename Class>
void def_resistance(Class& cls) {
  using Branch = typename Class::type;
  cls.def_readwrite("R", &Branch::R, "Series resistance of the whole branch (pu).")
      .def_readwrite("tolerance", &Branch::tolerance,
                     "Tolerance of the resistance (%): `BranchImpedanceMode` tells how studies count it.")
      .def_readwrite("temp_base", &Branch::temp_base, "Temperature at which the branch has the resistance `R` (°C).")
      .def_readwrite("alpha", &Branch::alpha,
                     "Temperature coefficient of the resistance (1/°C): in operation it is "
                     "R (1 + alpha (temp_oper - temp_base)).");
  constexpr const char* temp_oper = "Temperature in operation (°C).";
  // Python reads a copy from a DcLine: filling that copy leaves the line as it was until the
  // series is assigned back. The test is for the exact type, so a class derived from DcLine would
  // take the other way.
  if constexpr (std::same_as<Branch, DcLine>) {
    def_copied(cls, "temp_oper", &Branch::temp_oper, temp_oper);
  } else {
    cls.def_readwrite("temp_oper", &Branch::temp_oper, temp_oper);
  }
}

/// Binds the other impedances. Three-phase power flows read the zero sequence of lines alone.
template <typename Class>
void def_impedances(Class& cls) {
  using Branch = typename Class::type;
  // With a `ys_abc()` that a const branch can call, the help of R0 is "Zero-sequence resistance
  // (pu), for three-phase power flows.", else "Zero-sequence resistance (pu, only stored).".
  constexpr bool has_phases = requires(const Branch& branch) { branch.ys_abc(); };
  const std::string use = has_phases ? " (pu), for three-phase power flows." : " (pu, only stored).";
  cls.def_readwrite("X", &Branch::X, "Series reactance of the whole branch (pu).")
      .def_readwrite("R0", &Branch::R0, ("Zero-sequence resistance" + use).c_str())
      .def_readwrite("X0", &Branch::X0, ("Zero-sequence reactance" + use).c_str())
      .def_readwrite("R2", &Branch::R2, "Negative-sequence resistance (pu, only stored).")
      .def_readwrite("X2", &Branch::X2, "Negative-sequence reactance (pu, only stored).");
  // B0 answers for B and B2 too: a type that has it but lacks one of those doesn't compile, and a
  // type with B alone gets no property here.
  if constexpr (requires { &Branch::B0; }) {
    cls.def_readwrite("B", &Branch::B, "Shunt susceptance of the whole branch (pu). Half of it stands at each end.")
        .def_readwrite("B0", &Branch::B0, ("Zero-sequence susceptance" + use).c_str())
        .def_readwrite("B2", &Branch::B2, "Negative-sequence susceptance (pu, only stored).");
  }
  if constexpr (requires { &Branch::G0; }) {
    cls.def_readwrite("G", &Branch::G, "Shunt conductance of the whole branch (pu). Half of it stands at each end.")
        .def_readwrite("G0", &Branch::G0, "Zero-sequence conductance (pu, only stored).")
        .def_readwrite("G2", &Branch::G2, "Negative-sequence conductance (pu, only stored).");
  }
}

/// Binds where a fault would be. Studies have none.
template <typename Class>
void def_fault(Class& cls) {
  using Branch = typename Class::type;
  cls.def_readwrite("r_fault", &Branch::r_fault, "Fault resistance (Ω, only stored).")
      .def_readwrite("fault_pos", &Branch::fault_pos,
                     "Place of the fault, as a share of the length (0-1, only stored).");
  if constexpr (requires { &Branch::x_fault; }) {
    cls.def_readwrite("x_fault", &Branch::x_fault, "Fault reactance (Ω, only stored).");
  }
}

/// The settings of a tap changer, which several constructors take.
namespace tap_changer_text {
// `text_of_argument` first looks for a property whose name is this sentence. Finding none, it
// takes the sentence itself and doesn't look at the property that has the argument's name.
inline constexpr const char* total_positions =
    "Number of tap positions (only stored): studies read `tap_module` and `tap_phase`.";
inline constexpr const char* neutral_position = "Position without any deviation, counted from 0.";
inline constexpr const char* normal_position = "Position in normal operation, counted from 0 (only stored).";
inline constexpr const char* dV = "Change of the voltage from one position to the next (pu).";
inline constexpr const char* asymmetry_angle = "Angle of the added voltage, for the type `Asymmetrical` (deg).";
inline constexpr const char* tc_type = "What the positions change: magnitude, phase shift or both.";
}  // namespace tap_changer_text

}  // namespace zelk
