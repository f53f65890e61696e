#include "utils/sparse_lu.hpp"

#include <klu.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <limits>
#include <new>
#include <ranges>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace zelk {

namespace {

// KLU has one set of functions for real and one for complex numbers, which it takes as pairs of doubles.
template <typename Scalar>
struct Klu;

template <>
struct Klu<double> {
  static constexpr auto factor = klu_factor;
  static constexpr auto refactor = klu_refactor;
  static constexpr auto reciprocal_condition = klu_rcond;
  static constexpr auto solve = klu_solve;
  static constexpr auto solve_transposed = klu_tsolve;
  static constexpr auto free_numeric = klu_free_numeric;
};

template <>
struct Klu<std::complex<double>> {
  static constexpr auto factor = klu_z_factor;
  static constexpr auto refactor = klu_z_refactor;
  static constexpr auto reciprocal_condition = klu_z_rcond;
  static constexpr auto solve = klu_z_solve;
  static int solve_transposed(klu_symbolic* symbolic, klu_numeric* numeric, int n, int columns, double* B,
                              klu_common* common) {
    return klu_z_tsolve(symbolic, numeric, n, columns, B, /* conj_solve = */ 0, common);
  }
  static constexpr auto free_numeric = klu_z_free_numeric;
};

// How small a pivot may be against its column: safe, or so that hardly any leaves the diagonal.
constexpr double safe_pivot = 1e-3;
constexpr double sparse_pivot = 1e-6;

// Doubtful pivots that leave a larger part of a system open have let the numbers grow, and cost too many digits. The
// steps of an interior-point method, whose pivots are uneven, need fewer of them.
constexpr double largest_residual = 1e-12;
constexpr double largest_uneven_residual = 1e-10;

/// A row for each column in which it has an entry; empty when there are not enough. Rows stay on the diagonal where
/// they can, and the others change places along the shortest ways: so a matrix of nearly symmetric pattern keeps it,
/// and with it the ordering that leaves its factors sparse.
std::vector<int> match_rows(const std::vector<int>& column_starts, const std::vector<int>& rows) {
  const int n = static_cast<int>(column_starts.size()) - 1;
  constexpr int none = -1;
  std::vector<int> row_of(n, none);
  std::vector<int> column_of(n, none);
  for (int j = 0; j < n; ++j) {
    if (std::binary_search(rows.begin() + column_starts[j], rows.begin() + column_starts[j + 1], j)) {
      row_of[j] = column_of[j] = j;
    }
  }
  std::vector<int> found_from(n, none);  // column from which the search came to a row
  std::vector<int> searched;
  std::vector<int> way;
  const auto find_free_row = [&](int start) {
    way.assign(1, start);
    for (std::size_t i = 0; i < way.size(); ++i) {
      for (int k = column_starts[way[i]]; k < column_starts[way[i] + 1]; ++k) {
        const int row = rows[k];
        if (found_from[row] != none) continue;
        found_from[row] = way[i];
        searched.push_back(row);
        if (column_of[row] == none) return row;
        way.push_back(column_of[row]);
      }
    }
    return none;
  };
  for (int j = 0; j < n; ++j) {
    if (row_of[j] != none) continue;
    int row = find_free_row(j);
    if (row == none) return {};
    while (row != none) {
      const int column = found_from[row];
      const int next = column == j ? none : row_of[column];
      row_of[column] = row;
      column_of[row] = column;
      row = next;
    }
    for (const int seen : searched) found_from[seen] = none;
    searched.clear();
  }
  return row_of;
}

}  // namespace

template <typename Scalar>
struct SparseLu<Scalar>::Factors {
  klu_common common;
  klu_symbolic* symbolic = nullptr;
  klu_numeric* numeric = nullptr;
  std::vector<int> column_starts;
  std::vector<int> rows;
  std::vector<Scalar> values;  // of the scaled matrix
  // Brings the largest entry of each row near 1 when pivots are chosen. Powers of two cost no digits, so a solution
  // does not depend on the matrices that came before.
  std::vector<double> row_scale;
  bool is_uneven = false;
  bool is_sparse = false;            // safe pivots fill the factors
  bool has_doubtful_pivots = false;  // until a solution shows that they suit the values
  // KLU sees the rows in an order that fills the diagonal: the old row of each new one, and the new places of `rows`.
  std::vector<int> order;
  std::vector<int> ordered_rows;

