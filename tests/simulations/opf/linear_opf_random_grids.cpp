// What every dispatch has to be, whatever the grid: the DC power flow carries it, it keeps to all limits, stores hold
// what went into them, prices are the cost of one more megawatt, and no other dispatch is cheaper.

#include <doctest/doctest.h>

#include <cmath>
#include <format>
#include <optional>
#include <random>

#include "engine/compiler/compile.hpp"
#include "engine/core/units.hpp"
#include "engine/lp/model.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// A meshed grid over some quarter-hours. All its units can be dispatched, and batteries cost nothing.
MultiCircuit random_grid(unsigned seed) {
  // The seed alone drives the draws, so a second call with the same seed rebuilds the same grid.
  // cost_with depends on that, and so a new draw in the middle shifts what follows it.
  std::mt19937 random(seed);
  const auto between = [&](double low, double high) {
    const double part = static_cast<double>(random()) / static_cast<double>(std::mt19937::max());
    // Rounded to hundredths with both ends reachable: between(0.02, 0.2) yields 0.02, 0.03 and so
    // on up to 0.2. Bounds finer than 0.01 could round to a value outside the range.
    return std::round(100.0 * (low + part * (high - low))) / 100.0;
  };
  const auto chance = [&](double probability) { return between(0.0, 1.0) < probability; };
  const auto pick = [&](std::size_t n) { return random() % n; };

  MultiCircuit grid = empty_grid(1 + pick(4));
  // worst_breach and least_cost take 0.25 hours per step for a grid of several steps, which rests
  // on this division. Change them together.
  grid.time_array /= 4.0;
  const std::size_t n = 3 + pick(4);
  const auto vary = [&](Profile<double>& profile, double low, double high) {
    for (std::size_t t = 0; t < grid.nt; ++t) profile.set(t, between(low, high));
  };
  const auto connect = [&](std::size_t from, std::size_t to) {
    // Two picks can name the same bus, in which case no branch is added. The grid may thus have
    // fewer branches than calls to connect.
    if (from == to) return;
    const auto branch = add_transformer(grid, {.bus_from = grid.buses[from],
                                               .bus_to = grid.buses[to],
                                               .HV = 10.0,
                                               .LV = 10.0,
                                               .rate = chance(0.7) ? between(10.0, 60.0) : unlimited_rate,
                                               .x = between(0.02, 0.2),
                                               .tap_module = between(0.95, 1.05),
                                               .tap_phase = chance(0.3) ? between(-0.1, 0.1) : 0.0,
                                               .cost = between(50.0, 300.0)});
    // A branch to the next bus in order stays in service, so the chain of the first n buses holds
    // together whatever the other draws switch off. least_cost needs this, as it balances power
    // over the whole grid at once.
    branch->active.set(0, from + 1 == to || chance(0.8));
  };
  for (std::size_t i = 0; i < n; ++i) {
    add_bus(grid, {.name = std::to_string(i), .is_slack = i == 0});
    if (i > 0) connect(i - 1, i);
  }
  for (std::size_t i = 0; i < n; ++i) connect(pick(n), pick(n));
  const auto behind = add_bus(grid, {.name = "behind a switch"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[pick(n)], .bus_to = behind});

  // The bus behind the switch comes last, at index n, hence n + 1: devices can land there too.
  const auto any_bus = [&] { return grid.buses[pick(n + 1)]; };
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 60.0, .Cost = between(10.0, 90.0)});
  for (std::size_t i = 0; i < 3; ++i) {
    // The ramp limit is per hour, so over a quarter-hour this unit may rise by 0.25 * 50 = 12.5
    // MW.
    const auto unit = add_generator(grid, {.bus = any_bus(), .Pmax = between(10.0, 90.0), .ramp_up = 50.0});
    vary(unit->cost, 5.0, 90.0);
    // Shedding costs at least 300 against at most 90 for generation, so load is dropped where a
    // limit forces it and not to save on fuel.
    vary(add_load(grid, {.bus = any_bus(), .G = 1.0, .Ir = 2.0, .Cost = between(300.0, 900.0)})->P, 0.0, 60.0);
  }
  vary(add(grid, grid.static_generators, StaticGeneratorArgs{.bus = any_bus()})->P, 0.0, 40.0);
  add_shunt(grid, {.bus = grid.buses[1], .G = 2.0});
  add(grid, grid.batteries, BatteryArgs{.bus = any_bus(), .Enom = 30.0, .Pmin = -20.0, .Pmax = 40.0, .Cost = 0.0});
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = any_bus(), .rate = 15.0, .angle_droop = 2.0});
  return grid;
}

// Ramp limits are on because worst_breach and least_cost both apply them; without them the two
// costs would not be comparable.
const OptimalPowerFlowOptions options{.ramp_constraints = true};

