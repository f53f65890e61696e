#pragma once

#include <chrono>
#include <string>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

namespace zelk {

/// What every solver of a formulation does at its start, at its checks and at its end.
class SolverRun {
 public:
  SolverRun(PfFormulationTemplate& formulation, Logger& logger, const char* name)
      : formulation_(formulation), logger_(logger), name_(name) {}

  NumericPowerFlowResults results(std::int64_t iterations) const {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start_;
    return formulation_.make_results(iterations, elapsed.count());
  }

  void log_error(const std::string& msg, const std::string& value = "", const std::string& expected = "") {
    logger_.add_error(msg, name_, value, expected);
  }

  /// Logs what is wrong with the shape of a system J dx = f.
  bool is_solvable(const arma::sp_mat& J, const arma::vec& f) {
    if (J.n_rows != J.n_cols) {
      log_error("Jacobian not square, check the controls!", std::to_string(J.n_rows), std::to_string(J.n_cols));
      return false;
    }
    if (J.n_cols != f.n_elem) {
      log_error("Jacobian and residuals have different sizes!", std::to_string(J.n_cols), std::to_string(f.n_elem));
      return false;
    }
    return true;
  }

 private:
  PfFormulationTemplate& formulation_;
  Logger& logger_;
  const char* name_;
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace zelk
