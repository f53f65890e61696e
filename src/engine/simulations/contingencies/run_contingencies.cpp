#include "engine/simulations/contingencies/run_contingencies.hpp"

#include <algorithm>

#include "engine/core/parallel.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"

namespace zelk {

namespace {

/// Equal parts of [0, count), each at most `longest` long, if possible as many as `wanted`.
std::vector<OutageRange> cut(std::size_t count, std::size_t wanted, std::size_t longest) {
  if (count == 0) return {};
  const std::size_t length = std::clamp<std::size_t>((count + wanted - 1) / wanted, 1, longest);
  std::vector<OutageRange> ranges;
  for (std::size_t first = 0; first < count; first += length)
    ranges.push_back({first, std::min(first + length, count)});
  return ranges;
}

/// What a block of time steps has found, step by step.
struct BlockFindings {
  std::vector<IntactStep> steps;
  std::vector<std::vector<OutageFindings>> of_ranges;  // in the order of the outages, one for each step
};

BlockFindings study_block(const ContingencyStudy& study, std::vector<std::uint64_t> times, unsigned n_threads,
                          ContingencySnapshotResults* snapshot) {
  constexpr std::size_t ranges_per_thread = 16;  // outages take different times
  BlockFindings block;
  for (const auto t : times) block.steps.emplace_back(study, t);
  const StudyOutages study_outages = study.options.contingency_method == ContingencyMethod::PTDF
                                         ? linear_study(study, block.steps)
                                         : power_flow_study(study, block.steps);
  const std::size_t count = study.outages.size();
  const auto ranges = cut(count, n_threads == 1 ? 1 : ranges_per_thread * n_threads, std::max<std::size_t>(count, 1));
  const OutageFindings none(study.grid.get_branch_number(), study.grid.buses.size());
  block.of_ranges.assign(ranges.size(), std::vector<OutageFindings>(times.size(), none));
  ParallelFor(
      std::size_t{0}, ranges.size(), [&](std::size_t i) { study_outages(ranges[i], block.of_ranges[i], snapshot); },
      n_threads);
  return block;
}

}  // namespace

ContingencyAnalysisResults run_contingencies(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                             int n_threads,
                                             const std::optional<std::vector<std::uint64_t>>& time_indices,
                                             const Logger& logger,
                                             const std::optional<ClusteringResults>& clustering_results) {
  ContingencyAnalysisResults results(sizes_of(grid), grid.time_array, clustering_results);
  results.tic();
  const std::vector<std::uint64_t> times = distinct_steps(grid, time_indices);
  if (times.empty()) {
    results.logger = logger;
    results.toc();
    return results;
  }
  const ContingencyStudy study(grid, options, times[0]);

  // Threads share the steps. Where there are too few for them, they share the outages of each.
  constexpr std::size_t most_steps_at_once = 32;
  constexpr std::size_t blocks_per_thread = 4;
  const unsigned threads = requested_threads(n_threads);
  const bool shares_steps = times.size() >= threads;
  const auto blocks = cut(times.size(), shares_steps ? blocks_per_thread * threads : times.size(), most_steps_at_once);
  std::vector<ContingencyResultsReport> reports(times.size());
  Logger log = logger;
  log.merge(study.log);
  StepLogs logs(log);
  ProgressBar progress(times.size());
  const auto run_block = [&](std::size_t b) {
    const auto [first, last] = blocks[b];
    BlockFindings block =
        study_block(study, {times.begin() + first, times.begin() + last}, shares_steps ? 1 : threads, nullptr);
    for (std::size_t i = 0; i < block.steps.size(); ++i) {
      Logger& step_log = block.steps[i].log;
      for (const auto& findings : block.of_ranges) {
        findings[i].add_to(results, block.steps[i].t);
        reports[first + i].merge(findings[i].report);
        step_log.merge(findings[i].log);
      }
      logs.add(first + i, std::move(step_log));
      progress.tick();
    }
  };
  ParallelFor(std::size_t{0}, blocks.size(), run_block, shares_steps ? threads : 1);
  for (const ContingencyResultsReport& report : reports) results.report.merge(report);
  results.logger = logs.finish();
  results.toc();
  return results;
}

ContingencySnapshotResults run_contingencies_at(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                                int n_threads, std::uint64_t t_idx, const Logger& logger) {
  const ContingencyStudy study(grid, options, t_idx);
  ContingencySnapshotResults results(sizes_of(grid), study.outages.size());
  results.tic();
  if (options.contingency_method == ContingencyMethod::PTDF) {
    results.prepare_flows();
  } else {
    results.prepare_power_flows();
  }
  BlockFindings block = study_block(study, {t_idx}, requested_threads(n_threads), &results);
  Logger log = logger;
  log.merge(study.log);
  log.merge(block.steps[0].log);
  for (const auto& findings : block.of_ranges) {
    results.report.merge(findings[0].report);
    log.merge(findings[0].log);
  }
  results.logger = std::move(log);
  results.toc();
  return results;
}

}  // namespace zelk
