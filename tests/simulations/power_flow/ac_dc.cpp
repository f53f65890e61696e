// Grids with converters, DC lines, regulating transformers and HVDC lines that follow the angles. One checker holds
// every result against the physics and against what each device was asked to do.

#include <doctest/doctest.h>

#include <format>
#include <numbers>
#include <random>
#include <set>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/io/matpower/convert.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/power_flow/balance.hpp"
#include "tests/simulations/power_flow/converter_controls.hpp"

using namespace zelk;
using namespace zelk::test;
using enum ConverterControlType;
using Complex = std::complex<double>;

namespace {

std::shared_ptr<Bus> add_dc_bus(MultiCircuit& grid, const std::string& name) {
  return add_bus(grid, {.name = name, .is_dc = true});
}

void add_dc_line(MultiCircuit& grid, const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to, double r) {
  add(grid, grid.dc_lines, DcLineArgs{.bus_from = from, .bus_to = to, .r = r});
}

using Control = ConverterControl;

// The DC bus becomes the from end and the AC bus the to end, and the checker reads them that way.
// The name joins both bus names, such as DCA-A2, and turns up in messages that tests compare word
// for word. Both controls get a droop of 5 percent, which matters only where a droop mode is
// chosen.
std::shared_ptr<Vsc> convert(MultiCircuit& grid, const std::shared_ptr<Bus>& dc, const std::shared_ptr<Bus>& ac,
                             Control first, Control second, double rate = 100.0) {
  return add(grid, grid.vscs,
             VscArgs{.bus_from = dc,
                     .bus_to = ac,
                     .name = dc->name + "-" + ac->name,
                     .rate = rate,
                     .control1 = first.type,
                     .control2 = second.type,
                     .control1_val = first.value,
                     .control2_val = second.value,
                     .control1_val_droop = 5.0,
                     .control2_val_droop = 5.0});
}

// The line carries P plus droop times the angle between its ends in degrees: 10 MW with a droop of
// 5 gives 20 MW at 2 degrees. Tests that work out the flow by hand set r to zero on the returned
// device, so that no loss comes between its two ends.
std::shared_ptr<HvdcLine> add_angle_link(MultiCircuit& grid, const std::shared_ptr<Bus>& from,
                                         const std::shared_ptr<Bus>& to, double P, double droop, double rate = 100.0) {
  return add(grid, grid.hvdc_lines,
             HvdcLineArgs{.bus_from = from,
                          .bus_to = to,
                          .name = from->name + "-" + to->name,
                          .rate = rate,
                          .pset = P,
                          .r = 0.05,
                          .control_mode = HvdcControlType::type_0_free,
                          .angle_droop = droop});
}

/// Holds a solution against every equation that the grid and its devices obey.
class Checker {
 public:
  // Gathers one line for each equation that is missed, so that a failing test shows all of them at
  // once and not only the first.
  std::string complaints;

  // All checks run while the object is built. It keeps references to its arguments, so these have
  // to live as long as it does. Vm_ is a magnitude and loses the sign of a negative pole, which is
  // why the pole currents are worked out from r_.V.
  Checker(const NumericalCircuit& nc, const PowerFlowOptions& options, const NumericPowerFlowResults& results)
      : nc_(nc), options_(options), r_(results), Vm_(arma::abs(results.V)), Va_(arma::arg(results.V)) {
    if (!results.converged) complain("not converged");
    check_balance();
    check_converters();
    check_taps();
    check_links();
  }

 private:
  template <typename... Args>
  void complain(std::format_string<Args...> format, Args&&... args) {
    complaints += zelk::format(format, std::forward<Args>(args)...) + "\n";
  }

  // A warning that names the device allows it to miss its set point. An error is not counted here,
  // because solve turns each error into a complaint of its own.
  bool is_explained(const std::string& device) const {
    return std::ranges::any_of(r_.logger.entries, [&](const LogEntry& entry) {
      return entry.device == device && entry.severity == LogSeverity::Warning;
    });
  }

  void check_balance() {
    const arma::cx_vec left = power_left(nc_, r_);
    for (std::size_t i = 0; i < left.n_elem; ++i) {
      // Written as not less than, so that NaN, for which the comparison is false, counts as out of
      // balance. The other tolerances in this class are written the same way.
      if (!(std::abs(left[i]) < 1e-5)) {
        complain("bus {} is out of balance by {} + j{}", nc_.bus_data.names[i], left[i].real(), left[i].imag());
      }
    }
  }

  void check_converters() {
    const VscData& d = nc_.vsc_data;
    for (std::size_t k = 0; k < d.nelm; ++k) {
      // Current on the AC side in per unit: 50 MVA on a base of 100 at a voltage of 1.0 gives 0.5.
      // Losses and rating both depend on this current and not on the power, so a low voltage makes
      // them grow.
      const double I = std::abs(r_.St_vsc[k]) / nc_.Sbase / Vm_[d.T[k]];
      const double loss = nc_.Sbase * (d.alpha1[k] + d.alpha2[k] * I + d.alpha3[k] * I * I);
      // Each power counts as positive where it enters the converter, so the sum over its ends is
      // what it loses. With 20.1 MW entering at the DC side and -20 MW at the AC side, 0.1 MW is
      // lost.
      const double lost = r_.Pfp_vsc[k] + r_.Pfn_vsc[k] + r_.St_vsc[k].real();
      if (!(std::abs(loss - lost) < 1e-5)) complain("{} loses {} in place of {}", d.names[k], lost, loss);
      // A negative index means that there is no second pole. Otherwise what enters at one pole has
      // to leave at the other: 20 MW at 1.0 and 20 MW at -1.0 are currents that cancel, although
      // both powers have the same sign.
      if (d.F_dcn[k] >= 0) {
        const double currents = r_.Pfp_vsc[k] / r_.V[d.F[k]].real() + r_.Pfn_vsc[k] / r_.V[d.F_dcn[k]].real();
        if (!(std::abs(currents) < 1e-5)) complain("the poles of {} differ by {}", d.names[k], currents);
      }
      const double loading = I * nc_.Sbase / d.rates[k];
      // Going beyond the rating takes both a warning and a duty that nobody else can take over. A
      // warning alone is no excuse, since a converter that only misses a set point could have
      // given it up earlier.
      const bool may_exceed = is_explained(d.names[k]) && has_to_balance(k);
      if (options_.limit_i_vsc && !(loading < 1.0 + 1e-5) && !may_exceed) {
        complain("{} is loaded to {}", d.names[k], loading);
      }
      // A converter that was warned about may miss its set points, but its losses, pole currents
      // and rating have been checked by now.
      if (is_explained(d.names[k])) continue;
      check_control(k, d.control1[k], d.control1_val[k], d.control1_droop_val[k], d.control1_val_droop[k]);
      check_control(k, d.control2[k], d.control2_val[k], d.control2_droop_val[k], d.control2_val_droop[k]);
    }
  }

  /// It forms an AC area, or the active power that its DC grid has to get rid of fills the rating.
  bool has_to_balance(std::size_t k) const {
    const VscData& d = nc_.vsc_data;
    const auto wants = [&](ConverterControlType type) { return d.control1[k] == type || d.control2[k] == type; };
    // Only the active part of the current is compared, since reactive power can be given up and
    // active power cannot. With a rating of 20, 30 MW at a voltage of 1.0 are above 19.98 and
    // count as unavoidable.
    return wants(Va_ac) || (wants(Vm_dc) && std::abs(r_.St_vsc[k].real()) / Vm_[d.T[k]] > 0.999 * d.rates[k]);
  }

  void check_control(std::size_t k, ConverterControlType type, double value, double at, double percent) {
    const VscData& d = nc_.vsc_data;
    // The set point is in per unit of Sbase, the result in MW or MVAr. At a rating of 100 and 5
    // percent the slope is 2000 per unit of voltage, so a voltage 0.01 above its reference adds 20
    // MW.
    const auto droop = [&](double Vm) { return value * nc_.Sbase + 100.0 * d.rates[k] / percent * (Vm - at); };
    const Complex S = r_.St_vsc[k];
    // Gives the distance to the set point in the unit of the quantity: per unit for voltages,
    // radians for angles, MW or MVAr for powers. P_dc and P_ac are therefore set in MW, while the
    // droops are set in per unit.
    const auto missed_by = [&] {
      switch (type) {
        case Vm_dc:
          return Vm_[d.F[k]] - value;
        case Vm_ac:
          return Vm_[d.T[k]] - value;
        case Va_ac:
          return Va_[d.T[k]] - value * std::numbers::pi / 180.0;
        case P_dc:
          return r_.Pfp_vsc[k] - value;
        case P_ac:
          return S.real() - value;
        case Q_ac:
          return S.imag() - value;
        case P_dc_droop:
          return r_.Pfp_vsc[k] - droop(Vm_[d.F[k]]);
        case Q_droop:
          return S.imag() - droop(Vm_[d.T[k]]);
        // These modes have no equation here. They end at NaN, which counts as a miss, so a
        // converter that uses one of them without a warning is reported and not passed over.
        case P_dc_angle_droop:
        case P_droop:
        case Imax:
        case Fault1:
        case Fault2:
          break;
      }
      return std::nan("");
    };
    const double off = missed_by();
    if (!(std::abs(off) < 1e-4)) complain("{} misses {} by {}", d.names[k], converter_control_type_to_text(type), off);
  }

  // The range holds for each tap, whether it regulates or not, and a warning does not excuse
  // leaving it. The set point may be missed where the log names the branch.
  void check_taps() {
    const ActiveBranchData& d = nc_.active_branch_data;
    for (std::size_t k = 0; k < d.nelm; ++k) {
      const std::string name = nc_.passive_branch_data.names[k];
      const auto check = [&](double off, double tap, double lowest, double highest) {
        // A limit that is NaN makes this false, so an unknown range is reported as well.
        const bool is_inside = tap > lowest - 1e-6 && tap < highest + 1e-6;
        if (!is_inside || (!(std::abs(off) < 1e-5) && !is_explained(name))) {
          complain("{} misses its set point by {} at tap {}", name, off, tap);
        }
      };
      check(module_missed_by(k), r_.tap_module[k], d.tap_module_min[k], d.tap_module_max[k]);
      check(phase_missed_by(k), r_.tap_angle[k], d.tap_angle_min[k], d.tap_angle_max[k]);
    }
  }

