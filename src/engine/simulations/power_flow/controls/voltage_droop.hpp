#pragma once

#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Machines whose reactive power follows the voltage of their bus:
///
///     dV = vset - Vm
///     q  = k_droop (dV -/+ dead_band) qmax     outside the dead band
///     q  = 0                                   inside
///
/// and qmin or qmax where that lies beyond them.
///
/// Each stretch of the droop is a straight line q = a + b Vm, which is a constant power and a constant current. So a
/// solver solves it exactly, and the control only looks whether the voltage has come to another stretch. It moves by
/// one stretch at a time, so that a steep droop does not make it swing.
/// Usual term: volt-var curve.
class VoltageDroop final : public Control {
 public:
  VoltageDroop(IslandProblem& problem, const arma::cx_vec& V);

  const char* name() const override { return "the voltage droop of machines"; }
  bool changes_flows() const override { return false; }
  bool is_empty() const override { return machines_.empty(); }

  /// Moves machines to the stretch that their voltage is at. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  /// From low voltages to high ones.
  enum Stretch { AtQmax, BelowBand, InBand, AboveBand, AtQmin };

  /// q = a + b Vm
  struct Line {
    double a;
    double b;
  };
  struct Machine {
    bool is_battery;
    std::size_t element;
    arma::uword bus;
    double vset;
    double k_droop;
    double dead_band;
    double qmin;
    double qmax;
    Stretch stretch = InBand;

    double within_limits(double q) const { return std::max(qmin, std::min(qmax, q)); }
    double asked(double Vm) const;
    Stretch stretch_at(double Vm) const;
    Line line() const;
    double delivered(double Vm) const { return line().a + line().b * Vm; }
    /// Adds this part of its line to what the problem specifies.
    void feed(IslandProblem& problem, double part) const;
  };

  void add_machines(const GeneratorData& g, bool are_batteries, IslandProblem& problem, const arma::cx_vec& V);

  std::vector<Machine> machines_;
};

}  // namespace zelk
