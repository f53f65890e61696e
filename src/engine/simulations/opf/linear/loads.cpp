// What buses draw. Loads given as power, current or admittance take at the voltage V of their bus what the DC power
// flow gives them:
//
//     D = P + I V + G V²
//
// A load may receive less than that, at the price of shedding it. What feeds in is never shed.

#include <complex>

#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

void add_loads(OpfStep& step) {
  const LoadData& loads = step.nc.load_data;
  LoadVars& vars = step.vars.load_vars;
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (!loads.active[i]) continue;
    const double V = std::abs(step.nc.bus_data.Vbus[loads.bus_idx[i]]);
    const double D = step.per_unit(loads.S[i].real() + loads.I[i].real() * V + loads.Y[i].real() * V * V);
    vars.p.at(step.t, i) = D;
    if (D > 0.0) {
      const LpVarPtr shedding = step.add_var("load_shedding_", i, 0.0, D);
      vars.shedding.at(step.t, i) = shedding;
      vars.p.at(step.t, i) = D - LpExp(shedding);
      const LpExp cost = loads.cost[i] * LpExp(shedding);
      step.objective += cost;
      vars.cost.at(step.t, i) = cost;
    }
    step.add_demand(loads.bus_idx[i], vars.p.at(step.t, i));
  }
}

void add_shunts(OpfStep& step) {
  const ShuntData& shunts = step.nc.shunt_data;
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    const double G = step.per_unit(shunts.Y[i].real());
    if (!shunts.active[i] || G == 0.0) continue;
    step.add_demand(shunts.bus_idx[i], G * std::norm(step.nc.bus_data.Vbus[shunts.bus_idx[i]]));
  }
}

}  // namespace zelk
