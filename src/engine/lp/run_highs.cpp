#include "engine/lp/run_highs.hpp"

#include <pthread.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>
#include <vector>

#include "engine/core/interrupt.hpp"
#include "engine/lp/branch_on_integers.hpp"
#include "engine/lp/smaller_model.hpp"
#include "engine/lp/untangled_integers.hpp"

namespace zelk {
namespace {

// Of plain branching. The few settle most small models, and hardly delay others. The many take seconds.
constexpr HighsInt few_iterations = 300;
constexpr HighsInt many_iterations = 20000;
// Costs and continuous columns of a model with integers are scaled to 2^20 at most: a cost of 1e11, which means never,
// then still leaves others to count.
constexpr int greatest_exponent = 20;
constexpr int optional_presolve_rules = (1 << kPresolveRuleCount) - (1 << kPresolveRuleFirstAllowOff);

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

double sign_of_costs(const HighsLp& lp) { return lp.sense_ == ObjSense::kMinimize ? 1.0 : -1.0; }

/// Whether a column without end lowers the cost. No other model is unbounded.
bool may_be_unbounded(const HighsLp& lp) {
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double cost = sign_of_costs(lp) * lp.col_cost_[column];
    if (cost != 0.0 && std::isinf(cost > 0.0 ? lp.col_lower_[column] : lp.col_upper_[column])) return true;
  }
  return false;
}

/// Multiplies costs by a power of two where they are very high or low: HiGHS ends the process when rounding errors of
/// an objective exceed its tolerance, and takes costs below its tolerance for none.
void scale_costs(HighsLp& lp) {
  double greatest = 0.0;
  for (const double cost : lp.col_cost_) greatest = std::max(greatest, std::abs(cost));
  if (greatest == 0.0) return;
  const int exponent = std::ilogb(greatest);
  const double unit = std::exp2(std::clamp(exponent, 0, greatest_exponent) - exponent);
  for (double& cost : lp.col_cost_) cost *= unit;
  lp.offset_ *= unit;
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
  scale_costs(lp);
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
  highs.setOptionValue("mip_heuristic_run_feasibility_jump", false);  // which may read beyond its arrays
  highs.setOptionValue("mip_detect_symmetry", false);  // takes longer than it saves, and hears no user meanwhile
  // These presolve smaller models, which may end the process.
  for (const char* search : {"rins", "rens", "root_reduced_cost"}) {
    highs.setOptionValue(std::string("mip_heuristic_run_") + search, false);
  }
  const HighsStatus status = highs.run();
  highs.passOptions(before);
  check_interrupt();
  return status;
}

/// How far a column may go from 0, at least.
double reach(const HighsLp& lp, HighsInt column, double without_bounds) {
  double size = 1.0;
  for (const double bound : {lp.col_lower_[column], lp.col_upper_[column]}) {
    size = std::max(size, std::isfinite(bound) ? std::abs(bound) : without_bounds);
  }
  return size;
}

/// Whether a term can get so large that HiGHS may end the process: with integers it does when the rounding errors of a
/// row exceed its tolerance. It scales a row by the greatest coefficient of its continuous columns.
bool has_large_terms(const HighsLp& lp) {
  constexpr double large = 1e7;      // with 1e8 HiGHS still ends the process of some random model
  constexpr double unlimited = 1e4;  // how far columns without bounds go, at least, before others limit them
  const HighsSparseMatrix& matrix = lp.a_matrix_;
  std::vector<double> scale(lp.num_row_);
  std::vector<double> greatest(lp.num_row_);
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double size = reach(lp, column, unlimited);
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

/// Branching may take for ever where integers that can go far fit nowhere. Presolve tells: it errs with optima alone,
/// and its simplest rules, which can't be switched off, do.
bool has_no_integers(Highs& highs) {
  constexpr double far = 1e4;
  const HighsLp& lp = highs.getLp();
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const bool goes_far = lp.col_upper_[column] - lp.col_lower_[column] > far;
    if (lp.integrality_[column] != HighsVarType::kInteger || !goes_far) continue;
    const HighsInt rules_off = highs.getOptions().presolve_rule_off;
    highs.setOptionValue("presolve_rule_off", optional_presolve_rules);
    highs.presolve();
    highs.setOptionValue("presolve_rule_off", rules_off);
    return highs.getModelPresolveStatus() == HighsPresolveStatus::kInfeasible;
  }
  return false;
}

/// Whether a term can get so large that others drown in its rounding errors: presolve ends the process where it divides
/// by what is left of them.
bool has_wide_terms(const HighsLp& lp) {
  constexpr double wide = 1e12;
  const HighsSparseMatrix& matrix = lp.a_matrix_;
  double least = kHighsInf;
  double greatest = 0.0;
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double size = reach(lp, column, 1.0);
    for (HighsInt e = matrix.start_[column]; e < matrix.start_[column + 1]; ++e) {
      const double coefficient = std::abs(matrix.value_[e]);
      if (coefficient == 0.0) continue;
      least = std::min(least, coefficient);
      greatest = std::max(greatest, coefficient * size);
    }
  }
  return greatest > wide * least;
}

