#include "engine/simulations/curtailment/relief.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <span>

namespace zelk {

namespace {

struct Unit {
  std::size_t generator;
  double slope;  // of the overload, per MW
};

using Units = std::vector<Unit>;

class ReliefStep {
 public:
  ReliefStep(const Congestion& congestion, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
             Fleet& fleet, arma::vec& p)
      : roles_(roles), options_(options), fleet_(fleet), p_(p), need_(congestion.excess_at(p)) {
    for (auto slope = congestion.slopes->begin(); slope != congestion.slopes->end(); ++slope) {
      const auto i = slope.row();
      if (fleet.is_in_service[i] && std::abs(*slope) >= options.ptdf_threshold) units_.push_back({i, *slope});
    }
  }

  /// In bands of about the same effect, or bus by bus: first those that load the branch, then those that relieve it.
  double run() {
    if (options_.bag_buses) {
      relieve_in_bands(units_, options_.bag_pct);
    } else {
      const auto others = std::ranges::stable_partition(units_, [](const Unit& unit) { return unit.slope > 0.0; });
      relieve_in_bands({units_.begin(), others.begin()}, 0.0);
      relieve_in_bands(others, 0.0);
    }
    return need_ > no_power ? need_ : 0.0;
  }

 private:
  /// The most effective units come first, in bands whose effects differ by a share `width` of the largest at most.
  void relieve_in_bands(std::span<Unit> units, double width) {
    const auto effect = [](const Unit& unit) { return std::abs(unit.slope); };
    std::ranges::stable_sort(units, std::greater(), effect);
    while (!units.empty() && need_ > no_power) {
      const double least = (1.0 - width) * effect(units[0]);
      const auto next = std::ranges::find_if(units.subspan(1), [&](const Unit& unit) { return effect(unit) < least; });
      const std::span band(units.begin(), next);
      relieve(band);
      units = units.subspan(band.size());
    }
  }

  void relieve(std::span<const Unit> band) {
    Units loading, relieving;
    for (const Unit& unit : band) (unit.slope > 0.0 ? loading : relieving).push_back(unit);
    const double target = find_target(loading, relieving);
    double left = target;
    for (const Tier tier : {Tier::Conventional, Tier::SolarThermal, Tier::Renewable, Tier::LastResort}) {
      left -= move(loading, left, [&](std::size_t i) { return roles_[i].tier == tier ? way_down(i) : 0.0; });
      if (tier == Tier::Conventional && !options_.bag_buses) left -= switch_off_started(loading, left);
    }
    need_ -= target - left;
    const auto share_bus = [](const Unit& a, const Unit& b) { return a.slope == b.slope; };
    for (const auto bus : relieving | std::views::chunk_by(share_bus)) raise(bus);
  }

  /// How much of the overload the units of a band shall take off by going down.
  double find_target(const Units& loading, const Units& relieving) const {
    if (options_.within_band == "reduce_first") return need_;
    const double above = capacity(relieving, [&](std::size_t i) { return way_up(i); });
    if (options_.within_band == "alleviate_first") return std::max(need_ - above, 0.0);
    const double below = capacity(loading, [&](std::size_t i) { return way_down(i); });
    return below + above > 0.0 ? need_ * below / (below + above) : need_;
  }

  // MW by which a unit may still move.
  double way_down(std::size_t i) const { return std::min(std::max(fleet_.lowest[i], fleet_.least[i]) - p_[i], 0.0); }
  double way_up(std::size_t i) const { return std::max(fleet_.highest[i] - p_[i], 0.0); }

  /// What units take off the overload when each goes all its way.
  template <typename Way>
  double capacity(const auto& units, const Way& way) const {
    double capacity = 0.0;
    for (const Unit& unit : units) capacity -= unit.slope * way(unit.generator);
    return capacity;
  }

  /// Units go the same share of their ways, until they have taken `need` off the overload. Gives what they have.
  template <typename Way>
  double move(const auto& units, double need, const Way& way) {
    const double most = capacity(units, way);
    if (!(need > no_power && most > 0.0)) return 0.0;
    const double share = std::min(need / most, 1.0);
    for (const Unit& unit : units) change(unit.generator, share * way(unit.generator));
    return share * most;
  }

  /// What has been lowered isn't raised again.
  void change(std::size_t i, double power) {
    p_[i] += power;
    if (power < 0.0) fleet_.highest[i] = p_[i];
  }

  /// Units that an earlier relief has started.
  double switch_off_started(const Units& units, double need) {
    double relieved = 0.0;
    for (const auto& [i, slope] : units) {
      if (!(need - relieved > no_power)) break;
      if (fleet_.initial[i] != 0.0 || !(p_[i] > 0.0)) continue;
      relieved += slope * p_[i];
      change(i, -p_[i]);
    }
    return relieved;
  }

  /// Running units of a bus rise together, then others start one after the other.
  void raise(const auto& bus) {
    const auto runs = [&](std::size_t i) { return p_[i] != 0.0; };
    need_ -= move(bus, need_, [&](std::size_t i) { return runs(i) ? way_up(i) : 0.0; });
    for (const auto& [i, slope] : bus) {
      if (!(need_ > no_power)) return;
      if (runs(i) || !(way_up(i) > 0.0)) continue;
      const double power = std::min(std::max(need_ / -slope, fleet_.least[i]), way_up(i));
      change(i, power);
      need_ += slope * power;
    }
  }

  const std::vector<GeneratorRole>& roles_;
  const CurtailmentOptions& options_;
  Fleet& fleet_;
  arma::vec& p_;
  Units units_;
  double need_;
};

}  // namespace

double relieve(const Congestion& congestion, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
               Fleet& fleet, arma::vec& p) {
  return ReliefStep(congestion, roles, options, fleet, p).run();
}

}  // namespace zelk
