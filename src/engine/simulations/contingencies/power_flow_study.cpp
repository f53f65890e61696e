/*
 * Studies outages by solving a power flow for each of them. Threads share one constant
 * `PowerFlowStudy` and borrow a `Worker` from its pool for a range of outages, so that solver
 * state is not shared between ranges running at once. For each outage the result goes to the
 * snapshot, if there is one, and to the findings: the log if it did not converge, otherwise flows,
 * cut-off demand and, for a detailed report, the verdicts on overloads.
 */
#include "engine/core/interrupt.hpp"
#include "engine/core/pool.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/contingencies/flow_sensitivities.hpp"
#include "engine/simulations/contingencies/outage_power_flow.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// What a thread keeps from some outages to the next.
struct Worker {
  LuMemory factors;
  OutagePowerFlow rest;
};

class PowerFlowStudy {
 public:
  // Holds references to the study, the step and the progress bar, and a pointer to the snapshot,
  // so all of them must outlive it.
  PowerFlowStudy(const ContingencyStudy& study, const IntactStep& step, ContingencySnapshotResults* snapshot,
                 ProgressBar& progress)
      : study_(study), step_(step), snapshot_(snapshot), progress_(progress), network_(step.nc) {}

  void run(OutageRange range, OutageFindings& findings) const {
    workers_.lend([&](Worker& worker) {
      const LuMemory::Use use(worker.factors);
      for (std::size_t c = range.first; c < range.last; ++c) {
        check_interrupt();
        study_outage(c, worker.rest, findings);
        progress_.tick();
      }
    });
  }

 private:
  void study_outage(std::size_t c, OutagePowerFlow& rest, OutageFindings& findings) const {
    const Outage& outage = study_.outages[c];
    const bool is_reported = study_.options.detailed_massive_report;
    const NumericPowerFlowResults results = rest.solve(outage);
    // Stored before convergence is checked, so the snapshot also gets the results of outages
    // without a solution.
    if (snapshot_) snapshot_->set_contingency(results, c);
    if (!results.converged) {
      tell_unsolved(outage, step_.t, results.logger, findings.log);
      if (is_reported) step_.judge.report_unsolved(c, outage.group->name, findings.report);
      return;
    }
    const arma::cx_vec flows = flows_at_stronger_ends(results);
    // With a snapshot the flows of each outage are kept themselves, and `run_contingencies_at`
    // does not read these maxima.
    if (!snapshot_) findings.raise(flows, arma::cx_vec(flows / (step_.judge.rates + no_rating)));
    findings.cut_off(c, step_.cut_off_demand(rest.circuit(), results));
    if (is_reported) judge(c, rest, results, directed(flows), findings);
  }

  void judge(std::size_t c, const OutagePowerFlow& rest, const NumericPowerFlowResults& results, const arma::vec& flow,
             OutageFindings& findings) const {
    const arma::vec loading = flow / (step_.judge.rates + no_rating);
    // Built at the first request and reused for the further groups of overloads of the same
    // outage.
    std::optional<FlowSensitivities> sensitivities;  // that few outages need
    const auto sensitivity = [&](const arma::uvec& branches) {
      if (!sensitivities) sensitivities.emplace(rest.circuit(), results, study_.options.pf_options);
      return sensitivities->of(branches);
    };
    const auto can_shed = [&](const arma::mat& shed) {
      // Relies on `sensitivities` being set: `OverloadJudge::relieve` asks for the sensitivities
      // before it asks whether the buses can shed.
      std::vector<bool> can = sensitivities->stay_close(shed);
      // The quick estimate comes first, and a column that it accepts is not checked by the
      // costlier call.
      for (arma::uword i = 0; i < shed.n_cols; ++i) can[i] = can[i] || rest.can_shed(shed.col(i), results);
      return can;
    };
    findings.judge(step_.judge, {.position = c,
                                 .name = study_.outages[c].group->name,
                                 .base_flow = step_.flow,
                                 .base_loading = step_.loading,
                                 .flow = flow,
                                 .loading = loading,
                                 .sensitivity = sensitivity,
                                 .available_power = find_srap_power(rest.circuit(), study_.outages[c]),
                                 .can_shed = can_shed});
  }

  const ContingencyStudy& study_;
  const IntactStep& step_;
  ContingencySnapshotResults* snapshot_;
  ProgressBar& progress_;
  LinearNetwork network_;
  // Mutable because `run` is const but has to lend workers. It is declared after `network_`, which
  // the workers refer to, so it is destroyed before it. The lambda captures `this`, so the object
  // must stay in place.
  mutable Pool<Worker> workers_{[this] {
    return Worker{{}, OutagePowerFlow({step_.compiler, step_.nc, step_.results, network_, study_.options.pf_options})};
  }};
};

}  // namespace

StudyOutages power_flow_study(const ContingencyStudy& study, const IntactStep& step,
                              ContingencySnapshotResults* snapshot, ProgressBar& progress) {
  const auto solver = std::make_shared<const PowerFlowStudy>(study, step, snapshot, progress);
  // Copies of the returned function share one solver and keep it alive. The findings have a single
  // element, as power flows are studied for one step at a time.
  return [solver](OutageRange range, std::vector<OutageFindings>& findings) { solver->run(range, findings[0]); };
}

}  // namespace zelk
