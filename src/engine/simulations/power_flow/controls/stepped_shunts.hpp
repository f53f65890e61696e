#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Shunts that are switched in steps. One whose voltage lies outside its limits takes each step that leads nearer to
/// them, or further inside. One that has turned back several times has tried both sides, and stays.
///
/// What the steps add stands in the problem as a constant admittance, beside that which Ybus holds.
class SteppedShunts final : public Control {
 public:
  explicit SteppedShunts(const IslandProblem& problem);

  const char* name() const override { return "the steps of shunts"; }
  bool changes_flows() const override;  // some have conductances
  bool is_empty() const override { return shunts_.empty(); }

  /// The machines first do what they can.
  bool waits_for_others() const override { return true; }

  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  struct Shunt {
    std::size_t element;
    arma::uword bus;
    double vmin;
    double vmax;
    std::vector<std::complex<double>> steps;  // per unit
    std::complex<double> Y;                   // the present one
    double direction = 0.0;                   // of its last step: a higher susceptance raises the voltage
    int turns = 0;

    /// How far the voltage lies outside the limits; negative between them.
    double missing(double Vm) const { return std::max(vmin - Vm, Vm - vmax); }
    /// The step that the voltage asks for, `least` outside the limits; the present one where it asks for none.
    std::complex<double> next(double Vm, double least) const;
    void take(std::complex<double> step);
  };

  /// The shunts after all steps that bring voltages nearer to their limits, or further between them.
  std::vector<Shunt> switched(const IslandProblem& problem, const SolvedState& state) const;

  double Sbase_;
  std::vector<BusMode> given_;  // types of the buses before any machine came to its limits
  std::vector<Shunt> shunts_;
};

}  // namespace zelk
