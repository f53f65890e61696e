/*
 * Finds how HVDC lines and phase shifters that follow the voltage angles change what an outage
 * does to the flows. The constructor picks the devices that really follow in a converged power
 * flow, and solves once for the angles that a unit through each causes in the intact network. For
 * an outage, those angles are carried over to the remaining network, and a small linear system
 * with one row per device gives the change of their powers. Flows and sensitivities both rest on
 * that system. The columns of `angles_` and the rows of the system keep the order of `devices_`.
 */
#include "engine/simulations/contingencies/angle_followers.hpp"

#include <algorithm>

#include "engine/core/unlimited.hpp"
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

/// The power flow lets a device stand still where following the angles would lead nowhere.
bool is_followed(double power, double present) {
  constexpr double reached = 1e-3;  // MW
  return std::abs(power - present) <= reached;
}

bool fails(const AngleFollowers::Device& device, const Outage& outage) {
  const DevicePosition& element = device.element;
  if (element.kind == DeviceKindCode::Branch) return std::ranges::contains(outage.branches, element.position);
  return std::ranges::any_of(outage.units, [&](const DeviceLoss& unit) {
    return unit.device.kind == element.kind && unit.device.position == element.position;
  });
}

}  // namespace

// The ends are tested before they serve as indices. The argument of V_F conj(V_T) is θ_F - θ_T,
// already brought into one turn.
std::optional<double> followed_angle(const HvdcData& lines, std::size_t k, const NumericPowerFlowResults& results) {
  if (!follows_angles(lines, k) || lines.F[k] < 0 || lines.T[k] < 0) return std::nullopt;
  const std::complex<double> across = results.V[lines.F[k]] * std::conj(results.V[lines.T[k]]);
  if (across == 0.0) return std::nullopt;  // it does not feed a dead bus
  const HvdcPassage line = lines.passage(k);
  const double angle = std::arg(across);
  if (!is_followed(line.draw(line.power(angle)).Pf, results.Sf_hvdc[k].real())) return std::nullopt;
  return angle;
}

// Only the address of `network` is kept, so it must outlive this object. Without convergence there
// are no devices, and `sensitivity` then returns that of the network as it is.
AngleFollowers::AngleFollowers(const NumericalCircuit& nc, const NumericPowerFlowResults& results,
                               const LinearNetwork& network, const PowerFlowOptions& options)
    : network_(&network) {
  if (!results.converged || !moves_devices(options)) return;
  add_lines(nc, results);
  if (options.solver_type != SolverType::DC && options.control_taps_phase) add_phase_shifters(nc, results);
  arma::mat ends(nc.bus_data.nbus, devices_.size(), arma::fill::zeros);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    // Added rather than assigned, so that a device with both ends at one bus cancels to zero.
    ends(devices_[i].F, i) += 1.0;
    ends(devices_[i].T, i) -= 1.0;
  }
  angles_ = network.angles(ends);
}

void AngleFollowers::add_lines(const NumericalCircuit& nc, const NumericPowerFlowResults& results) {
  const HvdcData& lines = nc.hvdc_data;
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    const auto angle = followed_angle(lines, k, results);
    if (!angle) continue;
    const HvdcPassage line = lines.passage(k);
    // With Pset = 100, a droop of 200 and an angle of 0.1, the line wants 120 MW. The clamp is
    // left to `power`, as `answer_after` needs the unlimited value to tell whether the line stands
    // at a limit.
    devices_.push_back({.element = {static_cast<std::int64_t>(k), DeviceKindCode::Hvdc},
                        .F = static_cast<arma::uword>(lines.F[k]),
                        .T = static_cast<arma::uword>(lines.T[k]),
                        .slope = line.droop / nc.Sbase,
                        .wanted = line.Pset + line.droop * *angle,
                        .lowest = -line.reach,
                        .highest = line.reach,
                        .line = line});
  }
}

void AngleFollowers::add_phase_shifters(const NumericalCircuit& nc, const NumericPowerFlowResults& results) {
  const ActiveBranchData& taps = nc.active_branch_data;
  for (std::size_t k = 0; k < taps.nelm; ++k) {
    const TapPhaseControl mode = taps.tap_phase_control_mode[k];
    const double b = network_->b[k] * nc.Sbase;
    if (mode == TapPhaseControl::fixed || b == 0.0) continue;
    const double Pset = taps.Pset[k] * nc.Sbase;
    // St counts what enters at T, against the direction of the device. If St is -40 and Pset -50,
    // then 10 MW more must flow from F to T.
    const double missing = mode == TapPhaseControl::Pf ? Pset - results.Sf[k].real() : results.St[k].real() - Pset;
    const double present = -b * results.tap_angle[k];
    // The sign of b decides which end of the tap range gives the lower power. With b = 1000 and
    // taps from -0.1 to 0.2, the powers are 100 and -200, which have to change places.
    const auto [lowest, highest] = std::minmax({-b * taps.tap_angle_min[k], -b * taps.tap_angle_max[k]});
    const Device shifter{.element = {static_cast<std::int64_t>(k), DeviceKindCode::Branch},
                         .F = network_->F[k],
                         .T = network_->T[k],
                         .slope = -network_->b[k],
                         .wanted = present + missing,
                         .lowest = lowest,
                         .highest = highest};
    // A shifter counts if it meets its target or stands at the limit nearest to it. One that wants
    // 30 with a highest power of 20 is kept at 20, but not at 10.
    if (is_followed(shifter.power(0.0), present)) devices_.push_back(shifter);
  }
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
    // A device exactly at a limit is not free. Its slope of 0 turns its row of the system into
    // that of the identity, so its power does not change.
    const bool is_free = device.wanted > device.lowest && device.wanted < device.highest;
    if (is_free && !fails(device, outage)) answer.slopes[i] = device.slope;
  }
  return answer;
}