double cost_of(const OptimalPowerFlowResults& results) {
  return arma::accu(results.system_total_energy_cost) + arma::accu(results.overloads_cost);
}

/// The largest difference, in MW, from what the DC power flow makes of the dispatch.
double flow_error(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
  double largest = 0.0;
  for (std::size_t t = 0; t < grid.nt; ++t) {
    Logger log;
    NumericalCircuit nc = compile(grid, log, t);
    nc.generator_data.p = results.generator_power.col(t);
    nc.battery_data.p = results.battery_power.col(t);
    nc.load_data.S = arma::cx_vec(results.load_power.col(t), arma::vec(nc.load_data.nelm, arma::fill::zeros));
    // load_power is taken as the whole of what a load draws, so the current and admittance parts
    // are cleared lest they count twice.
    nc.load_data.I.zeros();
    nc.load_data.Y.zeros();
    nc.hvdc_data.Pset = results.hvdc_Pf.col(t);
    // Whatever mode the line has in the grid, the power flow here gets the dispatched power as a
    // set point. The list has one entry because random_grid adds one HVDC line.
    nc.hvdc_data.control_mode = {HvdcControlType::type_1_Pset};
    PowerFlowOptions dc;
    dc.solver_type = SolverType::DC;
    const arma::vec flows = arma::real(multi_island_pf_nc(nc, dc).Sf);
    largest = std::max(largest, arma::abs(flows - arma::real(results.Sf.col(t))).max());
  }
  return largest;
}

/// What an HVDC line has to carry at a step. Nothing where the dispatch chooses.
std::optional<double> given_power(const MultiCircuit& grid, const OptimalPowerFlowResults& results, std::size_t t) {
  const HvdcLine& line = *grid.hvdc_lines[0];
  const auto angle_at = [&](const std::shared_ptr<Bus>& bus) {
    return std::arg(results.voltage(std::ranges::find(grid.buses, bus) - grid.buses.begin(), t)) / degree;
  };
  switch (line.control_mode) {
    case HvdcControlType::type_0_free:
      // With a droop of 2 MW per degree, 3 degrees give 6 MW, while 10 degrees would give 20 and
      // are held at the rating of 15.
      return std::clamp(line.angle_droop.get(t) * (angle_at(line.bus_from) - angle_at(line.bus_to)), -15.0, 15.0);
    case HvdcControlType::type_1_Pset:
      break;
  }
  return std::nullopt;
}

/// How far, in MW or MWh, a result lies beyond what its devices can do.
double worst_breach(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
  const double hours = grid.nt > 1 ? 0.25 : 1.0;
  double worst = 0.0;
  const auto within = [&](double value, double low, double high) {
    // Starting from zero, this keeps the largest excess on either side, so a value inside its
    // range leaves the result as it was.
    worst = std::max({worst, low - value, value - high});
  };
  for (std::size_t t = 0; t < grid.nt; ++t) {
    for (std::size_t i = 0; i < grid.generators.size(); ++i) {
      const Generator& unit = *grid.generators[i];
      const double p = results.generator_power(i, t);
      within(p, 0.0, unit.Pmax.get(t));
      // Rises are limited and falls are not, hence the huge lower bound. The first step has no
      // earlier one to compare with, and a ramp_up of 1e9 or more counts as no limit.
      if (t > 0 && unit.ramp_up < 1e9) within(p - results.generator_power(i, t - 1), -1e9, hours * unit.ramp_up);
    }
    const Battery& battery = *grid.batteries[0];
    const double p = results.battery_power(0, t);
    const double e = results.battery_energy(0, t);
    const double before = t > 0 ? results.battery_energy(0, t - 1) : battery.soc_0 * battery.Enom;
    // Losses fall on the store in both directions. With efficiencies of 0.9, charging at 10 MW for
    // a quarter-hour stores 2.25 MWh, and delivering 9 MW takes 2.5 MWh out.
    const double stored = p < 0.0 ? -p * battery.charge_efficiency : -p / battery.discharge_efficiency;
    within(p, -20.0, 40.0);
    within(e, battery.min_soc * battery.Enom, battery.max_soc * battery.Enom);
    // Equal bounds turn the range check into an equality: energy that appears or vanishes counts
    // as a breach.
    within(e, before + hours * stored, before + hours * stored);
    for (std::size_t i = 0; i < grid.transformers.size(); ++i) {
      const double rate = grid.transformers[i]->rate().get(t);
      // An overload has the opposite sign to its flow. A flow of 55 on a rating of 50 needs an
      // overload of -5 to come back within the limit.
      const double within_rating = results.Sf(i, t).real() + results.overloads(i, t);
      if (rate < unlimited_rate) within(within_rating, -rate, rate);
    }
    const std::optional<double> given = given_power(grid, results, t);
    // A given power pins the line to one value; otherwise the whole rating is open in both
    // directions.
    within(results.hvdc_Pf(0, t), given.value_or(-15.0), given.value_or(15.0));
  }
  return worst;
}

