/*
 * Sorts the buses into one index set per type, which solvers use to pick their equations and
 * unknowns. Given the powers as well, it first turns a PV bus into the slack if there is none, and
 * then builds the sets from the changed types. A solver that moves buses later replaces whole
 * sets.
 */
#include "engine/compiler/simulation_indices.hpp"

#include <algorithm>
#include <iostream>
#include <stdexcept>

#include "engine/compiler/bus_types.hpp"

namespace zelk {

namespace {

template <typename Condition>
arma::uvec buses_where(const std::vector<BusMode>& types, Condition&& holds) {
  std::vector<arma::uword> buses;
  for (std::size_t i = 0; i < types.size(); ++i) {
    if (holds(types[i])) buses.push_back(i);
  }
  return buses;
}

arma::uvec buses_of_type(const std::vector<BusMode>& types, BusMode wanted) {
  return buses_where(types, [&](BusMode type) { return type == wanted; });
}

/// The types, with a slack bus if a PV bus can become it.
std::vector<BusMode> promote_slack(const arma::vec& P, std::vector<BusMode> types) {
  // The choice below reads a power for each bus position, so the lengths have to agree.
  if (P.n_elem != types.size()) throw std::invalid_argument("Each bus needs one power and one type");
  const arma::uvec pv = buses_of_type(types, BusMode::PV);
  // Without a PV bus nothing is promoted, and `vd` can end up empty.
  if (pv.empty() || std::ranges::contains(types, BusMode::Slack)) return types;
  // With powers 0.5, 2 and 1 at two PV buses and a PQ bus, the second bus becomes slack.
  types[*strongest_source(pv, Bits(types.size(), true), P)] = BusMode::Slack;
  return types;
}

}  // namespace

SimulationIndices::SimulationIndices(const arma::vec& P, const std::vector<BusMode>& bus_types)
    : SimulationIndices(promote_slack(P, bus_types)) {}

SimulationIndices::SimulationIndices(std::vector<BusMode> bus_types) : types(std::move(bus_types)) {
  // Checks before any set is filled, since a number cast to BusMode need not be a type. The test
  // relies on PQ being the lowest and P the highest enumerator.
  for (const BusMode type : types) {
    if (type < BusMode::PQ || type > BusMode::P) {
      std::cerr << "SimulationIndices::SimulationIndices -> Trying to set an unknown Bus type..."
                << static_cast<int>(type) << "\n";
      throw std::runtime_error("BusMode to string failed");  // Promise: both texts
    }
  }
  // Types Slack, PQ, PV give vd = {0}, pq = {1}, pv = {2} and no_slack = {1, 2}.
  vd = buses_of_type(types, BusMode::Slack);
  pv = buses_of_type(types, BusMode::PV);
  pq = buses_of_type(types, BusMode::PQ);
  pqv = buses_of_type(types, BusMode::PQV);
  p = buses_of_type(types, BusMode::P);
  no_slack = buses_where(types, [](BusMode type) { return type != BusMode::Slack; });
}

// The sets replace the old ones entirely. `vd`, `no_slack` and `types` keep what the constructor
// gave them.
void SimulationIndices::update_bus_types(arma::uvec pq, arma::uvec pv, arma::uvec pqv, arma::uvec p) {
  update_bus_types(std::move(pq), std::move(pv));
  this->pqv = std::move(pqv);
  this->p = std::move(p);
}

void SimulationIndices::update_bus_types(arma::uvec pq, arma::uvec pv) {
  this->pq = std::move(pq);
  this->pv = std::move(pv);
}

}  // namespace zelk
