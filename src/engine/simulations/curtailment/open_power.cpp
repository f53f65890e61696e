// A grid has no solution where its buses ask for powers S that it can't carry. Of all voltages x, those that leave
// least of it open,
//
//     minimise |f|²,   f = S(x) - S,   so that   Jᵀ f = 0,
//
// stand on the boundary of what it can carry, and f is normal to that boundary. A little more power dP at the buses
// therefore leaves
//
//     |f - dP| = |f| - f·dP / |f|
//
// open, and the grid has a solution again about where that is 0. Just beyond the boundary no power flow finds it, so
// that somewhat more counts as open.

#include "engine/simulations/curtailment/open_power.hpp"

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

OpenPower find_open_power(const NumericalCircuit& given, PowerFlowOptions options, const arma::cx_vec& V) {
  constexpr double reserve = 1e-3;       // share of the powers at all buses
  options.solver_type = SolverType::LM;  // reaches the boundary, where J is singular
  options.max_iter = 100;
  options.retry_with_other_methods = false;
  // Near the intact grid: machines that try their other limits for a solution would leave far more open.
  const NumericPowerFlowResults nearest = multi_island_pf_nc(given, options, V, {}, {.V = &V});
  const NumericalCircuit nc = nearest.circuit_after_controls(given);
  const arma::cx_vec S = injections_at(nc.get_power_injections_pu(), nc.get_current_injections_pu(),
                                       nc.get_admittance_injections_pu(), arma::abs(nearest.V));
  const arma::cx_vec into_shunts = arma::conj(nc.get_yshunt_bus_pu()) % arma::square(arma::abs(nearest.V));
  arma::cx_vec f = nearest.Scalc + nc.Sbase * (into_shunts - S);
  for (arma::uword bus = 0; bus < f.n_elem; ++bus) {
    const BusMode type = nc.bus_data.bus_types[bus];
    if (type == BusMode::Slack || nearest.V[bus] == 0.0) f[bus] = 0.0;
    if (type != BusMode::PQ) f[bus].imag(0.0);  // machines deliver what it takes
  }
  const double size = arma::norm(f);
  return {size + reserve * nc.Sbase * arma::norm(S), -arma::real(f) / std::max(size, 1e-9)};
}

}  // namespace zelk
