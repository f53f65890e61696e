#include <format>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

bool is_linear(SolverType solver) { return solver == SolverType::DC || solver == SolverType::LACPF; }

/// Apparent powers with the direction of the active ones: reactive power overloads a branch as well.
arma::vec directed(const arma::cx_vec& S) {
  arma::vec size = arma::abs(S);
  for (std::size_t k = 0; k < S.n_elem; ++k) size[k] = std::copysign(size[k], S[k].real());
  return size;
}

/// A circuit from which branches are taken out for a moment.
class RestOfCircuit {
 public:
  explicit RestOfCircuit(const NumericalCircuit& nc) : intact_(nc), nc(nc) {}

  /// The branches admit nothing, but keep their places in all matrices: those of one outage have the pattern of those
  /// of the next, and orderings serve them all.
  void block(const arma::uvec& failed) {
    constexpr double no_way = 1e20;
    PassiveBranchData& branches = nc.passive_branch_data;
    branches.X.elem(failed).fill(no_way);
    for (arma::vec* admitted : {&branches.R, &branches.G, &branches.B}) admitted->elem(failed).zeros();
  }
  void switch_off(const arma::uvec& failed) { nc.passive_branch_data.active.elem(failed).zeros(); }

  void restore(const arma::uvec& failed) {
    const PassiveBranchData& from = intact_.passive_branch_data;
    PassiveBranchData& to = nc.passive_branch_data;
    to.active.elem(failed) = from.active.elem(failed);
    for (const auto column :
         {&PassiveBranchData::R, &PassiveBranchData::X, &PassiveBranchData::G, &PassiveBranchData::B}) {
      (to.*column).elem(failed) = (from.*column).elem(failed);
    }
  }

 private:
  const NumericalCircuit& intact_;

 public:
  NumericalCircuit nc;
};

class PowerFlowStudy {
 public:
  PowerFlowStudy(const ContingencyStudy& study, const std::vector<IntactStep>& steps) : study_(study), steps_(steps) {
    for (const IntactStep& step : steps) networks_.push_back(std::make_shared<const LinearNetwork>(step.nc));
  }

  void run(OutageRange range, std::vector<OutageFindings>& findings, ContingencySnapshotResults* snapshot) const {
    LuMemory memory;
    const LuMemory::Use use(memory);
    for (std::size_t i = 0; i < steps_.size(); ++i) {
      const IntactStep& step = steps_[i];
      RestOfCircuit rest(step.nc);
      const arma::vec base_flow = directed(step.results.Sf);
      const arma::vec base_loading = directed(step.results.loading);
      const bool is_reported = study_.options.detailed_massive_report;
      for (std::size_t c = range.first; c < range.last; ++c) {
        check_interrupt();
        const Outage& outage = study_.outages[c];
        const bool is_compiled_anew = !changes_branches_alone(outage, step.nc);
        const bool stays_whole = !is_compiled_anew && keeps_grid_together(outage, i);
        if (is_compiled_anew) {
          rest.nc = compile_without(step.compiler, outage);
        } else if (stays_whole && !looks_for_ways(step.nc)) {
          rest.block(outage.branches);
        } else {
          rest.switch_off(outage.branches);
        }

        NumericPowerFlowResults results = solve(rest.nc, step, stays_whole);
        clear(results, outage.branches);
        if (snapshot) snapshot->set_contingency(results, c);
        if (results.converged && !snapshot) findings[i].raise(results.Sf, results.loading);
        if (!results.converged) report_unsolved(outage, step, results, findings[i].log);
        if (is_reported) {
          if (c == 0) step.judge.judge_base(base_flow, findings[i].report);
          judge(c, step, rest.nc, results, base_flow, base_loading, findings[i]);
        }
        if (is_compiled_anew) {
          rest.nc = step.nc;
        } else {
          rest.restore(outage.branches);
        }
      }
    }
  }

 private:
  /// The DC power flow keeps the magnitudes that it starts from, and those depend on the taps that are left.
  bool changes_branches_alone(const Outage& outage, const NumericalCircuit& nc) const {
    if (study_.options.pf_options.solver_type == SolverType::DC) return false;
    const PassiveBranchData& branches = nc.passive_branch_data;
    const auto is_merged = [&](arma::uword k) { return branches.active[k] && branches.F[k] == branches.T[k]; };
    return outage.units.empty() && std::ranges::none_of(outage.branches, is_merged);
  }