  // A tap that does not regulate has to stay at the module it was given. Flows are turned into per
  // unit before they are compared, because the compiled set points are.
  double module_missed_by(std::size_t k) const {
    const ActiveBranchData& d = nc_.active_branch_data;
    switch (d.tap_module_control_mode[k]) {
      case TapModuleControl::fixed:
        return r_.tap_module[k] - d.tap_module[k];
      case TapModuleControl::Vm:
        return Vm_[d.tap_controlled_buses[k]] - d.vset[k];
      case TapModuleControl::Qf:
        return r_.Sf[k].imag() / nc_.Sbase - d.Qset[k];
      case TapModuleControl::Qt:
        return r_.St[k].imag() / nc_.Sbase - d.Qset[k];
    }
    return std::nan("");
  }

  // The same for the phase: a set angle, or the active power at one end of the branch in per unit.
  double phase_missed_by(std::size_t k) const {
    const ActiveBranchData& d = nc_.active_branch_data;
    switch (d.tap_phase_control_mode[k]) {
      case TapPhaseControl::fixed:
        return r_.tap_angle[k] - d.tap_angle[k];
      case TapPhaseControl::Pf:
        return r_.Sf[k].real() / nc_.Sbase - d.Pset[k];
      case TapPhaseControl::Pt:
        return r_.St[k].real() / nc_.Sbase - d.Pset[k];
    }
    return std::nan("");
  }

  /// The record's own formula at the solved angles.
  void check_links() {
    // Works for all control modes, since the formula itself decides between set point, droop and
    // limit. It is evaluated at the solved angles, so a line that was left at an old angle is
    // found here.
    const HvdcInjections expected = compute_hvdc_injections(nc_.hvdc_data, Va_, nc_.Sbase);
    for (std::size_t k = 0; k < nc_.hvdc_data.nelm; ++k) {
      // The formula gives what is fed into the buses, the results what flows from them into the
      // line. The signs are opposite and the sum of both has to vanish at each end.
      const double off = std::abs(r_.Sf_hvdc[k].real() / nc_.Sbase + expected.Pf[k]) +
                         std::abs(r_.St_hvdc[k].real() / nc_.Sbase + expected.Pt[k]);
      if (!(off < 1e-6)) complain("{} carries {}, off by {}", nc_.hvdc_data.names[k], r_.Sf_hvdc[k].real(), off);
    }
  }

  const NumericalCircuit& nc_;
  const PowerFlowOptions& options_;
  const NumericPowerFlowResults& r_;
  arma::vec Vm_;
  arma::vec Va_;
};

// Tests take this apart by position as nc, results and complaints, so the order of the fields
// matters.
struct Solved {
  NumericalCircuit nc;
  NumericPowerFlowResults results;
  std::string complaints;
};

// Compiles the grid, solves it and checks the result. Messages from compiling are not looked at;
// errors from solving become complaints, warnings do not.
Solved solve(const MultiCircuit& grid, const PowerFlowOptions& options = {}) {
  Logger logger;
  NumericalCircuit nc = compile(grid, logger);
  NumericPowerFlowResults results = multi_island_pf_nc(nc, options);
  // The checker refers to nc and results, so it has to be done before both are moved into the
  // returned value. Only its text is kept.
  std::string complaints = Checker(nc, options, results).complaints;
  for (const LogEntry& entry : results.logger.entries) {
    if (entry.severity == LogSeverity::Error) complaints += entry.msg + ": " + entry.device + "\n";
  }
  return {std::move(nc), std::move(results), std::move(complaints)};
}

bool has_warning(const NumericPowerFlowResults& results) {
  return std::ranges::any_of(results.logger.entries,
                             [](const LogEntry& entry) { return entry.severity == LogSeverity::Warning; });
}

/// B1 (slack) - transformer - B2 with a load of 50 + j20 MVA.
MultiCircuit regulated_load() {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto load = add_bus(grid, {.name = "B2"});
  const auto transformer = add_transformer(grid, {.name = "T", .bus_from = source, .bus_to = load, .x = 0.1});
  transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
  transformer->regulation_bus = load;
  // To hold 1.02 behind a source of 1.0 the tap has to go below 1, so the tests also show which
  // way it moves.
  transformer->vset.fill(1.02);
  add_load(grid, {.bus = load, .P = 50.0, .Q = 20.0});
  return grid;
}

}  // namespace

TEST_CASE("a transformer at the slack holds the voltage of the load") {
  MultiCircuit grid = regulated_load();
  const auto [nc, results, complaints] = solve(grid);
  CHECK(complaints == "");
  // Behind the tap the voltage is V2 + jX conj(S / V2), whose magnitude is 1 / m.
  const double behind = std::abs(1.02 + Complex(0.0, 0.1) * Complex(0.5, -0.2) / 1.02);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
  // With these numbers the voltage behind the tap is 1.0396 + j0.0490, whose magnitude is 1.0408,
  // so the tap ends near 0.9608.
  CHECK(results.tap_module[0] == doctest::Approx(1.0 / behind));

  SUBCASE("at the end of its range it stays there and says so") {
    // The set point needs about 0.9608, so a lower limit of 0.98 stops the tap on its way.
    grid.transformers[0]->tap_module_min = 0.98;
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    CHECK(results.tap_module[0] == doctest::Approx(0.98));
    CHECK(std::abs(results.V[1]) < 1.01);
    CHECK(std::ranges::any_of(results.logger.entries, [](const LogEntry& entry) {
      return entry.device == "T" && entry.severity == LogSeverity::Warning;
    }));
  }
  SUBCASE("two transformers side by side move their taps together") {
    const auto& first = grid.transformers[0];
    const auto second =
        add_transformer(grid, {.name = "T2", .bus_from = first->bus_from, .bus_to = first->bus_to, .x = 0.1});
    second->tap_module_control_mode.fill(TapModuleControl::Vm);
    second->regulation_bus = first->bus_to;
    second->vset.fill(1.02);
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
    // The voltage alone would allow many pairs of taps, one high and one low. Equal ones are the
    // pair that drives no current around the two transformers.
    CHECK(results.tap_module[1] == doctest::Approx(results.tap_module[0]));
  }
  SUBCASE("so do those of two substations that hold one bus") {
    const auto& first = grid.transformers[0];
    // Nominal voltages of the transformer and its bus are changed together, so that their ratio
    // stays neutral and only the tap module is left to regulate.
    first->HV = first->bus_from->Vnom = 110.0;
    const auto high = add_bus(grid, {.name = "high", .Vnom = 110.0});
    const auto low = add_bus(grid, {.name = "low"});
    add_line(grid, {.bus_from = first->bus_from, .bus_to = high, .x = 0.05});
    add_line(grid, {.bus_from = low, .bus_to = first->bus_to, .x = 0.05});
    const auto second = add_transformer(grid, {.name = "T2", .bus_from = high, .bus_to = low, .x = 0.1});
    second->tap_module_control_mode.fill(TapModuleControl::Vm);
    second->regulation_bus = first->bus_to;
    second->vset.fill(1.02);
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
    // The two lines come first among the branches, so the transformers are at 2 and 3. A tap away
    // from 1 shows that they do regulate, since two idle ones would be equal too.
    CHECK(results.tap_module[2] != doctest::Approx(1.0));
    CHECK(results.tap_module[3] == doctest::Approx(results.tap_module[2]));
  }
  SUBCASE("a Jacobian by differences leads to the same state") {
    PowerFlowOptions options;
    // The other way to get the derivatives may change the path to the solution but not the
    // solution itself.
    options.use_autodiff_jacobian = true;
    CHECK(std::abs(solve(grid, options).results.V[1] - results.V[1]) < 1e-9);
  }
  SUBCASE("its taps stand still where they may not regulate") {
    PowerFlowOptions options;
    options.control_taps_modules = false;
    Logger logger;
    // Compared exactly, since a tap that is not part of the problem must not be touched at all.
    CHECK(multi_island_pf_nc(compile(grid, logger), options).tap_module[0] == 1.0);
  }
}

TEST_CASE(
    "transformers side by side keep equal taps, also with unequal ranges, and drive no current through each other") {
  MultiCircuit grid = empty_grid();
  for (const char* name : {"country", "high", "bar", "park"}) {
    // The argument is evaluated before the bus is added, so only the first bus becomes the slack.
    add_bus(grid, {.name = name, .is_slack = grid.buses.empty()});
  }
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.0, .x = 0.1});
  add_line(grid, {.bus_from = grid.buses[2], .bus_to = grid.buses[3], .r = 0.0, .x = 0.2});
  // The reactance grows as the range shrinks: 0.5 with a reach of 0.15 and 0.75 with 0.1. Taps
  // that moved in proportion to their ranges would differ, which the last check rules out.
  for (const double reach : {0.15, 0.1}) {
    const auto transformer = add_transformer(grid, {.bus_from = grid.buses[1],
                                                    .bus_to = grid.buses[2],
                                                    .r = 0.0,
                                                    .x = 0.075 / reach,
                                                    .tap_module_max = 1.0 + reach,
                                                    .tap_module_min = 1.0 - reach,
                                                    .vset = 1.04});
    transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
    transformer->regulation_bus = grid.buses[2];
  }
  add_load(grid, {.bus = grid.buses[2], .P = 20.0, .Q = 6.0});
  // The machine would hold 0.98 while the bar is held at 1.04. Over a reactance of 0.2 that would
  // take about 0.06 / 0.2 = 0.3 per unit, or 30 MVAr, so with 1 MVAr it is at its limit at once
  // and its voltage is released.
  add_generator(grid, {.bus = grid.buses[3], .vset = 0.98, .Qmin = -1.0, .Qmax = 1.0});
  PowerFlowOptions options;
  options.control_q = true;
  const auto [nc, results, complaints] = solve(grid, options);
  CHECK(complaints == "");
  CHECK(std::abs(results.V[2]) == doctest::Approx(1.04));
  CHECK(results.tap_module[3] == doctest::Approx(results.tap_module[2]));
}

TEST_CASE("a regulator that is drawn the other way round does not work against the one beside it") {
  MultiCircuit grid = empty_grid();
  for (const char* name : {"station", "town"}) add_bus(grid, {.name = name, .is_slack = grid.buses.empty()});
  // The second one has its from end at the town, so its tap has to move the opposite way to raise
  // the same voltage.
  for (const int from : {0, 1}) {
    const auto regulator = add_transformer(grid, {.bus_from = grid.buses[from],
                                                  .bus_to = grid.buses[1 - from],
                                                  .r = 0.0,
                                                  .x = 0.3,
                                                  .tap_module_max = 1.1,
                                                  .tap_module_min = 0.9,
                                                  .vset = 1.03});
    regulator->tap_module_control_mode.fill(TapModuleControl::Vm);
    regulator->regulation_bus = grid.buses[1];
  }
  add_load(grid, {.bus = grid.buses[1], .P = 30.0, .Q = 9.0});
  CHECK(std::abs(solve(grid).results.V[1]) == doctest::Approx(1.03));
}

