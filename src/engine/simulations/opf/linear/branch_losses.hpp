#pragma once

#include <functional>

#include "engine/lp/model.hpp"
#include "engine/simulations/opf/linear/variables.hpp"

namespace zelk {

/// The losses of the branches in one model.
///
/// Its columns z_flow >= |flow| burn power wherever that is worth less than nothing. A model starts without a care for
/// that, and makes losses dear where its solution does so.
class BranchLosses {
 public:
  /// Of a model without losses there are none.
  BranchLosses(const BranchVars& vars, LpModel& model, LpExp& objective);

  /// Where solving begins: the corner of the answer of `solve` without losses, with each branch losing what its flow
  /// asks for. None for models without losses, and for those with integers.
  LpResult find_corner(const std::function<LpResult()>& solve);

  /// Keeps the solution from burning power. Returns how many steps need another one.
  std::size_t correct(const LpResult& solution);

 private:
  struct Branch {
    LpVarPtr z;
    const LpAtom* flow;
    double cost;       // of z in the objective at first
    LpCstPtr forward;  // flow <= z
    LpCstPtr back;     // -flow <= z

    double burnt(const LpResult& solution) const;
    bool is_worthless(const LpResult& solution, double present_cost) const;
  };

  struct Step {
    LpVarPtr lack;
    std::vector<Branch> branches;
    int corrections = 0;
  };

  void make_dear(const Step& step, const LpResult& solution);

  LpModel& model_;
  LpExp& objective_;
  const int dearest_;  // corrections
  const bool has_integers_;
  std::vector<Step> steps_;
};

}  // namespace zelk
