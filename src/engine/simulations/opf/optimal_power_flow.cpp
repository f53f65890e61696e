/*
 * Plans the operation of a grid over many steps: it splits them into groups by calendar unit, has
 * the groups solved, and then goes over the joined results. Those last passes look across groups,
 * which the separate models can't, so they have to come after the solution. They derive starts and
 * stops and sum up overloads and shed loads in few log lines. Steps are visited in the order in
 * which they were asked for, without duplicates.
 */
#include "engine/simulations/opf/optimal_power_flow.hpp"

#include <chrono>
#include <cmath>
#include <map>
#include <ranges>
#include <set>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/opf/linear/solve_groups.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

constexpr double noise = 1e-3;  // MW or MWh that nobody is told of

/// A number that changes with the calendar unit.
std::int64_t calendar_key(double time_stamp, TimeGrouping grouping) {
  using namespace std::chrono;
  constexpr double furthest = 1e11;  // some 3,000 years
  // Written as a negation so that NaN is refused too; a cast of such a number to an integer would
  // be undefined.
  if (!(std::abs(time_stamp) < furthest)) throw std::invalid_argument("A time stamp of the grid is no date");
  const sys_seconds time{seconds(static_cast<std::int64_t>(time_stamp))};
  const auto day = floor<days>(time);
  switch (grouping) {
    case TimeGrouping::Monthly: {
      const year_month_day date(day);
      // Months are numbered through the years: December 2024 is 24300 and January 2025 is 24301,
      // so the same month of two years never shares a key.
      return static_cast<int>(date.year()) * 12 + static_cast<unsigned>(date.month());
    }
    case TimeGrouping::Weekly:
      // The shift makes weeks begin on Monday: Sunday, 4 January 1970 is day 3 and gives 6 / 7 =
      // 0, and the Monday after it gives 7 / 7 = 1.
      return floor<weeks>(day.time_since_epoch() + days(3)).count();  // 1970 began on a Thursday
    case TimeGrouping::Daily:
      return day.time_since_epoch().count();
    case TimeGrouping::Hourly:
      return floor<hours>(time.time_since_epoch()).count();
    default:
      // With one key for all, the steps stay in a single group.
      return 0;
  }
}

/// Starts and stops follow from the steps that units run, which may have had a model each. Before the first one all
/// ran.
void find_starts(auto steps, OptimalPowerFlowResults& results) {
  arma::uvec ran(results.generator_producing.n_rows, arma::fill::ones);
  for (const std::uint64_t t : steps) {
    // A step without a solution says nothing about the units, so the next one is compared with the
    // last that was solved.
    if (!results.converged[t]) continue;
    const arma::uvec runs = results.generator_producing.col(t);
    // One only where a unit runs now and didn't before.
    results.generator_starting_up.col(t) = runs % (1 - ran);
    // A stop stands only if the unit ran before. Here ran still holds the step before, so it may
    // be replaced only after this line.
    results.generator_shutting_down.col(t) %= ran;
    ran = runs;
  }
}

// Whether a device of the loads' family gives power where it is in service, rather than take it.
bool feeds_in(const Load& load, std::uint64_t t) { return load.P.get(t) < 0.0; }
// These kinds count power fed in as positive, the opposite of a load, so each needs its own test.
bool feeds_in(const StaticGenerator& generator, std::uint64_t t) { return generator.P.get(t) > 0.0; }
bool feeds_in(const ExternalGrid& grid, std::uint64_t t) { return grid.P.get(t) > 0.0; }
bool feeds_in(const CurrentInjection& injection, std::uint64_t t) { return injection.Ir.get(t) > 0.0; }

/// Whoever plans typical days sees that the gaps between them don't count.
void report_unequal_steps(const arma::vec& time_array, auto steps, Logger& log) {
  const arma::vec gaps = arma::diff(time_array);
  // A single step has no gaps, and equal gaps need no word.
  if (gaps.is_empty() || gaps.min() == gaps.max()) return;
  double hours = 0.0;
  for (const std::uint64_t t : steps) hours += step_hours(time_array, t);
  log.add_info("Steps differ in length: each counts as long as the way to its nearest neighbour", "",
               zelk::format("{:.6g} h in all", hours));
}

/// One line for the whole study: the loads that miss the most energy, and what all of them miss.
void report_shed_loads(const MultiCircuit& grid, const OptimalPowerFlowResults& results, auto steps, Logger& log) {
  constexpr std::size_t most_names = 3;
  const arma::mat& shed = results.load_shedding;
  arma::vec energy(shed.n_rows, arma::fill::zeros);
  // Power becomes energy by the length of each step, so a long step weighs more than a short one.
  for (const std::uint64_t t : steps) energy += shed.col(t) * step_hours(results.time_array, t);
  std::vector<std::pair<double, std::string>> loads;  // MWh, and what there is to say
  for_each_device(grid.load_like_lists(), [&](const auto& load, std::size_t i) {
    if (energy[i] <= noise) return;
    // The step where the device sheds the most stands for it in the message. Its energy is above
    // the noise, so the power there isn't zero and can divide the cost below.
    const std::uint64_t t = std::ranges::max(steps, {}, [&](std::uint64_t t) { return shed(i, t); });
    // What feeds in at that step is curtailed rather than left without supply, so it is no shed
    // load.
    if (feeds_in(load, t)) return;
    loads.emplace_back(energy[i], zelk::format("{} ({:.6g} MW at {:.6g} per MWh)", load.name, shed(i, t),
                                               results.load_shedding_cost(i, t) / shed(i, t)));
  });
  if (loads.empty()) return;
  // Loads that miss equally much keep the order of the grid.
  std::ranges::stable_sort(loads, std::greater(), [](const auto& load) { return load.first; });
  double sum = 0.0;
  std::string names;
  for (std::size_t k = 0; k < loads.size(); ++k) {
    // All loads count in the sum, but only the first three are named: five loads end in "and 2
    // more".
    sum += loads[k].first;
    if (k < most_names) names += (k > 0 ? ", " : "") + loads[k].second;
  }
  if (loads.size() > most_names) names += zelk::format(" and {} more", loads.size() - most_names);
  log.add_warning("Loads are shed: power costs more than their Cost, or can't reach them", names,
                  zelk::format("{:.6g} MWh", sum));
}

