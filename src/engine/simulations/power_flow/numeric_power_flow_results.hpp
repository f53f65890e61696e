#pragma once

#include <armadillo>
#include <chrono>
#include <deque>
#include <tuple>
#include <vector>

#include "engine/core/enumerations.hpp"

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

  double norm_f = 0.0;  // largest mismatch, per unit
  bool converged = false;
  std::int64_t iterations = 0;
  double elapsed = 0.0;  // seconds
  SolverType method = SolverType::NoSolver;
  std::deque<ConvergenceReport> reports;

  NumericPowerFlowResults(std::size_t nbus, std::size_t nbr, std::size_t nhvdc, std::size_t nvsc);

  /// Writes an island's results to the given positions of this circuit-wide record. Refuses positions outside it.
  void apply_from_island(const NumericPowerFlowResults& island, const arma::uvec& b_idx, const arma::uvec& br_idx,
                         const arma::uvec& hvdc_idx, const arma::uvec& vsc_idx);

  void tic() { start_ = std::chrono::system_clock::now(); }
  double toc();

 private:
  using R = NumericPowerFlowResults;

 public:
  // The arrays of each family, for whatever walks them all.
  static constexpr auto bus_arrays = std::tuple(&R::V, &R::Scalc);
  static constexpr auto branch_arrays =
      std::tuple(&R::Sf, &R::St, &R::If, &R::It, &R::loading, &R::losses, &R::tap_module, &R::tap_angle);
  static constexpr auto vsc_arrays = std::tuple(&R::Pfp_vsc, &R::Pfn_vsc, &R::Pf_vsc, &R::St_vsc, &R::If_vsc,
                                                &R::It_vsc, &R::losses_vsc, &R::loading_vsc);
  static constexpr auto hvdc_arrays = std::tuple(&R::Sf_hvdc, &R::St_hvdc, &R::losses_hvdc, &R::loading_hvdc);

 private:
  bool awaiting_first_island_ = true;
  std::chrono::system_clock::time_point start_{};
};

}  // namespace zelk
