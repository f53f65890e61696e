#include "engine/simulations/opf/optimal_power_flow.hpp"

#include <atomic>
#include <chrono>
#include <cmath>
#include <format>
#include <map>
#include <numeric>
#include <ranges>
#include <set>
#include <stdexcept>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/notes.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/opf/linear/linear_opf.hpp"

namespace zelk {

namespace {

/// A number that changes with the calendar unit.
std::int64_t calendar_key(double time_stamp, TimeGrouping grouping) {
  using namespace std::chrono;
  constexpr double furthest = 1e11;  // some 3,000 years
  if (!(std::abs(time_stamp) < furthest)) throw std::invalid_argument("A time stamp of the grid is no date");
  const sys_seconds time{seconds(static_cast<std::int64_t>(time_stamp))};
  const auto day = floor<days>(time);
  switch (grouping) {
    case TimeGrouping::Monthly: {
      const year_month_day date(day);
      return static_cast<int>(date.year()) * 12 + static_cast<unsigned>(date.month());
    }
    case TimeGrouping::Weekly:
      return floor<weeks>(day.time_since_epoch() + days(3)).count();  // 1970 began on a Thursday
    case TimeGrouping::Daily:
      return day.time_since_epoch().count();
    case TimeGrouping::Hourly:
      return floor<hours>(time.time_since_epoch()).count();
    default:
      return 0;
  }
}

/// Within a handler: where a number is missing in one of these steps, sends the exception on with a note of it.
void name_missing_number(StepCompiler& compiler, const std::vector<std::uint64_t>& steps) {
  Logger said_again;
  for (const std::uint64_t t : steps) {
    const std::string missing = find_missing_number(compiler.compile(said_again, t));
    if (!missing.empty()) rethrow_with_note(std::format("{} at time step {}", missing, t));
  }
}

bool stores_energy(const MultiCircuit& grid) { return !grid.batteries.empty() || !grid.fluid_nodes.empty(); }

using Models = std::vector<std::vector<std::uint64_t>>;  // the steps of each

/// Starts and stops follow from the steps that units run, which may have had a model each. Before the first one all
/// ran.
void find_starts(auto steps, OptimalPowerFlowResults& results) {
  arma::uvec ran(results.generator_producing.n_rows, arma::fill::ones);
  for (const std::uint64_t t : steps) {
    if (!results.converged[t]) continue;
    const arma::uvec runs = results.generator_producing.col(t);
    results.generator_starting_up.col(t) = runs % (1 - ran);
    results.generator_shutting_down.col(t) %= ran;
    ran = runs;
  }
}

/// One line for the whole study: the loads that miss the most energy, and what all of them miss.
void report_shed_loads(const MultiCircuit& grid, const OptimalPowerFlowResults& results, auto steps, Logger& log) {
  constexpr double noise = 1e-3;  // MWh
  constexpr std::size_t most_names = 3;
  arma::vec energy(results.load_shedding.n_rows, arma::fill::zeros);
  for (const std::uint64_t t : steps) energy += results.load_shedding.col(t) * step_hours(results.time_array, t);
  double sum = 0.0;
  std::size_t count = 0;
  std::string names;
  for (const arma::uword i : arma::uvec(arma::sort_index(energy.head(grid.loads.size()), "descend"))) {
    if (energy[i] <= noise) break;
    const std::uint64_t t = std::ranges::max(steps, {}, [&](std::uint64_t t) { return results.load_shedding(i, t); });
    if (grid.loads[i]->P.get(t) < 0.0) continue;  // it feeds in
    sum += energy[i];
    if (++count > most_names) continue;
    const double power = results.load_shedding(i, t);
    names += std::format("{}{} ({:.6g} MW at {:.6g} per MWh)", count > 1 ? ", " : "", grid.loads[i]->name, power,
                         results.load_shedding_cost(i, t) / power);
  }
  if (count == 0) return;
  if (count > most_names) names += std::format(" and {} more", count - most_names);
  log.add_warning("Loads are shed: power costs more than their Cost, or can't reach them", names,
                  std::format("{:.6g} MWh", sum));
}

/// One line for each branch that carries more than its rating: it costs less than to relieve it.
void report_overloads(const MultiCircuit& grid, const OptimalPowerFlowResults& results, auto steps, Logger& log) {
  constexpr double noise = 1e-3;  // MW
  std::map<arma::uword, std::vector<std::uint64_t>> overloaded;
  for (const std::uint64_t t : steps) {
    const arma::uvec found = arma::find(arma::abs(results.overloads.col(t)) > noise);
    for (const arma::uword i : found) overloaded[i].push_back(t);
  }
  if (overloaded.empty()) return;
  std::vector<std::string> names;
  const auto add_names = [&](const auto& branches) {
    for (const auto& branch : branches) names.push_back(branch->name);
  };
  std::apply([&](const auto&... branches) { (add_names(branches), ...); }, grid.branch_lists());
  for (const auto& [i, when] : overloaded) {
    const auto excess = [&](std::uint64_t t) { return std::abs(results.overloads(i, t)); };
    const std::uint64_t t = std::ranges::max(when, {}, excess);
    log.add_warning("A branch is overloaded", std::format("{}@t={}", names[i], t),
                    largest_overload(excess(t), when.size()));
  }
}

/// Solves the models. With `only_untied` it stops, and returns false, at the first step that something ties to another.
bool solve_models(const LinearOpfStudy& study, const StepCompiler& compiler, const Models& models, bool only_untied,
                  int n_threads, StepLogs& logs, OptimalPowerFlowResults& results) {
  std::atomic<bool> is_tied = false;
  ProgressBar progress(models.size(), "", models.size() < 2);
  const auto solve_model = [&](std::size_t i, std::optional<StoredEnergy>& stored, StepCompiler& own, int own_threads) {
    if (is_tied) return;
    Logger log;
    try {
      if (!solve_linear_opf_step(study, models[i], stored, own, own_threads, log, results, only_untied)) is_tied = true;
    } catch (const std::invalid_argument&) {
      name_missing_number(own, models[i]);
      throw;
    }
    logs.add(i, std::move(log));
    if (!is_tied) progress.tick();
  };
  if (stores_energy(study.grid) || models.size() < 2 || requested_threads(n_threads) == 1) {
    StepCompiler own(compiler);
    std::optional<StoredEnergy> stored;
    const int solver_threads = n_threads < 1 ? 0 : static_cast<int>(requested_threads(n_threads));
    for (std::size_t i = 0; i < models.size(); ++i) solve_model(i, stored, own, solver_threads);
  } else {
    Pool<StepCompiler> compilers([&] { return StepCompiler(compiler); });
    const auto solve_alone = [&](std::size_t i) {
      std::optional<StoredEnergy> stored;
      compilers.lend([&](StepCompiler& own) { solve_model(i, stored, own, 1); });
    };
    ParallelFor(std::size_t{0}, models.size(), solve_alone, requested_threads(n_threads));
  }
  return !is_tied;
}

}  // namespace

std::vector<std::vector<std::uint64_t>> group_steps(const arma::vec& time_array,
                                                    const std::vector<std::uint64_t>& time_indices,
                                                    TimeGrouping grouping) {
  std::vector<std::vector<std::uint64_t>> groups;
  std::set<std::uint64_t> seen;
  std::int64_t key = 0;
  for (const std::uint64_t t : time_indices) {
    require_step(t, time_array);
    if (!seen.insert(t).second) continue;
    const std::int64_t own = calendar_key(time_array[t], grouping);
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
  std::vector<std::uint64_t> steps(grid.nt);
  std::iota(steps.begin(), steps.end(), 0);
  if (time_indices) steps = *time_indices;
  const Models groups = group_steps(grid.time_array, steps, options.time_grouping);
  const LinearOpfStudy study(grid, options);
  const StepCompiler compiler(grid);
  Logger before = logger;
  before.merge(study.contingencies.log());

  // Where nothing ties them, each step alone gives the same answer, far sooner.
  Models alone;
  for (const std::uint64_t t : groups | std::views::join) alone.push_back({t});
  const auto solve = [&](const Models& models, bool only_untied) {
    OptimalPowerFlowResults results(sizes_of(grid), grid.time_array, clustering_results, steps.size());
    results.tic();
    if (options.dispatch_mode == OpfDispatchMode::NodalCapacity && options.capacity_nodes_idx_in) {
      size_matrix(results.nodal_capacity, options.capacity_nodes_idx_in->n_elem, results.step_count(), steps.size());
    }
    StepLogs logs(before);
    const bool is_solved = solve_models(study, compiler, models, only_untied, n_threads, logs, results);
    results.logger = logs.finish();
    return is_solved ? std::optional(std::move(results)) : std::nullopt;
  };
  auto solved = alone.size() > groups.size() ? solve(alone, true) : std::nullopt;
  OptimalPowerFlowResults results = solved ? std::move(*solved) : *solve(groups, false);
  if (options.dispatch_mode == OpfDispatchMode::UnitCommitment) find_starts(groups | std::views::join, results);
  report_overloads(grid, results, groups | std::views::join, results.logger);
  report_shed_loads(grid, results, groups | std::views::join, results.logger);
  results.toc();
  return results;
}

}  // namespace zelk
