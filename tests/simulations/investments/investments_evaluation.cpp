/*
 * Checks investments_evaluation from outside: small grids are built whose right choice is known
 * beforehand, and the returned combinations, objectives, ranking and log are held against values
 * worked out by hand. A combination is a row of zeros and ones with one column per investment
 * group, in the order in which the groups were added, and row i of results.f scores row i of
 * results.x. Many tests use the fixed design of the screening, which makes row numbers
 * predictable, and find rows by their content. Devices are shared pointers, so a test can change a
 * load or a line in place and evaluate the same grid again.
 */
#include "engine/simulations/investments/investments_evaluation.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <set>
#include <stdexcept>

#include "engine/core/zip.hpp"
#include "tests/folder.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;
using Method = InvestmentEvaluationMethod;
using Objectives = InvestmentsEvaluationObjectives;

namespace {

/// A group of one investment that switches a device on, or off.
template <typename Device>
void invest(MultiCircuit& grid, const std::shared_ptr<Device>& device, double capex, bool status = true) {
  // Each device gets a group of its own, so the n-th call of invest owns column n of a
  // combination. With status false, choosing the group takes the device out of service instead of
  // putting it in.
  const auto group = add(grid.investment_groups, device->name);
  add(grid.investments,
      InvestmentArgs{
          .device_idtag = device->idtag, .name = device->name, .CAPEX = capex, .status = status, .group = group});
}

/// 80 MW for B2 through a line rated 50. A second line would carry its share; a heated road only costs money.
MultiCircuit overloaded_line(std::size_t nt = 1) {
  MultiCircuit grid = two_buses(nt);
  const auto b1 = grid.buses[0];
  const auto b2 = grid.buses[1];
  // 80 MW on a rating of 50 is 60 % too much; split over two lines it is about 40 MW each, which
  // fits.
  grid.lines[0]->rate().fill(50.0);
  add_generator(grid, {.bus = b1, .name = "G1"});
  add_load(grid, {.bus = b2, .name = "D2", .P = 80.0, .Q = 10.0});
  const auto line = add_line(
      grid, {.name = "second line", .bus_from = b1, .bus_to = b2, .r = 0.01, .x = 0.1, .rate = 50.0, .active = false});
  const auto road = add_load(grid, {.bus = b2, .name = "heated road", .P = 5.0, .active = false});
  // The order of these two calls matters to the tests: {1, 0} is the line alone, {0, 1} the road
  // alone.
  invest(grid, line, 3.0);
  invest(grid, road, 1.0);
  return grid;
}

// The screening needs no random search, so the rows of x and their order are known beforehand. The
// options are taken by value; the caller's copy keeps its solver.
InvestmentsEvaluationResults screen(const MultiCircuit& grid, InvestmentsEvaluationOptions options = {}) {
  options.solver = Method::Independent;
  return investments_evaluation(grid, options);
}

arma::rowvec objectives_of(const InvestmentsEvaluationResults& results, const arma::rowvec& combination) {
  for (arma::uword i = 0; i < results.x.n_rows; ++i) {
    // The tolerance is zero because combinations hold exact zeros and ones. Where a combination
    // was evaluated more than once, its first row is returned.
    if (arma::approx_equal(results.x.row(i), combination, "absdiff", 0.0)) return results.f.row(i);
  }
  // FAIL ends the test case, so the empty row below is never read by a caller.
  FAIL("no such combination");
  return {};
}

// A combination that fails gets 1e12 in all its objectives, its CAPEX included. Savings can then
// not make up for the failure.
bool is_penalised(const InvestmentsEvaluationResults& results, const arma::rowvec& combination) {
  return arma::all(objectives_of(results, combination) == 1e12);
}

/// "message: device, value" of each entry.
std::vector<std::string> texts(const Logger& logger) {
  std::vector<std::string> texts;
  for (const LogEntry& entry : logger.entries) texts.push_back(entry.msg + ": " + entry.device + ", " + entry.value);
  return texts;
}

}  // namespace

