/*
 * Runs the contingency study over many time steps or for a single one. Steps are cut into blocks;
 * each block solves its intact grids, then studies all outages and hands over the findings in the
 * order of the outages. Threads work either on different blocks or on the outages of one block,
 * not on both levels at once. Reports and logs are gathered by step and joined at the end, so
 * their order does not depend on which thread finishes first.
 */
#include "engine/simulations/contingencies/run_contingencies.hpp"

#include <algorithm>
#include <span>

#include "engine/core/in_order.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

/// Equal parts of [0, count), each at most `longest` long, if possible as many as `wanted`.
std::vector<OutageRange> cut(std::size_t count, std::size_t wanted, std::size_t longest) {
  if (count == 0) return {};
  // For 10 items in 4 wanted parts the length rounds up to 3, which gives 3, 3, 3 and 1. If
  // `longest` is 2, it gives five parts of 2 instead. Neither `wanted` nor `longest` may be zero.
  const std::size_t length = std::clamp<std::size_t>((count + wanted - 1) / wanted, 1, longest);
  std::vector<OutageRange> ranges;
  for (std::size_t first = 0; first < count; first += length)
    ranges.push_back({first, std::min(first + length, count)});
  return ranges;
}

/// Parts of [0, count) for threads that take the next as they become free. They grow shorter, so that all end together
/// though some outages take far longer than others.
std::vector<OutageRange> deal(std::size_t count, unsigned n_threads) {
  constexpr std::size_t parts_per_thread = 4;  // of what is left
  std::vector<OutageRange> ranges;
  for (std::size_t first = 0; first < count; first = ranges.back().last) {
    // With 100 outages and 2 threads the parts start at 100 / 8 = 12, then 88 / 8 = 11, then 77 /
    // 8 = 9, and end as single outages. One thread takes everything as one part, and no outages
    // make no parts.
    const std::size_t part = (count - first) / (parts_per_thread * n_threads);
    ranges.push_back({first, n_threads == 1 ? count : first + std::max<std::size_t>(part, 1)});
  }
  return ranges;
}

/// The outages of a linear power flow follow from its factors, which tell the flows alone.
bool is_linear(const ContingencyAnalysisOptions& options, bool keeps_power_flows) {
  if (options.contingency_method == ContingencyMethod::PTDF) return true;
  // A caller that keeps whole power flows needs more than the factors can tell, so its DC cases
  // are solved one by one.
  return options.pf_options.solver_type == SolverType::DC && !keeps_power_flows;
}

std::vector<IntactStep> solve_intact(const ContingencyStudy& study, std::span<const std::uint64_t> times) {
  std::vector<IntactStep> steps;
  for (const auto t : times) steps.emplace_back(study, t);
  return steps;
}

/// Studies these steps, or the only one by power flows. `take` gets the findings about each of them: first on the
/// intact grid, then on all outages, some at a time, in their order.
void study_outages(const ContingencyStudy& study, std::vector<IntactStep>& steps, unsigned n_threads,
                   ContingencySnapshotResults* snapshot, ProgressBar& progress,
                   std::function<void(std::vector<OutageFindings>)> take) {
  // A snapshot that is not null stands for keeping whole power flows.
  const StudyOutages study_range =
      make_outage_study(study, steps, is_linear(study.options, snapshot), snapshot, progress);
  const auto ranges = deal(study.outages.size(), n_threads);
  const OutageFindings none(study.grid.get_branch_number());
  std::vector<OutageFindings> intact(steps.size(), none);
  if (study.options.detailed_massive_report) {
    for (std::size_t i = 0; i < steps.size(); ++i) steps[i].judge_intact(intact[i].report);
  }
  // Has to come before `take` is moved into `found`, both because it is empty afterwards and
  // because the intact grid is reported first.
  take(std::move(intact));
  InOrder<std::vector<OutageFindings>> found(std::move(take));
  const auto run = [&](std::size_t i) {
    // Findings of its own for each range, so that threads do not write to the same ones. `found`
    // passes them on by the index of the range, whichever is ready first.
    std::vector<OutageFindings> findings(steps.size(), none);
    study_range(ranges[i], findings);
    found.add(i, std::move(findings));
  };
  ParallelFor(std::size_t{0}, ranges.size(), run, n_threads);
}

}  // namespace

