// `solved` is a promise: whoever writes the new dispatch into the grid and solves its power flow, with nothing or
// anything of the contingency groups switched off, finds no overload. Shown on meshed grids drawn at random, whose wind
// and sun congest several lines at once.

#include <doctest/doctest.h>

#include <cstdlib>

#include "engine/lp/model.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/curtailment/curtailment.hpp"
#include "tests/simulations/curtailment/windy_grid.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

double curtailed_power(const arma::vec& before, const arma::vec& after) {
  double power = 0.0;
  for (std::size_t i = 0; i < before.n_elem; ++i) power += std::max(before[i] - after[i], 0.0);
  return power;
}

/// The least power that makes the grid safe when it is taken from any units that may be lowered: by linear programs,
/// each made of the flows that the last one has led to. Nothing where there is no such dispatch.
std::optional<double> least_curtailment(WindyGrid& windy, const CurtailmentOptions& options) {
  constexpr int rounds = 8;
  const SafetyCheck check;
  const MultiCircuit& grid = windy.grid;
  const std::vector<GeneratorRole> roles = find_roles(grid, options);
  const arma::vec initial = windy.powers();
  arma::vec p = initial;
  std::optional<double> least;
  for (int round = 0; round < rounds && !least; ++round) {
    LpModel model;
    std::vector<LpVarPtr> lowered;
    LpExp total;
    for (std::size_t i = 0; i < p.n_elem; ++i) {
      const Generator& unit = *grid.generators[i];
      const bool is_lowered = unit.active.get(0) && roles[i].tier != Tier::Never;
      lowered.push_back(model.add_var("", 0.0, is_lowered ? std::max(initial[i] - unit.Pmin.get(0), 0.0) : 0.0));
      total += lowered.back();
    }
    SafetyCheck::for_each_outage(grid, [&](const ContingencyGroup* group) {
      const auto flows = check.flows(grid, group);
      if (!flows) return;
      Logger logger;
      const NumericalCircuit nc = compile(grid, logger);
      const LinearAnalysis lin(nc);
      for (const SafetyCheck::Flow& flow : *flows) {
        if (flow.loading() < 0.5) continue;
        const double direction = flow.S.real() < 0.0 ? -1.0 : 1.0;
        const arma::vec sensitivity = direction * lin.ptdf_rows({flow.branch});
        LpExp P = std::abs(flow.S.real());
        for (std::size_t i = 0; i < p.n_elem; ++i) {
          const double effect = sensitivity[nc.generator_data.bus_idx[i]];
          P.addTerm(*lowered[i], -effect);
          P.offset += effect * (initial[i] - p[i]);
        }
        const double limit = 0.9999 * flow.rating;
        model.add_cst(std::move(P) <= std::sqrt(std::max(limit * limit - std::pow(flow.S.imag(), 2), 0.0)));
      }
    });
    model.minimize(total);
    const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
    if (!result.optimal) break;
    for (std::size_t i = 0; i < p.n_elem; ++i) p[i] = initial[i] - result.getPrimal(*lowered[i]);
    windy.dispatch(p);
    if (round > 1 && check.worst(grid).first <= 1.0) least = result.objective;
  }
  windy.dispatch(initial);
  return least;
}

}  // namespace

TEST_CASE("A grid that is called solved has no overload, and little is curtailed for it") {
  const char* more = std::getenv("CURTAILMENT_GRIDS");
  const int count = more ? std::atoi(more) : 150;
  const SafetyCheck check;
  int congested = 0, solved = 0, could_be_solved = 0, missed = 0;
  std::vector<double> ratios;
  for (int seed = 0; seed < count; ++seed) {
    WindyGrid windy(seed);
    const bool was_safe = check.worst(windy.grid).first <= 1.0;
    CurtailmentOptions options;
    options.use_srap = false;
    options.verbose = 0;
    options.bag_buses = seed % 2 == 0;
    options.balance_dispatch = seed % 5 == 0;
    const CurtailmentResults results = single_snapshot_curtailment(windy.grid, {}, options);
    CHECK(results.solved == results.logger.entries.empty());
    if (was_safe) CHECK(results.solved);
    if (was_safe && !options.balance_dispatch) CHECK(arma::abs(results.displacements).max() == 0.0);
    if (was_safe) continue;

    ++congested;
    solved += results.solved;
    const auto least = least_curtailment(windy, options);
    could_be_solved += least.has_value();
    missed += least && !results.solved;
    if (least && results.solved && !options.balance_dispatch) {
      ratios.push_back(curtailed_power(results.initial_dispatched_p, results.redispatched_p) / *least);
    }
    if (!results.solved) continue;
    for (const bool releases_stopped_units : {false, true}) {
      WindyGrid after(seed);
      after.dispatch(results.redispatched_p, releases_stopped_units);
      const auto [loading, where] = check.worst(after.grid);
      CHECK_MESSAGE(loading <= 1.0 + 1e-6, "seed ", seed, ": branch ", where);
    }
  }
  std::ranges::sort(ratios);
  const auto quantile = [&](double share) { return ratios.at(static_cast<std::size_t>(share * (ratios.size() - 1))); };
  MESSAGE(congested, " congested, ", solved, " solved, ", could_be_solved, " could be, ", missed, " missed, ratio ",
          quantile(0.5), " ", quantile(0.75), " ", quantile(0.95), " ", quantile(1.0));
  CHECK(quantile(0.5) < 1.03);
  CHECK(missed <= could_be_solved / 20);
}
