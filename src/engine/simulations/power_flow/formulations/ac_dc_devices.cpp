/*
 * Translates the converters, angle-following HVDC lines and regulating transformers of an island
 * into variables and equations for a solver. Each device gets start values in u and controls: an
 * equation it wants, one to hold otherwise, and limits. DeviceFinder goes through converters,
 * links and tap changers in turn, and equations name variables, converters and taps by their
 * position in the lists it builds, so the order of insertion matters. find_ac_dc_devices then
 * takes the regulated branches out of a copy of the Ybus values. report_set_point warns about a
 * set point that was missed.
 */
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/core/units.hpp"

namespace zelk {

namespace {

/// One of the two controls of a converter, with its powers in MW and MVAr.
struct ConverterWish {
  ConverterControlType type;
  // Per unit where a voltage is held, degrees for Va_ac.
  double val;
  double val_min;
  double val_max;
  double val_droop;
  double droop_val;
  double droop_val_min;
  double droop_val_max;
  arma::sword bus;  // -1: its own
};

std::array<ConverterWish, 2> wishes_of(const VscData& d, std::size_t k) {
  // Filled by position, so the order here has to follow the fields of ConverterWish.
  return {{{d.control1[k], d.control1_val[k], d.control1_val_min[k], d.control1_val_max[k], d.control1_val_droop[k],
            d.control1_droop_val[k], d.control1_droop_val_min[k], d.control1_droop_val_max[k], d.control1_bus_idx[k]},
           {d.control2[k], d.control2_val[k], d.control2_val_min[k], d.control2_val_max[k], d.control2_val_droop[k],
            d.control2_droop_val[k], d.control2_droop_val_min[k], d.control2_droop_val_max[k], d.control2_bus_idx[k]}}};
}

bool is_reactive(ConverterControlType type) {
  using enum ConverterControlType;
  return type == Vm_ac || type == Q_ac || type == Q_droop;
}

// Vm_dc and Va_ac count as active too, since they are held by active power; Imax is neither.
bool is_active(ConverterControlType type) { return !is_reactive(type) && type != ConverterControlType::Imax; }

bool is_supported(ConverterControlType type) {
  using enum ConverterControlType;
  // P_dc_angle_droop is left out here, and can_follow admits it for the linear power flow.
  return std::ranges::contains(std::array{Vm_dc, Vm_ac, Va_ac, Q_ac, P_dc, P_ac, P_dc_droop, Q_droop, Imax}, type);
}

bool lacks_slope(const ConverterWish& wish) {
  using enum ConverterControlType;
  const bool has_droop = wish.type == P_dc_droop || wish.type == Q_droop;
  // droop divides by val_droop, so zero or a value that isn't finite can't give a line.
  return has_droop && (wish.val_droop == 0.0 || !std::isfinite(wish.val_droop));
}

/// The control that gives way first where a converter reaches its rating; -1 when it needs both.
int yielding_control(const std::array<ConverterWish, 2>& wishes) {
  using enum ConverterControlType;
  // The order is the priority: with P_dc and Vm_ac the voltage gives way, with Vm_dc and Q_ac the
  // reactive power. Vm_dc and Va_ac are not in the list, so a pair of these two gives -1.
  for (const ConverterControlType type : {Vm_ac, P_dc, P_dc_droop, P_ac, Q_ac, Q_droop}) {
    for (int i = 0; i < 2; ++i) {
      if (wishes[i].type == type) return i;
    }
  }
  return -1;
}

// Collects the devices of one island. It keeps references to what it is given, and find moves the
// result out, so an object serves for one call.
class DeviceFinder {
 public:
  DeviceFinder(const NumericalCircuit& island, const arma::uvec& grid_positions, const arma::cx_vec& V0,
               const PowerFlowOptions& options, Logger& logger)
      : island_(island), V0_(V0), options_(options), logger_(logger) {
    // Turns the list round: from the position of a bus in the grid to that in the island.
    for (std::size_t i = 0; i < grid_positions.n_elem; ++i) position_of_[grid_positions[i]] = i;
  }

