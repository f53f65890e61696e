/*
 * Runs the interior point solver on small problems whose outcome can be worked out by hand or is
 * well known. Each problem gives its functions through evaluate and its dense derivatives through
 * slopes, which the common base turns into the sparse form that the solver asks for. The tests
 * then look at solutions, multipliers, the reports of failure, and the breaches that remain when
 * limits contradict each other.
 */
#include "engine/simulations/opf/nonlinear/interior_point.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <memory>
#include <string>

#include "engine/simulations/opf/nonlinear/persistent_solver.hpp"
#include "utils/sparse_assembly.hpp"

using namespace zelk;

namespace {

struct DenseSlopes {
  arma::vec df;
  arma::mat Jg;
  arma::mat Jh;
  arma::mat H;
};

/// A small program whose solution is known.
struct Textbook : NonlinearProgram {
  std::string name;
  arma::vec first;
  arma::vec solution;

  Textbook(std::string name, arma::vec first, arma::vec solution) : name(name), first(first), solution(solution) {}

  // Jg and Jh have one row per constraint and one column per variable. H belongs to the whole
  // Lagrangian, not to f alone, which is why the multipliers are passed in.
  virtual DenseSlopes slopes(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu) const = 0;

  arma::vec start() const override { return first; }
  void differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu, NlpDerivatives& at) override {
    const DenseSlopes dense = slopes(x, lambda, mu);
    at = {dense.df, with_zeros(dense.Jg), with_zeros(dense.Jh), with_zeros(dense.H)};
  }

  // Adds every entry, zeros included, so that the positions handed over do not depend on x.
  // Converting the dense matrix directly to an arma::sp_mat would drop the zeros.
  static arma::sp_mat with_zeros(const arma::mat& dense) {
    SparseAssembly sparse;
    sparse.restart(dense.n_rows, dense.n_cols);
    sparse.begin();
    for (arma::uword i = 0; i < dense.n_rows; ++i) {
      for (arma::uword j = 0; j < dense.n_cols; ++j) sparse.add(i, j, dense(i, j));
    }
    return sparse.end();
  }
};

/// min 1/2 xᵀQ x + cᵀx   subject to   A x = b,   C x <= d
struct Quadratic : Textbook {
  arma::mat Q;
  arma::vec c;
  // No rows but two columns, so that without equalities A * x is empty and still fits the empty b,
  // and the transposed Jacobian times an empty lambda is a zero vector of length two. C does the
  // same for the inequalities.
  arma::mat A{arma::mat(0, 2)};
  arma::vec b;
  arma::mat C{arma::mat(0, 2)};
  arma::vec d;

  Quadratic(std::string name, arma::vec solution, arma::mat Q, arma::vec c, arma::vec first = {0.0, 0.0})
      : Textbook(name, first, solution), Q(Q), c(c) {}
  // The parameters hide the members, hence this->. Both builders work on a temporary and return a
  // copy, so calls can be chained: Quadratic(...).equal(...).below(...).
  Quadratic equal(arma::mat A, arma::vec b) && { return this->A = A, this->b = b, *this; }
  Quadratic below(arma::mat C, arma::vec d) && { return this->C = C, this->d = d, *this; }

  void evaluate(const arma::vec& x, NlpFunctionValues& at) override {
    at = {0.5 * arma::dot(x, Q * x) + arma::dot(c, x), A * x - b, C * x - d};
  }
  // The constraints are linear and add nothing to the second derivatives, so the multipliers are
  // not needed and H is just Q.
  DenseSlopes slopes(const arma::vec& x, const arma::vec&, const arma::vec&) const override {
    return {Q * x + c, A, C, Q};
  }
};

/// The valley of Rosenbrock within a circle around the origin.
struct Valley : Textbook {
  double radius;

  Valley(double radius, arma::vec solution) : Textbook("valley", {-1.2, 1.0}, solution), radius(radius) {}

