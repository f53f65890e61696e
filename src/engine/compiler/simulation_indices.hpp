#pragma once

#include <armadillo>
#include <vector>

#include "engine/core/enumerations.hpp"

namespace zelk {

/// The buses of a circuit by type, each set ascending.
struct SimulationIndices {
  arma::uvec pq;
  arma::uvec pv;
  arma::uvec pqv;
  arma::uvec p;
  arma::uvec vd;               // slack
  arma::uvec no_slack;         // all the others
  std::vector<BusMode> types;  // with the bus that became slack for want of one

  SimulationIndices() = default;
  explicit SimulationIndices(std::vector<BusMode> bus_types);
  /// Without a slack bus the PV bus with the most power `P` becomes it.
  SimulationIndices(const arma::vec& P, const std::vector<BusMode>& bus_types);

  // A solver has moved buses between the sets.
  void update_bus_types(arma::uvec pq, arma::uvec pv, arma::uvec pqv, arma::uvec p);
  void update_bus_types(arma::uvec pq, arma::uvec pv);
};

}  // namespace zelk