TEST_CASE("a tap stays at its limit where the other one that holds the voltage has no way there") {
  MultiCircuit grid = empty_grid();
  for (const char* name : {"country", "dead end", "town"})
    add_bus(grid, {.name = name, .is_slack = grid.buses.empty()});
  // The dead end has no connection but this transformer, so no current flows through it and its
  // tap has no effect on the town. The first one has to do the work alone.
  for (const auto& above : {grid.buses[0], grid.buses[1]}) {
    const auto transformer = add_transformer(grid, {.bus_from = above,
                                                    .bus_to = grid.buses[2],
                                                    .r = 0.0,
                                                    .x = 0.5,
                                                    .tap_module_max = 1.1,
                                                    .tap_module_min = 0.9,
                                                    .vset = 1.05});
    transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
    transformer->regulation_bus = grid.buses[2];
  }
  add_load(grid, {.bus = grid.buses[2], .P = 40.0, .Q = 12.0});
  const auto [nc, results, complaints] = solve(grid);
  // The lower limit is where the voltage of the town is highest. The useless tap must not draw the
  // useful one away from it.
  CHECK(results.tap_module[0] == doctest::Approx(0.9));
  CHECK(std::abs(results.V[2]) > 1.0);
}

TEST_CASE("a converter feeds a DC load over a resistive line") {
  MultiCircuit grid = empty_grid();
  const auto ac = add_bus(grid, {.name = "AC", .is_slack = true});
  const auto station = add_dc_bus(grid, "station");
  const auto load = add_dc_bus(grid, "load");
  add_dc_line(grid, station, load, 0.1);
  convert(grid, station, ac, {Vm_dc, 1.0}, {Q_ac, -10.0});
  add_load(grid, {.bus = load, .P = 40.0});
  const auto [nc, results, complaints] = solve(grid);
  CHECK(complaints == "");
  // V (1 - V) / R = P
  const double V = 0.5 + std::sqrt(0.25 - 0.1 * 0.4);
  // With R = 0.1 and P = 0.4 the upper root is 0.5 + 0.4583 = 0.9583. The lower one solves the
  // same equation, but at a far higher current.
  CHECK(results.V[2].real() == doctest::Approx(V));
  // The station sends (1 - 0.9583) / 0.1 = 0.417 per unit, so 41.7 MW for a load of 40; the rest
  // is lost in the line. It is negative because it leaves the converter.
  CHECK(results.Pfp_vsc[0] == doctest::Approx(-(1.0 - V) / 0.1 * 100.0));
  CHECK(results.St_vsc[0].imag() == doctest::Approx(-10.0));
}

TEST_CASE("an HVDC line with droop shares a transfer with the AC line beside it") {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto load = add_bus(grid, {.name = "B2"});
  add_line(grid, {.bus_from = source, .bus_to = load, .r = 0.0, .x = 0.2});
  const auto link = add_angle_link(grid, source, load, 10.0, 5.0);
  // Without resistance the power that enters the line also leaves it, which the balance at the
  // load below relies on.
  link->r = 0.0;
  add_load(grid, {.bus = load, .P = 80.0});
  // sin(d) / X + Pset + droop d = P with the angle d between the buses
  double d = 0.0;
  // Newton steps on that balance. 5 MW per degree are 2.865 per unit per radian, and d settles
  // near 0.0891, about 5.1 degrees. The AC line then carries 44.5 MW and the link 35.5.
  for (int i = 0; i < 50; ++i) {
    const double droop = 0.05 * 180.0 / std::numbers::pi;
    d -= (std::sin(d) / 0.2 + 0.1 + droop * d - 0.8) / (std::cos(d) / 0.2 + droop);
  }
  const auto [nc, results, complaints] = solve(grid);
  CHECK(complaints == "");
  CHECK(std::arg(results.V[1]) == doctest::Approx(-d));
  CHECK(results.Sf_hvdc[0].real() == doctest::Approx(80.0 - 100.0 * std::sin(d) / 0.2));

  SUBCASE("a solver that leaves it at its set point says so") {
    PowerFlowOptions options;
    options.solver_type = SolverType::HELM;
    Logger logger;
    const NumericPowerFlowResults fixed = multi_island_pf_nc(compile(grid, logger), options);
    // This method does not let the link follow the angle, so it stays at 10 MW. That is a
    // different state from the one asked for, hence the entry that names the link.
    CHECK(fixed.Sf_hvdc[0].real() == doctest::Approx(10.0));
    CHECK(std::ranges::contains(fixed.logger.entries, link->name, &LogEntry::device));
  }
  SUBCASE("it never carries more than its rating") {
    // The angles would drive about 35.5 MW through the link. At its limit it acts as a constant
    // transfer and the AC line takes the remaining 60 MW.
    link->rate().fill(20.0);
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    CHECK(results.Sf_hvdc[0].real() == doctest::Approx(20.0));
  }
}

namespace {

/// A strong area A1 - A2, a weaker one B1 - B2, and a DC line between stations at A2 and B2. Loads at A2 and B2.
struct TwoAreas {
  // Members are initialised from top to bottom, so the grid has to come first, and the order of
  // the buses sets their indices: A1 0, A2 1, B1 2, B2 3, DCA 4, DCB 5, B3 6. Buses that a test
  // adds start at 7. Tests read voltages by these numbers.
  MultiCircuit grid = empty_grid();
  std::shared_ptr<Bus> a1 = add_bus(grid, {.name = "A1", .is_slack = true});
  std::shared_ptr<Bus> a2 = add_bus(grid, {.name = "A2"});
  std::shared_ptr<Bus> b1 = add_bus(grid, {.name = "B1"});
  std::shared_ptr<Bus> b2 = add_bus(grid, {.name = "B2"});
  std::shared_ptr<Bus> dca = add_dc_bus(grid, "DCA");
  std::shared_ptr<Bus> dcb = add_dc_bus(grid, "DCB");
  std::shared_ptr<Bus> b3 = add_bus(grid, {.name = "B3"});

  explicit TwoAreas(bool b_has_source = true) {
    add_line(grid, {.bus_from = a1, .bus_to = a2, .r = 0.01, .x = 0.1});
    add_line(grid, {.bus_from = b1, .bus_to = b2, .r = 0.01, .x = 0.1});
    add_line(grid, {.bus_from = b2, .bus_to = b3, .r = 0.01, .x = 0.1});
    add_dc_line(grid, dca, dcb, 0.02);
    add_load(grid, {.bus = a2, .P = 30.0, .Q = 10.0});
    add_load(grid, {.bus = b1, .P = 20.0, .Q = 5.0});
    // This machine is all that area B has of its own. Without it only a converter that sets angle
    // and voltage can keep the area supplied.
    if (b_has_source) add_generator(grid, {.bus = b1, .P = 10.0, .Qmin = -100.0, .Qmax = 100.0});
  }
};

}  // namespace

TEST_CASE("converters follow every pair of control modes") {
  const Control active[] = {{P_dc, 20.0}, {P_ac, -20.0}, {P_dc_droop, 0.2}, {Va_ac, 2.0}};
  // Active powers and reactive ones are given in MW and MVAr, droops in per unit and angles in
  // degrees, so 20.0 and 0.2 ask for about the same power in their modes.
  const Control reactive[] = {{Q_ac, -5.0}, {Vm_ac, 1.01}, {Q_droop, 0.05}};
  for (const Control& first : active) {
    for (const Control& second : reactive) {
      for (const Control& holder : reactive) {
        INFO(converter_control_type_to_text(first.type), ", ", converter_control_type_to_text(second.type), " with ",
             converter_control_type_to_text(holder.type));
        // A new grid for each of the 4 x 3 x 3 = 36 combinations, since the converters are added
        // to it.
        TwoAreas areas;
        // Here the DC voltage is the second control, while the other converter has its active
        // control first. Both orders have to work.
        convert(areas.grid, areas.dca, areas.a2, holder, {Vm_dc, 1.0});
        convert(areas.grid, areas.dcb, areas.b2, first, second);
        CHECK(solve(areas.grid).complaints == "");
      }
    }
  }
}

TEST_CASE("a converter alone keeps an area alive") {
  TwoAreas areas(false);
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  // Angle and voltage are both set at B2, which makes the converter the reference of its area; its
  // powers are whatever the area draws.
  convert(areas.grid, areas.dcb, areas.b2, {Va_ac, 0.0}, {Vm_ac, 1.0});
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  // Negative is out of the converter into the area. It delivers the 20 MW of the load at B1 and,
  // on top of that, the losses of the line between.
  CHECK(results.St_vsc[1].real() < -20.0);
}

TEST_CASE("converters keep no island alive that nothing feeds, and it does not spoil the others") {
  TwoAreas areas(false);
  // Now neither area has a slack bus. The converter at B2 would form its area out of a DC grid
  // that depends on the other converter, whose own area is dead.
  areas.a1->is_slack.fill(false);
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  convert(areas.grid, areas.dcb, areas.b2, {Va_ac, 0.0}, {Vm_ac, 1.0});
  add_bus(areas.grid, {.name = "elsewhere", .is_slack = true});
  Logger logger;
  const auto results = multi_island_pf_nc(compile(areas.grid, logger), {});
  CHECK(results.converged);
  // A dead island reports a voltage of zero and does not count against convergence, while the lone
  // slack bus at index 7 is solved as usual.
  CHECK(results.V[3] == 0.0);
  CHECK(results.V[7] == 1.0);
}

TEST_CASE("a converter that alone keeps an area alive holds its voltage, whatever a transformer asks in vain") {
  TwoAreas areas(false);
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  convert(areas.grid, areas.dcb, areas.b2, {Va_ac, 0.0}, {Vm_ac, 1.0});
  const auto load = add_bus(areas.grid, {.name = "B4"});
  add_load(areas.grid, {.bus = load, .P = 5.0, .Q = 2.0});
  const auto transformer =
      add_transformer(areas.grid, {.name = "T", .bus_from = areas.b3, .bus_to = load, .r = 0.01, .x = 0.1});
  transformer->tap_phase_control_mode.fill(TapPhaseControl::Pt);
  // Behind the transformer there is only a load of 5 MW, so no angle can bring 20 MW through it.
  // The tap has to give up with a warning, without pulling the converter from its voltage.
  transformer->Pset.fill(-20.0);
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.0));
}

