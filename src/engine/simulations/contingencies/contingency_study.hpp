#pragma once

#include "engine/core/parallel.hpp"
#include "engine/simulations/contingencies/contingency_options.hpp"
#include "engine/simulations/contingencies/linear_outages.hpp"
#include "engine/simulations/contingencies/outage_findings.hpp"
#include "engine/simulations/contingencies/overloads.hpp"

namespace zelk {

/// What all time steps of a study share.
struct ContingencyStudy {
  const MultiCircuit& grid;
  const ContingencyAnalysisOptions& options;
  StepCompiler compiler;
  arma::uvec F;  // buses of the branches in the grid, 0 where there is none
  arma::uvec T;
  std::vector<Outage> outages;
  Logger log;  // of the devices that contingencies name in vain

  /// `t` is any step that will be studied. Refuses methods that there are not.
  ContingencyStudy(const MultiCircuit& grid, const ContingencyAnalysisOptions& options, std::size_t t);

  OverloadJudge make_judge(const NumericalCircuit& nc, std::size_t t) const;
};

/// A time step before anything fails.
struct IntactStep {
  std::size_t t;
  Logger log;
  StepCompiler compiler;
  NumericalCircuit nc;
  NumericPowerFlowResults results;
  OverloadJudge judge;
  // Of each branch at its stronger end, with their direction: active powers in a linear study, apparent ones in others.
  // They are 0 where the power flow has no solution, so that outages are judged by themselves.
  arma::vec flow;
  arma::vec loading;
  arma::vec demand;    // of each bus, MW
  arma::vec unserved;  // and what its loads ask for beside it

  IntactStep(const ContingencyStudy& study, std::size_t t);

  /// MW of the loads that the circuit of an outage leaves without a voltage, and this one does not.
  double cut_off_demand(const NumericalCircuit& rest, const NumericPowerFlowResults& results) const;

  /// MW that slack buses deliver after an outage, beyond what their units can and what these lacked before. One that
  /// never had a unit stands for a grid.
  double slack_shortage(const std::vector<SlackFeed>& after) const;

  /// Reports what is wrong before anything fails.
  void judge_intact(ContingencyResultsReport& report) const;
};

/// Consecutive outages: [first, last).
struct OutageRange {
  std::size_t first;
  std::size_t last;
};

/// Names an outage without a solution, with the last error of its power flow.
void tell_unsolved(const Outage& outage, std::size_t t, const Logger& of_power_flow, Logger& log);

/// Studies some outages at some time steps, and leaves in `findings` what it finds out about each step.
using StudyOutages = std::function<void(OutageRange range, std::vector<OutageFindings>& findings)>;

/// Prepares what it studies, and then answers from any number of threads. A linear study takes the flows from the
/// factors of the grid where it can; in others each outage gets a power flow. A snapshot, if there is one, gets the
/// flows of each outage; `progress` ticks once for each.
StudyOutages make_outage_study(const ContingencyStudy& study, std::vector<IntactStep>& steps, bool is_linear,
                               ContingencySnapshotResults* snapshot, ProgressBar& progress);

}  // namespace zelk
