#pragma once

#include <armadillo>
#include <chrono>
#include <string>
#include <vector>

#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// The contract between the equations of a grid and the solvers: a solver sees unknowns x, a residual f(x) and its
/// Jacobian, and knows no grid; a formulation knows no iteration.
class PfFormulationTemplate {
 public:
  /// What a solver goes on from. The unknowns may differ from those it gave, in length too: a control may have changed
  /// what is unknown.
  struct Update {
    arma::vec fx;
    arma::vec x;
    bool converged;
    double error;
  };

  arma::cx_vec V;
  arma::vec Vm;
  arma::vec Va;
  arma::cx_vec Scalc;  // of the last evaluation
  arma::vec fx;
  double error = 0.0;  // largest |f|
  bool converged = false;
  const PowerFlowOptions& options;  // the caller's, who outlives the formulation

  PfFormulationTemplate(arma::cx_vec V0, const PowerFlowOptions& options);
  PfFormulationTemplate(const PfFormulationTemplate&) = delete;
  virtual ~PfFormulationTemplate() = default;

  /// Writes the unknowns into the state, without evaluating anything.
  virtual void set_x(const arma::vec& x);
  virtual arma::vec get_x() const;
  virtual std::size_t n_unknowns() const;

  /// Largest |f| at a trial point; the state stays as it is.
  virtual double error_at_x(const arma::vec& x) const;

  /// Makes x the state, evaluates it and lets the controls act once the error is small against the tolerance given;
  /// 0 keeps them still.
  virtual Update update_x(const arma::vec& x, double control_tolerance);

  virtual arma::vec compute_fx();

  /// df/dx at the state, one row an equation. The matrix belongs to the formulation; as long as the unknowns stay the
  /// same, so does its pattern.
  virtual const arma::sp_mat& compute_J();

  virtual NumericPowerFlowResults make_results(std::int64_t iterations, double elapsed) const;

  virtual std::vector<std::string> x_names() const;
  virtual std::vector<std::string> fx_names() const;

  void print_x(const arma::vec& x, const std::string& title) const;
  void print_fx(const arma::vec& fx, const std::string& title) const;
  void print_J(const arma::sp_mat& J, const std::string& title) const;

 private:
  arma::sp_mat empty_;
};

}  // namespace zelk