  void evaluate(const arma::vec& x, NlpFunctionValues& at) override {
    at.f = 100.0 * std::pow(x(1) - x(0) * x(0), 2) + std::pow(1.0 - x(0), 2);
    // Inequalities are met when h <= 0, so the squared radius is subtracted. There are no
    // equalities: g is not written, and slopes returns a Jg without rows.
    at.h = {arma::dot(x, x) - radius * radius};
  }
  DenseSlopes slopes(const arma::vec& x, const arma::vec&, const arma::vec& mu) const override {
    const double off = x(1) - x(0) * x(0);
    return {{-400.0 * x(0) * off - 2.0 * (1.0 - x(0)), 200.0 * off},
            arma::mat(0, 2),
            2.0 * x.t(),
            {{1200.0 * x(0) * x(0) - 400.0 * x(1) + 2.0 + 2.0 * mu(0), -400.0 * x(0)},
             {-400.0 * x(0), 200.0 + 2.0 * mu(0)}}};
  }
};

/// min x1 x4 (x1 + x2 + x3) + x3   subject to   |x|² = 40,   x1 x2 x3 x4 >= 25,   1 <= x <= 5
struct FourVariables : Textbook {
  // The start lies on the edge of the product limit, as 1 * 5 * 5 * 1 = 25, but off the equality:
  // |x|² is 52 instead of 40.
  FourVariables() : Textbook("four variables", {1.0, 5.0, 5.0, 1.0}, {1.0, 4.742999644, 3.821149979, 1.379408294}) {}

  void evaluate(const arma::vec& x, NlpFunctionValues& at) override {
    at.f = x(0) * x(3) * (x(0) + x(1) + x(2)) + x(2);
    at.g = {arma::dot(x, x) - 40.0};
    // Nine rows in a fixed order: the product, four upper bounds, four lower bounds. The Jacobian
    // in slopes stacks its rows the same way, and mu(0) there relies on the product coming first.
    at.h = arma::join_cols(arma::vec{25.0 - arma::prod(x)}, x - 5.0, 1.0 - x);
  }
  DenseSlopes slopes(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu) const override {
    const arma::mat unit = arma::eye(4, 4);
    const double sum = 2.0 * x(0) + x(1) + x(2);
    // The slope of -x1 x2 x3 x4 along one variable is minus the product of the others, found by
    // dividing. No component may be zero.
    const arma::rowvec product = -arma::prod(x) / x.t();
    arma::mat H = {{2.0 * x(3), x(3), x(3), sum}, {x(3), 0, 0, x(0)}, {x(3), 0, 0, x(0)}, {sum, x(0), x(0), 0}};
    // The equality gives 2 lambda on the diagonal. The product is linear in each single variable,
    // so its part is masked to the entries off the diagonal; the bounds add nothing.
    H += 2.0 * lambda(0) * unit - mu(0) * arma::prod(x) / (x * x.t()) % (1.0 - unit);
    return {{x(3) * sum, x(0) * x(3), x(0) * x(3) + 1.0, x(0) * (x(0) + x(1) + x(2))},
            2.0 * x.t(),
            arma::join_cols(product, unit, -unit),
            H};
  }
};

const arma::mat unit = arma::eye(2, 2);

// Moves a problem to the heap, so that it can stand in one array with the other kinds of Textbook.
std::unique_ptr<Textbook> share(Quadratic problem) { return std::make_unique<Quadratic>(std::move(problem)); }

}  // namespace

// The circle of radius 9 leaves the lowest point (1, 1) free, while that of radius 1 binds.
// Repeating an equality makes the rows of Jg dependent, so the multipliers are no longer unique
// though x is. In the linear problem three limits meet at (3, 1), one more than two variables
// need. The last one would choose x = 4 on the line x + y = 3, but is held at 2, hence (2, 1).
TEST_CASE("textbook problems have their known solutions, on the fast way and on the careful ones") {
  std::unique_ptr<Textbook> problems[] = {
      std::make_unique<Valley>(9.0, arma::vec{1.0, 1.0}),
      std::make_unique<Valley>(1.0, arma::vec{0.7864151510, 0.6176983165}),
      std::make_unique<FourVariables>(),
      share(Quadratic("no constraints", {1.0, 2.0}, unit, {-1.0, -2.0}, {7.0, -3.0})),
      share(Quadratic("an equality", {1.0, 3.0}, unit, {0.0, 0.0}).equal({{1.0, 3.0}}, {10.0})),
      share(Quadratic("the same equality twice", {1.0, 3.0}, unit, {0.0, 0.0})
                .equal({{1.0, 3.0}, {2.0, 6.0}}, {10.0, 20.0})),
      share(Quadratic("linear", {3.0, 1.0}, 0.0 * unit, {-3.0, -2.0})
                .below({{1.0, 1.0}, {1.0, 3.0}, {1.0, 0.0}, {-1.0, 0.0}, {0.0, -1.0}}, {4.0, 6.0, 3.0, 0.0, 0.0})),
      share(Quadratic("from far outside", {2.0, 1.0}, unit, {-5.0, 0.0}, {1e4, -1e4})
                .equal({{1.0, 1.0}}, {3.0})
                .below({{1.0, 0.0}}, {2.0})),
  };
  for (const auto& problem : problems) {
    const IpsSettings ways[] = {
        {.tolerance = 1e-8},
        {.tolerance = 1e-8, .steady = true},
        {.tolerance = 1e-8, .step_control = true, .trust_radius = 0.9},
    };
    for (const IpsSettings& settings : ways) {
      CAPTURE(problem->name);
      CAPTURE(settings.steady);
      CAPTURE(settings.step_control);
      const IpsResult result = ips_solve(*problem, settings);
      CHECK(result.failure == "");
      REQUIRE(result.converged);
      CHECK(result.iterations < 40);
      CHECK(result.error_history.n_elem == static_cast<arma::uword>(result.iterations));
      CHECK(arma::abs(result.x - problem->solution).max() < 1e-5);
    }
  }
}

