// Where integers x make up for each other, as in 2 x1 - 3 x2 = 1, branching on one after the other never ends. Others
// don't:
//
//     x = c + U y
//
// with integers c near the optimum of the continuous model. U and its inverse have integers alone, so that each x has
// its y. The columns of U are as short as can be found, counted by what a step along them changes in each row, as a
// share of how far this row goes. So the steps that an equation forbids stand apart from those that it leaves.
// See A. K. Lenstra, H. W. Lenstra and L. Lovasz, "Factoring Polynomials with Rational Coefficients", 1982, and
// B. Krishnamoorthy and G. Pataki, "Column Basis Reduction and Decomposable Knapsack Problems", 2009.

#include "engine/lp/untangled_integers.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "engine/core/interrupt.hpp"

namespace zelk {
namespace {

using Vector = std::vector<double>;

double dot(const Vector& a, const Vector& b) { return std::inner_product(a.begin(), a.end(), b.begin(), 0.0); }

void add(Vector& to, double times, const Vector& other) {
  for (std::size_t i = 0; i < to.size(); ++i) to[i] += times * other[i];
}

/// The continuous model, whose integers stay within `far` of its optimum.
class Relaxation {
 public:
  Relaxation(HighsLp lp, const HighsOptions& options, const std::vector<HighsInt>& integers, double far)
      : integers_(integers) {
    lp.integrality_.clear();
    lp.offset_ = 0.0;
    model_.passOptions(options);
    model_.setOptionValue("output_flag", false);
    model_.setOptionValue("presolve", "off");
    model_.passModel(lp);
    model_.run();
    for (const HighsInt j : integers) {
      const double value = std::rint(model_.getSolution().col_value[j]);
      center_.push_back(value);
      model_.changeColBounds(j, std::max(lp.col_lower_[j], value - far), std::min(lp.col_upper_[j], value + far));
    }
    model_.changeColsCost(0, lp.num_col_ - 1, Vector(lp.num_col_).data());
  }

  const Vector& center() const { return center_; }

  /// The least and the greatest value of a sum of the integers.
  std::pair<double, double> range(const Vector& terms) {
    check_interrupt();
    model_.changeColsCost(static_cast<HighsInt>(terms.size()), integers_.data(), terms.data());
    const auto best = [&](ObjSense sense) {
      model_.changeObjectiveSense(sense);
      model_.run();
      return model_.getInfo().objective_function_value;
    };
    return {best(ObjSense::kMinimize), best(ObjSense::kMaximize)};
  }

 private:
  Highs model_;
  const std::vector<HighsInt>& integers_;
  Vector center_;
};

/// Multiplies terms that have few decimals by a power of ten, which it returns: sums of whole numbers are exact.
double make_whole(Vector& terms) {
  constexpr double greatest = 1e6;
  const auto is_whole = [](double x) { return std::abs(x - std::rint(x)) <= 1e-9 * std::abs(x); };
  double unit = 1.0;
  while (unit < greatest && !std::ranges::all_of(terms, [&](double x) { return is_whole(unit * x); })) unit *= 10.0;
  for (double& x : terms) x = is_whole(unit * x) ? std::rint(unit * x) : unit * x;
  return unit;
}

/// The algorithm of Lenstra, Lenstra and Lovasz. Wherever it ends, the vectors make the same lattice as before.
void shorten(std::vector<Vector>& basis, const Vector& widths) {
  constexpr int most_steps = 10000;  // rounding errors might keep it for ever
  const auto measured = [&](Vector vector) {
    for (std::size_t i = 0; i < vector.size(); ++i) vector[i] /= widths[i];
    return vector;
  };
  std::vector<Vector> apart(basis.size());  // what each has at right angles to those before
  std::size_t k = 0;
  for (int step = 0; k < basis.size() && step < most_steps; ++step) {
    check_interrupt();
    for (std::size_t j = k; j-- > 0;) {
      const double times = std::rint(dot(measured(basis[k]), apart[j]) / dot(apart[j], apart[j]));
      if (times != 0.0) add(basis[k], -times, basis[j]);
    }
    Vector rest = measured(basis[k]);
    double last = 0.0;
    for (std::size_t j = 0; j < k; ++j) {
      last = dot(rest, apart[j]) / dot(apart[j], apart[j]);
      add(rest, -last, apart[j]);
    }
    if (k > 0 && dot(rest, rest) < (0.75 - last * last) * dot(apart[k - 1], apart[k - 1])) {
      std::swap(basis[k], basis[k - 1]);
      --k;
    } else {
      apart[k++] = std::move(rest);
    }
  }
}

/// Lets narrow rows count more and more: at once, they would leave nothing but rounding errors of the others. A whole
/// number that goes less than 1 doesn't go at all.
void shorten_by_degrees(std::vector<Vector>& basis, const Vector& widths) {
  constexpr double narrowest = 1e-6;
  for (double least = std::ranges::max(widths); least > narrowest; least /= 100.0) {
    Vector wider;
    for (const double width : widths) wider.push_back(std::max(width < 1.0 ? 0.0 : width, least));
    shorten(basis, wider);
  }
}

/// The model with a row for each of the integers that says what it is, and has its bounds.
HighsLp with_rows_of(const HighsLp& lp, const std::vector<HighsInt>& integers) {
  Highs model;
  model.setOptionValue("output_flag", false);
  model.passModel(lp);
  constexpr double one = 1.0;
  for (const HighsInt j : integers) {
    model.addRow(lp.col_lower_[j], lp.col_upper_[j], 1, &j, &one);
    model.changeColBounds(j, -kHighsInf, kHighsInf);
  }
  HighsLp result = model.getLp();
  result.ensureColwise();
  return result;
}

/// Gives the integers the bounds that follow from all rows together.
void limit(HighsLp& lp, const HighsOptions& options, const std::vector<HighsInt>& integers) {
  Relaxation relaxation(lp, options, integers, far_away);
  Vector terms(integers.size());
  for (std::size_t k = 0; k < integers.size(); ++k) {
    terms[k] = 1.0;
    const auto [least, greatest] = relaxation.range(terms);
    lp.col_lower_[integers[k]] = std::floor(least);
    lp.col_upper_[integers[k]] = std::ceil(greatest);
    terms[k] = 0.0;
  }
}

}  // namespace

std::vector<HighsInt> integers_to_untangle(const HighsLp& lp) {
  std::vector<HighsInt> integers;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    const bool has_two_values = lp.col_upper_[j] - lp.col_lower_[j] <= 1.0;
    if (lp.integrality_[j] == HighsVarType::kInteger && !has_two_values) integers.push_back(j);
  }
  return integers;
}