  std::optional<AcDcDevices> find() {
    for (std::size_t k = 0; k < island_.vsc_data.nelm; ++k) add_converter(k);
    for (std::size_t k = 0; k < island_.hvdc_data.nelm; ++k) {
      if (follows_angles(island_.hvdc_data, k)) add_link(k);
    }
    for (const bool at_their_bus : {true, false}) {  // the first of several at one voltage holds it
      for (std::size_t k = 0; k < island_.active_branch_data.nelm; ++k) {
        // Transformers that end at the bus they regulate come in the first pass, so share_voltage
        // makes one of them the leader before it meets those that regulate from afar.
        if (ends_at_its_bus(k) == at_their_bus) add_tap_changer(k);
      }
    }
    // Checked after the loops, so that the log names each refused converter and not just the
    // first.
    if (is_open_) return std::nullopt;
    found_.u = u_;
    found_.injected.zeros(island_.bus_data.nbus);
    return std::move(found_);
  }

 private:
  /// Only the linear power flow has converters that follow an angle.
  bool can_follow(ConverterControlType type) const {
    return is_supported(type) ||
           (type == ConverterControlType::P_dc_angle_droop && options_.solver_type == SolverType::DC);
  }

  // The index returned is what equations use to name the variable.
  std::size_t add_variable(double start) {
    u_.push_back(start);
    return u_.size() - 1;
  }

  static Equation hold(Measure measure, std::size_t of, double value) { return {{{measure, of}}, value}; }
  static Equation hold(std::size_t variable, double value) { return hold(Measure::Variable, variable, value); }
  static Limit at_most(std::vector<Term> quantity, double highest, int side) {
    return {{std::move(quantity), highest}, side};
  }

  /// The range of a variable: its upper end first. `wants_it` where the device wants the variable itself.
  static std::vector<Limit> between(std::size_t variable, double lowest, double highest, bool wants_it = true) {
    // Both ends are written as upper bounds: 0.9 to 1.1 becomes x <= 1.1 and -x <= -0.9. The side
    // is 0 where the device wants something other than the variable, as a tap does, because the
    // sign of the variable alone then doesn't tell which way helps.
    const int side = wants_it ? 1 : 0;
    return {at_most({{Measure::Variable, variable}}, highest, -side),
            at_most({{Measure::Variable, variable, -1.0}}, -lowest, side)};
  }

  /// variable = value + sum(factor · term), divided by the steepest factor: a steep droop holds the terms.
  static Equation follow(std::size_t variable, std::vector<Term> terms, double value) {
    // With a factor of 50, x = v + 50 Vm becomes 0.02 x - Vm = v / 50, so no coefficient is larger
    // than 1. The scale starts at 1, so a flat droop leaves x with the factor 1.
    double scale = 1.0;
    for (const Term& term : terms) scale = std::max(scale, std::abs(term.factor));
    for (Term& term : terms) term.factor /= -scale;
    terms.push_back({Measure::Variable, variable, 1.0 / scale});
    return {std::move(terms), value / scale};
  }

  // Converters

