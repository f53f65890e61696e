/*
 * Draws random grids that full wind and sun can congest, and judges a dispatch by solving power
 * flows alone. The constructor of the grid lays out buses, branches, units and outages, then has
 * the safety check solve them with reduced weather, derives the ratings from those flows and puts
 * the full powers back. Tests write powers with dispatch() and read the highest loading from
 * worst(). Outages are played through on the shared grid itself, which is altered during the
 * callback and restored after it. Branches are numbered with the lines first and the transformers
 * after them.
 */
#pragma once

// Grids with more wind and sun than their lines bear, and a check that knows nothing but devices and power flows.

#include <algorithm>
#include <random>

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

namespace zelk::test {

/// What a planner does to find out whether a dispatch is safe: write it into the grid, switch off what fails, solve.
class SafetyCheck {
 public:
  // Lines may carry this much of their rating in an outage, 230 MVA for a rating of 200.
  // Transformers go by their own contingency factor.
  double line_factor = 1.15;
  PowerFlowOptions options;

  SafetyCheck() {
    options.control_q = true;
    options.apply_temperature_correction = false;
  }

  struct Flow {
    std::size_t branch;
    std::complex<double> S;  // at the end that carries more, positive from -> to
    double rating;
    double loading() const { return std::abs(S) / rating; }
  };

  /// The flows of the grid as it stands. Nothing without a solution.
  std::optional<std::vector<Flow>> flows(const MultiCircuit& grid, bool is_outage) const {
    Logger logger;
    const auto results = multi_island_pf_nc(compile(grid, logger, 0, compile_options_for(options)), options);
    if (!results.converged) return std::nullopt;
    std::vector<Flow> flows;
    const auto add = [&](const auto& branches, std::optional<double> factor) {
      for (const auto& branch : branches) {
        // The count so far is also the index into the results, so lines have to be added before
        // transformers, in the order of the grid. Switches and HVDC lines get no entry.
        const std::size_t k = flows.size();
        const double share = is_outage ? factor.value_or(branch->contingency_factor.get(0)) : 1.0;
        const bool is_from = std::abs(results.Sf[k]) >= std::abs(results.St[k]);
        // Both ends count power into the branch as positive, so the far end of a flow from -> to
        // is negative and needs its sign turned.
        flows.push_back({k, is_from ? results.Sf[k] : -results.St[k], branch->rate().get(0) * share});
      }
    };
    add(grid.lines, line_factor);
    add(grid.transformers, std::nullopt);
    return flows;
  }

  /// Calls f with the flows of the intact grid and of every contingency group, and the group.
  template <typename F>
  static void for_each_outage(const MultiCircuit& grid, F&& f) {
    // The intact grid comes first, with a null group; callers pass the pointer on as the flag for
    // an outage.
    f(nullptr);
    // The grid is const, but its devices hang on pointers and are changed all the same. What f
    // wants to know of an outage it must find out before it returns. Only the value at time 0 is
    // kept and written back, so this is for grids with a single snapshot.
    for (const auto& group : grid.contingency_groups) {
      std::vector<Profile<bool>*> switched;
      std::vector<std::pair<Profile<double>*, double>> scaled;
      const auto find = [&](const auto& devices) {
        for (const auto& device : devices) {
          for (const auto& event : grid.contingencies) {
            if (event->group != group || event->device_idtag != device->idtag) continue;
            if (event->prop == ContingencyOperationTypes::Active) {
              switched.push_back(&device->active);
            } else if constexpr (requires { device->P; }) {
              scaled.emplace_back(&device->P, device->P.get(0));
              // The value is the percentage that remains: a unit of 150 MW with a value of 50 runs
              // at 75 MW during the outage.
              device->P.fill(device->P.get(0) * event->value / 100.0);
            }
          }
        }
      };
      find(grid.lines);
      find(grid.transformers);
      find(grid.generators);
      find(grid.loads);
      find(grid.switches);
      find(grid.hvdc_lines);
      find(grid.batteries);
      std::vector<bool> before;
      for (auto* active : switched) before.push_back(active->get(0)), active->fill(false);
      f(group.get());
      for (std::size_t i = 0; i < switched.size(); ++i) switched[i]->fill(before[i]);
      for (auto& [power, value] : scaled) power->fill(value);
    }
  }

