/*
 * Builds the part that branches have in common and guards their ratings. A rate of zero or less
 * makes the constructor throw, while set_rate_val replaces it with unlimited_rate; a contingency
 * factor of zero or less throws in both places.
 */
#include "engine/devices/branch.hpp"

namespace zelk {

namespace {

void require_positive(double value, const char* message, const std::string& name) {
  if (value <= 0.0) throw std::invalid_argument(message + name);
}

}  // namespace

// A design_rate of 0 or less falls back to the rate, so rate 50 with design_rate 0 gives 50. The
// checks read the member name because a.name has already been moved from.
BranchParent::BranchParent(BranchArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), a.device_type),
      nt(a.nt),
      bus_from(std::move(a.bus_from)),
      bus_to(std::move(a.bus_to)),
      mttf(a.mttf),
      mttr(a.mttr),
      capex(a.capex),
      opex(a.opex),
      build_status(a.build_status),
      reducible(a.reducible),
      active(a.nt, a.active),
      contingency_factor(a.nt, a.contingency_factor),
      protection_rating_factor(a.nt, a.protection_rating_factor),
      monitor_loading(a.nt, a.monitor_loading),
      contingency_enabled(a.nt, a.contingency_enabled),
      cost(a.nt, a.cost),
      design_rate(a.nt, a.design_rate > 0.0 ? a.design_rate : a.rate),
      rate_(a.nt, a.rate) {
  require_positive(a.rate, "Rate must be positive at ", name);
  require_positive(a.contingency_factor, "Contingency factor must be positive at ", name);
  require_positive(a.protection_rating_factor, "Protection rating factor must be positive at ", name);
}

void BranchParent::set_rate(Profile<double> rate) {
  rate.transform([](double value) { return value <= 0.0 ? unlimited_rate : value; });
  rate_ = std::move(rate);
}

void BranchParent::set_rate_val(double val) { rate_.fill(val <= 0.0 ? unlimited_rate : val); }

void BranchParent::set_contingency_factor_val(double val) {
  require_positive(val, "Contingency factor must be positive at ", name);
  contingency_factor.fill(val);
}

// The whole ratio sits on the to side: 110 kV against 20 kV gives {1.0, 5.5}. A missing bus or a
// nominal voltage of 0 gives 1.0, which also avoids dividing by zero.
std::pair<double, double> BranchParent::get_virtual_taps() const {
  if (!bus_from || !bus_to) return {1.0, 1.0};
  const double vf = bus_from->Vnom;
  const double vt = bus_to->Vnom;
  return {1.0, vf != vt && vf > 0.0 && vt > 0.0 ? vf / vt : 1.0};
}

}  // namespace zelk
