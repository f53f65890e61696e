#pragma once

#include <armadillo>
#include <memory>
#include <optional>

namespace zelk {

/// What to expect of the pivots of a regular matrix. Those of an interior-point method differ by many orders of
/// magnitude: small ones then neither mean that it is singular nor have to leave the diagonal.
enum class Pivots { Even, Uneven };

/// Solves A x = b for a sparse, square A by the factors P R⁻¹ A Q = L U:
///
///     SparseLu<double> lu;
///     if (!lu.factorise(J)) return ...;  // singular
///     arma::vec dx = lu.solve(f);
///
/// A Newton iteration keeps one object: a matrix with the pattern of the one before takes over its ordering and its
/// pivots, which halves the time. `Scalar` is double or std::complex<double>. An object serves one thread at a time.
template <typename Scalar>
class SparseLu {
 public:
  SparseLu();
  ~SparseLu();
  SparseLu(SparseLu&& other) noexcept;
  SparseLu& operator=(SparseLu&& other) noexcept;

  /// False when A is singular to working precision, is not square, or holds a number that is not finite.
  [[nodiscard]] bool factorise(const arma::SpMat<Scalar>& A, Pivots pivots = Pivots::Even);

  /// The solution for each column of B, which has as many rows as A. Needs a factorised A.
  arma::Mat<Scalar> solve(arma::Mat<Scalar> B);

  /// The same for Aᵀ x = b.
  arma::Mat<Scalar> solve_transposed(arma::Mat<Scalar> B);

 private:
  friend class LuMemory;
  struct Factors;
  Factors& factors_for(const arma::Mat<Scalar>& B);  // refuses what does not fit

  std::unique_ptr<Factors> factors_;
};

/// Orderings and pivots for systems that come again, such as those of one time step after the other:
///
///     LuMemory memory;                     // one for each thread
///     ... const LuMemory::Use use(memory);
///     ... SparseLu<double> lu;
///
/// Within a `Use`, each SparseLu of its thread begins with the factors of an earlier one whose matrix had the same
/// pattern. A `Use` within another one changes nothing.
class LuMemory {
 public:
  LuMemory();
  ~LuMemory();
  LuMemory(LuMemory&& other) noexcept;

  class Use {
   public:
    explicit Use(LuMemory& memory);
    ~Use();
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

   private:
    bool is_outermost_;
  };

 private:
  template <typename Scalar>
  friend class SparseLu;
  struct Shelves;
  std::unique_ptr<Shelves> shelves_;
};

extern template class SparseLu<double>;
extern template class SparseLu<std::complex<double>>;

/// Solves A X = B once. Nothing when A cannot be factorised.
std::optional<arma::mat> solve(const arma::sp_mat& A, arma::mat B);
std::optional<arma::cx_mat> solve(const arma::sp_cx_mat& A, arma::cx_mat B);

}  // namespace zelk