  /// The highest loading in the intact grid and after every outage, or after a single one, and where; beyond measure
  /// without a solution.
  std::pair<double, std::string> worst(const MultiCircuit& grid, const ContingencyGroup* single = nullptr) const {
    std::pair<double, std::string> worst{0.0, ""};
    for_each_outage(grid, [&](const ContingencyGroup* group) {
      // With a single group the intact grid is passed over too, as its null pointer differs from
      // the group.
      if (single && group != single) return;
      const std::string when = group ? group->name : "intact";
      const auto all = flows(grid, group != nullptr);
      // Pairs compare by their first member, so 1e9 outranks any usual loading and the outage
      // without a solution is the one reported.
      if (!all) worst = std::max(worst, {1e9, when + " has no solution"});
      for (const Flow& flow : all.value_or(std::vector<Flow>())) {
        if (flow.loading() > worst.first) worst = {flow.loading(), zelk::format("{} in {}", flow.branch, when)};
      }
    });
    return worst;
  }
};

/// A meshed grid in Spain with more wind and sun than its lines bear, and an outage of every line.
class WindyGrid {
 public:
  MultiCircuit grid = empty_grid();

  /// One with all `kinds` of devices has switches, HVDC lines and batteries too, and outages of units.
  explicit WindyGrid(unsigned seed, bool has_all_kinds = false) : random_(seed) {
    constexpr std::size_t smallest = 5;
    constexpr std::size_t largest = 14;
    const auto country = add(grid.countries, std::string("España"));
    const auto site = add(grid.substations, std::size_t{1}, std::string("site"));
    site->country = country;
    // Makes 5 to 14 buses, as pick(10) gives 0 to 9.
    const std::size_t n = smallest + pick(largest - smallest + 1);
    for (std::size_t i = 0; i < n; ++i) {
      add_bus(grid, {.name = zelk::format("B{}", i), .Vnom = 220.0, .is_slack = i == 0, .substation = site});
      // Each bus is tied to an earlier one, so all of them reach B0. From B2 on a second branch
      // follows, which closes a loop or runs parallel to the first.
      if (i > 0) connect(pick(i), i);
      if (i > 1) connect(pick(i), i);
    }
    for (std::size_t i = 0; i < n / 3; ++i) connect(pick(n), pick(n));
    add_generator(grid, {.bus = grid.buses[0], .name = "G0", .P = 100.0, .Pmax = 2000.0, .tpe = "Hydro"});
    for (std::size_t i = 1; i < n; ++i) add_units(grid.buses[i]);
    for (const auto& line : grid.lines) add_outage(line->name, {line->idtag});
    for (const auto& transformer : grid.transformers) add_outage(transformer->name, {transformer->idtag});
    for (std::size_t i = 0; i < n / 4; ++i) {
      const auto& one = grid.lines[pick(grid.lines.size())];
      const auto& other = grid.lines[pick(grid.lines.size())];
      // Both draws may hit the same line, and then there is no pair. With 12 buses three pairs are
      // drawn, and fewer may come out.
      if (one != other) add_outage(one->name + "+" + other->name, {one->idtag, other->idtag});
    }
    // Comes after the draws for the basic grid, so a seed starts from the same buses, branches and
    // units with or without the other kinds.
    if (has_all_kinds) add_other_kinds();
    // Has to be last, since the ratings depend on every device and every outage.
    rate_branches();
  }

  arma::vec powers() const {
    arma::vec P(grid.generators.size());
    for (std::size_t i = 0; i < P.n_elem; ++i) P[i] = grid.generators[i]->P.get(0);
    return P;
  }

  /// Gives the generators these powers. Those that are lowered to nothing may go out of service.
  void dispatch(const arma::vec& p, bool releases_stopped_units = false) {
    for (std::size_t i = 0; i < p.n_elem; ++i) {
      Generator& generator = *grid.generators[i];
      // Must come before the new power is written, as it compares with the old one. A unit whose
      // power stays the same keeps its state, even at 0 MW.
      if (releases_stopped_units && generator.P.get(0) != p[i]) generator.active.fill(std::abs(p[i]) > 1e-9);
      generator.P.fill(p[i]);
    }
  }

