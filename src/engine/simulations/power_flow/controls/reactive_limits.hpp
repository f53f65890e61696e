#pragma once

#include <cmath>
#include <optional>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// The devices that hold a voltage, at their own bus or at another one, give it up at the end of their range. They get
/// their set point back as soon as the voltage passes it.
///
/// The voltage of another bus may have a second solution, in which the one that regulates it works the wrong way round.
/// Who comes back from it to the limit that the voltage just left goes to the other one.
///
/// At a limit the bus injects the sum of its machines' limits and V² B of its continuous shunts.
class ReactiveLimits final : public Control {
 public:
  /// Continuous shunts always have their limits; machines and links have them where `machines_are_limited`.
  ReactiveLimits(IslandProblem& problem, const arma::vec& set_points, const LinkEnds& links, bool machines_are_limited);

  bool is_empty() const override { return supports_.empty(); }

  /// Moves devices to and from their limits. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem&, const SolvedState&, Logger&) const override { return true; }

 private:
  enum class At { SetPoint, Lower, Upper };

  /// The devices of one bus, which hold a voltage together. All per unit.
  struct Support {
    arma::uword bus;
    arma::uword target;  // bus whose voltage they hold
    double set_point;
    double Qmin = 0.0;  // of the machines and links
    double Qmax = 0.0;
    double Bmin = 0.0;  // of the continuous shunts
    double Bmax = 0.0;
    double scheduled_Q = 0.0;
    double scheduled_B = 0.0;
    bool has_machines = false;  // or links
    bool has_shunts = false;
    At at = At::SetPoint;
    At released_from = At::SetPoint;
    int releases = 0;
    bool is_left_at_limit = false;

    void add_range(double Q1, double Q2) {
      Qmin += Q1;
      Qmax += Q2;
    }
    bool has_limits() const { return (has_machines || has_shunts) && (std::isfinite(Qmin) || std::isfinite(Qmax)); }
    std::complex<double> limit_S() const { return {0.0, at == At::Lower ? Qmin : Qmax}; }
    std::complex<double> limit_Y() const { return {0.0, at == At::Lower ? -Bmin : -Bmax}; }
  };
  struct Move {
    Support* support;
    At to;
    double urgency;
  };

  void find_supports(const IslandProblem& problem, const arma::vec& set_points);
  void add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited);

  static std::optional<Move> move_of(Support& support, const IslandProblem& problem, const SolvedState& state);
  static void apply(const Move& move, IslandProblem& problem, arma::cx_vec& V);

  std::vector<Support> supports_;
  int rounds_ = 0;
};

}  // namespace zelk