  void add_converter(std::size_t k) {
    using enum ConverterControlType;
    const VscData& data = island_.vsc_data;
    const auto wishes = wishes_of(data, k);
    const std::string name = data.names[k];
    // The converter is dropped before it has variables, but the flag makes find return nothing for
    // the whole island.
    const auto refuse = [&](const std::string& why) {
      logger_.add_error(why, name, converter_control_type_to_text(wishes[0].type),
                        converter_control_type_to_text(wishes[1].type), "VSC");
      is_open_ = true;
    };
    if (!can_follow(wishes[0].type) || !can_follow(wishes[1].type)) return refuse("Unsupported VSC control pair");
    // Two controls of one type would leave the converter short of an equation.
    if (wishes[0].type == wishes[1].type) return refuse("VSC control1 and control2 are the same");
    if (std::ranges::any_of(wishes, lacks_slope)) return refuse("Not solved: a converter has a droop without slope");

    const bool has_negative_pole = data.F_dcn[k] >= 0;
    // The initializers run from top to bottom, so the variables of a converter lie side by side in
    // u_. Without a negative pole, F_dcn and P_dcn are 0, which is also a valid index:
    // has_negative_pole has to be asked before they are used.
    AcDcConverter c{.element = k,
                    .F = static_cast<arma::uword>(data.F[k]),
                    .T = static_cast<arma::uword>(data.T[k]),
                    .F_dcn = has_negative_pole ? static_cast<arma::uword>(data.F_dcn[k]) : 0,
                    .has_negative_pole = has_negative_pole,
                    .alpha1 = data.alpha1[k],
                    .alpha2 = data.alpha2[k],
                    .alpha3 = data.alpha3[k],
                    .rating = rating_in_power_flow(data.rates[k]) / island_.Sbase,
                    .is_limited = options_.limit_i_vsc,
                    .P_dc = add_variable(0.0),
                    .P_ac = add_variable(0.0),
                    .Q_ac = add_variable(0.0),
                    .P_dcn = has_negative_pole ? add_variable(-0.1) : 0};  // without current its voltage would be open
    // Calling control_of also sets start values in u_, so the variables must exist by now.
    std::array<DeviceControl, 2> controls{control_of(c, wishes[0]), control_of(c, wishes[1])};
    for (const int i : {0, 1}) {
      if (wishes[i].type == P_dc_angle_droop) {
        // The droop takes the power of the other control as its own set point.
        controls[i] = angle_droop(c, wishes[i], wishes[1 - i]);
        // An active partner has no equation left to itself, so the free place goes to Q_ac = 0. A
        // reactive one keeps its own.
        if (is_active(wishes[1 - i].type)) controls[1 - i] = {hold(c.Q_ac, 0.0)};
        if (is_active(wishes[1 - i].type) && wishes[1 - i].type != P_dc && wishes[1 - i].type != P_ac) {
          logger_.add_warning("A converter with angle droop does not follow its other control", name,
                              converter_control_type_to_text(wishes[1 - i].type), "", "VSC");
        }
      }
      // Who leads the angle of an area often is the only one to hold its voltage.
      if (wishes[1 - i].type == Va_ac) controls[i].can_rest = false;
    }
    // Comes after the angle droop has replaced its controls, since it adds limits to what stands
    // there.
    if (options_.limit_i_vsc) limit_current(c, wishes, controls);
    for (DeviceControl& control : controls) {
      control.device = name;
      control.device_class = "VSC";
      found_.controls.push_back(std::move(control));
    }
    // Added last: until here the size of the list is the number of this converter, which the
    // equations for current and room rely on.
    found_.converters.push_back(c);
  }

  DeviceControl control_of(const AcDcConverter& c, const ConverterWish& wish) {
    const double Sbase = island_.Sbase;
    // A control without a bus of its own choice acts at the converter's terminal.
    const auto bus = [&](arma::uword own) { return wish.bus >= 0 ? static_cast<arma::uword>(wish.bus) : own; };
    const double value = wish.val / Sbase;
    switch (wish.type) {
      case ConverterControlType::Vm_dc:
        return hold_voltage(bus(c.F), wish.val, c.P_dc, false);
      case ConverterControlType::Vm_ac:
        return hold_voltage(bus(c.T), wish.val, c.Q_ac, true);
      case ConverterControlType::Va_ac:
        return {hold(Measure::Va, bus(c.T), wish.val * degree), hold(c.P_ac, 0.0)};
      case ConverterControlType::P_dc:
        // Both powers count as drawn from their side, so without losses they are opposite: 50 MW
        // at an Sbase of 100 starts with P_dc = 0.5 and P_ac = -0.5.
        u_[c.P_dc] = value;
        u_[c.P_ac] = -value;
        return {hold(c.P_dc, value)};
      case ConverterControlType::P_ac:
        u_[c.P_ac] = value;
        u_[c.P_dc] = -value;
        return {hold(c.P_ac, value)};
      case ConverterControlType::Q_ac: {
        const double susceptance = island_.vsc_data.ysvs[c.element] / Sbase;
        if (susceptance != 0.0) {
          // Q_ac = susceptance · Vm², in place of the set point val: with ysvs 20 and an Sbase of
          // 100, a voltage of 1.1 gives 0.2 · 1.21 = 0.242.
          return {{{{Measure::Vm2, c.T, -susceptance}, {Measure::Variable, c.Q_ac}}}};
        }
        u_[c.Q_ac] = value;
        return {hold(c.Q_ac, value)};
      }
      case ConverterControlType::P_dc_droop:
        return droop(c, wish, c.P_dc, c.F);
      case ConverterControlType::Q_droop:
        return droop(c, wish, c.Q_ac, c.T);
      // Imax comes here. So does P_dc_angle_droop, whose control add_converter replaces
      // afterwards.
      default:
        // At its rating it feeds reactive power into the grid, which is what one wants of it there.
        u_[c.Q_ac] = -c.rating;
        return {hold(Measure::Current, found_.converters.size(), c.rating)};
    }
  }