TEST_CASE("the reinforcement that is worth its money is found by all methods") {
  const MultiCircuit grid = overloaded_line();
  using enum InvestmentEvaluationMethod;
  // The searching methods may try different combinations in different orders, so the checks below
  // look rows up by content and rely on no row number.
  for (const auto solver :
       {Independent, CBA_PINT_TOOT, PINT_TOOT_NSGA3, Hyperopt, MVRSM, NSGA3, Random, MixedVariableGA}) {
    CAPTURE(static_cast<int>(solver));
    const auto results = investments_evaluation(grid, {.solver = solver});
    CHECK(results.x_names == std::vector<std::string>{"second line", "heated road"});
    CHECK(results.eval_count == results.x.n_rows);
    // max_eval is an upper limit: a method may stop with fewer rows than that.
    CHECK(results.max_eval >= results.eval_count);
    const arma::rowvec now = objectives_of(results, {0, 0});
    const arma::rowvec best = objectives_of(results, {1, 0});
    CHECK(arma::approx_equal(results.best_combination, arma::vec{1, 0}, "absdiff", 0.0));
    CHECK(arma::approx_equal(results.best_objectives, best.t(), "absdiff", 0.0));
    // The flow is about sqrt(80² + 10²) = 80.6 on a rating of 50, so the overload is a little
    // above 61 %.
    CHECK(now[1] > 60.0);  // more than 60 % too much, at a cost of 100
    CHECK(best[1] == 0.0);
    // With two like lines each carries half the current and loses a quarter as much, so together
    // they lose half. The margin of 10 % leaves room for the changed voltages.
    CHECK(best[0] == Approx(now[0] / 2.0).epsilon(0.1));
    CHECK(best[4] == 3.0);
    // The last objective is the sum of the first four. The CAPEX of 3 at index 4 is not part of
    // it.
    CHECK(best[5] == Approx(best[0] + best[1] + best[2] + best[3]));
  }
  CHECK_THROWS_WITH_AS(investments_evaluation(grid, {.solver = FromPlugin}), "Unsupported investment evaluation method",
                       std::runtime_error);
  CHECK_THROWS_WITH_AS(investments_evaluation(grid, {.objective_type = Objectives::FromPlugin}),
                       "Unsupported investment objective type", std::runtime_error);
}

TEST_CASE("a screening looks at each group alone, left out and in turn") {
  // Row 0 builds nothing and row 1 everything. Rows 2 and 3 build one group alone, rows 4 and 5
  // leave one out, and rows 6 and 7 add the groups one after the other. With two groups, leaving
  // one out repeats building the other alone.
  const arma::mat design{{0, 0}, {1, 1}, {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 0}, {1, 1}};
  const auto results = screen(overloaded_line());
  CHECK(arma::approx_equal(results.x, design, "absdiff", 0.0));
  // With false the design stops before the two rows that add groups step by step.
  CHECK(arma::approx_equal(build_screening_design(2, false), design.head_rows(6), "absdiff", 0.0));
  // Without repeats, and the road last.
  CHECK(arma::approx_equal(results.sorting_indices, arma::uvec{0, 2, 1, 3}, "absdiff", 0));
}

TEST_CASE("a line that brings nothing is beaten by the grid without it") {
  MultiCircuit grid = three_bus_ring();
  const auto b4 = add_bus(grid, {.name = "B4"});
  const auto connect = [&](const char* name, const auto& from, const auto& to, bool active) {
    return add_line(grid, {.name = name, .bus_from = from, .bus_to = to, .r = 0.01, .x = 0.1, .active = active});
  };
  // B4 has no load, so a second line to it relieves nobody and only adds its cost of 1.
  connect("to nobody", grid.buses[2], b4, true);
  invest(grid, connect("again to nobody", grid.buses[2], b4, false), 1.0);
  invest(grid, connect("to the town", grid.buses[0], grid.buses[1], false), 1.0);
  for (const double P : {3.0, 7.0, 11.0, 20.0, 50.0}) {
    grid.loads[0]->P.fill(P);
    // Row 0 is the grid as it is and row 3 the line to the town alone. Rows 1 and 2 contain the
    // useless line and must come after them. Several loads are tried because the tiny differences
    // left by the solver change with the flow.
    CHECK(arma::approx_equal(screen(grid).sorting_indices, arma::uvec{0, 3, 1, 2}, "absdiff", 0));
  }
}

