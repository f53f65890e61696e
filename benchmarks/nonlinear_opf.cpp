// The cheapest AC operation of meshed grids, and what an iteration costs against one factorisation and solve of its own
// matrix.

#include <iostream>

#include "common.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/opf/nonlinear/interior_point.hpp"
#include "engine/simulations/opf/nonlinear/newton_system.hpp"
#include "engine/simulations/opf/nonlinear/nonlinear_opf_problem.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;

/// Units that differ in price, and lines that keep the cheapest ones from feeding everything.
NumericalCircuit priced_island(int buses) {
  const MultiCircuit grid = meshed_grid(buses);
  for (std::size_t i = 0; i < grid.generators.size(); ++i) {
    Generator& unit = *grid.generators[i];
    unit.Pmax.fill(20.0);
    // Prices run from 10 to 49 and jump about from unit to unit: units 0, 1 and 6 cost 10, 17 and
    // 12.
    unit.cost.fill(10.0 + static_cast<double>(i * 7 % 40));
  }
  // A unit can make 20 but one line carries 12, so full output has to leave by several lines.
  for (const auto& line : grid.lines) line->rate().fill(12.0);
  Logger logger;
  // The ring of lines joins all buses, so the first island is the whole grid.
  return std::move(compile(grid, logger).split_into_islands(logger, true, true)[0]);
}

/// Milliseconds.
double time_of_own_matrix(NonlinearOpfProblem& problem, const IpsResult& result) {
  NlpDerivatives slopes;
  problem.differentiate(result.x, result.lam, result.mu, slopes);
  NewtonSystem newton(slopes);
  // The division goes element by element and uses the solution, as do the derivatives, so the
  // matrix is that of the final point.
  const arma::vec W = result.mu / result.z;
  const arma::vec a(result.x.n_elem, arma::fill::ones);
  // Only the factorisation and the solve are timed; the derivatives and the setup of newton are
  // done beforehand.
  return middle_time([&] {
    if (newton.factorise(slopes, W)) newton.solve(a, result.lam);
  });
}

}  // namespace

int main() {
  keep_freed_memory();
  const SingleThreadedBlas blas;
  for (const int buses : {100, 1'000, 5'000}) {
    const NumericalCircuit island = priced_island(buses);
    NonlinearOpfProblem problem(make_opf_model(island, {}));
    IpsResult result;
    // The last timed run leaves its result behind, which time_of_own_matrix needs as the point for
    // its matrix.
    const double total = middle_time([&] { result = ips_solve(problem, {.tolerance = 1e-7}); });
    const double own_matrix = time_of_own_matrix(problem, result);
    // With 60 ms in total, 15 iterations and 2 ms for the matrix, an iteration is 2.00 times its
    // matrix.
    std::cout << zelk::format("{} buses: {} after {} iterations, {:.1f} ms; an iteration is {:.2f} times its matrix\n",
                              buses, result.converged ? "solved" : "not solved", result.iterations, total,
                              total / result.iterations / own_matrix);
  }
}