/// The least cost by another model: no angles, but the share that each bus has in each flow.
double least_cost(const MultiCircuit& grid) {
  LpModel model;
  LpExp cost;
  std::vector<LpExp> last(grid.generators.size());
  // This expression grows from step to step, so the limits at a late step bind the battery's
  // choices in the earlier ones too.
  LpExp energy = grid.batteries[0]->soc_0 * grid.batteries[0]->Enom;
  const double hours = grid.nt > 1 ? 0.25 : 1.0;
  for (std::size_t t = 0; t < grid.nt; ++t) {
    Logger log;
    const NumericalCircuit nc = compile(grid, log, t);
    const LinearAnalysis network(nc);
    std::vector<LpExp> P(nc.bus_data.nbus);
    // Adds a variable to the injection of a bus and charges for it. The price is per MW in a step
    // and is not scaled by the hours.
    const auto add_choice = [&](std::size_t bus, double low, double high, double price) {
      const LpVarPtr p = model.add_var("", low, high);
      P[bus] += p;
      cost += price * p;
      return LpExp(p);
    };
    const GeneratorData& units = nc.generator_data;
    for (std::size_t i = 0; i < units.nelm; ++i) {
      const LpExp p = add_choice(units.bus_idx[i], 0.0, units.pmax[i], units.cost_1[i]);
      if (t > 0 && units.ramp_up[i] < 1e9) model.add_cst(p - last[i] <= hours * units.ramp_up[i]);
      last[i] = p;
    }
    const LoadData& loads = nc.load_data;
    for (std::size_t i = 0; i < loads.nelm; ++i) {
      const double D = loads.S[i].real() + loads.I[i].real() + loads.Y[i].real();
      // Demand is drawn in full and the unserved part handed back. With D = 30 and 5 unserved, 25
      // is drawn. With D = -20, an injection, -4 unserved leaves 16 injected, and the flipped sign
      // below keeps the cost positive.
      P[loads.bus_idx[i]] -= D;
      const LpExp unserved = add_choice(loads.bus_idx[i], std::min(D, 0.0), std::max(D, 0.0), 0.0);
      cost += (D > 0.0 ? loads.cost[i] : -loads.cost[i]) * unserved;
    }
    P[nc.shunt_data.bus_idx[0]] -= nc.shunt_data.Y[0].real();
    const BatteryData& batteries = nc.battery_data;
    const LpExp out = add_choice(batteries.bus_idx[0], 0.0, batteries.pmax[0], 0.0);
    const LpExp in = add_choice(batteries.bus_idx[0], batteries.pmin[0], 0.0, 0.0);
    // One binary per step bars charging and discharging at once: at 1 the charge is forced to
    // zero, at 0 the discharge. Otherwise the round-trip losses would be a free way to burn
    // surplus power.
    const LpVarPtr discharges = model.add_bin("");
    model.add_cst(out <= batteries.pmax[0] * discharges);
    model.add_cst(in >= batteries.pmin[0] * (1.0 - LpExp(discharges)));
    // Charging power is negative, so subtracting it raises the energy, by the same efficiency rule
    // as in worst_breach.
    energy -= hours * (out / batteries.discharge_efficiency[0] + batteries.charge_efficiency[0] * in);
    model.add_cst(energy >= batteries.e_min[0]);
    model.add_cst(energy <= batteries.e_max[0]);
    const LpExp link = add_choice(nc.hvdc_data.T[0], -nc.hvdc_data.rates[0], nc.hvdc_data.rates[0], 0.0);
    // What arrives at one end leaves the other, without loss. If both ends are the same bus, the
    // terms cancel.
    P[nc.hvdc_data.F[0]] -= link;

    LpExp balance;
    for (const LpExp& p : P) balance += p;
    model.add_cst(balance == 0.0);
    const arma::vec forced = network.get_flows(arma::cx_vec(P.size(), arma::fill::zeros), {}, {});  // by phase shifts
    const PassiveBranchData& branches = nc.passive_branch_data;
    for (std::size_t k = 0; k < branches.nelm; ++k) {
      if (!branches.active[k] || branches.rates[k] >= unlimited_rate) continue;
      LpExp flow = forced[k];
      for (std::size_t bus = 0; bus < P.size(); ++bus) flow += network.PTDF()(k, bus) * P[bus];
      // Ratings are soft: one non-negative variable covers an excess in either direction, at the
      // branch's overload cost.
      const LpVarPtr overload = model.add_var("", 0.0);
      cost += branches.overload_cost[k] * overload;
      model.add_cst(flow - overload <= branches.rates[k]);
      model.add_cst(flow + overload >= -branches.rates[k]);
    }
  }
  model.minimize(cost);
  const LpResult result = model.solve();
  REQUIRE(result.optimal);
  return result.objective;
}