TEST_CASE("nothing is built for a rounding error") {
  InvestmentsEvaluationResults results;
  // The last objective of {1, 0} is lower than that of {0, 0} by 1.1e-10, about 3e-15 of its
  // value. An exact comparison would pay 100 for it.
  results.store_evaluations({{0, 0}, {1, 0}, {0, 1}}, {{19.999999999999982, 0, 35742.46250188729},
                                                       {20.000000000000011, 100, 35742.46250188718},
                                                       {20.000000000000025, 136, 35742.46250188726}});
  results.finalize();
  CHECK(arma::approx_equal(results.best_combination, arma::vec{0, 0}, "absdiff", 0.0));
}

TEST_CASE("who is beaten does not stand among the unbeaten for what a solver's tolerance leaves open") {
  // The two values of row 1 and row 0 are 4e-7 apart. 50.0000498 and 50.0000502 lie on either side
  // of a half in the fourth decimal, so rounding both before comparing them would still set them
  // apart.
  for (const double overload : {66.6666666, 50.0000498}) {
    InvestmentsEvaluationResults results;
    // Row 1 is better than row 0 only by those 4e-7 and worse in the other two objectives, so it
    // counts as beaten. Row 3 loses to row 2 in all three.
    results.store_evaluations({{0, 0}, {1, 0}, {0, 1}, {1, 1}},
                              {{1.5, overload + 4e-7, 0}, {2.3, overload, 1}, {1.4, 0, 10}, {2.2, 100.0, 11}});
    results.finalize();
    CHECK(arma::approx_equal(results.sorting_indices, arma::uvec{0, 2, 1, 3}, "absdiff", 0));
  }
}

TEST_CASE("a project without a name is told by its place") {
  MultiCircuit grid = overloaded_line();
  // Load 1 is the heated road. At 3000 MW it has no solution, with or without the second line, so
  // both combinations that contain it are logged.
  grid.loads[1]->P.fill(3000.0);
  grid.investment_groups[1]->name = "";
  const auto said = texts(screen(grid).logger);
  // The place counts from 0, so the second group is "group 1". Groups that have a name keep it,
  // also within a joined text.
  CHECK(std::ranges::contains(said, "The power flow does not converge: group 1, time step 0"));
  CHECK(std::ranges::contains(said, "The power flow does not converge: second line + group 1, time step 0"));
}

TEST_CASE("all that NSGA-III has tried is in the results, once each after its last population") {
  MultiCircuit grid = three_bus_ring();
  for (int i = 0; i < 7; ++i) {
    const double x = 0.05 + 0.05 * i;
    const auto line = add_line(
        grid, {.name = "new", .bus_from = grid.buses[0], .bus_to = grid.buses[1 + i % 2], .r = 0.1 * x, .x = x});
    line->active.fill(false);
    invest(grid, line, 1.0 + i);
  }
  // No solver is named here, so this also covers the default one. Seven groups allow only 2^7 =
  // 128 combinations, so 200 evaluations must repeat some.
  const auto results = investments_evaluation(
      grid, {.max_eval = 200, .nsga3_options = {.population_size = 10, .n_offsprings = 10}, .seed = 7});
  CHECK(results.moo.completed);
  CHECK(results.moo.X.n_rows == 10);
  // The search works with numbers between 0 and 1, and a group is built from 0.5 on. The last
  // population comes first in the results, in its own order.
  CHECK(
      arma::approx_equal(results.x.head_rows(10), arma::conv_to<arma::mat>::from(results.moo.X >= 0.5), "absdiff", 0));
  CHECK(arma::approx_equal(results.f.head_rows(10), results.moo.F, "absdiff", 0.0));
  // More rows than the last population holds show that earlier generations are kept too.
  CHECK(results.x.n_rows > 30);
  std::set<std::vector<double>> seen;
  for (arma::uword i = 0; i < results.x.n_rows; ++i) {
    const bool is_new = seen.insert(arma::conv_to<std::vector<double>>::from(results.x.row(i))).second;
    // The last population may hold the same combination twice, so its ten rows are exempt. A later
    // row must differ from all rows before it.
    if (i >= 10) CHECK(is_new);
  }
  // The ranking names each distinct combination once, although x may contain repeats.
  CHECK(results.sorting_indices.n_elem == seen.size());
  CHECK(objectives_of(results, arma::zeros(1, 7))[4] == 0.0);  // the grid as it is
}

