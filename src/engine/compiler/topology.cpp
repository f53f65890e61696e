// Which buses belong together, by closed switches and by connection.

#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "engine/compiler/field_operations.hpp"
#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

namespace {

/// The adjacency A = Cᵀ C of elements with the incidence C: each adds 1 at (F, F), (F, T), (T, F) and (T, T).
class Links {
 public:
  void add(const BranchParentData& elements, const Flags& joining) {
    for (std::size_t k = 0; k < elements.nelm; ++k) {
      if (!joining[k]) continue;
      F_.push_back(elements.F[k]);
      T_.push_back(elements.T[k]);
    }
  }

  arma::SpMat<std::int32_t> adjacency(std::uint64_t nbus) const {
    const Flags one(F_.size(), arma::fill::ones);
    return build_bus_matrix<std::int32_t>(nbus, {.F = F_, .T = T_}, one, one, one, one);
  }

 private:
  std::vector<arma::uword> F_;
  std::vector<arma::uword> T_;
};

/// Among buses that become one, the one with the most control gives the type.
int control_rank(const BusData& buses, std::size_t i) {
  const bool q = buses.is_q_controlled[i];
  if (buses.is_va_controlled[i]) return buses.is_vm_controlled[i] ? 6 : 5;
  if (buses.is_vm_controlled[i]) return q ? 3 : 4;
  return buses.is_p_controlled[i] && !q ? 2 : 1;
}

std::size_t leading_bus(const BusData& buses, const arma::uvec& group) {
  std::size_t leader = group[0];
  for (const arma::uword bus : group) {
    const int rank = control_rank(buses, bus);
    const int best = control_rank(buses, leader);
    const bool holds_voltage = rank == 3 || rank == 4 || rank == 6;
    const bool higher = std::abs(buses.Vbus[bus]) > std::abs(buses.Vbus[leader]);
    if (rank > best || (rank == best && holds_voltage && higher)) leader = bus;
  }
  return leader;
}

/// Lets the first bus of the group stand for all of them.
void merge_group(BusData& buses, const arma::uvec& group) {
  const std::size_t first = group[0];
  const std::size_t leader = leading_bus(buses, group);
  buses.bus_types[first] = buses.bus_types[leader];
  buses.Vbus[first] = buses.Vbus[leader];
  for (Bits* flags :
       {&buses.is_p_controlled, &buses.is_q_controlled, &buses.is_va_controlled, &buses.is_vm_controlled}) {
    (*flags)[first] = (*flags)[leader];
  }
  for (std::size_t i = 1; i < group.n_elem; ++i) {
    const std::size_t bus = group[i];
    buses.active[bus] = 0;
    for_each_field<BusData>([&]<typename F>(const F& field) {
      if constexpr (F::holds == Holds::BusTotals) {
        auto& totals = buses.*field.column;
        totals[first] += totals[bus];
        totals[bus] = 0.0;
      }
    });
  }
}

/// Where a unit holds the voltage of another bus, its own bus is of type P and the other of type PQV: the reactive
/// power of the one serves the voltage of the other. Merging can part such a pair, and the equations would no longer be
/// as many as the unknowns.
void settle_remote_controls(NumericalCircuit& circuit, const std::vector<std::int64_t>& merged_into) {
  BusData& buses = circuit.bus_data;
  Bits merged(buses.nbus);
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    if (merged_into[i] != static_cast<std::int64_t>(i)) merged[merged_into[i]] = true;
  }
  struct RemoteControl {
    std::size_t own;
    std::size_t target;
    bool merged;
  };
  std::vector<RemoteControl> remote;
  const auto collect = [&](const auto& units) {
    for (std::size_t i = 0; i < units.nelm; ++i) {
      const auto own = units.bus_idx[i];
      const auto target = units.controllable_bus_idx[i];
      if (!units.active[i] || !units.controllable[i] || own < 0 || target < 0 || own == target) continue;
      const std::size_t new_own = merged_into[own];
      const std::size_t new_target = merged_into[target];
      if (new_own != new_target) {
        remote.push_back({new_own, new_target, merged[new_own] || merged[new_target]});
      } else if (buses.bus_types[new_own] != BusMode::Slack) {
        buses.set_type(new_own, BusMode::PV);
      }
    }
  };
  collect(circuit.generator_data);
  collect(circuit.battery_data);
  collect(circuit.shunt_data);

