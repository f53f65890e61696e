#pragma once

#include <armadillo>
#include <chrono>
#include <deque>
#include <vector>

#include "engine/compiler/fields.hpp"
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

/// What the controls of a circuit, or of one of its islands, leave behind: the outputs of its devices depend on it.
struct SettledControls {
  std::vector<BusMode> types;           // with the slack buses chosen for want of a marked one
  std::vector<BusMode> last_types;      // the same, but PQ where what held a voltage stands at its reactive limits
  arma::cx_vec shunt_Y;                 // MVA at 1 per unit of voltage, steps included
  arma::vec slack_per_installed_power;  // at each bus: MW that machines deliver beside set points, per MW installed
  Flags has_stations;                   // of each HVDC line: its ends can hold voltages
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
  arma::vec gen_q;  // of an island: what each generator delivers as long as it holds no voltage
  arma::vec battery_q;
  arma::vec shunt_q;

  SettledControls settled;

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

  void tic() { start_ = std::chrono::system_clock::now(); }
  double toc();

 private:
  bool awaiting_first_island_ = true;
  std::chrono::system_clock::time_point start_{};
};

}  // namespace zelk