TEST_CASE("who cuts customers off, or finds no solution, never looks good") {
  MultiCircuit grid = three_bus_ring();
  add_load(grid, {.bus = grid.buses[2], .name = "D3", .P = 30.0});
  const auto b4 = add_bus(grid, {.name = "B4"});
  add_line(grid, {.name = "L34", .bus_from = grid.buses[2], .bus_to = b4, .r = 0.01, .x = 0.1, .rate = 100.0});
  add_load(grid, {.bus = b4, .name = "D4", .P = 8.0});
  // L34 is the only way to B4, and without it the 8 MW of D4 are lost. The negative CAPEX makes
  // that look like a gain of 50, which the penalty has to outweigh.
  invest(grid, grid.lines[3], -50.0, false);  // saves money
  const auto results = screen(grid);
  CHECK(is_penalised(results, {1}));
  CHECK(results.best_combination[0] == 0.0);
  CHECK(texts(results.logger) == std::vector<std::string>{"Customers would be cut off: L34, 8.000 MW at time step 0"});

  // doctest runs the test case from its start for each subcase, so what one of them changes in the
  // grid does not reach the next.
  SUBCASE("a machine too weak for an area does not save it") {
    const auto machine = add_generator(grid, {.bus = b4, .P = 2.0, .Pmax = 5.0});
    CHECK(is_penalised(screen(grid), {1}));
    // The area needs 8 MW: a Pmax of 5 leaves it cut off, one of 20 can feed it alone.
    machine->Pmax.fill(20.0);
    CHECK(!is_penalised(screen(grid), {1}));
  }
  SUBCASE("what is dark already counts against nobody") {
    // D4 has no supply before the investment either, so taking L34 out cuts off nobody new.
    grid.lines[3]->active.fill(false);
    CHECK(!is_penalised(screen(grid), {1}));
  }
  SUBCASE("not even where the grid as it is has no solution") {
    grid.loads[0]->P.fill(3000.0);
    CHECK(is_penalised(screen(grid), {0}));
    // Column 1 now takes the 3000 MW load away. A load that is itself switched off does not count
    // as a customer cut off, so {0, 1} may pass.
    invest(grid, grid.loads[0], 1.0, false);
    const auto relieved = screen(grid);
    CHECK(!is_penalised(relieved, {0, 1}));
    // D4 still counts as cut off, although the grid as it is has no solution to compare with.
    CHECK(is_penalised(relieved, {1, 1}));
  }
  SUBCASE("a new customer beyond what the grid can carry") {
    const auto factory = add_load(grid, {.bus = b4, .name = "factory", .P = 3000.0, .active = false});
    invest(grid, factory, 1.0);
    const auto with_factory = screen(grid);
    CHECK(is_penalised(with_factory, {0, 1}));
    CHECK(!is_penalised(with_factory, {0, 0}));
    const auto said = texts(with_factory.logger);
    CHECK(std::ranges::contains(said, "The power flow does not converge: factory, time step 0"));
    // Row 1 of the screening builds everything and is the first to fail, so its message leads the
    // log. D4 and the factory add up to 8 + 3000 = 3008 MW.
    CHECK(said[0] == "Customers would be cut off: L34 + factory, 3008.000 MW at time step 0");
  }
}

