/*
 * Weighs units in service plus batteries against the loads, and keeps the last accepted factor
 * through later refusals until restore() ends the scaling.
 */
#include "engine/simulations/curtailment/balanced_loads.hpp"

#include <cmath>

namespace zelk {

BalancedLoads::BalancedLoads(const NumericalCircuit& nc, bool is_on)
    : is_on_(is_on),
      demand_(arma::dot(arma::real(nc.load_data.S), arma::conv_to<arma::vec>::from(nc.load_data.active))),
      batteries_(arma::dot(nc.battery_data.p, arma::conv_to<arma::vec>::from(nc.battery_data.active))) {}

bool BalancedLoads::follow(const Fleet& fleet) {
  constexpr double largest_imbalance = 0.1;  // share of the demand
  if (!is_on_) return false;
  const double generated = arma::dot(fleet.p, arma::conv_to<arma::vec>::from(fleet.is_in_service)) + batteries_;
  // Measured against the loads as already scaled, while the factor counts from their own power:
  // with 1000 MW scaled to 1050, a dispatch of 1150 is 100 apart, within 105, and gives 1.15.
  imbalance_ = demand() > 0.0 ? generated - demand() : 0.0;
  if (!(demand() > 0.0) || std::abs(imbalance_) > largest_imbalance * demand()) {
    ++refusals_;
    return false;
  }
  factor_ = generated / demand_;
  return true;
}

bool BalancedLoads::restore() {
  is_on_ = false;
  if (factor_ == 1.0) return false;
  factor_ = 1.0;
  return true;
}

}  // namespace zelk
