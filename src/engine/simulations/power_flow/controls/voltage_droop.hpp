#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Reactive power that a voltage droop asks of a machine:
///
///     dV = vset - Vm
///     q  = k_droop (dV -/+ dead_band) qmax     outside the dead band, between qmin and qmax
///     q  = 0                                   inside
double droop_reactive_power(double dV, double k_droop, double dead_band, double qmin, double qmax);

/// Machines whose reactive power follows the voltage of their bus.
///
/// Each stretch of the droop is a straight line q = a + b Vm, which is a constant power and a constant current. So a
/// solver solves it exactly, and the control only looks whether the voltage has come to another stretch. It moves by
/// one stretch at a time, so that a steep droop does not make it swing.
class VoltageDroop final : public Control {
 public:
  VoltageDroop(IslandProblem& problem, const arma::cx_vec& V);

  bool is_empty() const override { return machines_.empty(); }

  /// Moves machines to the stretch that their voltage is at. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  /// From low voltages to high ones.
  enum Stretch { AtQmax, BelowBand, InBand, AboveBand, AtQmin };

  /// q = a + b Vm
  struct Line {
    double a = 0.0;
    double b = 0.0;
  };
  struct Machine {
    arma::uword bus;
    double vset;
    double k_droop;
    double dead_band;
    double qmin;
    double qmax;
    Stretch stretch = InBand;
    int moves = 0;

    double q(double Vm) const { return droop_reactive_power(vset - Vm, k_droop, dead_band, qmin, qmax); }
    Stretch stretch_at(double Vm) const;
    Line line() const;
    /// What it delivers beyond what its droop asks for at this voltage.
    double excess(double Vm) const { return line().a + line().b * Vm - q(Vm); }
  };

  static void move(Machine& machine, Stretch stretch, IslandProblem& problem);

  std::vector<Machine> machines_;
};

}  // namespace zelk
