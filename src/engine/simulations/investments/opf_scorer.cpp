/*
 * Scores combinations of investment groups by an optimal power flow over the chosen steps. The
 * constructor records what supply the loads have in the given grid and then scores the empty
 * combination. For each combination, score borrows a planned grid, builds the groups there,
 * compares the supply with the recorded one and solves the dispatch only if nothing is lost. Six
 * objectives come out of a converged dispatch; a combination that fails on the way keeps the
 * penalty in all six.
 */
#include "engine/simulations/investments/opf_scorer.hpp"

#include <algorithm>
#include <utility>

#include "engine/compiler/compile.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"

namespace zelk {

namespace {

/// How much of the time axis the study needs: results of the rest would take longer to make than most answers. The step
/// after the last one tells how long that lasts.
std::size_t steps_to_keep(const MultiCircuit& grid, const std::vector<std::uint64_t>& steps) {
  // Steps 3 and 7 of 24 give 7 + 2 = 9, which keeps indices 0 to 8; a grid of 8 steps keeps all 8.
  return steps.empty() ? 0 : std::min<std::size_t>(std::ranges::max(steps) + 2, grid.nt);
}

/// Each thread holds the results of a combination: only as many of them work as the machine has memory for.
unsigned threads_with_memory(const MultiCircuit& grid, int n_threads, std::size_t steps) {
  const double bytes = memory_of_series<OptimalPowerFlowResults>(sizes_of(grid), steps);
  require_memory(bytes);
  // The quotient is cut to a whole number: memory for 3.7 results allows 3 threads.
  return static_cast<unsigned>(std::min<double>(requested_threads(n_threads), usable_memory() / bytes));
}

/// The mean price of the buses, at most what a MWh costs on average that loads do without.
double price_at(const OptimalPowerFlowResults& results, std::uint64_t t) {
  const double price = arma::mean(results.bus_shadow_prices.col(t));
  const double shed = arma::accu(results.load_shedding.col(t));
  const double cost = arma::accu(results.load_shedding_cost.col(t));
  // Without a cost the cap would be zero and wipe out the price; without shedding it would divide
  // by zero. A price of 500 with 2 shed at a cost of 300 is capped at 150.
  const bool does_without = shed > 1e-12 && cost > 0.0;
  return does_without ? std::min(price, cost / shed) : price;
}

}  // namespace

arma::rowvec score_opf_results(const OptimalPowerFlowResults& results, const std::vector<std::uint64_t>& steps,
                               double capex) {
  constexpr double no_load = 1e-12;  // MW
  double load = 0.0;
  double paid = 0.0;
  double prices = 0.0;
  arma::rowvec sums(4);
  for (const std::uint64_t t : steps) {
    const double price = price_at(results, t);
    const double received = arma::accu(results.load_power.col(t));
    load += received;
    paid += received * price;
    prices += price;
    // Same order as the last four names for optimal power flow in objective_names.
    sums += arma::rowvec{results.system_total_energy_cost[t], arma::accu(results.load_shedding.col(t)),
                         arma::accu(results.generator_shedding.col(t)), arma::accu(results.system_fuel.col(t))};
  }
  // Receiving 10 at a price of 50 and 30 at 70 gives 2600 / 40 = 65. If the loads receive nothing,
  // the plain mean of the steps takes its place, so steps must not be empty.
  const double price = load > no_load ? paid / load : prices / static_cast<double>(steps.size());
  return {price, capex, sums[0], sums[1], sums[2], sums[3]};
}

// Members are initialised in the order of the class, so steps_ is in place before threads_ and
// grids_ use it.
OpfScorer::OpfScorer(const MultiCircuit& grid, const InvestmentsEvaluationOptions& options,
                     const InvestmentGroupTable& groups, std::vector<std::uint64_t> steps)
    : options_(options),
      groups_(groups),
      steps_(std::move(steps)),
      threads_(threads_with_memory(grid, options.n_threads, steps_.size())),
      grids_([&grid, &groups, nt = steps_to_keep(grid, steps_)] { return PlannedGrid(grid, groups, nt); }) {
  StepCompiler compiler(grid);
  // Only messages from compiling the first step are kept; those of later steps end in said_again.
  Logger log, said_again;
  for (const std::uint64_t t : steps_) {
    given_supply_.push_back(find_supply(compiler.compile(given_supply_.empty() ? log : said_again, t)));
  }
  // This needs given_supply_ complete, as serves_all reads it. The assignment replaces the whole
  // score, so the log is merged afterwards.
  given = std::move(score({Combination(groups.size())}).front());
  given.log.merge(log);
}

std::vector<Score> OpfScorer::score(const std::vector<Combination>& combinations) {
  std::vector<Score> scores(combinations.size());
  // Each task writes only its own element, so no lock is needed and scores keep the order of the
  // combinations.
  ParallelFor(
      std::size_t{0}, combinations.size(),
      [&](std::size_t i) {
        grids_.lend([&](PlannedGrid& planned) { scores[i] = score_one(combinations[i], planned); });
      },
      threads_);
  return scores;
}

bool OpfScorer::serves_all(const MultiCircuit& grid, const Combination& combination, Logger& logger) const {
  StepCompiler compiler(grid);
  Logger said_again;
  // Supply is recorded by position k in steps_, not by time index. The first step with a loss
  // settles the answer, so the log gets one warning at most.
  for (std::size_t k = 0; k < steps_.size(); ++k) {
    const NumericalCircuit circuit = compiler.compile(said_again, steps_[k]);
    const double lost = lost_supply(circuit, find_supply(circuit), given_supply_[k]);
    if (lost == 0.0) continue;
    warn_of_lost_supply(logger, groups_.describe(combination), lost, steps_[k]);
    return false;
  }
  return true;
}

Score OpfScorer::score_one(const Combination& combination, PlannedGrid& planned) const {
  Score score{arma::rowvec(6).fill(penalty), {}};
  const MultiCircuit& grid = planned.build(combination);
  // Returning here leaves the penalty in place and spares the solve. It also keeps an empty list
  // of steps from score_opf_results.
  if (steps_.empty() || !serves_all(grid, combination, score.log)) return score;
  const OptimalPowerFlowResults results = optimal_power_flow(grid, options_.opf_options, 1, steps_);
  // One step without convergence rejects the combination, since sums over the others would not
  // compare.
  if (std::ranges::all_of(steps_, [&](std::uint64_t t) { return results.converged[t] != 0; })) {
    score.objectives = score_opf_results(results, steps_, groups_.capex(combination));
    return score;
  }
  log_failure(score.log, "The optimal power flow has no solution", groups_.describe(combination), "", results.logger);
  return score;
}

}  // namespace zelk