/// One line for each branch that carries more than its rating, in the intact grid or after a contingency: it costs less
/// than to relieve it.
void report_overloads(const LinearOpfStudy& study, const OptimalPowerFlowResults& results, auto steps,
                      const std::vector<OpfPart>& parts, Logger& log) {
  // The largest number there is, so it can't be mistaken for a contingency, and the lines of the
  // intact grid come last in the sorted map.
  constexpr std::size_t intact = -1;
  std::map<std::pair<std::size_t, std::size_t>, std::vector<Overload>> found;
  for (const Overload& overload : parts | std::views::transform(&OpfPart::overloads) | std::views::join) {
    found[{overload.contingency, overload.branch}].push_back(overload);
  }
  for (const std::uint64_t t : steps) {
    // Overloads have a sign for their direction, hence the absolute value.
    for (const arma::uword i : arma::uvec(arma::find(arma::abs(results.overloads.col(t)) > noise))) {
      found[{intact, i}].push_back({intact, i, t, std::abs(results.overloads(i, t))});
    }
  }
  if (found.empty()) return;
  const std::vector<std::string> contingencies = study.contingencies.names();
  std::vector<const BranchParent*> branches;
  // Branches are gathered in the order of the grid's lists, so that the index of an overload finds
  // its device.
  for_each_device(study.grid.branch_lists(), [&](const auto& device, std::size_t) { branches.push_back(&device); });
  for (const auto& [_, overloads] : found) {
    // The step with the largest overload stands for all of them in the one line.
    const auto& [contingency, branch, t, power] = std::ranges::max(overloads, {}, &Overload::power);
    const bool is_intact = contingency == intact;
    const std::string others = overloads.size() > 1 ? zelk::format(", the most in {} steps", overloads.size()) : "";
    // The cost is that of the reported step, as it may change over time.
    const char* price = branches[branch]->cost.get(t) == 0.0 ? ", which costs nothing: its cost is 0" : "";
    log.add_warning(is_intact ? "A branch is overloaded" : "A contingency overloads a branch",
                    zelk::format("{}@t={}", branches[branch]->name, t),
                    zelk::format("{:f} MW{}{}", power, others, price), "", "", "",
                    is_intact ? "" : contingencies[contingency]);
  }
}

}  // namespace

std::vector<std::vector<std::uint64_t>> group_steps(const arma::vec& time_array,
                                                    const std::vector<std::uint64_t>& time_indices,
                                                    TimeGrouping grouping) {
  std::vector<std::vector<std::uint64_t>> groups;
  std::set<std::uint64_t> seen;
  std::int64_t key = 0;
  for (const std::uint64_t t : time_indices) {
    // The step has to be checked before its time is read.
    require_step(t, time_array);
    // A step that was asked for twice is solved once, at its first place.
    if (!seen.insert(t).second) continue;
    const std::int64_t own = calendar_key(time_array[t], grouping);
    // Only neighbours in the list are compared, so steps from January, February and January again
    // make three groups. The first step opens a group whatever its key.
    if (groups.empty() || own != key) groups.emplace_back();
    groups.back().push_back(t);
    key = own;
  }
  return groups;
}

OptimalPowerFlowResults optimal_power_flow(const MultiCircuit& grid, const OptimalPowerFlowOptions& options,
                                           int n_threads, const std::optional<std::vector<std::uint64_t>>& time_indices,
                                           const Logger& logger,
                                           const std::optional<ClusteringResults>& clustering_results) {
  const std::vector<std::uint64_t> steps = time_indices.value_or(all_steps(grid));
  const auto groups = group_steps(grid.time_array, steps, options.time_grouping);
  const LinearOpfStudy study(grid, options);
  const StepCompiler compiler(grid);
  OptimalPowerFlowResults results(sizes_of(grid), grid.time_array, clustering_results, steps.size());
  results.tic();
  if (options.dispatch_mode == OpfDispatchMode::NodalCapacity && options.capacity_nodes_idx_in) {
    // This matrix has a column for each chosen node, so it can only be sized once the options are
    // known.
    size_matrix(results.nodal_capacity, options.capacity_nodes_idx_in->n_elem, results.step_count(), steps.size());
  }

  const std::vector<OpfPart> parts = solve_groups(study, groups, compiler, n_threads, logger, results);
  // A group doesn't know how the one before it ended, so starts are found over all groups in a
  // row.
  if (options.dispatch_mode == OpfDispatchMode::UnitCommitment) find_starts(groups | std::views::join, results);
  report_unequal_steps(grid.time_array, groups | std::views::join, results.logger);
  report_overloads(study, results, groups | std::views::join, parts, results.logger);
  report_shed_loads(grid, results, groups | std::views::join, results.logger);
  results.toc();
  return results;
}

}  // namespace zelk