TEST_CASE("a series adds its steps up and fails with any of them") {
  MultiCircuit grid = overloaded_line(3);
  grid.loads[0]->P.set(1, 40.0);
  grid.loads[0]->P.set(2, 20.0);
  const auto first = objectives_of(screen(grid), {1, 0});
  arma::rowvec sum(6);
  // Each pass evaluates a single step, and the series over all three must give the same total.
  for (const std::uint64_t t : {0, 1, 2}) sum += objectives_of(screen(grid, {.time_indices = {t}}), {1, 0});
  // Money is spent once and not per step: the loop added 3 three times, which makes 9.
  sum[4] = 3.0;
  const auto series = [&](const MultiCircuit& grid) {
    return screen(grid, {.objective_type = Objectives::TimeSeriesPowerFlow});
  };
  const auto all = objectives_of(series(grid), {1, 0});
  CHECK(first[0] < all[0]);
  CHECK(arma::approx_equal(all, sum, "reldiff", 1e-12));

  grid.loads[0]->P.set(2, 1500.0);
  // One step without a solution is enough to penalise the whole series.
  CHECK(is_penalised(series(grid), {1, 0}));
  // Without time indices the single power flow looks at step 0, which still has 80 MW and can be
  // solved.
  CHECK(!is_penalised(screen(grid), {1, 0}));
  CHECK_THROWS_AS(screen(grid, {.time_indices = {3}}), std::out_of_range);
}

TEST_CASE("a dispatch shows what a line does to prices and costs") {
  MultiCircuit grid = two_buses(3);
  const auto b1 = grid.buses[0];
  const auto b2 = grid.buses[1];
  grid.lines[0]->rate().fill(60.0);
  add_generator(grid, {.bus = b1, .name = "cheap", .Pmin = 0.0, .Pmax = 200.0, .Cost = 10.0});
  add_generator(grid, {.bus = b2, .name = "dear", .Pmin = 0.0, .Pmax = 20.0, .Cost = 50.0});
  add_load(grid, {.bus = b2, .name = "town", .P = 100.0, .Cost = 1000.0})->P.set(2, 50.0);
  const auto line = add_line(
      grid, {.name = "second", .bus_from = b1, .bus_to = b2, .r = 0.01, .x = 0.1, .rate = 60.0, .active = false});
  // Leaving the town short costs 1000 per MWh. An overload must cost more than that, or the
  // dispatch would overload the line and leave nobody without power.
  for (const auto& each : grid.lines) each->cost.fill(1e4);  // of overloads: the town rather does without
  invest(grid, line, 7.0);
  // Column 1 takes the first line out, which saves 7.
  invest(grid, grid.lines[0], -7.0, false);

  InvestmentsEvaluationOptions options{.objective_type = Objectives::OptimalPowerFlow};
  const auto one = screen(grid, options);
  CHECK(one.f_names[0] == "Average nodal price");
  // 20 MW are missing: one more MWh costs 10 at B1 and 1000 at B2. Fuel is none.
  CHECK(arma::approx_equal(objectives_of(one, {0, 0}), arma::rowvec{505, 0, 60 * 10 + 20 * 50 + 20 * 1000, 20, 0, 0},
                           "absdiff", 1e-6));
  // Two lines of 60 carry the full 100 MW, so both buses see the price of 10. In a dispatch the
  // CAPEX stands at index 1.
  CHECK(arma::approx_equal(objectives_of(one, {1, 0}), arma::rowvec{10, 7, 100 * 10, 0, 0, 0}, "absdiff", 1e-6));
  // Without any line B2 has only the 20 MW of its own machine for 100 MW of load, which counts as
  // cut off and not as a mere shortage.
  CHECK(is_penalised(one, {0, 1}));
  // Here the second line takes the place of the first. The town still lacks 20 MW, but a shortage
  // alone brings no penalty.
  CHECK(!is_penalised(one, {1, 1}));
  CHECK(arma::approx_equal(one.best_combination, arma::vec{1, 0}, "absdiff", 0.0));
  CHECK(texts(one.logger) == std::vector<std::string>{"Customers would be cut off: L12, 100.000 MW at time step 0"});

  options.objective_type = Objectives::TimeSeriesOptimalPowerFlow;
  options.time_indices = {1, 2};
  const auto two = screen(grid, options);
  // The steps add up to 100 + 50 = 150 MW for the cost, while the price is an average and the
  // CAPEX counts once.
  CHECK(arma::approx_equal(objectives_of(two, {1, 0}), arma::rowvec{10, 7, 150 * 10, 0, 0, 0}, "absdiff", 1e-6));
  // Prices are weighted by the energy delivered, not by the demand: 80 of 100 MW at 505, then 50
  // MW at 10.
  CHECK(objectives_of(two, {0, 0})[0] == Approx((80 * 505 + 50 * 10) / 130.0));

  // Those who do without 20 and 30 MW lose less by it than the 505 that a bus pays on average.
  add_load(grid, {.bus = b2, .name = "boiler", .P = 30.0, .Cost = 30.0});
  options.time_indices = {1};
  // The town lacks 20 MW at 1000 and the boiler 30 MW at 30, on average 20900 / 50 = 418. That is
  // below 505, so it is what the price objective shows.
  CHECK(objectives_of(screen(grid, options), {0, 0})[0] == Approx((20 * 1000 + 30 * 30) / 50.0));
}

