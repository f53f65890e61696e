#pragma once

#include "engine/simulations/opf/nonlinear/nonlinear_program.hpp"
#include "utils/sparse_assembly.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

/// The linear system of an interior-point step, with a diagonal W:
///
///     [ H + Jhᵀ W Jh   Jgᵀ ] [ dx ]   [ a ]
///     [ Jg             0   ] [ dλ ] = [ b ]
///
/// Each equality changes its row with a variable that it depends on, so that the diagonal holds entries of Jg in place
/// of zeros: few pivots then have to leave it, and the factors stay sparse.
class NewtonSystem {
 public:
  /// For all points where the derivatives have the same patterns as here.
  explicit NewtonSystem(const NlpDerivatives& at);

  /// Adds `curvature` to the diagonal of H. False when the matrix is singular, also after a little more is added.
  [[nodiscard]] bool factorise(const NlpDerivatives& at, const arma::vec& W, double curvature = 0.0);

  /// Puts the unit matrix in place of H + Jhᵀ W Jh: with b = 0, dλ then brings Jgᵀ dλ nearest to a.
  [[nodiscard]] bool factorise_projection(const NlpDerivatives& at);

  struct Step {
    arma::vec x;
    arma::vec lambda;
  };
  Step solve(const arma::vec& a, const arma::vec& b);

 private:
  void pair_equalities(const arma::sp_mat& Jg);
  bool fill(const NlpDerivatives& at, const arma::vec& W, double curvature, double more, double less);

  arma::uvec x_row_;       // where the condition of each variable stands
  arma::uvec lambda_row_;  // and each equality
  SparseAssembly K_;
  SparseLu<double> lu_;
};

}  // namespace zelk
