/*
 * Tests the search that clears an order book under changing sets of allowed blocks and complex
 * orders until the accepted ones no longer lose too much. Small books with losses worked out by
 * hand fix which sets are tried, in what order, and which clearing is chosen. Random books are
 * then held against the rules in check_market and against the welfare that is possible with every
 * paradoxical order forbidden. In the expected masks 1 means allowed, with one entry for each
 * block.
 */
#include "engine/simulations/clearing/heuristic.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <stdexcept>

#include "tests/simulations/clearing/best_welfare.hpp"
#include "tests/simulations/clearing/market.hpp"
#include "tests/simulations/clearing/market_rules.hpp"

using namespace zelk::clearing;
using doctest::Approx;

namespace {

constexpr bool sell = true;
constexpr bool buy = false;

/// Each of the blocks is worth its cost, and sells at a loss: it brings 40 where 30 are wanted at 100, the rest at 5.
/// The next one takes the place of a forbidden one. Without any the price is 80.
ClearingInput losing_blocks(int n) {
  std::vector<Order> orders{{buy, 100, 30}, {buy, 5, 50}, {sell, 80, 60}};
  // With block 0 accepted the price falls to 5 and the block nets (5 - 10) * 40 = -200, although
  // it raises welfare. A second block would only add sales at 5 that cost more than 10, so one at
  // most is accepted at a time.
  for (int b = 0; b < n; ++b) orders.push_back({sell, 10.0 + b, 40, 0, 0, b});
  return market(orders, std::vector<Block>(static_cast<std::size_t>(n)));
}

std::vector<std::vector<std::uint8_t>> blocks_allowed(const HeuristicResult& result) {
  std::vector<std::vector<std::uint8_t>> allowed;
  for (const auto& iteration : result.iterations) allowed.push_back(iteration.block_allowed);
  return allowed;
}

}  // namespace

TEST_CASE("where nobody loses the search ends at once") {
  // The block has 50 of the 60 wanted, so the buyer is at the margin and the price is 50, well
  // above the cost of 10.
  const ClearingInput input = market({{buy, 50, 60}, {sell, 10, 50, 0, 0, 0}}, {{1.0}});
  const auto result = runHeuristic(input, {});
  CHECK(result.iterations.size() == 1);
  CHECK(result.best == 0);
  check_market(input, all_allowed(input), result.best_result);
}

TEST_CASE("an order that loses is forbidden") {
  const auto result = runHeuristic(losing_blocks(1), {});
  CHECK(blocks_allowed(result) == decltype(blocks_allowed(result)){{1}, {0}});
  CHECK(result.iterations[0].n_losers == 1);
  CHECK(result.iterations[0].welfare == Approx(30 * 100 + 10 * 5 - 40 * 10));
  // The second clearing is chosen with a welfare of 600 against 2650, because the first leaves a
  // block with a loss of 200.
  CHECK(result.best == 1);
  CHECK(result.best_result.income_ok);
  CHECK(result.best_result.welfare == Approx(30 * (100 - 80)));
}

TEST_CASE("before it ends with losers the search forbids them all, and at last every paradoxical order") {
  const auto search = [](std::int32_t max_iter) {
    return runHeuristic(losing_blocks(4), {.max_iter = max_iter, .patience = 1});
  };
  using Masks = std::vector<std::vector<std::uint8_t>>;
  const auto whole = blocks_allowed(search(100));
  // Each mask after the first forbids the block that has just lost, the cheapest one still
  // allowed.
  CHECK(Masks(whole.begin(), whole.begin() + 5) ==
        Masks{{1, 1, 1, 1}, {0, 1, 1, 1}, {0, 0, 1, 1}, {0, 0, 0, 1}, {0, 0, 0, 0}});
  // The last of three clearings is kept for the mask without blocks, so the step to {0, 0, 1, 1}
  // is left out.
  CHECK(blocks_allowed(search(3)) == Masks{{1, 1, 1, 1}, {0, 1, 1, 1}, {0, 0, 0, 0}});
  CHECK(blocks_allowed(search(2)) == Masks{{1, 1, 1, 1}, {0, 0, 0, 0}});
  CHECK(search(2).best_result.income_ok);
  // A single clearing leaves no room for that step, so the loser stays in the result.
  CHECK(search(1).best_result.n_losers == 1);
  CHECK_THROWS_WITH_AS(search(0), "max_iter must be at least 1", std::invalid_argument);
}

