/*
 * Tests how banks of shunts are switched in steps during a power flow. Small grids are built in
 * code, compiled and mostly solved, and the outcome is compared with values worked out by hand or
 * with further runs. One case skips the solver and hands SteppedShunts a state of its own making.
 * Where several solvers run on one grid, the first supplies the reference for the others.
 * best_idle_step relies on buses whose names are their positions in the grid.
 */
#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"

#include <doctest/doctest.h>

#include <random>

#include "engine/compiler/compile.hpp"
#include "engine/devices/groups.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// A slack bus at 1 per unit and a town behind a reactance of 0.1 per unit on 100 MVA.
MultiCircuit town(double load_Q) {
  MultiCircuit grid = empty_grid();
  add_bus(grid, {.name = "source", .is_slack = true});
  add_bus(grid, {.name = "town"});
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.0, .x = 0.1});
  add_load(grid, {.bus = grid.buses[1], .Q = load_Q});
  return grid;
}

void add_bank(MultiCircuit& grid, ControllableShuntArgs bank) {
  bank.control_mode = ShuntControlMode::Discrete;
  add(grid, grid.controllable_shunts, bank);
}

NumericPowerFlowResults run(const MultiCircuit& grid, const PowerFlowOptions& options = {}) {
  Logger logger;
  return multi_island_pf_nc(compile(grid, logger), options);
}

/// The gain of the best single step that a bank outside its limits could take, tried by hand.
double best_idle_step(const MultiCircuit& grid, const NumericPowerFlowResults& results) {
  MultiCircuit locked = grid.deep_copy();
  const auto B = [&](std::size_t k) {
    // std::norm is the squared magnitude, which turns the delivered power back into a susceptance.
    // The name of the bus serves as its index, and std::stoul throws on one that is no number.
    return -results.shunt_q[k] / std::norm(results.V[std::stoul(grid.controllable_shunts[k]->bus->name)]);
  };
  // The banks are fixed where the solver left them, so a later run shows what one changed bank
  // does by itself.
  for (std::size_t k = 0; k < grid.controllable_shunts.size(); ++k) {
    locked.controllable_shunts[k]->control_mode = ShuntControlMode::Locked;
    locked.controllable_shunts[k]->B.fill(B(k));
  }
  double best = 0.0;
  for (std::size_t k = 0; k < grid.controllable_shunts.size(); ++k) {
    const ControllableShunt& bank = *grid.controllable_shunts[k];
    const std::size_t bus = std::stoul(bank.bus->name);
    const double middle = (bank.Vmin + bank.Vmax) / 2.0;
    const double Vm = std::abs(results.V[bus]);
    // The first entry of b_steps serves as the size of a step, which needs evenly spaced steps.
    // Below the middle of its limits a bank goes up, otherwise down.
    const double next = B(k) + (Vm < middle ? 1.0 : -1.0) * bank.b_steps.front();
    const bool is_outside = Vm < bank.Vmin - 1e-4 || Vm > bank.Vmax + 1e-4;
    if (!is_outside || next > bank.b_steps.back() + 1e-6 || next < bank.b_steps.front() - 1e-6) continue;
    locked.controllable_shunts[k]->B.fill(next);
    const double there = std::abs(run(locked).V[bus]);
    locked.controllable_shunts[k]->B.fill(B(k));
    // With a middle of 1.00, a step from 0.97 to 0.985 gains 0.015, while one from 0.985 to 1.03
    // is a loss and leaves best as it is.
    best = std::max(best, std::abs(Vm - middle) - std::abs(there - middle));
  }
  return best;
}

}  // namespace

