#pragma once

// The DC approximation of a circuit: powers P enter the buses, and each branch carries what the angles across it ask
// for.
//
//     Bbus θ = P,   flow_k = b_k (θ_F - θ_T),   θ = 0 at the reference buses
//
// Phase shifts are left out: they move the flows, and not how the flows follow the powers.

#include <atomic>
#include <memory>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/core/pool.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

/// Solves with one matrix from any number of threads. Each works with factors of its own, made when they are needed.
class SharedLu {
 public:
  explicit SharedLu(arma::sp_mat A);

  /// False when the matrix is singular: then there is nothing to solve.
  bool is_regular() const { return is_regular_; }
  arma::mat solve(arma::mat B) const;

 private:
  arma::sp_mat A_;
  mutable Pool<SparseLu<double>> factors_;
  std::atomic<bool> is_regular_ = true;
};

/// Whether something holds the angle of a bus, or the voltage of one in a DC grid.
bool stands_still(const BusData& buses, std::size_t i);

/// A circuit's islands, factorised once. It is only read afterwards, by any number of threads. What an island without a
/// slack bus would carry is unknown: its branches count as carrying nothing, and the log names the reason.
class LinearNetwork {
 public:
  struct Island {
    arma::uvec buses;  // ascending
    arma::uvec references;
    arma::uvec free;  // the others
    std::unique_ptr<const SharedLu> lu;
  };

  std::vector<Island> islands;
  arma::ivec island_of_bus;  // -1: none that is solved
  arma::vec b;               // per radian, per unit; 0 where a branch does not conduct
  arma::uvec F;              // buses of the branches that conduct
  arma::uvec T;
  std::vector<BusMode> types;  // with the slack buses that islands have chosen for want of one
  Logger logger;

  /// Converters take no part in the flows. Where AC and DC sides meet in one, a weak coupling ties their angles: of
  /// 0.01, or with `converters_as_setpoint` false the droop of those that follow the angles.
  explicit LinearNetwork(const NumericalCircuit& nc, bool converters_as_setpoint = false);

  /// The same islands, branches and references: without couplings at converters the same in all.
  bool operator==(const LinearNetwork& other) const;

  /// The angles for each column of powers. References take up what is missing.
  arma::mat angles(const arma::mat& P) const;

  /// The branches' flows for each column of angles, in the unit of the powers.
  arma::mat flows(const arma::mat& angles) const;

  /// How the sum of the flows with these weights follows each angle, for each column of weights.
  arma::mat gradient(const arma::mat& weights) const;

 private:
  void add(const NumericalCircuit& island, bool converters_as_setpoint);
};

}  // namespace zelk
