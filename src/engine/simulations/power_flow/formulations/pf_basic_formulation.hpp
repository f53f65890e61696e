#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/formulations/jacobian_pattern.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

namespace zelk {

/// The AC power flow of one island in polar coordinates.
///
///     unknowns   x = [ Va at pv, pq, pqv, p ;  Vm at pq, p ]
///     equations  f = [ Re(Scalc - Sbus) at pv, pq, pqv, p ;  Im(Scalc - Sbus) at pq, pqv ]
///
///     Scalc = V conj(Ybus V)
///     Sbus  = S + conj(I + Y Vm) Vm
///
/// The system is square when there are as many pqv buses as p buses: each remote regulation makes one of each.
/// See W. F. Tinney and C. E. Hart, "Power Flow Solution by Newton's Method", 1967.
class PfBasicFormulation : public PfFormulationTemplate {
 public:
  /// The problem must outlive the formulation.
  PfBasicFormulation(const IslandProblem& problem, const arma::cx_vec& V0);

  const arma::cx_vec& V() const { return V_; }
  const PowerFlowRows& rows() const { return rows_; }

  /// Takes up what has changed in the problem. The Jacobian's pattern stays as long as the bus types do.
  void restart(const arma::cx_vec& V0);

  arma::vec get_x() const override;
  void set_x(const arma::vec& x) override;
  arma::vec compute_fx(const arma::vec& x) const override;
  const arma::sp_mat& compute_J() override;
  std::vector<std::string> x_names() const override;
  std::vector<std::string> fx_names() const override;

 private:
  void take(const arma::vec& x, arma::vec& Va, arma::vec& Vm) const;
  void choose_unknowns();
  void find_pattern();
  void add_injection_derivatives(arma::cx_vec& dS_dVm) const;

  const IslandProblem& problem_;
  std::vector<BusMode> types_;
  bool depends_on_voltage_ = false;  // there is a constant current or admittance

  arma::cx_vec V_;
  arma::vec Vm_;
  arma::vec Va_;
  arma::cx_vec Scalc_;  // empty: not calculated yet

  /// The point that was evaluated last. It is where a solver goes next, most of the time.
  struct Evaluated {
    arma::vec x;
    arma::cx_vec V;
    arma::cx_vec Scalc;
  };
  mutable Evaluated evaluated_;

  PowerFlowRows rows_;
  std::shared_ptr<const JacobianPattern> pattern_;  // none until J is needed
  arma::sp_mat J_;
};

}  // namespace zelk
