#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "engine/simulations/clearing/clearing_input.hpp"
#include "engine/simulations/clearing/clearing_result.hpp"

namespace zelk::clearing {

struct HeuristicOptions {
  std::int32_t max_iter = 100;       // most candidates that are cleared
  std::int32_t batch = 4;            // most candidates cleared side by side
  std::int32_t patience = 3;         // batches without improvement that end the search
  std::int32_t depth = 6;            // further orders that are tried: so many accepted, so many forbidden ones
  std::int32_t max_combo = 3;        // most changes between a candidate and the one that it stems from
  std::int32_t n_threads = 1;        // worker threads
  bool use_hints = true;             // each clearing starts from the best solution so far
  double mip_rel_gap = -1.0;         // negative: the solver's own
  double search_mip_rel_gap = -1.0;  // of the search alone: the chosen candidate is cleared again with `mip_rel_gap`
  double time_limit_s = -1.0;        // of one program; none from 0 down
  bool verbose = false;              // print a line for each candidate
};

/// Which paradoxical orders may be accepted.
struct Candidate {
  std::vector<std::uint8_t> sco_allowed;
  std::vector<std::uint8_t> block_allowed;

  auto operator<=>(const Candidate&) const = default;
};

/// Whether the candidate allows the paradoxical order g.
std::uint8_t& permission(Candidate& candidate, std::size_t g);

/// A candidate and its clearing, without flows and shares.
struct HeuristicIteration : Candidate, ClearingResult {};

struct HeuristicResult {
  std::vector<HeuristicIteration> iterations;
  std::int32_t best = -1;      // the iteration that was chosen
  ClearingResult best_result;  // its whole clearing
  double t_total_s = 0.0;
};

/// Clears the market so that no paradoxical order loses more than 1, for as much welfare as it finds: it forbids orders
/// that lose and allows those that would earn. The result does not depend on the number of threads, unless a time limit
/// strikes.
HeuristicResult runHeuristic(const ClearingInput& input, const HeuristicOptions& options);

/// The next batch: changes of the two best clearings that are not in `seen`.
std::vector<Candidate> generateCandidates(const ClearingInput& input, const std::vector<HeuristicIteration>& iterations,
                                          const std::set<Candidate>& seen, const HeuristicOptions& options);

/// The accepted paradoxical orders, the worst income per unit of energy first.
std::vector<std::size_t> clearedByRatio(const ClearingResult& result);

/// Whether a is the better answer: cleared at all, then without losses, then with fewer losers, then for more welfare.
bool is_better(const ClearingResult& a, const ClearingResult& b);

/// The first of the best; 0 when there are none.
std::int32_t bestIterationIndex(const std::vector<HeuristicIteration>& iterations);

}  // namespace zelk::clearing