  /// Of several devices at one voltage the first holds it, and the others do as much as it does.
  DeviceControl hold_voltage(arma::uword bus, double set_point, std::size_t power, bool holds_ac) {
    // Without a usable set point the voltage stays at its start value.
    const double Vm = is_voltage(set_point) ? set_point : std::abs(V0_(bus));
    // try_emplace leaves an earlier entry alone, so holder is the first device at this bus. A
    // later one gets the fallback power - power of the holder = 0, while the first falls back to
    // zero power.
    const auto [holder, is_first] = power_at_voltage_.try_emplace(bus, power);
    return {
        hold(Measure::Vm, bus, Vm),
        is_first ? hold(power, 0.0) : Equation{{{Measure::Variable, power}, {Measure::Variable, holder->second, -1.0}}},
        holds_ac};
  }

  // power = val + slope (Vm - droop_val) while the voltage is inside the band of the droop and the power in its range
  DeviceControl droop(const AcDcConverter& c, const ConverterWish& wish, std::size_t power, arma::uword bus) {
    const double Sbase = island_.Sbase;
    // val_droop is in percent: with a rating of 1 and val_droop 5 the slope is 20, and a change of
    // 0.05 in the voltage moves the power by the whole rating.
    const double slope = 100.0 * c.rating / wish.val_droop;
    const double at_zero = wish.val - slope * wish.droop_val;
    const double least = wish.val_min / Sbase;
    // std::clamp needs a lower end that isn't above the upper one.
    const double most = std::max(least, wish.val_max / Sbase);
    const auto power_at = [&](double Vm) { return std::clamp(at_zero + slope * Vm, least, most); };
    // The ends of the voltage band give the range of the power. They are sorted, because a
    // negative val_droop lets the power fall with the voltage.
    const auto [lowest, highest] = std::minmax({power_at(wish.droop_val_min), power_at(wish.droop_val_max)});
    u_[power] = power_at(std::abs(V0_(bus)));
    return {.wanted = follow(power, {{Measure::Vm, bus, slope}}, at_zero),
            .otherwise = hold(power, u_[power]),
            .can_rest = power == c.Q_ac,
            .limits = between(power, lowest, highest)};
  }

  // P_dc = the power that the other control asks for + val (Va of its bus - Va at the AC side), val in MW per degree
  DeviceControl angle_droop(const AcDcConverter& c, const ConverterWish& wish, const ConverterWish& other) const {
    // P_ac counts in the opposite direction to P_dc, hence the -1. A partner that sets no fixed
    // power contributes nothing.
    const double sign = other.type == ConverterControlType::P_dc   ? 1.0
                        : other.type == ConverterControlType::P_ac ? -1.0
                                                                   : 0.0;
    const double set_point = sign * other.val / island_.Sbase;
    // Angles are in radians: 10 MW per degree at an Sbase of 100 is 0.1 per degree, or about 5.73
    // per radian.
    const double slope = wish.val / degree / island_.Sbase;
    std::vector<Term> terms;
    // Without a bus to compare with there are no terms, and the equation is just P_dc = set_point.
    if (wish.bus >= 0) {
      terms = {{Measure::Va, static_cast<std::size_t>(wish.bus), slope}, {Measure::Va, c.T, -slope}};
    }
    return {.wanted = follow(c.P_dc, std::move(terms), set_point),
            .otherwise = hold(c.P_dc, set_point),
            .limits = between(c.P_dc, -c.rating, c.rating)};
  }

