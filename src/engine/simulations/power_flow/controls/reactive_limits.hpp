#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/sharing.hpp"

namespace zelk {

/// The devices that hold one voltage, at one bus or at several, deliver reactive power by their ranges, all at the same
/// fraction. The voltage stands at its set point as long as they can; below it they deliver all that they have, above
/// it as little as they may.
///
/// Which of the three it is follows from the state alone, yet one that changes may send its neighbours back, and from
/// an unstable solution each leads to the other. So whoever comes back to a state leaves it by another way.
class ReactiveLimits final : public Control {
 public:
  /// Continuous shunts always have their limits; machines and links have them where `machines_are_limited`.
  ReactiveLimits(IslandProblem& problem, const arma::vec& set_points, const LinkEnds& links, bool machines_are_limited);

  bool is_empty() const override { return supports_.empty(); }
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;
  void leave(SettledControls& settled) const override;

 private:
  enum class At { SetPoint, Lower, Upper };

  /// The devices of one bus. All per unit.
  struct Member {
    arma::uword bus;
    Range machines{0.0, 0.0, 0.0};  // and links
    Range shunts{0.0, 0.0, 0.0};    // continuous ones, at 1 per unit of voltage
    double Q = 0.0;                 // what the problem has them deliver: Q + B Vm²
    double B = 0.0;
    double last_Q = 0.0;  // before the last sharing

    Range range(double Vm) const;
    void deliver(double Q, double B, IslandProblem& problem);
  };
  struct Support {
    arma::uword target;  // bus whose voltage they hold
    double set_point;
    std::vector<Member> members;  // the first one leads: it delivers what the voltage takes, beside the others
    bool has_limits = true;
    At at = At::SetPoint;
    double assumed = 0.0;                             // reactive power of all, by which the others have got their parts
    std::optional<std::pair<double, double>> before;  // what was assumed before, and what it came to
    bool has_just_shared = false;
    bool keeps_parts = false;  // the grid can't take what sharing asks for
  };
  /// What the rule asks of a support that stands elsewhere.
  struct Need {
    At to;
    double urgency;
  };
  struct Move {
    Support* support;
    At to;
    double urgency;
  };
  using Moves = std::vector<Move>;
  /// A state in which some supports don't stand by their rule.
  struct Visit {
    std::vector<At> stands;
    arma::vec Vm;
    std::vector<Moves> ways;  // on from here, those to try first last
  };

  void find_supports(const IslandProblem& problem, const arma::vec& set_points);
  void start_at_limits(IslandProblem& problem);
  void add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited);

  static double total(const Support& support, const IslandProblem& problem, const SolvedState& state);
  static std::optional<Need> need_of(const Support& support, const IslandProblem& problem, const SolvedState& state);
  static bool share(Support& support, IslandProblem& problem, const SolvedState& state);
  static void go(Support& support, At to, IslandProblem& problem, arma::cx_vec& V);
  void visit(const Moves& moves, const SolvedState& state);
  bool leave_visit(IslandProblem& problem, arma::cx_vec& V);

  std::vector<Support> supports_;
  std::vector<Visit> visits_;
  std::size_t last_ = 0;  // of the visits
};

}  // namespace zelk
