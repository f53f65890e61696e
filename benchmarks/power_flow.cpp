// A power flow from the grid to its results, and each further step of a series in which all loads change, against one
// analysis, factorisation and solve of its Jacobian.
//
//     benchmark_power_flow CASE.m
//
// `perf record -g` before it tells which functions take the time, and `perf report --symfs DIR` names them, where
// DIR/src is a link to the clone.

#include <iostream>

#include "common.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/io/read_file.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/memory.hpp"
#include "utils/sparse_lu.hpp"

namespace {

using namespace zelk;

constexpr std::size_t steps = 21;

/// The grid over some steps, its loads between 97 and 100 %.
MultiCircuit series_of(const MultiCircuit& grid) {
  MultiCircuit series = grid.deep_copy();
  series.nt = steps;
  series.time_array = arma::regspace(0, steps - 1) * 3600.0;
  const auto stretch = [](Profile<double>& power, double change) {
    std::vector<double> values(steps, power.get(0));
    for (std::size_t t = 0; t < steps; ++t) values[t] *= 1.0 - change * static_cast<double>(t * 7 % steps) / steps;
    power.init_dense(std::move(values));
  };
  for (const auto& load : series.loads) {
    stretch(load->P, 0.03);
    stretch(load->Q, 0.03);
  }
  for (const auto& generator : series.generators) {
    stretch(generator->P, 0.0);
    stretch(generator->Q, 0.0);
  }
  return series;
}

}  // namespace

int main(int argc, char** argv) {
  using namespace zelk;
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
  const auto admittances = std::make_shared<const AdmittanceMatrices>(nc.get_admittance_matrices());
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
  const MultiCircuit series = series_of(*grid);
  const double one_step = middle_time([&] { (void)multi_island_pf(series, options, 1, {{0}}); });
  const double all_steps = middle_time([&] { (void)multi_island_pf(series, options, 1); });
  const double further_step = (all_steps - one_step) / (steps - 1);
  std::cout << zelk::format(
      "{} buses, converged: {}, {} iterations\n"
      "one solve of the Jacobian {:9.3f} ms\ncompile                   {:9.3f} ms\n"
      "solve the circuit         {:9.3f} ms\nfrom grid to results      {:9.3f} ms, {:.1f} times one solve\n"
      "each further step         {:9.3f} ms, {:.1f} times one solve\n",
      grid->buses.size(), results.converged, results.reports.front().attempts.back().iterations, one_solve, compilation,
      solution, all, all / one_solve, further_step, further_step / one_solve);
}