  /// One control gives way to the rating. The power that the other one holds does not leave it either.
  void limit_current(const AcDcConverter& c, const std::array<ConverterWish, 2>& wishes,
                     std::array<DeviceControl, 2>& controls) const {
    using enum ConverterControlType;
    const int yielding = yielding_control(wishes);
    // With Imax the current is an equation already, and a pair that needs both controls gets no
    // limits here.
    if (yielding < 0 || wishes[0].type == Imax || wishes[1].type == Imax) return;
    const std::size_t number = found_.converters.size();
    const ConverterControlType type = wishes[yielding].type;
    const ConverterControlType other = wishes[1 - yielding].type;
    if (type == Vm_ac && other == Va_ac) {
      // Both powers are what the area needs, and a lower voltage is all that it can offer.
      controls[yielding].limits.push_back(at_most({{Measure::Current, number}}, c.rating, -1));
      return;
    }
    // Puts a power between -room and +room by two limits, with the room as a term on the left,
    // since it changes with the state.
    const auto limit = [&](int i, std::size_t power, Term room) {
      // More drawn from the AC side is less drawn from the DC side, and a lower voltage.
      const bool is_opposite = std::ranges::contains(std::array{P_dc, P_dc_droop, Vm_ac}, wishes[i].type);
      // Remembers where the two limits of the rating begin: at 0 for a fixed power, at 2 behind
      // the range of a droop. Limits may be added after them, not before.
      controls[i].rating = static_cast<int>(controls[i].limits.size());
      for (const int sign : {1, -1}) {
        const Term drawn{Measure::Variable, power, static_cast<double>(sign)};
        controls[i].limits.push_back(at_most({drawn, room}, 0.0, is_opposite ? sign : -sign));
      }
    };
    // The control that yields loses the power it works with: Q_ac for a reactive one, P_ac
    // otherwise.
    const bool gives_up_Q = is_reactive(type);
    limit(yielding, gives_up_Q ? c.Q_ac : c.P_ac, {gives_up_Q ? Measure::RoomForQ : Measure::RoomForP, number, -1.0});
    // The second limit is for a partner that holds a power of the other kind. One that holds Vm_dc
    // or Va_ac has to take what its area needs.
    if (other == Vm_dc || other == Va_ac || is_reactive(other) == gives_up_Q) return;
    // Keeps a part of the rating for the yielding power: if least_room were 0.1, the other could
    // take 0.995 of the rating, and sqrt(1 - 0.99) = 0.1 would remain. The term with Vm scales
    // this with the voltage, as a current limit does.
    const double most = c.rating * std::sqrt(1.0 - least_room * least_room);
    limit(1 - yielding, gives_up_Q ? c.P_ac : c.Q_ac, {Measure::Vm, c.T, -most});
  }

  // HVDC lines

  void add_link(std::size_t k) {
    const HvdcData& data = island_.hvdc_data;
    const double Sbase = island_.Sbase;
    const auto F = static_cast<arma::uword>(data.F[k]);
    const auto T = static_cast<arma::uword>(data.T[k]);
    const HvdcPassage line = data.passage(k);
    const double Pset = line.Pset / Sbase;
    const double slope = line.droop / Sbase;
    const double reach = line.reach / Sbase;
    // Starts at the set point, which is also the flow when both angles are equal.
    const std::size_t P = add_variable(Pset);
    found_.links.push_back({k, F, T, P, line, Sbase});
    // P = Pset + slope (Va of F - Va of T), kept between -reach and reach. Where it can't follow
    // the angles it holds Pset.
    found_.controls.push_back({.wanted = follow(P, {{Measure::Va, F, slope}, {Measure::Va, T, -slope}}, Pset),
                               .otherwise = hold(P, Pset),
                               .can_rest = true,
                               .limits = between(P, -reach, reach),
                               .device = data.names[k],
                               .device_class = "HVDC Line"});
  }

