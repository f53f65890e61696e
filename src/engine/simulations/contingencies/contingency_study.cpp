/*
 * Sets up what the outages of a study share, and solves each time step before anything fails. A
 * ContingencyStudy is made first: it refuses methods that have no study, finds the outages from
 * one compiled step and notes where each branch ends. An IntactStep then compiles and solves its
 * step and keeps flows, demand and unserved demand as a baseline. What an outage leaves is
 * compared with that baseline, so that trouble the grid had before is not blamed on the outage.
 */
#include "engine/simulations/contingencies/contingency_study.hpp"

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

void check_method(ContingencyMethod method) {
  if (method == ContingencyMethod::PowerFlow || method == ContingencyMethod::PTDF) return;
  throw std::runtime_error(method == ContingencyMethod::HELM ? "HELM contingency analysis not implemented"
                           : method == ContingencyMethod::OptimalPowerFlow
                               ? "Optimal power contingency analysis not implemented"
                               : "Contingency method analysis not implemented");
}

/// MW that the loads at each bus ask for and don't get: it is dead, or controls have switched them off.
arma::vec find_unserved_demand(const NumericalCircuit& nc, const NumericPowerFlowResults& solved) {
  // A bus that asks for 50 MW and keeps 30 after controls has 20 unserved; if its voltage is 0,
  // all 50 are, whatever the controls left switched on.
  arma::vec served = find_demand(solved.after_controls(nc.load_data));
  served.elem(arma::find(solved.V == 0.0)).zeros();
  return find_demand(nc.load_data) - served;
}

/// 0 where there is none.
arma::uvec positions_or_first(arma::ivec positions) {
  // Negative positions must go before the conversion to unsigned ones. A bus without an area thus
  // gets the same index as one in the first area.
  positions.transform([](arma::sword position) { return std::max<arma::sword>(position, 0); });
  return to_positions(positions);
}

}  // namespace

ContingencyStudy::ContingencyStudy(const MultiCircuit& grid, const ContingencyAnalysisOptions& options, std::size_t t)
    : grid(grid),
      options(options),
      compiler(grid, compile_options_for(options.pf_options)),
      F(grid.get_branch_number()),
      T(grid.get_branch_number()) {
  check_method(options.contingency_method);
  Logger of_steps;  // each of them tells it again
  // Without a selection in the options all groups of the grid are taken, while a selection that is
  // present but empty is used as it is.
  outages = find_outages(grid, options.contingency_groups_used.value_or(grid.contingency_groups),
                         compiler.compile(of_steps, t), log);
  if (outages.empty()) log.add_warning("There is no outage to study: the grid needs active contingency groups");

  // Closed switches merge buses in the circuit, but each branch still ends in the area of its own.
  const auto buses = grid.bus_idtag_to_index();
  const auto position = [&](const auto& bus) {
    const auto entry = bus ? buses.find(bus->idtag) : buses.end();
    return entry == buses.end() ? 0 : entry->second;
  };
  for_each_device(grid.branch_lists(), [&](const auto& branch, std::size_t k) {
    F[k] = position(branch.bus_from);
    T[k] = position(branch.bus_to);
  });
}

OverloadJudge ContingencyStudy::make_judge(const NumericalCircuit& nc, std::size_t t) const {
  OverloadJudge judge = OverloadJudge::of(nc.passive_branch_data, options);
  judge.t = t;
  judge.F = F;
  judge.T = T;
  judge.bus_area_indices = positions_or_first(nc.bus_data.areas);
  for (const auto& area : grid.areas) judge.area_names.push_back(area->name);
  return judge;
}

// Members are initialised in the order of the header, and each builds on those before it: the log
// takes the messages of the compilation, the circuit goes into the power flow, and its results
// into demand and unserved. Moving a field there would read others before they exist. The compiler
// is a copy, apart from the one of the study.
IntactStep::IntactStep(const ContingencyStudy& study, std::size_t t)
    : t(t),
      compiler(study.compiler),
      nc(compiler.compile(log, t)),
      results(solve_compiled_step(study.grid, nc, study.options.pf_options)),
      judge(study.make_judge(nc, t)),
      flow(results.Sf.n_elem, arma::fill::zeros),
      loading(results.Sf.n_elem, arma::fill::zeros),
      demand(find_demand(results.after_controls(nc.load_data))),
      unserved(find_unserved_demand(nc, results)) {
  require_limits(nc, {DeviceKindCode::Branch});
  log.merge(results.logger);
  // A step without a solution does not throw. It keeps its flows of 0, and judge_intact tells the
  // report about it.
  if (!results.converged) {
    log.add_error("The intact grid has no solution", zelk::format("t={}", t));
    return;
  }
  const arma::cx_vec S = flows_at_stronger_ends(results);
  // A flow of -30 + 40i MVA counts as -30 in a linear study, and in others as an apparent power of
  // 50 with its direction.
  flow = study.options.contingency_method == ContingencyMethod::PTDF ? arma::vec(arma::real(S)) : directed(S);
  loading = flow / (judge.rates + no_rating);
}

double IntactStep::cut_off_demand(const NumericalCircuit& rest, const NumericPowerFlowResults& of_rest) const {
  const arma::vec cut_off = find_unserved_demand(rest, of_rest) - unserved;
  // Only increases count, so a bus that is served better after the outage does not offset another:
  // changes of +20 and -5 MW give 20, not 15.
  return arma::accu(cut_off.elem(arma::find(cut_off > 0.0)));
}

double IntactStep::slack_shortage(const std::vector<SlackFeed>& after) const {
  double shortage = 0.0;
  for (std::size_t bus = 0; bus < after.size(); ++bus) {
    const SlackFeed& before = results.slack_feeds[bus];
    // Growth within the noise is dropped, and growth beyond it counts in full. At a bus that
    // delivers 100 MW the noise is 1.001, so 0.9 more adds nothing and 5 more adds 5.
    const double more = after[bus].beyond_units() - before.beyond_units();
    const double noise = 1e-3 + 0.01 * std::abs(after[bus].power);  // MW: the losses change with every outage
    // Taken from the state before the outage: a bus that becomes slack only afterwards is not
    // exempt.
    const bool stands_for_grid = before.is_slack && before.most == 0.0;
    if (!stands_for_grid && more > noise) shortage += more;
  }
  return shortage;
}

void IntactStep::judge_intact(ContingencyResultsReport& report) const {
  // Without a solution the flows are 0 and would pass as a grid without overloads, so the report
  // gets an unsolved entry instead.
  if (results.converged) {
    judge.judge_base(flow, report);
  } else {
    judge.report_unsolved(0, "Base", report);
  }
}

void tell_unsolved(const Outage& outage, std::size_t t, const Logger& of_power_flow, Logger& log) {
  std::string reason;
  for (const LogEntry& entry : of_power_flow.entries) {
    // Later errors overwrite earlier ones, and the reason stays empty if the power flow logged
    // none.
    if (entry.severity == LogSeverity::Error) reason = entry.msg + " " + entry.device;
  }
  log.add_error("An outage has no solution", zelk::format("{}@t={}", outage.group->name, t), reason);
}

}  // namespace zelk
