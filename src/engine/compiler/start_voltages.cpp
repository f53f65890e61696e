/*
 * Writes the start voltage of each bus in steps whose order decides who wins. Set points of
 * devices come first and mark their buses as held, and ends joined by almost no impedance are then
 * compared. Next, buses that nothing holds start from the taps of their branches, and tap changers
 * overwrite that start with their own set points. Angles come last, because the other steps write
 * plain real voltages. Conflicts and impossible values go to the logger and do not stop the
 * compilation.
 */
#include "engine/compiler/start_voltages.hpp"

#include <cmath>

#include "engine/compiler/admittance.hpp"
#include "engine/compiler/impedance.hpp"
#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

std::string text(double value) { return zelk::format("{:f}", value); }

// Keeps for each bus whether a device has already fixed its magnitude or its angle, which is how
// the first set point wins. Works directly on the voltages of the record it refers to.
class StartVoltages {
 public:
  StartVoltages(BusData& buses, Logger& logger)
      : buses_(buses), logger_(logger), magnitude_is_set_(buses.nbus), angle_is_set_(buses.nbus) {}

  // A value that is no voltage is dropped before it can claim the bus, so a later valid set point
  // can still hold it.
  void hold_magnitude(const VoltageSetPoint& set_point) {
    const std::string device(set_point.device);
    if (!is_voltage(set_point.value)) {
      logger_.add_warning("Control voltage out of bounds", device, text(set_point.value));
    } else if (magnitude_is_set_[set_point.bus]) {
      report_conflict(set_point.bus, device, set_point.value);
    } else {
      // Assigns a real number, which also resets the angle to zero.
      buses_.Vbus[set_point.bus] = set_point.value;
      magnitude_is_set_[set_point.bus] = true;
    }
  }

  // Turns the voltage without changing its magnitude. A second angle for the same bus is ignored
  // without a message.
  void hold_angle(const VoltageSetPoint& set_point) {
    if (angle_is_set_[set_point.bus] || !std::isfinite(set_point.value)) return;
    buses_.Vbus[set_point.bus] = std::polar(std::abs(buses_.Vbus[set_point.bus]), set_point.value);
    angle_is_set_[set_point.bus] = true;
  }

  /// False when the set point is no voltage.
  bool regulate_with_taps(std::size_t bus, double vset) {
    if (magnitude_is_set_[bus]) {
      report_conflict(bus, buses_.names[bus], vset);
    } else if (is_voltage(vset)) {
      // The bus is not marked as held, so a later tap changer with another valid set point for it
      // overwrites this one without a report.
      buses_.Vbus[bus] = vset;
    } else {
      return false;
    }
    return true;
  }

  /// Behind no impedance, any difference between two ends that are held drives a current without limit.
  void compare_ends(const NumericalCircuit& circuit, std::size_t k) {
    const PassiveBranchData& branches = circuit.passive_branch_data;
    const auto is_held = [&](arma::sword bus) { return buses_.active[bus] && buses_.is_vm_controlled[bus]; };
    const auto [from, to] = std::pair(branches.F[k], branches.T[k]);
    if (!is_held(from) || !is_held(to) || std::hypot(branches.R[k], branches.X[k]) > reactance_of_a_wire) return;
    const double ratio = pi_model(branches, circuit.active_branch_data, k).ratio();
    // The ratio brings the voltage of the to end over to the from end. With 1.02 there and a ratio
    // of 1.05, the from end would need 1.071, and a set point of 1 is reported.
    report_conflict(from, branches.names[k], std::abs(buses_.Vbus[to]) * ratio);
  }

  /// A better start than 1 for a bus whose voltage nothing holds.
  void start_from(std::size_t bus, double Vm) {
    // A bus can be of a type that controls its magnitude without a set point having arrived; that
    // one keeps its voltage too.
    if (!magnitude_is_set_[bus] && !buses_.is_vm_controlled[bus]) buses_.Vbus[bus] = Vm;
  }

