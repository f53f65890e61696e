/*
 * Looks over a grid before a study and gathers what would surprise its user: broken connections,
 * values in the wrong unit, ratings that limit nothing and series of the wrong length.
 * `check_grid` runs one `Check` over the lists of the grid; what concerns a single device is
 * logged at once, while common cases are collected and reported in one line after the lists are
 * through. Findings carry a log and also the number of steps that the series cover, which
 * `require_step` turns into an exception when a study asks for a later step. `check_idtags` is a
 * separate pass with a logger of its own.
 */
#include "engine/compiler/check_grid.hpp"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_map>

#include "engine/compiler/device_series.hpp"
#include "engine/compiler/hvdc_passage.hpp"
#include "engine/compiler/impedance.hpp"
#include "engine/core/format.hpp"

namespace zelk {

// `steps` is a count and `t` starts at 0, so with 24 steps t = 23 passes and t = 24 throws.
// `check_series` lowers the count and writes the text of `shortest_series` along with it, so that
// the message names the series to mend.
void GridFindings::require_step(std::size_t t) const {
  if (t >= steps)
    throw std::out_of_range(zelk::format("{} has {} steps: step {} is missing", shortest_series, steps, t));
}

namespace {

// Every study looks at the grid: of a series, only the first value is read.

/// These keep to their rating whether anybody monitors them or not.
template <typename Device>
constexpr bool is_link = std::same_as<Device, HvdcLine> || std::same_as<Device, Vsc>;

/// All other branches are wires.
template <typename Device>
constexpr bool joins_levels_of_voltage =
    std::derived_from<Device, Transformer2W> || std::same_as<Device, Upfc> || is_link<Device>;

// Holds references to the grid and to the positions of its buses, and bare pointers to its
// devices, so these must outlive it. The `report_` methods read lists that `check_device` fills,
// and therefore come after the last `check_list`.
class Check {
 public:
  Check(const MultiCircuit& grid, const Positions<Bus>& bus_position)
      : grid_(grid), bus_position_(bus_position), winding_position_(grid.windings) {}

  // Public because `check_grid` moves it out at the end; nothing may be reported after that.
  GridFindings findings;

  // The type of the device picks the checks at compile time. Those that ask for a member by
  // `requires` also take in a new kind of device that has a member of that name, without a change
  // here.
  template <typename Device>
  void check_device(const Device& device) {
    if constexpr (std::derived_from<Device, BranchParent>) {
      if (!device.bus_from || !device.bus_to) warn(device, "A branch without a bus at each end is out of service");
      if constexpr (!joins_levels_of_voltage<Device>) check_nominal_voltages(device);
    } else if constexpr (std::derived_from<Device, InjectionParent>) {
      // The null test comes first because the other message reads the name of the bus.
      if (!device.bus) {
        warn(device, "A device without a bus is out of service");
      } else if (bus_position_[device.bus] < 0) {
        warn(device, "A device at a bus that isn't in the grid is out of service", device.bus->name);
      }
    }
    if constexpr (requires { device.control_bus; }) check_named_bus(device, device.control_bus.default_value());
    if constexpr (requires { device.regulation_bus; }) check_named_bus(device, device.regulation_bus);
    if constexpr (requires { device.bus_dc_n; }) check_named_bus(device, device.bus_dc_n);
    if constexpr (std::derived_from<Device, Transformer2W>) check_rated_voltages(device);
    // Exact types, not derived ones: a class that derives from `Transformer2W` isn't collected
    // here, though its rated voltages are checked above.
    if constexpr (std::same_as<Device, Line> || std::same_as<Device, Transformer2W>) {
      if (joins_buses(device)) without_impedance_.push_back(&device);
    }
    if constexpr (std::derived_from<Device, BranchParent> && !is_link<Device>) check_rating(device);
    if constexpr (std::same_as<Device, Load> || std::derived_from<Device, ShuntParent>) check_phases(device);
    check_units(device);
    check_series(device);
  }