  // Tap changers

  bool ends_at_its_bus(std::size_t k) const {
    // A controlled bus of -1 becomes a huge number in the cast, which matches no bus, so the
    // transformer falls into the second pass.
    const auto bus = position_of_.find(static_cast<arma::uword>(island_.active_branch_data.tap_controlled_buses[k]));
    if (bus == position_of_.end()) return false;
    const PassiveBranchData& branches = island_.passive_branch_data;
    return std::ranges::contains(std::array{branches.F[k], branches.T[k]}, static_cast<arma::sword>(bus->second));
  }

  void add_tap_changer(std::size_t k) {
    const ActiveBranchData& data = island_.active_branch_data;
    // A switched-off option makes the tap fixed, whatever the data say.
    const TapModuleControl module =
        options_.control_taps_modules ? data.tap_module_control_mode[k] : TapModuleControl::fixed;
    const TapPhaseControl phase = options_.control_taps_phase ? data.tap_phase_control_mode[k] : TapPhaseControl::fixed;
    RegulatingTap tap{.branch = k};
    // The number this transformer will have in the list; the flow equations name it before it is
    // added.
    const std::size_t number = found_.taps.size();
    if (const auto wanted = module_equation(module, k, number)) {
      tap.module = regulate(k, *wanted, data.tap_module[k], data.tap_module_min[k], data.tap_module_max[k]);
      // Has to follow regulate directly: share_voltage changes the last control, and the one for
      // the phase would take that place.
      if (module == TapModuleControl::Vm) share_voltage(k, wanted->terms.front().of, tap.module);
    }
    if (phase != TapPhaseControl::fixed) {
      const Measure flow = phase == TapPhaseControl::Pf ? Measure::Pf : Measure::Pt;
      tap.angle = regulate(k, hold(flow, number, data.Pset[k]), data.tap_angle[k], data.tap_angle_min[k],
                           data.tap_angle_max[k]);
    }
    // A negative index means that this tap isn't regulated. A transformer with neither is left
    // out, and its number goes to the next one.
    if (tap.module >= 0 || tap.angle >= 0) found_.taps.push_back(tap);
  }

  /// Transformers that share an end or join the same levels keep equal taps: if one moved alone, it would drive a
  /// current through the others. One drawn the other way round would have to move against them.
  void share_voltage(std::size_t k, arma::uword bus, arma::sword tap) {
    const PassiveBranchData& branches = island_.passive_branch_data;
    // The first transformer at a bus finds itself here and keeps its start tap as the fallback.
    const auto [holder, is_first] = tap_at_voltage_.try_emplace(bus, k, static_cast<std::size_t>(tap));
    const auto& [first, first_tap] = holder->second;
    const auto& Vnom = island_.bus_data.Vnom;
    const auto [F, T] = std::pair(branches.F[k], branches.T[k]);
    // Compares the levels end by end: 110/20 matches another 110/20, but not a 20/110. Equal
    // levels at both ends prove nothing, so they don't count.
    const bool join_same_levels =
        Vnom[F] != Vnom[T] && Vnom[F] == Vnom[branches.F[first]] && Vnom[T] == Vnom[branches.T[first]];
    const bool are_alike = F == branches.F[first] || T == branches.T[first] || join_same_levels;
    if (is_first || !are_alike) return;
    // In place of staying at its start, the tap falls back to the equation tap - first tap = 0.
    found_.controls.back().otherwise = {
        {{Measure::Variable, static_cast<std::size_t>(tap)}, {Measure::Variable, first_tap, -1.0}}};
  }

