#include <format>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/contingencies/contingency_study.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

class LinearStudy {
 public:
  LinearStudy(const ContingencyStudy& study, std::vector<IntactStep>& steps) : study_(study), steps_(steps) {
    for (IntactStep& step : steps) {
      networks_.push_back(find_network(step.nc));
      linear_.emplace_back(step.nc, step.results, networks_.back(), study.options.pf_options);
      if (const Reason reason = linear_.back().why_none_is_linear()) {
        step.log.add_info("Each outage gets a power flow of its own", std::format("t={}", step.t), reason);
      }
    }
  }

  void run(OutageRange range, std::vector<OutageFindings>& findings, ContingencySnapshotResults* snapshot) const {
    for (std::size_t c = range.first; c < range.last; ++c) {
      std::optional<OutageFactors> factors;
      for (std::size_t i = 0; i < steps_.size(); ++i) {
        check_interrupt();
        if (i == 0 || networks_[i] != networks_[i - 1]) {
          factors.emplace(NetworkOutage(*networks_[i], study_.outages[c].branches));
        }
        study_outage(c, i, *factors, findings[i], snapshot);
      }
    }
  }

 private:
  /// Steps with the same branches in service share one network.
  std::shared_ptr<const LinearNetwork> find_network(const NumericalCircuit& nc) const {
    auto network = make_outage_network(nc);
    if (!networks_.empty() && *networks_.back() == *network) return networks_.back();
    return network;
  }

  void study_outage(std::size_t c, std::size_t i, OutageFactors& factors, OutageFindings& findings,
                    ContingencySnapshotResults* snapshot) const {
    const IntactStep& step = steps_[i];
    const Outage& outage = study_.outages[c];
    auto linear = linear_[i].flows_after(outage, factors);
    std::optional<arma::vec> flows;
    if (linear) {
      flows = std::move(*linear);
      double dead = 0.0;
      for (const OutagePart& part : factors.parts) {
        if (!part.is_live) dead += arma::accu(step.demand.elem(part.buses));
      }
      findings.cut_off(c, dead);
    } else {
      flows = flows_of_new_circuit(c, step, findings);
    }
    if (flows && !flows->is_finite()) flows.reset();  // a power may be scaled by something that is no number
    if (!flows) findings.log.add_error("An outage has no solution", std::format("{}@t={}", outage.group->name, step.t));
    const bool is_reported = study_.options.detailed_massive_report;
    if (!flows) {
      if (is_reported) step.judge.report_unsolved(c, outage.group->name, findings.report);
      return;
    }
    const arma::vec loading = *flows / (step.judge.contingency_rates + no_rating);
    if (snapshot) {
      snapshot->set_contingency(*flows, loading, c);
    } else {
      findings.raise(*flows, loading);
    }
    if (!is_reported) return;
    const arma::vec judged_loading = *flows / (step.judge.rates + no_rating);
    findings.judge(step.judge, {.position = c,
                                .name = outage.group->name,
                                .base_flow = step.flow,
                                .base_loading = step.loading,
                                .flow = *flows,
                                .loading = judged_loading,
                                .sensitivity = make_sensitivity(outage, i, linear ? &factors : nullptr),
                                .lost_power = find_lost_srap_power(step.nc, outage)});
  }

  /// The flows of a power flow of its own.
  std::optional<arma::vec> flows_of_new_circuit(std::size_t c, const IntactStep& step, OutageFindings& findings) const {
    const NumericalCircuit nc = compile_without(step.compiler, study_.outages[c]);
    const NumericPowerFlowResults results = multi_island_pf_nc(nc, study_.options.pf_options);
    if (!results.converged) return std::nullopt;
    findings.cut_off(c, step.cut_off_demand(nc, results));
    return arma::real(results.Sf);
  }

  /// From the factors that gave the flows, or else from a circuit of its own.
  std::function<arma::vec(arma::uword)> make_sensitivity(const Outage& outage, std::size_t i,
                                                         const OutageFactors* factors) const {
    const bool distribute_slack = study_.options.lin_options.distribute_slack;
    if (factors && !distribute_slack) {
      return [=, this, &outage](arma::uword branch) { return linear_[i].sensitivity(outage, *factors, branch); };
    }
    const IntactStep& step = steps_[i];
    return [=, &outage, &step, lin = std::shared_ptr<LinearAnalysis>()](arma::uword branch) mutable -> arma::vec {
      if (!lin) lin = std::make_shared<LinearAnalysis>(compile_without(step.compiler, outage), distribute_slack);
      return lin->ptdf_rows({branch});
    };
  }

  const ContingencyStudy& study_;
  const std::vector<IntactStep>& steps_;
  std::vector<std::shared_ptr<const LinearNetwork>> networks_;
  std::vector<LinearStep> linear_;
};

}  // namespace

StudyOutages linear_study(const ContingencyStudy& study, std::vector<IntactStep>& steps) {
  const auto linear = std::make_shared<const LinearStudy>(study, steps);
  return [linear](OutageRange range, std::vector<OutageFindings>& findings, ContingencySnapshotResults* snapshot) {
    linear->run(range, findings, snapshot);
  };
}

}  // namespace zelk