  Factors() {
    klu_defaults(&common);
    common.scale = -1;  // KLU's own scaling checks the whole matrix again each time
    common.btf = 0;     // and its own search for a diagonal mixes the rows, which fills the factors
  }
  Factors(const Factors&) = delete;
  Factors& operator=(const Factors&) = delete;
  ~Factors() { clear(); }

  void clear() {
    Klu<Scalar>::free_numeric(&numeric, &common);
    klu_free_symbolic(&symbolic, &common);
  }

  int size() const { return static_cast<int>(column_starts.size()) - 1; }
  double* numbers() { return reinterpret_cast<double*>(values.data()); }

  bool has_pattern_of(const arma::SpMat<Scalar>& A) const {
    return std::equal(column_starts.begin(), column_starts.end(), A.col_ptrs, A.col_ptrs + A.n_cols + 1) &&
           std::equal(rows.begin(), rows.end(), A.row_indices, A.row_indices + A.n_nonzero);
  }

  void analyse(const arma::SpMat<Scalar>& A) {
    clear();
    column_starts.assign(A.col_ptrs, A.col_ptrs + A.n_cols + 1);
    rows.assign(A.row_indices, A.row_indices + A.n_nonzero);
    row_scale.assign(A.n_rows, 1.0);
    order = match_rows(column_starts, rows);
    if (order.empty()) return;
    std::vector<int> new_row(order.size());
    for (int j = 0; j < size(); ++j) new_row[order[j]] = j;
    ordered_rows.resize(rows.size());
    for (std::size_t k = 0; k < rows.size(); ++k) ordered_rows[k] = new_row[rows[k]];
    symbolic = klu_analyze(size(), column_starts.data(), ordered_rows.data(), &common);
  }

  void take_values(const arma::SpMat<Scalar>& A) {
    values.resize(rows.size());
    for (std::size_t k = 0; k < rows.size(); ++k) values[k] = A.values[k] * row_scale[rows[k]];
  }

  void scale_rows() {
    std::vector<double> largest(size());
    for (std::size_t k = 0; k < rows.size(); ++k) largest[rows[k]] = std::max(largest[rows[k]], std::abs(values[k]));
    for (double& entry : largest) entry = std::isnormal(entry) ? std::ldexp(1.0, -std::ilogb(entry)) : 1.0;
    for (std::size_t k = 0; k < rows.size(); ++k) values[k] *= largest[rows[k]];
    for (std::size_t row = 0; row < largest.size(); ++row) row_scale[row] *= largest[row];
  }

  void scale(Scalar* b) const {
    for (std::size_t row = 0; row < row_scale.size(); ++row) b[row] *= row_scale[row];
  }

  /// `smallest_pivot` is the part of the largest entry of its column from which on a pivot stays on the diagonal.
  bool factorise(double smallest_pivot = safe_pivot) {
    has_doubtful_pivots = is_sparse = smallest_pivot < safe_pivot;
    common.tol = smallest_pivot;
    Klu<Scalar>::free_numeric(&numeric, &common);
    if (size() == 0) return true;
    if (!symbolic) return false;
    scale_rows();
    numeric = Klu<Scalar>::factor(column_starts.data(), ordered_rows.data(), numbers(), symbolic, &common);
    if (common.status == KLU_OUT_OF_MEMORY) throw std::bad_alloc();
    if (numeric && is_regular()) return true;
    Klu<Scalar>::free_numeric(&numeric, &common);
    return false;
  }

  /// Gives up doubtful pivots for safe ones, provided that the matrix has any.
  bool replace_pivots() {
    klu_numeric* old = std::exchange(numeric, nullptr);
    const bool has_new = factorise();
    if (has_new) {
      Klu<Scalar>::free_numeric(&old, &common);
    } else {
      numeric = old;
      refactorise();  // the rows have changed their scale
      has_doubtful_pivots = false;
    }
    return has_new;
  }

  /// Where the diagonal is full, as that of a grid, it gives the pivots whatever the values are. Others suit the values
  /// they were chosen for: whoever began with them would get other last digits than without, and after many steps
  /// another solution.
  void forget_chosen_pivots() {
    if (common.noffdiag != 0 || !std::ranges::is_sorted(order)) Klu<Scalar>::free_numeric(&numeric, &common);
  }