TEST_CASE("a regulating tap whose range nobody knows finds no solution") {
  // The same grid with a known limit is solved, so it is the NaN alone that spoils it. Comparisons
  // with NaN are false, and a search that went on would never notice that it left the range.
  for (const double highest : {1.1, std::numeric_limits<double>::quiet_NaN()}) {
    MultiCircuit grid = two_buses();
    const auto village = add_bus(grid, {.name = "village"});
    add_load(grid, {.bus = village, .P = 5.0});
    const auto regulator =
        add_transformer(grid, {.bus_from = grid.buses[1], .bus_to = village, .x = 0.1, .vset = 1.02});
    regulator->tap_module_control_mode.fill(TapModuleControl::Vm);
    regulator->regulation_bus = village;
    regulator->tap_module_max = highest;
    Logger logger;
    CHECK(multi_island_pf_nc(compile(grid, logger), {}).converged == !std::isnan(highest));
  }
}

TEST_CASE("in a DC grid without converters the slack bus holds the voltage, and other machines feed their power in") {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "source", .is_slack = true, .is_dc = true});
  const auto village = add_dc_bus(grid, "village");
  add_dc_line(grid, source, village, 0.05);
  add_load(grid, {.bus = village, .P = 40.0, .Q = 10.0});
  // The voltage set here has no effect, as the slack bus holds the grid. Only the 10 MW count:
  // they leave 30 of the 40 MW to come over the line.
  add_generator(grid, {.bus = village, .P = 10.0, .vset = 1.03});
  // Where there is no reactive power, nobody delivers any.
  add(grid, grid.shunts, ShuntArgs{.bus = village, .B = 30.0});
  add_generator(grid, {.bus = village, .Qmin = -30.0, .Qmax = 30.0})->control_mode = GeneratorControlMode::QVDroop;
  // V² - V + R P = 0
  const double V = (1.0 + std::sqrt(1.0 - 4.0 * 0.05 * 0.3)) / 2.0;
  Logger logger;
  for (const SolverType solver : {SolverType::NR, SolverType::HELM}) {
    PowerFlowOptions options;
    options.solver_type = solver;
    const auto results = multi_island_pf_nc(compile(grid, logger), options);
    REQUIRE(results.converged);
    // With 0.3 per unit over 0.05 the voltage is 0.9848. The solved voltage is complex and the
    // expected one real, so an imaginary part would fail here as well.
    CHECK(std::abs(results.V[1] - V) < 1e-8);
    CHECK(results.gen_p[0] == 10.0);
  }

  source->is_dc = false;
  // The DC line now has one end at an AC bus. The mixture is not taken silently.
  CHECK(has_warning(multi_island_pf_nc(compile(grid, logger), {})));
}

TEST_CASE("the poles of a DC link carry opposite currents") {
  TwoAreas areas;
  const auto minus_a = add_dc_bus(areas.grid, "minus A");
  const auto minus_b = add_dc_bus(areas.grid, "minus B");
  add_dc_line(areas.grid, minus_a, minus_b, 0.02);
  // A second DC bus makes the converter a bipole between the plus and the minus conductor. These
  // buses are added after the others and have the indices 7 and 8.
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0})->bus_dc_n = minus_a;
  convert(areas.grid, areas.dcb, areas.b2, {P_ac, -30.0}, {Q_ac, 0.0})->bus_dc_n = minus_b;
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  CHECK(results.V[7].real() == doctest::Approx(-1.0));
  // Both conductors have the same resistance and no loads, so the poles are mirror images with
  // equal powers.
  CHECK(results.Pfn_vsc[1] == doctest::Approx(results.Pfp_vsc[1]));
  // The 30 MW that reach the AC side and the losses are split between two poles, so each carries a
  // little more than 15.
  CHECK(results.Pfp_vsc[1] > 15.0);

  SUBCASE("and opposite voltages where one is held, whatever droops elsewhere") {
    // Converter 0 holds the voltage and converter 1 switches from a constant power to a droop. The
    // negative pole has to follow the new 0.98 although nothing sets it directly.
    areas.grid.vscs[0]->control1_val.fill(0.98);
    areas.grid.vscs[1]->control1.fill(P_dc_droop);
    areas.grid.vscs[1]->control1_val.fill(0.2);
    const auto [nc, results, complaints] = solve(areas.grid);
    CHECK(complaints == "");
    CHECK(results.V[7].real() == doctest::Approx(-0.98));
  }
}

TEST_CASE("a power flow fills every series of its results") {
  TwoAreas areas;
  MultiCircuit& grid = areas.grid;
  const auto minus_a = add_dc_bus(grid, "minus A");
  const auto minus_b = add_dc_bus(grid, "minus B");
  add_dc_line(grid, minus_a, minus_b, 0.02);
  convert(grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0})->bus_dc_n = minus_a;
  convert(grid, areas.dcb, areas.b2, {P_ac, -30.0}, {Q_ac, 0.0})->bus_dc_n = minus_b;
  // The grid needs a device of each family with something to report: this link has no droop and
  // simply carries its 10 MW.
  add_angle_link(grid, areas.a1, areas.b3, 10.0, 0.0);
  // A phase of its own gives the tap angle a value other than zero.
  add_transformer(grid, {.bus_from = areas.a1, .bus_to = areas.a2, .x = 0.1, .tap_phase = 0.1});
  add(grid, grid.batteries, BatteryArgs{.bus = areas.a1, .P = 5.0});
  add_shunt(grid, {.bus = areas.a2, .B = 10.0});
  const PowerFlowResults results = multi_island_pf(grid, {});
  CHECK(results.converged());
  // Goes over the list of series that the result type itself declares, so a series added there is
  // checked without a change here. One nonzero value is enough.
  for_each_series<PowerFlowResults>([&](const auto& series) {
    CHECK_MESSAGE(arma::any(arma::vectorise(results.*series.matrix)), std::string(series.name), " stays at zero");
  });
}

TEST_CASE("the voltages of unequal poles follow from their loads") {
  struct Case {
    double r;  // of the second pole; the first one has 0.02
    double P;  // on it; the first one has 40 MW
    ConverterControlType sender;
  };
  for (const Case& c : {Case{0.025, 40.0, Vm_dc}, Case{0.02, 39.0, Vm_dc}, Case{0.015, 44.0, P_dc_droop}}) {
    TwoAreas areas;
    const auto minus_a = add_dc_bus(areas.grid, "minus A");
    const auto minus_b = add_dc_bus(areas.grid, "minus B");
    add_dc_line(areas.grid, minus_a, minus_b, c.r);
    add_load(areas.grid, {.bus = areas.dcb, .P = 40.0});
    add_load(areas.grid, {.bus = minus_b, .P = c.P});
    // A voltage is set to 1.0, whereas a droop gets a transfer of zero at its reference voltage,
    // so that the power follows from the sag alone.
    const double set_point = c.sender == Vm_dc ? 1.0 : 0.0;
    convert(areas.grid, areas.dca, areas.a2, {c.sender, set_point}, {Q_ac, 0.0})->bus_dc_n = minus_a;
    convert(areas.grid, areas.dcb, areas.b2, {P_ac, -10.0}, {Q_ac, 0.0})->bus_dc_n = minus_b;
    for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg}) {
      PowerFlowOptions options;
      options.solver_type = solver;
      const auto [nc, results, complaints] = solve(areas.grid, options);
      CHECK(complaints == "");
      // Both converters draw equal and opposite currents from their poles, so the two loads get
      // equal currents as well and their voltages relate as their powers: 44 to 40 MW gives -1.1.
      // The resistance of the lines does not matter, as the case with 0.025 shows.
      CHECK(results.V[8].real() / results.V[5].real() == doctest::Approx(-c.P / 40.0).epsilon(1e-6));
    }
    PowerFlowOptions linear;
    linear.solver_type = SolverType::DC;
    Logger logger;
    const auto results = multi_island_pf_nc(compile(areas.grid, logger), linear);
    CHECK(results.converged);
    // The second pole doesn't follow the droop of the first one.
    const double off = c.sender == Vm_dc ? 0.01 : 0.03;
    // The linear method comes only near this ratio, so it is held to 1 percent, or to 3 with a
    // droop.
    CHECK(results.V[8].real() / results.V[5].real() == doctest::Approx(-c.P / 40.0).epsilon(off));
  }
}

TEST_CASE("a converter feeds a load at each of its poles") {
  TwoAreas areas;
  const auto minus = add_dc_bus(areas.grid, "minus");
  add_load(areas.grid, {.bus = areas.dca, .P = 40.0});
  add_load(areas.grid, {.bus = minus, .P = 44.0});
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0})->bus_dc_n = minus;
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  // The plus pole takes 0.4 per unit at a voltage of 1. The same current has to bring 0.44 on the
  // minus side, which takes a voltage of 1.1.
  CHECK(results.V[7].real() == doctest::Approx(-1.1));
}

TEST_CASE("a MATPOWER case with a DC grid is solved as it is read") {
  MatpowerCase data;
  parse_matpower_case(data, R"(
    mpc.baseMVA = 100;
    mpc.bus = [ 1 3  0  0 0 0 1 1.02 0 345 1 1.1 0.9;
                2 1 60 20 0 0 1 1.00 0 345 1 1.1 0.9;
                3 1 40 10 0 0 1 1.00 0 345 1 1.1 0.9; ];
    mpc.gen = [ 1 0 0 300 -300 1.02 100 1 250 0 0 0 0 0 0 0 0 0 0 0 0; ];
    mpc.branch = [ 1 2 0.02 0.06 0.06 250 250 250 0 0 1 -360 360;
                   2 3 0.08 0.24 0.05 250 250 250 0 0 1 -360 360; ];
    mpc.busdc = [ 1 1 0 1 345 1.1 0.9 0;
                  2 1 0 1 345 1.1 0.9 0;
                  3 1 5 1 345 1.1 0.9 0; ];
    mpc.convdc = [ 1 1 2 1   0 0 0 1.00 0 0 0 0 0 0 0 0 0 345 1.1 0.9 1.1 1 1.103 0.887 2.885 2.885 0 0 0 0 0 0 0 0;
                   2 2 1 2  25 0 0 1.01 0 0 0 0 0 0 0 0 0 345 1.1 0.9 1.1 1 1.103 0.887 2.885 2.885 0 0 0 0 0 0 0 0;
                   3 3 1 1 -10 5 0 1.00 0 0 0 0 0 0 0 0 0 345 1.1 0.9 1.1 1 1.103 0.887 2.885 2.885 0 0 0 0 0 0 0 0; ];
    mpc.branchdc = [ 1 2 0.052 0 0 100 100 100 1;
                     2 3 0.052 0 0 100 100 100 1;
                     1 3 0.073 0 0 100 100 100 1; ];
  )",
                      "case.m");
  Logger logger;
  const auto [nc, results, complaints] = solve(convert_matpower_case(data, "case.m", logger));
  CHECK(complaints == "");
  // The voltage comes from the target of the second converter, whose AC side is of the
  // voltage-holding type.
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.01));
  // The case gives 25 MW as fed into the AC grid, while results count what enters the converter,
  // so the sign turns. The third converter, given as -10, ends at +10 for the same reason.
  CHECK(results.St_vsc[1].real() == doctest::Approx(-25.0));
  CHECK(results.St_vsc[2].real() == doctest::Approx(10.0));
  // The DC buses follow the three AC buses, so index 3 is the one whose voltage the first
  // converter holds.
  CHECK(results.V[3].real() == doctest::Approx(1.0));
}

