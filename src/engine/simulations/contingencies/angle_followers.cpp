#include "engine/simulations/contingencies/angle_followers.hpp"

#include <algorithm>

#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

AngleFollowers::AngleFollowers(const NumericalCircuit& nc, const NumericPowerFlowResults& results,
                               const LinearNetwork& network, const PowerFlowOptions& options)
    : network_(&network) {
  if (!moves_devices(options) || !results.converged) return;
  const HvdcData& lines = nc.hvdc_data;
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    if (!follows_angles(lines, k) || lines.F[k] < 0 || lines.T[k] < 0) continue;
    const std::complex<double> across = results.V[lines.F[k]] * std::conj(results.V[lines.T[k]]);
    if (across == 0.0) continue;  // it does not feed a dead bus
    const double droop = lines.angle_droop[k] / degree;
    devices_.push_back({.element = {static_cast<std::int64_t>(k), DeviceKindCode::Hvdc},
                        .F = static_cast<arma::uword>(lines.F[k]),
                        .T = static_cast<arma::uword>(lines.T[k]),
                        .slope = droop / nc.Sbase,
                        .wanted = lines.Pset[k] + droop * std::arg(across),
                        .lowest = -lines.rates[k],
                        .highest = lines.rates[k]});
  }
  const ActiveBranchData& taps = nc.active_branch_data;
  const bool shifts = options.solver_type != SolverType::DC && options.control_taps_phase;
  for (std::size_t k = 0; shifts && k < taps.nelm; ++k) {
    const double b = network.b[k];
    if (taps.tap_phase_control_mode[k] == TapPhaseControl::fixed || b == 0.0) continue;
    const bool holds_from = taps.tap_phase_control_mode[k] == TapPhaseControl::Pf;
    const double missing =
        holds_from ? taps.Pset[k] * nc.Sbase - results.Sf[k].real() : results.St[k].real() - taps.Pset[k] * nc.Sbase;
    const auto [lowest, highest] = std::minmax({-b * taps.tap_angle_min[k], -b * taps.tap_angle_max[k]});
    devices_.push_back({.element = {static_cast<std::int64_t>(k), DeviceKindCode::Branch},
                        .F = network.F[k],
                        .T = network.T[k],
                        .slope = -b,
                        .wanted = -b * results.tap_angle[k] * nc.Sbase + missing,
                        .lowest = lowest * nc.Sbase,
                        .highest = highest * nc.Sbase});
  }
  arma::mat ends(nc.bus_data.nbus, devices_.size(), arma::fill::zeros);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    ends(devices_[i].F, i) += 1.0;
    ends(devices_[i].T, i) -= 1.0;
  }
  angles_ = network.angles(ends);
}

std::optional<arma::vec> AngleFollowers::flows(const NetworkOutage& rest, const Outage& outage,
                                               const arma::vec& P) const {
  constexpr double rounding = 1e-6;  // MW
  const auto fails = [&](const DevicePosition& element) {
    if (element.kind == DeviceKindCode::Branch) return std::ranges::contains(outage.branches, element.position);
    return std::ranges::any_of(outage.units, [&](const Outage::Unit& unit) {
      return unit.device.kind == element.kind && unit.device.position == element.position;
    });
  };
  const std::size_t n = devices_.size();
  const arma::mat XA = rest.from_intact(angles_);
  arma::mat AXA(n, n);
  arma::vec slopes(n);  // 0 at a limit
  for (std::size_t i = 0; i < n; ++i) {
    const Device& device = devices_[i];
    AXA.row(i) = XA.row(device.F) - XA.row(device.T);
    const bool follows = device.wanted > device.lowest && device.wanted < device.highest && !fails(device.element);
    slopes[i] = follows ? device.slope : 0.0;
  }
  const arma::vec across = XA.t() * P;  // X is symmetric
  arma::vec change;
  const arma::mat left = arma::eye(n, n) + arma::diagmat(slopes) * AXA;
  if (!arma::solve(change, left, slopes % across, arma::solve_opts::no_approx)) return std::nullopt;

  arma::vec flows = network_->flows(-XA * change);
  for (std::size_t i = 0; i < n; ++i) {
    const Device& device = devices_[i];
    if (fails(device.element)) continue;
    const double angle = across[i] - arma::dot(AXA.row(i), change);
    if (std::abs(device.power(device.slope * angle) - device.power(0.0) - change[i]) > rounding) return std::nullopt;
    if (device.element.kind == DeviceKindCode::Branch) flows[device.element.position] += change[i];
  }
  return flows;
}

}  // namespace zelk
