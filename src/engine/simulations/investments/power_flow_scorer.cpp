/*
 * Scores combinations by solving a power flow at each chosen step and adding up the results. score
 * makes a Candidate for each combination and cuts its steps into pieces; run_steps takes a piece,
 * borrows a worker and builds the grid, run_step solves a step, and judge forms the objectives
 * once all threads are done. The first call, made by the constructor with the empty combination,
 * fills given_supply_, against which later calls measure lost supply. One failed step leaves the
 * whole combination at the penalty.
 */
#include "engine/simulations/investments/power_flow_scorer.hpp"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

/// A combination while its steps are solved, by one thread or by several.
struct PowerFlowScorer::Candidate {
  const Combination& combination;
  bool is_given;                    // the grid as it is
  arma::mat scores;                 // a column for each step
  // Equals the number of steps as long as none fails.
  std::atomic<std::size_t> failed;  // the first step that fails: later ones need not be solved
  // Ordered by step, so judge merges them in order of time whichever thread came first.
  std::map<std::size_t, Logger> logs;
  std::mutex mutex;

  // The scores start uninitialised; judge reads them only if no step failed, when each column has
  // been written.
  Candidate(const Combination& combination, bool is_given, std::size_t steps)
      : combination(combination), is_given(is_given), scores(4, steps, arma::fill::none), failed(steps) {}

  /// What the first step and the first that fails have to say is kept, whichever threads solve them.
  void note(std::size_t k, bool has_failed, Logger log) {
    if (k > 0 && !has_failed) return;
    const std::lock_guard lock(mutex);
    // If step 9 fails and then step 4, this ends at 4. The lock keeps two threads from overwriting
    // each other's minimum.
    if (has_failed) failed = std::min(failed.load(), k);
    logs[k] = std::move(log);
  }
};

PowerFlowScorer::PowerFlowScorer(const MultiCircuit& grid, const InvestmentsEvaluationOptions& options,
                                 const InvestmentGroupTable& groups, std::vector<std::uint64_t> steps)
    : options_(options),
      groups_(groups),
      steps_(std::move(steps)),
      workers_([&grid, &groups] { return Worker{PlannedGrid(grid, groups, grid.nt), {}}; }) {
  given = std::move(score({Combination(groups.size())}).front());
}

std::vector<Score> PowerFlowScorer::score(const std::vector<Combination>& combinations) {
  // True only for the constructor's call, as long as there are steps; afterwards the supply is
  // recorded.
  const bool is_given = given_supply_.empty();
  // Sized before the threads start, so that each step can write its own element without a lock.
  given_supply_.resize(steps_.size());
  // A Candidate holds a mutex and an atomic and cannot be moved; a deque grows without moving its
  // elements.
  std::deque<Candidate> candidates;
  for (const Combination& combination : combinations) candidates.emplace_back(combination, is_given, steps_.size());

  // Where there are fewer combinations than threads, several work at one.
  const std::size_t threads = requested_threads(options_.n_threads);
  // With 8 threads, 2 combinations get up to 1 + 32 / 2 = 17 pieces each, and 100 get one. Without
  // steps there are no pieces and no tasks, so nothing divides by zero.
  const std::size_t pieces = std::min(steps_.size(), 1 + 4 * threads / std::max<std::size_t>(combinations.size(), 1));
  ParallelFor(
      std::size_t{0}, candidates.size() * pieces,
      [&](std::size_t i) {
        const std::size_t piece = i % pieces;
        // Neighbouring pieces share a bound, so no step is missed or repeated: 10 steps in 4
        // pieces split at 0, 2, 5, 7 and 10.
        run_steps(candidates[i / pieces], piece * steps_.size() / pieces, (piece + 1) * steps_.size() / pieces);
      },
      static_cast<unsigned>(threads));

  std::vector<Score> scores;
  for (Candidate& candidate : candidates) scores.push_back(judge(candidate));
  return scores;
}

void PowerFlowScorer::run_steps(Candidate& candidate, std::size_t begin, std::size_t end) {
  if (begin >= candidate.failed && !candidate.is_given) return;
  workers_.lend([&](Worker& worker) {
    const LuMemory::Use use(worker.factors);
    const MultiCircuit& grid = worker.grid.build(candidate.combination);
    StepCompiler compiler(grid, compile_options_for(options_.pf_options));
    // Only steps at or after a known failure are skipped, so the earliest failure is found
    // whatever the timing. The given grid runs on, because its supply is needed at each step.
    for (std::size_t k = begin; k < end && (k < candidate.failed || candidate.is_given); ++k) {
      check_interrupt();
      run_step(candidate, grid, compiler, k);
    }
  });
}

void PowerFlowScorer::run_step(Candidate& candidate, const MultiCircuit& grid, StepCompiler& compiler, std::size_t k) {
  Logger log;
  const NumericalCircuit circuit = compiler.compile(log, steps_[k]);
  require_limits(circuit, {DeviceKindCode::Branch, DeviceKindCode::Bus});
  const NumericPowerFlowResults results = solve_compiled_step(grid, circuit, options_.pf_options);
  // Without convergence there are no usable voltages, so supply is judged from the circuit alone.
  const std::vector<Supply> supply = results.converged ? find_supply(circuit, results) : find_supply(circuit);
  // Must come before the comparison, which then measures the given grid against itself.
  if (candidate.is_given) given_supply_[k] = supply;
  const double lost = lost_supply(circuit, supply, given_supply_[k]);
  if (!results.converged) {
    log_failure(log, "The power flow does not converge", groups_.describe(candidate.combination),
                zelk::format("time step {}", steps_[k]), results.logger);
  } else if (lost > 0.0) {
    warn_of_lost_supply(log, groups_.describe(candidate.combination), lost, steps_[k]);
  }
  candidate.scores.col(k) = score_power_flow(circuit, results);
  candidate.note(k, !results.converged || lost > 0.0, std::move(log));
}

Score PowerFlowScorer::judge(const Candidate& candidate) const {
  Score score{arma::rowvec(6).fill(penalty), {}};
  for (const auto& [k, log] : candidate.logs) {
    // Whether steps after the first failure were solved depends on timing; leaving out their logs
    // keeps the messages the same from run to run.
    if (k <= candidate.failed) score.log.merge(log);
  }
  if (steps_.empty() || candidate.failed < steps_.size()) return score;
  score.objectives.head(4) = arma::sum(candidate.scores, 1).t();
  score.objectives[4] = groups_.capex(candidate.combination);
  // The technical score sums the first four and leaves out the cost of building: 2, 1, 0 and 0.5
  // give 3.5.
  score.objectives[5] = arma::accu(score.objectives.head(4));
  return score;
}

}  // namespace zelk