TEST_CASE("a bank delivers the steps that are switched in, unless its admittance is given") {
  constexpr double not_given = ControllableShuntArgs::not_given;
  // Step 3 gives 3 * (0.1 + j1.2), and 9 is cut to the four steps that exist. As soon as G or B is
  // given, the steps no longer count and the other part keeps its not_given.
  const struct {
    int step;
    double G;
    double B;
    std::complex<double> Y;
  } cases[] = {{1, not_given, not_given, {0.1, 1.2}}, {3, not_given, not_given, {0.3, 3.6}},
               {9, not_given, not_given, {0.4, 4.8}}, {0, not_given, not_given, 0.0},
               {3, not_given, 0.0, {not_given, 0.0}}, {3, 0.0, not_given, {0.0, not_given}},
               {3, not_given, 7.0, {not_given, 7.0}}};
  for (const auto& c : cases) {
    MultiCircuit grid = town(0.0);
    add_bank(grid, {.bus = grid.buses[1],
                    .number_of_steps = 4,
                    .step = c.step,
                    .g_per_step = 0.1,
                    .b_per_step = 1.2,
                    .G = c.G,
                    .B = c.B});
    Logger logger;
    CHECK(std::abs(compile(grid, logger).shunt_data.Y[0] - c.Y) < 1e-12);
  }
}

TEST_CASE("a bank is switched at a coarse tolerance too") {
  MultiCircuit grid = town(60.0);
  // Without a bank, 60 MVAr pull the town down to about 0.936. Two steps reach 0.967 and the third
  // 0.983, so at least three are needed.
  add_bank(grid, {.bus = grid.buses[1], .number_of_steps = 5, .b_per_step = 15.0, .vmin = 0.97});
  PowerFlowOptions options;
  options.tolerance = 1e-3;
  const auto results = run(grid, options);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) > 0.97);
}

TEST_CASE("a bank says whether it has left a step idle that its voltage asks for") {
  const struct {
    double step;  // MVAr, each about 0.001 per unit
    bool agrees;
  } cases[] = {{10.0, false}, {200.0, true}};
  // A step of 10 would bring the voltage nearer to its limits, so leaving it idle is an error. One
  // of 200 would throw it from 0.936 to about 1.19, further from the middle, so staying put earns
  // a warning.
  for (const auto& c : cases) {
    MultiCircuit grid = town(60.0);
    add_bank(grid,
             {.bus = grid.buses[1], .number_of_steps = 2, .step = 0, .b_per_step = c.step, .vmin = 0.97, .vmax = 1.03});
    Logger logger;
    const NumericalCircuit nc = compile(grid, logger);
    const IslandProblem problem{nc,
                                std::make_shared<const AdmittanceMatrices>(nc.get_admittance_matrices()),
                                nc.get_simulation_indices(),
                                nc.get_power_injections_pu(),
                                nc.get_current_injections_pu(),
                                nc.get_admittance_injections_pu()};
    // The larger root of Vm * (1 - Vm) / 0.1 = 0.6, which is the voltage of the town with no step
    // switched in.
    const double Vm = (1.0 + std::sqrt(1.0 - 4.0 * 0.1 * 0.6)) / 2.0;
    CHECK(SteppedShunts(problem).agrees(problem, solved_state(problem, {1.0, Vm}, 0.0), logger) == c.agrees);
    REQUIRE(logger.entries.size() == 1);
    CHECK(logger.entries[0].severity == (c.agrees ? LogSeverity::Warning : LogSeverity::Error));
  }
}

TEST_CASE("a step is taken that lets a machine at its limit hold its voltage again") {
  // With both steps the machine cannot hold 1.02. Were it to stay at its limit, one step less would be too much.
  MultiCircuit grid = town(62.8);
  // At 1.02 the line takes 20.4 MVAr. Both steps give 166.5, so the machine would have to absorb
  // 83.3, beyond its 60; with one step it needs almost nothing. Left at -60, it would end at 1.051
  // with two steps and 0.946 with one, outside the limits either way.
  add_generator(grid, {.bus = grid.buses[1], .vset = 1.02, .Qmin = -60.0, .Qmax = 60.0});
  add_bank(grid,
           {.bus = grid.buses[1], .number_of_steps = 2, .step = 2, .b_per_step = 80.0, .vmin = 0.99, .vmax = 1.05});
  PowerFlowOptions options;
  options.control_q = true;
  const auto results = run(grid, options);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
}

