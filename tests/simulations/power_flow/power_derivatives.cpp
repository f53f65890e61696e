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

  struct Powers {
    arma::cx_vec Sf;
    arma::cx_vec St;
    arma::cx_vec Sbus;
  };
  Powers powers() {
    nc.active_branch_data.tap_module = m;
    nc.active_branch_data.tap_angle = tau;
    const AdmittanceMatrices y = nc.get_admittance_matrices();
    const arma::cx_vec V = polar_voltage(Vm, Va);
    Powers p{arma::cx_vec(3), arma::cx_vec(3), compute_power(y.Ybus, V)};
    for (std::size_t k = 0; k < 3; ++k) {
      p.Sf[k] = compute_branch_sf_at(k, Vm, V, y.yff, y.yft, y.F, y.T);
      p.St[k] = compute_branch_st_at(k, Vm, V, y.ytf, y.ytt, y.F, y.T);
    }
    return p;
  }
};

}  // namespace

TEST_CASE("the derivatives of bus and branch powers are those of the powers") {
  constexpr double h = 1e-7;
  const arma::uvec all{0, 1, 2};
  struct {
    BranchVariable variable;
    arma::vec Grid::* values;
  } const variables[] = {{BranchVariable::angle, &Grid::Va},
                         {BranchVariable::magnitude, &Grid::Vm},
                         {BranchVariable::tap_module, &Grid::m},
                         {BranchVariable::tap_angle, &Grid::tau}};
  for (const auto& [variable, values] : variables) {
    CAPTURE(static_cast<int>(variable));
    Grid grid;
    const auto before = grid.powers();
    const AdmittanceMatrices y = grid.nc.get_admittance_matrices();
    const arma::cx_vec V = polar_voltage(grid.Vm, grid.Va);
    const BranchPowerState state{y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, grid.m, V};
    const arma::cx_mat dSf(branch_power_derivatives(state, BranchEnd::from, variable, all, all, 3));
    const arma::cx_mat dSt(branch_power_derivatives(state, BranchEnd::to, variable, all, all, 3));
    const bool is_tap = variable == BranchVariable::tap_module || variable == BranchVariable::tap_angle;
    const arma::cx_mat dSbus(is_tap ? bus_power_tap_derivatives(state, variable, all, all, 3) : arma::sp_cx_mat(3, 3));
    for (std::size_t i = 0; i < 3; ++i) {
      Grid moved;
      (moved.*values)[i] += h;
      const auto after = moved.powers();
      CHECK(arma::abs((after.Sf - before.Sf) / h - dSf.col(i)).max() < 1e-5);
      CHECK(arma::abs((after.St - before.St) / h - dSt.col(i)).max() < 1e-5);
      if (is_tap) CHECK(arma::abs((after.Sbus - before.Sbus) / h - dSbus.col(i)).max() < 1e-5);
    }
  }
}

TEST_CASE("a tap counts at each end that has an equation") {
  Grid grid;
  const AdmittanceMatrices y = grid.nc.get_admittance_matrices();
  const arma::cx_vec V = polar_voltage(grid.Vm, grid.Va);
  const BranchPowerState state{y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, grid.m, V};
  const arma::sp_cx_mat one_end = bus_power_tap_derivatives(state, BranchVariable::tap_module, {2}, {2}, 3);
  CHECK(one_end.n_rows == 1);
  CHECK(one_end.n_nonzero == 1);
}
