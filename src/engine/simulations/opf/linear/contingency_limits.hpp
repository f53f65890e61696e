#pragma once

#include <set>

#include "engine/simulations/contingencies/multi_contingencies.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

/// What a branch carries beyond its rating after a contingency.
struct Overload {
  std::size_t contingency;
  std::size_t branch;
  std::uint64_t t;
  double power;  // MW
};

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
  std::size_t add_broken(const LpResult& solution, const std::vector<LinearOpfVars>& steps, LpModel& model,
                         LpExp& objective);

  /// The limits that stay broken, as their overload was cheaper than relief.
  std::vector<Overload> find_overloads(const LpResult& solution) const;

  std::vector<std::string> names() const {
    return contingencies_ ? contingencies_->get_contingency_group_names() : std::vector<std::string>();
  }

 private:
  using Factors = std::vector<std::shared_ptr<LinearMultiContingency>>;  // one for each contingency

  struct Step {
    std::uint64_t t_idx;  // in the grid
    Factors factors;
    arma::vec rates;  // of the branches, per unit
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

}  // namespace zelk