  Bits served(buses.nbus);
  for (const auto& [own, target, merged] : remote) {
    if (buses.bus_types[own] != BusMode::P) continue;
    if (merged && buses.bus_types[target] == BusMode::Slack) {
      buses.set_type(own, BusMode::PV);
    } else {
      served[target] = true;
      if (merged) buses.set_type(target, BusMode::PQV);
    }
  }
  for (const auto& [own, target, merged] : remote) {
    if (merged && !served[target] && buses.bus_types[target] == BusMode::PQV) buses.set_type(target, BusMode::PQ);
  }
}

}  // namespace

arma::SpMat<std::int32_t> NumericalCircuit::get_adjacency(bool consider_hvdc_as_island_links) const {
  check();
  Links links;
  links.add(passive_branch_data, get_conducting_branches());
  links.add(vsc_data, get_joining_elements(vsc_data));
  if (consider_hvdc_as_island_links) links.add(hvdc_data, get_joining_elements(hvdc_data));
  return links.adjacency(bus_data.nbus);
}

std::vector<arma::uvec> find_islands(const arma::SpMat<std::int32_t>& adjacency, const Flags& bus_active) {
  std::vector<arma::uvec> islands;
  Bits visited(bus_active.n_elem);
  std::vector<arma::uword> island;
  for (arma::uword start = 0; start < bus_active.n_elem; ++start) {
    if (visited[start] || !bus_active[start]) continue;
    island.assign(1, start);
    visited[start] = true;
    for (std::size_t i = 0; i < island.size(); ++i) {
      const arma::uword bus = island[i];
      for (arma::uword entry = adjacency.col_ptrs[bus]; entry < adjacency.col_ptrs[bus + 1]; ++entry) {
        const arma::uword neighbour = adjacency.row_indices[entry];
        if (visited[neighbour] || !bus_active[neighbour]) continue;
        visited[neighbour] = true;
        island.push_back(neighbour);
      }
    }
    std::ranges::sort(island);
    islands.emplace_back(island);
  }
  return islands;
}

int NumericalCircuit::process_reducible_branches() {
  check();
  Flags closed = get_conducting_branches();
  for (std::size_t k = 0; k < closed.n_elem; ++k) closed[k] *= passive_branch_data.reducible[k];
  const int n_closed = arma::accu(closed);
  if (n_closed == 0) return 0;

  Links links;
  links.add(passive_branch_data, closed);
  std::vector<std::int64_t> merged_into(bus_data.nbus);
  std::iota(merged_into.begin(), merged_into.end(), 0);
  std::unordered_map<arma::sword, arma::sword> whole_circuit;
  for (const arma::uvec& group : find_islands(links.adjacency(bus_data.nbus), bus_data.active)) {
    if (group.n_elem < 2) continue;
    for (const arma::uword bus : group) {
      merged_into[bus] = group[0];
      whole_circuit[bus_data.original_idx[bus]] = bus_data.original_idx[group[0]];
    }
    merge_group(bus_data, group);
  }
  settle_remote_controls(*this, merged_into);

  for_each_record([&](const auto& record) { remap_buses(this->*record.data, merged_into); });
  translate_positions(active_branch_data.tap_controlled_buses, [&](arma::sword bus) {
    const auto moved = whole_circuit.find(bus);
    return moved == whole_circuit.end() ? bus : moved->second;
  });

  if (branches_reduced) {
    for (auto& bus : bus_map) bus = merged_into[bus];
  } else {
    bus_map = std::move(merged_into);
  }
  branches_reduced = true;
  return n_closed;
}

}  // namespace zelk
