#pragma once

#include <armadillo>

namespace zelk {

/// The entries of `A` in these rows and columns, in their order. Refuses indices beyond `A` with std::out_of_range.
arma::sp_mat sp_submatrix(const arma::sp_mat& A, const arma::uvec& rows, const arma::uvec& cols);

/// The same of a dense matrix, keeping what is larger than the threshold.
arma::sp_mat dense_to_sparse_selection(const arma::mat& A, const arma::uvec& cols, const arma::uvec& rows,
                                       double threshold);

}  // namespace zelk
