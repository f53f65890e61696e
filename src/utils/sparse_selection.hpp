#pragma once

#include <armadillo>

namespace zelk {

/// The entries of `A` in these rows and columns, in their order. Refuses indices beyond `A` with std::out_of_range.
arma::sp_mat sp_submatrix(const arma::sp_mat& A, const arma::uvec& rows, const arma::uvec& cols);

}  // namespace zelk
