#include "engine/lp/run_highs.hpp"

#include <pthread.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "engine/core/interrupt.hpp"
#include "engine/lp/branch_on_integers.hpp"
#include "engine/lp/smaller_model.hpp"

namespace zelk {
namespace {

constexpr double integer_tolerance = 1e-6;
constexpr int optional_presolve_rules = (1 << kPresolveRuleCount) - (1 << kPresolveRuleFirstAllowOff);

bool presolve_errs_with_integers(const Highs& highs) { return highs.versionMajor() == 1 && highs.versionMinor() < 15; }

/// HiGHS keeps its worker threads for the thread that calls it, and refuses to run with another number of them.
void allow_thread_count(const Highs& highs) {
  thread_local HighsInt threads = 0;
  if (threads == highs.getOptions().threads) return;
  Highs::resetGlobalScheduler();
  threads = highs.getOptions().threads;
}

/// HiGHS would wait for its threads for ever in a forked process, which has none of them: they end before it starts.
/// Only a signal handler forks during a run, which goes on with its threads.
class Run {
 public:
  Run() {
    [[maybe_unused]] static const int added = pthread_atfork(end_threads, nullptr, nullptr);
    ++running_;
  }
  ~Run() { --running_; }

 private:
  static void end_threads() {
    if (running_ == 0) Highs::resetGlobalScheduler(true);
  }

  static thread_local int running_;
};
thread_local int Run::running_ = 0;

/// Ends the run once the user wants so.
void hear_the_user(Highs& highs) {
  highs.setCallback([](int, const std::string&, const HighsCallbackOutput*, HighsCallbackInput* input, void*) {
    input->user_interrupt = is_interrupted();
  });
  highs.startCallback(kCallbackSimplexInterrupt);
  highs.startCallback(kCallbackIpmInterrupt);
  highs.startCallback(kCallbackMipInterrupt);
}

/// Without presolve HiGHS aborts at fractional bounds of an integer column.
void round_integer_bounds(Highs& highs) {
  const HighsLp& lp = highs.getLp();
  std::vector<HighsInt> columns;
  std::vector<double> lower;
  std::vector<double> upper;
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    if (lp.integrality_[column] != HighsVarType::kInteger) continue;
    const double rounded_lower = std::ceil(lp.col_lower_[column] - integer_tolerance);
    const double rounded_upper = std::floor(lp.col_upper_[column] + integer_tolerance);
    if (rounded_lower == lp.col_lower_[column] && rounded_upper == lp.col_upper_[column]) continue;
    columns.push_back(column);
    lower.push_back(rounded_lower);
    upper.push_back(rounded_upper);
  }
  if (columns.empty()) return;
  highs.changeColsBounds(static_cast<HighsInt>(columns.size()), columns.data(), lower.data(), upper.data());
}

double sign_of_costs(const HighsLp& lp) { return lp.sense_ == ObjSense::kMinimize ? 1.0 : -1.0; }

/// Whether a column without end lowers the cost. No other model is unbounded.
bool may_be_unbounded(const HighsLp& lp) {
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double cost = sign_of_costs(lp) * lp.col_cost_[column];
    if (cost != 0.0 && std::isinf(cost > 0.0 ? lp.col_lower_[column] : lp.col_upper_[column])) return true;
  }
  return false;
}

/// Replaces bounds by 0 where they are finite, and by `otherwise` where there are none.
void keep_direction(std::vector<double>& bounds, double otherwise) {
  for (double& bound : bounds) bound = std::isfinite(bound) ? 0.0 : otherwise;
}