  /// Factorises with the pivots of before; false when there are none or they cannot serve the new values.
  bool refactorise() {
    has_doubtful_pivots = true;
    return numeric &&
           Klu<Scalar>::refactor(column_starts.data(), ordered_rows.data(), numbers(), symbolic, numeric, &common) &&
           is_regular();
  }

  arma::Mat<Scalar> solve(arma::Mat<Scalar> B) {
    std::vector<Scalar> ordered(order.size());
    for (arma::uword k = 0; k < B.n_cols; ++k) {
      for (std::size_t j = 0; j < order.size(); ++j) ordered[j] = row_scale[order[j]] * B(order[j], k);
      std::ranges::copy(ordered, B.colptr(k));
    }
    Klu<Scalar>::solve(symbolic, numeric, size(), static_cast<int>(B.n_cols), reinterpret_cast<double*>(B.memptr()),
                       &common);
    return B;
  }

  /// KLU has factorised the scaled matrix with its rows in order, P R A: from (P R A)ᵀ z = b follows x = R Pᵀ z.
  arma::Mat<Scalar> solve_transposed(arma::Mat<Scalar> B) {
    Klu<Scalar>::solve_transposed(symbolic, numeric, size(), static_cast<int>(B.n_cols),
                                  reinterpret_cast<double*>(B.memptr()), &common);
    std::vector<Scalar> ordered(order.size());
    for (arma::uword k = 0; k < B.n_cols; ++k) {
      for (std::size_t j = 0; j < order.size(); ++j) ordered[order[j]] = row_scale[order[j]] * B(j, k);
      std::ranges::copy(ordered, B.colptr(k));
    }
    return B;
  }

  template <typename F>
  void for_each_term(const arma::Col<Scalar>& x, F&& f) const {
    for (int column = 0; column < size(); ++column) {
      for (int k = column_starts[column]; k < column_starts[column + 1]; ++k) f(rows[k], values[k] * x[column]);
    }
  }

  /// Whether A x = b holds as far as the digits of b reach, or else those of its largest term.
  bool is_solved(const arma::Col<Scalar>& b, const arma::Col<Scalar>& x) const {
    arma::Col<Scalar> residual = b;
    scale(residual.memptr());
    const double given = arma::abs(residual).max();
    const double largest = is_uneven ? largest_uneven_residual : largest_residual;
    for_each_term(x, [&](int row, Scalar term) { residual[row] -= term; });
    const double open = arma::abs(residual).max();
    if (open <= largest * given) return true;
    double largest_term = 0.0;
    for_each_term(x, [&](int, Scalar term) { largest_term = std::max(largest_term, std::abs(term)); });
    return open <= largest * largest_term;
  }

  /// Rounding leaves the last pivot of a singular matrix at some n ε instead of zero; grids stay far above it.
  bool is_regular() {
    const double least = is_uneven ? 0.0 : size() * std::numeric_limits<double>::epsilon();
    return Klu<Scalar>::reciprocal_condition(symbolic, numeric, &common) && common.rcond > least;
  }
};

// What earlier objects have left

struct LuMemory::Shelves {
  /// The latest stand last.
  template <typename Scalar>
  using Shelf = std::array<std::unique_ptr<typename SparseLu<Scalar>::Factors>, 8>;

  Shelf<double> real;
  Shelf<std::complex<double>> complex;

  template <typename Scalar>
  Shelf<Scalar>& shelf() {
    if constexpr (std::is_same_v<Scalar, double>) {
      return real;
    } else {
      return complex;
    }
  }

  template <typename Scalar>
  void put(std::unique_ptr<typename SparseLu<Scalar>::Factors> factors) {
    Shelf<Scalar>& shelf = this->shelf<Scalar>();
    std::ranges::rotate(shelf, shelf.begin() + 1);
    shelf.back() = std::move(factors);
  }

  template <typename Scalar>
  std::unique_ptr<typename SparseLu<Scalar>::Factors> take(const arma::SpMat<Scalar>& A) {
    for (auto& factors : shelf<Scalar>() | std::views::reverse) {
      if (factors && factors->has_pattern_of(A)) return std::move(factors);
    }
    return nullptr;
  }

  static thread_local Shelves* in_use;
};
thread_local LuMemory::Shelves* LuMemory::Shelves::in_use = nullptr;

