// The search for a market that no paradoxical order leaves with a loss.
//
// Clearing for the greatest welfare alone may accept blocks and complex orders that don't earn their costs at the
// prices that come out. The search begins there and clears the market again and again, batch by batch, each time with
// other paradoxical orders forbidden. If all clearings have losers it forbids whatever has lost so far, and at last
// every paradoxical order, which leaves none that could lose.

#include "engine/simulations/clearing/heuristic.hpp"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <memory>
#include <stdexcept>
#include <utility>

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/simulations/clearing/clearing_model.hpp"

namespace zelk::clearing {

namespace {

constexpr double no_welfare = -std::numeric_limits<double>::infinity();

class Search {
 public:
  Search(const ClearingInput& input, const HeuristicOptions& options)
      : input_(input), options_(options), models_([this] { return make_model(); }) {}

  HeuristicResult run() {
    std::vector<Candidate> batch{all_paradoxical_orders(1)};
    while (!batch.empty()) {
      clear(batch);
      batch = next_batch();
    }
    if (options_.search_mip_rel_gap >= 0.0) refine();
    return std::move(result_);
  }

 private:
  /// A clearing, and the columns of its solution.
  struct Outcome {
    ClearingResult clearing;
    std::vector<double> columns;
  };

  Candidate all_paradoxical_orders(std::uint8_t allowed) const {
    return {std::vector(input_.n_sco(), allowed), std::vector(input_.n_blocks(), allowed)};
  }

  std::unique_ptr<ClearingModel> make_model() const {
    auto model = std::make_unique<ClearingModel>(input_, false, options_.mip_rel_gap, options_.time_limit_s);
    if (options_.search_mip_rel_gap >= 0.0) model->setMipRelGap(options_.search_mip_rel_gap);
    return model;
  }

  Outcome solve(ClearingModel& model, const Candidate& candidate) const {
    const bool has_hint = options_.use_hints && !hint_.empty();
    Outcome outcome;
    outcome.clearing =
        model.solveCandidate(candidate.sco_allowed, candidate.block_allowed, has_hint ? &hint_ : nullptr);
    if (outcome.clearing.optimal) outcome.columns = model.last_solution();
    return outcome;
  }

  void clear(const std::vector<Candidate>& batch) {
    seen_.insert(batch.begin(), batch.end());
    std::vector<Outcome> outcomes(batch.size());
    const auto clear_one = [&](std::size_t j) {
      models_.lend([&](const std::unique_ptr<ClearingModel>& model) { outcomes[j] = solve(*model, batch[j]); });
    };
    ParallelFor(std::size_t{0}, batch.size(), clear_one, static_cast<unsigned>(std::max(options_.n_threads, 1)));

    for (Outcome& outcome : outcomes) {
      if (outcome.columns.empty() || outcome.clearing.welfare <= hint_welfare_) continue;
      hint_welfare_ = outcome.clearing.welfare;
      hint_ = std::move(outcome.columns);
    }

    const std::size_t first = result_.iterations.size();
    for (std::size_t j = 0; j < batch.size(); ++j) record(batch[j], outcomes[j].clearing);
    const std::int32_t best = bestIterationIndex(result_.iterations);
    if (best != result_.best) {
      result_.best = best;
      result_.best_result = std::move(outcomes[static_cast<std::size_t>(best) - first].clearing);
    }
  }

  void record(const Candidate& candidate, ClearingResult clearing) {
    clearing.flow.clear();
    clearing.ratio.clear();
    result_.iterations.push_back({candidate, std::move(clearing)});
    if (!options_.verbose) return;
    const HeuristicIteration& last = result_.iterations.back();
    std::printf("  iter %zu: welfare=%.6e income_ok=%d losers=%d\n", result_.iterations.size(), last.welfare,
                last.income_ok ? 1 : 0, last.n_losers);
  }

  /// Empty when the search has ended.
  std::vector<Candidate> next_batch() {
    constexpr double improvement = 1.0;  // of the welfare, from which on the search goes on
    const ClearingResult& best = result_.best_result;
    if (best.income_ok && result_.iterations.size() == 1) return {};
    if (best.income_ok && best.welfare > lossless_welfare_ + improvement) {
      lossless_welfare_ = best.welfare;
      stalled_ = 0;
    } else {
      ++stalled_;
    }

    const std::size_t left = static_cast<std::size_t>(options_.max_iter) - result_.iterations.size();
    if (left == 0) return {};
    std::vector<Candidate> batch;
    if (stalled_ < options_.patience) batch = generateCandidates(input_, result_.iterations, seen_, options_);
    // While every clearing has losers, the last one is kept for the market without paradoxical orders.
    const Candidate none = all_paradoxical_orders(0);
    const bool keeps_one = !best.income_ok && !seen_.contains(none);
    batch.resize(std::min(batch.size(), left - keeps_one));
    if (!batch.empty() || !keeps_one) return batch;
    const Candidate rest = without_losers();
    return {left > 1 && !seen_.contains(rest) ? rest : none};
  }

  /// Forbids every order that has lost in some clearing. One that is forbidden often leaves its loss to another.
  Candidate without_losers() const {
    Candidate candidate = all_paradoxical_orders(1);
    for (const HeuristicIteration& iteration : result_.iterations) {
      for (std::size_t g = 0; g < iteration.paradox_net.size(); ++g) {
        if (iteration.paradox_net[g] < 0.0) permission(candidate, g) = 0;
      }
    }
    return candidate;
  }

  /// Clears the chosen candidate again with the final gap. What is known stays unless the answer is better.
  void refine() {
    Outcome outcome;
    models_.lend([&](const std::unique_ptr<ClearingModel>& model) {
      model->setMipRelGap(options_.mip_rel_gap);
      outcome = solve(*model, result_.iterations[static_cast<std::size_t>(result_.best)]);
    });
    if (is_better(outcome.clearing, result_.best_result)) result_.best_result = std::move(outcome.clearing);
  }

  const ClearingInput& input_;
  const HeuristicOptions& options_;
  Pool<std::unique_ptr<ClearingModel>> models_;
  HeuristicResult result_;
  std::set<Candidate> seen_;
  std::vector<double> hint_;  // the solution of greatest welfare
  double hint_welfare_ = no_welfare;
  double lossless_welfare_ = no_welfare;
  std::int32_t stalled_ = 0;
};

}  // namespace

bool is_better(const ClearingResult& a, const ClearingResult& b) {
  if (a.optimal != b.optimal) return a.optimal;
  if (a.income_ok != b.income_ok) return a.income_ok;
  if (!a.income_ok && a.n_losers != b.n_losers) return a.n_losers < b.n_losers;
  return a.welfare > b.welfare;
}

std::int32_t bestIterationIndex(const std::vector<HeuristicIteration>& iterations) {
  return static_cast<std::int32_t>(std::ranges::min_element(iterations, is_better) - iterations.begin());
}

HeuristicResult runHeuristic(const ClearingInput& input, const HeuristicOptions& options) {
  if (options.max_iter < 1) throw std::invalid_argument("max_iter must be at least 1");
  const auto start = std::chrono::steady_clock::now();
  HeuristicResult result = Search(input, options).run();
  result.t_total_s = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return result;
}

}  // namespace zelk::clearing
