#pragma once

#include <algorithm>
#include <span>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"

namespace zelk {

/// Tap changers, converters and HVDC lines leave their set points at the end of their ranges, and follow them again as
/// soon as these are within reach.
class DeviceLimits final : public Control {
 public:
  /// Looks at the solutions that this formulation holds.
  DeviceLimits(PfAcDcWithNegativePoles& formulation, const IslandProblem& problem)
      : formulation_(formulation),
        last_u_(problem.devices.u),
        has_rested_(std::ranges::none_of(problem.devices.controls, &DeviceControl::can_rest)) {
    for (const DeviceControl& control : problem.devices.controls) set_points_.push_back(control.wanted.value);
  }

  bool is_empty() const override { return set_points_.empty(); }

  /// Moves devices to and from their limits. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;

  /// The solver has lost its way. It may begin again: with the devices at their limits that it has taken beyond them,
  /// or from the last solution, with all devices as they were then. From there they go towards their set points in
  /// shorter steps. False when nothing is left to try.
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;

  /// Names the devices that have not reached their set points, and overloaded converters.
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  struct Move {
    DeviceControl* control;
    int to;
    double urgency;
  };
  /// How the solution answers when a device gives way a little.
  class Responses;

  /// What a control did at a solution.
  struct Stand {
    int state;
    double wanted;
    int releases;

    void restore(DeviceControl& control) const;
  };

  /// Devices near each other may swing when all of them move at once: later on the most urgent one moves alone.
  static constexpr int joint_rounds = 8;

  bool is_underway(const DeviceControl& control, std::size_t number) const;
  bool has_influence(const DeviceControl& control, const arma::vec& dx) const;
  bool helps(const DeviceControl& control, const Limit& limit, const arma::vec& dx) const;
  void follow(std::vector<DeviceControl>& controls, std::size_t number) const;
  void leave_idle(std::vector<DeviceControl>& controls) const;
  void release(IslandProblem& problem, double noise, std::span<const std::size_t> resting);
  bool keep_voltages(std::vector<DeviceControl>& controls) const;
  bool go_back(std::vector<DeviceControl>& controls);
  double way_of(const DeviceControl& control) const;
  bool leave_furthest(std::vector<DeviceControl>& controls);
  void park(DeviceControl& control, double set_point) const;
  bool predict_limits(IslandProblem& problem, double noise);
  bool limit_worst(IslandProblem& problem, double noise, double step, const arma::vec& dx) const;
  std::vector<Move> find_moves(std::vector<DeviceControl>& controls, double noise, Logger& logger) const;
  std::optional<Move> move_of(DeviceControl& control, std::size_t number, double noise, Responses& responses) const;
  Move most_exceeded(DeviceControl& control, double noise, double step, const arma::vec& dx) const;

  PfAcDcWithNegativePoles& formulation_;
  std::vector<double> set_points_;  // of the controls
  double stride_ = 1.0;             // part of the way there that they go from one solution to the next
  arma::vec last_u_;                // of the last solution
  std::vector<Stand> last_;         // empty before the first one
  int failures_ = 0;                // since then
  bool has_gone_back_ = false;
  bool has_rested_;  // or none can
  int returns_ = 0;
  int times_left_behind_ = 0;  // that some devices were
  int rounds_ = 0;
};

}  // namespace zelk
