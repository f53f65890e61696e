// `solved` is a promise: whoever writes the new dispatch into the grid and solves its power flow, with nothing or
// anything of the contingency groups switched off, finds no overload. Shown on meshed grids drawn at random, whose wind
// and sun congest several lines at once.

#include <doctest/doctest.h>

#include "engine/core/format.hpp"
#include "engine/lp/model.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/curtailment/curtailment.hpp"
#include "tests/simulations/curtailment/windy_grid.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

// Sums only what is taken off. A unit that is raised does not count against it: from 100 and 50 MW
// to 70 and 60 MW makes 30, not 20.
double curtailed_power(const arma::vec& before, const arma::vec& after) {
  double power = 0.0;
  for (std::size_t i = 0; i < before.n_elem; ++i) power += std::max(before[i] - after[i], 0.0);
  return power;
}

/// The least power that makes the grid safe, or safe in a single outage, when it is taken from any units that may be
/// lowered: by linear programs, each made of the flows that the last one has led to. Nothing where there is no such
/// dispatch.
std::optional<double> least_curtailment(WindyGrid& windy, const Bits& may_be_lowered,
                                        const ContingencyGroup* single = nullptr) {
  constexpr int rounds = 8;
  const SafetyCheck check;
  const MultiCircuit& grid = windy.grid;
  const arma::vec initial = windy.powers();
  arma::vec p = initial;
  std::optional<double> least;
  // Each round solves a new program around the flows at p and writes its result into the grid,
  // which is where the next round takes its flows. The loop ends with the first dispatch that
  // passes the check, or with none after eight rounds.
  for (int round = 0; round < rounds && !least; ++round) {
    LpModel model;
    std::vector<LpVarPtr> lowered;
    LpExp total;
    for (std::size_t i = 0; i < p.n_elem; ++i) {
      const Generator& unit = *grid.generators[i];
      const double lowest = single ? 0.0 : unit.Pmin.get(0);  // in need units trip
      const bool is_lowered = may_be_lowered[i] && unit.active.get(0) && initial[i] > lowest;
      // The variables count from the initial power, not from that of the last round, so a later
      // round can give back what an earlier one took. A unit that cannot be lowered keeps a
      // variable with the upper bound 0, so that index i means the same unit in lowered, p and
      // grid.generators.
      lowered.push_back(model.add_var("", 0.0, is_lowered ? initial[i] - lowest : 0.0));
      total += lowered.back();
    }
    SafetyCheck::for_each_outage(grid, [&](const ContingencyGroup* group) {
      if (single && group != single) return;
      const auto flows = check.flows(grid, group);
      // An outage without a solution adds no constraint in this round, but worst() rates it at
      // 1e9, so no dispatch is accepted while it lasts.
      if (!flows) return;
      Logger logger;
      // Compiled inside the callback, while the devices of the group are still switched off, so
      // that the sensitivities belong to the same topology as the flows.
      const NumericalCircuit nc = compile(grid, logger);
      const LinearAnalysis lin(nc);
      for (const SafetyCheck::Flow& flow : *flows) {
        // Left out for this round only: the next one looks at new flows and takes in a branch that
        // has risen to half its rating.
        if (flow.loading() < 0.5) continue;
        // Turns the sensitivities so that a positive one means more loading whichever way the
        // power flows. One upper limit then serves both directions.
        const double direction = flow.S.real() < 0.0 ? -1.0 : 1.0;
        const arma::vec sensitivity = direction * lin.ptdf_rows({flow.branch});
        LpExp P = std::abs(flow.S.real());
        for (std::size_t i = 0; i < p.n_elem; ++i) {
          const double effect = sensitivity[nc.generator_data.bus_idx[i]];
          P.addTerm(*lowered[i], -effect);
          // The flow was solved at p while the variables start at the initial power, and the
          // offset makes up for that. With 60 MW on the branch, an effect of 0.5, 100 MW at first
          // and 80 MW now, the expression is 60 + 10 - 0.5 * lowered, which is 60 again for the 20
          // MW already taken.
          P.offset += effect * (initial[i] - p[i]);
        }
        const double limit = 0.9999 * flow.rating;
        // The rating bounds apparent power, so active power gets what the reactive flow of this
        // round leaves: with a rating of 100 and 60 MVAr about 80 MW, and 0 once the reactive flow
        // alone exceeds the limit.
        model.add_cst(std::move(P) <= std::sqrt(std::max(limit * limit - std::pow(flow.S.imag(), 2), 0.0)));
      }
    });
    model.minimize(total);
    const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
    if (!result.optimal) break;
    for (std::size_t i = 0; i < p.n_elem; ++i) p[i] = initial[i] - result.getPrimal(*lowered[i]);
    windy.dispatch(p);
    // Nothing is accepted before the third round, so the objective rests on flows that were solved
    // again at least twice.
    if (round > 1 && check.worst(grid, single).first <= 1.0) least = result.objective;
  }
  // Callers go on with the grid, for the next outage for instance, and need the powers they came
  // with.
  windy.dispatch(initial);
  return least;
}

