/*
 * Checks run_highs on small models whose answers are known by arithmetic, by parity or by trying
 * all integers. SmallModel collects columns and rows into a HighsLp, and solve passes it to a
 * fresh Highs and returns status and cost. The models concentrate on what is hard for a solver:
 * integers without bounds, huge or tiny numbers, empty rows, and contradictions that rounding to
 * fractions hides. Some of them must simply come to an end.
 */
#include "engine/lp/run_highs.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <random>

using namespace zelk;

namespace {

/// A model without rows; rows are added densely.
struct SmallModel {
  HighsLp lp;

  // Stored by rows, a new row is appended at the end and a later column leaves the entries in
  // place.
  SmallModel() { lp.a_matrix_.format_ = MatrixFormat::kRowwise; }

  void column(double cost, double lower, double upper, HighsVarType type = HighsVarType::kContinuous) {
    ++lp.num_col_;
    lp.col_cost_.push_back(cost);
    lp.col_lower_.push_back(lower);
    lp.col_upper_.push_back(upper);
    lp.integrality_.push_back(type);
  }

  // The list may be shorter than the number of columns; those left out count as 0. Zeros are not
  // stored, so {0} makes an empty row.
  void row(double lower, const std::vector<double>& coefficients, double upper) {
    ++lp.num_row_;
    lp.row_lower_.push_back(lower);
    lp.row_upper_.push_back(upper);
    for (std::size_t column = 0; column < coefficients.size(); ++column) {
      if (coefficients[column] == 0.0) continue;
      lp.a_matrix_.index_.push_back(static_cast<HighsInt>(column));
      lp.a_matrix_.value_.push_back(coefficients[column]);
    }
    // Each entry marks where a row ends and the next begins, so it is written after the row's
    // coefficients.
    lp.a_matrix_.start_.push_back(static_cast<HighsInt>(lp.a_matrix_.index_.size()));
  }
};

// The objective is 0 unless the status is optimal, so the status has to be looked at first.
struct Answer {
  HighsModelStatus status;
  double objective;
};

Answer solve(const HighsLp& lp, int threads = 1) {
  Highs highs;
  highs.setOptionValue("output_flag", false);
  highs.setOptionValue("threads", threads);
  // A mere warning would fail here too, so the models must be well formed.
  REQUIRE(highs.passModel(lp) == HighsStatus::kOk);
  const HighsModelStatus status = run_highs(highs);
  // run_highs may change options for its own attempts, but has to leave these two as it found
  // them.
  CHECK(highs.getOptions().presolve == kHighsChooseString);
  CHECK_FALSE(highs.getOptions().solve_relaxation);
  const bool has_answer = status == HighsModelStatus::kOptimal;
  // The cost is computed anew from the column values, so it belongs to the returned solution and
  // not to a bound or an earlier attempt.
  return {status, has_answer ? highs.getLp().objectiveValue(highs.getSolution().col_value) : 0.0};
}

// HiGHS takes bounds of this size as infinite by default.
constexpr double infinity = 1e20;

/// The least cost over all values of the integer columns from `column` on; the continuous ones are left to the solver.
double best_of_all(HighsLp& lp, HighsInt column) {
  if (column == lp.num_col_) {
    const Answer answer = solve(lp);
    return answer.status == HighsModelStatus::kOptimal ? answer.objective : std::numeric_limits<double>::infinity();
  }
  if (lp.integrality_[column] == HighsVarType::kContinuous) return best_of_all(lp, column + 1);
  const double lower = lp.col_lower_[column];
  const double upper = lp.col_upper_[column];
  // With its value fixed, the column can pass as continuous, so the solver gets a plain linear
  // program without any search for integers.
  lp.integrality_[column] = HighsVarType::kContinuous;
  double best = std::numeric_limits<double>::infinity();
  // Bounds are rounded inward: from -2.25 to 1.25 the values -2, -1, 0 and 1 are tried.
  for (double value = std::ceil(lower); value <= upper; ++value) {
    lp.col_lower_[column] = lp.col_upper_[column] = value;
    best = std::min(best, best_of_all(lp, column + 1));
  }
  // The caller goes on with the same model for its next value, so bounds and type must be as
  // before.
  lp.col_lower_[column] = lower;
  lp.col_upper_[column] = upper;
  lp.integrality_[column] = HighsVarType::kInteger;
  return best;
}

}  // namespace

