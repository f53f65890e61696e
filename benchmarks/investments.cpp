// Combinations of investments on one thread and on eight, beside as many power flows of the grid as it is: on a busy
// machine these show how much of eight threads there is to be had.

#include <iostream>

#include "common.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/investments/investments_evaluation.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/memory.hpp"

int main() {
  using namespace zelk;
  constexpr int combinations = 320;
  keep_freed_memory();  // as the Python module does when it is loaded
  MultiCircuit grid = meshed_grid(1000);
  for (int i = 0; i < 20; ++i) {
    const auto group = test::add(grid.investment_groups, zelk::format("Group {}", i));
    test::add(grid.investments,
              InvestmentArgs{.device_idtag = grid.lines[i * 50]->idtag, .status = false, .group = group});
  }
  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);

  const auto solve = [&](unsigned threads) {
    return middle_time(
        [&] { ParallelFor(0, combinations, [&](int) { (void)multi_island_pf_nc(circuit, {}); }, threads); });
  };
  const auto score = [&](int threads) {
    const InvestmentsEvaluationOptions options{
        .max_eval = combinations, .solver = InvestmentEvaluationMethod::Random, .n_threads = threads};
    return middle_time([&] { (void)investments_evaluation(grid, options); });
  };
  const double power_flows = solve(1);
  const double scores = score(1);
  std::cout << zelk::format("a power flow   {:8.2f} ms, on 8 threads {:.1f} times as fast\n",
                            power_flows / combinations, power_flows / solve(8));
  std::cout << zelk::format("a combination  {:8.2f} ms, on 8 threads {:.1f} times as fast\n", scores / combinations,
                            scores / score(8));
}