  // Nothing comes back for a fixed module, a missing bus or an unusable set point, and the
  // transformer then gets no module variable.
  std::optional<Equation> module_equation(TapModuleControl mode, std::size_t k, std::size_t number) const {
    const ActiveBranchData& data = island_.active_branch_data;
    if (mode == TapModuleControl::Qf) return hold(Measure::Qf, number, data.Qset[k]);
    if (mode == TapModuleControl::Qt) return hold(Measure::Qt, number, data.Qset[k]);
    const arma::sword regulated = data.tap_controlled_buses[k];
    if (mode != TapModuleControl::Vm || regulated < 0 || !is_voltage(data.vset[k])) return std::nullopt;
    const auto bus = position_of_.find(static_cast<arma::uword>(regulated));
    if (bus != position_of_.end()) return hold(Measure::Vm, bus->second, data.vset[k]);
    logger_.add_warning("Controlled bus index outside of the island, skipping control",
                        island_.passive_branch_data.names[k]);
    return std::nullopt;
  }

  /// A tap that may move starts inside its range, wherever it stands. One that went through all of it for next to
  /// nothing would only harm others.
  arma::sword regulate(std::size_t k, const Equation& wanted, double present, double lowest, double highest) {
    // Limits in the wrong order shrink to the single value lowest.
    highest = std::max(highest, lowest);
    const double range = highest - lowest;  // without an end there is no solution either
    // A present tap of 1.2 with a range from 0.9 to 1.1 starts at 1.1. If an end isn't a number,
    // range isn't either, and start passes that on instead of hiding it.
    const double start = std::isnan(range) ? range : std::min(std::max(present, lowest), highest);
    const std::size_t tap = add_variable(start);
    found_.controls.push_back({.wanted = wanted,
                               .otherwise = hold(tap, start),
                               .can_rest = true,
                               .least_influence = 0.02,
                               .limits = between(tap, lowest, highest, false),
                               .device = island_.passive_branch_data.names[k],
                               .device_class = "Transformer"});
    return static_cast<arma::sword>(tap);
  }

  const NumericalCircuit& island_;
  const arma::cx_vec& V0_;
  const PowerFlowOptions& options_;
  Logger& logger_;
  std::unordered_map<arma::uword, arma::uword> position_of_;       // of a bus of the grid in the island
  std::unordered_map<arma::uword, std::size_t> power_at_voltage_;  // variable of the first converter at each voltage
  // The first transformer that regulates each voltage, and the variable of its tap.
  std::unordered_map<arma::uword, std::pair<std::size_t, std::size_t>> tap_at_voltage_;
  AcDcDevices found_;
  // Start values in the order of the variables; find copies them into the result at the end.
  std::vector<double> u_;
  // Set by a refused converter and never cleared.
  bool is_open_ = false;
};

}  // namespace

void report_set_point(const DeviceControl& control, double miss, Logger& logger) {
  if (is_reached(miss)) return;
  // A control that follows its own equation misses it when another device shares the voltage, so
  // its state picks the reason.
  const char* why = control.state == DeviceControl::following ? "another device regulates this voltage"
                    : control.state == DeviceControl::resting ? "its control is inactive"
                                                              : "the device is at its limit";
  logger.add_warning(std::string("Set point out of reach: ") + why, control.device,
                     zelk::format("{:.4f}", control.wanted.value + miss), zelk::format("{:.4f}", control.wanted.value),
                     control.device_class);
}

std::optional<AcDcDevices> find_ac_dc_devices(const NumericalCircuit& island, const arma::uvec& grid_positions,
                                              const AdmittanceMatrices& admittances, const arma::cx_vec& V0,
                                              const PowerFlowOptions& options, Logger& logger) {
  auto devices = DeviceFinder(island, grid_positions, V0, options, logger).find();
  if (!devices) return devices;
  // Copies just the values, in the order of the nonzero entries, so the positions still refer to
  // the pattern of the matrix.
  devices->Ybus = arma::cx_vec(admittances.Ybus.values, admittances.Ybus.n_nonzero);
  for (const RegulatingTap& tap : devices->taps) {
    // The admittance of these branches changes with their taps, so the constant part must not hold
    // it as well. A branch stands once in taps even when both module and angle are regulated, so
    // it is taken out once.
    for (const auto& [place, y] : entries_of_branch(admittances, tap.branch)) devices->Ybus(place) -= y;
  }
  return devices;
}

}  // namespace zelk