 private:
  // Reports only; the voltage that is already there stays. The tolerance keeps set points that
  // differ by rounding from counting as a conflict.
  void report_conflict(std::size_t bus, const std::string& device, double vset) {
    constexpr double no_difference = 1e-9;
    const double present = std::abs(buses_.Vbus[bus]);
    if (std::abs(present - vset) > no_difference) {
      logger_.add_error("Different control voltage set points", device, text(vset), text(present));
    }
  }

  BusData& buses_;
  Logger& logger_;
  Bits magnitude_is_set_;
  Bits angle_is_set_;
};

// Finds a branch by its position across all branch lists laid end to end. With lists of 3 and 4
// branches, k = 5 passes the first list and becomes position 2 in the second. `k` has to lie
// within the lists together, or there is no branch to return.
const BranchParent& branch_at(const MultiCircuit& grid, std::size_t k) {
  const BranchParent* branch = nullptr;
  const auto look_in = [&](const auto& list) {
    if (!branch && k < list.size()) branch = list[k].get();
    k -= branch ? 0 : list.size();
  };
  std::apply([&](const auto&... lists) { (look_in(lists), ...); }, grid.branch_lists());
  return *branch;
}

}  // namespace

std::vector<StartTap> find_start_taps(const PassiveBranchData& branches) {
  std::vector<StartTap> taps(branches.nbus);
  const auto look_at_end = [&](arma::sword k, arma::sword bus, double ratio) {
    StartTap& last = taps[bus];
    // The right side still reads the previous entry. A dispute stays marked once found: ratios 1,
    // 1.05 and 1 at one bus end with ratio 1, but disputed.
    last = {ratio, k, last.is_disputed || (last.branch >= 0 && last.ratio != ratio)};
  };
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    // A branch with both ends at one bus, as merging can leave behind, says nothing about where
    // that bus settles.
    if (!branches.active[k] || branches.F[k] == branches.T[k]) continue;
    look_at_end(k, branches.F[k], branches.virtual_tap_f[k]);
    look_at_end(k, branches.T[k], branches.virtual_tap_t[k]);
  }
  return taps;
}

void set_start_voltages(NumericalCircuit& circuit, const BusControl& control, const MultiCircuit& grid,
                        Logger& logger) {
  StartVoltages voltages(circuit.bus_data, logger);
  for (const VoltageSetPoint& set_point : control.magnitudes) voltages.hold_magnitude(set_point);

  const PassiveBranchData& branches = circuit.passive_branch_data;
  // Needs the set points of the devices in place, and runs before tap changers write theirs.
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    if (branches.active[k] && branches.F[k] != branches.T[k]) voltages.compare_ends(circuit, k);
  }
  const std::vector<StartTap> start = find_start_taps(branches);
  // Has to precede the tap changers: they do not mark their bus as held, so this step would undo
  // their voltage.
  for (std::size_t bus = 0; bus < start.size(); ++bus) voltages.start_from(bus, start[bus].ratio);
  // A tap changer brings the bus that it regulates to its set point.
  const ActiveBranchData& taps = circuit.active_branch_data;
  for (std::size_t k = 0; k < taps.nelm; ++k) {
    const arma::sword bus = taps.tap_controlled_buses[k];
    if (taps.tap_module_control_mode[k] != TapModuleControl::Vm || !branches.active[k] || bus < 0) continue;
    if (voltages.regulate_with_taps(bus, taps.vset[k])) continue;
    logger.add_warning("Branch control voltage out of bounds", branches.names[k], text(taps.vset[k]), "",
                       device_type_to_text(branch_at(grid, k).device_type));
  }
  // Last, since each assignment of a magnitude above would set the angle back to zero.
  for (const VoltageSetPoint& set_point : control.angles) voltages.hold_angle(set_point);
}

}  // namespace zelk
