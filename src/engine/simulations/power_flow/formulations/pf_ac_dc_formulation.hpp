#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"
#include "utils/sparse_assembly.hpp"

namespace zelk {

/// The power flow of AC areas, DC grids and the devices between them, as one system. pf_ac_dc_formulation.cpp begins
/// with its equations.
class PfAcDcWithNegativePoles : public PfFormulationTemplate {
 public:
  /// The problem, which must outlive the formulation, follows it: its admittances have the taps of the state.
  /// `by_differences` replaces the analytic Jacobian, for whoever doubts it.
  PfAcDcWithNegativePoles(IslandProblem& problem, const arma::cx_vec& V0, bool by_differences = false);

  const arma::cx_vec& V() const { return at_.V; }
  const arma::vec& tap_module() const { return tap_module_; }
  const arma::vec& tap_angle() const { return tap_angle_; }

  /// Takes up what has changed in the problem. The Jacobian's pattern stays as long as the equations do.
  void restart(const arma::cx_vec& V0);

  /// Leaves the state of the devices in the problem, for the controls that look at it.
  void store();

  /// How far an equation is from being true at the present state.
  double miss(const Equation& equation) const { return miss(equation, at_); }
  /// Of a converter at its AC side.
  double current(const AcDcConverter& converter) const;
  /// By how much that changes along dx.
  double slope(const Equation& equation, const arma::vec& dx) const;
  /// A machine or a device holds the voltage of this bus.
  bool is_held(arma::uword bus) const { return magnitude_is_held_[bus]; }
  /// Since the last restart.
  bool have_machines_moved() const { return types_ != problem_.indices.types; }
  /// It does not only share in what another device does for the same voltage.
  bool holds_set_point(std::size_t control) const { return equations_[control] == &devices().controls[control].wanted; }
  /// The second control of a converter for the first, and the other way round. The controls of converters come first.
  const DeviceControl* other_of_converter(std::size_t control) const {
    return control < 2 * devices().converters.size() ? &devices().controls[control ^ 1] : nullptr;
  }
  /// The row in which the equation of a control stands.
  arma::uword row_of_control(std::size_t control) const { return first_control_row_ + control; }

  arma::vec get_x() const override;
  void set_x(const arma::vec& x) override;
  arma::vec compute_fx(const arma::vec& x) const override;
  const arma::sp_mat& compute_J() override;
  std::vector<std::string> x_names() const override;
  std::vector<std::string> fx_names() const override;

 private:
  struct State {
    arma::vec Va;
    arma::vec Vm;
    arma::cx_vec V;
    arma::vec u;
  };

  /// The active or reactive power of a bus that has to balance.
  struct Balance {
    arma::uword bus;
    bool is_reactive;
  };

  void choose_unknowns();
  void choose_equations();
  State state_at(const arma::vec& x) const;
  void apply_taps();

  TwoPort two_port(const RegulatingTap& tap, const State& s) const;
  double value(const Term& term, const State& s) const;
  double miss(const Equation& equation, const State& s) const;
  arma::cx_vec balance(const State& s) const;

  template <typename Visit>
  void for_each_derivative(const Term& term, Visit&& visit) const;
  void add_balance_derivatives();
  void add_tap_derivatives();
  void add_device_derivatives();
  arma::sp_mat difference_quotients() const;

  const AcDcDevices& devices() const { return problem_.devices; }
  bool is_dc(arma::uword bus) const { return problem_.circuit.bus_data.is_dc[bus] != 0; }
  arma::sword column_of_variable(std::size_t k) const { return static_cast<arma::sword>(first_variable_ + k); }
  BranchPowerState branch_state() const;

  IslandProblem& problem_;
  std::shared_ptr<AdmittanceMatrices> admittances_;  // its own: those of the problem from now on
  arma::vec tap_module_;
  arma::vec tap_angle_;
  State at_;

  // Buses whose angles and magnitudes are unknown, and the balances.
  arma::uvec idx_dVa_;
  arma::uvec idx_dVm_;
  std::vector<Balance> balances_;
  std::size_t first_variable_ = 0;  // column
  std::size_t first_control_row_ = 0;
  std::vector<const Equation*> equations_;  // of each control
  std::vector<bool> magnitude_is_held_;
  std::vector<BusMode> types_;

  // Where these stand in x and f; -1 where nowhere.
  arma::ivec Va_column_;
  arma::ivec Vm_column_;
  arma::ivec P_row_;
  arma::ivec Q_row_;
  SparseAssembly J_;
  bool by_differences_;
  arma::sp_mat differences_;
};

}  // namespace zelk
