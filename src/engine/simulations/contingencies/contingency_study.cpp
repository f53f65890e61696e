#include "engine/simulations/contingencies/contingency_study.hpp"

#include <format>

#include "engine/simulations/power_flow/multi_island_pf.hpp"

namespace zelk {

namespace {

void check_method(ContingencyMethod method) {
  if (method == ContingencyMethod::PowerFlow || method == ContingencyMethod::PTDF) return;
  throw std::runtime_error(method == ContingencyMethod::HELM ? "HELM contingency analysis not implemented"
                           : method == ContingencyMethod::OptimalPowerFlow
                               ? "Optimal power contingency analysis not implemented"
                               : "Contingency method analysis not implemented");
}

}  // namespace

ContingencyStudy::ContingencyStudy(const MultiCircuit& grid, const ContingencyAnalysisOptions& options, std::size_t t)
    : grid(grid), options(options), compiler(grid, compile_options_for(options.pf_options)), areas(grid) {
  check_method(options.contingency_method);
  Logger of_steps;  // each of them tells it again
  outages = find_outages(grid, options.contingency_groups_used.value_or(grid.contingency_groups),
                         compiler.compile(of_steps, t), log);
}

OverloadJudge ContingencyStudy::make_judge(const NumericalCircuit& nc, std::size_t t) const {
  const PassiveBranchData& branches = nc.passive_branch_data;
  return {.t = t,
          .t_prob = 1.0,
          .monitored = branches.get_flagged_branch_indices(),
          .names = branches.names,
          .rates = branches.rates,
          .contingency_rates = branches.contingency_rates,
          .srap_ratings = branches.protection_rates,
          .F = areas.branch_F,
          .T = areas.branch_T,
          .bus_area_indices = areas.bus_area_indices,
          .area_names = areas.area_names,
          .contingency_dead_band = options.contingency_dead_band,
          .use_srap = options.use_srap,
          .srap_top_n = options.srap_top_n,
          .srap_max_power = options.srap_max_power,
          .srap_dead_band = options.srap_dead_band,
          .srap_rever_to_nominal_rating = options.srap_rever_to_nominal_rating,
          .available_power = nc.bus_data.srap_available_power};
}

IntactStep::IntactStep(const ContingencyStudy& study, std::size_t t)
    : t(t),
      compiler(study.compiler),
      nc(compiler.compile(log, t)),
      results(multi_island_pf_nc(nc, study.options.pf_options)),
      judge(study.make_judge(nc, t)) {
  log.merge(results.logger);
}

}  // namespace zelk