  bool keeps_grid_together(const Outage& outage, std::size_t i) const {
    const LinearNetwork& network = *networks_[i];
    // Parts with a slack bus each are not seen to fall apart, but share their own slack power. Nor are those that an
    // HVDC line joins, which ties angles beside converters.
    const NumericalCircuit& nc = steps_[i].nc;
    const bool has_slack_buses =
        std::ranges::any_of(network.islands, [](const auto& i) { return i.references.n_elem > 1; });
    if (has_slack_buses && study_.options.pf_options.distributed_slack) return false;
    if (nc.vsc_data.nelm > 0 && nc.hvdc_data.nelm > 0) return false;
    const NetworkOutage rest(network, outage.branches);
    return rest.is_accurate() && rest.parts.empty();
  }

  /// Whoever regulates something beyond its own bus looks for the way there, which a blocked branch must not seem to
  /// be.
  bool looks_for_ways(const NumericalCircuit& nc) const {
    return needs_device_equations(nc, study_.options.pf_options) ||
           std::ranges::contains(nc.bus_data.bus_types, BusMode::P);
  }

  /// Takes away what rounding leaves on blocked branches.
  static void clear(NumericPowerFlowResults& results, const arma::uvec& failed) {
    using R = NumericPowerFlowResults;
    for (const auto values : {&R::Sf, &R::St, &R::If, &R::It, &R::loading, &R::losses}) {
      (results.*values).elem(failed).zeros();
    }
  }

  /// Starts from the intact grid where that changes nothing. HVDC lines may follow the angles between areas, and those
  /// of a new reference have to be its own.
  NumericPowerFlowResults solve(const NumericalCircuit& nc, const IntactStep& step, bool stays_whole) const {
    const PowerFlowOptions& options = study_.options.pf_options;
    const bool has_new_references = !stays_whole && needs_device_equations(nc, options);
    if (!step.results.converged || is_linear(options.solver_type) || has_new_references) {
      return multi_island_pf_nc(nc, options);
    }
    return multi_island_pf_nc(nc, options, start_from(nc, step.results.V));
  }

  static void report_unsolved(const Outage& outage, const IntactStep& step, const NumericPowerFlowResults& results,
                              Logger& log) {
    std::string reason;
    for (const LogEntry& entry : results.logger.entries) {
      if (entry.severity == LogSeverity::Error) reason = entry.msg + " " + entry.device;
    }
    log.add_error("An outage has no solution", std::format("{}@t={}", outage.group->name, step.t), reason);
  }

  void judge(std::size_t c, const IntactStep& step, const NumericalCircuit& nc, const NumericPowerFlowResults& results,
             const arma::vec& base_flow, const arma::vec& base_loading, OutageFindings& findings) const {
    const std::string& name = study_.outages[c].group->name;
    if (!results.converged) return step.judge.report_unsolved(c, name, findings.report);
    const arma::vec flow = directed(results.Sf);
    const arma::vec loading = directed(results.loading);
    std::optional<LinearAnalysis> lin;
    const auto sensitivity = [&](arma::uword branch) -> arma::vec {
      if (!lin) lin.emplace(nc, study_.options.lin_options.distribute_slack);
      return lin->ptdf_rows({branch});
    };
    step.judge.judge({.position = c,
                      .name = name,
                      .base_flow = base_flow,
                      .base_loading = base_loading,
                      .flow = flow,
                      .loading = loading,
                      .sensitivity = sensitivity,
                      .lost_power = find_lost_srap_power(step.nc, study_.outages[c])},
                     findings.report, findings.srap_used_power);
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
  std::vector<std::shared_ptr<const LinearNetwork>> networks_;
};

}  // namespace

StudyOutages power_flow_study(const ContingencyStudy& study, const std::vector<IntactStep>& steps) {
  return [solver = PowerFlowStudy(study, steps)](OutageRange range, std::vector<OutageFindings>& findings,
                                                 ContingencySnapshotResults* snapshot) {
    solver.run(range, findings, snapshot);
  };
}

}  // namespace zelk
