/*
 * Solves 500 seeded random models with HiGHS, once whole and once as make_smaller leaves them, and
 * expects equal least costs. Where there is an answer, smaller->whole turns that of the reduced
 * model into one for the whole model, whose rows it must meet.
 */
#include "engine/lp/smaller_model.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <random>

#include "engine/lp/run_highs.hpp"

using namespace zelk;

namespace {

/// Some integers and others, of which a few are fixed and a few have no end, in rows of which some say little.
HighsLp random_model(unsigned seed) {
  std::mt19937 random(seed);
  // Both ends are included. The standard fixes the raw draws of mt19937, so a seed gives the same
  // model everywhere, which a std distribution would not promise.
  const auto pick = [&](int from, int to) { return from + static_cast<int>(random() % (to - from + 1)); };
  HighsLp lp;
  lp.num_col_ = pick(4, 8);
  lp.num_row_ = pick(3, 6);
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    lp.integrality_.push_back(pick(0, 2) > 0 ? HighsVarType::kInteger : HighsVarType::kContinuous);
    lp.col_cost_.push_back(pick(-5, 20));
    lp.col_lower_.push_back(pick(-2, 1));
    const bool has_end = lp.integrality_.back() == HighsVarType::kInteger || pick(0, 2) > 0;
    lp.col_upper_.push_back(has_end ? lp.col_lower_.back() + pick(0, 3) : kHighsInf);
  }
  HighsSparseMatrix& matrix = lp.a_matrix_;
  matrix.format_ = MatrixFormat::kRowwise;
  matrix.num_col_ = lp.num_col_;
  matrix.num_row_ = lp.num_row_;
  matrix.start_ = {0};
  for (HighsInt row = 0; row < lp.num_row_; ++row) {
    for (HighsInt j = 0; j < lp.num_col_; ++j) {
      const int value = pick(-6, 6);
      if (value == 0 || pick(0, 1) == 0) continue;
      matrix.index_.push_back(j);
      matrix.value_.push_back(value);
    }
    matrix.start_.push_back(static_cast<HighsInt>(matrix.index_.size()));
    const int kind = pick(0, 5);
    const int bound = pick(-8, 8);
    lp.row_lower_.push_back(kind < 3 ? bound : -kHighsInf);
    // Kinds 0 and 1 give a range, or an equation if 0 is added; kind 2 has only a lower bound,
    // kinds 3 to 5 only an upper one.
    lp.row_upper_.push_back(kind < 2 ? bound + pick(0, 9) : kind < 3 ? kHighsInf : bound);
  }
  return lp;
}

/// The least cost, and infinity where the model has no answer.
double least_cost(const HighsLp& lp, std::vector<double>& x) {
  Highs highs;
  highs.setOptionValue("output_flag", false);
  highs.setOptionValue("threads", 1);
  // By default HiGHS may stop a little short of the optimum, and two such costs need not agree.
  highs.setOptionValue("mip_rel_gap", 0.0);
  REQUIRE(highs.passModel(lp) == HighsStatus::kOk);
  // Without columns nothing is run: x stays empty and the cost is the model's offset.
  if (lp.num_col_ > 0 && run_highs(highs) != HighsModelStatus::kOptimal) return kHighsInf;
  x = highs.getSolution().col_value;
  return lp.objectiveValue(x);
}

// The most by which a row is missed, or 0 if all are met. Rows are read through start_, so the
// matrix must be row-wise.
double broken_by(const HighsLp& lp, const std::vector<double>& x) {
  double worst = 0.0;
  for (HighsInt row = 0; row < lp.num_row_; ++row) {
    double sum = 0.0;
    for (HighsInt e = lp.a_matrix_.start_[row]; e < lp.a_matrix_.start_[row + 1]; ++e) {
      sum += lp.a_matrix_.value_[e] * x[lp.a_matrix_.index_[e]];
    }
    worst = std::max({worst, lp.row_lower_[row] - sum, sum - lp.row_upper_[row]});
  }
  return worst;
}

}  // namespace

TEST_CASE("A smaller model has the best answers of the whole one") {
  int smaller_ones = 0;
  int without_answer = 0;
  for (unsigned seed = 0; seed < 500; ++seed) {
    CAPTURE(seed);
    const HighsLp whole = random_model(seed);
    std::vector<double> x;
    const double cost = least_cost(whole, x);
    const auto smaller = make_smaller(whole);
    // No reduced model means that the whole has no answer, so HiGHS must have found none.
    if (!smaller) {
      CHECK(std::isinf(cost));
      ++without_answer;
      continue;
    }
    smaller_ones += smaller->lp.num_col_ < whole.num_col_ && smaller->lp.num_row_ < whole.num_row_;
    std::vector<double> rest;
    const double cost_of_rest = least_cost(smaller->lp, rest);
    REQUIRE(std::isinf(cost) == std::isinf(cost_of_rest));
    if (std::isinf(cost)) continue;
    CHECK(cost_of_rest == doctest::Approx(cost));
    CHECK(broken_by(whole, smaller->whole(rest)) < 1e-5);
  }
  // Without this count, a make_smaller that returned each model unchanged would pass.
  CHECK(smaller_ones > 50);
  CHECK(without_answer > 10);
}