bool tells_errors(const Logger& logger) {
  return std::ranges::contains(logger.entries, LogSeverity::Error, &LogEntry::severity);
}

/// Where the new dispatch overloads a branch, whether units that it lowers to nothing stay in service or not.
std::string find_overload(unsigned seed, bool has_all_kinds, const CurtailmentResults& results) {
  for (const bool releases_stopped_units : {false, true}) {
    // Each pass needs a grid of its own with the original powers: dispatch() tells by them which
    // units have changed, and a unit that it has released would stay out of service.
    WindyGrid windy(seed, has_all_kinds);
    windy.dispatch(results.redispatched_p, releases_stopped_units);
    const auto [loading, where] = SafetyCheck().worst(windy.grid);
    if (loading > 1.0 + 1e-6) return zelk::format("branch {}: {}", where, loading);
  }
  return "";
}

/// Feeds a town over two lines, one of which may trip.
struct WindPark {
  // Gives most() = 250 MW without reactive power, 259.8 MW with 10 MVAr and 295.8 MW with 50 MVAr.
  // While both lines are in service the reactance is half of this, and 500 MW pass even without
  // reactive power.
  static constexpr double x = 0.2;  // per unit, of each line
  double P = 0.0;
  double Q = 0.0;  // MVAr with which it can hold its voltage

  /// MW that one line can bring, with all the reactive power that there is.
  double most() const { return 100.0 / x * std::sqrt(0.25 + Q / 100.0 * x); }
};

MultiCircuit parks_at_two_lines(const std::vector<WindPark>& parks) {
  MultiCircuit grid = empty_grid();
  const auto site = add(grid.substations, std::size_t{1}, std::string("site"));
  site->country = add(grid.countries, std::string("España"));
  const auto town = add_bus(grid, {.name = "town", .is_slack = true, .substation = site});
  for (const WindPark& park : parks) {
    const auto hill = add_bus(grid, {.name = "hill", .substation = site});
    // The rating lies far above what the reactance lets through, so it is the lack of a solution
    // that limits the park, not an overload.
    const auto line = add_line(grid, {.bus_from = town, .bus_to = hill, .x = WindPark::x, .rate = 2000.0});
    // This one belongs to no contingency group, so the hill stays connected when the other trips.
    add_line(grid, {.bus_from = town, .bus_to = hill, .x = WindPark::x, .rate = 2000.0});
    const auto group = add(grid.contingency_groups, std::string("one line trips"));
    add(grid.contingencies, ContingencyArgs{.device_idtag = line->idtag, .group = group});
    add_generator(
        grid,
        {.bus = hill, .P = park.P, .is_controlled = park.Q > 0.0, .Qmin = -park.Q, .Qmax = park.Q, .tpe = "Wind"});
  }
  return grid;
}

}  // namespace

