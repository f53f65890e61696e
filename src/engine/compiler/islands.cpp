#include <format>
#include <stdexcept>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/field_operations.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

namespace {

constexpr arma::sword no_island = -1;

/// The elements of one record, gathered by island.
struct ElementsByIsland {
  std::vector<std::size_t> first;
  std::vector<arma::uword> elements;

  /// `island_of` gives the island of an element, or `no_island`.
  template <typename IslandOf>
  ElementsByIsland(std::size_t n_islands, std::size_t nelm, IslandOf&& island_of) : first(n_islands + 1) {
    std::vector<arma::sword> island(nelm);
    for (std::size_t k = 0; k < nelm; ++k) {
      island[k] = island_of(k);
      if (island[k] != no_island) ++first[island[k] + 1];
    }
    for (std::size_t i = 0; i < n_islands; ++i) first[i + 1] += first[i];
    elements.resize(first.back());
    std::vector<std::size_t> next = first;
    for (std::size_t k = 0; k < nelm; ++k) {
      if (island[k] != no_island) elements[next[island[k]]++] = k;
    }
  }

  arma::uvec operator[](std::size_t island) const {
    return {elements.data() + first[island], first[island + 1] - first[island]};
  }
};

/// Cuts a circuit into islands. Every record is read once, however many islands there are.
class IslandCutter {
 public:
  IslandCutter(const NumericalCircuit& whole, const std::vector<arma::uvec>& islands, Logger& logger)
      : whole_(whole),
        islands_(islands),
        logger_(logger),
        island_of_bus_(whole.bus_data.nbus, arma::fill::value(no_island)),
        new_bus_(locate_buses()),
        branches_(between_buses(whole.passive_branch_data)),
        hvdc_(between_buses(whole.hvdc_data)),
        vsc_(between_buses(whole.vsc_data)),
        generators_(at_buses(whole.generator_data)),
        batteries_(at_buses(whole.battery_data)),
        loads_(at_buses(whole.load_data)),
        shunts_(at_buses(whole.shunt_data)),
        parted_(whole.bus_data.nbus) {
    find_parted_buses(whole.generator_data);
    find_parted_buses(whole.battery_data);
    find_parted_buses(whole.shunt_data);
  }

  NumericalCircuit cut(std::size_t i) const {
    NumericalCircuit island;
    island.Sbase = whole_.Sbase;
    island.t_idx = whole_.t_idx;
    const auto new_bus = [&](arma::sword bus) -> arma::sword {
      return island_of_bus_[bus] == static_cast<arma::sword>(i) ? new_bus_[bus] : -1;
    };
    const auto take = [&](const auto& record, const arma::uvec& elements, auto& part) {
      part.nbus = islands_[i].n_elem;
      slice(record, elements, new_bus, part);
    };
    take(whole_.bus_data, islands_[i], island.bus_data);
    take(whole_.active_branch_data, branches_[i], island.active_branch_data);
    take(whole_.passive_branch_data, branches_[i], island.passive_branch_data);
    take(whole_.hvdc_data, hvdc_[i], island.hvdc_data);
    take(whole_.vsc_data, vsc_[i], island.vsc_data);
    take(whole_.generator_data, generators_[i], island.generator_data);
    take(whole_.battery_data, batteries_[i], island.battery_data);
    take(whole_.load_data, loads_[i], island.load_data);
    take(whole_.shunt_data, shunts_[i], island.shunt_data);
    island.active_branch_data.any_pf_control = whole_.active_branch_data.any_pf_control;
    report_lost_buses(island.vsc_data);
    if (any_parted_) renew_bus_types(island, select(parted_, islands_[i]));
    return island;
  }