  // Equal pointers stand side by side once sorted, which finds duplicates without a set. A device
  // that is listed three times gives two of these warnings, and its other findings come three
  // times, as the checks run for each entry.
  template <typename Device>
  void check_list(const DeviceList<Device>& devices) {
    std::vector<const Device*> sorted;
    sorted.reserve(devices.size());
    for (const auto& device : devices) {
      check_device(*device);
      sorted.push_back(device.get());
    }
    std::ranges::sort(sorted);
    for (std::size_t i = 1; i < sorted.size(); ++i) {
      if (sorted[i] == sorted[i - 1]) warn(*sorted[i], "A device that is listed twice counts twice");
    }
  }

  /// The star of a transformer without its windings joins nothing; two windings without impedance make one bus of two.
  template <typename Transformer>
  void check_windings(const Transformer& transformer) {
    // A winding that is absent or has no bus at its `from` end doesn't count as missing.
    const auto is_missing = [&](const auto& winding) {
      return winding && winding->bus_from && winding_position_[winding] < 0;
    };
    // At most one of the two warnings: without its windings the transformer joins nothing, so its
    // impedances don't matter.
    if (std::ranges::any_of(transformer.windings(), is_missing)) {
      warn(transformer, "A transformer whose windings aren't in the grid doesn't conduct");
    } else if (is_short_circuit(transformer)) {
      warn(transformer, "A transformer without impedances makes one bus of those it joins");
    }
  }

  /// Its buses may be many: one line tells of all.
  void check_areas() {
    const Positions<Area> position(grid_.areas);
    std::set<std::shared_ptr<Area>> missing;
    for (const auto& bus : grid_.buses) {
      const bool is_missing = bus->area && position[bus->area] < 0;
      // `insert` tells whether the area is new to the set, so an area that 500 buses name is
      // reported once. A bus without an area is passed over.
      if (is_missing && missing.insert(bus->area).second) warn(*bus->area, "An area that buses name isn't in the grid");
    }
  }

  void report_phases() { warn_of_all(by_phase_alone_, "What is given by phase alone counts as 0 in a balanced study"); }

  void report_wires() {
    warn_of_all(without_impedance_, "A branch without impedance is a closed switch: it has no flow, and no limit");
  }

  void report_ratings() {
    warn_of_all(not_monitored_, "The rating of a branch limits nothing without `monitor_loading`");
  }

 private:
  void warn(const EditableDevice& device, const char* message, const std::string& value = "") {
    findings.log.add_warning(message, device.name, value, "", device_type_to_text(device.device_type));
  }

  /// A street or an imported grid has hundreds of such devices: one line tells of them.
  void warn_of_all(const std::vector<const EditableDevice*>& devices, const char* message) {
    // Names the first device that was found and gives the number of all of them, as in "300
    // devices". An empty list says nothing.
    if (!devices.empty()) warn(*devices.front(), message, zelk::format("{} devices", devices.size()));
  }

  /// What a series begins with: a wrong unit shows there.
  template <typename T>
  static T first_of(const Profile<T>& series) {
    // An empty series gives 0, false or a null pointer, so the callers need no test of their own:
    // a rating without values reads as 0 and is passed over.
    return series.size() == 0 ? T() : series.get(0);
  }

  void check_rating(const BranchParent& branch) {
    const double rate = first_of(branch.rate());
    // A rating of 0 or from `unlimited_rate` upwards sets no limit that anybody could miss.
    // Between the two, the branch is collected if its monitoring is off at the first step.
    if (rate > 0.0 && rate < unlimited_rate && !first_of(branch.monitor_loading)) not_monitored_.push_back(&branch);
  }

  /// A bus beside those that a device is connected to.
  void check_named_bus(const EditableDevice& device, const std::shared_ptr<Bus>& bus) {
    if (bus && bus_position_[bus] < 0) warn(device, "A bus that a device refers to isn't in the grid", bus->name);
  }

