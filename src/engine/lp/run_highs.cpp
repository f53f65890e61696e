#include "engine/lp/run_highs.hpp"

#include <pthread.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "engine/core/interrupt.hpp"
#include "engine/lp/branch_on_integers.hpp"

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

/// Whether a column without end lowers the cost. No other model is unbounded.
bool may_be_unbounded(const HighsLp& lp) {
  const double sign = lp.sense_ == ObjSense::kMinimize ? 1.0 : -1.0;
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double cost = sign * lp.col_cost_[column];
    if (cost != 0.0 && std::isinf(cost > 0.0 ? lp.col_lower_[column] : lp.col_upper_[column])) return true;
  }
  return false;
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

/// Branching may never end, or end the process, where the model is unbounded or integers without bounds fit nowhere.
/// The relaxation tells the first. Presolve tells the second: it errs with optima alone, and its simplest rules, which
/// can't be switched off, do.
bool has_no_optimum(Highs& highs) {
  const HighsLp& lp = highs.getLp();
  if (may_be_unbounded(lp)) {
    highs.setOptionValue("solve_relaxation", true);
    run_without_presolve(highs);
    highs.setOptionValue("solve_relaxation", false);
    if (highs.getModelStatus() != HighsModelStatus::kOptimal) return true;
  }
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

/// What HiGHS has settled at the root is checked: see branch_on_integers.hpp.
HighsStatus run_with_integers(Highs& highs) {
  round_integer_bounds(highs);
  if (has_no_optimum(highs)) return HighsStatus::kOk;
  const HighsStatus status = run_without_presolve(highs);
  const bool is_doubtful = highs.getModelStatus() == HighsModelStatus::kOptimal && highs.getInfo().mip_node_count <= 1;
  const auto cheaper = is_doubtful ? find_cheaper_answer(highs) : std::nullopt;
  if (!cheaper) return status;
  highs.setSolution(*cheaper);  // where the next run starts
  return run_without_presolve(highs);
}

}  // namespace

HighsStatus run_highs(Highs& highs) {
  allow_thread_count(highs);
  const Run run;
  highs.setOptionValue("optimality_tolerance", kHighsInf);  // rounding errors of an objective beyond it end the process
  highs.zeroAllClocks();
  hear_the_user(highs);
  if (highs.getLp().isMip() && presolve_errs_with_integers(highs)) return run_with_integers(highs);
  const HighsStatus status = highs.run();
  check_interrupt();
  if (highs.getModelStatus() != HighsModelStatus::kInfeasible || highs.getOptions().presolve == "off") return status;
  highs.clearSolver();
  return run_without_presolve(highs);
}

}  // namespace zelk
