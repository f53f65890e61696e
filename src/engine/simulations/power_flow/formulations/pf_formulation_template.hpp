#pragma once

#include <armadillo>
#include <string>
#include <vector>

namespace zelk {

/// The contract between the equations of a grid and the solvers: a solver sees unknowns x, a residual f(x) and its
/// Jacobian, and knows no grid; a formulation knows no iteration, no controls and no results.
class PfFormulationTemplate {
 public:
  PfFormulationTemplate() = default;
  PfFormulationTemplate(const PfFormulationTemplate&) = delete;
  PfFormulationTemplate& operator=(const PfFormulationTemplate&) = delete;
  virtual ~PfFormulationTemplate() = default;

  /// The unknowns at the present state.
  virtual arma::vec get_x() const = 0;

  /// Makes x the state.
  virtual void set_x(const arma::vec& x) = 0;

  /// f at a trial point; the state stays as it is.
  virtual arma::vec compute_fx(const arma::vec& x) const = 0;

  /// df/dx at the state, one row an equation. The matrix belongs to the formulation; as long as the unknowns stay the
  /// same, so does its pattern.
  virtual const arma::sp_mat& compute_J() = 0;

  /// What the entries of x and f are.
  virtual std::vector<std::string> x_names() const = 0;
  virtual std::vector<std::string> fx_names() const = 0;

  void print_x(const arma::vec& x, const std::string& title) const;
  void print_fx(const arma::vec& fx, const std::string& title) const;
  void print_J(const arma::sp_mat& J, const std::string& title) const;
};

}  // namespace zelk
