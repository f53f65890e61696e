#pragma once

#include <algorithm>
#include <armadillo>
#include <chrono>
#include <deque>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/enumerations.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

/// The attempts that were made at one island, in their order.
struct ConvergenceReport {
  struct Attempt {
    SolverType method;
    bool converged;
    std::int64_t iterations;
    double error;    // largest mismatch at the end, per unit
    double elapsed;  // seconds
  };
  std::vector<Attempt> attempts;
};

/// What the controls leave behind at a bus: the outputs of its devices depend on it.
struct SettledBus {
  BusMode type;                            // Slack also where one was chosen for want of a marked one
  BusMode last_type = type;                // the same, but PQ where what held a voltage stands at its reactive limits
  double slack_per_installed_power = 0.0;  // MW that machines deliver beside set points, per MW installed
};

/// What a unit delivers, or all of a bus, and what they can where they have to balance the grid, MW.
struct SlackFeed {
  bool is_slack = false;
  double power = 0.0;
  double least = 0.0;
  double most = 0.0;

  double within_limits() const { return std::max(std::min(power, most), least); }
  /// What a slack bus delivers though its units can't. They may be switched off, too.
  double beyond_units() const { return is_slack ? std::min(std::abs(power), std::abs(power - within_limits())) : 0.0; }
};

/// What a control has a device feed in beside what the circuit says: S + conj(I + Y Vm) Vm, per unit.
struct DeviceChange {
  DevicePosition device;  // where it stands in the circuit from which the island was cut
  arma::uword bus;        // and its bus
  std::complex<double> S;
  std::complex<double> I;
  std::complex<double> Y;
};

/// Power flow of one circuit, or of one of its islands, at one time step.
class NumericPowerFlowResults {
 public:
  arma::cx_vec V;      // per unit
  arma::cx_vec Scalc;  // MVA from the bus into branches, converters and links

  arma::cx_vec Sf;  // MVA into the branch at its from end
  arma::cx_vec St;
  arma::cx_vec If;  // per unit
  arma::cx_vec It;
  arma::cx_vec loading;  // Sf over the rating
  arma::cx_vec losses;   // MVA
  arma::vec tap_module;
  arma::vec tap_angle;

  arma::vec Pfp_vsc;  // MW at the positive pole
  arma::vec Pfn_vsc;
  arma::vec Pf_vsc;
  arma::cx_vec St_vsc;  // MVA at the AC side
  arma::vec If_vsc;
  arma::cx_vec It_vsc;
  arma::vec losses_vsc;
  arma::vec loading_vsc;

  arma::cx_vec Sf_hvdc;  // MVA
  arma::cx_vec St_hvdc;
  arma::cx_vec losses_hvdc;
  arma::vec loading_hvdc;

  arma::vec gen_p;  // MW and MVAr of each device; empty until the whole circuit is solved
  arma::vec battery_p;
  arma::vec gen_q;
  arma::vec battery_q;
  arma::vec shunt_q;

  std::vector<SettledBus> settled;
  std::vector<SlackFeed> slack_feeds;  // of each bus, once the whole circuit is solved
  std::vector<DeviceChange> changes;
  bool flows_are_controlled = false;  // what fails may have a control change them
  Flags has_stations;                 // of each HVDC line: its ends can hold voltages

  double norm_f = 0.0;        // largest mismatch, per unit
  arma::uword worst_bus = 0;  // where it stands
  bool converged = false;
  std::int64_t iterations = 0;
  double elapsed = 0.0;  // seconds
  SolverType method = SolverType::NoSolver;
  std::deque<ConvergenceReport> reports;
  Logger logger;  // what the study of a whole circuit has to say

  NumericPowerFlowResults(std::size_t nbus, std::size_t nbr, std::size_t nhvdc, std::size_t nvsc);

  /// Writes an island's results to the given positions of this circuit-wide record. Refuses positions outside it.
  void apply_from_island(const NumericPowerFlowResults& island, const arma::uvec& b_idx, const arma::uvec& br_idx,
                         const arma::uvec& hvdc_idx, const arma::uvec& vsc_idx);

  /// Devices of the circuit that was solved, as all controls have left them. Whoever asks for their power reads it
  /// here.
  template <typename Devices>
  const Devices& after_controls(const Devices& given) const {
    const auto& changed = std::get<std::shared_ptr<Devices>>(changed_);
    return changed ? *changed : given;
  }
  /// The same for all devices.
  NumericalCircuit circuit_after_controls(NumericalCircuit circuit) const;
  /// Lets them know the changes.
  void change_devices(const NumericalCircuit& given);

  void tic() { start_ = std::chrono::system_clock::now(); }
  double toc();

 private:
  std::tuple<std::shared_ptr<GeneratorData>, std::shared_ptr<BatteryData>, std::shared_ptr<LoadData>,
             std::shared_ptr<ShuntData>>
      changed_;  // null where no control has changed a device
  bool awaiting_first_island_ = true;
  std::chrono::system_clock::time_point start_{};
};

}  // namespace zelk