TEST_CASE("results do not depend on the number of threads") {
  MultiCircuit grid = overloaded_line(6);
  grid.loads[0]->P.set(4, 1500.0);  // too much for one line, and for two
  grid.loads[0]->P.set(5, 1500.0);
  // A single power flow uses the first index, step 1, and succeeds. The series also meets steps 4
  // and 5, which both fail, so the logged step must not depend on which thread gets there first.
  for (const auto type : {Objectives::PowerFlow, Objectives::TimeSeriesPowerFlow}) {
    const auto run = [&](int threads) {
      return investments_evaluation(
          grid, {.objective_type = type, .time_indices = {1, 2, 3, 4, 5, 0}, .n_threads = threads, .seed = 5});
    };
    const auto one = run(1);
    const auto many = run(7);
    CHECK(arma::approx_equal(one.x, many.x, "absdiff", 0.0));
    CHECK(arma::approx_equal(one.f, many.f, "absdiff", 0.0));
    CHECK(texts(one.logger) == texts(many.logger));
    // Without this the comparison of the logs could pass because both are empty.
    CHECK((one.logger.entries.size() > 0) == (type == Objectives::TimeSeriesPowerFlow));
  }
}

TEST_CASE("what cannot be studied is said") {
  MultiCircuit grid = overloaded_line();
  const auto errors = [&](const InvestmentsEvaluationOptions& options) {
    return texts(investments_evaluation(grid, options).logger);
  };
  // Wrong solver settings do not throw here: they become a log entry that names the solver as
  // device and has no value.
  CHECK(errors({.nsga3_options = {.crossover_eta = -1.0}}) ==
        std::vector<std::string>{"The crossover distribution index must be positive.: NSGA-III, "});
  grid.investments[0]->device_idtag = "nowhere";
  // The default search evaluates many combinations, yet the unknown device is reported once.
  CHECK(errors({}) ==
        std::vector<std::string>{
            "An investment changes nothing: the grid has no such device to switch: second line, nowhere"});
  grid.investments[1]->CAPEX = std::nan("");
  // A cost that is not a number cannot be ranked, so the combination is penalised like a failed
  // one.
  CHECK(is_penalised(screen(grid), {0, 1}));

  grid.buses[1]->idtag = grid.buses[0]->idtag;
  // Buses are told apart by idtag, so a duplicate stops the study with an exception instead of a
  // log entry.
  CHECK_THROWS_WITH_AS(screen(grid), "The buses B1 and B2 have the same idtag", std::invalid_argument);

  // A grid without investments is no error: the names of the objectives are there, but no rows and
  // no best combination.
  const auto nothing = investments_evaluation(two_buses(), {});
  CHECK(nothing.f_names.size() == 6);
  CHECK(nothing.f.n_rows == 0);
  CHECK(nothing.best_combination.is_empty());
}