TEST_CASE("an event leaves a bank no more than its share, whatever the bank controls") {
  for (const auto& [mode, percent, most] :
       {std::tuple(ShuntControlMode::Discrete, 0.0, 0.0), std::tuple(ShuntControlMode::Continuous, 50.0, 7.5)}) {
    MultiCircuit grid = town(60.0);
    add(grid, grid.controllable_shunts,
        ControllableShuntArgs{.bus = grid.buses[1], .b_per_step = 15.0, .vmin = 0.97, .control_mode = mode});
    Logger logger;
    NumericalCircuit nc = compile(grid, logger);
    // The event names its device by idtag, so the tags are filled in before it is applied.
    fill_idtags(grid, nc);
    nc.apply_contingencies(
        {std::make_shared<Contingency>(ContingencyArgs{.device_idtag = grid.controllable_shunts[0]->idtag,
                                                       .prop = ContingencyOperationTypes::PowerPercentage,
                                                       .value = percent})});
    PowerFlowOptions options;
    options.control_q = true;
    const auto results = multi_island_pf_nc(nc, options);
    REQUIRE(results.converged);
    // The voltage stays below 0.97 even with the full 15 MVAr, so the continuous bank goes to the
    // half that is left, 7.5 times the squared voltage. Delivered power is negative in shunt_q.
    CHECK(results.shunt_q[0] == doctest::Approx(-most * std::norm(results.V[1])));
  }
}

TEST_CASE("banks near each other leave no step idle that would help, whatever the solver") {
  std::mt19937 random(1);
  const auto between = [&](double low, double high) { return std::uniform_real_distribution(low, high)(random); };
  for (int round = 0; round < 30; ++round) {
    CAPTURE(round);
    MultiCircuit grid = empty_grid();
    for (int i = 0; i < 8; ++i) {
      add_bus(grid, {.name = std::to_string(i), .is_slack = i == 0});
      if (i == 0) continue;
      add_line(grid, {.bus_from = grid.buses[i - 1], .bus_to = grid.buses[i], .r = 0.01, .x = between(0.02, 0.06)});
      add_load(grid, {.bus = grid.buses[i], .P = between(0.0, 20.0), .Q = between(0.0, 30.0)});
      add_bank(grid, {.bus = grid.buses[i],
                      .number_of_steps = 4,
                      .b_per_step = between(5.0, 20.0),
                      .vmin = 0.99,
                      .vmax = between(0.995, 1.03)});
    }
    arma::vec first;
    // NR runs first and sets the reference. Steps are tried by hand for it alone, since the others
    // have to match its banks.
    for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::GAUSS, SolverType::HELM}) {
      CAPTURE(solver_type_to_text(solver));
      PowerFlowOptions options;
      options.solver_type = solver;
      options.max_iter = solver == SolverType::GAUSS ? 5000 : 50;
      const auto results = run(grid, options);
      REQUIRE(results.converged);
      if (first.is_empty()) {
        first = results.shunt_q;
        CHECK(best_idle_step(grid, results) < 1e-4);
      }
      CHECK(arma::approx_equal(results.shunt_q, first, "absdiff", 1e-2));
    }
  }
}

TEST_CASE("hundreds of banks whose steps are wider than their limits come to rest") {
  MultiCircuit grid = empty_grid();
  add_bus(grid, {.name = "0", .is_slack = true});
  add_bus(grid, {.name = "1"});
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.0, .x = 0.0005});
  // A step of 10 MVAr through 0.1 per unit moves a voltage by about 0.01, five times the width of
  // the limits, so many banks cannot land inside. The line they share makes each bank move the
  // voltage of the others.
  for (int i = 2; i < 402; ++i) {
    add_bus(grid, {.name = std::to_string(i)});
    add_line(grid, {.bus_from = grid.buses[1], .bus_to = grid.buses[i], .r = 0.0, .x = 0.1});
    add_load(grid, {.bus = grid.buses[i], .Q = 10.0 + i % 37});
    add_bank(grid, {.bus = grid.buses[i], .number_of_steps = 5, .b_per_step = 10.0, .vmin = 0.999, .vmax = 1.001});
  }
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(results.iterations < 50);
  CHECK(arma::max(arma::abs(arma::abs(results.V) - 1.0)) < 0.02);
}