TEST_CASE("a unit whose start costs 5,000 stays off where a dearer one can serve the load") {
  SmallModel model;
  model.column(10, 0, infinity);
  model.column(20, 0, infinity);
  model.column(5000, 0, 1, HighsVarType::kInteger);
  model.row(80, {1, 1, 0}, 80);
  // The cheap unit gives at most 100 times its start. Even a fractional start of 0.8 would cost
  // 800 + 4000, more than the 1600 of the dear unit.
  model.row(-infinity, {1, 0, -100}, 0);
  const Answer answer = solve(model.lp);
  CHECK(answer.status == HighsModelStatus::kOptimal);
  CHECK(answer.objective == doctest::Approx(1600));
}

TEST_CASE("no combination of the integers beats the answer") {
  std::mt19937 random(15);
  const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
  int solved = 0;
  for (int attempt = 0; attempt < 400; ++attempt) {
    CAPTURE(attempt);
    // Half of the models count their costs in a unit 100,000 times larger, which must not change
    // which answer is best.
    const double euro = attempt % 2 == 0 ? 1.0 : 1e-5;
    SmallModel model;
    const int columns = pick(2, 5);
    for (int column = 0; column < columns; ++column) {
      const bool is_integer = pick(0, 2) > 0;
      // Half of the integer columns get bounds a quarter outside whole numbers, which have to be
      // rounded inward.
      const double fraction = is_integer ? 0.25 * pick(0, 1) : 0.0;
      model.column(euro * pick(-5, 5), pick(-2, 0) - fraction, pick(0, 2) + fraction,
                   is_integer ? HighsVarType::kInteger : HighsVarType::kContinuous);
    }
    for (int row = pick(0, 4); row > 0; --row) {
      std::vector<double> coefficients(columns);
      for (double& coefficient : coefficients) coefficient = pick(-3, 3);
      const double bound = pick(-4, 6);
      const int sense = pick(0, 4);
      // Senses 0 and 1 give an upper limit, 2 an equation, 3 and 4 a lower limit.
      model.row(sense <= 1 ? -infinity : bound, coefficients, sense >= 3 ? infinity : bound);
    }
    const double best = best_of_all(model.lp, 0);
    const Answer answer = solve(model.lp);
    if (std::isinf(best)) {
      // All columns have finite bounds, so a model without an optimum cannot be unbounded.
      CHECK(answer.status == HighsModelStatus::kInfeasible);
    } else {
      REQUIRE(answer.status == HighsModelStatus::kOptimal);
      // Both costs are brought back to the same unit, since a tiny difference in the small one
      // would count as none.
      CHECK(answer.objective / euro == doctest::Approx(best / euro).epsilon(1e-5));
      ++solved;
    }
  }
  CHECK(solved > 200);
}

TEST_CASE("the best answer counts where HiGHS cuts it off at the root") {
  // A unit that may stop, two loads that may be shed, and the angles of four buses.
  SmallModel model;
  model.column(86, 0, 1);
  for (int i = 0; i < 2; ++i) model.column(0, 0, 1, HighsVarType::kInteger);
  model.column(663, 0, 0.2);
  model.column(861, 0, 0.1);
  for (int i = 0; i < 4; ++i) model.column(0, -6, 6);
  // Exactly one of the two integers is 1. By the next two rows the unit lies between 0.2 and 1 if
  // it is the first, and at 0 otherwise.
  model.row(-1, {0, -1, -1}, -1);
  model.row(0, {1, -0.2}, infinity);
  model.row(-infinity, {1, -1}, 0);
  model.row(0.3, {0, 0, 0, 1, 1, 30}, 0.3);
  model.row(2, {1, 0, 0, 0, 0, -68, 8, 30}, 2);
  model.row(0, {0, 0, 0, 0, 0, 8, -69, 55, 6}, 0);
  model.row(-2, {0, 0, 0, 0, 0, 30, 55, -84}, -2);
  model.row(0, {0, 0, 0, 0, 0, 0, 6, 0, -6}, 0);
  CHECK(solve(model.lp).objective == doctest::Approx(20.1362).epsilon(1e-4));
}