/// Counts continuous columns that go far, such as the water of a lake in m3, in larger units, and rows likewise. Gives
/// the units, which are powers of two.
std::vector<double> choose_units(HighsLp& lp) {
  std::vector<double> units(lp.num_col_, 1.0);
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    if (lp.integrality_[j] != HighsVarType::kContinuous) continue;
    units[j] = std::exp2(std::max(0, std::ilogb(reach(lp, j, 1.0)) - greatest_exponent));
    lp.col_cost_[j] *= units[j];
    lp.col_lower_[j] /= units[j];
    lp.col_upper_[j] /= units[j];
  }
  HighsSparseMatrix& matrix = lp.a_matrix_;
  matrix.ensureRowwise();
  for (HighsInt row = 0; row < lp.num_row_; ++row) {
    double greatest = 1.0;
    for (HighsInt e = matrix.start_[row]; e < matrix.start_[row + 1]; ++e) {
      const HighsInt j = matrix.index_[e];
      matrix.value_[e] *= units[j];
      if (lp.integrality_[j] == HighsVarType::kContinuous) greatest = std::max(greatest, std::abs(matrix.value_[e]));
    }
    const double unit = std::exp2(std::ilogb(greatest));
    for (HighsInt e = matrix.start_[row]; e < matrix.start_[row + 1]; ++e) matrix.value_[e] /= unit;
    lp.row_lower_[row] /= unit;
    lp.row_upper_[row] /= unit;
  }
  return units;
}

/// What HiGHS has settled at the root is checked: see branch_on_integers.hpp.
HighsModelStatus branch_and_cut(Highs& highs) {
  if (has_no_integers(highs)) return HighsModelStatus::kInfeasible;
  HighsStatus status = run_without_presolve(highs);
  const bool is_doubtful = highs.getModelStatus() == HighsModelStatus::kOptimal && highs.getInfo().mip_node_count <= 1;
  if (const auto cheaper = is_doubtful ? find_cheaper_answer(highs) : std::nullopt) {
    highs.setSolution(*cheaper);  // where the next run starts
    status = run_without_presolve(highs);
  }
  return status == HighsStatus::kOk ? highs.getModelStatus() : HighsModelStatus::kNotset;
}

bool has_answer(Highs& highs) {
  bool is_valid = false;
  bool is_integral = false;
  bool is_feasible = false;
  highs.assessPrimalSolution(is_valid, is_integral, is_feasible);
  return is_feasible;
}

/// The model without the answers that cost more than the one that `highs` holds, if any.
HighsLp without_dearer_answers(Highs& highs) {
  const HighsLp& lp = highs.getLp();
  if (!has_answer(highs)) return lp;
  const double cost = lp.objectiveValue(highs.getSolution().col_value);
  const bool is_least = lp.sense_ == ObjSense::kMinimize;
  std::vector<HighsInt> columns(lp.num_col_);
  std::ranges::iota(columns, 0);
  Highs cheaper;
  cheaper.setOptionValue("output_flag", false);
  cheaper.passModel(lp);
  cheaper.addRow(is_least ? -kHighsInf : cost, is_least ? cost : kHighsInf, lp.num_col_, columns.data(),
                 lp.col_cost_.data());
  return cheaper.getLp();
}

/// In how many directions integers can go this far.
int count_directions(const HighsLp& lp, double far) {
  int count = 0;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    const bool is_integer = lp.integrality_[j] == HighsVarType::kInteger;
    count += is_integer && lp.col_upper_[j] - lp.col_lower_[j] >= far;
  }
  return count;
}

/// Whether integers can go this far at no higher cost than that of the answer that `highs` holds, if any. Where some
/// have no end, HiGHS may search for ever, or end the process.
bool can_go(Highs& highs, double far) {
  const auto smaller = make_smaller(without_dearer_answers(highs));
  return smaller && count_directions(smaller->lp, far) > 0;
}

HighsModelStatus run_with_integers(Highs& highs, bool are_untangled = false);

/// Solves the model with other integers in place of those that make up for each other. Any answer comes first: it
/// limits how far integers can go that cost something. They are chosen anew whenever a better one limits them more.
HighsModelStatus choose_others(Highs& highs) {
  constexpr int most_rounds = 4;
  const std::vector<HighsInt> integers = integers_to_untangle(highs.getLp());
  HighsModelStatus status = HighsModelStatus::kIterationLimit;
  for (int round = 0; round < most_rounds && status == HighsModelStatus::kIterationLimit; ++round) {
    HighsLp cheaper = without_dearer_answers(highs);
    const bool is_any = !has_answer(highs) && std::ranges::count(cheaper.col_cost_, 0.0) < cheaper.num_col_;
    if (is_any) cheaper.col_cost_.assign(cheaper.num_col_, 0.0);
    Highs others;
    others.passOptions(highs.getOptions());
    others.passModel(untangle_integers(cheaper, highs.getOptions()));
    status = run_with_integers(others, true);
    const bool is_best = status == HighsModelStatus::kInfeasible && has_answer(highs);  // by a rounding error
    if (is_best) return HighsModelStatus::kOptimal;
    if (!has_answer(others)) break;
    HighsSolution solution;
    solution.col_value = others.getSolution().col_value;
    solution.col_value.resize(cheaper.num_col_);
    HighsInt row = cheaper.num_row_;
    for (const HighsInt j : integers) solution.col_value[j] = std::round(others.getSolution().row_value[row++]);
    highs.setSolution(solution);
    if (is_any) status = HighsModelStatus::kIterationLimit;
  }
  return status;
}

