#pragma once

#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"
#include "engine/simulations/power_flow/formulations/phase_circuit.hpp"
#include "utils/sparse_assembly.hpp"

namespace zelk {

/// The power flow of one island with unbalanced phases. The current that leaves a node is
///
///     I = Y V + sum over the loads of the node of  conj(S / d) + I d / |d|
///
/// where d is the voltage across the load. It is zero at each free node:
///
///     unknowns   x = [ Va at phases, Re V elsewhere ;  Vm at phases, Im V elsewhere ]
///     equations  f = [ Re F ;  Im F ],   F = w conj(I)
///
/// with w = V / |V| at phases, and 1 at neutral conductors and star points, whose voltage may be zero. With V itself, a
/// phase without voltage would balance whatever current flows.
class PfBasicFormulation3Ph : public PfFormulationTemplate {
 public:
  /// The circuit must outlive the formulation.
  PfBasicFormulation3Ph(const PhaseCircuit& circuit, const arma::cx_vec& V0);

  const arma::cx_vec& V() const { return V_; }
  void restart(const arma::cx_vec& V) { V_ = V; }

  arma::vec get_x() const override;
  void set_x(const arma::vec& x) override;
  arma::vec compute_fx(const arma::vec& x) const override;
  const arma::sp_mat& compute_J() override;
  std::vector<std::string> x_names() const override;
  std::vector<std::string> fx_names() const override;

 private:
  arma::cx_vec voltages_at(const arma::vec& x) const;
  arma::cx_vec currents_at(const arma::cx_vec& V) const;
  arma::cx_vec w_at(const arma::cx_vec& V) const;
  void add_derivative(arma::uword row, arma::uword column, std::complex<double> by_V, std::complex<double> by_conj_V);
  void add_change(arma::uword row, arma::uword column, std::complex<double> by_V, std::complex<double> by_conj_V);

  const PhaseCircuit& circuit_;
  arma::cx_vec V_;
  arma::cx_vec w_;                     // where J was computed last
  std::vector<arma::sword> position_;  // of each node among the free ones, -1: none
  SparseAssembly J_;
};

}  // namespace zelk
