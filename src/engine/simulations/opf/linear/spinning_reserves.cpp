// What the running units of an area could feed in at once, on top of what they do:
//
//     p + reserve <= pmax producing,   sum of the reserves of an area >= its requirement
//
// A candidate that is not built holds none either. A unit counts for the area of its own bus in the grid: closed
// switches merge it with others.

#include <cmath>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

const Meanings of_reserves{
    {"gen_reserve_", "the reserve of a generator", name_in(&Assets::generators)},
    {"area_spinning_reserve_", "the spinning reserve of an area", name_in(&Assets::areas), RowUnit::Power},
};

}  // namespace

void add_spinning_reserves(OpfStep& step) {
  const GeneratorData& generators = step.nc.generator_data;
  GenerationVars& vars = step.vars.gen_vars;
  const arma::vec& requirements = step.nc.group_data.area_reserves;
  std::vector<LpExp> reserves(requirements.n_elem);
  for (std::size_t i = 0; i < generators.nelm; ++i) {
    if (!generators.active[i] || !generators.dispatchable[i]) continue;
    const arma::sword area = step.nc.bus_data.areas[generators.given_bus_idx[i]];
    if (area < 0) continue;
    const double pmax = step.per_unit(generators.pmax[i]);
    const LpVarPtr reserve = step.add_var("gen_reserve_", i, 0.0, std::max(pmax, 0.0));
    vars.reserve[i] = reserve;
    LpExp available = pmax;
    for (const LpAtoms* binary : {&vars.producing, &vars.invested}) {
      const auto* stands = std::get_if<LpVarPtr>(&binary->at(i).value);
      if (stands) available = pmax * LpExp(*stands);
    }
    step.add_cst("gen_reserve_headroom_", i, vars.p[i] + LpExp(reserve) <= available);
    reserves[area] += reserve;
  }
  for (std::size_t area = 0; area < reserves.size(); ++area) {
    if (std::isnan(requirements[area])) {
      throw std::domain_error(zelk::format(
          "areas[{}] has no number as its spinning_reserve_requirement at time step {}", area, step.nc.t_idx));
    }
    if (requirements[area] <= 0.0) continue;
    step.add_cst("area_spinning_reserve_", area, std::move(reserves[area]) >= step.per_unit(requirements[area]));
  }
}

}  // namespace zelk