/// Others are sought near the continuous optimum alone, and may be too many. HiGHS looks further, for a while, where
/// bounds or costs leave the integers an end.
HighsModelStatus look_further(Highs& highs, bool are_too_many) {
  constexpr HighsInt most_nodes = 1000;
  const bool can_help = !can_go(highs, kHighsInf) && !has_large_terms(highs.getLp());
  if (!can_help || !(are_too_many || can_go(highs, far_away))) return HighsModelStatus::kNotset;
  const HighsInt nodes = highs.getOptions().mip_max_nodes;
  highs.setOptionValue("mip_max_nodes", most_nodes);
  const HighsModelStatus status = branch_and_cut(highs);
  highs.setOptionValue("mip_max_nodes", nodes);
  return status;
}

/// Plain branching is the safest way, and the fastest where there is little to branch on. Others need the cuts of
/// HiGHS, unless large terms would make these end the process. Where integers have no bounds it may search for ever,
/// and may be wrong about the best answer: others are tried, too. Among these, one direction that goes far does no
/// harm: jobs whose starts have no bounds can all be later.
HighsModelStatus choose_integers(Highs& highs, bool are_endless, bool are_untangled) {
  const HighsSolution start = highs.getSolution();
  const HighsModelStatus status = branch_on_integers(highs, few_iterations);
  if (status != HighsModelStatus::kIterationLimit) return status;
  if (are_endless && !are_untangled) {
    HighsModelStatus further = look_further(highs, false);
    const HighsModelStatus nearby = choose_others(highs);
    if (further != HighsModelStatus::kOptimal)
      further = look_further(highs, nearby == HighsModelStatus::kIterationLimit);
    return further == HighsModelStatus::kOptimal ? further : nearby;
  }
  if (has_large_terms(highs.getLp()) || (are_untangled && count_directions(highs.getLp(), far_away) > 1)) {
    return branch_on_integers(highs, many_iterations);
  }
  if (!are_untangled) highs.setSolution(start);  // the caller's is better than what a few iterations find
  return branch_and_cut(highs);
}

/// Solves what is left of a model with integers once its bounds have had their say.
HighsModelStatus run_with_integers(Highs& highs, bool are_untangled) {
  const auto smaller = make_smaller(highs.getLp());
  if (!smaller) return HighsModelStatus::kInfeasible;
  HighsLp lp = smaller->lp;
  if (!are_untangled) lp.offset_ = 0.0;  // the gap that is left is one of the rest
  const std::vector<double> units = choose_units(lp);
  scale_costs(lp);
  Highs rest;
  rest.passOptions(highs.getOptions());
  rest.passModel(std::move(lp));
  HighsSolution solution;
  if (const std::vector<double>& start = highs.getSolution().col_value; !start.empty()) {
    for (std::size_t j = 0; j < units.size(); ++j) solution.col_value.push_back(start[smaller->columns[j]] / units[j]);
    rest.setSolution(solution);
  }
  hear_the_user(rest);
  HighsModelStatus status = HighsModelStatus::kOptimal;
  if (rest.getLp().isMip()) {
    status = choose_integers(rest, count_directions(highs.getLp(), kHighsInf) > 0, are_untangled);
  } else if (!smaller->columns.empty()) {
    status = run_highs(rest);
  }
  if (status != HighsModelStatus::kOptimal && !has_answer(rest)) return status;
  std::vector<double> values = rest.getSolution().col_value;
  for (std::size_t j = 0; j < units.size(); ++j) values[j] *= units[j];
  solution.col_value = smaller->whole(values);
  highs.setSolution(solution);
  return status;
}

/// Of a model that improves without end, if it has a solution. Integers without end may leave that open.
HighsModelStatus unbounded_status(const Highs& highs) {
  Highs any;
  any.passOptions(highs.getOptions());
  HighsLp lp = highs.getLp();
  lp.col_cost_.assign(lp.num_col_, 0.0);
  any.passModel(std::move(lp));
  const HighsModelStatus status = highs.getLp().isMip() ? run_with_integers(any) : run_highs(any);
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
  if (improves_without_end(highs)) return unbounded_status(highs);
  if (highs.getLp().isMip()) return run_with_integers(highs);
  const HighsStatus status = has_wide_terms(highs.getLp()) ? run_without_presolve(highs) : highs.run();
  check_interrupt();
  return status == HighsStatus::kOk ? highs.getModelStatus() : HighsModelStatus::kNotset;
}

}  // namespace zelk
