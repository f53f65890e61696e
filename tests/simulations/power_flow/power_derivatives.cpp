/*
 * Compares the analytic slopes of the power into a branch end with finite differences. Grid holds
 * a compiled circuit beside its own copies of voltages and taps; a test moves one of these values
 * and asks for the power again, which rebuilds the admittances first. Each of the three branches
 * is checked at both ends.
 */
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Three buses, two lines and a transformer with shunt losses and a turned tap, at a voltage that is not flat.
struct Grid {
  NumericalCircuit nc;
  arma::vec Vm{1.02, 0.97, 1.05};
  arma::vec Va{0.1, -0.2, 0.3};
  arma::vec m;
  arma::vec tau;

  Grid() {
    MultiCircuit grid = empty_grid();
    for (int i = 0; i < 3; ++i) add_bus(grid, {.is_slack = i == 0});
    add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.01, .x = 0.1, .b = 0.05});
    add_line(grid, {.bus_from = grid.buses[1], .bus_to = grid.buses[2], .r = 0.02, .x = 0.2});
    add_transformer(grid, {.bus_from = grid.buses[2],
                           .bus_to = grid.buses[0],
                           .r = 0.01,
                           .x = 0.15,
                           .g = 0.01,
                           .b = -0.03,
                           .tap_module = 1.05,
                           .tap_phase = 0.2});
    Logger logger;
    nc = compile(grid, logger);
    m = nc.active_branch_data.tap_module;
    tau = nc.active_branch_data.tap_angle;
  }

  AdmittanceMatrices admittances() {
    // The admittances depend on the taps, so the copies go back into the circuit first. Without
    // this a moved m or tau would leave them unchanged and the difference would miss its slope.
    nc.active_branch_data.tap_module = m;
    nc.active_branch_data.tap_angle = tau;
    return nc.get_admittance_matrices();
  }

  BranchEndPower power(std::size_t k, BranchEnd end) {
    const AdmittanceMatrices y = admittances();
    const arma::cx_vec V = polar_voltage(Vm, Va);
    return branch_end_power({y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, m, V}, k, end);
  }
};

}  // namespace

TEST_CASE("the derivatives of the power into a branch are those of the power") {
  // A forward difference errs by about h times the curvature plus rounding divided by h, both far
  // below the 1e-5 allowed here.
  constexpr double h = 1e-7;
  Grid grid;
  const AdmittanceMatrices y = grid.admittances();
  const arma::cx_vec V = polar_voltage(grid.Vm, grid.Va);
  for (std::size_t k = 0; k < 3; ++k) {
    for (const BranchEnd end : {BranchEnd::from, BranchEnd::to}) {
      CAPTURE(k);
      const BranchEndPower power = grid.power(k, end);
      const bool is_from = end == BranchEnd::from;
      const std::complex<double> I =
          (is_from ? y.yff : y.ytt)[k] * V[power.here] + (is_from ? y.yft : y.ytf)[k] * V[power.there];
      // The power itself is checked first against voltage times conjugate current, since the
      // differences below rest on it.
      CHECK(std::abs(power.S - V[power.here] * std::conj(I)) < 1e-12);
      const auto check = [&](arma::vec Grid::* values, std::size_t i, std::complex<double> slope) {
        // A fresh grid for each slope keeps the shifts from adding up.
        Grid moved;
        (moved.*values)[i] += h;
        CHECK(std::abs((moved.power(k, end).S - power.S) / h - slope) < 1e-5);
      };
      check(&Grid::Va, power.here, power.by_angle_here);
      // Only the difference of the two angles counts, so one slope serves both ends with opposite
      // signs.
      check(&Grid::Va, power.there, -power.by_angle_here);
      check(&Grid::Vm, power.here, power.by_magnitude_here);
      check(&Grid::Vm, power.there, power.by_magnitude_there);
      check(&Grid::m, k, power.by_tap_module);
      check(&Grid::tau, k, power.by_tap_angle);
    }
  }
}
