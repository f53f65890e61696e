/*
 * Studies outages at every time step and gathers what each one overloads, cuts off or leaves to
 * the slack buses. The constructor finds the network of each step and, in a linear study, a linear
 * model for it. `run` then takes a range of outages through the steps: `follow_flows` tries linear
 * changes of the intact flows, and `solve` runs a power flow where that gives no answer or the
 * study isn't linear. Both end in `judge`, which writes to the findings of the step. The steps and
 * their networks stay fixed meanwhile, and what a thread reuses lies in a pooled `Worker`.
 */
#include "engine/core/format.hpp"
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
  std::optional<OutagePowerFlow> power_flow;  // of this step: one for each takes too much memory
  // Position of the step that `power_flow` was made for. It means nothing while that is empty.
  std::size_t step = 0;
};

using Sensitivity = decltype(OverloadJudge::Case::sensitivity);
using CanShed = decltype(OverloadJudge::Case::can_shed);

class OutageStudy {
 public:
  OutageStudy(const ContingencyStudy& study, std::vector<IntactStep>& steps, bool is_linear,
              ContingencySnapshotResults* snapshot, ProgressBar& progress)
      : study_(study), steps_(steps), is_linear_(is_linear), snapshot_(snapshot), progress_(progress) {
    // The network has to be pushed first, as the linear model is built on `networks_.back()`.
    // Either each step gets a model or none does, so `linear_[i]` belongs to `steps_[i]`.
    for (IntactStep& step : steps) {
      networks_.push_back(find_network(step.nc));
      if (!is_linear_) continue;
      linear_.emplace_back(step.nc, step.results, networks_.back(), study.options.pf_options);
      const Reason reason = linear_.back().why_none_is_linear();
      if (reason && step.results.converged) {
        step.log.add_info("Each outage gets a power flow of its own", zelk::format("t={}", step.t), reason);
      }
    }
  }

  // `findings` holds one entry for each step, in their order. Nothing guards them here, so calls
  // that overlap need their own.
  void run(OutageRange range, std::vector<OutageFindings>& findings) const {
    workers_.lend([&](Worker& worker) {
      const LuMemory::Use use(worker.factors);
      for (std::size_t c = range.first; c < range.last; ++c) {
        std::optional<OutageFactors> factors;
        for (std::size_t i = 0; i < steps_.size(); ++i) {
          check_interrupt();
          // The factors depend on the outage and the network but not on the step, so they last
          // while the next step shares the pointer. With networks A, A, B they are made at steps 0
          // and 2.
          if (is_linear_ && (i == 0 || networks_[i] != networks_[i - 1])) {
            factors.emplace(NetworkOutage(*networks_[i], study_.outages[c].branches));
          }
          // `is_linear_` has to come first: in other studies `factors` stays empty and must not be
          // dereferenced.
          const bool is_known = is_linear_ && follow_flows(c, i, *factors, findings[i]);
          if (!is_known) solve(c, i, power_flow_of(i, worker), findings[i]);
        }
        progress_.tick();
      }
    });
  }

 private:
  /// Steps with the same branches in service share one network.
  std::shared_ptr<const LinearNetwork> find_network(const NumericalCircuit& nc) const {
    auto network = make_outage_network(nc);
    // Only the step before is compared. Steps that go A, B, A get three networks, which costs time
    // but changes no result.
    if (!networks_.empty() && *networks_.back() == *network) return networks_.back();
    return network;
  }

  OutagePowerFlow& power_flow_of(std::size_t i, Worker& worker) const {
    if (!worker.power_flow || worker.step != i) {
      const IntactStep& step = steps_[i];
      worker.power_flow.emplace(
          SolvedStep{step.compiler, step.nc, step.results, *networks_[i], study_.options.pf_options});
      worker.step = i;
    }
    return *worker.power_flow;
  }

  /// By linear changes of the flows. False where the outage needs a power flow of its own.
  bool follow_flows(std::size_t c, std::size_t i, OutageFactors& factors, OutageFindings& findings) const {
    const Outage& outage = study_.outages[c];
    const IntactStep& step = steps_[i];
    const auto flows = linear_[i].flows_after(outage, factors);
    // Leaves before anything is recorded, so that `solve` can start over without counting a
    // shortage or a flow twice.
    if (!flows || !flows->is_finite()) return false;
    double dead = 0.0;
    // Demand in parts without supply counts in full: dead buses that ask for 3 and 5 MW lack 8 MW.
    for (const OutagePart& part : factors.parts) {
      if (!part.is_live) dead += arma::accu(step.demand.elem(part.buses));
    }
    findings.lack({c, Shortage::Loads, dead});
    if (!outage.units.empty() || !factors.outage.parts.empty()) {
      findings.lack(
          {c, Shortage::SlackUnits, step.slack_shortage(linear_[i].slack_feeds_after(outage, factors, *flows))});
    }
    keep_active_powers(c, step, *flows, findings);
    const auto sensitivity = [&](const arma::uvec& branches) {
      return linear_[i].sensitivity(outage, factors, branches);
    };
    judge(c, step, *flows, step.nc, sensitivity, {}, findings);
    return true;
  }

