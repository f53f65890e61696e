#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Shunts that are switched in steps. One whose voltage lies outside its limits takes each step that leads no further
/// from their middle. What a step does is told by the slopes at a solution; beside a machine at its limit it is tried.
///
/// What the steps add stands in the problem as a constant admittance, beside that which Ybus holds.
class SteppedShunts final : public Control {
 public:
  explicit SteppedShunts(const IslandProblem& problem);

  bool is_empty() const override { return shunts_.empty(); }

  /// The machines first do what they can.
  bool waits_for_others() const override { return true; }

  /// Where a shunt ends depends on the way: each solver has to see the same.
  double accuracy() const override { return 1e-6; }

  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;
  void leave(SettledControls& settled) const override;

 private:
  struct Shunt {
    std::size_t element;
    arma::uword bus;
    double vmin;
    double vmax;
    std::vector<std::complex<double>> positions;  // per unit, by susceptance: a higher one raises the voltage
    std::size_t position;
    bool stays = false;  // trying has told where it stands best

    double middle() const { return (vmin + vmax) / 2.0; }
    /// How far the voltage lies outside the limits; negative between them.
    double missing(double Vm) const { return std::max(vmin - Vm, Vm - vmax); }
    bool has_step(int direction) const { return direction > 0 ? position + 1 < positions.size() : position > 0; }
    double susceptance() const { return positions[position].imag(); }
  };

  /// What counts as a reason to switch.
  struct Reason {
    double missing;  // voltage outside the limits, per unit
    double gain;     // way towards the middle, as a part of the way that the voltage goes
  };

  /// The shunts after all steps that there is a reason for.
  std::vector<Shunt> switched(const IslandProblem& problem, const SolvedState& state, const Reason& least) const;

  /// False when it stands there already.
  static bool move(Shunt& shunt, std::size_t position, IslandProblem& problem);

  /// A step that no slope speaks for.
  struct Trial {
    std::size_t shunt;
    std::size_t position;  // before, with its voltage
    double Vm;
  };

  double Sbase_;
  std::vector<BusMode> given_;  // types of the buses before any machine came to its limits
  std::vector<Shunt> shunts_;
  std::optional<Trial> trial_;
  int rounds_ = 0;
};

}  // namespace zelk
