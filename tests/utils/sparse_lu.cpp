/*
 * Tests the sparse solver by putting its solutions back into their systems or by comparing them
 * with other solves. A solver has to factorise before it solves, and it may factorise again with
 * other values, another pattern or another size. The last two cases add a memory shared between
 * solvers, which may save work but must not change an answer.
 */
#include "utils/sparse_lu.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <complex>
#include <limits>
#include <random>

using zelk::SparseLu;

namespace {

using Complex = std::complex<double>;

/// The admittances of a chain of n nodes and some chords, as a grid has them. Without a shunt every row sums to zero.
template <typename Scalar>
arma::SpMat<Scalar> chain(arma::uword n, Scalar series, Scalar shunt) {
  // Each link adds its value to two diagonal entries and takes it from the two beside them, so the
  // matrix is symmetric and each row keeps the sum zero. Only the shunt at node 0 breaks this and
  // makes the matrix regular.
  arma::SpMat<Scalar> A(n, n);
  const auto connect = [&](arma::uword f, arma::uword t, Scalar y) {
    A(f, f) += y;
    A(t, t) += y;
    A(f, t) -= y;
    A(t, f) -= y;
  };
  for (arma::uword i = 0; i + 1 < n; ++i) connect(i, i + 1, series * double(i + 1));
  // The chords run from every third node to the one seven further on, so the matrix is more than a
  // narrow band.
  for (arma::uword i = 0; i + 7 < n; i += 3) connect(i, i + 7, series);
  A(0, 0) += shunt;
  return A;
}

template <typename Matrix>
double largest(const Matrix& difference) {
  return arma::abs(difference).max();
}

}  // namespace

TEST_CASE_TEMPLATE("a sparse system has the solution of the dense one", Scalar, double, Complex) {
  const arma::SpMat<Scalar> A = chain<Scalar>(60, Scalar(3.0), Scalar(0.5));
  const arma::Mat<Scalar> B(60, 5, arma::fill::randn);
  SparseLu<Scalar> lu;
  REQUIRE(lu.factorise(A));
  const arma::Mat<Scalar> expected = arma::solve(arma::Mat<Scalar>(A), B);
  CHECK(largest(lu.solve(B) - expected) < 1e-10);

  // The factors have to move along with the solver, since the new one solves without factorising.
  SparseLu<Scalar> moved = std::move(lu);
  const arma::Col<Scalar> x = moved.solve(B.col(2));
  CHECK(largest(x - expected.col(2)) < 1e-10);
}

TEST_CASE("complex numbers keep their imaginary parts") {
  const auto x = zelk::solve(chain<Complex>(9, {1, -10}, {0, 2}), arma::cx_vec(9, arma::fill::ones));
  REQUIRE(x);
  const arma::cx_mat residual = chain<Complex>(9, {1, -10}, {0, 2}) * *x - 1.0;
  CHECK(largest(residual) < 1e-12);

  SparseLu<Complex> lu;
  const arma::sp_cx_mat A = arma::sp_cx_mat(arma::cx_mat{{{1, 2}, {0, 3}}, {{4, 0}, {1, -1}}});
  const arma::cx_vec b{{1, 1}, {2, 0}};
  REQUIRE(lu.factorise(A));
  // The plain transpose, without conjugation. The matrix is neither symmetric nor real, so mixing
  // up the two, or forgetting to transpose, would show.
  CHECK(largest(arma::cx_mat(A.st() * lu.solve_transposed(b) - b)) < 1e-12);
}

TEST_CASE("a pattern serves other values, also where they need other pivots") {
  arma::sp_mat A(3, 3);
  A(0, 0) = 1, A(0, 1) = 2, A(1, 0) = 3, A(1, 1) = 4, A(2, 2) = 1, A(1, 2) = 1;
  SparseLu<double> lu;
  REQUIRE(lu.factorise(A));
  const arma::vec b = {1, 2, 3};
  // The determinant is 4 * pivot - 6, which is zero only at 1.5, so all of these have a solution.
  // With 1e-18 the first entry is useless as a pivot: eliminating by it gives 4 - 6e18, where the
  // 4 is lost. The order of pivots from an earlier round can't be kept blindly.
  for (const double pivot : {5.0, 1e-3, 1e-9, 1e-18, 1e12, 2.0}) {
    CAPTURE(pivot);
    A(0, 0) = pivot;
    REQUIRE(lu.factorise(A));
    const arma::vec transposed = lu.solve_transposed(b);
    // The error allowed grows with the largest entry, as rounding does, and here also with the
    // solution.
    CHECK(largest(A.t() * transposed - b) < 1e-12 * arma::abs(A).max() * std::max(1.0, largest(transposed)));
    CHECK(largest(A * lu.solve(b) - b) < 1e-12 * arma::abs(A).max());
  }
  // Another pattern of the same size.
  A(2, 0) = 7;
  REQUIRE(lu.factorise(A));
  CHECK(largest(A * lu.solve(b) - b) < 1e-12);
}

