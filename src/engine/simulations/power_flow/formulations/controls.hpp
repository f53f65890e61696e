#pragma once

// The outer controls that act between iterations, once the mismatch is small. Each changes the specified injections,
// the admittances or the bus types in place and tells whether it changed anything. All powers per unit.

#include <armadillo>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Turns every PV bus whose reactive power leaves its limits into a PQ bus that holds the limit.
bool apply_q_limits(SimulationIndices& indices, const arma::cx_vec& Scalc, arma::cx_vec& S0, const arma::vec& Qmin,
                    const arma::vec& Qmax);

/// Shares the power that the slack buses deliver among all buses by their installed power.
bool distribute_slack_power(const arma::cx_vec& Scalc, arma::cx_vec& S0, const arma::uvec& vd,
                            const arma::vec& installed_power);

/// Reactive power that a voltage droop asks of a machine; 0 inside the dead band.
double droop_reactive_power(double voltage_error, double k_droop, double dead_band, double qmin, double qmax);

/// The machines whose reactive power follows the voltage.
class GeneratorControlData {
 public:
  arma::vec q_base;  // reactive injection of each bus without droop

  GeneratorControlData(const arma::cx_vec& S0, const NumericalCircuit& circuit);

  bool apply_q_droop_control(arma::cx_vec& S0, const arma::vec& Vm) const;

 private:
  struct Droop {
    arma::uword bus;
    double k_droop;
    double dead_band;
    double vset;
    double qmin;
    double qmax;
  };
  std::vector<Droop> droops_;
};

/// The shunts that are switched in steps.
class ShuntControlData {
 public:
  struct Step {
    arma::uword bus;
    std::complex<double> dY;
  };

  explicit ShuntControlData(const NumericalCircuit& circuit);

  /// The steps that the voltages call for, one at the most for each shunt: up below its lower limit, down above its
  /// upper one.
  std::vector<Step> step(const arma::vec& Vm);

  bool is_empty() const { return shunts_.empty(); }

  /// Admittance that the steps have added to each shunt of the circuit, per unit.
  arma::cx_vec switched() const;

 private:
  struct SteppedShunt {
    std::size_t shunt;
    arma::uword bus;
    double vmin;
    double vmax;
    std::vector<std::complex<double>> admittances;  // of each position
    std::int64_t position;                          // negative: none chosen yet
    std::complex<double> switched;
  };
  std::size_t count_;
  std::vector<SteppedShunt> shunts_;
};

/// Steps the shunts and takes the change into the bus admittances.
bool update_controlled_shunts(ShuntControlData& shunts, const arma::vec& Vm, AdmittanceMatrices& admittances);

/// Reactive limits in terms of what a bus injects in all: the machines' limits, shifted by the reactive power that its
/// loads and the machines without voltage control add.
struct ReactiveLimits {
  arma::vec Qmin;
  arma::vec Qmax;
};
ReactiveLimits bus_reactive_limits(const NumericalCircuit& circuit, const arma::cx_vec& S0);

}  // namespace zelk
