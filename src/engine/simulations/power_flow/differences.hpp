#pragma once

#include <armadillo>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

namespace zelk {

/// Buses in groups, whose values are known beside each other. A group with a given value keeps it.
class Differences {
 public:
  explicit Differences(arma::uword n) : parent_(n), size_(n, 1), above_parent_(n), given_(n) {
    std::iota(parent_.begin(), parent_.end(), arma::uword{0});
  }

  void give(arma::uword i, double value) { given_[i] = value; }

  /// The value of b is that of a and `step`, if it isn't known already.
  void join(arma::uword a, arma::uword b, double step) {
    auto [root_a, above_a] = find(a);
    auto [root_b, above_b] = find(b);
    if (root_a == root_b || (given_[root_a] && given_[root_b])) return;
    double b_above_a = above_a + step - above_b;  // of the roots
    if (size_[root_a] < size_[root_b]) {
      std::swap(root_a, root_b);
      b_above_a = -b_above_a;
    }
    if (given_[root_b]) given_[root_a] = *given_[root_b] - b_above_a;
    parent_[root_b] = root_a;
    above_parent_[root_b] = b_above_a;
    size_[root_a] += size_[root_b];
  }

  double value(arma::uword i) {
    const auto [root, above] = find(i);
    return given_[root].value_or(0.0) + above;
  }

 private:
  /// The root of i, and how much i is above it. Whoever is met on the way gets the root as parent.
  std::pair<arma::uword, double> find(arma::uword i) {
    const arma::uword parent = parent_[i];
    if (parent_[parent] == parent) return {parent, parent == i ? 0.0 : above_parent_[i]};
    const auto [root, above] = find(parent);
    parent_[i] = root;
    above_parent_[i] += above;
    return {root, above_parent_[i]};
  }

  std::vector<arma::uword> parent_;
  std::vector<arma::uword> size_;
  std::vector<double> above_parent_;
  std::vector<std::optional<double>> given_;
};

}  // namespace zelk
