/*
 * Checks the Jacobian of the AC/DC power flow against the residual itself, on one grid that mixes
 * many kinds of regulation. The compiled grid and the controls found in it go into an
 * IslandProblem, on which the formulation is built. Each round then puts the controls into one
 * common state, restarts the formulation and compares, so that the equations of controls that
 * follow, rest or sit at a limit get their turn.
 */
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/power_flow/jacobian.hpp"

using namespace zelk;
using namespace zelk::test;
using enum ConverterControlType;

namespace {

/// Two AC areas and a DC grid with a second pole between them, where everything regulates.
MultiCircuit grid_with_everything() {
  MultiCircuit grid = empty_grid();
  std::vector<std::shared_ptr<Bus>> ac;
  // Buses 0 to 4 form the first area, 5 and 6 the second, each with a slack bus of its own.
  for (int i = 0; i < 7; ++i) ac.push_back(add_bus(grid, {.name = std::to_string(i), .is_slack = i == 0 || i == 5}));
  std::vector<std::shared_ptr<Bus>> dc;
  // The DC buses come after the seven AC ones, so dc[i] has index 7 + i in the compiled circuit.
  for (int i = 0; i < 5; ++i) dc.push_back(add_bus(grid, {.name = "dc" + std::to_string(i), .is_dc = true}));
  dc[3]->is_slack.fill(true);

  const auto connect = [&](int f, int t) {
    return add_transformer(grid, {.bus_from = ac[f], .bus_to = ac[t], .r = 0.01, .x = 0.1, .g = 0.01, .b = 0.02});
  };
  for (const auto& [f, t] : {std::pair{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 0}, {1, 4}, {5, 6}}) connect(f, t);
  const auto regulate = [&](int k, TapModuleControl module, TapPhaseControl phase) {
    grid.transformers[k]->tap_module_control_mode.fill(module);
    grid.transformers[k]->tap_phase_control_mode.fill(phase);
    grid.transformers[k]->regulation_bus = ac[2];
  };
  regulate(0, TapModuleControl::Vm, TapPhaseControl::Pf);
  regulate(2, TapModuleControl::Qf, TapPhaseControl::Pt);
  regulate(4, TapModuleControl::Qt, TapPhaseControl::fixed);
  // dc[0] to dc[2] make one pole, dc[3] and dc[4] the other. Only converters join the two.
  for (const auto& [f, t] : {std::pair{0, 1}, {1, 2}, {3, 4}}) {
    add(grid, grid.dc_lines, DcLineArgs{.bus_from = dc[f], .bus_to = dc[t], .r = 0.02});
  }

  // A negative last argument leaves the converter without a bus at the second pole.
  const auto convert = [&](int f, int t, ConverterControlType control1, ConverterControlType control2, int negative) {
    return add(grid, grid.vscs,
               VscArgs{.bus_from = dc[f],
                       .bus_to = ac[t],
                       .rate = 80.0,
                       .control1 = control1,
                       .control2 = control2,
                       .control1_val = 1.0,
                       .control2_val = 1.0,
                       .bus_dc_n = negative < 0 ? nullptr : dc[negative],
                       .control1_val_droop = 5.0,
                       .control2_val_droop = 5.0});
  };
  convert(0, 3, Vm_dc, Q_droop, 3);
  convert(1, 4, P_dc_droop, Vm_ac, -1);
  convert(2, 6, P_ac, Q_ac, 4)->ysvs = 10.0;
  convert(0, 6, Imax, P_dc, -1);
  convert(1, 1, Va_ac, Q_ac, -1);
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = ac[2],
                   .bus_to = ac[6],
                   .pset = 10.0,
                   .r = 1.0,
                   .control_mode = HvdcControlType::type_0_free,
                   .angle_droop = 2.0});
  add_load(grid, {.bus = ac[3], .P = 40.0, .Q = 10.0});
  // The current and admittance parts make the injection depend on the voltage, which adds terms to
  // the derivative that a load of constant power lacks.
  add_load(grid, {.bus = ac[1], .G = 10.0, .B = 20.0, .Ir = 30.0, .Ii = 40.0});
  add_load(grid, {.bus = dc[2], .Ir = 5.0, .P = 10.0});
  return grid;
}

}  // namespace

TEST_CASE("the AC/DC Jacobian is the derivative of the residual, for controls and for limits") {
  Logger logger;
  const NumericalCircuit nc = compile(grid_with_everything(), logger);
  arma::cx_vec V0 = nc.bus_data.Vbus;
  // These are dc[3] and dc[4], the negative pole, whose voltages have to start below zero.
  V0[10] = V0[11] = -1.0;
  const auto admittances = std::make_shared<const AdmittanceMatrices>(nc.get_admittance_matrices());
  PowerFlowOptions options;
  options.limit_i_vsc = true;
  IslandProblem problem{nc,
                        admittances,
                        nc.get_simulation_indices(),
                        nc.get_power_injections_pu(),
                        nc.get_current_injections_pu(),
                        nc.get_admittance_injections_pu()};
  auto devices = find_ac_dc_devices(nc, nc.bus_data.original_idx, *admittances, V0, options, logger);
  REQUIRE(devices);
  problem.devices = *devices;
  PfAcDcWithNegativePoles formulation(problem, V0);

  std::size_t most_limits = 0;
  for (const DeviceControl& control : devices->controls) most_limits = std::max(most_limits, control.limits.size());
  // Were there no limits, the loop below would pass without having tested one.
  CHECK(most_limits == 4);
  for (int state = DeviceControl::resting; state < static_cast<int>(most_limits); ++state) {
    CAPTURE(state);
    for (DeviceControl& control : problem.devices.controls) {
      // Controls differ in how many limits they have. One that lacks the state of this round
      // follows its set point, so that the others can still be tested in it.
      const bool has_it = state == DeviceControl::resting ? !control.otherwise.terms.empty()
                                                          : state < static_cast<int>(control.limits.size());
      control.state = has_it ? state : DeviceControl::following;
    }
    formulation.restart(V0);
    check_jacobian_away_from_start(formulation, 0.3);
  }
}
