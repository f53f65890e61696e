
/*
 * Studies outages over a set of solved time steps, by linear changes of the flows where these
 * follow and by a separate power flow elsewhere. The constructor prepares a network and a linear
 * step for each time step. `run` then takes the outages one by one, and within each the steps, so
 * that factors found at one step can serve the next. `solve` yields the flows and a function for
 * sensitivities, which `study_outage` turns into loadings, snapshot entries and reports.
 */
#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"
#include "engine/core/pool.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/contingencies/outage_power_flow.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// Change of the flows on some branches per MW at each bus: a column for each.
using Sensitivity = std::function<arma::mat(const arma::uvec& branches)>;

/// The grid that an outage has left, with a power flow of its own.
struct Rest {
  // Declared before `results`, because members are initialised in this order and `results` comes
  // from solving with it.
  OutagePowerFlow power_flow;
  NumericPowerFlowResults results;

  Rest(const SolvedStep& step, const Outage& outage) : power_flow(step), results(power_flow.solve(outage)) {}
};

// What one outage leaves at one step. `sensitivity` may refer to the factors of the outage, so it
// has to be used before these go on to the next step.
struct Solution {
  arma::vec flows;
  Sensitivity sensitivity;
  std::shared_ptr<const Rest> rest = {};  // none where the flows change linearly
};

class LinearStudy {
 public:
  LinearStudy(const ContingencyStudy& study, std::vector<IntactStep>& steps, ContingencySnapshotResults* snapshot,
              ProgressBar& progress)
      : study_(study), steps_(steps), snapshot_(snapshot), progress_(progress) {
    for (IntactStep& step : steps) {
      networks_.push_back(find_network(step.nc));
      linear_.emplace_back(step.nc, step.results, networks_.back(), study.options.pf_options);
      const Reason reason = linear_.back().why_none_is_linear();
      // Told once for a step, not for each outage, and left out where the step itself has not
      // converged.
      if (reason && step.results.converged) {
        step.log.add_info("Each outage gets a power flow of its own", zelk::format("t={}", step.t), reason);
      }
    }
  }

  void run(OutageRange range, std::vector<OutageFindings>& findings) const {
    factors_.lend([&](LuMemory& memory) {
      const LuMemory::Use use(memory);
      for (std::size_t c = range.first; c < range.last; ++c) {
        std::optional<OutageFactors> factors;
        for (std::size_t i = 0; i < steps_.size(); ++i) {
          check_interrupt();
          // Comparing pointers is enough, as `find_network` hands out the same one for equal
          // neighbours. With networks A, A, B the factors are made at steps 0 and 2, and step 1
          // takes up what step 0 has worked out.
          if (i == 0 || networks_[i] != networks_[i - 1]) {
            factors.emplace(NetworkOutage(*networks_[i], study_.outages[c].branches));
          }
          study_outage(c, i, *factors, findings[i]);
        }
        progress_.tick();
      }
    });
  }

 private:
  /// Steps with the same branches in service share one network.
  std::shared_ptr<const LinearNetwork> find_network(const NumericalCircuit& nc) const {
    auto network = make_outage_network(nc);
    // Only the latest network is compared, so steps with A, B, A hold three objects, the third
    // equal to the first but not shared.
    if (!networks_.empty() && *networks_.back() == *network) return networks_.back();
    return network;
  }

  void study_outage(std::size_t c, std::size_t i, OutageFactors& factors, OutageFindings& findings) const {
    const IntactStep& step = steps_[i];
    const Outage& outage = study_.outages[c];
    const std::optional<Solution> solution = solve(c, i, factors, findings);
    const bool is_reported = study_.options.detailed_massive_report;
    // An unsolved outage leaves no flows, so it gets neither a loading nor a snapshot entry from
    // here.
    if (!solution) {
      if (is_reported) step.judge.report_unsolved(c, outage.group->name, findings.report);
      return;
    }
    const arma::vec& flows = solution->flows;
    const arma::vec loading = flows / ((is_ptdf_ ? step.judge.contingency_rates : step.judge.rates) + no_rating);
    if (snapshot_) {
      snapshot_->set_contingency(flows, loading, c);
    } else {
      findings.raise(flows, loading);
    }
    if (!is_reported) return;
    // After a power flow of its own, the available power is looked up in the circuit that is left.
    // `solution` holds the rest and so keeps this reference valid.
    const NumericalCircuit& circuit = solution->rest ? solution->rest->power_flow.circuit() : step.nc;
    // Judged against the normal rates with either method. Leaving `no_rating` aside, 90 MW with a
    // rate of 100 and a contingency rate of 120 is 0.9 here, but 0.75 above with PTDF.
    const arma::vec judged_loading = flows / (step.judge.rates + no_rating);
    findings.judge(step.judge, {.position = c,
                                .name = outage.group->name,
                                .base_flow = step.flow,
                                .base_loading = step.loading,
                                .flow = flows,
                                .loading = judged_loading,
                                .sensitivity = solution->sensitivity,
                                .available_power = find_srap_power(circuit, outage)});
  }

