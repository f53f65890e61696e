#pragma once

#include "engine/simulations/opf/nonlinear/nonlinear_program.hpp"
#include "engine/simulations/opf/nonlinear/opf_model.hpp"
#include "utils/sparse_assembly.hpp"

namespace zelk {

/// What follows from an operation, per unit.
struct OpfFlows {
  arma::cx_vec V;
  arma::cx_vec Sbus;  // fed into the branches at each bus
  arma::cx_vec Sf;    // into each branch
  arma::cx_vec St;
};

/// The cheapest operation of one island as a nonlinear program: nonlinear_opf_problem.cpp begins with its equations.
///
/// g begins with the active power balance of each bus. So the first entries of lambda say, in units of the objective,
/// what one more unit of load costs there.
class NonlinearOpfProblem : public NonlinearProgram {
 public:
  explicit NonlinearOpfProblem(OpfModel model);

  const OpfModel& model() const { return model_; }

  /// Starts from this operation, as far as it is left to the solver.
  void start_at(const OpfPoint& point);

  /// Whether no limit is worth more than it costs to exceed it, where mu are the multipliers of h.
  bool suits_prices(const arma::vec& mu) const;
  /// The objective.
  double cost_at(const arma::vec& x);

  /// Puts a price on the currents of converters, in units of the objective, so that they burn no power at any gain.
  void charge_currents(double price);

  OpfPoint point_at(const arma::vec& x);
  OpfFlows flows_at(const arma::vec& x);

  /// What converters lose at x beyond what their currents make them lose, per unit. A model without exact currents lets
  /// them burn power where it is worth less than nothing. Then only exact currents tell what the grid can do.
  double false_losses_at(const arma::vec& x);

  arma::vec start() const override { return start_; }
  void evaluate(const arma::vec& x, NlpFunctionValues& values) override;
  void differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu,
                     NlpDerivatives& derivatives) override;
  std::string equality_name(std::size_t k) const override;
  std::string inequality_name(std::size_t k) const override;
  /// What it means in the units of the grid that an h is so large: "12.5 MVA".
  std::string excess_text(std::size_t k, double h) const;

 private:
  using Complex = std::complex<double>;

  void move_to(const arma::vec& x);
  arma::cx_vec branch_powers() const;
  arma::cx_vec power_balance() const;
  double converter_losses(std::size_t k, double I) const;

  void add_to_balance(arma::uword bus, OpfIndex variable, Complex slope);
  void differentiate_branches(const arma::cx_vec& prices, const arma::vec& mu);
  void differentiate_given_devices(const arma::cx_vec& prices);
  void differentiate_converters(const arma::vec& lambda, const arma::vec& mu);
  void differentiate_capabilities(const arma::vec& mu);
  void differentiate_bounds();

  const OpfModel model_;
  arma::vec cost_1_;
  arma::vec start_;

  // Where the kinds of inequalities begin; the flow limits come first.
  arma::uword first_exact_current_;
  arma::uword n_equalities_;
  arma::uword first_capability_;
  arma::uword first_current_;
  arma::uword first_bound_;

  // The present point
  arma::vec x_;
  OpfPoint at_;
  arma::cx_vec V_;
  std::vector<BranchPower> powers_;

  SparseAssembly Jg_;
  SparseAssembly Jh_;
  SparseAssembly H_;
};

}  // namespace zelk