  /// Values in another unit than the help tells.
  template <typename Device>
  void check_units(const Device& device) {
    if constexpr (requires { device.Vset; }) check_set_point(device, device.Vset);
    if constexpr (requires { device.vset; }) check_set_point(device, device.vset);
    if constexpr (requires { device.Vset_f; }) {
      check_set_point(device, device.Vset_f);
      check_set_point(device, device.Vset_t);
    }
    if constexpr (std::same_as<Device, ExternalGrid>) check_set_point(device, device.Vm);
    if constexpr (std::same_as<Device, Battery>) {
      // The largest of the values decides and is the one shown: with a state of charge of 0.5 and
      // a maximum of 80 there is one warning, with 80.
      check_fractions(device, {device.soc_0, device.min_soc, device.max_soc, device.charge_efficiency,
                               device.discharge_efficiency});
    }
    if constexpr (std::same_as<Device, FluidNode>) {
      check_fractions(device, {first_of(device.min_soc), first_of(device.max_soc)});
    }
    if constexpr (requires { device.efficiency; }) check_fractions(device, {device.efficiency});
    if constexpr (std::derived_from<Device, BranchParent>) {
      // The larger of the two factors is judged: 1.2 passes, 120 is taken for per cent.
      const double factor =
          std::max(device.contingency_factor.default_value(), device.protection_rating_factor.default_value());
      if (factor >= 100.0) {
        warn(device, "Ratings after an outage are multiples of the rating, not per cent", zelk::format("{:g}", factor));
      }
    }
    if constexpr (std::same_as<Device, HvdcLine>) {
      const double P = std::abs(first_of(device.Pset));
      // The line is drawn with its power at the first step, whatever the direction. A positive
      // `Pt` means that the far end feeds the line too, so the losses exceed `P`. The bus is
      // tested first because its nominal voltage is needed.
      if (device.bus_from && HvdcPassage{.r = device.r, .V_f = device.bus_from->Vnom}.draw(P).Pt > 0.0) {
        warn(device, "An HVDC line loses more than it carries", zelk::format("{:g} MW", P));
      }
    }
    // The class is exactly `Generator` while the device type says battery. A `Battery` object has
    // a right to that type and isn't meant.
    if constexpr (std::same_as<Device, Generator>) {
      if (device.device_type == DeviceType::BatteryDevice) {
        warn(device, "A battery among the generators is never empty: `add_battery` puts it where it belongs");
      }
    }
    if constexpr (std::derived_from<Device, Generator>) {
      if (std::isnan(device.Snom)) warn(device, "A unit of unknown rating takes the whole of a distributed slack");
    }
    if constexpr (std::same_as<Device, Transformer2W>) {
      if (device.short_circuit_voltage > 0.0 && std::hypot(device.R, device.X) <= reactance_of_a_wire) {
        warn(device,
             "A transformer has a nameplate and no impedance: the help of Transformer2W tells which belongs to it",
             zelk::format("{:g}", device.X));
      }
    }
  }

  void check_set_point(const EditableDevice& device, const Profile<double>& series) {
    // A set point of 1.02 passes and one of 400, given in kV, is reported; 2 itself still passes.
    // The negated comparison also lets NaN pass.
    if (!(first_of(series) > far_off)) return;
    warn(device, "A voltage set point is per unit", zelk::format("{:g}", first_of(series)));
  }

  void check_fractions(const EditableDevice& device, std::initializer_list<double> values) {
    if (!(std::max(values) > 1.0)) return;
    warn(device, "Efficiencies and states of charge are fractions", zelk::format("{:g}", std::max(values)));
  }