TEST_CASE("integers that no row mentions take their best bound") {
  SmallModel model;
  model.column(-1, 0.5, 3.7, HighsVarType::kInteger);
  // The row has no terms; its sum of 0 lies within -1 and 1. The integers from 1 to 3 remain, and
  // the best is 3.
  model.row(-1, {0}, 1);
  CHECK(solve(model.lp).objective == doctest::Approx(-3));
  // Here the empty sum would have to be at least 1.
  model.row(1, {0}, 2);
  CHECK(solve(model.lp).status == HighsModelStatus::kInfeasible);
}

TEST_CASE("rounding errors of large terms neither end the process nor change the answer") {
  SmallModel model;
  model.column(-1, -1, 1e9, HighsVarType::kInteger);
  model.column(0, 0, 1e9);
  model.column(0, 0, 1, HighsVarType::kInteger);
  // The first column is at least -1, so the row needs the last one at 1. Then first + 4.703 *
  // second = -1, which leaves -1 and 0, at a cost of 1.
  model.row(-1e6, {1, 4.703, -999999}, -1e6);
  model.row(6.8, {-5.319, -1e-8, 12.436}, infinity);
  CHECK(solve(model.lp).objective == doctest::Approx(1));

  SmallModel equation;
  equation.column(1, 2.1, 1e9, HighsVarType::kInteger);
  // 7 * 1.0001 = 7.0007 meets the equation exactly, and 7 * 2.07e7 = 1.449e8 is just enough for
  // the next row.
  equation.row(7.0007, {1.0001}, 7.0007);
  equation.row(-infinity, {-2.07e7}, -1.448e8);
  CHECK(solve(equation.lp).objective == doctest::Approx(7));
}

TEST_CASE("bounds that mean none don't end the process") {
  SmallModel cuts;
  cuts.column(1, 0, 1, HighsVarType::kInteger);
  cuts.column(0.502, -1, 10.7953, HighsVarType::kInteger);
  cuts.column(0, 0, 1, HighsVarType::kInteger);
  cuts.column(-1, -1e7, 12, HighsVarType::kInteger);
  cuts.column(1, 4.61348, 10, HighsVarType::kInteger);
  cuts.column(0, 0, 1, HighsVarType::kInteger);
  cuts.row(-12, {-8, 0, 0, -1, 0, 1}, -12);
  // The fourth column ends at 12, so this bound is far out of reach.
  cuts.row(-1e15, {0, 0, 0, -7}, infinity);
  cuts.row(-infinity, {0, 0, 1, 1.667, -1}, 11.004);
  // The fourth column goes to 12, and the last row then asks the fifth for 1.667 * 12 - 11.004 =
  // 9. The cost is -0.502 - 12 + 9.
  CHECK(solve(cuts.lp).objective == doctest::Approx(-3.502));

  SmallModel one_column;
  one_column.column(-1, -0.6, infinity, HighsVarType::kInteger);
  one_column.row(-infinity, {4.323}, 1e15);
  one_column.row(21.915, {4.343}, infinity);
  // This time 1e15 does bind. Rounding down to an integer is lost in the tolerance.
  CHECK(solve(one_column.lp).objective == doctest::Approx(-1e15 / 4.323));

  SmallModel presolve;
  presolve.column(-1, -1e9, 1e15);
  presolve.column(0, -1e7, 8);
  presolve.column(-1, -0.02, 1e12);
  presolve.column(0, 0, 8);
  presolve.row(19.584, {-3.394, 3.86, 1, 20000}, 19.584);
  // The third column reaches 1e12, and the equation gives the first one, with 3.86 * 8 + 20000 * 8
  // = 160030.88 from the other two.
  CHECK(solve(presolve.lp).objective == doctest::Approx(-1e12 - (1e12 + 160030.88 - 19.584) / 3.394));
}