/// The least cost with so many MW more drawn at a bus.
double cost_with(unsigned seed, std::size_t bus, std::size_t t, double P) {
  MultiCircuit grid = random_grid(seed);
  // The extra load comes after the random draws, so the rest of the grid is unchanged. Its high
  // cost makes it the last to be shed, and a negative P stands for less demand.
  add_load(grid, {.bus = grid.buses[bus], .Cost = 1e5})->P.set(t, P);
  return cost_of(optimal_power_flow(grid, options));
}

}  // namespace

TEST_CASE("A dispatch is what the grid carries, and no other is cheaper") {
  for (unsigned seed = 0; seed < 200; ++seed) {
    CAPTURE(seed);
    const MultiCircuit grid = random_grid(seed);
    OptimalPowerFlowResults results = optimal_power_flow(grid, options);
    REQUIRE(results.converged.min() == 1);
    CHECK(flow_error(grid, results) < 1e-6);
    CHECK(worst_breach(grid, results) < 1e-5);
    constexpr double gap = 1.5e-4;  // at which a model with integers ends
    const double least = least_cost(grid);
    // The tolerance is relative, so for a cost of 10000 the two models may differ by about 1.5.
    CHECK(cost_of(results) == doctest::Approx(least).epsilon(gap));

    std::mt19937 random(seed);
    // The grid is const but holds its devices by pointer, so the line can still be changed.
    grid.hvdc_lines[0]->control_mode = any_mode<HvdcControlType>(random);
    results = optimal_power_flow(grid, options);
    REQUIRE(results.converged.min() == 1);
    CHECK(flow_error(grid, results) < 1e-6);
    CHECK(worst_breach(grid, results) < 1e-5);
    // least_cost lets the HVDC line carry whatever suits within its rating. A control mode can but
    // narrow that choice, so the earlier minimum remains a lower bound and equality is not
    // expected.
    CHECK(cost_of(results) > least * (1.0 - gap));
  }
}

TEST_CASE("The price of a bus is the cost of one more megawatt") {
  for (unsigned seed = 0; seed < 100; ++seed) {
    CAPTURE(seed);
    const MultiCircuit grid = random_grid(seed);
    const OptimalPowerFlowResults results = optimal_power_flow(grid, options);
    const std::size_t bus = seed % grid.buses.size();
    const std::size_t t = seed % grid.nt;
    const double step = 0.1;
    const double cost = cost_of(results);
    const double price = results.bus_shadow_prices(bus, t);
    // Cost bends where a unit or limit is reached, so the price is bracketed by the slopes on both
    // sides. If one more megawatt costs 40 and one less saves 30, a price from 30 to 40 passes.
    CHECK(price <= (cost_with(seed, bus, t, step) - cost) / step + 1e-3);
    CHECK(price >= (cost - cost_with(seed, bus, t, -step)) / step - 1e-3);
  }
}

TEST_CASE("Each branch loses what its flow asks for, however little its power is worth") {
  for (unsigned seed = 0; seed < 200; ++seed) {
    CAPTURE(seed);
    MultiCircuit grid = random_grid(seed);
    for (const auto& branch : grid.transformers) branch->R = 0.02;
    const OptimalPowerFlowResults without = optimal_power_flow(grid, options);
    const OptimalPowerFlowResults results =
        optimal_power_flow(grid, {.ramp_constraints = true, .add_losses_approximation = true});
    REQUIRE(results.converged.min() == 1);
    for (std::size_t t = 0; t < grid.nt; ++t) {
      for (std::size_t i = 0; i < grid.transformers.size(); ++i) {
        const double rate = grid.transformers[i]->rate().get(t);
        // Loss per MW of flow: a rating of 50 gives k = 0.02 * 50 / 100 = 0.01, so a flow of 30 MW
        // must lose 0.3 MW. The equality also fails a dispatch that inflates losses to get rid of
        // unwanted power.
        const double k = 0.02 * (rate < unlimited_rate ? rate / 100.0 : 1.0);
        CHECK(results.losses(i, t) == doctest::Approx(k * std::abs(results.Sf(i, t).real())).epsilon(1e-6));
      }
    }
    CHECK(worst_breach(grid, results) < 1e-5);
    // least_cost balances without losses and is no yardstick here, so a loose bound on the
    // lossless cost stands in. The added 100 leaves room where that cost is small.
    CHECK(cost_of(results) < 1.1 * cost_of(without) + 100.0);
  }
}