ContingencyAnalysisResults run_contingencies(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                             int n_threads,
                                             const std::optional<std::vector<std::uint64_t>>& time_indices,
                                             const Logger& logger,
                                             const std::optional<ClusteringResults>& clustering_results) {
  const std::vector<std::uint64_t> times = distinct_steps(grid, time_indices);
  ContingencyAnalysisResults results(sizes_of(grid), grid.time_array, clustering_results, times.size());
  results.tic();
  // The study below is built from the first step, so there has to be one.
  if (times.empty()) {
    results.logger = logger;
    results.toc();
    return results;
  }
  const ContingencyStudy study(grid, options, times[0]);

  // Threads share the steps. Where there are too few for them, they share the outages of each.
  const std::size_t most_steps_at_once = is_linear(options, false) ? 32 : 1;  // that share factors
  constexpr std::size_t blocks_per_thread = 4;
  const unsigned threads = requested_threads(n_threads);
  const bool shares_steps = times.size() >= threads;
  // With 100 steps, 8 threads and a linear method, 32 blocks are wanted, so each takes 4 steps and
  // there are 25. With 4 steps and 8 threads each block has one step, the blocks run in turn and
  // the threads share the outages.
  const auto blocks = cut(times.size(), shares_steps ? blocks_per_thread * threads : times.size(), most_steps_at_once);
  std::vector<ContingencyResultsReport> reports(times.size());
  Logger log = logger;
  log.merge(study.log);
  StepLogs logs(log);
  LargestShortages shortages(study.outages);
  // Counts outages per block rather than per step, since the steps of a block are studied
  // together.
  ProgressBar progress(blocks.size() * study.outages.size());
  const auto run_block = [&](std::size_t b) {
    const auto [first, last] = blocks[b];
    std::vector<IntactStep> steps = solve_intact(study, std::span(times).subspan(first, last - first));
    study_outages(study, steps, shares_steps ? 1 : threads, nullptr, progress,
                  [&](std::vector<OutageFindings> findings) {
                    for (std::size_t i = 0; i < steps.size(); ++i) {
                      findings[i].add_to(results, steps[i].t);
                      // `first + i` is the place of the step among all steps. As the blocks do not
                      // overlap, no two of them write to the same report.
                      reports[first + i].merge(findings[i].report);
                      steps[i].log.merge(findings[i].log);
                      shortages.add(findings[i].shortages, steps[i].t);
                    }
                  });
    // Only after the study, because the callback above adds to these logs until then.
    for (std::size_t i = 0; i < steps.size(); ++i) {
      logs.add(first + i, std::move(steps[i].log));
    }
  };
  ParallelFor(std::size_t{0}, blocks.size(), run_block, shares_steps ? threads : 1);
  // Merged in the order of the steps, whatever the order in which the blocks ended.
  for (const ContingencyResultsReport& report : reports) results.report.merge(report);
  results.logger = logs.finish();
  shortages.tell(results.logger);
  results.toc();
  return results;
}

// Like `run_contingencies` for one step, but keeps the results of each outage. The threads share
// the outages, and the log is put together from that of the caller, the study, the step and
// finally the shortages.
ContingencySnapshotResults run_contingencies_at(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                                int n_threads, std::uint64_t t_idx, const Logger& logger) {
  const ContingencyStudy study(grid, options, t_idx);
  ContingencySnapshotResults results(sizes_of(grid), study.outages.size());
  results.tic();
  // PTDF yields flows alone, while other methods, DC included, are solved as whole power flows
  // here and need room for these.
  if (options.contingency_method == ContingencyMethod::PTDF) {
    results.prepare_flows();
  } else {
    results.prepare_power_flows();
  }
  std::vector<IntactStep> steps = solve_intact(study, {&t_idx, 1});
  // Refers into `steps`, which must not grow or be moved from before the log is merged below.
  Logger& log = steps[0].log;
  LargestShortages shortages(study.outages);
  ProgressBar progress(study.outages.size());
  study_outages(study, steps, requested_threads(n_threads), &results, progress,
                [&](std::vector<OutageFindings> findings) {
                  results.report.merge(findings[0].report);
                  log.merge(findings[0].log);
                  shortages.add(findings[0].shortages, t_idx);
                });
  results.logger = logger;
  results.logger.merge(study.log);
  results.logger.merge(log);
  shortages.tell(results.logger);
  results.toc();
  return results;
}

}  // namespace zelk
