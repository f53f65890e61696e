#pragma once

#include <optional>
#include <vector>

#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/sharing.hpp"

namespace zelk {

/// The devices that serve one voltage, at one bus or at several. They deliver reactive power by their ranges, all at
/// the same fraction. The voltage stands at its set point as long as they can; below it they deliver all that they
/// have, above it as little as they may.
class VoltageSupport {
 public:
  /// The devices of one bus. All per unit.
  struct Member {
    arma::uword bus;
    bool has_machines = false;      // or HVDC lines, or a neighbouring grid
    Range machines{0.0, 0.0, 0.0};  // of these
    Range shunts{0.0, 0.0, 0.0};    // continuous ones, at 1 per unit of voltage
    double Q = 0.0;                 // what the problem has them deliver: Q + B Vm²
    double B = 0.0;

    Range range(double Vm) const;
    void deliver(double Q, double B, IslandProblem& problem);
  };

  VoltageSupport(arma::uword target, double set_point) : target(target), set_point(set_point) {}

  arma::uword target;  // bus whose voltage they hold
  double set_point;
  std::vector<Member> members;  // the first one leads: it delivers what the voltage takes, beside the others
  bool has_limits = false;

  /// Reactive power that all deliver together in this state.
  double total(const IslandProblem& problem, const SolvedState& state) const;

  enum class At { SetPoint, Lower, Upper };
  At at() const { return at_; }
  struct Move {
    At from;
    At to;
    double urgency;
  };
  /// What the rule asks of them where they stand elsewhere.
  std::optional<Move> asks(const IslandProblem& problem, const SolvedState& state) const;
  void go(At to, IslandProblem& problem, arma::cx_vec& V);

  /// Nobody's part is off.
  bool is_shared(const IslandProblem& problem, const SolvedState& state) const;
  /// Gives all but the first one their parts of this power.
  void give_parts(double total, IslandProblem& problem, const arma::vec& Vm);
  /// Gives them their parts of what all deliver. False where nobody's part is off.
  bool share(IslandProblem& problem, const SolvedState& state);
  /// The grid has no solution with these parts: goes half the way back to the last ones. False where it stands there.
  bool share_less(IslandProblem& problem, const arma::vec& Vm);

 private:
  Range range(const arma::vec& Vm) const;  // of all together
  double within_limits(double Q, const arma::vec& Vm) const;
  /// What each has to deliver. Shunts never leave their ranges: machines make up for it.
  std::vector<double> parts(double total, const arma::vec& Vm) const;

  At at_ = At::SetPoint;
  double assumed_ = 0.0;  // reactive power of all, by which the others have got their parts
  struct {
    double assumed = 0.0;
    double total = 0.0;
  } solved_;  // what the last assumption with a solution came to
};

}  // namespace zelk