/// Singular where phase shifters alone join two parts: any angle is right there, as none changes the flow.
std::optional<arma::mat> AngleFollowers::Answer::to(const arma::mat& across) const {
  // For a single device with slope 2, AXA = 0.5 and an angle of 10, (1 + 1) Δp = 20 gives 10 MW.
  // The angle left is 10 - 0.5 * 10 = 5, and twice that is again 10.
  const arma::mat system = arma::eye(arma::size(AXA)) + arma::diagmat(slopes) * AXA;
  arma::mat change;
  if (!arma::solve(change, system, arma::diagmat(slopes) * across)) return std::nullopt;
  return change;
}

/// What lines lose more at each bus once each device carries so much more.
arma::vec AngleFollowers::more_losses(const arma::vec& change) const {
  arma::vec losses(angles_.n_rows, arma::fill::zeros);
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const Device& device = devices_[i];
    const HvdcDraw before = device.line.draw(device.power(0.0));
    const HvdcDraw after = device.line.draw(device.power(0.0) + change[i]);
    // The change itself is taken out, as the system accounts for it already. If a line carries 10
    // MW more and draws 10.2 more at F, 0.2 is lost there.
    losses[device.F] += after.Pf - before.Pf - change[i];
    losses[device.T] += after.Pt - before.Pt + change[i];
  }
  return losses;
}

std::optional<AngleFollowers::Effect> AngleFollowers::after(
    const NetworkOutage& rest, const Outage& outage, const std::function<arma::vec(const arma::vec&)>& powers) const {
  constexpr int most_rounds = 30;  // losses settle in a few, or never
  const Answer answer = answer_after(rest, outage);
  arma::vec before;
  std::optional<arma::mat> change;
  arma::vec losses;
  arma::vec next(angles_.n_rows, arma::fill::zeros);
  // The first round always runs, with no further losses. Later rounds repeat until the losses
  // found agree with those that went in.
  for (int round = 0; round == 0 || !arma::approx_equal(next, losses, "absdiff", 1e-4 * no_power); ++round) {
    if (round == most_rounds) return std::nullopt;
    losses = std::move(next);
    // Aᵀ X P is taken as (X A)ᵀ P, so new powers in each round need no further solve of the
    // network.
    before = answer.XA.t() * powers(losses);  // X is symmetric
    change = answer.to(before);
    if (!change) return std::nullopt;
    next = more_losses(*change);
  }
  const arma::vec after = before - answer.AXA * *change;
  Effect effect{.flows = network_->flows(-answer.XA * *change), .losses = std::move(losses)};
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const Device& device = devices_[i];
    if (fails(device, outage)) continue;
    // The linear answer is checked against the clamp, with the device's own slope even where the
    // answer used 0. One that wants 95 of at most 100 can give 5 MW, not 8. One that wanted 110
    // and is now pulled down by 20 would leave its limit and carry 90.
    const double asked_for = device.power(device.slope * after[i]) - device.power(0.0);
    if (std::abs(asked_for - (*change)[i]) > no_power) return std::nullopt;
    // The angles give only what the branch itself carries, so the shifter's part is added here.
    if (device.element.kind == DeviceKindCode::Branch) effect.flows[device.element.position] += (*change)[i];
  }
  return effect;
}

arma::mat AngleFollowers::sensitivity(const NetworkOutage& rest, const Outage& outage,
                                      const arma::uvec& branches) const {
  arma::mat angles = rest.sensitivity(branches);
  if (devices_.empty()) return angles;
  const Answer answer = answer_after(rest, outage);
  // Where the system has no solution, the angles stay as they are without the devices.
  if (const auto change = answer.to(across(angles))) angles -= answer.XA * *change;
  for (std::size_t i = 0; i < devices_.size(); ++i) {
    const auto& [position, kind] = devices_[i].element;
    if (kind != DeviceKindCode::Branch || answer.slopes[i] == 0.0) continue;
    angles.cols(arma::find(branches == static_cast<arma::uword>(position))).zeros();  // its flow is held
  }
  return angles;
}

}  // namespace zelk