TEST_CASE("multipliers say what a limit costs") {
  // Without limits the lowest point is (1, 5). The first limit holds the second variable at 2,
  // where the slope of the cost is 2 - 5 = -3, so its multiplier is 3: raising the limit by 0.01
  // saves about 0.03. The other limit, 8, is far from 1 and costs nothing.
  Quadratic problem = Quadratic("", {}, unit, {-1.0, -5.0}).below({{0.0, 1.0}, {1.0, 0.0}}, {2.0, 8.0});
  const IpsResult result = ips_solve(problem, {.tolerance = 1e-9});
  REQUIRE(result.converged);
  CHECK(result.mu(0) == doctest::Approx(3.0));
  CHECK(std::abs(result.mu(1)) < 1e-6);
}

TEST_CASE("a problem without a solution does not converge and says so") {
  // In order: x <= 1 against x >= 2, one sum that should be both 1 and 2, a cost that falls
  // forever as x goes to minus infinity, and a start that contains NaN.
  Quadratic problems[] = {
      Quadratic("limits that exclude each other", {}, unit, {0.0, 0.0}).below({{1.0, 0.0}, {-1.0, 0.0}}, {1.0, -2.0}),
      Quadratic("equalities that do", {}, unit, {0.0, 0.0}).equal({{1.0, 1.0}, {1.0, 1.0}}, {1.0, 2.0}),
      Quadratic("no lowest point", {}, 0.0 * unit, {1.0, 0.0}).below({{1.0, 0.0}}, {1.0}),
      Quadratic("not a number", {}, unit, {1.0, 0.0}, {0.0, arma::datum::nan}).below({{1.0, 0.0}}, {1.0}),
  };
  for (Quadratic& problem : problems) {
    for (const bool step_control : {false, true}) {
      CAPTURE(problem.name);
      const IpsResult result = ips_solve(problem, {.step_control = step_control});
      CHECK_FALSE(result.converged);
      CHECK(result.failure != "");
    }
  }
  FourVariables problem;
  // A negative limit counts as zero iterations. Two are too few for this problem, so the reason
  // given must be the limit itself.
  for (const int limit : {-5, 0, 2}) {
    const IpsResult result = ips_solve(problem, {.max_iterations = limit});
    CHECK_FALSE(result.converged);
    CHECK(result.iterations == std::max(limit, 0));
    CHECK(result.failure == "it has reached its limit of iterations");
  }
}

TEST_CASE("where no way leads to a solution, the smallest breaches of the limits say why") {
  // With x <= 1 and x >= 2, any x between them breaches the limits by (x - 1) + (2 - x) = 1 in
  // total, and any x outside by more. Hence the sum is tested and not the single breaches. It has
  // to come out right even when only 2 iterations are allowed.
  Quadratic problem = Quadratic("", {}, unit, {0.0, 0.0}).below({{1.0, 0.0}, {-1.0, 0.0}}, {1.0, -2.0});
  for (const int limit : {2, 100}) {
    const PersistentResult result = solve_persistently(problem, {.max_iterations = limit}, problem.start());
    CHECK_FALSE(result.converged);
    CHECK(arma::accu(result.breaches) == doctest::Approx(1.0));
  }
}