TEST_CASE("what cannot be solved is said, and not called solved") {
  // Expects the grid to stay unsolved and returns its errors, each as message, space and device
  // name on a line. Warnings are left out.
  const auto errors = [](const MultiCircuit& grid) {
    Logger logger;
    const auto results = multi_island_pf_nc(compile(grid, logger), {});
    CHECK_FALSE(results.converged);
    std::string text;
    for (const LogEntry& entry : results.logger.entries) {
      if (entry.severity == LogSeverity::Error) text += entry.msg + " " + entry.device + "\n";
    }
    return text;
  };
  SUBCASE("no converter holds the voltage of a DC grid") {
    TwoAreas areas;
    // Both powers are set, so nothing is left to cover the losses of the DC line and no equation
    // sets the voltage level.
    convert(areas.grid, areas.dca, areas.a2, {P_ac, 20.0}, {Q_ac, 0.0});
    convert(areas.grid, areas.dcb, areas.b2, {P_ac, -20.0}, {Q_ac, 0.0});
    CHECK(errors(areas.grid) == "Not solved: no converter holds the voltage of the DC grid of DCA\n");
  }
  SUBCASE("the negative pole of a DC link is open") {
    TwoAreas areas;
    // The two minus buses are not joined by a line. The current that each converter needs at its
    // negative pole would have to end at an isolated bus.
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0})->bus_dc_n = add_dc_bus(areas.grid, "minus A");
    convert(areas.grid, areas.dcb, areas.b2, {P_ac, -30.0}, {Q_ac, 0.0})->bus_dc_n = add_dc_bus(areas.grid, "minus B");
    // Only the beginning is compared, so what is said after it, such as about the other end of the
    // link, is left open.
    CHECK(
        errors(areas.grid).starts_with("Not solved: the current of a negative pole has no return path from minus A\n"));
  }
  SUBCASE("one pole of a DC link has a load, the other one has none") {
    TwoAreas areas;
    const auto minus = add_dc_bus(areas.grid, "minus");
    add_load(areas.grid, {.bus = areas.dcb, .P = 40.0});
    // The load of 40 MW draws current from the plus pole, and the same current would have to
    // return through a minus bus to which nothing is connected.
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0})->bus_dc_n = minus;
    CHECK(errors(areas.grid).starts_with("Not solved: the current of a negative pole has no return path from minus\n"));
  }
  SUBCASE("an area has no source") {
    TwoAreas areas(false);
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    // The converter holds the voltage of the area, but it sets a power and not an angle. Without a
    // reference the angles would be free to turn together.
    convert(areas.grid, areas.dcb, areas.b2, {P_ac, -20.0}, {Vm_ac, 1.0});
    CHECK(errors(areas.grid) ==
          "Not solved: neither a slack bus nor a converter sets the voltage angle of the AC area of B1\n");
  }
  SUBCASE("a droop has no slope") {
    TwoAreas areas;
    // The slope is the rating over the droop in percent, so zero percent would divide by zero.
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_droop, 0.0})->control2_val_droop.fill(0.0);
    CHECK(errors(areas.grid) == "Not solved: a converter has a droop without slope DCA-A2\n");
  }
  SUBCASE("a converter has controls that leave its powers open") {
    TwoAreas areas;
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    // The reactive control is fine, but the solver has no equation for this active one. The pair
    // is refused by the name of the converter.
    convert(areas.grid, areas.dcb, areas.b2, {P_droop, 20.0}, {Q_ac, 0.0});
    CHECK(errors(areas.grid) == "Unsupported VSC control pair DCB-B2\n");
  }
}

TEST_CASE("a converter leaves the voltage to the machine that holds it") {
  TwoAreas areas;
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  // The converter is placed at B1 and asks for the voltage that the machine there holds already.
  convert(areas.grid, areas.dcb, areas.b1, {P_ac, -20.0}, {Vm_ac, 1.0});
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  // Two devices that regulate one bus leave the split of reactive power open. The machine takes
  // all of it and the converter none.
  CHECK(results.St_vsc[1].imag() == doctest::Approx(0.0));
}

TEST_CASE("converters at one DC bus share what its grid needs") {
  TwoAreas areas;
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  // Two converters hold the same voltage at the same bus, so only the sum of their powers follows
  // from the grid. The solver has to add a rule that splits it evenly.
  convert(areas.grid, areas.dca, areas.b2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  add_load(areas.grid, {.bus = areas.dcb, .P = 30.0});
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  CHECK(results.Pfp_vsc[0] == doctest::Approx(results.Pfp_vsc[1]));
  // They feed the DC grid, hence the sign. Each brings half of the 30 MW and of the line losses.
  CHECK(results.Pfp_vsc[0] < -15.0);
}

TEST_CASE("a converter beside a machine that serves another voltage keeps its reactive power") {
  TwoAreas areas;
  // The machine stands at B2 but holds the voltage of B3, so B2 itself is still free for the
  // converter. Looking only at where the machine stands would take that voltage away from it.
  add_generator(areas.grid, {.bus = areas.b2, .P = 5.0, .Qmin = -99.0, .Qmax = 99.0})->control_bus.fill(areas.b3);
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  convert(areas.grid, areas.dcb, areas.b2, {P_ac, -10.0}, {Vm_ac, 1.0});
  const auto [nc, results, complaints] = solve(areas.grid);
  CHECK(complaints == "");
  CHECK(std::abs(results.V[6]) == doctest::Approx(1.0));
}

TEST_CASE("a guess turns neither a DC grid nor an area that has no slack bus") {
  TwoAreas areas;
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  convert(areas.grid, areas.dcb, areas.b2, {P_ac, -10.0}, {Q_ac, 0.0});
  const auto [nc, results, complaints] = solve(areas.grid);
  arma::cx_vec guess = nc.bus_data.Vbus;
  // Turns the last five of seven buses by 0.2 radians: area B, which has no slack bus, and the DC
  // grid. In area B the angles could all turn together without changing a flow, and DC voltages
  // must stay real, so both have to return to the first solution.
  guess.tail(5) *= std::polar(1.0, 0.2);
  const NumericPowerFlowResults guessed = multi_island_pf_nc(nc, {}, guess);
  CHECK(arma::abs(guessed.V - results.V).max() < 1e-8);
  CHECK(arma::abs(guessed.Sf - results.Sf).max() < 1e-5);
}

TEST_CASE("a converter ends at its rating, whatever it has to give up") {
  // Solves for one pair of controls at a rating of 20 MVA and returns the loading of that
  // converter. The converter at the other end holds the DC voltage and has room to spare.
  const auto loading = [](Control first, Control second) {
    TwoAreas areas;
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    convert(areas.grid, areas.dcb, areas.b2, first, second, 20.0);
    PowerFlowOptions options;
    options.limit_i_vsc = true;
    const auto [nc, results, complaints] = solve(areas.grid, options);
    CHECK(complaints == "");
    return results.loading_vsc[1];
  };
  // The active power is only half the rating; holding 1.05 asks for more reactive power than is
  // left.
  CHECK(loading({P_ac, -10.0}, {Vm_ac, 1.05}) == doctest::Approx(1.0));
  CHECK(loading({P_ac, -30.0}, {Vm_ac, 1.05}) == doctest::Approx(1.0));
  // Each part fits by itself, but together they are 21.2 MVA.
  CHECK(loading({P_ac, -15.0}, {Q_ac, -15.0}) == doctest::Approx(1.0));
  CHECK(loading({P_dc, 30.0}, {Q_ac, -30.0}) == doctest::Approx(1.0));
  // About 11.2 of 20 MVA, a loading of 0.56. A converter with room left must not be driven to its
  // limit.
  CHECK(loading({P_ac, -10.0}, {Q_ac, -5.0}) < 0.6);

  // Nothing else holds the DC voltage.
  TwoAreas areas;
  // The converter with the small rating now has to balance the DC grid. It must bring the 30 MW
  // that the other one takes out and the losses, although it is made for 20.
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 5.0}, 20.0);
  convert(areas.grid, areas.dcb, areas.b2, {P_ac, -30.0}, {Q_ac, 0.0});
  PowerFlowOptions options;
  options.limit_i_vsc = true;
  const auto [nc, results, complaints] = solve(areas.grid, options);
  CHECK(complaints == "");
  CHECK(results.loading_vsc[0] > 1.5);
  // Active power cannot be cut here, so the reactive set point of 5 MVAr is given up nearly in
  // full to keep the overload as small as it can be.
  CHECK(std::abs(results.St_vsc[0].imag()) < 0.3);
}

TEST_CASE("a wind park may feed in more than its link is made for") {
  // 20 MW of the wind are used at B1. At 60 MW about 40 cross the link, near 70 they reach its
  // rating of 50, and at 90 they are far beyond it, so both sides of the limit and its
  // neighbourhood are covered.
  for (const double wind : {60.0, 70.0, 72.0, 80.0, 90.0}) {
    INFO(wind, " MW");
    TwoAreas areas(false);
    // The machine only feeds in its power and holds no voltage, so the converter at B2 is alone
    // with that task.
    add_generator(areas.grid, {.bus = areas.b3, .P = wind, .is_controlled = false});
    convert(areas.grid, areas.dcb, areas.b2, {Va_ac, 0.0}, {Vm_ac, 1.0}, 50.0);
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Vm_ac, 1.01}, 50.0);
    PowerFlowOptions options;
    options.limit_i_vsc = true;
    const auto [nc, results, complaints] = solve(areas.grid, options);
    CHECK(complaints == "");
    // The converter forms the area and has to take whatever arrives. Cutting its current would
    // leave the area without a reference, so it stays at 1.0 even when overloaded.
    CHECK(std::abs(results.V[3]) == doctest::Approx(1.0));
  }
}

