#pragma once

#include "engine/simulations/curtailment/fleet.hpp"

namespace zelk {

/// Scales the loads to what is generated, where that differs little: a dispatch from another source than the loads need
/// not burden the slack bus.
class BalancedLoads {
 public:
  BalancedLoads(const NumericalCircuit& nc, bool is_on);

  /// Scales them for a dispatch. False when they are left alone.
  bool follow(const Fleet& fleet);
  /// Gives them their own power back for good. False when they have it.
  bool restore();

  double factor() const { return factor_; }
  double imbalance() const { return imbalance_; }  // MW that the last dispatch was apart from the loads
  double demand() const { return factor_ * demand_; }
  int refusals() const { return refusals_; }

 private:
  bool is_on_;
  double demand_;     // MW
  double batteries_;  // MW that they deliver
  double factor_ = 1.0;
  double imbalance_ = 0.0;
  int refusals_ = 0;
};

}  // namespace zelk
