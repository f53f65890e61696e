#pragma once

#include <set>

#include "engine/simulations/contingencies/multi_contingencies.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

/// The limits of the branches after each contingency, in one model.
///
/// Few of them ever bind: a model starts without any and takes those that its solution breaks, until it breaks none.
class ContingencyLimits {
 public:
  /// Without contingency groups it asks for nothing.
  ContingencyLimits(const MultiCircuit& grid, const OptimalPowerFlowOptions& options);

  /// Names the contingencies that change nothing, and tells where there are none.
  Logger log() const { return contingencies_ ? contingencies_->logger : Logger(); }

  /// Remembers how the flows of a step follow its outages.
  void add_step(const OpfStep& step);

  /// Adds the limits that the solution breaks, and returns how many.
  std::size_t add_broken(const LpResult& solution, const LinearOpfVars& vars, LpModel& model, LpExp& objective);

  /// Says which limits stay broken, each at its worst step: those whose overload was cheaper than relief.
  void report(const LpResult& solution, Logger& log) const;

 private:
  using Factors = std::vector<std::shared_ptr<LinearMultiContingency>>;  // one for each contingency

  struct Step {
    int t_idx;  // in the grid
    Factors factors;
    TextColumn names;  // of the branches, like the rest
    arma::vec rates;   // per unit
    arma::vec overload_cost;
    double Sbase;
  };

  struct Limit {
    std::size_t t;
    std::size_t contingency;
    std::size_t branch;
    LpVarPtr pos;
    LpVarPtr neg;
  };

  Limit add_limit(std::size_t t, std::size_t contingency, std::size_t branch, const LinearOpfVars& vars, LpModel& model,
                  LpExp& objective) const;

  std::optional<LinearMultiContingencies> contingencies_;  // where the study considers any
  double threshold_;
  std::shared_ptr<const LinearAnalysis> network_;  // of the step before
  std::vector<Step> steps_;
  std::vector<Limit> limits_;
  std::set<std::tuple<std::size_t, std::size_t, std::size_t>> has_limit_;
};

/// What a log says of a branch that is overloaded in so many steps, by most in one of them (MW).
std::string largest_overload(double power, std::size_t steps);

}  // namespace zelk
