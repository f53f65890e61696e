// A candidate differs from a clearing that is already known by a few changes: paradoxical orders that lose money there
// are forbidden, and forbidden ones that would earn at its prices are allowed.
// Usual term: local search.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/simulations/clearing/heuristic.hpp"

namespace zelk::clearing {

namespace {

/// A paradoxical order, and whether it is allowed from now on.
struct Change {
  std::size_t order;
  bool allows;

  bool operator==(const Change&) const = default;
};

std::size_t at_most(std::size_t count, std::int32_t limit) {
  return std::min(count, static_cast<std::size_t>(std::max(limit, 0)));
}

/// The forbidden orders that would earn at the prices of a clearing, the greatest income per unit of energy first. An
/// order in the money counts in full, another one with the least that it must sell.
std::vector<std::size_t> promising_orders(const ClearingInput& input, HeuristicIteration parent) {
  std::vector<Sales> sales(input.n_par());
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    const std::int64_t g = paradox_index(input, i);
    if (g < 0 || permission(parent, static_cast<std::size_t>(g))) continue;
    const double price = market_price(input, parent, i);
    const std::int32_t block = input.block_idx[i];
    const double least = block >= 0 ? input.block_mar[static_cast<std::size_t>(block)] * input.power[i] : input.mav[i];
    const double power = price >= input.price[i] ? input.power[i] : least;
    sales[static_cast<std::size_t>(g)].add(power * input.dt, price, input.price[i]);
  }
  std::vector<std::size_t> orders;
  std::vector<double> income(input.n_par(), 0.0);
  for (std::size_t g = 0; g < input.n_par(); ++g) {
    if (sales[g].energy > 0.0) income[g] = sales[g].net(input, g) / sales[g].energy;
    if (income[g] > 0.0) orders.push_back(g);
  }
  std::ranges::stable_sort(orders, std::greater(), [&](std::size_t g) { return income[g]; });
  return orders;
}

/// Orders that lose, then those with the least income, then those that would earn.
std::vector<Change> changes_of(const ClearingInput& input, const HeuristicIteration& parent, std::int32_t depth) {
  std::vector<Change> changes;
  const auto add = [&](std::size_t g, bool allows) {
    if (!std::ranges::contains(changes, Change{g, allows})) changes.push_back({g, allows});
  };
  const std::vector<std::size_t> cleared = clearedByRatio(parent);
  for (const std::size_t g : cleared) {
    if (parent.paradox_net[g] < 0.0) add(g, false);
  }
  for (std::size_t i = 0; i < at_most(cleared.size(), depth); ++i) add(cleared[i], false);
  const std::vector<std::size_t> promising = promising_orders(input, parent);
  for (std::size_t i = 0; i < at_most(promising.size(), depth); ++i) add(promising[i], true);
  return changes;
}

/// Goes on to the next set of ascending positions below `count`, in lexicographic order; false after the last.
bool next_combination(std::vector<std::size_t>& positions, std::size_t count) {
  const std::size_t size = positions.size();
  for (std::size_t i = size; i-- > 0;) {
    if (positions[i] == count - size + i) continue;
    std::iota(positions.begin() + static_cast<std::ptrdiff_t>(i), positions.end(), positions[i] + 1);
    return true;
  }
  return false;
}

/// Calls f for every child until f says that it has enough.
template <typename F>
bool visit_children(const Candidate& parent, const std::vector<Change>& changes, std::int32_t max_combo, F&& f) {
  for (std::size_t size = 1; size <= at_most(changes.size(), max_combo); ++size) {
    std::vector<std::size_t> positions(size);
    std::iota(positions.begin(), positions.end(), 0);
    do {
      Candidate child = parent;
      for (const std::size_t i : positions) permission(child, changes[i].order) = changes[i].allows;
      if (f(std::move(child))) return true;
    } while (next_combination(positions, changes.size()));
  }
  return false;
}

/// The two best clearings, those that keep the income conditions first.
std::vector<const HeuristicIteration*> parents_among(const std::vector<HeuristicIteration>& iterations) {
  std::vector<const HeuristicIteration*> parents;
  for (const HeuristicIteration& iteration : iterations) {
    if (iteration.optimal) parents.push_back(&iteration);
  }
  std::ranges::stable_sort(parents, std::greater(), [](const HeuristicIteration* iteration) {
    return std::pair(iteration->income_ok, iteration->welfare);
  });
  parents.resize(std::min<std::size_t>(parents.size(), 2));
  return parents;
}

}  // namespace

std::uint8_t& permission(Candidate& candidate, std::size_t g) {
  const std::size_t n_sco = candidate.sco_allowed.size();
  return g < n_sco ? candidate.sco_allowed[g] : candidate.block_allowed[g - n_sco];
}

std::vector<std::size_t> clearedByRatio(const ClearingResult& result) {
  std::vector<std::size_t> orders;
  for (std::size_t g = 0; g < result.paradox_cleared.size(); ++g) {
    if (result.paradox_cleared[g]) orders.push_back(g);
  }
  std::ranges::stable_sort(orders, std::less(), [&](std::size_t g) { return result.paradox_ratio[g]; });
  return orders;
}

std::vector<Candidate> generateCandidates(const ClearingInput& input, const std::vector<HeuristicIteration>& iterations,
                                          const std::set<Candidate>& seen, const HeuristicOptions& options) {
  const std::size_t most = static_cast<std::size_t>(std::max(options.batch, 1));
  std::vector<Candidate> batch;
  std::set<Candidate> known = seen;
  for (const HeuristicIteration* parent : parents_among(iterations)) {
    const std::vector<Change> changes = changes_of(input, *parent, options.depth);
    const bool is_full = visit_children(*parent, changes, options.max_combo, [&](Candidate child) {
      if (known.insert(child).second) batch.push_back(std::move(child));
      return batch.size() >= most;
    });
    if (is_full) break;
  }
  return batch;
}

}  // namespace zelk::clearing
