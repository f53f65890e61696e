#pragma once

#include <armadillo>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

// The devices of an island that make equations of their own: tap changers, converters and HVDC lines that follow the
// voltage angles. Their quantities are variables u of the power flow beside the voltages; as many equations hold them.
// Both pf_ac_dc_formulation.cpp and, for the DC power flow, linear_ac_dc_power_flow.cpp solve them.

/// Something that an equation speaks of. All values per unit and rad; powers flow from the bus into the device.
enum class Measure {
  Vm,        // of a bus
  Vm2,       // Vm²
  Va,        // of a bus
  Variable,  // u
  Pf,        // of a tap changer's branch
  Pt,
  Qf,
  Qt,
  Current,   // of a converter at its AC side
  RoomForQ,  // that a converter's rating and its P leave
  RoomForP,
};

struct Term {
  Measure measure;
  std::size_t of;  // bus, variable, tap changer or converter
  double factor = 1.0;
};

/// sum(factor · term) = value
struct Equation {
  std::vector<Term> terms;
  double value = 0.0;
};

/// sum(factor · term) <= value
struct Limit : Equation {
  /// What a device that stands at it gets: less than it wants (-1) or more (1). 0 where only the grid can tell.
  int side = 0;
};

/// What a device does: it follows `wanted` as long as every limit is kept. At a limit that one takes the equation's
/// place.
struct DeviceControl {
  static constexpr int following = -1;
  static constexpr int resting = -2;

  Equation wanted;
  Equation otherwise;             // while another device holds the voltage that this one would hold, or while it rests
  bool can_rest = false;          // the grid has a solution without it
  double least_influence = 1e-4;  // on what it wants, beside what it does to the grid: with less it rests
  std::vector<Limit> limits;
  int rating = -1;  // the first of the last two limits, where these are what a converter's rating leaves for this power
  std::string device;
  std::string device_class;
  int state = following;  // or the number of a limit

  bool gave_up = false;  // it stays where it stands: its next move led nowhere
};

inline bool holds_voltage(const DeviceControl& control) {
  return control.wanted.terms.size() == 1 && control.wanted.terms[0].measure == Measure::Vm;
}

/// What a tap does to what it regulates depends on the whole grid.
inline bool is_tap(const DeviceControl& control) { return !control.limits.empty() && control.limits[0].side == 0; }

inline bool is_at_rating(const DeviceControl& control) {
  return control.rating >= 0 && control.state >= control.rating;
}

/// What an equation may miss by without a word, per unit.
inline bool is_reached(double miss) { return std::abs(miss) <= 1e-5; }

/// Names the device when it misses what it wants, and says why.
void report_set_point(const DeviceControl& control, double miss, Logger& logger);

struct RegulatingTap {
  arma::uword branch;
  arma::sword module = -1;  // its variables; -1 where it stands still
  arma::sword angle = -1;
};

/// The part of its rating that a converter always keeps for the power that gives way at the limit of its current.
inline constexpr double least_room = 0.01;

struct AcDcConverter {
  arma::uword element;
  arma::uword F;
  arma::uword T;
  arma::uword F_dcn;  // where it has a negative pole
  bool has_negative_pole;
  double alpha1;
  double alpha2;
  double alpha3;
  double rating;
  bool is_limited;  // to its rating
  // Its variables. The last one exists with a negative pole.
  std::size_t P_dc;
  std::size_t P_ac;
  std::size_t Q_ac;
  std::size_t P_dcn;
};

/// Its variable is the power P that is sent: from F to T, or the other way where it is negative.
struct AngleLink {
  arma::uword element;
  arma::uword F;
  arma::uword T;
  std::size_t variable;
  HvdcPassage line;
  double Sbase;

  /// Per unit, as P is.
  HvdcDraw draw(double P) const {
    const HvdcDraw MW = line.draw(P * Sbase);
    return {MW.Pf / Sbase, MW.Pt / Sbase, MW.slope_f, MW.slope_t};
  }
};

struct AcDcDevices {
  std::vector<RegulatingTap> taps;
  std::vector<AcDcConverter> converters;
  std::vector<AngleLink> links;
  std::vector<DeviceControl> controls;
  arma::vec u;            // the variables as the last solution left them
  arma::cx_vec injected;  // what converters and links then feed into each bus: the problem's S contains it
  arma::cx_vec Ybus;      // values of the problem's matrix without the branches of the taps

  bool is_empty() const { return u.is_empty(); }
};

/// Calls `visit(bus, variable, S, dS / dvariable)` for everything that devices draw from buses.
template <typename Visit>
void for_each_draw(const AcDcDevices& devices, const arma::vec& u, Visit&& visit) {
  for (const AcDcConverter& c : devices.converters) {
    visit(c.F, c.P_dc, std::complex<double>(u[c.P_dc]), std::complex<double>(1.0));
    visit(c.T, c.P_ac, std::complex<double>(u[c.P_ac]), std::complex<double>(1.0));
    visit(c.T, c.Q_ac, std::complex<double>(0.0, u[c.Q_ac]), std::complex<double>(0.0, 1.0));
    if (c.has_negative_pole) visit(c.F_dcn, c.P_dcn, std::complex<double>(u[c.P_dcn]), std::complex<double>(1.0));
  }
  for (const AngleLink& link : devices.links) {
    const HvdcDraw draw = link.draw(u[link.variable]);
    visit(link.F, link.variable, std::complex<double>(draw.Pf), std::complex<double>(draw.slope_f));
    visit(link.T, link.variable, std::complex<double>(draw.Pt), std::complex<double>(draw.slope_t));
  }
}

/// The converters, the tap changers that regulate and the lines that follow the angles of an island, at their set
/// points. `V0` holds the voltages that are asked for without a value, `grid_positions` tells where in the grid each
/// bus stands. Nothing when the controls of a converter leave it open what it does; the log then names it.
std::optional<AcDcDevices> find_ac_dc_devices(const NumericalCircuit& island, const arma::uvec& grid_positions,
                                              const AdmittanceMatrices& admittances, const arma::cx_vec& V0,
                                              const PowerFlowOptions& options, Logger& logger);

/// Where the two-port of branch k stands in the values of Ybus, and what it adds there.
inline std::array<std::pair<arma::uword, std::complex<double>>, 4> entries_of_branch(const AdmittanceMatrices& y,
                                                                                     arma::uword k) {
  return {{{y.ybus_ff_pos(k), y.yff(k)},
           {y.ybus_ft_pos(k), y.yft(k)},
           {y.ybus_tf_pos(k), y.ytf(k)},
           {y.ybus_tt_pos(k), y.ytt(k)}}};
}

/// The line's power depends on the voltage angles at its ends.
inline bool follows_angles(const HvdcData& lines, std::size_t k) {
  return lines.active[k] && lines.passage(k).droop != 0.0;
}

}  // namespace zelk