TEST_CASE("coefficients far apart don't end the process") {
  SmallModel model;
  model.column(1.0, 0.0, 1e9);
  model.column(-7.0, -kHighsInf, 1e9);
  model.row(-4e8, {-1e8, 6.23e-5}, -4e8);
  model.row(-2.0, {1.0, 2.0}, kHighsInf);
  // This fixes the first column at 4, so the first row leaves 0 for the second, and the cost is 4.
  model.row(4.0, {1.0, 0.0}, 4.0);
  const Answer answer = solve(model.lp);
  CHECK(answer.status == HighsModelStatus::kOptimal);
  CHECK(answer.objective == doctest::Approx(4.0));
}

TEST_CASE("an unbounded model that presolve calls infeasible is unbounded") {
  SmallModel model;
  model.column(-3, -infinity, infinity);
  model.column(3, -infinity, infinity);
  model.column(4, -3, infinity);
  // Raising the first column and lowering the second by the same amount keeps both rows and saves
  // 6 for each step.
  model.row(-infinity, {1, 1, 2}, 3);
  model.row(-3, {1, 1, 3}, infinity);
  CHECK(solve(model.lp).status == HighsModelStatus::kUnbounded);
  model.column(0, 0, 1);
  // A column of at most 1 cannot reach 2. The endless direction is still there, but no longer
  // starts from a solution.
  model.row(2, {0, 0, 0, 1}, 3);
  CHECK(solve(model.lp).status == HighsModelStatus::kInfeasible);
}

TEST_CASE("each run has its own number of threads") {
  SmallModel model;
  model.column(1, 2, 3);
  // The runs share a process, and HiGHS keeps its worker threads between runs, so a changed number
  // must take effect each time. With 0, HiGHS chooses the number itself.
  for (const int threads : {1, 2, 0, 1}) CHECK(solve(model.lp, threads).objective == doctest::Approx(2));
}

TEST_CASE("integers without bounds that make up for each other neither end the process nor keep it for ever") {
  constexpr auto integer = HighsVarType::kInteger;
  SmallModel infeasible;  // 2 b + 100 i + 100 j + 5 x = 10
  infeasible.column(1, 0, 1, integer);
  for (int i = 0; i < 2; ++i) infeasible.column(0, -infinity, infinity, integer);
  infeasible.column(0, 0, 1);
  // 2 b + 5 x lies between 0 and 7, and the other two add multiples of 100, so 10 is out of reach.
  // Since i and j can offset each other, branching on them alone has no end.
  infeasible.row(10, {2, 100, 100, 5}, 10);
  CHECK(solve(infeasible.lp).status == HighsModelStatus::kInfeasible);

  SmallModel endless;  // 3 a + 3 b + c <= 50
  for (int i = 0; i < 2; ++i) endless.column(-3, -infinity, infinity, integer);
  endless.column(100, 0, 10);
  endless.row(-infinity, {3, 3, 1}, 50);
  // a + b is at most 50 / 3, so 16 as an integer, while a and b can each be anything.
  CHECK(solve(endless.lp).objective == doctest::Approx(-48));

  SmallModel half;  // 2 a - 2 b = 1, which has bounds at one side alone
  for (int i = 0; i < 2; ++i) half.column(1, 0, infinity, integer);
  half.row(1, {2, -2}, 1);
  // The difference of two even numbers is never 1, and a and b may grow together for ever.
  CHECK(solve(half.lp).status == HighsModelStatus::kInfeasible);
}

TEST_CASE("integers without bounds have the best of all answers nearby") {
  std::mt19937 random(54);
  const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
  for (int attempt = 0; attempt < 200; ++attempt) {
    CAPTURE(attempt);
    // a i + b j + c x = d, where x is as little as it can be
    const double a = pick(2, 9), b = pick(2, 9), c = pick(1, 3), d = pick(-20, 20);
    SmallModel model;
    for (int i = 0; i < 2; ++i) model.column(0, -infinity, infinity, HighsVarType::kInteger);
    model.column(1, 0, 1);
    model.row(d, {a, b, c}, d);
    const double measure = std::gcd(static_cast<int>(a), static_cast<int>(b));
    // a i + b j reaches just the multiples of the greatest common divisor, so c x has to cover the
    // rest above the next lower one. For a = 4, b = 6, c = 2 and d = -3 that multiple is -4 and x
    // is 0.5. Using floor keeps the rest from being negative when d is.
    const double least = (d - measure * std::floor(d / measure)) / c;
    const Answer answer = solve(model.lp);
    // x may not exceed 1: a rest of 2 with c = 1 has no solution.
    CHECK((answer.status == HighsModelStatus::kOptimal) == (least <= 1.0));
    if (least <= 1.0) CHECK(answer.objective == doctest::Approx(least));
  }
}

