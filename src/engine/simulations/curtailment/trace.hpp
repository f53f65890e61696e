#pragma once

#include <sstream>

#include "engine/simulations/curtailment/balanced_loads.hpp"
#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// What the curtailment of a time step prints when it is asked to: all at once, so that steps on several threads don't
/// mix.
class CurtailmentTrace {
 public:
  CurtailmentTrace(const CurtailmentStudy& study, const NumericalCircuit& nc)
      : study_(study), branch_names_(nc.passive_branch_data.names), generator_names_(nc.generator_data.names) {}
  ~CurtailmentTrace();

  void tell_balance(const BalancedLoads& loads, bool is_accepted);
  void tell_findings(std::uint64_t iteration, const Congestions& congestions);
  void tell_blocked(const Congestions& congestions);
  void tell_relief(const Congestion& congestion, const arma::vec& p);
  void tell_outcome(const Congestion& congestion, double left);
  void tell_changes(const arma::vec& before, const arma::vec& after);
  void summarise(const arma::vec& initial, const arma::vec& final, const BalancedLoads& loads);

 private:
  bool is_silent() const { return study_.options.verbose <= 0; }
  std::string place_of(const Congestion& congestion) const;
  void list(const Congestions& congestions);

  const CurtailmentStudy& study_;
  const TextColumn& branch_names_;
  const TextColumn& generator_names_;
  std::ostringstream text_;
};

}  // namespace zelk
