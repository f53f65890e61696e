// A power flow from the grid to its results, against one analysis, factorisation and solve of its Jacobian.
//
//     benchmark_power_flow CASE.m

#include <algorithm>
#include <chrono>
#include <format>
#include <iostream>

#include "engine/compiler/compile.hpp"
#include "engine/io/read_file.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/memory.hpp"
#include "utils/sparse_lu.hpp"

namespace {

using namespace zelk;

/// Milliseconds of the middle one of many runs.
template <typename F>
double middle_time(F&& f) {
  std::vector<double> times;
  const auto begin = std::chrono::steady_clock::now();
  while (times.size() < 5 || std::chrono::steady_clock::now() - begin < std::chrono::seconds(1)) {
    const auto start = std::chrono::steady_clock::now();
    f();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: benchmark_power_flow CASE.m\n";
    return 2;
  }
  keep_freed_memory();  // as the Python module does when it is loaded
  Logger logger;
  const auto grid = read_file(argv[1], logger);
  if (!grid) {
    logger.print();
    return 1;
  }

  const PowerFlowOptions options;
  const NumericalCircuit nc = compile(*grid, logger);
  const AdmittanceMatrices admittances = nc.get_admittance_matrices();
  const IslandProblem problem{nc,
                              admittances,
                              nc.get_simulation_indices(),
                              nc.get_power_injections_pu(),
                              nc.get_current_injections_pu(),
                              nc.get_admittance_injections_pu()};
  PfBasicFormulation formulation(problem, nc.bus_data.Vbus);
  const arma::vec f = formulation.compute_fx(formulation.get_x());
  const arma::sp_mat J = formulation.compute_J();

  const double one_solve = middle_time([&] { (void)solve(J, f); });
  const double compilation = middle_time([&] { (void)compile(*grid, logger); });
  const double solution = middle_time([&] { (void)multi_island_pf_nc(nc, options); });
  const double all = middle_time([&] { (void)multi_island_pf_nc(compile(*grid, logger), options); });
  const auto results = multi_island_pf_nc(nc, options);
  std::cout << std::format(
      "{} buses, converged: {}, {} iterations\n"
      "one solve of the Jacobian {:9.3f} ms\ncompile                   {:9.3f} ms\n"
      "solve the circuit         {:9.3f} ms\nfrom grid to results      {:9.3f} ms, {:.1f} times one solve\n",
      grid->buses.size(), results.converged, results.reports.front().attempts.back().iterations, one_solve, compilation,
      solution, all, all / one_solve);
}