TEST_CASE("a converter keeps the voltage of the area that it forms where machines have to give way") {
  TwoAreas areas(false);
  // The machine asks for a lower voltage than the converter and has little reactive power. About
  // 60 MW remain for the converter after the load, close to its rating of 65, so both limits are
  // near at the same time.
  add_generator(areas.grid, {.bus = areas.b3, .P = 80.0, .vset = 0.97, .Qmin = -10.0, .Qmax = 10.0});
  convert(areas.grid, areas.dcb, areas.b2, {Va_ac, 0.0}, {Vm_ac, 1.03}, 65.0);
  convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
  PowerFlowOptions options;
  options.limit_i_vsc = true;
  options.control_q = true;
  const auto [nc, results, complaints] = solve(areas.grid, options);
  CHECK(complaints == "");
  // It is the machine that gives up its voltage.
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.03));
}

TEST_CASE("two converters that hold one voltage keep to their ratings, whichever comes first") {
  // The same pair of ratings in both orders. The result must not depend on which converter the
  // solver looks at first.
  for (const auto& [first, second] : {std::pair(100.0, 15.0), std::pair(15.0, 100.0)}) {
    TwoAreas areas;
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Vm_ac, 1.03}, first);
    convert(areas.grid, areas.dcb, areas.a2, {Vm_dc, 1.0}, {Vm_ac, 1.03}, second);
    PowerFlowOptions options;
    options.limit_i_vsc = true;
    const auto [nc, results, complaints] = solve(areas.grid, options);
    CHECK(complaints == "");
    CHECK(std::abs(results.V[1]) == doctest::Approx(1.03));
    // One of them is exactly at its rating and none is above it. The voltage is reached all the
    // same, as the larger one takes over what the smaller one cannot give.
    CHECK(results.loading_vsc.max() == doctest::Approx(1.0));
  }
}

TEST_CASE("a droop at the end of its range keeps to the rating of its converter, too") {
  TwoAreas areas;
  // A negative load feeds 90 MW into the DC grid and raises its voltage. The droop starts from 30
  // MW with a slope of 100 x 40 / 5 = 800 MW per unit, so 0.0125 above its reference would already
  // ask for 40.
  add_load(areas.grid, {.bus = areas.dcb, .P = -90.0});
  add_load(areas.grid, {.bus = areas.a2, .P = 40.0, .Q = 60.0});
  const auto station = convert(areas.grid, areas.dca, areas.a2, {P_dc_droop, 0.3}, {Vm_ac, 1.03}, 40.0);
  station->control1_val_max = 40.0;
  convert(areas.grid, areas.dcb, areas.b2, {P_dc_droop, 0.0}, {Q_ac, 0.0});
  PowerFlowOptions options;
  options.limit_i_vsc = true;
  const auto [nc, results, complaints] = solve(areas.grid, options);
  CHECK(complaints == "");
  // With the rating used up by active power, nothing is left to support A2 against its extra 60
  // MVAr, and the voltage ends well below the 1.03 asked for.
  CHECK(std::abs(results.V[1]) < 1.0);
  CHECK(results.loading_vsc[0] == doctest::Approx(1.0));
}

TEST_CASE("a station that supports a weak grid keeps to its rating at every power") {
  // Small steps around the rating of 900, because the set of devices at their limits changes
  // somewhere on the way and each change is a chance to stop at the wrong state.
  for (double power = 780.0; power < 960.0; power += 10.0) {
    INFO(power, " MW");
    MultiCircuit grid = empty_grid();
    const auto country = add_bus(grid, {.name = "country", .is_slack = true});
    const auto region = add_bus(grid, {.name = "region"});
    // A slack bus on the DC side takes any power, so the rest of the DC grid plays no part.
    const auto cable = add_bus(grid, {.name = "cable", .is_slack = true, .is_dc = true});
    add_generator(grid, {.bus = country, .vset = 1.02});
    add_line(grid, {.bus_from = country, .bus_to = region, .r = 0.0019, .x = 0.0188, .b = 2.56});
    add_load(grid, {.bus = region, .P = 300.0, .Q = 400.0});
    convert(grid, cable, region, {P_ac, power}, {Vm_ac, 1.01}, 900.0);
    PowerFlowOptions options;
    options.limit_i_vsc = true;
    const auto [nc, results, complaints] = solve(grid, options);
    CHECK(complaints == "");
    // The voltage gives way first, and the power where that is not enough.
    CHECK(results.St_vsc[0].real() > std::min(power, 820.0) - 1e-3);
  }
}

namespace {

/// AC areas, DC grids and everything that regulates between them, and how to build it again.
class RandomGrid {
 public:
  MultiCircuit grid = empty_grid();
  PowerFlowOptions options;

  // All draws come from one generator in a set order, so a seed gives the same grid again. A draw
  // that is added or moved changes everything after it for each seed. Areas come first, because DC
  // grids and links pick their buses from them.
  explicit RandomGrid(unsigned seed) : random_(seed) {
    // Each solver has to succeed or fail by itself; a retry would hide which one found the state.
    options.retry_with_other_methods = false;
    options.max_iter = 200;
    // Far tighter than the 1e-5 at which states are compared, so a difference between solvers
    // means different solutions and not unfinished ones.
    options.tolerance = 1e-9;
    options.control_q = chance(0.5);
    options.limit_i_vsc = chance(0.5);
    options.distributed_slack = chance(0.2);
    const std::size_t n_areas = 1 + pick(3);
    for (std::size_t i = 0; i < n_areas; ++i) add_area(std::to_string(i));
    const std::size_t n_grids = pick(3);
    for (std::size_t i = 0; i < n_grids; ++i) add_dc_grid(std::to_string(i));
    while (chance(0.4)) {
      const auto from = any_bus();
      const auto to = any_bus();
      // A link at a held bus or back to its own bus is dropped, so the number of links can be
      // lower than the number of turns.
      if (from != to && !held_.contains(from) && !held_.contains(to))
        add_angle_link(grid, from, to, between(-15.0, 15.0), between(0.5, 4.0), between(10.0, 40.0))->control_mode =
            any_mode<HvdcControlType>(random_);
    }
  }

 private:
  double between(double low, double high) {
    const double part = static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
    // Three decimals keep the values short enough to copy into a test of their own when a seed
    // fails.
    return std::round(1000.0 * (low + part * (high - low))) / 1000.0;
  }
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  std::size_t pick(std::size_t n) { return random_() % n; }
  std::shared_ptr<Bus> any_bus() { return ac_[pick(ac_.size())]; }

  void add_area(const std::string& name) {
    const std::size_t n = 3 + pick(4);
    const std::size_t first = ac_.size();
    for (std::size_t i = 0; i < n; ++i) {
      // Only three areas in ten lack a slack bus; there the machine below or a converter has to
      // serve as the reference.
      ac_.push_back(add_bus(grid, {.name = name + "." + std::to_string(i), .is_slack = i == 0 && chance(0.7)}));
      // Linking each bus to an earlier one of its area makes a tree, so none is cut off. The
      // branch after the loop adds a mesh, or a parallel branch where the last bus already hangs
      // on the first.
      if (i > 0) connect(ac_[first + pick(i)], ac_.back());
      if (chance(0.8)) add_load(grid, {.bus = ac_.back(), .P = between(0.0, 30.0), .Q = between(-5.0, 10.0)});
    }
    connect(ac_[first], ac_.back());
    add_generator(grid, {.bus = ac_[first], .P = 20.0, .vset = between(0.99, 1.03), .Qmin = -200.0, .Qmax = 200.0});
    held_.insert(ac_[first]);
    // The second bus is reserved whether or not it gets a machine below, so no converter will ask
    // for its voltage.
    held_.insert(ac_[first + 1]);
    if (chance(0.5)) {
      // Narrow enough that the machine often meets its limit when control_q is on, unlike the
      // first one with its 200 MVAr.
      const double range = between(5.0, 40.0);
      add_generator(grid, {.bus = ac_[first + 1],
                           .P = 10.0,
                           .vset = between(0.99, 1.03),
                           .Qmin = -range,
                           .Qmax = range,
                           .control_mode = any_mode<GeneratorControlMode>(random_)});
    }
  }

  void connect(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to) {
    const double x = between(0.02, 0.12);
    const auto branch = add_transformer(grid, {.name = from->name + "-" + to->name,
                                               .bus_from = from,
                                               .bus_to = to,
                                               .r = x / 5.0,
                                               .x = x,
                                               .b = 0.01,
                                               .tap_module_max = 1.1,
                                               .tap_module_min = 0.9,
                                               .tap_phase_max = 0.3,
                                               .tap_phase_min = -0.3});
    // All branches are transformers, but only about a quarter regulate by module and a tenth by
    // phase. The two draws are independent, so one branch may do both.
    if (chance(0.25)) {
      branch->tap_module_control_mode.fill(any_mode<TapModuleControl>(random_));
      branch->regulation_bus = to;
      branch->vset.fill(between(0.98, 1.03));
      branch->Qset.fill(between(-5.0, 5.0));
    }
    if (chance(0.1)) {
      branch->tap_phase_control_mode.fill(any_mode<TapPhaseControl>(random_));
      branch->Pset.fill(between(-20.0, 20.0));
    }
  }

  void add_dc_grid(const std::string& name) {
    const std::size_t n = 2 + pick(3);
    std::vector<std::shared_ptr<Bus>> dc;
    for (std::size_t i = 0; i < n; ++i) {
      dc.push_back(add_dc_bus(grid, "DC" + name + "." + std::to_string(i)));
      // Again each bus hangs on an earlier one, so the DC grid is connected and has no meshes.
      if (i > 0) add_dc_line(grid, dc[pick(i)], dc[i], between(0.01, 0.05));
      // With a machine at its limit it would be open which of both gives way.
      const auto ac = any_bus();
      // The insertion tells whether the bus was free and reserves it at the same time. At a bus
      // that is taken, the converter only gets a reactive power and so asks for no voltage.
      const bool is_free = held_.insert(ac).second;
      const auto any = [&](ConverterSide side) {
        return any_control(side, random_, [&](double low, double high) { return between(low, high); });
      };
      // The first converter holds the DC voltage with a rating of 200. The others, three at most,
      // have up to 30 each and the load has 15 at most, so it can balance them without meeting its
      // own limit.
      convert(grid, dc[i], ac, is_free ? any(ConverterSide::Reactive) : Control{Q_ac, between(-10.0, 10.0)},
              i == 0 ? Control{Vm_dc, 1.0} : any(ConverterSide::Active), i == 0 ? 200.0 : between(4.0, 30.0));
    }
    if (chance(0.3)) add_load(grid, {.bus = dc.back(), .P = between(0.0, 15.0)});
  }