  /// A power flow would have a solution, with voltages that nobody finds in a grid.
  void check_rated_voltages(const Transformer2W& transformer) {
    const auto [from, to] = transformer.get_virtual_taps();
    // Compares the ratio of the taps by a product, so a tap of 0 is reported instead of dividing
    // by it. Taps of 1.05 and 0.98 pass, as 1.05 < 1.96; 1 and 10 don't, as 10 > 2.
    if (std::max(from, to) < far_off * std::min(from, to)) return;
    const auto [rated_from, rated_to] = transformer.get_from_to_nominal_voltages();
    findings.log.add_warning("The rated voltages of a transformer are far from those of its buses", transformer.name,
                             zelk::format("{:g} / {:g} kV", rated_from, rated_to),
                             zelk::format("{:g} / {:g} kV", transformer.bus_from->Vnom, transformer.bus_to->Vnom),
                             device_type_to_text(transformer.device_type));
  }

  /// Both buses have the same kV, which are far from nominal at one of them.
  void check_nominal_voltages(const BranchParent& wire) {
    constexpr double of_one_level = 1.1;  // as 380 and 400 kV, or 220 and 225
    if (!wire.bus_from || !wire.bus_to) return;
    const auto [low, high] = std::minmax({wire.bus_from->Vnom, wire.bus_to->Vnom});
    // 380 and 400 kV pass, since 400 is below 418; 110 and 220 kV are reported, since 220 is above
    // 121. A nominal voltage of 0 gives no ratio to judge and stays silent.
    if (!(low > 0.0 && high > of_one_level * low)) return;
    warn(wire, "A branch without windings joins buses of different nominal voltage",
         zelk::format("{:g} / {:g} kV", wire.bus_from->Vnom, wire.bus_to->Vnom));
  }

  static bool has_values(const Profile<double>& series) {
    // One value speaks for a constant series, which spares a walk through all steps. An empty
    // series has no values.
    const std::size_t steps = series.is_constant() ? std::min<std::size_t>(series.size(), 1) : series.size();
    for (std::size_t t = 0; t < steps; ++t) {
      if (series.get(t) != 0.0) return true;
    }
    return false;
  }

  void check_phases(const Load& load) {
    const auto has_any = [](const auto&... series) { return (has_values(series) || ...); };
    const bool is_given = has_any(load.P, load.Q, load.Ir, load.Ii, load.G, load.B);
    // A load with P = 0 and P1 = 5 is collected, one with P = 15 and P1 = 5 isn't: once any total
    // is given, the phases aren't looked at.
    if (!is_given && has_any(load.P1, load.P2, load.P3, load.Q1, load.Q2, load.Q3, load.Ir1, load.Ir2, load.Ir3,
                             load.Ii1, load.Ii2, load.Ii3, load.G1, load.G2, load.G3, load.B1, load.B2, load.B3)) {
      by_phase_alone_.push_back(&load);
    }
  }

  void check_phases(const ShuntParent& shunt) {
    const auto has_any = [](const auto&... series) { return (has_values(series) || ...); };
    // Here too a total of any kind settles it, before the phases are read.
    if (has_any(shunt.G, shunt.B)) return;
    if (has_any(shunt.Ga, shunt.Ba, shunt.Gb, shunt.Bb, shunt.Gc, shunt.Bc)) by_phase_alone_.push_back(&shunt);
  }

  // Gathers the names first, so that a device gets at most one error for short series and one
  // warning for long ones. With 24 steps in the grid and dense series P of 12, Q of 20 and rate of
  // 30 values, the error names P and Q with 12, the warning names rate with 30, and
  // `findings.steps` ends at 12 or less.
  template <typename Device>
  void check_series(const Device& device) {
    std::string shorter, longer;
    // Both start at the length of the grid, so short series move the one and long series the
    // other.
    std::size_t fewest = grid_.nt, most = grid_.nt;
    visit_series(device, [&](const char* name, const auto& series) {
      // A sparse series that is constant has one value for any step, so its length says nothing.
      if ((series.is_sparse() && series.is_constant()) || series.size() == grid_.nt) return;
      std::string& names = series.size() < grid_.nt ? shorter : longer;
      names += (names.empty() ? "" : ", ") + std::string(name);
      fewest = std::min(fewest, series.size());
      most = std::max(most, series.size());
      // Sparse series may be reported as short, but they don't lower the number of steps that
      // `require_step` allows. Over all devices the count can only fall, and the text always
      // belongs to the present count.
      if (series.is_sparse() || series.size() >= findings.steps) return;
      findings.steps = series.size();
      findings.shortest_series = zelk::format("The series {} of {}", name, device.name);
    });
    if (shorter.empty() && longer.empty()) return;
    const std::string steps = std::to_string(grid_.nt), kind = device_type_to_text(device.device_type);
    if (!shorter.empty()) {
      findings.log.add_error("A series ends before the grid's steps do", device.name, std::to_string(fewest), steps,
                             kind, "", shorter);
    }
    if (!longer.empty()) {
      findings.log.add_warning("A series goes on after the grid's last step", device.name, std::to_string(most), steps,
                               kind, "", longer);
    }
  }

