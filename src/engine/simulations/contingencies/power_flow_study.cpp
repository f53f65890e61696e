#include <format>

#include "engine/core/interrupt.hpp"
#include "engine/core/pool.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/contingencies/flow_sensitivities.hpp"
#include "engine/simulations/contingencies/outage_power_flow.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// What a thread keeps from some outages to the next.
struct Worker {
  LuMemory factors;
  const IntactStep* step = nullptr;
  std::optional<OutagePowerFlow> rest;  // of this step
};

class PowerFlowStudy {
 public:
  PowerFlowStudy(const ContingencyStudy& study, const std::vector<IntactStep>& steps) : study_(study), steps_(steps) {
    for (const IntactStep& step : steps) networks_.push_back(std::make_shared<const LinearNetwork>(step.nc));
  }

  void run(OutageRange range, std::vector<OutageFindings>& findings, ContingencySnapshotResults* snapshot) const {
    workers_->lend([&](Worker& worker) {
      const LuMemory::Use use(worker.factors);
      for (std::size_t i = 0; i < steps_.size(); ++i) {
        if (worker.step != &steps_[i]) {
          worker.step = &steps_[i];
          worker.rest.emplace(SolvedStep{worker.step->compiler, worker.step->nc, worker.step->results, *networks_[i],
                                         study_.options.pf_options});
        }
        run_step(steps_[i], *worker.rest, range, findings[i], snapshot);
      }
    });
  }

 private:
  void run_step(const IntactStep& step, OutagePowerFlow& rest, OutageRange range, OutageFindings& findings,
                ContingencySnapshotResults* snapshot) const {
    for (std::size_t c = range.first; c < range.last; ++c) {
      check_interrupt();
      const Outage& outage = study_.outages[c];
      const NumericPowerFlowResults results = rest.solve(outage);
      if (snapshot) snapshot->set_contingency(results, c);
      if (results.converged && !snapshot) findings.raise(results.Sf, results.loading);
      if (results.converged) {
        findings.cut_off(c, step.cut_off_demand(rest.circuit(), results));
      } else {
        report_unsolved(outage, step, results, findings.log);
      }
      if (study_.options.detailed_massive_report) judge(c, step, rest.circuit(), results, findings);
    }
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
             OutageFindings& findings) const {
    const std::string& name = study_.outages[c].group->name;
    if (!results.converged) return step.judge.report_unsolved(c, name, findings.report);
    const arma::vec flow = directed(results.Sf);
    const arma::vec loading = directed(results.loading);
    std::optional<FlowSensitivities> sensitivities;  // that few outages need
    const auto sensitivity = [&](arma::uword branch) {
      if (!sensitivities) sensitivities.emplace(nc, results, study_.options.pf_options);
      return sensitivities->of(branch);
    };
    findings.judge(step.judge, {.position = c,
                                .name = name,
                                .base_flow = step.flow,
                                .base_loading = step.loading,
                                .flow = flow,
                                .loading = loading,
                                .sensitivity = sensitivity,
                                .lost_power = find_lost_srap_power(step.nc, study_.outages[c])});
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
  std::vector<std::shared_ptr<const LinearNetwork>> networks_;
  std::shared_ptr<Pool<Worker>> workers_ = std::make_shared<Pool<Worker>>([] { return Worker(); });
};

}  // namespace

StudyOutages power_flow_study(const ContingencyStudy& study, const std::vector<IntactStep>& steps) {
  return [solver = PowerFlowStudy(study, steps)](OutageRange range, std::vector<OutageFindings>& findings,
                                                 ContingencySnapshotResults* snapshot) {
    solver.run(range, findings, snapshot);
  };
}

}  // namespace zelk
