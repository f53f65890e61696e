#pragma once

#include <vector>

#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

/// Tells at one solution who stands at which limit. Tap changers, converters and HVDC lines leave their set points at
/// the end of their ranges, and follow them again as soon as these are within reach.
class DeviceLimits {
 public:
  /// Looks at the solution that the formulation holds. No device acts on less than `noise`.
  DeviceLimits(PfAcDcWithNegativePoles& formulation, double noise) : formulation_(formulation), noise_(noise) {}

  /// The state that the rule of a device asks for here: its present one, or where it has to go.
  int state_of(const DeviceControl& control, std::size_t number);

  /// Puts taps and lines to their limits that the next step of Newton's method from V takes beyond them. Converters
  /// wait for a solution: it tells which of them can stand at its limit. False when there is no such step: then some
  /// devices contradict each other.
  bool look_ahead(std::vector<DeviceControl>& controls, const arma::cx_vec& V) const;

 private:
  int exceeded_limit(const DeviceControl& control, const arma::vec& step) const;
  arma::vec response_of(std::size_t number);
  bool has_to_form_grid(const Limit& limit, std::size_t number);
  bool is_stuck(const DeviceControl& control) const;
  bool has_to_help(const DeviceControl& control, std::size_t number) const;
  int nearest_rating(const DeviceControl& control) const;

  PfAcDcWithNegativePoles& formulation_;
  double noise_;
  SparseLu<double> lu_;
  enum { Unknown, Regular, Singular } jacobian_ = Unknown;
};

}  // namespace zelk