TEST_CASE("integers without bounds meet rows of few decimals, at the least cost") {
  struct Row {
    std::vector<double> terms;
    double from, to;
  };
  struct Program {
    double lower;
    std::vector<double> costs;
    std::vector<Row> rows;
    double least;  // by trying all that cost less
  };
  // Where costs are 0, finding any solution is the task. In the fifth program the row times ten is
  // -8 a + 8 b - 25 c + 30 d = 18; with a = b = 0 the left side is a multiple of 5, so something
  // must be paid, and b = 1, c = d = 2 does it for 1.
  const std::vector<Program> programs{
      {-infinity, {0, 0, 0}, {{{-3.96, 1.8, -2.85}, 15.36, 15.36}, {{-3.24, -3.38, 0.13}, 100.2, 100.2}}, 0},
      {-infinity, {0, 0, 0}, {{{4.96, -0.12, 1.3}, 27.78, 27.78}, {{-2.4, 1.69, -1.99}, -35.47, -35.47}}, 0},
      {0,
       {0, 2, 5, 5, 0, 0},
       {{{1.45, 0.31, 1.28, -2.97, -3.9, -1.8}, -54.73, -54.73},
        {{3.5, 0.64, 1.36, 3.28, 2.18, -3.88}, 179.03, 179.13}},
       12},
      {0, {0, 1, 5, 2, 5}, {{{3.38, -2.05, 0.42, -2.59, 1.18}, 81.29, 81.29}}, 11},
      {0, {5, 1, 0, 0}, {{{-0.8, 0.8, -2.5, 3}, 1.8, 1.8}}, 1},
      {0, {2, 3, 4, 5}, {{{-1.06, 4.77, 4.7, 0.8}, 65.53, 65.53}, {{2.76, 2.86, 1.58, -3.39}, 44.7, 44.7}}, 143},
  };
  for (const Program& program : programs) {
    CAPTURE(program.least);
    SmallModel model;
    // The lower bound is the same for all columns of a program, and no column has an upper one.
    for (const double cost : program.costs) model.column(cost, program.lower, infinity, HighsVarType::kInteger);
    for (const Row& row : program.rows) model.row(row.from, row.terms, row.to);
    const Answer answer = solve(model.lp);
    CHECK(answer.status == HighsModelStatus::kOptimal);
    CHECK(answer.objective == doctest::Approx(program.least));
  }
}

TEST_CASE("integers without bounds go as far as the least cost asks") {
  constexpr double boxes_a_run = 1e5;
  const double demand[] = {45813, 52965, 80212};
  SmallModel model;
  for (const double price : {0.638, 0.794, 0.818}) model.column(price, 0, infinity, HighsVarType::kInteger);
  for (const double storage : {0.045, 0.002, 0.02}) model.column(storage, 0, infinity);
  for (const double start : {783, 4119, 4260}) model.column(start, 0, 1, HighsVarType::kInteger);
  for (int t = 0; t < 3; ++t) {
    // Columns 0 to 2 are the boxes of each period, 3 to 5 the stock at its end, and 6 to 8 whether
    // it has a run.
    std::vector<double> stock(9);
    stock[t] = 6;  // pieces in a box
    // The stock of the period before is at t + 2; the first period has none.
    if (t > 0) stock[t + 2] = 1;
    stock[t + 3] = -1;
    model.row(demand[t], stock, demand[t]);
    std::vector<double> run(9);
    run[t] = 1;
    // Boxes need a run, and a run allows 100,000 of them, far more than the total demand asks for.
    run[t + 6] = -boxes_a_run;
    model.row(-infinity, run, 0);
  }
  // The demand is 178,990 pieces, or 29,831.7 boxes, so the last box leaves two pieces over. Two
  // further starts would cost more than the storage they save.
  CHECK(solve(model.lp).objective == doctest::Approx(25969.336));  // all in the first run: 29,832 boxes
}

