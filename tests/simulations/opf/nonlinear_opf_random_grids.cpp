#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/simulations/opf/random_operation.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// The grid with nothing left but given power: what its units, links and converters do enters at the buses.
class GivenOperation {
 public:
  GivenOperation(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
    Logger log;
    nc_ = compile(grid, log);
    for (GeneratorData* units : {&nc_.generator_data, static_cast<GeneratorData*>(&nc_.battery_data)}) {
      units->controllable.zeros();
    }
    nc_.active_branch_data.tap_module = results.tap_module.col(0);
    nc_.active_branch_data.tap_angle = results.tap_angle.col(0);
    nc_.active_branch_data.tap_module_control_mode.assign(nc_.active_branch_data.nelm, TapModuleControl::fixed);
    nc_.active_branch_data.tap_phase_control_mode.assign(nc_.active_branch_data.nelm, TapPhaseControl::fixed);
    nc_.active_branch_data.any_pf_control = false;
    nc_.hvdc_data.active.zeros();
    nc_.vsc_data.active.zeros();
    // Each area of its own needs a slack bus.
    const arma::uvec marked = arma::find(nc_.bus_data.is_dc);
    if (!marked.is_empty()) nc_.bus_data.bus_types[marked[0]] = BusMode::Slack;
    nc_.bus_data.Vbus = results.voltage.col(0);

    S_ = -nc_.load_data.get_injections_per_bus();
    const auto add = [&](arma::sword bus, std::complex<double> S) { S_(static_cast<arma::uword>(bus)) += S; };
    for (std::size_t k = 0; k < nc_.generator_data.nelm; ++k) {
      add(nc_.generator_data.bus_idx[k], {results.generator_power(k, 0), results.generator_reactive_power(k, 0)});
    }
    for (std::size_t k = 0; k < nc_.battery_data.nelm; ++k) {
      add(nc_.battery_data.bus_idx[k], {results.battery_power(k, 0), nc_.battery_data.q[k]});
    }
    for (std::size_t k = 0; k < nc_.shunt_data.nelm; ++k) {
      if (!nc_.shunt_data.controllable[k]) continue;
      nc_.shunt_data.Y[k].imag(0.0);
      nc_.shunt_data.controllable[k] = 0;
      add(nc_.shunt_data.bus_idx[k], {0.0, results.shunt_like_reactive_power(k, 0)});
    }
    for (std::size_t k = 0; k < nc_.hvdc_data.nelm; ++k) {
      add(nc_.hvdc_data.F[k], -results.hvdc_Pf(k, 0));
      add(nc_.hvdc_data.T[k], results.hvdc_Pf(k, 0));
    }
    for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
      add(nc_.vsc_data.F[k], -results.vsc_Pf(k, 0));
      add(nc_.vsc_data.T[k], {-results.vsc_Pt(k, 0), -results.vsc_Qt(k, 0)});
    }
  }

  NumericPowerFlowResults solve() const {
    PowerFlowOptions options;
    options.tolerance = 1e-10;
    return multi_island_pf_nc(nc_, options, nc_.bus_data.Vbus, arma::cx_vec(S_ / nc_.Sbase));
  }

 private:
  NumericalCircuit nc_;
  arma::cx_vec S_;  // MVA into each bus
};

const RandomGridKinds kinds[] = {{}, {.taps = true}, {.links = true}, {.converters = true}, {true, true, true}};

}  // namespace

TEST_CASE("the power flow of a cheapest operation has its voltages and flows") {
  int solved = 0;
  for (unsigned seed = 0; seed < 200; ++seed) {
    const RandomOperation random(seed, kinds[seed % std::size(kinds)]);
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(random.grid, {.ips_tolerance = 1e-8});
    if (!results.converged[0]) continue;
    ++solved;
    CAPTURE(seed);
    const NumericPowerFlowResults power_flow = GivenOperation(random.grid, results).solve();
    REQUIRE(power_flow.converged);
    CHECK(arma::abs(power_flow.V - results.voltage.col(0)).max() < 1e-6);
    CHECK(arma::abs(power_flow.Sf - results.Sf.col(0)).max() < 1e-3);
  }
  CHECK(solved > 150);
}