/// Whether a solution can get better without end, if there is one: some direction d lowers the cost and leads out of no
/// row and no bound. HiGHS may end the process when it finds out by itself. This model always has an optimum:
///
///     min c d   with   A d <= 0 where a row has an upper bound, A d >= 0 where it has a lower one
///                      d <= 0 or 1, d >= 0 or -1 for columns likewise
bool improves_without_end(const Highs& highs) {
  if (!may_be_unbounded(highs.getLp())) return false;
  HighsLp lp = highs.getLp();
  lp.integrality_.clear();
  lp.offset_ = 0.0;
  keep_direction(lp.col_lower_, -1.0);
  keep_direction(lp.col_upper_, 1.0);
  keep_direction(lp.row_lower_, -kHighsInf);
  keep_direction(lp.row_upper_, kHighsInf);
  const double sign = sign_of_costs(lp);
  Highs direction;
  direction.setOptionValue("output_flag", false);
  direction.setOptionValue("threads", highs.getOptions().threads);
  direction.setOptionValue("primal_feasibility_tolerance", 1e-10);
  direction.passModel(std::move(lp));
  direction.run();
  return sign * direction.getInfo().objective_function_value < -1e-6;
}

HighsStatus run_without_presolve(Highs& highs) {
  const HighsOptions before = highs.getOptions();
  highs.setOptionValue("presolve", "off");
  highs.setOptionValue("solver", "choose");  // the interior point method may run forever on an unbounded model
  // HiGHS aborts on integers when no row has a term. Nothing ties the columns to one another then, and the best corner
  // of their rounded bounds is integer by itself.
  if (highs.getLp().a_matrix_.numNz() == 0) highs.setOptionValue("solve_relaxation", true);
  highs.setOptionValue("mip_heuristic_run_feasibility_jump", false);  // which may read beyond its arrays
  highs.setOptionValue("mip_detect_symmetry", false);  // takes longer than it saves, and hears no user meanwhile
  // Searches for good answers presolve smaller models, where other rules may end the process.
  highs.setOptionValue("presolve_rule_off", optional_presolve_rules);
  const HighsStatus status = highs.run();
  highs.passOptions(before);
  check_interrupt();
  return status;
}

/// Whether a term can get so large that HiGHS may end the process: with integers it does when the rounding errors of a
/// row exceed its tolerance. It scales a row by the greatest coefficient of its continuous columns.
bool has_large_terms(const HighsLp& lp) {
  constexpr double large = 1e8;
  constexpr double unlimited = 1e4;  // how far columns without bounds go, at least, before others limit them
  const HighsSparseMatrix& matrix = lp.a_matrix_;
  std::vector<double> scale(lp.num_row_);
  std::vector<double> greatest(lp.num_row_);
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    double size = 1.0;
    for (const double bound : {lp.col_lower_[column], lp.col_upper_[column]}) {
      size = std::max(size, std::isfinite(bound) ? std::abs(bound) : unlimited);
    }
    if (size > large) return true;
    const bool is_continuous = lp.integrality_[column] == HighsVarType::kContinuous;
    for (HighsInt e = matrix.start_[column]; e < matrix.start_[column + 1]; ++e) {
      const HighsInt row = matrix.index_[e];
      const double coefficient = std::abs(matrix.value_[e]);
      if (is_continuous) scale[row] = std::max(scale[row], coefficient);
      greatest[row] = std::max(greatest[row], coefficient * size);
    }
  }
  return !std::ranges::equal(greatest, scale, [](double term, double unit) {
    return term <= large * (unit > 0.0 ? std::min(unit, 1.0) : 1.0);
  });
}

/// Most of such terms come from bounds that mean none, and are gone once other rows have had their say.
HighsModelStatus run_with_large_terms(Highs& highs) {
  const auto smaller = make_smaller(highs.getLp());
  if (!smaller) return HighsModelStatus::kInfeasible;
  Highs rest;
  rest.passOptions(highs.getOptions());
  rest.passModel(smaller->lp);
  rest.changeObjectiveOffset(0.0);  // the gap that is left is one of the rest
  HighsModelStatus status = HighsModelStatus::kOptimal;
  if (!smaller->columns.empty()) status = has_large_terms(rest.getLp()) ? branch_on_integers(rest) : run_highs(rest);
  if (status != HighsModelStatus::kOptimal) return status;
  HighsSolution solution;
  solution.col_value = smaller->whole(rest.getSolution().col_value);
  highs.setSolution(solution);
  return status;
}