 private:
  double between(double low, double high) {
    return low + (high - low) * static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
  }
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  // Gives 0 to n - 1; n must not be 0.
  std::size_t pick(std::size_t n) { return random_() % n; }

  void connect(std::size_t i, std::size_t j) {
    if (i == j) return;
    const auto f = grid.buses[i];
    const auto t = grid.buses[j];
    const double x = between(0.01, 0.06);
    // The running number tells parallel branches apart, as in 2-5.7, and the outages take over
    // these names.
    const std::string name = zelk::format("{}-{}.{}", i, j, grid.lines.size() + grid.transformers.size());
    if (chance(0.15)) {
      add_transformer(grid, {.name = name, .bus_from = f, .bus_to = t, .HV = 220.0, .LV = 220.0, .r = x / 20, .x = x});
    } else {
      add_line(grid, {.name = name, .bus_from = f, .bus_to = t, .r = x / between(5, 12), .x = x, .b = between(0, 0.1)});
    }
  }

  void add_units(const std::shared_ptr<Bus>& bus) {
    if (chance(0.8)) {
      const double P = between(20, 150);
      add_load(grid, {.bus = bus, .P = P, .Q = P * between(0, 0.3)});
    }
    static constexpr const char* kinds[] = {"Solar", "Wind", "Solar Thermal", "Natural Gas", "Coal", "Nuclear"};
    // Half of the calls add no unit, a quarter one, an eighth two, and so on.
    while (chance(0.5)) {
      // Draws 5 to 8 all end at the last kind, so nuclear units come up four times in nine and
      // each other kind once.
      const std::string kind = kinds[std::min<std::size_t>(pick(9), 5)];
      const double P = chance(0.1) ? 0.0 : between(20, 250);
      const bool is_machine = kind == "Natural Gas" || kind == "Coal" || kind == "Nuclear";
      add_generator(grid, {.bus = bus,
                           .name = zelk::format("{}{}", kind, grid.generators.size()),
                           .P = P,
                           .Qmin = -0.4 * P - 20,
                           .Qmax = 0.4 * P + 20,
                           .active = !chance(0.05),
                           .Pmin = is_machine ? between(0, 0.5) * P : 0.0,
                           .Pmax = P + between(0, 200),
                           .tpe = kind})
          ->set_is_controlled(is_machine || chance(0.3));
    }
  }

