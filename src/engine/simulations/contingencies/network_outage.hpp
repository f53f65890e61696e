#pragma once

// The linear network after branches K have failed, by solves in the intact one. With X = Bbus⁻¹, the column a_k of A
// that has 1 at F(k) and -1 at T(k), and G = diag(1/b) - Aᵀ X A:
//
//     θ = X P + X A G⁻¹ Aᵀ X P
//
// A branch that carried f and fails is a power f that enters at F and leaves at T of the network without it.
//
// Where K holds an island together G is singular: the island falls into parts. Then just enough branches of K stay in
// the equations to tie the parts together. As long as the powers of each part balance they carry nothing.
// See Alsaç, Stott and Tinney, "Sparsity-Oriented Compensation Methods for Modified Network Solutions", 1983.

#include "engine/simulations/contingencies/linear_network.hpp"

namespace zelk {

class NetworkOutage {
 public:
  arma::uvec branches;            // K: those of the given ones that conduct
  std::vector<arma::uvec> parts;  // the buses of each part, where islands fall apart

  /// Refers to the network.
  NetworkOutage(const LinearNetwork& network, const arma::uvec& branches);

  /// False when the branches that are left join their buses too weakly for an answer with many digits.
  bool is_accurate() const { return is_accurate_; }

  /// The angles for each column of powers. Where islands have fallen apart, the powers of every part without a
  /// reference of the intact network have to balance.
  arma::mat angles(const arma::mat& P) const { return from_intact(network_.angles(P)); }
  /// The same, from the angles that the powers lead to in the intact network.
  arma::mat from_intact(arma::mat angles) const;

  /// Change of the flows on some branches per power that enters at each bus and leaves at the references of the intact
  /// network: a column for each. Where islands have fallen apart, only differences within the part of the branch mean
  /// something.
  arma::mat sensitivity(const arma::uvec& branches) const;

  /// The powers that the outage of each branch amounts to, per unit that it carried.
  arma::mat lost_transfers() const;
  /// The angles for them, where no island has fallen apart.
  arma::mat transfer_angles() const;

 private:
  void find_parts();
  void take_out(const arma::uvec& removed);

  const LinearNetwork& network_;
  arma::uvec removed_;  // K without the ties
  arma::mat X_;         // angles for the ends of the removed branches
  arma::mat G_inverse_;
  bool is_accurate_ = true;
};

}  // namespace zelk
