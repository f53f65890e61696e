#include "engine/simulations/curtailment/relief.hpp"

#include <algorithm>
#include <cmath>
#include <map>

namespace zelk {

namespace {

using Buses = std::vector<arma::uword>;

class ReliefStep {
 public:
  ReliefStep(const Congestion& congestion, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
             Fleet& fleet)
      : congestion_(congestion),
        roles_(roles),
        options_(options),
        fleet_(fleet),
        need_(congestion.size_at(fleet.p) - congestion.limit) {
    std::map<std::pair<arma::sword, double>, Units> buses;
    for (auto effect = congestion.slopes->begin(); effect != congestion.slopes->end(); ++effect) {
      const auto i = effect.row();
      if (fleet.is_in_service[i]) buses[{fleet.bus[i], *effect}].push_back(i);
    }
    effects_.set_size(buses.size());
    for (auto& [bus, units] : buses) {
      effects_[units_.size()] = bus.second;
      units_.push_back(std::move(units));
    }
  }

  double run() {
    options_.bag_buses ? relieve_in_bands() : relieve_bus_by_bus();
    constexpr double nothing = 1e-9;
    return need_ > nothing ? need_ : 0.0;
  }

 private:
  using Units = std::vector<std::size_t>;

  template <typename Condition>
  Units select(const Buses& buses, Condition&& condition) const {
    Units selected;
    for (const auto bus : buses) std::ranges::copy_if(units_[bus], std::back_inserter(selected), condition);
    return selected;
  }

  void lower(std::size_t unit, double power) {
    if (power == 0.0) return;
    fleet_.p[unit] -= power;
    fleet_.is_touched[unit] = true;
  }

  // Lowering

  /// What units take off the overload when they go down to their minimum.
  double capacity_below(const Units& units) const {
    double capacity = 0.0;
    for (const auto i : units) capacity += fleet_.headroom_below(i) * (*congestion_.slopes)[i];
    return capacity;
  }

  /// Lowers the units of a tier alike until they have taken `need` off the overload. Gives what they have.
  double lower_tier(const Buses& buses, Tier tier, double need) {
    const Units units = select(buses, [&](std::size_t i) { return roles_[i].tier == tier; });
    const double capacity = capacity_below(units);
    if (!(need > 0.0) || !(capacity > 0.0)) return 0.0;
    const double share = std::min(need / capacity, 1.0);
    for (const auto i : units) lower(i, share * fleet_.headroom_below(i));
    return share * capacity;
  }

  /// Units that an earlier relief has started go first of all that is not conventional.
  void switch_off_started(arma::uword bus) {
    for (const auto i : units_[bus]) {
      if (!(need_ > 0.0)) return;
      if (!fleet_.is_started[i] || !(fleet_.p[i] > 0.0)) continue;
      need_ -= fleet_.p[i] * effects_[bus];
      lower(i, fleet_.p[i]);
    }
  }

  // Raising

  /// MW by which a unit may rise.
  double headroom_above(std::size_t i) const {
    return fleet_.is_touched[i] ? 0.0 : std::max(0.0, fleet_.top(i, roles_[i], options_) - fleet_.p[i]);
  }

  /// Running units rise together, then others start one after the other.
  void raise(arma::uword bus) {
    const double effect = std::abs(effects_[bus]);
    Units running = select({bus}, [&](std::size_t i) { return headroom_above(i) > 0.0; });
    const auto stopped = std::ranges::stable_partition(running, [&](std::size_t i) { return fleet_.p[i] != 0.0; });
    const Units to_start(stopped.begin(), stopped.end());
    running.erase(stopped.begin(), stopped.end());

    double capacity = 0.0;
    for (const auto i : running) capacity += headroom_above(i) * effect;
    if (capacity > 0.0) {
      const double share = std::min(need_ / capacity, 1.0);
      for (const auto i : running) fleet_.p[i] += share * headroom_above(i);
      need_ -= share * capacity;
    }
    for (const auto i : to_start) {
      if (!(need_ > 0.0)) return;
      const double power = std::min(std::max(need_ / effect, fleet_.pmin[i]), headroom_above(i));
      fleet_.is_started[i] = true;
      fleet_.p[i] += power;
      need_ -= power * effect;
    }
  }

  // Bus by bus

  void relieve_bus_by_bus() {
    const Buses buses = arma::conv_to<Buses>::from(arma::stable_sort_index(effects_, "descend"));
    for (const auto bus : buses) {
      if (!(need_ > 0.0) || !(effects_[bus] >= options_.ptdf_threshold)) break;
      need_ -= lower_tier({bus}, Tier::Conventional, need_);
      switch_off_started(bus);
      for (const Tier tier : {Tier::SolarThermal, Tier::Renewable, Tier::LastResort}) {
        need_ -= lower_tier({bus}, tier, need_);
      }
    }
    for (auto bus = buses.rbegin(); bus != buses.rend(); ++bus) {
      if (!(need_ > 0.0) || !(effects_[*bus] <= -options_.ptdf_threshold)) break;
      raise(*bus);
    }
  }

  // In bands of buses that have about the same effect

  std::vector<Buses> find_bands() const {
    const arma::vec sizes = arma::abs(effects_);
    std::vector<Buses> bands;
    double largest = 0.0;
    for (const auto bus : arma::uvec(arma::stable_sort_index(sizes, "descend"))) {
      if (sizes[bus] < options_.ptdf_threshold || sizes[bus] == 0.0) break;
      if (bands.empty() || sizes[bus] < (1.0 - options_.bag_pct) * largest) {
        bands.emplace_back();
        largest = sizes[bus];
      }
      bands.back().push_back(bus);
    }
    return bands;
  }

  void relieve_in_bands() {
    for (const Buses& band : find_bands()) {
      if (!(need_ > 0.0)) return;
      Buses loading, relieving;
      for (const auto bus : band) (effects_[bus] > 0.0 ? loading : relieving).push_back(bus);
      std::ranges::stable_sort(relieving, {}, [&](auto bus) { return effects_[bus]; });

      const double target = reduction_target(loading, relieving);
      double left = target;
      for (const Tier tier : {Tier::Conventional, Tier::SolarThermal, Tier::Renewable, Tier::LastResort}) {
        left -= lower_tier(loading, tier, left);
      }
      need_ -= target - left;
      for (const auto bus : relieving) {
        if (need_ > 0.0) raise(bus);
      }
    }
  }

  /// How much of the overload the units of a band shall take off by going down.
  double reduction_target(const Buses& loading, const Buses& relieving) const {
    if (options_.within_band == "reduce_first") return need_;
    double above = 0.0;
    for (const auto bus : relieving) {
      for (const auto i : units_[bus]) above += headroom_above(i) * std::abs(effects_[bus]);
    }
    if (options_.within_band == "alleviate_first") return std::max(need_ - above, 0.0);
    const double below = capacity_below(select(loading, [&](std::size_t i) { return roles_[i].tier != Tier::Never; }));
    return below + above > 0.0 ? need_ * below / (below + above) : need_;
  }

  const Congestion& congestion_;
  const std::vector<GeneratorRole>& roles_;
  const CurtailmentOptions& options_;
  Fleet& fleet_;
  // Of each bus. Units that an outage takes a part of count as another bus, as they have less effect.
  arma::vec effects_;
  std::vector<Units> units_;
  double need_;
};

}  // namespace

double relieve(const Congestion& congestion, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
               Fleet& fleet) {
  return ReliefStep(congestion, roles, options, fleet).run();
}

}  // namespace zelk
