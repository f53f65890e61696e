#include <format>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"

namespace zelk {

namespace {

bool is_linear(SolverType solver) { return solver == SolverType::DC || solver == SolverType::LACPF; }

/// Apparent powers with the direction of the active ones: reactive power overloads a branch as well.
arma::vec directed(const arma::cx_vec& S) {
  arma::vec size = arma::abs(S);
  for (std::size_t k = 0; k < S.n_elem; ++k) size[k] = std::copysign(size[k], S[k].real());
  return size;
}

class PowerFlowStudy {
 public:
  PowerFlowStudy(const ContingencyStudy& study, const std::vector<IntactStep>& steps) : study_(study), steps_(steps) {}

  void run(OutageRange range, std::vector<OutageFindings>& findings, ContingencySnapshotResults* snapshot) const {
    for (std::size_t i = 0; i < steps_.size(); ++i) {
      NumericalCircuit nc = steps_[i].nc;
      const arma::vec base_flow = directed(steps_[i].results.Sf);
      const arma::vec base_loading = directed(steps_[i].results.loading);
      for (std::size_t c = range.first; c < range.last; ++c) {
        check_interrupt();
        study_outage(c, steps_[i], nc, base_flow, base_loading, findings[i], snapshot);
      }
    }
  }

 private:
  /// `nc` is the circuit of the step, to work on.
  void study_outage(std::size_t c, const IntactStep& step, NumericalCircuit& nc, const arma::vec& base_flow,
                    const arma::vec& base_loading, OutageFindings& findings,
                    ContingencySnapshotResults* snapshot) const {
    const Outage& outage = study_.outages[c];
    const bool keeps_compilation = changes_branches_alone(outage, nc);
    std::optional<NumericalCircuit> rest;
    Flags& active = nc.passive_branch_data.active;
    if (keeps_compilation) {
      active.elem(outage.branches).zeros();
    } else {
      rest = compile_without(step.compiler, outage);
    }
    const NumericalCircuit& circuit = rest ? *rest : nc;
    const NumericPowerFlowResults results = solve(circuit, step);
    if (snapshot) snapshot->set_contingency(results, c);
    if (results.converged && !snapshot) findings.raise(results.Sf, results.loading);
    if (!results.converged) report_unsolved(outage, step, results, findings.log);
    if (study_.options.detailed_massive_report) {
      if (c == 0) step.judge.judge_base(base_flow, findings.report);
      if (results.converged) {
        judge(c, step, circuit, results, base_flow, base_loading, findings);
      } else {
        step.judge.report_unsolved(c, outage.group->name, findings.report);
      }
    }
    if (keeps_compilation) active.elem(outage.branches) = step.nc.passive_branch_data.active.elem(outage.branches);
  }

  static bool changes_branches_alone(const Outage& outage, const NumericalCircuit& nc) {
    const PassiveBranchData& branches = nc.passive_branch_data;
    const auto is_merged = [&](arma::uword k) { return branches.active[k] && branches.F[k] == branches.T[k]; };
    return outage.units.empty() && std::ranges::none_of(outage.branches, is_merged);
  }

  NumericPowerFlowResults solve(const NumericalCircuit& nc, const IntactStep& step) const {
    const PowerFlowOptions& options = study_.options.pf_options;
    if (!step.results.converged || is_linear(options.solver_type)) return multi_island_pf_nc(nc, options);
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
    const arma::vec flow = directed(results.Sf);
    const arma::vec loading = directed(results.loading);
    std::optional<LinearAnalysis> lin;
    const auto sensitivity = [&](arma::uword branch) -> arma::vec {
      if (!lin) lin.emplace(nc, study_.options.lin_options.distribute_slack);
      return lin->ptdf_rows({branch});
    };
    step.judge.judge({.position = c,
                      .name = study_.outages[c].group->name,
                      .base_flow = base_flow,
                      .base_loading = base_loading,
                      .flow = flow,
                      .loading = loading,
                      .sensitivity = sensitivity},
                     findings.report, findings.srap_used_power);
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
};

}  // namespace

StudyOutages power_flow_study(const ContingencyStudy& study, const std::vector<IntactStep>& steps) {
  return [solver = PowerFlowStudy(study, steps)](OutageRange range, std::vector<OutageFindings>& findings,
                                                 ContingencySnapshotResults* snapshot) {
    solver.run(range, findings, snapshot);
  };
}

}  // namespace zelk