 private:
  arma::ivec locate_buses() {
    arma::ivec new_bus(whole_.bus_data.nbus, arma::fill::value(arma::sword{-1}));
    for (std::size_t i = 0; i < islands_.size(); ++i) {
      for (std::size_t b = 0; b < islands_[i].n_elem; ++b) {
        const arma::uword bus = islands_[i][b];
        if (island_of_bus_(bus) != no_island) {
          throw std::invalid_argument(std::format("Bus {} cannot stand in an island twice", bus));
        }
        island_of_bus_[bus] = i;
        new_bus[bus] = b;
      }
    }
    return new_bus;
  }

  arma::sword island_of(arma::sword bus) const { return bus < 0 ? no_island : island_of_bus_[bus]; }

  ElementsByIsland between_buses(const BranchParentData& elements) const {
    return {islands_.size(), elements.nelm, [&](std::size_t k) {
              const arma::sword island = island_of(elements.F[k]);
              const bool inside = elements.active[k] && elements.F[k] != elements.T[k];
              return inside && island == island_of(elements.T[k]) ? island : no_island;
            }};
  }

  template <typename Injections>
  ElementsByIsland at_buses(const Injections& elements) const {
    return {islands_.size(), elements.nelm,
            [&](std::size_t k) { return elements.active[k] ? island_of(elements.bus_idx[k]) : no_island; }};
  }

  /// A unit that held the voltage of a bus in another island holds that of its own bus from now on.
  template <typename Units>
  void find_parted_buses(const Units& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      const arma::sword own = units.bus_idx[k];
      const arma::sword target = units.controllable_bus_idx[k];
      if (!units.active[k] || !units.controllable[k] || own < 0 || target < 0) continue;
      if (whole_.bus_data.bus_types[own] != BusMode::P || island_of(own) == island_of(target)) continue;
      parted_[own] = parted_[target] = any_parted_ = true;
    }
  }

  void report_lost_buses(const VscData& vsc) const {
    for (const auto bus : {&VscData::F_dcn, &VscData::control1_bus_idx, &VscData::control2_bus_idx}) {
      for (std::size_t k = 0; k < vsc.nelm; ++k) {
        if ((vsc.*bus)[k] < 0 && (whole_.vsc_data.*bus)[vsc.original_idx[k]] >= 0) {
          logger_.add_error(std::format("Branch {} is connected to a disconnected node", k), "-1");
        }
      }
    }
  }

  const NumericalCircuit& whole_;
  const std::vector<arma::uvec>& islands_;
  Logger& logger_;
  arma::ivec island_of_bus_;
  arma::ivec new_bus_;  // position of each bus in its island
  ElementsByIsland branches_;
  ElementsByIsland hvdc_;
  ElementsByIsland vsc_;
  ElementsByIsland generators_;
  ElementsByIsland batteries_;
  ElementsByIsland loads_;
  ElementsByIsland shunts_;
  Bits parted_;
  bool any_parted_ = false;
};

}  // namespace

NumericalCircuit NumericalCircuit::get_island(const arma::uvec& bus_idx, Logger& logger) const {
  check();
  const std::vector<arma::uvec> island{bus_idx};
  return IslandCutter(*this, island, logger).cut(0);
}

std::generator<NumericalCircuit> NumericalCircuit::islands(Logger& logger, bool ignore_single_node_islands,
                                                           bool consider_hvdc_as_island_links) const {
  auto buses = find_islands(get_adjacency(consider_hvdc_as_island_links), bus_data.active);
  if (ignore_single_node_islands) std::erase_if(buses, [](const arma::uvec& island) { return island.n_elem == 1; });
  const IslandCutter cutter(*this, buses, logger);
  for (std::size_t i = 0; i < buses.size(); ++i) co_yield cutter.cut(i);
}

std::vector<NumericalCircuit> NumericalCircuit::split_into_islands(Logger& logger, bool ignore_single_node_islands,
                                                                   bool consider_hvdc_as_island_links) const {
  std::vector<NumericalCircuit> circuits;
  for (NumericalCircuit&& island : islands(logger, ignore_single_node_islands, consider_hvdc_as_island_links)) {
    circuits.push_back(std::move(island));
  }
  return circuits;
}

}  // namespace zelk