  std::mt19937 random_;
  std::vector<std::shared_ptr<Bus>> ac_;
  // Buses whose voltage a machine or converter may already claim. Converters and links look here
  // before they are placed.
  std::set<std::shared_ptr<Bus>> held_;
};

}  // namespace

TEST_CASE("every solver ends at one state that obeys all equations, on AC/DC grids drawn at random") {
  constexpr unsigned grids = 300;
  unsigned solved = 0;
  for (unsigned seed = 0; seed < grids; ++seed) {
    RandomGrid random(seed);
    arma::cx_vec V;
    for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg}) {
      random.options.solver_type = solver;
      INFO("seed ", seed, ", ", solver_type_to_text(solver));
      const auto [nc, results, complaints] = solve(random.grid, random.options);
      // A solver may fail now and then without failing the test at once; the count at the end
      // limits how often.
      if (!results.converged) continue;
      ++solved;
      CHECK(complaints == "");
      if (has_warning(results)) continue;  // there may be several ways to miss a set point
      // The first solver that ends without a warning sets the reference for the others of this
      // seed. Its own comparison is then trivially true.
      if (V.is_empty()) V = results.V;
      CHECK(arma::abs(results.V - V).max() < 1e-5);
    }
  }
  // Of 900 runs more than 891 have to converge, so at most eight may fail.
  CHECK(solved > 0.99 * 3 * grids);
}

namespace {

/// Buses in a mesh of transformers, each of which would hold 1.06 at its end, and some machines that hold 1.
MultiCircuit contested_mesh(unsigned seed) {
  std::mt19937 random(seed);
  MultiCircuit grid = empty_grid();
  for (std::size_t i = 0; i < 30; ++i) {
    const auto bus = add_bus(grid, {.name = zelk::format("B{}", i), .is_slack = i == 0});
    add_load(grid, {.bus = bus, .P = 5.0, .Q = 2.0});
    // Machines stand at every fifth bus. Five of them bring 125 MW for loads of 150, so the slack
    // adds the remaining 25 MW and the losses.
    if (i % 5 == 0) add_generator(grid, {.bus = bus, .P = i == 0 ? 0.0 : 25.0, .Qmin = -500.0, .Qmax = 500.0});
    if (i == 0) continue;
    for (int k = 0; k < 2; ++k) {
      // Reaches back over at most six earlier buses: bus 10 gets a partner from 4 to 9, bus 1 only
      // bus 0. Both turns may pick the same one, which gives two transformers side by side.
      const auto from = grid.buses[i - 1 - random() % std::min<std::size_t>(i, 6)];
      const double x = 0.01 + 0.02 * static_cast<double>(random()) / static_cast<double>(std::mt19937::max());
      const auto transformer = add_transformer(grid, {.name = zelk::format("T{}.{}", i, k),
                                                      .bus_from = from,
                                                      .bus_to = bus,
                                                      .r = 0.0015,
                                                      .x = x,
                                                      .tap_module_max = 1.1,
                                                      .tap_module_min = 0.9});
      transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
      transformer->regulation_bus = bus;
      // The machines hold their own buses elsewhere, so these 58 requests cannot all be met and
      // the taps work against the machines and each other.
      transformer->vset.fill(1.06);
    }
  }
  return grid;
}

}  // namespace

TEST_CASE("transformers that ask for more than the grid can give end at their limits, and none gives up before") {
  for (unsigned seed = 0; seed < 30; ++seed) {
    CAPTURE(seed);
    const auto [nc, results, complaints] = solve(contested_mesh(seed));
    CHECK(complaints == "");
    // A tap that is frozen on the way would be reported in these words. Ending at a limit is the
    // accepted way to miss the set point here.
    CHECK(std::ranges::none_of(results.logger.entries,
                               [](const LogEntry& entry) { return entry.msg.ends_with("stands still"); }));
  }
}

TEST_CASE("a tap that cannot raise a voltage far enough does not lower it") {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto middle = add_bus(grid, {.name = "B2"});
  const auto load = add_bus(grid, {.name = "B3"});
  add_line(grid, {.name = "L12", .bus_from = source, .bus_to = middle, .r = 0.02, .x = 0.2});
  for (const char* name : {"T1", "T2"}) {
    add_transformer(grid, {.name = name,
                           .bus_from = middle,
                           .bus_to = load,
                           .r = 0.001,
                           .x = 0.02,
                           .tap_module_max = 1.2,
                           .tap_module_min = 0.8});
  }
  add_load(grid, {.bus = load, .P = 50.0, .Q = 20.0});
  // Any difference between the taps drives a current around both transformers, which pulls the voltage down.
  const double highest = std::abs(solve(grid).results.V[1]);
  // Only one of the equal transformers regulates, and it looks at the bus that feeds it. The other
  // one keeps its tap, so any move drives a current around the pair.
  const auto& regulating = grid.transformers[0];
  regulating->tap_module_control_mode.fill(TapModuleControl::Vm);
  regulating->regulation_bus = middle;
  // The load pulls the middle bus down by about 0.5 x 0.02 + 0.2 x 0.2 = 0.05, so both set points
  // are above what can be reached.
  for (const double vset : {1.0, 1.03}) {
    CAPTURE(vset);
    regulating->vset.fill(vset);
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    // Leaving the tap where it was is nearly the best that can be done. A tap that runs to its
    // limit in search of the set point would end far lower.
    CHECK(std::abs(results.V[1]) > highest - 0.005);
  }
}

TEST_CASE("a tap that hardly moves the voltage it regulates leaves that of the load behind it alone") {
  MultiCircuit grid = two_buses();
  grid.lines[0]->R = 0.0001;
  // With so short a line the source holds this bus. Turning the tap would hardly move it, but
  // would shift the voltage of the load by the full range.
  grid.lines[0]->X = 0.001;
  const auto load = add_bus(grid, {.name = "B3"});
  const auto transformer = add_transformer(grid, {.name = "T",
                                                  .bus_from = grid.buses[1],
                                                  .bus_to = load,
                                                  .r = 0.002,
                                                  .x = 0.03,
                                                  .tap_module_max = 1.2,
                                                  .tap_module_min = 0.8});
  transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
  transformer->regulation_bus = grid.buses[1];
  add_load(grid, {.bus = load, .P = 50.0, .Q = 20.0});
  for (const double vset : {0.98, 1.02}) {
    CAPTURE(vset);
    transformer->vset.fill(vset);
    const auto [nc, results, complaints] = solve(grid);
    CHECK(complaints == "");
    // The line is branch 0 and the transformer branch 1. The tap is expected to stay in the middle
    // for set points on both sides.
    CHECK(results.tap_module[1] == doctest::Approx(1.0));
  }
}

namespace {

/// Behind a line of 0.2 per unit: a transformer that would hold the voltage before it, another one that holds that of
/// its load.
MultiCircuit able_and_unable_tap() {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto middle = add_bus(grid, {.name = "B2"});
  add_line(grid, {.name = "L12", .bus_from = source, .bus_to = middle, .r = 0.02, .x = 0.2});
  for (const char* name : {"unable", "able"}) {
    const auto load = add_bus(grid, {.name = name});
    add_load(grid, {.bus = load, .P = 20.0, .Q = 8.0});
    const auto transformer = add_transformer(
        grid, {.name = name, .bus_from = middle, .bus_to = load, .r = 0.005, .x = 0.1, .b = 0.001, .vset = 1.02});
    transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
    // Read after the transformer was added, so the first one regulates the bus before it and the
    // second one its own load.
    transformer->regulation_bus = grid.transformers.size() == 1 ? middle : load;
  }
  return grid;
}

}  // namespace

TEST_CASE("a tap that cannot move the voltage it regulates keeps no other one from its set point") {
  MultiCircuit grid = able_and_unable_tap();
  const auto [nc, results, complaints] = solve(grid);
  CHECK(complaints == "");
  // Branch 1 is the unable one, which stays at its neutral tap; bus 3 is the load of the able one.
  CHECK(results.tap_module[1] == doctest::Approx(1.0));
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.02));

  SUBCASE("nor does one that gets its voltage from a machine at its limit") {
    // The machine holds the middle bus only until its 5 MVAr are used up. From then on the first
    // tap faces a voltage that nobody holds, and the second one still has to reach its own.
    add_generator(grid, {.bus = grid.buses[1], .P = 10.0, .vset = 1.02, .Qmin = -5.0, .Qmax = 5.0});
    PowerFlowOptions options;
    options.control_q = true;
    const auto [nc, results, complaints] = solve(grid, options);
    CHECK(complaints == "");
    CHECK(std::abs(results.V[3]) == doctest::Approx(1.02));
  }
}

TEST_CASE("a tap that regulates comes back into its range from wherever it stands") {
  MultiCircuit grid = regulated_load();
  // The start is outside the range, while the solution near 0.9608 is inside. The way back across
  // the lower limit must not be taken for having arrived at it.
  grid.transformers[0]->tap_module.fill(0.7);
  grid.transformers[0]->tap_module_min = 0.9;
  const auto [nc, results, complaints] = solve(grid);
  CHECK(complaints == "");
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
}

namespace {

NumericPowerFlowResults solve_linear(const MultiCircuit& grid) {
  PowerFlowOptions options;
  options.solver_type = SolverType::DC;
  // Without this another method could step in, and the test would no longer say anything about the
  // linear one.
  options.retry_with_other_methods = false;
  Logger logger;
  return multi_island_pf_nc(compile(grid, logger), options);
}

}  // namespace

TEST_CASE("the linear power flow brings the power that converters are asked for") {
  struct {
    Control control;
    double brought;  // MW to B2
  } const cases[] = {
      {{P_dc, 20.0}, 20.0},
      {{P_ac, -25.0}, 25.0},
      {{Va_ac, 0.0}, 10.0},             // what the area lacks
      {{P_dc_droop, 0.3}, 30.0 / 1.4},  // 0.3 + 20 (V - 1) with V = 1 - 0.02 P, per unit
  };
  for (const auto& c : cases) {
    CAPTURE(converter_control_type_to_text(c.control.type));
    TwoAreas areas;
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    // The tested control comes second. The voltage in first place has no meaning in this method
    // and must not get in the way of the active power.
    convert(areas.grid, areas.dcb, areas.b2, {Vm_ac, 1.0}, c.control);
    const NumericPowerFlowResults results = solve_linear(areas.grid);
    REQUIRE(results.converged);
    const double P = c.brought;
    CHECK(results.Pf_vsc[1] == doctest::Approx(P));
    CHECK(results.Pf_vsc[0] == doctest::Approx(-P));
    // Converters have no losses here and no reactive power, so the two sides are equal to the last
    // digit.
    CHECK(results.St_vsc[1] == Complex(-results.Pf_vsc[1], 0.0));
    // DCB lies behind 0.02 per unit, so 20 MW lower it to 0.996. For the droop this sag feeds
    // back: P = 0.3 - 0.4 P gives 0.2143 per unit.
    CHECK(results.V[5].real() == doctest::Approx(1.0 - 0.02 * P / 100.0));
    // The first branch, from A1 to A2, brings the load of 30 MW and all that the converter at A2
    // sends on.
    CHECK(results.Sf[0].real() == doctest::Approx(30.0 + P));
  }
}