TEST_CASE("A grid that is called solved has no overload, and little is curtailed for it") {
  const SafetyCheck check;
  int congested = 0, could_be_solved = 0, missed = 0;
  std::vector<double> ratios;
  for (int seed = 0; seed < 150; ++seed) {
    WindyGrid windy(seed);
    const bool was_safe = check.worst(windy.grid).first <= 1.0;
    CurtailmentOptions options;
    // With remedial actions an outage may stay above its ratings for a while, which
    // find_overload() would report.
    options.use_srap = false;
    options.verbose = 0;
    options.bag_buses = seed % 2 == 0;
    options.balance_dispatch = seed % 5 == 0;
    const CurtailmentResults results = single_snapshot_curtailment(windy.grid, {}, options);
    // Exactly one of the two has to hold: a result that is not solved must log an error, and a
    // solved one must not.
    CHECK(results.solved != tells_errors(results.logger));
    if (was_safe) CHECK(results.solved);
    // Balancing may move units in a safe grid too, so only without it must every displacement be
    // exactly zero.
    if (was_safe && !options.balance_dispatch) CHECK(arma::abs(results.displacements).max() == 0.0);
    if (was_safe) continue;

    ++congested;
    Bits may_be_lowered;
    for (const GeneratorRole& role : find_roles(windy.grid, options))
      may_be_lowered.push_back(role.tier != Tier::Never);
    const auto least = least_curtailment(windy, may_be_lowered);
    could_be_solved += least.has_value();
    missed += least && !results.solved;
    if (least && results.solved && !options.balance_dispatch) {
      // How much more is curtailed than the linear programs need, 1.01 being one percent more.
      // Balanced runs stay out, as they move units for another reason as well.
      ratios.push_back(curtailed_power(results.initial_dispatched_p, results.redispatched_p) / *least);
    }
    const std::string overload = results.solved ? find_overload(seed, false, results) : "";
    CHECK_MESSAGE(overload.empty(), "seed ", seed, ": ", overload);
  }
  CHECK(congested > 100);
  // At most one in twenty of the grids that the linear programs can make safe may be left
  // unsolved.
  CHECK(missed <= could_be_solved / 20);
  std::ranges::sort(ratios);
  CHECK(ratios.at(ratios.size() / 2) < 1.01);
  CHECK(ratios.at(ratios.size() * 3 / 4) < 1.05);
}

TEST_CASE("The promise holds with all kinds of devices and settings") {
  int solved = 0;
  for (int seed = 0; seed < 200; ++seed) {
    const WindyGrid windy(seed, true);
    CurtailmentOptions options;
    options.use_srap = false;
    options.verbose = 0;
    // The different divisors mix the settings from seed to seed: seed 10 bags buses, ranks by
    // relative effect and raises units first, without balancing.
    options.bag_buses = seed % 2 == 0;
    options.limit_subir = seed % 3 == 0;
    options.balance_dispatch = seed % 4 == 0;
    options.rank_by = seed % 5 == 0 ? "relative" : "absolute";
    options.within_band = seed % 3 == 1 ? "alleviate_first" : "proportional";
    options.base_first = seed % 7 == 0;
    options.revert_blocked = seed % 11 == 0;
    const CurtailmentResults results = single_snapshot_curtailment(windy.grid, {}, options);
    CHECK(results.solved != tells_errors(results.logger));
    solved += results.solved;
    const std::string overload = results.solved ? find_overload(seed, true, results) : "";
    CHECK_MESSAGE(overload.empty(), "seed ", seed, ": ", overload);
  }
  // Overloads are looked for only in solved grids, so the test would say little if few were
  // solved.
  CHECK(solved > 150);
}

TEST_CASE("What nobody can relieve keeps no other branch from being relieved") {
  int relieved = 0;
  for (int seed = 0; seed < 60; ++seed) {
    CurtailmentOptions options;
    options.use_srap = false;
    options.verbose = 0;
    options.balance_dispatch = seed % 4 == 0;
    WindyGrid windy(seed);
    // Only grids that can be solved without the village are of use: whatever stays unsolved
    // afterwards is due to its line.
    if (!single_snapshot_curtailment(windy.grid, {}, options).solved) continue;
    const auto& slack = windy.grid.buses[0];
    const auto village = add_bus(windy.grid, {.name = "village", .Vnom = 220.0, .substation = slack->substation});
    // The village has no unit and a single line, so 12 MW have to pass a rating of 8 whatever the
    // dispatch.
    add_load(windy.grid, {.bus = village, .P = 12.0});
    const auto line = add_line(windy.grid, {.name = "to the village", .bus_from = slack, .bus_to = village, .x = 0.01});
    line->rate().fill(8.0);
    const CurtailmentResults results = single_snapshot_curtailment(windy.grid, {}, options);
    CHECK(!results.solved);
    for (const LogEntry& entry : results.logger.entries) {
      CHECK_MESSAGE(entry.device == "to the village@t=0", "seed ", seed, ": ", entry.device);
    }
    windy.dispatch(results.redispatched_p);
    // Lifts the one hopeless rating, so that worst() sees the other branches alone.
    line->rate().fill(100.0);
    const auto [loading, where] = SafetyCheck().worst(windy.grid);
    CHECK_MESSAGE(loading <= 1.0 + 1e-6, "seed ", seed, ": branch ", where);
    relieved += arma::abs(results.displacements).max() > 0.0;
  }
  CHECK(relieved > 30);
}