LuMemory::LuMemory() : shelves_(std::make_unique<Shelves>()) {}
LuMemory::~LuMemory() = default;
LuMemory::LuMemory(LuMemory&& other) noexcept = default;

LuMemory::Use::Use(LuMemory& memory) : is_outermost_(!Shelves::in_use) {
  if (is_outermost_) Shelves::in_use = memory.shelves_.get();
}
LuMemory::Use::~Use() {
  if (is_outermost_) Shelves::in_use = nullptr;
}

template <typename Scalar>
SparseLu<Scalar>::SparseLu() = default;
template <typename Scalar>
SparseLu<Scalar>::~SparseLu() {
  if (factors_ && LuMemory::Shelves::in_use) LuMemory::Shelves::in_use->template put<Scalar>(std::move(factors_));
}
template <typename Scalar>
SparseLu<Scalar>::SparseLu(SparseLu&& other) noexcept = default;
template <typename Scalar>
SparseLu<Scalar>& SparseLu<Scalar>::operator=(SparseLu&& other) noexcept = default;

template <typename Scalar>
bool SparseLu<Scalar>::factorise(const arma::SpMat<Scalar>& A, Pivots pivots) {
  A.sync();
  if (!A.is_square() || !A.is_finite()) {
    factors_.reset();
    return false;
  }
  if (!factors_ && LuMemory::Shelves::in_use) {
    factors_ = LuMemory::Shelves::in_use->take(A);
    if (factors_) factors_->forget_chosen_pivots();
  }
  if (!factors_) factors_ = std::make_unique<Factors>();
  if (!factors_->has_pattern_of(A)) factors_->analyse(A);
  factors_->take_values(A);
  factors_->is_uneven = pivots == Pivots::Uneven;
  if (pivots == Pivots::Even) return factors_->refactorise() || factors_->factorise();
  return (factors_->is_sparse && factors_->refactorise()) || factors_->factorise(sparse_pivot) || factors_->factorise();
}

template <typename Scalar>
SparseLu<Scalar>::Factors& SparseLu<Scalar>::factors_for(const arma::Mat<Scalar>& B) {
  if (!factors_ || (factors_->size() > 0 && !factors_->numeric)) {
    throw std::logic_error("SparseLu::solve: there is no factorised matrix");
  }
  const int n = factors_->size();
  if (B.n_rows != static_cast<arma::uword>(n)) {
    throw std::invalid_argument("SparseLu::solve: the right-hand side has " + std::to_string(B.n_rows) +
                                " rows, the matrix " + std::to_string(n));
  }
  return *factors_;
}

template <typename Scalar>
arma::Mat<Scalar> SparseLu<Scalar>::solve(arma::Mat<Scalar> B) {
  Factors& factors = factors_for(B);
  if (B.empty()) return B;
  if (!factors.has_doubtful_pivots) return factors.solve(std::move(B));
  // The first solution tells whether the pivots suit the matrix.
  arma::Mat<Scalar> X = factors.solve(B);
  factors.has_doubtful_pivots = false;
  if (factors.is_solved(B.col(0), X.col(0)) || !factors.replace_pivots()) return X;
  return factors.solve(std::move(B));
}

template <typename Scalar>
arma::Mat<Scalar> SparseLu<Scalar>::solve_transposed(arma::Mat<Scalar> B) {
  Factors& factors = factors_for(B);
  if (B.empty()) return B;
  if (factors.has_doubtful_pivots) (void)solve(B.col(0));
  return factors.solve_transposed(std::move(B));
}

template class SparseLu<double>;
template class SparseLu<std::complex<double>>;

namespace {

template <typename Scalar>
std::optional<arma::Mat<Scalar>> solve_once(const arma::SpMat<Scalar>& A, arma::Mat<Scalar> B) {
  SparseLu<Scalar> lu;
  if (!lu.factorise(A)) return std::nullopt;
  return lu.solve(std::move(B));
}

}  // namespace

std::optional<arma::mat> solve(const arma::sp_mat& A, arma::mat B) { return solve_once(A, std::move(B)); }
std::optional<arma::cx_mat> solve(const arma::sp_cx_mat& A, arma::cx_mat B) { return solve_once(A, std::move(B)); }

}  // namespace zelk
