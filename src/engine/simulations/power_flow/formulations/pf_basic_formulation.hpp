#pragma once

#include <optional>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/formulations/controls.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

namespace zelk {

/// The AC power flow of one island in polar coordinates.
///
///     unknowns   x = [ Va at pv, pq, pqv, p ;  Vm at pq, p ]
///     equations  f = [ Re(Scalc - Sbus) at pv, pq, pqv, p ;  Im(Scalc - Sbus) at pq, pqv ]
///
///     Scalc = V conj(Ybus V)
///     Sbus  = S0 + conj(I0 + Y0 Vm) Vm
///
/// The system is square when there are as many pqv buses as p buses: each remote regulation makes one of each.
class PfBasicFormulation : public PfFormulationTemplate {
 public:
  /// The specified injections of a circuit's buses: constant power, current and admittance, per unit.
  struct Injections {
    arma::cx_vec S0;
    arma::cx_vec I0;
    arma::cx_vec Y0;
  };

  /// Circuit, admittances and options must outlive the formulation.
  PfBasicFormulation(arma::cx_vec V0, Injections injections, const NumericalCircuit& circuit,
                     const AdmittanceMatrices& admittances, SimulationIndices indices, const PowerFlowOptions& options);

  void set_x(const arma::vec& x) override;
  arma::vec get_x() const override;
  std::size_t n_unknowns() const override { return idx_dVa_.n_elem + idx_dVm_.n_elem; }
  double error_at_x(const arma::vec& x) const override;
  Update update_x(const arma::vec& x, double control_tolerance) override;
  arma::vec compute_fx() override;
  const arma::sp_mat& compute_J() override;
  NumericPowerFlowResults make_results(std::int64_t iterations, double elapsed) const override;
  std::vector<std::string> x_names() const override;
  std::vector<std::string> fx_names() const override;

 private:
  const AdmittanceMatrices& admittances() const { return stepped_admittances_ ? *stepped_admittances_ : admittances_; }
  arma::cx_vec specified_power(const arma::vec& Vm) const;
  void choose_unknowns();
  void find_jacobian_pattern();
  bool run_controls();

  const NumericalCircuit& circuit_;
  const AdmittanceMatrices& admittances_;
  std::optional<AdmittanceMatrices> stepped_admittances_;  // once a shunt has been switched
  SimulationIndices indices_;

  arma::cx_vec S0_;
  arma::cx_vec I0_;
  arma::cx_vec Y0_;
  bool depends_on_voltage_;  // there is a constant current or admittance

  ShuntControlData shunt_control_;
  GeneratorControlData generator_control_;
  std::optional<ReactiveLimits> limits_;
  bool slack_is_distributed_ = false;

  arma::uvec idx_dVa_;
  arma::uvec idx_dVm_;
  arma::uvec idx_dQ_;

  arma::sp_mat J_;
  std::vector<std::uint32_t> J_source_;  // for each entry of J, the number in the derivatives that it takes
};

}  // namespace zelk