  void solve(std::size_t c, std::size_t i, OutagePowerFlow& rest, OutageFindings& findings) const {
    const Outage& outage = study_.outages[c];
    const IntactStep& step = steps_[i];
    const NumericPowerFlowResults results = rest.solve(outage);
    // Comes before the check for convergence, so the snapshot also gets the results of an outage
    // without a solution. Linear studies write theirs in `keep_active_powers`.
    if (snapshot_ && !is_linear_) snapshot_->set_contingency(results, c);
    if (!results.converged) {
      tell_unsolved(outage, step.t, results.logger, findings.log);
      if (study_.options.detailed_massive_report) step.judge.report_unsolved(c, outage.group->name, findings.report);
      return;
    }
    findings.lack({c, Shortage::Loads, step.cut_off_demand(rest.circuit(), results)});
    findings.lack({c, Shortage::SlackUnits, step.slack_shortage(results.slack_feeds)});
    const arma::cx_vec flows = flows_at_stronger_ends(results);
    if (is_linear_) {
      keep_active_powers(c, step, arma::real(flows), findings);
      judge(c, step, arma::real(flows), rest.circuit(), linear_sensitivity(rest.circuit(), results), {}, findings);
      return;
    }
    if (!snapshot_) findings.raise(flows, arma::cx_vec(flows / (step.judge.rates + no_rating)));
    // Filled by the first call of `sensitivity` and then shared with `can_shed`, which
    // dereferences it. So `can_shed` may only be called after `sensitivity`.
    std::optional<FlowSensitivities> sensitivities;  // that few outages need
    const auto sensitivity = [&](const arma::uvec& branches) {
      if (!sensitivities) sensitivities.emplace(rest.circuit(), results, study_.options.pf_options);
      return sensitivities->of(branches);
    };
    const auto can_shed = [&](const arma::mat& shed) {
      std::vector<bool> can = sensitivities->stay_close(shed);
      // A power flow runs only for the columns that the sensitivities turn down: if they accept
      // two of three, one is solved. It starts from the circuit that `rest` solved last, so this
      // has to happen before the next outage.
      for (arma::uword k = 0; k < shed.n_cols; ++k) can[k] = can[k] || rest.can_shed(shed.col(k), results);
      return can;
    };
    judge(c, step, directed(flows), rest.circuit(), sensitivity, can_shed, findings);
  }

  /// As if nothing had failed in the grid that an outage has left.
  Sensitivity linear_sensitivity(const NumericalCircuit& rest, const NumericPowerFlowResults& results) const {
    // Refers to `rest` and `results`, which must live as long as it is called. The model is built
    // at the first call and shared by later copies.
    return [&, step = std::shared_ptr<const LinearStep>()](const arma::uvec& branches) mutable {
      if (!step) {
        step = std::make_shared<const LinearStep>(rest, results, make_outage_network(rest), study_.options.pf_options);
      }
      // The circuit already lacks what has failed, so both the outage and its list of branches are
      // empty here.
      return step->sensitivity({}, {NetworkOutage(step->network(), {})}, branches);
    };
  }

  void keep_active_powers(std::size_t c, const IntactStep& step, const arma::vec& flows,
                          OutageFindings& findings) const {
    // PTDF studies keep loadings relative to the contingency rates, while `judge` always divides
    // by the normal ones. Leaving `no_rating` aside, 90 MW at rates of 100 and 120 is kept as 0.75
    // but judged as 0.9.
    const arma::vec loading = flows / ((is_ptdf_ ? step.judge.contingency_rates : step.judge.rates) + no_rating);
    if (snapshot_) {
      snapshot_->set_contingency(flows, loading, c);
    } else {
      findings.raise(flows, loading);
    }
  }

  /// Reports what the outage overloads. `rest` is the circuit that it leaves, or the intact one.
  void judge(std::size_t c, const IntactStep& step, const arma::vec& flow, const NumericalCircuit& rest,
             Sensitivity sensitivity, CanShed can_shed, OutageFindings& findings) const {
    if (!study_.options.detailed_massive_report) return;
    const Outage& outage = study_.outages[c];
    // Replaces the sensitivity of either path. The one passed in is then never called, so its
    // model is never built.
    if (is_ptdf_ && study_.options.lin_options.distribute_slack) sensitivity = with_equal_shares(step, outage);
    const arma::vec loading = flow / (step.judge.rates + no_rating);
    findings.judge(step.judge, {.position = c,
                                .name = outage.group->name,
                                .base_flow = step.flow,
                                .base_loading = step.loading,
                                .flow = flow,
                                .loading = loading,
                                .sensitivity = std::move(sensitivity),
                                .available_power = find_srap_power(rest, outage),
                                .can_shed = std::move(can_shed)});
  }

  static Sensitivity with_equal_shares(const IntactStep& step, const Outage& outage) {
    return [&, lin = std::shared_ptr<const LinearAnalysis>()](const arma::uvec& branches) mutable {
      // Compiles the step anew without the outage, since `judge` may have been given the intact
      // circuit. This happens once per outage and step, and only if somebody asks.
      if (!lin) lin = std::make_shared<const LinearAnalysis>(compile_without(step.compiler, outage), true);
      return lin->ptdf_rows(branches);
    };
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
  const bool is_linear_;
  // Its initializer reads `study_`, which therefore has to be declared above it.
  const bool is_ptdf_ = study_.options.contingency_method == ContingencyMethod::PTDF;
  ContingencySnapshotResults* snapshot_;
  ProgressBar& progress_;
  std::vector<std::shared_ptr<const LinearNetwork>> networks_;
  std::vector<LinearStep> linear_;  // in a linear study
  // Mutable because `run` is const yet borrows workers from it.
  mutable Pool<Worker> workers_{[] { return Worker(); }};
};

}  // namespace

StudyOutages make_outage_study(const ContingencyStudy& study, std::vector<IntactStep>& steps, bool is_linear,
                               ContingencySnapshotResults* snapshot, ProgressBar& progress) {
  // Copies of the returned function share one study with its networks and workers. It refers to
  // `study`, `steps`, `snapshot` and `progress`, which all have to outlive the last copy.
  const auto outages = std::make_shared<const OutageStudy>(study, steps, is_linear, snapshot, progress);
  return [outages](OutageRange range, std::vector<OutageFindings>& findings) { outages->run(range, findings); };
}

}  // namespace zelk