TEST_CASE("in the linear power flow a converter may follow the angle between two buses, up to its rating") {
  for (const double rate : {100.0, 5.0}) {
    CAPTURE(rate);
    TwoAreas areas;
    convert(areas.grid, areas.dca, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    const auto follower = convert(areas.grid, areas.dcb, areas.b2, {P_dc_angle_droop, 4.0}, {P_ac, -10.0}, rate);
    // The angle is taken between B2 and this bus, not between the two ends of the converter.
    follower->control1_dev.fill(areas.b1);
    const NumericPowerFlowResults results = solve_linear(areas.grid);
    REQUIRE(results.converged);
    // It feeds B2, whose angle rises over that of B1 by X P, and takes the less for it: P = 10 - 4 (180 / pi) 0.1 P /
    // 100
    const double free = 10.0 / (1.0 + 0.4 / 100.0 * 180.0 / std::numbers::pi);
    // The free value is 10 / 1.2292 = 8.14 MW, so a rating of 100 does not matter and one of 5
    // cuts it.
    CHECK(results.Pf_vsc[1] == doctest::Approx(std::min(free, rate)));
  }
}

TEST_CASE("the linear power flow solves no converter whose controls contradict each other, and names who gives way") {
  struct {
    Control first;
    Control second;
    bool converged;
    std::string said;
  } const cases[] = {
      {{Vm_dc, 1.01}, {Q_ac, 0.0}, true, "Set point out of reach: another device regulates this voltage"},
      {{Vm_dc, 1.0}, {P_dc, 20.0}, false, "Not solved: the controls of a converter contradict each other"},
      {{P_dc_droop, 0.1}, {P_ac, -20.0}, false, "Not solved: the controls of a converter contradict each other"},
      {{P_ac, -20.0}, {P_dc, 20.0}, true, ""},
      {{Vm_ac, 1.0}, {Q_ac, 5.0}, true, "The controls of a converter do not set its active power: it carries none"},
      {{Q_ac, 0.0}, {P_dc_droop, 2.0}, true, "Set point out of reach: the device is at its limit"},
  };
  for (const auto& c : cases) {
    INFO(converter_control_type_to_text(c.first.type), ", ", converter_control_type_to_text(c.second.type));
    TwoAreas areas;
    // Both converters share the bus DCB, and this one already holds it at 1.0. That makes a second
    // voltage of 1.01 unreachable, while the contradictions below lie within the second converter
    // alone.
    convert(areas.grid, areas.dcb, areas.a2, {Vm_dc, 1.0}, {Q_ac, 0.0});
    const auto converter = convert(areas.grid, areas.dcb, areas.b2, c.first, c.second);
    // Matters only for the last case, where the second control is a droop. The bus is at 1.0 and
    // so above this end of its range.
    converter->control2_droop_val_max = 0.99;
    const NumericPowerFlowResults results = solve_linear(areas.grid);
    CHECK(results.converged == c.converged);
    std::string said;
    for (const LogEntry& entry : results.logger.entries) {
      // Messages about the first converter are left out, and several about the second would run
      // together and fail the comparison.
      if (entry.device == converter->name) said += entry.msg;
    }
    CHECK(said == c.said);
  }
}

TEST_CASE("in the linear power flow a line with droop shares a transfer by the angles") {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto load = add_bus(grid, {.name = "B2"});
  add_line(grid, {.bus_from = source, .bus_to = load, .r = 0.0, .x = 0.2});
  const auto link = add_angle_link(grid, source, load, 10.0, 5.0);
  link->r = 0.0;
  add_load(grid, {.bus = load, .P = 80.0});
  // The sine gives way to the angle itself, so the equation of the full power flow can be solved
  // directly: 0.7 / 7.865 = 0.0890, which leaves 35.5 MW for the link.
  const double angle = 0.7 / (1.0 / 0.2 + 0.05 * 180.0 / std::numbers::pi);
  const NumericPowerFlowResults results = solve_linear(grid);
  REQUIRE(results.converged);
  CHECK(std::arg(results.V[1]) == doctest::Approx(-angle));
  CHECK(results.Sf_hvdc[0].real() == doctest::Approx(80.0 - 100.0 * angle / 0.2));
  link->rate().fill(20.0);
  CHECK(solve_linear(grid).Sf_hvdc[0].real() == doctest::Approx(20.0));
  link->r = 2.5;  // without a limit there is no solution: it never brings more than 10 MW
  // Of 0.2 per unit sent, 2.5 x 0.04 = 0.1 is lost, so 10 MW arrive. That is the peak of P - 2.5
  // P², reached exactly at the rating.
  CHECK(solve_linear(grid).St_hvdc[0].real() == doctest::Approx(-10.0));
}

TEST_CASE("in the linear power flow areas share their slack, however closely a line with droop joins them") {
  MultiCircuit grid = empty_grid();
  for (int area = 0; area < 2; ++area) {
    const auto slack = add_bus(grid, {.is_slack = true});
    const auto plant = add_bus(grid, {});
    add_line(grid, {.bus_from = slack, .bus_to = plant, .r = 0.0, .x = 0.2});
    add_generator(grid, {.bus = slack, .Snom = 30.0});
    add_generator(grid, {.bus = plant, .Snom = 70.0});
    // The areas have 20 and 60 MW of load, so power flows from the first to the second.
    add_load(grid, {.bus = slack, .P = 20.0 + 40.0 * area});
  }
  // So steep a droop nearly ties the two plants together, and the shares of the slack and the flow
  // of the link have to be found at the same time.
  add_angle_link(grid, grid.buses[1], grid.buses[3], 0.0, 100.0, 1000.0)->r = 0.0;
  PowerFlowOptions options;
  options.solver_type = SolverType::DC;
  options.distributed_slack = true;
  options.retry_with_other_methods = false;
  const PowerFlowResults results = multi_island_pf(grid, options);
  REQUIRE(results.converged());
  const double sent = results.Pf_hvdc(0, 0);
  // Each area covers its own load and what it exports in proportion to Snom. The plant has 70 of
  // 100, so it takes 0.7 of the sum; the receiving area shares what is left after the import.
  CHECK(results.gen_p(1, 0) == doctest::Approx(0.7 * (20.0 + sent)));
  CHECK(results.gen_p(3, 0) == doctest::Approx(0.7 * (60.0 - sent)));
}

TEST_CASE("in the linear power flow a line leaves its limit once others no longer drive it there") {
  MultiCircuit grid = empty_grid();
  const auto town = add_bus(grid, {.name = "town", .is_slack = true});
  const auto plant = add_bus(grid, {.name = "plant"});
  const auto port = add_bus(grid, {.name = "port"});
  add_line(grid, {.bus_from = town, .bus_to = plant, .r = 0.0, .x = 0.5});
  add_line(grid, {.bus_from = plant, .bus_to = port, .r = 0.0, .x = 0.2});
  add_generator(grid, {.bus = plant, .P = 50.0});
  // Both would be beyond their limits. With the second at its own, the first shares 10 MW with the line beside it.
  add_angle_link(grid, plant, port, 0.0, 5.0, 10.0)->r = 0.0;
  add_angle_link(grid, port, town, 0.0, 20.0, 10.0)->r = 0.0;
  const NumericPowerFlowResults results = solve_linear(grid);
  REQUIRE(results.converged);
  CHECK(results.Sf_hvdc[1].real() == doctest::Approx(10.0));
  // Link and line lie between the same buses and divide the 10 MW by their slopes, 286.5 and 500
  // MW per radian. The link gets 0.364 of it, or 3.64 MW, so it has to be released from the limit
  // it was first put at.
  const double share = 5.0 * 180.0 / std::numbers::pi / (5.0 * 180.0 / std::numbers::pi + 100.0 / 0.2);
  CHECK(results.Sf_hvdc[0].real() == doctest::Approx(10.0 * share));
}

TEST_CASE("active powers balance in the linear power flow of AC/DC grids drawn at random") {
  for (unsigned seed = 0; seed < 300; ++seed) {
    CAPTURE(seed);
    RandomGrid random(seed);
    random.options.solver_type = SolverType::DC;
    Logger logger;
    const NumericalCircuit nc = compile(random.grid, logger);
    const NumericPowerFlowResults results = multi_island_pf_nc(nc, random.options);
    REQUIRE(results.converged);
    // The balance of each bus in MW: machines add, loads and everything that flows into a branch,
    // link or converter subtract. AC and DC buses are treated alike.
    arma::vec left(nc.bus_data.nbus, arma::fill::zeros);
    for (std::size_t i = 0; i < nc.load_data.nelm; ++i) left(nc.load_data.bus_idx[i]) -= nc.load_data.S[i].real();
    for (std::size_t i = 0; i < nc.generator_data.nelm; ++i) left(nc.generator_data.bus_idx[i]) += results.gen_p[i];
    const auto subtract = [&](const BranchParentData& elements, const arma::vec& at_F, const arma::vec& at_T) {
      for (std::size_t k = 0; k < elements.nelm; ++k) {
        left(elements.F[k]) -= at_F[k];
        left(elements.T[k]) -= at_T[k];
      }
    };
    subtract(nc.passive_branch_data, arma::real(results.Sf), arma::real(results.St));
    subtract(nc.hvdc_data, arma::real(results.Sf_hvdc), arma::real(results.St_hvdc));
    // The DC side of a converter comes from its real power series and the AC side from the complex
    // one, so a loss booked on one side only would show up here.
    subtract(nc.vsc_data, results.Pf_vsc, arma::real(results.St_vsc));
    CHECK(arma::abs(left).max() < 1e-6);
    const HvdcInjections lines = compute_hvdc_injections(nc.hvdc_data, arma::arg(results.V), nc.Sbase);
    // Balance alone would accept any flow of a link that is the same in all sums. This ties each
    // flow to its angles, with the sign turned from fed in to drawn.
    CHECK(arma::approx_equal(arma::real(results.Sf_hvdc), -nc.Sbase * lines.Pf, "absdiff", 1e-6));
    CHECK(arma::approx_equal(arma::real(results.St_hvdc), -nc.Sbase * lines.Pt, "absdiff", 1e-6));
  }
}