HighsLp untangle_integers(const HighsLp& model, const HighsOptions& options) {
  const std::vector<HighsInt> integers = integers_to_untangle(model);
  HighsLp lp = with_rows_of(model, integers);
  const std::size_t rows = lp.num_row_;

  std::vector<Vector> basis;  // of each integer, the terms in all rows and the cost
  for (const HighsInt j : integers) {
    Vector& column = basis.emplace_back(rows + 1);
    for (HighsInt e = lp.a_matrix_.start_[j]; e < lp.a_matrix_.start_[j + 1]; ++e) {
      column[lp.a_matrix_.index_[e]] = lp.a_matrix_.value_[e];
    }
    column[rows] = lp.col_cost_[j];
  }
  constexpr double beyond_all = 1e6;
  constexpr std::size_t most_vectors = 100;  // more would take minutes: they stay as they are, near the center
  Relaxation relaxation(lp, options, integers, beyond_all);
  const bool are_few = basis.size() <= most_vectors;
  Vector units(rows + 1, 1.0);
  Vector widths(rows + 1);
  for (std::size_t row = 0; are_few && row <= rows; ++row) {
    Vector terms;
    for (const Vector& column : basis) terms.push_back(column[row]);
    units[row] = make_whole(terms);
    for (std::size_t k = 0; k < terms.size(); ++k) basis[k][row] = terms[k];
    const auto [least, greatest] = relaxation.range(terms);
    widths[row] = greatest - least;
  }
  Vector center(rows + 1);
  for (std::size_t k = 0; k < basis.size(); ++k) add(center, relaxation.center()[k], basis[k]);
  if (are_few) shorten_by_degrees(basis, widths);

  // The center is a column that is always 1.
  const HighsSparseMatrix before = std::exchange(lp.a_matrix_, {});
  lp.a_matrix_.num_row_ = lp.num_row_;
  const auto add_column = [&](const Vector& column) {
    std::vector<HighsInt> indices;
    Vector values;
    for (std::size_t row = 0; row < rows; ++row) {
      if (column[row] == 0.0) continue;
      indices.push_back(static_cast<HighsInt>(row));
      values.push_back(column[row] / units[row]);
    }
    lp.a_matrix_.addVec(static_cast<HighsInt>(indices.size()), indices.data(), values.data());
    return column[rows] / units[rows];
  };
  for (HighsInt j = 0, k = 0; j < lp.num_col_; ++j) {
    if (k < std::ssize(integers) && integers[k] == j) {
      lp.col_cost_[j] = add_column(basis[k++]);
    } else {
      const HighsInt start = before.start_[j];
      lp.a_matrix_.addVec(before.start_[j + 1] - start, &before.index_[start], &before.value_[start]);
    }
  }
  lp.col_cost_.push_back(add_column(center));
  lp.col_lower_.push_back(1.0);
  lp.col_upper_.push_back(1.0);
  lp.integrality_.push_back(HighsVarType::kContinuous);
  ++lp.num_col_;
  limit(lp, options, integers);
  return lp;
}

}  // namespace zelk