/// Branching may never end, or end the process, where integers without bounds fit nowhere. Presolve tells: it errs with
/// optima alone, and its simplest rules, which can't be switched off, do.
bool has_no_integers(Highs& highs) {
  const HighsLp& lp = highs.getLp();
  if (lp.a_matrix_.numNz() == 0) return false;  // presolve would end the process
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const bool has_end = std::isfinite(lp.col_lower_[column]) && std::isfinite(lp.col_upper_[column]);
    if (lp.integrality_[column] != HighsVarType::kInteger || has_end) continue;
    const HighsInt rules_off = highs.getOptions().presolve_rule_off;
    highs.setOptionValue("presolve_rule_off", optional_presolve_rules);
    highs.presolve();
    highs.setOptionValue("presolve_rule_off", rules_off);
    return highs.getModelPresolveStatus() == HighsPresolveStatus::kInfeasible;
  }
  return false;
}

/// Presolve divides coefficients by one another, and ends the process where a row is left with one that is as good as
/// 0.
bool has_wide_coefficients(const HighsLp& lp) {
  constexpr double wide = 1e12;
  double least = kHighsInf;
  double greatest = 0.0;
  for (const double value : lp.a_matrix_.value_) {
    if (value == 0.0) continue;
    least = std::min(least, std::abs(value));
    greatest = std::max(greatest, std::abs(value));
  }
  return greatest > wide * least;
}

/// What HiGHS has settled at the root is checked: see branch_on_integers.hpp.
HighsStatus run_with_integers(Highs& highs) {
  const HighsStatus status = run_without_presolve(highs);
  const bool is_doubtful = highs.getModelStatus() == HighsModelStatus::kOptimal && highs.getInfo().mip_node_count <= 1;
  const auto cheaper = is_doubtful ? find_cheaper_answer(highs) : std::nullopt;
  if (!cheaper) return status;
  highs.setSolution(*cheaper);  // where the next run starts
  return run_without_presolve(highs);
}

/// Of a model that improves without end, if it has a solution. Looking for one, HiGHS may end the process where
/// integers have no end.
HighsModelStatus unbounded_status(const Highs& highs) {
  constexpr double wide = 1e5;  // beyond 1e6 its cuts may end the process too
  Highs any;
  any.passOptions(highs.getOptions());
  HighsLp lp = highs.getLp();
  lp.col_cost_.assign(lp.num_col_, 0.0);
  for (HighsInt column = 0; lp.isMip() && column < lp.num_col_; ++column) {
    if (std::isinf(lp.col_lower_[column])) lp.col_lower_[column] = std::min(-wide, lp.col_upper_[column]);
    if (std::isinf(lp.col_upper_[column])) lp.col_upper_[column] = std::max(wide, lp.col_lower_[column]);
  }
  any.passModel(std::move(lp));
  const HighsModelStatus status = run_highs(any);
  if (status == HighsModelStatus::kOptimal) return HighsModelStatus::kUnbounded;
  return status == HighsModelStatus::kInfeasible ? status : HighsModelStatus::kUnboundedOrInfeasible;
}

}  // namespace

HighsModelStatus run_highs(Highs& highs) {
  allow_thread_count(highs);
  const Run run;
  highs.setOptionValue("optimality_tolerance", kHighsInf);  // rounding errors of an objective beyond it end the process
  highs.zeroAllClocks();
  hear_the_user(highs);
  const bool needs_care = highs.getLp().isMip() && presolve_errs_with_integers(highs);
  if (needs_care) round_integer_bounds(highs);
  if (improves_without_end(highs)) return unbounded_status(highs);
  if (needs_care) {
    if (has_large_terms(highs.getLp())) return run_with_large_terms(highs);
    if (has_no_integers(highs)) return HighsModelStatus::kInfeasible;
  }
  const HighsStatus status = needs_care                             ? run_with_integers(highs)
                             : has_wide_coefficients(highs.getLp()) ? run_without_presolve(highs)
                                                                    : highs.run();
  check_interrupt();
  return status == HighsStatus::kOk ? highs.getModelStatus() : HighsModelStatus::kNotset;
}

}  // namespace zelk
