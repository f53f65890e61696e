#include "engine/simulations/contingencies/network_outage.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zelk {

namespace {

constexpr double nearly_singular = 1e-6;

/// Aᵀ θ for the branches' columns of A.
arma::mat across(const LinearNetwork& network, const arma::uvec& branches, const arma::mat& angles) {
  return angles.rows(network.F.elem(branches)) - angles.rows(network.T.elem(branches));
}

arma::mat end_powers(const LinearNetwork& network, const arma::uvec& branches) {
  arma::mat A(network.island_of_bus.n_elem, branches.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < branches.n_elem; ++i) {
    A(network.F[branches[i]], i) += 1.0;
    A(network.T[branches[i]], i) -= 1.0;
  }
  return A;
}

/// Sets that unite.
class Sets {
 public:
  explicit Sets(std::size_t n) : parent_(n) { std::iota(parent_.begin(), parent_.end(), std::size_t{0}); }
  std::size_t find(std::size_t i) {
    while (parent_[i] != i) i = parent_[i] = parent_[parent_[i]];
    return i;
  }
  /// False when they were one already.
  bool unite(std::size_t i, std::size_t j) {
    i = find(i);
    j = find(j);
    parent_[i] = j;
    return i != j;
  }

 private:
  std::vector<std::size_t> parent_;
};

}  // namespace

NetworkOutage::NetworkOutage(const LinearNetwork& network, const arma::uvec& given) : network_(network) {
  branches = arma::unique(given);
  branches = branches.elem(arma::find(network.b.elem(branches)));
  take_out(branches);
  if (is_accurate_) return;
  find_parts();
}

/// Prepares the solves without these branches.
void NetworkOutage::take_out(const arma::uvec& removed) {
  removed_ = removed;
  is_accurate_ = true;
  if (removed.is_empty()) return;
  X_ = network_.angles(end_powers(network_, removed));
  // Scaled by b, so that 1 is a branch beside infinitely strong ones and 0 one that stands alone.
  const arma::vec b = network_.b.elem(removed);
  const arma::mat scaled = arma::eye(b.n_elem, b.n_elem) - arma::diagmat(b) * across(network_, removed, X_);
  is_accurate_ = arma::inv(G_inverse_, scaled) && arma::norm(G_inverse_, "inf") < 1.0 / nearly_singular;
  if (is_accurate_) G_inverse_ *= arma::diagmat(b);
}

void NetworkOutage::find_parts() {
  const std::size_t nbus = network_.island_of_bus.n_elem;
  Sets joined(nbus);
  arma::uvec is_out(network_.b.n_elem, arma::fill::zeros);
  is_out.elem(branches).ones();
  for (std::size_t k = 0; k < network_.b.n_elem; ++k) {
    if (network_.b[k] != 0.0 && !is_out[k]) joined.unite(network_.F[k], network_.T[k]);
  }

  // The references stand still, each part that has one by itself.
  Sets tied = joined;
  for (const LinearNetwork::Island& island : network_.islands) {
    for (const auto bus : island.references) tied.unite(bus, island.references[0]);
  }
  std::vector<arma::uword> removed;
  std::vector<arma::uword> split;
  for (const auto k : branches) {
    if (joined.find(network_.F[k]) != joined.find(network_.T[k]))
      split.push_back(network_.island_of_bus[network_.F[k]]);
    if (!tied.unite(network_.F[k], network_.T[k])) removed.push_back(k);
  }
  if (split.empty()) return;

  for (const auto island : arma::uvec(arma::unique(arma::uvec(split)))) {
    std::vector<arma::uword> roots;
    std::vector<std::vector<arma::uword>> buses;
    for (const auto bus : network_.islands[island].buses) {
      const std::size_t root = joined.find(bus);
      const auto part = std::ranges::find(roots, root) - roots.begin();
      if (part == static_cast<std::ptrdiff_t>(roots.size())) {
        roots.push_back(root);
        buses.emplace_back();
      }
      buses[part].push_back(bus);
    }
    parts.insert(parts.end(), buses.begin(), buses.end());
  }
  take_out(removed);
}

arma::mat NetworkOutage::from_intact(arma::mat angles) const {
  if (!removed_.is_empty()) angles += X_ * (G_inverse_ * across(network_, removed_, angles));
  return angles;
}

// The matrix of the network is symmetric, so its rows follow as its columns do.
arma::mat NetworkOutage::sensitivity(const arma::uvec& branches) const {
  return angles(end_powers(network_, branches) * arma::diagmat(network_.b.elem(branches)));
}

arma::mat NetworkOutage::lost_transfers() const { return end_powers(network_, branches); }

// X A + X A G⁻¹ Aᵀ X A = X A G⁻¹ (G + Aᵀ X A) = X A G⁻¹ diag(1/b)
arma::mat NetworkOutage::transfer_angles() const {
  if (removed_.is_empty()) return arma::mat(network_.island_of_bus.n_elem, 0);
  return X_ * (G_inverse_ * arma::diagmat(1.0 / network_.b.elem(removed_)));
}

}  // namespace zelk
