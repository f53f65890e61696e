#pragma once

#include <sstream>

#include "engine/simulations/curtailment/curtailment_results.hpp"
#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// What the curtailment of a time step tells: errors in the log of its results, and on the console, where that is asked
/// for, each step. That is printed all at once, so that steps on several threads don't mix.
class CurtailmentTrace {
 public:
  CurtailmentTrace(const CurtailmentStudy& study, const NumericalCircuit& nc, CurtailmentResults& results);
  ~CurtailmentTrace();

  void tell_balance(double imbalance, double demand, bool is_accepted);
  void tell_changes(const arma::vec& before, const arma::vec& after);
  void tell_findings(const Congestions& congestions);
  void tell_relief(const Congestion& congestion, double excess, double left);
  /// Of the best dispatch. Nothing where the grid has no solution.
  void tell_what_stays(const Congestions* congestions, bool is_stopped);
  void summarise();

 private:
  void list(const Congestions& congestions);

  const CurtailmentStudy& study_;
  const TextColumn& branch_names_;
  const TextColumn& generator_names_;
  CurtailmentResults& results_;
  std::ostringstream text_;
};

}  // namespace zelk
