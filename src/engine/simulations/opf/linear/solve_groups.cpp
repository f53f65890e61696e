// The steps of a group are planned together, which takes far longer as one model than one after the other. Without the
// rows over two steps,
//
//     min sum of c(t) x(t)   with   x(t) possible at step t,   A x(t-1) + B x(t) <= b
//
// falls into a model for each step. What these find costs no more than any plan for all, so that it is the cheapest one
// if it keeps these rows. Steps between which it doesn't are solved as one, until all do.
//
// A group begins with the units that run, or are built, at the end of the one before it. All groups are solved at once,
// each as if its first starts were free; one that has such a start is solved again.
//
// Small groups are solved as one at once, and apart only where nothing can tie their steps, or where that finds no
// plan: some steps may have one.
//
// Usual terms: relaxation, lazy constraints.

#include "engine/simulations/opf/linear/solve_groups.hpp"

#include <algorithm>
#include <ranges>
#include <stdexcept>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"

namespace zelk {

namespace {

/// Within a handler: where a number is missing in one of these steps, sends the exception on with a note of it.
void name_missing_number(StepCompiler& compiler, std::span<const std::uint64_t> steps) {
  Logger said_again;
  for (const std::uint64_t t : steps) {
    const std::string missing = find_missing_number(compiler.compile(said_again, t));
    if (!missing.empty()) rethrow_with_note(zelk::format("{} at time step {}", missing, t));
  }
}

/// The states of units before a part. Before the first step all run, and no candidate is built.
arma::uvec units_before(std::span<const OpfPart> parts, const LinearOpfStudy& study,
                        const OptimalPowerFlowResults& results) {
  const arma::umat& states = unit_states(study.options, results);
  for (const OpfPart& part : parts | std::views::reverse) {
    const std::uint64_t last = part.steps().back();
    if (results.converged[last]) return states.col(last);
  }
  const bool builds = study.options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning;
  return arma::uvec(states.n_rows).fill(builds ? 0 : 1);
}

/// Solves the parts that aren't solved yet: in their order, where they hand on what stores hold, or apart.
void solve_parts(const LinearOpfStudy& study, const StepCompiler& compiler, std::vector<OpfPart>& parts, bool in_order,
                 int n_threads, OptimalPowerFlowResults& results) {
  std::vector<OpfPart*> open;
  for (OpfPart& part : parts) {
    if (!part.is_solved) open.push_back(&part);
  }
  const int requested = n_threads < 1 ? 0 : static_cast<int>(requested_threads(n_threads));
  const unsigned threads = in_order || open.size() < 2 ? 1 : requested_threads(n_threads);
  std::optional<StoredEnergy> stored;
  Pool<StepCompiler> compilers([&] { return StepCompiler(compiler); });
  ProgressBar progress(open.size(), "", open.size() < 2);
  const auto solve = [&](OpfPart& part, StepCompiler& own) {
    if (in_order) part.units_before = units_before({parts.data(), &part}, study, results);
    try {
      solve_linear_opf_part(study, part, in_order ? &stored : nullptr, own, threads > 1 ? 1 : requested, results);
    } catch (const std::invalid_argument&) {
      name_missing_number(own, part.steps());
      throw;
    }
    part.is_solved = true;
    progress.tick();
  };
  const auto solve_next = [&](std::size_t i) { compilers.lend([&](StepCompiler& own) { solve(*open[i], own); }); };
  ParallelFor(std::size_t{0}, open.size(), solve_next, threads);
}

void add_steps(std::span<const std::uint64_t> group, std::vector<OpfPart>& parts) {
  for (std::size_t i = 0; i < group.size(); ++i) parts.push_back({.group = group, .begin = i, .end = i + 1});
}

/// Whether one model for steps that may be tied takes no longer than one for each: tried on public grids, both ways.
/// With integers that ends far earlier, and with losses, for which a model is solved again and again.
bool is_small(const LinearOpfStudy& study, std::size_t steps) {
  const OptimalPowerFlowOptions& options = study.options;
  const bool has_losses = options.add_losses_approximation;
  const bool has_ramps_alone = options.dispatch_mode == OpfDispatchMode::Normal && options.ramp_constraints;
  const std::size_t most = has_ramps_alone ? (has_losses ? 30000 : 150000) : (has_losses ? 300 : 4000);
  return steps * (study.grid.buses.size() + study.grid.generators.size()) <= most;  // counted at each step
}

/// Joins neighbours whose plans don't agree, so that they are solved as one, and takes groups apart that were tried as
/// one in vain. Where a group begins, or steps without a plan end, only the states of units before count. Returns
/// whether there is anything left to solve.
///
/// As that may move the quarrel to the next step, they take neighbours along: the more of them, the more they are.
bool join_parts(const LinearOpfStudy& study, const OptimalPowerFlowResults& results, std::vector<OpfPart>& parts) {
  const auto follows = [&](std::size_t k) {  // whether there are plans of the same group for part k and the one before
    if (k == parts.size() || parts[k].begin == 0) return false;
    return results.converged[parts[k].steps().front()] && results.converged[parts[k - 1].steps().back()];
  };
  const auto agrees = [&](std::size_t k) {
    const std::uint64_t last = parts[k - 1].steps().back();
    const std::uint64_t t = parts[k].steps().front();
    return std::ranges::all_of(parts[k].rules, [&](CanFollow rule) { return rule(study, results, last, t); });
  };
  const auto start_again = [&](std::size_t k) {
    OpfPart& part = parts[k];
    const std::uint64_t t = part.steps().front();
    if (!results.converged[t]) return;
    const arma::uvec before = units_before({parts.data(), k}, study, results);
    const bool is_right =
        part.units_before.empty() ? go_on_from(before, study, results, t) : !arma::any(part.units_before != before);
    if (!is_right)
      part = {
          .group = part.group, .begin = part.begin, .end = part.end, .is_trial = part.is_trial, .units_before = before};
  };
  std::vector<bool> is_tied(parts.size());  // to the part before
  for (std::size_t k = 0; k < parts.size(); ++k) {
    if (!follows(k)) start_again(k);
    if (!follows(k) || agrees(k)) continue;
    const std::size_t reach = parts[k].end - parts[k - 1].begin;
    for (std::size_t i = k; follows(i) && parts[i].begin + reach > parts[k].begin; --i) is_tied[i] = true;
    for (std::size_t i = k; follows(i) && parts[i].begin <= parts[k].begin + reach; ++i) is_tied[i] = true;
  }
  std::vector<OpfPart> joined;
  for (std::size_t k = 0; k < parts.size(); ++k) {
    if (is_tied[k]) {
      OpfPart& last = joined.back();
      last = {
          .group = last.group, .begin = last.begin, .end = parts[k].end, .units_before = std::move(last.units_before)};
    } else if (parts[k].is_trial && !results.converged[parts[k].steps().front()]) {
      add_steps(parts[k].group, joined);
    } else {
      joined.push_back(std::move(parts[k]));
    }
  }
  parts = std::move(joined);
  return !std::ranges::all_of(parts, &OpfPart::is_solved);
}

}  // namespace

std::vector<OpfPart> solve_groups(const LinearOpfStudy& study, const std::vector<std::vector<std::uint64_t>>& groups,
                                  const StepCompiler& compiler, int n_threads, Logger before,
                                  OptimalPowerFlowResults& results) {
  std::vector<OpfPart> parts;
  for (const auto& group : groups) {
    if (group.size() > 1 && is_small(study, group.size())) {
      parts.push_back({.group = group, .begin = 0, .end = group.size(), .is_trial = true});
    } else {
      add_steps(group, parts);
    }
  }
  if (!parts.empty()) parts[0].units_before = units_before({}, study, results);
  const bool has_one_step = parts.size() == 1 && !parts[0].is_trial;
  try {
    do {
      solve_parts(study, compiler, parts, has_one_step, n_threads, results);
    } while (join_parts(study, results, parts));
  } catch (const StepsAreTied&) {
    parts.clear();
    for (const auto& group : groups) parts.push_back({.group = group, .begin = 0, .end = group.size()});
    solve_parts(study, compiler, parts, true, n_threads, results);
  }
  before.merge(study.contingencies.log());
  StepLogs logs(std::move(before));
  for (std::size_t i = 0; i < parts.size(); ++i) logs.add(i, std::move(parts[i].log));
  results.logger = logs.finish();
  return parts;
}

}  // namespace zelk
