// Every outage of a branch of a grid, one by one: by linear changes of the flows, and some by power flows of their own.
//
//     benchmark_contingencies CASE.m [THREADS]

#include <sys/resource.h>

#include <chrono>
#include <iostream>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_info.hpp"
#include "engine/io/read_file.hpp"
#include "engine/simulations/contingencies/run_contingencies.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;

template <typename F>
double seconds(F&& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// A contingency group for each of `count` branches that lie evenly among all.
void fail_branches(MultiCircuit& grid, std::size_t count) {
  // Clearing first lets main call this again for another set of outages. Groups and contingencies
  // must go together, as each contingency points to its group.
  grid.contingencies.clear();
  grid.contingency_groups.clear();
  const std::vector<std::string> idtags = std::apply(get_idtags, grid.branch_lists());
  count = std::min(count, idtags.size());
  for (std::size_t i = 0; i < count; ++i) {
    const auto group = grid.create_contingency_group();
    // The index strides through the list in whole numbers: 3 of 10 branches gives 0, 3 and 6.
    // Because count is at most the number of branches, no position is picked twice.
    grid.contingencies.push_back(std::make_shared<Contingency>(
        ContingencyArgs{.device_idtag = idtags[i * idtags.size() / count], .group = group}));
  }
}

/// Ratings little above what the branches carry, so that an outage overloads some of them.
void rate_closely(MultiCircuit& grid, const arma::cx_vec& Sf) {
  // k runs on through all the lists, so Sf must hold the branches in the order of branch_lists().
  std::size_t k = 0;
  const auto rate = [&](const auto& branches) {
    // A flow of 100 gets a rating of 120, while one of 10 gets the floor of 30 instead of 12.
    for (const auto& branch : branches) branch->rate().fill(std::max(1.2 * std::abs(Sf[k++]), 30.0));
  };
  std::apply([&](const auto&... branches) { (rate(branches), ...); }, grid.branch_lists());
}

double peak_megabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives ru_maxrss in kilobytes. It is the high-water mark of the whole process, reading
  // the file included, and never falls.
  return static_cast<double>(usage.ru_maxrss) / 1024.0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::cerr << "usage: benchmark_contingencies CASE.m [THREADS]\n";
    return 2;
  }
  keep_freed_memory();  // as the Python module does when it is loaded
  Logger logger;
  const auto file = read_file(argv[1], logger);
  if (!file) {
    logger.print();
    return 1;
  }
  MultiCircuit grid = *file;
  const int threads = argc > 2 ? std::stoi(argv[2]) : static_cast<int>(default_thread_count());

  ContingencyAnalysisOptions options;
  options.contingency_method = ContingencyMethod::PTDF;
  fail_branches(grid, grid.get_branch_number());
  const double linear = seconds([&] { (void)run_contingencies(grid, options, threads, {{0}}); });
  std::cout << zelk::format("\n{} linear outages on {} threads: {:.2f} s, {:.0f} MB at most\n",
                            grid.contingency_groups.size(), threads, linear, peak_megabytes());

  options.contingency_method = ContingencyMethod::PowerFlow;
  options.pf_options.solver_type = SolverType::NR;
  // A third argument sets how many outages get power flows of their own; without it there are 200.
  const std::size_t some = argc > 3 ? std::stoul(argv[3]) : 200;
  fail_branches(grid, some);
  const NumericalCircuit nc = compile(grid, logger);
  const double first = seconds([&] { (void)multi_island_pf_nc(nc, options.pf_options); });
  const double one = seconds([&] { (void)run_contingencies(grid, options, 1, {{0}}); }) / some;
  const double all = seconds([&] { (void)run_contingencies(grid, options, threads, {{0}}); }) / some;
  // Both times are per outage, so their ratio is the gain in throughput: 8 ms on one thread
  // against 2 ms on several prints 4.0.
  std::cout << zelk::format("\na first power flow {:.1f} ms, one of an outage {:.1f} ms ({:.2f} times)\n", 1e3 * first,
                            1e3 * one, one / first)
            << zelk::format("{} threads do {:.1f} times the work of one\n", threads, one / all);

  // The flows are those of the grid without an outage. The ratings change only after the timings
  // above, which therefore ran with the ratings of the file.
  rate_closely(grid, multi_island_pf_nc(nc, options.pf_options).Sf);
  // This is set before both runs below, which then differ in use_srap alone, so that their ratio
  // shows what the remedial actions cost.
  options.detailed_massive_report = true;
  const double judged = seconds([&] { (void)run_contingencies(grid, options, 1, {{0}}); });
  options.use_srap = true;
  const double relieved = seconds([&] { (void)run_contingencies(grid, options, 1, {{0}}); });
  std::cout << zelk::format("\nwith remedial actions the study takes {:.2f} times as long\n", relieved / judged);
}