  void add_other_kinds() {
    const std::size_t n = grid.buses.size();
    const auto site = grid.buses[0]->substation;
    if (chance(0.5)) {
      const auto behind = add_bus(grid, {.name = "behind", .Vnom = 220.0, .substation = site});
      const auto closed =
          add(grid, grid.switches,
              SwitchArgs{.bus_from = grid.buses[pick(n)], .bus_to = behind, .name = "switch", .rate = 9999.0});
      add_units(behind);
      add_units(behind);
      // The new bus has the index n, since n was counted before it was added. Without this branch,
      // opening the switch cuts its units off from the rest.
      if (chance(0.5)) connect(n, pick(n));
      add_outage("switch", {closed->idtag});
    }
    if (chance(0.5)) {
      // One end lies in the lower half of the buses and the other in the upper half, so they
      // always differ: with 9 buses 0 to 3 and 4 to 7.
      const auto link = add(grid, grid.hvdc_lines,
                            HvdcLineArgs{.bus_from = grid.buses[pick(n / 2)],
                                         .bus_to = grid.buses[n / 2 + pick(n / 2)],
                                         .name = "link",
                                         .rate = 80.0,
                                         .pset = between(-50, 50),
                                         .r = 0.05,
                                         .control_mode = any_mode<HvdcControlType>(random_),
                                         .angle_droop = 2.0});
      add_outage("link", {link->idtag});
    }
    if (chance(0.3)) {
      add(grid, grid.batteries,
          BatteryArgs{.bus = grid.buses[pick(n)],
                      .P = between(-50, 50),
                      .Qmin = -50.0,
                      .Qmax = 50.0,
                      .control_mode = any_mode<GeneratorControlMode>(random_)});
    }
    for (const auto& unit : grid.generators) {
      if (chance(0.3)) unit->control_mode = any_mode<GeneratorControlMode>(random_);
    }
    if (chance(0.3)) add_shunt(grid, {.bus = grid.buses[pick(n)], .G = 2.0, .B = 30.0});
    // This draw and the next are independent, so a grid can have no slack bus, one or two.
    if (chance(0.2)) grid.buses[0]->is_slack.fill(false);
    if (chance(0.2)) grid.buses[n / 2]->is_slack.fill(true);
    for (const auto& transformer : grid.transformers) {
      if (chance(0.3)) transformer->tap_phase.fill(0.03);
      if (chance(0.4)) transformer->tap_module_control_mode.fill(any_mode<TapModuleControl>(random_));
    }
    for (int i = 0; i < 3; ++i) {
      const auto& unit = grid.generators[pick(grid.generators.size())];
      add_outage(unit->name, {unit->idtag, grid.lines[pick(grid.lines.size())]->idtag});
      if (chance(0.5)) continue;
      // add_outage() appends the unit and then the line, so the last but one entry is the unit. It
      // then drops to half its power while the line still trips.
      grid.contingencies[grid.contingencies.size() - 2]->prop = ContingencyOperationTypes::PowerPercentage;
      grid.contingencies[grid.contingencies.size() - 2]->value = 50.0;
    }
    if (!grid.loads.empty()) add_outage("load", {grid.loads[0]->idtag});
  }

  /// Ratings that bear what the branches carry with a part of the wind and the sun, whatever fails, and not much more.
  void rate_branches() {
    const SafetyCheck check;
    // The floor of 10 MVA keeps a branch that carries next to nothing from getting a rating near
    // zero.
    std::vector<double> most(grid.lines.size() + grid.transformers.size(), 10.0);
    const arma::vec full = powers();
    for (const auto& generator : grid.generators) {
      const bool is_weather = generator->tpe == "Solar" || generator->tpe == "Wind";
      // Solar thermal units do not count as weather here and keep their full power.
      generator->P.fill(generator->P.get(0) * (is_weather ? between(0.0, 0.8) : 1.0));
    }
    SafetyCheck::for_each_outage(grid, [&](const ContingencyGroup* group) {
      const auto flows = check.flows(grid, group);
      if (!flows) return;
      for (std::size_t k = 0; k < most.size(); ++k) {
        // The share is 1 in the intact grid and the contingency factor in an outage. A line that
        // carries 115 MVA in an outage thus asks for a rating of 100. The rating set so far
        // cancels out, but it must not be zero.
        const double share = (*flows)[k].rating / rating(k);
        most[k] = std::max(most[k], std::abs((*flows)[k].S) / share);
      }
    });
    // No factor is below 1, so the reduced weather stays within the ratings wherever there was a
    // solution. About half of the branches get at most a tenth to spare.
    for (std::size_t k = 0; k < most.size(); ++k)
      set_rating(k, most[k] * (chance(0.5) ? between(1.0, 1.1) : between(1.0, 2.0)));
    dispatch(full);
  }

  double rating(std::size_t k) const {
    const std::size_t n = grid.lines.size();
    return k < n ? grid.lines[k]->rate().get(0) : grid.transformers[k - n]->rate().get(0);
  }
  void set_rating(std::size_t k, double rate) {
    const std::size_t n = grid.lines.size();
    (k < n ? grid.lines[k]->rate() : grid.transformers[k - n]->rate()).fill(rate);
  }

  void add_outage(const std::string& name, const std::vector<std::string>& idtags) {
    const auto group = add(grid.contingency_groups, name);
    for (const auto& idtag : idtags) add(grid.contingencies, ContingencyArgs{.device_idtag = idtag, .group = group});
  }

  // Every draw shifts all later ones, so a draw added or moved changes the grids behind each seed,
  // and with them the counts that the tests expect.
  std::mt19937 random_;
};

}  // namespace zelk::test