  static constexpr double far_off = 2.0;  // times the voltage that one expects

  const MultiCircuit& grid_;
  const Positions<Bus>& bus_position_;
  const Positions<Winding> winding_position_;
  // These pointers are borrowed from the lists of the grid, in the order in which the devices were
  // looked at.
  std::vector<const EditableDevice*> by_phase_alone_;
  std::vector<const EditableDevice*> without_impedance_;
  std::vector<const EditableDevice*> not_monitored_;
};

}  // namespace

// A study that reads the phases itself passes true for `reads_phases`, and loads and shunts given
// by phase alone then go unmentioned.
GridFindings check_grid(const MultiCircuit& grid, const Positions<Bus>& bus_position, bool reads_phases) {
  Check check(grid, bus_position);
  const auto check_lists = [&](const auto&... lists) { (check.check_list(lists), ...); };
  check_lists(grid.buses, grid.generators, grid.batteries, grid.hvdc_lines, grid.vscs);
  // `apply` unpacks a tuple of lists into the same lambda, so a list that is added to the tuple is
  // checked without a change here.
  std::apply(check_lists, grid.branch_lists());
  std::apply(check_lists, grid.load_like_lists());
  std::apply(check_lists, grid.shunt_like_lists());
  check_lists(grid.fluid_nodes, grid.fluid_turbines, grid.fluid_pumps, grid.fluid_p2xs);
  for (const auto& transformer : grid.transformer_3ws) check.check_windings(*transformer);
  for (const auto& transformer : grid.transformers_nw) check.check_windings(*transformer);
  check.check_areas();
  // From here on the collected devices are reported, which needs the lists above to be complete.
  check.report_wires();
  check.report_ratings();
  if (!reads_phases) check.report_phases();
  // `findings` is a member and not the local itself, so without the move it would be copied.
  return std::move(check.findings);
}

// Devices of one kind that share an idtag pass without a word; it takes two kinds. However many
// clashes there are, one warning comes, for the last device that was found. The keys are views of
// the idtags in the grid, which must stay unchanged meanwhile.
void check_idtags(const MultiCircuit& grid, Logger& logger) {
  std::unordered_map<std::string_view, DeviceType> kinds;
  const EditableDevice* other = nullptr;
  const auto look_at = [&](const auto& devices) {
    for (const auto& device : devices) {
      // `try_emplace` leaves an entry that is there already, so `first` is the kind that claimed
      // the idtag first. If a load and later a line have the same one, the line finds the load's
      // kind and becomes `other`.
      const DeviceType first = kinds.try_emplace(device->idtag, device->device_type).first->second;
      if (first != device->device_type) other = device.get();
    }
  };
  for_each_record([&](const auto& record) {
    std::apply([&](const auto&... lists) { (look_at(lists), ...); }, device_lists(grid, record));
  });
  look_at(grid.transformer_3ws);
  look_at(grid.transformers_nw);
  if (!other) return;
  logger.add_warning("Devices of several kinds have the same idtag: contingencies and investments take the first",
                     other->name, other->idtag, "", device_type_to_text(other->device_type));
}

}  // namespace zelk