  /// By linear changes of the flows, or else by a power flow of its own.
  std::optional<Solution> solve(std::size_t c, std::size_t i, OutageFactors& factors, OutageFindings& findings) const {
    const IntactStep& step = steps_[i];
    const Outage& outage = study_.outages[c];
    Solution solution;
    // Has to come before the parts are read, as `factors.parts` are those for which the linear
    // factors were made.
    if (auto flows = linear_[i].flows_after(outage, factors)) {
      double dead = 0.0;
      for (const OutagePart& part : factors.parts) {
        // With 10 and 5 MW of demand at the two buses of a part without a source, 15 MW are cut
        // off; a live part adds nothing.
        if (!part.is_live) dead += arma::accu(step.demand.elem(part.buses));
      }
      findings.cut_off(c, dead);
      solution = {std::move(*flows),
                  [&, i](const arma::uvec& branches) { return linear_[i].sensitivity(outage, factors, branches); }};
    } else {
      const SolvedStep solved{step.compiler, step.nc, step.results, *networks_[i], study_.options.pf_options};
      // Shared, as both the solution and its sensitivity function go on using the circuit and the
      // results.
      const auto rest = std::make_shared<const Rest>(solved, outage);
      if (!rest->results.converged) {
        tell_unsolved(outage, step.t, rest->results.logger, findings.log);
        return std::nullopt;
      }
      findings.cut_off(c, step.cut_off_demand(rest->power_flow.circuit(), rest->results));
      solution = {arma::real(flows_at_stronger_ends(rest->results)), sensitivity_of(rest), rest};
    }
    if (!solution.flows.is_finite()) {  // a power may be scaled by something that is no number
      tell_unsolved(outage, step.t, {}, findings.log);
      return std::nullopt;
    }
    // Replaces the sensitivity from either way above, while the flows stay as found.
    if (is_ptdf_ && study_.options.lin_options.distribute_slack) {
      solution.sensitivity = sensitivity_with_equal_shares(outage, step);
    }
    return solution;
  }

  /// As if nothing had failed in the grid that an outage has left.
  Sensitivity sensitivity_of(std::shared_ptr<const Rest> rest) const {
    // The linear step is built at the first call and kept in the closure, hence `mutable`, so an
    // outage whose sensitivities nobody asks for does not pay for it. Holding `rest` keeps the
    // circuit and results alive until then.
    return [this, rest, step = std::shared_ptr<const LinearStep>()](const arma::uvec& branches) mutable {
      if (!step) {
        const NumericalCircuit& nc = rest->power_flow.circuit();
        step =
            std::make_shared<const LinearStep>(nc, rest->results, make_outage_network(nc), study_.options.pf_options);
      }
      // The outage is already taken out of this circuit, so an empty one is passed, with factors
      // for the network of this step instead of the intact one.
      return step->sensitivity({}, {NetworkOutage(step->network(), {})}, branches);
    };
  }

  static Sensitivity sensitivity_with_equal_shares(const Outage& outage, const IntactStep& step) {
    // Refers to the outage and the step, which must outlive the function. The grid is compiled
    // without the outage at the first call only.
    return [&, lin = std::shared_ptr<const LinearAnalysis>()](const arma::uvec& branches) mutable {
      if (!lin) lin = std::make_shared<const LinearAnalysis>(compile_without(step.compiler, outage), true);
      return lin->ptdf_rows(branches);
    };
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
  ContingencySnapshotResults* snapshot_;
  ProgressBar& progress_;
  const bool is_ptdf_ = study_.options.contingency_method == ContingencyMethod::PTDF;
  std::vector<std::shared_ptr<const LinearNetwork>> networks_;
  std::vector<LinearStep> linear_;
  mutable Pool<LuMemory> factors_{[] { return LuMemory(); }};
};

}  // namespace

// Copies of the returned function share one prepared study. It keeps references to all four
// arguments, so they must outlive it, and `steps` must keep its order and size, since networks and
// linear steps are matched to it by position.
StudyOutages linear_study(const ContingencyStudy& study, std::vector<IntactStep>& steps,
                          ContingencySnapshotResults* snapshot, ProgressBar& progress) {
  const auto linear = std::make_shared<const LinearStudy>(study, steps, snapshot, progress);
  return [linear](OutageRange range, std::vector<OutageFindings>& findings) { linear->run(range, findings); };
}

}  // namespace zelk
