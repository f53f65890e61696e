#include "engine/simulations/investments/nsga3/niches.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace zelk {

namespace {

/// How many ways there are to share `p` equal parts out among the objectives.
double count_directions(std::uint64_t n_obj, std::uint64_t p) {
  double count = 1.0;
  for (std::uint64_t k = 1; k < n_obj; ++k) count *= static_cast<double>(p + k) / static_cast<double>(k);
  return std::round(count);
}

/// Chooses `count` individuals of a front, one after the other out of the niche that has the fewest members.
class Niching {
 public:
  Niching(const NicheAssignment& accepted, const NicheAssignment& front, std::uint64_t n_niches)
      : front_(front), members_(n_niches), candidates_(n_niches) {
    for (const arma::sword niche : accepted.niche) ++members_[static_cast<std::size_t>(niche)];
    for (std::uint64_t i = 0; i < front.niche.n_elem; ++i) {
      candidates_[static_cast<std::size_t>(front.niche[i])].push_back(i);
    }
  }

  /// Positions within the front.
  std::vector<arma::uword> choose(std::uint64_t count, RandomEngine& engine) {
    std::vector<arma::uword> chosen;
    while (chosen.size() < count) {
      const std::vector<std::size_t> emptiest = emptiest_niches();
      const std::size_t niche = emptiest[uniform_index(engine, emptiest.size())];
      std::vector<std::uint64_t>& candidates = candidates_[niche];
      // The first member of a niche is to stand for its direction.
      const auto nearest = [&] {
        return std::ranges::min_element(candidates, {}, [&](std::uint64_t i) { return front_.distance[i]; });
      };
      const auto candidate =
          members_[niche] == 0
              ? nearest()
              : candidates.begin() + static_cast<std::ptrdiff_t>(uniform_index(engine, candidates.size()));
      chosen.push_back(*candidate);
      candidates.erase(candidate);
      ++members_[niche];
    }
    return chosen;
  }

 private:
  /// Of those in which candidates are left.
  std::vector<std::size_t> emptiest_niches() const {
    std::vector<std::size_t> emptiest;
    for (std::size_t j = 0; j < members_.size(); ++j) {
      if (candidates_[j].empty()) continue;
      if (!emptiest.empty() && members_[j] > members_[emptiest.front()]) continue;
      if (!emptiest.empty() && members_[j] < members_[emptiest.front()]) emptiest.clear();
      emptiest.push_back(j);
    }
    return emptiest;
  }

  const NicheAssignment& front_;
  std::vector<std::uint64_t> members_;
  std::vector<std::vector<std::uint64_t>> candidates_;
};

/// The `count` individuals of a front that violate their constraints least.
arma::uvec least_violating(const Population& population, const arma::uvec& front, std::uint64_t count) {
  const arma::uvec order = arma::stable_sort_index(arma::vec(population.CV.elem(front)));
  return front.elem(order.head(count));
}

}  // namespace

arma::mat generate_reference_directions(std::uint64_t n_obj, std::uint64_t n_points) {
  if (n_obj == 0) return {};
  std::uint64_t p = n_obj >= n_points ? 1 : 2;
  while (n_obj > 1 && p > 1 && count_directions(n_obj, p) < static_cast<double>(n_points)) ++p;

  arma::mat directions(static_cast<arma::uword>(count_directions(n_obj, p)), n_obj);
  std::vector<std::uint64_t> parts(n_obj);
  parts.back() = p;
  for (std::uint64_t row = 0; row < directions.n_rows; ++row) {
    for (std::uint64_t k = 0; k < n_obj; ++k) {
      directions(row, k) = static_cast<double>(parts[k]) / static_cast<double>(p);
    }
    // The next sharing in the order of a dictionary: the last objective that has parts hands one to the objective
    // before it, and the rest to the last of all.
    std::size_t last = n_obj - 1;
    while (last > 0 && parts[last] == 0) --last;
    if (last == 0) break;
    const std::uint64_t rest = parts[last] - 1;
    parts[last] = 0;
    ++parts[last - 1];
    parts.back() = rest;
  }
  return directions;
}

arma::mat unit_directions(const arma::mat& directions, double epsilon) {
  arma::mat units = directions;
  for (std::uint64_t j = 0; j < units.n_rows; ++j) {
    const double length = arma::norm(units.row(j));
    if (length > epsilon) {
      units.row(j) /= length;
    } else {
      units.row(j).zeros();
      units(j, 0) = 1.0;
    }
  }
  return units;
}

Normalization::Normalization(const arma::mat& F, double epsilon) : ideal(arma::min(F)), range(arma::max(F) - ideal) {
  range.transform([&](double width) { return width > epsilon ? width : 1.0; });
}

NicheAssignment associate(const arma::mat& F, const Normalization& normalization, const arma::mat& directions) {
  NicheAssignment assignment{arma::ivec(F.n_rows), arma::vec(F.n_rows)};
  const arma::mat axes = directions.t();
  for (std::uint64_t i = 0; i < F.n_rows; ++i) {
    const arma::vec f = arma::clamp((F.row(i) - normalization.ideal) / normalization.range, 0.0, arma::datum::inf).t();
    arma::sword niche = -1;
    double least = std::numeric_limits<double>::infinity();
    for (std::uint64_t j = 0; j < axes.n_cols; ++j) {
      const auto axis = axes.unsafe_col(j);
      const double distance = arma::norm(f - arma::dot(axis, f) * axis);
      if (distance >= least) continue;
      least = distance;
      niche = static_cast<arma::sword>(j);
    }
    assignment.niche[i] = niche;
    assignment.distance[i] = least;
  }
  return assignment;
}

Population environmental_selection(const Population& merged, const NonDominatedSorting& sorting,
                                   std::uint64_t n_survivors, const arma::mat& directions, RandomEngine& engine,
                                   double epsilon) {
  arma::uvec survivors;
  std::size_t f = 0;
  while (f < sorting.fronts.size() && survivors.n_elem + sorting.fronts[f].n_elem <= n_survivors) {
    survivors = arma::join_cols(survivors, sorting.fronts[f++]);
  }
  const std::uint64_t places = n_survivors - survivors.n_elem;
  if (f == sorting.fronts.size() || places == 0) return merged.at(survivors);

  const arma::uvec& last = sorting.fronts[f];
  if (!merged.feasible[last[0]]) {
    return merged.at(arma::join_cols(survivors, least_violating(merged, last, places)));
  }
  // Whoever is out of the running says nothing about the scale: an individual that failed may have huge objectives.
  const Normalization normalization(merged.F.rows(arma::join_cols(survivors, last)), epsilon);
  const arma::mat units = unit_directions(directions, epsilon);
  const NicheAssignment front = associate(merged.F.rows(last), normalization, units);
  Niching niching(associate(merged.F.rows(survivors), normalization, units), front, units.n_rows);
  const arma::uvec chosen(niching.choose(places, engine));
  return merged.at(arma::join_cols(survivors, last.elem(chosen)));
}

}  // namespace zelk
