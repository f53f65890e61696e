#include "engine/simulations/contingencies/angle_followers.hpp"

#include <algorithm>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

bool fails(const AngleFollowers::Device& device, const Outage& outage) {
  const DevicePosition& element = device.element;
  if (element.kind == DeviceKindCode::Branch) return std::ranges::contains(outage.branches, element.position);
  return std::ranges::any_of(outage.units, [&](const Outage::Unit& unit) {
    return unit.device.kind == element.kind && unit.device.position == element.position;
  });
}

}  // namespace

AngleFollowers::AngleFollowers(const NumericalCircuit& nc, const NumericPowerFlowResults& results,
                               const LinearNetwork& network, const PowerFlowOptions& options)
    : network_(&network) {
  if (!results.converged || !moves_devices(options)) return;
  add_lines(nc, results);
  if (options.solver_type != SolverType::DC && options.control_taps_phase) add_phase_shifters(nc, results);
  arma::mat ends(nc.bus_data.nbus, devices_.size(), arma::fill::zeros);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    ends(devices_[i].F, i) += 1.0;
    ends(devices_[i].T, i) -= 1.0;
  }
  angles_ = network.angles(ends);
}

void AngleFollowers::add_lines(const NumericalCircuit& nc, const NumericPowerFlowResults& results) {
  const HvdcData& lines = nc.hvdc_data;
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    if (!follows_angles(lines, k) || lines.F[k] < 0 || lines.T[k] < 0) continue;
    const std::complex<double> across = results.V[lines.F[k]] * std::conj(results.V[lines.T[k]]);
    if (across == 0.0) continue;  // it does not feed a dead bus
    const double droop = lines.angle_droop[k] / degree;
    const double sent = results.Sf_hvdc[k].real();
    const double rating = rating_in_power_flow(lines.rates[k]);
    add({.element = {static_cast<std::int64_t>(k), DeviceKindCode::Hvdc},
         .F = static_cast<arma::uword>(lines.F[k]),
         .T = static_cast<arma::uword>(lines.T[k]),
         .slope = droop / nc.Sbase,
         .wanted = lines.Pset[k] + droop * std::arg(across),
         .lowest = -rating,
         .highest = rating},
        sent > 0.0 ? sent : -results.St_hvdc[k].real());
  }
}

void AngleFollowers::add_phase_shifters(const NumericalCircuit& nc, const NumericPowerFlowResults& results) {
  const ActiveBranchData& taps = nc.active_branch_data;
  for (std::size_t k = 0; k < taps.nelm; ++k) {
    const TapPhaseControl mode = taps.tap_phase_control_mode[k];
    const double b = network_->b[k] * nc.Sbase;
    if (mode == TapPhaseControl::fixed || b == 0.0) continue;
    const double Pset = taps.Pset[k] * nc.Sbase;
    const double missing = mode == TapPhaseControl::Pf ? Pset - results.Sf[k].real() : results.St[k].real() - Pset;
    const double present = -b * results.tap_angle[k];
    const auto [lowest, highest] = std::minmax({-b * taps.tap_angle_min[k], -b * taps.tap_angle_max[k]});
    add({.element = {static_cast<std::int64_t>(k), DeviceKindCode::Branch},
         .F = network_->F[k],
         .T = network_->T[k],
         .slope = -network_->b[k],
         .wanted = present + missing,
         .lowest = lowest,
         .highest = highest},
        present);
  }
}

/// The power flow lets a device stand still where following the angles would lead nowhere.
void AngleFollowers::add(const Device& device, double present) {
  constexpr double reached = 1e-3;  // MW
  if (std::abs(device.power(0.0) - present) <= reached) devices_.push_back(device);
}

arma::mat AngleFollowers::across(const arma::mat& angles) const {
  arma::mat across(devices_.size(), angles.n_cols);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    across.row(i) = angles.row(devices_[i].F) - angles.row(devices_[i].T);
  }
  return across;
}

AngleFollowers::Answer AngleFollowers::answer_after(const NetworkOutage& rest, const Outage& outage) const {
  Answer answer{.XA = rest.from_intact(angles_), .AXA = {}, .slopes = arma::vec(devices_.size(), arma::fill::zeros)};
  answer.AXA = across(answer.XA);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const Device& device = devices_[i];
    const bool is_free = device.wanted > device.lowest && device.wanted < device.highest;
    if (is_free && !fails(device, outage)) answer.slopes[i] = device.slope;
  }
  return answer;
}

/// Singular where phase shifters alone join two parts: any angle is right there, as none changes the flow.
std::optional<arma::mat> AngleFollowers::Answer::to(const arma::mat& across) const {
  const arma::mat left = arma::eye(arma::size(AXA)) + arma::diagmat(slopes) * AXA;
  arma::mat change;
  if (!arma::solve(change, left, arma::diagmat(slopes) * across)) return std::nullopt;
  return change;
}

std::optional<arma::vec> AngleFollowers::flows(const NetworkOutage& rest, const Outage& outage,
                                               const arma::vec& P) const {
  constexpr double rounding = 1e-6;  // MW
  const Answer answer = answer_after(rest, outage);
  const arma::vec before = answer.XA.t() * P;  // X is symmetric
  const auto change = answer.to(before);
  if (!change) return std::nullopt;
  const arma::vec after = before - answer.AXA * *change;
  arma::vec flows = network_->flows(-answer.XA * *change);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const Device& device = devices_[i];
    if (fails(device, outage)) continue;
    const double asked_for = device.power(device.slope * after[i]) - device.power(0.0);
    if (std::abs(asked_for - (*change)[i]) > rounding) return std::nullopt;
    if (device.element.kind == DeviceKindCode::Branch) flows[device.element.position] += (*change)[i];
  }
  return flows;
}

arma::mat AngleFollowers::sensitivity(const NetworkOutage& rest, const Outage& outage,
                                      const arma::uvec& branches) const {
  arma::mat angles = rest.sensitivity(branches);
  if (devices_.empty()) return angles;
  const Answer answer = answer_after(rest, outage);
  if (const auto change = answer.to(across(angles))) angles -= answer.XA * *change;
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const auto& [position, kind] = devices_[i].element;
    if (kind != DeviceKindCode::Branch || answer.slopes[i] == 0.0) continue;
    angles.cols(arma::find(branches == static_cast<arma::uword>(position))).zeros();  // its flow is held
  }
  return angles;
}

}  // namespace zelk