TEST_CASE("a program written for integers that were there first has an answer, and none a hundredth beside it") {
  std::mt19937 random(59);
  const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
  for (int attempt = 0; attempt < 100; ++attempt) {
    CAPTURE(attempt);
    const int count = pick(3, 7);
    const bool is_free = pick(0, 1) == 1;
    SmallModel model;
    std::vector<int> known;
    double cost = 0.0;
    for (int i = 0; i < count; ++i) {
      // Integers are drawn first and the rows are computed from them, so a solution exists by
      // construction.
      known.push_back(pick(is_free ? -20 : 0, 20));
      // Columns without bounds cost nothing, since otherwise the cost could fall without end.
      model.column(is_free ? 0 : pick(0, 5), is_free ? -infinity : 0, infinity, HighsVarType::kInteger);
      cost += model.lp.col_cost_.back() * known.back();
    }
    for (int row = pick(1, 2); row > 0; --row) {
      std::vector<double> terms(count);
      int sum = 0;
      for (int i = 0; i < count; ++i) {
        const int hundredths = 2 * pick(-250, 250);  // with these, no sum is odd
        terms[i] = hundredths / 100.0;
        // Sums are kept in whole hundredths, so parity is exact until the division. 124 * 3 - 50 *
        // 2 = 272 is even, as is any sum of even terms.
        sum += hundredths * known[i];
      }
      model.row(sum / 100.0, terms, sum / 100.0);
    }
    const Answer answer = solve(model.lp);
    REQUIRE(answer.status == HighsModelStatus::kOptimal);
    // The drawn integers are one solution, and the best one cannot cost more.
    CHECK(answer.objective <= cost + 1e-6);
    // The last row now asks for an odd number of hundredths, such as 273, which even terms cannot
    // give.
    model.lp.row_lower_.back() = model.lp.row_upper_.back() = model.lp.row_upper_.back() + 0.01;
    CHECK(solve(model.lp).status == HighsModelStatus::kInfeasible);
  }
}

TEST_CASE("jobs whose starts have no bounds take as long together as one after the other") {
  const std::vector<double> durations{3, 5, 2, 7, 4, 6, 1};
  // 7 jobs make 7 * 6 / 2 = 21 pairs, each with a column for its order.
  constexpr int pairs = 21;
  const std::size_t count = durations.size();
  SmallModel model;  // the starts, the time that all take, and who of two is first
  for (std::size_t i = 0; i < count; ++i) model.column(0, -infinity, infinity, HighsVarType::kInteger);
  model.column(1, 0, infinity);
  for (int pair = 0; pair < pairs; ++pair) model.column(0, 0, 1, HighsVarType::kInteger);
  // The columns of the order follow the 7 starts and the total time at index 7.
  std::size_t order = count + 1;
  const auto row = [&](std::size_t later, std::size_t earlier, std::size_t other, double term, double least) {
    std::vector<double> coefficients(count + 1 + pairs);
    coefficients[later] = 1;
    coefficients[earlier] = -1;
    coefficients[other] = term;
    model.row(least, coefficients, infinity);
  };
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t j = 0; j < count; ++j) {
      // Reads start i - start j + total >= duration j. As it holds for each pair, the total spans
      // from the earliest start to the latest end, and no start has to be fixed at 0.
      if (i != j) row(i, j, count, 1, durations[j]);  // all end within that time after any start
    }
    for (std::size_t j = i + 1; j < count; ++j, ++order) {
      // With the order at 0, j starts after i has ended; at 1 the row is eased by 100, and the
      // next one puts i after j instead. 100 suffices, as within a total of 28 no two starts are
      // that far apart.
      row(j, i, order, 100, durations[i]);
      row(i, j, order, -100, durations[j] - 100);
    }
  }
  // The jobs cannot overlap, so the least total is the sum 3 + 5 + 2 + 7 + 4 + 6 + 1.
  CHECK(solve(model.lp).objective == doctest::Approx(28));
}