TEST_CASE("a matrix without a unique solution is refused, and the next one is solved") {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const double infinity = std::numeric_limits<double>::infinity();
  const std::pair<const char*, arma::sp_mat> cases[] = {
      {"dependent rows", arma::sp_mat(arma::mat{{1, 2}, {2, 4}})},
      {"an empty row", arma::sp_mat(arma::mat{{1, 2}, {0, 0}})},
      {"nothing at all", arma::sp_mat(4, 4)},
      {"a grid without ground", chain<double>(500, 1.7, 0)},
      {"not square", arma::sp_mat(arma::mat{{1, 2, 3}, {4, 5, 7}})},
      {"not a number", arma::sp_mat(arma::mat{{nan, 1}, {1, 1}})},
      {"infinite", arma::sp_mat(arma::mat{{1, infinity}, {0, 1}})},
  };
  SparseLu<double> lu;
  for (const auto& [name, A] : cases) {
    CAPTURE(name);
    CHECK_FALSE(lu.factorise(A));
    // After a refusal the solver holds no factors, not even those of the good matrix from the
    // round before.
    CHECK_THROWS_AS(lu.solve(arma::vec(A.n_rows, arma::fill::ones)), std::logic_error);
    CHECK_FALSE(zelk::solve(A, arma::vec(A.n_rows, arma::fill::ones)));
    // The same solver must recover. Its quotients 2/2 and 4/4 are exact, so the comparison needs
    // no tolerance.
    REQUIRE(lu.factorise(arma::sp_mat(arma::mat{{2, 0}, {0, 4}})));
    CHECK(largest(lu.solve(arma::vec{2, 4}) - 1.0) == 0.0);
  }
}

TEST_CASE("a matrix that shows itself as singular only when it is solved goes on answering") {
  std::mt19937 random(1);
  std::normal_distribution<> normal;
  for (int k = 0; k < 500; ++k) {
    arma::mat regular(6, 6);
    arma::mat singular(6, 6);
    for (double& entry : regular) entry = normal(random);
    // The factors of ten spread the entries over many magnitudes, so that rounding can blur the
    // dependent row set below.
    for (double& entry : singular) entry = normal(random) * std::pow(10.0, std::round(3.0 * normal(random)));
    singular.row(5) = singular.row(0) + singular.row(1);
    SparseLu<double> lu;
    // Both matrices are full, so the singular one arrives with a pattern the solver already knows.
    REQUIRE(lu.factorise(arma::sp_mat(regular)));
    // A refusal is a right answer too. Only the matrices that pass as regular go on to the solves.
    if (!lu.factorise(arma::sp_mat(singular))) continue;
    const arma::vec b(6, arma::fill::ones);
    // The first solve may be the one that meets the trouble, and it must leave the solver able to
    // answer again. The values themselves are not checked, as they mean nothing here.
    lu.solve(b);
    CHECK_NOTHROW(lu.solve(b));
  }
}

TEST_CASE("sizes are checked, and a system without unknowns is solved") {
  SparseLu<double> lu;
  CHECK_THROWS_AS(lu.solve(arma::vec{1}), std::logic_error);
  REQUIRE(lu.factorise(arma::speye(3, 3)));
  CHECK_THROWS_AS(lu.solve(arma::vec{1, 2}), std::invalid_argument);
  // No right-hand sides give no solutions, which is not an error, and neither is the system of
  // size zero below.
  CHECK(lu.solve(arma::mat(3, 0)).n_cols == 0);
  REQUIRE(lu.factorise(arma::sp_mat(0, 0)));
  CHECK(lu.solve(arma::vec()).empty());
}

TEST_CASE("systems that come again find the factors of the earlier ones, whatever their values") {
  zelk::LuMemory memory;
  const zelk::LuMemory::Use use(memory);
  for (const double series : {1.0, -3.0, 1e-6}) {
    // The three sizes give three patterns, and each comes back with other values in the next round
    // of the outer loop.
    for (const arma::uword n : {20, 30, 40}) {
      const arma::sp_mat A = chain<double>(n, series, 0.5);
      const arma::vec b(n, arma::fill::ones);
      SparseLu<double> first;
      SparseLu<double> second;
      REQUIRE(first.factorise(A));
      // The same pattern with doubled values has half the solution. Factors taken over from the
      // first without regard to the values would give the same one.
      REQUIRE(second.factorise(2.0 * A));
      CHECK(largest(A * first.solve(b) - b) < 1e-9);
      CHECK(largest(first.solve(b) - 2.0 * second.solve(b)) < 1e-9 * largest(first.solve(b)));
      // A second use of the same memory inside the first. A singular matrix must be refused here
      // too, although the memory knows its pattern from a regular one.
      const zelk::LuMemory::Use inner(memory);
      CHECK_FALSE(SparseLu<double>().factorise(chain<double>(n, series, 0.0)));
    }
  }
}

TEST_CASE("a solution is the same to its last digit, whatever was solved before it") {
  // A circle without a diagonal, where the values choose the pivots.
  const auto circle = [](double turn) {
    constexpr arma::uword n = 30;
    arma::sp_mat A(n, n);
    for (arma::uword i = 0; i < n; ++i) {
      A(i, (i + 1) % n) = 1.0 + std::sin(turn * static_cast<double>(i));
      A(i, (i + 2) % n) = 0.7 + std::cos(3.0 * turn * static_cast<double>(i));
      A(i, (i + 5) % n) = 0.3;
    }
    return A;
  };
  const auto solve = [](const arma::sp_mat& A) {
    SparseLu<double> lu;
    REQUIRE(lu.factorise(A));
    return arma::vec(lu.solve(arma::vec(A.n_rows, arma::fill::ones)));
  };
  for (const double turn : {0.3, 0.9, 1.7, 2.2}) {
    // Solved before there is a memory, as the measure for the solve after it.
    const arma::vec alone = solve(circle(turn));
    zelk::LuMemory memory;
    const zelk::LuMemory::Use use(memory);
    // Leaves the factors of another circle with the same pattern in the memory. If its pivots were
    // simply taken over, the next solution could differ in its last digits, which the exact
    // comparison would catch.
    solve(circle(1.1));
    CHECK(arma::all(solve(circle(turn)) == alone));
  }
}