TEST_CASE("the log tells when the recommended combination may be a poor one") {
  const auto town_with_lines = [](int count, double x, double rate) {
    MultiCircuit grid = two_buses();
    // The existing line carries the 200 MW alone, so new lines are not needed against an overload
    // and can only save losses.
    grid.lines[0]->rate().fill(250.0);
    add_generator(grid, {.bus = grid.buses[0]});
    add_load(grid, {.bus = grid.buses[1], .P = 200.0});
    for (int i = 0; i < count; ++i) {
      invest(grid,
             add_line(grid, {.bus_from = grid.buses[0],
                             .bus_to = grid.buses[1],
                             .r = x / 10.0,
                             .x = x,
                             .rate = rate,
                             .active = false}),
             1.0);
    }
    return grid;
  };
  const MultiCircuit useful = town_with_lines(11, 0.1, 250.0);
  const auto searched = investments_evaluation(useful, {.max_eval = 120}).logger.entries;
  REQUIRE(searched.size() == 1);
  CHECK(searched[0].msg.starts_with("max_eval is small"));
  // For 11 groups the log asks for 121 evaluations: 120 bring one warning and 121 none. The
  // screening has a fixed design and gives no such warning.
  CHECK(searched[0].expected_value == "121");
  CHECK(investments_evaluation(useful, {.max_eval = 121}).logger.entries.empty());
  CHECK(screen(useful).logger.entries.empty());

  // Each line saves some losses, and carries five times its rating.
  const auto harmed = screen(town_with_lines(5, 1.0, 3.0));
  // The recommended combination has a high total here, and the log has to say that another one
  // costs less.
  CHECK(harmed.best_objectives[5] > 100.0);
  REQUIRE(harmed.logger.entries.size() == 1);
  CHECK(harmed.logger.entries[0].msg.contains("costs less than the best one"));
}

TEST_CASE("results are written as CSV files") {
  const MultiCircuit grid = overloaded_line();
  const Folder folder;
  const std::string file = folder.file("new/results.zip");
  Logger logger;
  logger.add_info("begun, at last");
  const auto results = investments_evaluation(grid, {.solver = Method::Independent}, logger);
  results.export_csv_zip(file, grid);
  const ZipArchive archive = open_zip(file);
  CHECK(list_zip_entries(archive) ==
        std::vector<std::string>{"results/x.csv", "results/f.csv", "results/sorting_indices.csv",
                                 "results/best_combination.csv", "results/best_objectives.csv",
                                 "metadata/investment_groups.csv", "metadata/investments.csv", "reports/logs.csv"});
  const auto line = [&](const char* name, int number) {
    std::istringstream text(*read_zip_entry(archive, name));
    std::string line;
    for (int i = 0; i <= number; ++i) std::getline(text, line);
    return line;
  };
  const std::string group = grid.investment_groups[0]->idtag;
  CHECK(line("results/x.csv", 0) == "evaluation," + group + "," + grid.investment_groups[1]->idtag);
  // Evaluation 2 of the screening is the second line alone.
  CHECK(line("results/x.csv", 3) == "2,1,0");
  CHECK(line("results/best_combination.csv", 1) == "0,1,0");
  // Second in the ranking is row 2, after the grid as it is in row 0.
  CHECK(line("results/sorting_indices.csv", 2) == "1,2");
  CHECK(line("metadata/investments.csv", 1) == grid.investments[0]->idtag + ",second line,Investment," +
                                                   grid.lines[1]->idtag + "," + group + ",second line,3,0,1");
  // What the caller logged before the study is exported too, and a text with a comma is put in
  // quotes.
  CHECK(line("reports/logs.csv", 1).ends_with(",Information,\"begun, at last\",,,,,"));
  // The column headers come from the grid passed in, so it must have as many groups as the grid
  // that was studied.
  CHECK_THROWS_WITH_AS(results.export_csv_zip(file, two_buses()),
                       "Result column count does not match the metadata headers", std::runtime_error);

  investments_evaluation(two_buses(), {}).export_csv_zip(folder.file("nothing.zip"), two_buses());
  // Without groups and evaluations, the header is still written.
  CHECK(read_zip_entry(open_zip(folder.file("nothing.zip")), "results/x.csv") == "evaluation\n");
}
