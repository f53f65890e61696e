#pragma once

#include <span>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/opf/linear/contingency_limits.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"
#include "engine/simulations/opf/linear/read_values.hpp"

namespace zelk {

/// What the groups of a study share.
struct LinearOpfStudy {
  const MultiCircuit& grid;
  const OptimalPowerFlowOptions& options;
  UnitAssociations associations;
  ContingencyLimits contingencies;  // before the first step
  arma::vec candidate_sizes;        // MW of each generator that may be built: the highest Pmax of its series

  LinearOpfStudy(const MultiCircuit& grid, const OptimalPowerFlowOptions& options);
};

/// Steps of a group that are solved as one model.
struct OpfPart {
  std::span<const std::uint64_t> group;
  std::size_t begin;
  std::size_t end;
  bool is_trial = false;  // its steps are solved apart where nothing ties them, or they have no plan together
  bool is_solved = false;
  arma::uvec units_before = {};    // the units that did before its first step; empty where nobody knows
  std::set<CanFollow> rules = {};  // for its plan and the one before
  Logger log = {};
  std::vector<Overload> overloads = {};  // after contingencies

  std::span<const std::uint64_t> steps() const { return group.subspan(begin, end - begin); }
};

/// Solves the steps of a part as one model and writes their results. Where the model has no solution, the log says why
/// as far as one can tell.
///
/// Stores begin with `stored`, by default with what the grid says, and leave there what they hold after the last step.
/// Without it the part is solved apart from all others, which ends in `StepsAreTied` where the grid has any.
void solve_linear_opf_part(const LinearOpfStudy& study, OpfPart& part, std::optional<StoredEnergy>* stored,
                           StepCompiler& compiler, int solver_threads, OptimalPowerFlowResults& results);

}  // namespace zelk