TEST_CASE("a candidate forbids what loses and allows what would earn, in few changes first") {
  // Of the four blocks 0 loses, 1 earns, 2 is forbidden and would earn, 3 is forbidden and would not.
  const ClearingInput input =
      market({{sell, 50, 10, 0, 0, 0}, {sell, 10, 10, 0, 0, 1}, {sell, 20, 10, 0, 0, 2}, {sell, 60, 10, 0, 0, 3}},
             {{1.0}, {1.0}, {1.0}, {1.0}});
  HeuristicIteration parent;
  parent.block_allowed = {1, 1, 0, 0};
  parent.optimal = true;
  // At 40 the blocks would net -100, 300, 200 and -200 if taken whole, as in (40 - 50) * 10 for
  // block 0.
  parent.prices_es = {40};
  parent.prices_pt = {40};
  parent.ratio = {1, 1, 0, 0};
  // Has to come after the prices and ratios, which the income depends on.
  check_income(input, parent);
  const auto masks = [&](HeuristicOptions options, const std::set<Candidate>& seen) {
    std::vector<std::vector<std::uint8_t>> allowed;
    for (const Candidate& candidate : generateCandidates(input, {parent}, seen, options)) {
      allowed.push_back(candidate.block_allowed);
    }
    return allowed;
  };
  using Masks = std::vector<std::vector<std::uint8_t>>;
  // Single changes come first: 0 forbidden, 1 forbidden, 2 allowed. Pairs of them follow, and
  // block 3 stays forbidden throughout.
  CHECK(masks({.batch = 5}, {}) == Masks{{0, 1, 0, 0}, {1, 0, 0, 0}, {1, 1, 1, 0}, {0, 0, 0, 0}, {0, 1, 1, 0}});
  // A Candidate holds the mask of the complex orders first, empty here, and then that of the
  // blocks. The one already seen does not use up the batch, so two others still come.
  CHECK(masks({.batch = 2}, {{{}, {0, 1, 0, 0}}}) == Masks{{1, 0, 0, 0}, {1, 1, 1, 0}});
  CHECK(masks({.batch = 9, .depth = 0}, {}) == Masks{{0, 1, 0, 0}});
  parent.optimal = false;
  CHECK(masks({}, {}).empty());
}

TEST_CASE("a market that was cleared beats one that was not, whatever the losses") {
  const auto clearing = [](bool optimal, bool income_ok, std::int32_t n_losers, double welfare) {
    HeuristicIteration iteration;
    iteration.optimal = optimal;
    iteration.income_ok = income_ok;
    iteration.n_losers = n_losers;
    iteration.welfare = welfare;
    return iteration;
  };
  CHECK(bestIterationIndex({}) == 0);
  // Without income_ok fewer losers win, then more welfare, then the earlier place: index 3 beats 1
  // by 2 losers to 3, 2 by 8 to 7, and 4 by coming first.
  CHECK(bestIterationIndex({clearing(false, false, 0, 0), clearing(true, false, 3, 9), clearing(true, false, 2, 7),
                            clearing(true, false, 2, 8), clearing(true, false, 2, 8)}) == 3);
  // Among those with income_ok welfare decides before the number of losers, so 5 with one loser
  // beats 4 with none.
  CHECK(bestIterationIndex({clearing(true, false, 1, 9), clearing(true, true, 1, 5), clearing(true, true, 0, 4)}) == 1);
}

TEST_CASE("random order books end without losses, the same way on any number of threads") {
  int searches = 0;
  for (std::uint64_t seed = 0; seed < 150; ++seed) {
    CAPTURE(seed);
    const ClearingInput input = random_market(seed);
    const auto result = runHeuristic(input, {.max_iter = 30});
    const auto parallel = runHeuristic(input, {.max_iter = 30, .n_threads = 4});
    searches += result.iterations.size() > 1;

    REQUIRE(result.best == parallel.best);
    // The loop uses one index for both lists, so their sizes have to agree first.
    REQUIRE(result.iterations.size() == parallel.iterations.size());
    for (std::size_t i = 0; i < result.iterations.size(); ++i) {
      CHECK(static_cast<const Candidate&>(result.iterations[i]) == parallel.iterations[i]);
      // Compared without a tolerance: the number of threads may not change even the last bit.
      CHECK(result.iterations[i].welfare == parallel.iterations[i].welfare);
    }
    CHECK(result.best_result.ratio == parallel.best_result.ratio);

    // The search can fall back on forbidding every paradoxical order, so this welfare is a floor
    // for its result. At 1000 the result may lie 0.11 below it.
    const double without_paradox = best_welfare(input, all_allowed(input, false));
    if (std::isinf(without_paradox)) continue;
    CHECK(result.best_result.income_ok);
    CHECK(result.best_result.welfare > without_paradox - 0.01 - 1e-4 * std::abs(without_paradox));
    check_market(input, result.iterations[static_cast<std::size_t>(result.best)], result.best_result);
  }
  // Shows that enough books needed more than their first clearing, without which the comparisons
  // above would prove little.
  CHECK(searches > 20);
}

TEST_CASE("the chosen market is cleared again with the final gap") {
  // The exact value is 30 * (100 - 80). A gap of 0.5 alone would let a clearing stop far from it.
  const auto result = runHeuristic(losing_blocks(4), {.n_threads = 4, .mip_rel_gap = 0.0, .search_mip_rel_gap = 0.5});
  CHECK(result.best_result.income_ok);
  CHECK(result.best_result.welfare == Approx(600));
}

TEST_CASE("what is wrong with an order book is heard from the threads of a search too") {
  ClearingInput input = losing_blocks(1);
  input.zone[0] = -1;
  // An exception that leaves the function of a std::thread ends the program, so it has to be
  // handed over to the caller.
  CHECK_THROWS_AS(runHeuristic(input, {.n_threads = 4}), std::invalid_argument);
}
