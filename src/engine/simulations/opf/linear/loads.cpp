// What buses draw. Loads given as power, current or admittance take at the voltage V of their bus what the DC power
// flow gives them:
//
//     D = P + I V + G V²
//
// A load may receive less than that, at the price of shedding it. So may what feeds in, such as a static generator,
// feed in less: dear as that is, it happens where nobody else can take the power.

#include <algorithm>
#include <complex>
#include <map>

#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

/// Buses that a unit can reach. At any other there is no voltage, and shunts draw nothing.
std::vector<bool> find_live_buses(const NumericalCircuit& nc) {
  std::vector<bool> is_live(nc.bus_data.nbus);
  for (const GeneratorData* units : {&nc.generator_data, static_cast<const GeneratorData*>(&nc.battery_data)}) {
    for (std::size_t i = 0; i < units->nelm; ++i) {
      if (units->active[i]) is_live[units->bus_idx[i]] = true;
    }
  }
  for (const arma::uvec& island : find_islands(nc.get_adjacency(true), nc.bus_data.active)) {
    const bool has_unit = std::ranges::any_of(island, [&](arma::uword bus) { return is_live[bus]; });
    for (const arma::uword bus : island) is_live[bus] = has_unit;
  }
  return is_live;
}

}  // namespace

void add_loads(OpfStep& step) {
  const LoadData& loads = step.nc.load_data;
  LoadVars& vars = step.vars.load_vars;
  std::map<std::pair<double, bool>, LpVarPtr> shares;  // that loads of one price shed where no network tells them apart
  const auto shedding_of = [&](std::size_t i, double D) -> LpAtom {
    if (step.options.zonal_grouping == ZonalGrouping::NoGrouping) {
      return step.add_var("load_shedding_", i, 0.0, std::abs(D));
    }
    LpVarPtr& share = shares[{loads.cost[i], D > 0.0}];
    if (!share) share = step.add_var("load_shedding_", i, 0.0, 1.0);
    return std::abs(D) * LpExp(share);
  };
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (!loads.active[i]) continue;
    const double V = std::abs(step.nc.bus_data.Vbus[loads.bus_idx[i]]);
    const double D = step.per_unit(loads.S[i].real() + loads.I[i].real() * V + loads.Y[i].real() * V * V);
    if (D != 0.0) {
      const LpAtom shedding = shedding_of(i, D);
      vars.shedding[i] = shedding;
      vars.p[i] = D > 0.0 ? D - LpExp(shedding) : D + LpExp(shedding);
      LpExp cost = loads.cost[i] * LpExp(shedding);
      step.objective += cost;
      vars.cost[i] = std::move(cost);
    }
    step.add_demand(loads.bus_idx[i], vars.p[i]);
  }
}

void add_shunts(OpfStep& step) {
  const ShuntData& shunts = step.nc.shunt_data;
  const arma::vec G = arma::real(shunts.Y) % arma::conv_to<arma::vec>::from(shunts.active);
  if (G.is_empty() || G.is_zero()) return;
  const std::vector<bool> is_live = find_live_buses(step.nc);
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    const arma::sword bus = shunts.bus_idx[i];
    if (!shunts.active[i] || G[i] == 0.0 || !is_live[bus]) continue;
    step.add_demand(bus, step.per_unit(G[i]) * std::norm(step.nc.bus_data.Vbus[bus]));
  }
}

}  // namespace zelk