TEST_CASE("Where remedial actions are relied on, they bring an outage back below the ratings") {
  const SafetyCheck check;
  int relied_on = 0;
  for (int seed = 0; seed < 60; ++seed) {
    WindyGrid windy(seed);
    CurtailmentOptions options;
    options.verbose = 0;
    options.balance_dispatch = false;
    const CurtailmentResults results = single_snapshot_curtailment(windy.grid, {}, options);
    if (!results.solved) continue;
    windy.dispatch(results.redispatched_p);
    Bits may_shed;
    // Roles are in the order of the generators, as least_curtailment() expects of its flags.
    for (const GeneratorRole& role : find_roles(windy.grid, options)) may_shed.push_back(role.sheds);
    for (const auto& group : windy.grid.contingency_groups) {
      const auto [loading, where] = check.worst(windy.grid, group.get());
      if (loading <= 1.0 + 1e-6) continue;
      ++relied_on;
      CHECK_MESSAGE(loading <= 1.4, "seed ", seed, ": branch ", where);
      // Lowering the shedding units, down to 0 MW if need be, must suffice for this outage by
      // itself; the others are not looked at.
      CHECK_MESSAGE(least_curtailment(windy, may_shed, group.get()), "seed ", seed, ": branch ", where);
    }
  }
  CHECK(relied_on > 50);
}

TEST_CASE("Where an outage has no solution, what the other line cannot carry is curtailed") {
  CurtailmentOptions options;
  options.verbose = 0;
  // Both powers have a solution on two lines, but one line ends at 250 MW, so the result must lie
  // between 249 and 250.
  for (const double P : {260.0, 400.0}) {
    const WindPark park{.P = P};
    const CurtailmentResults results = single_snapshot_curtailment(parks_at_two_lines({park}), {}, options);
    CHECK(results.solved);
    CHECK(results.redispatched_p[0] <= park.most());
    CHECK(results.redispatched_p[0] > park.most() - 1.0);
  }
}

TEST_CASE("An outage gets a solution again where machines have reached their reactive limits") {
  CurtailmentOptions options;
  options.verbose = 0;
  for (const WindPark park : {WindPark{.P = 450.0, .Q = 10.0}, WindPark{.P = 500.0, .Q = 50.0}}) {
    const CurtailmentResults results = single_snapshot_curtailment(parks_at_two_lines({park}), {}, options);
    CHECK(results.solved);
    CHECK(results.redispatched_p[0] <= park.most());
    CHECK(results.redispatched_p[0] > 0.98 * park.most());
  }
}

TEST_CASE("An outage keeps its solution beside an overload that nobody can relieve") {
  CurtailmentOptions options;
  options.verbose = 0;
  // One line brings 250 MW from the first park and about 269 MW from the second, so each must be
  // curtailed to its own limit.
  const std::vector<WindPark> parks{{.P = 400.0}, {.P = 400.0, .Q = 20.0}};
  MultiCircuit grid = parks_at_two_lines(parks);
  const auto village = add_bus(grid, {.name = "village"});
  add_line(grid, {.name = "to the village", .bus_from = grid.buses[0], .bus_to = village, .x = 0.001, .rate = 8.0});
  add_load(grid, {.bus = village, .P = 12.0});
  const CurtailmentResults results = single_snapshot_curtailment(grid, {}, options);
  for (const LogEntry& entry : results.logger.entries) CHECK(entry.device == "to the village@t=0");
  for (std::size_t i = 0; i < parks.size(); ++i) {
    CHECK(results.redispatched_p[i] <= parks[i].most());
    CHECK(results.redispatched_p[i] > 0.98 * parks[i].most());
  }
}
