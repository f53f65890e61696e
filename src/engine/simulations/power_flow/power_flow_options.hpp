#pragma once

#include "engine/simulations/options_template.hpp"

namespace zelk {

class PowerFlowOptions : public OptionsTemplate {
 public:
  SolverType solver_type = SolverType::NR;
  bool retry_with_other_methods = true;
  double tolerance = 1e-6;                 // largest nodal mismatch, per unit
  double controls_start_tolerance = 0.01;  // mismatch below which the controls act
  int max_iter = 25;
  bool limit_i_vsc = false;  // limit the converters' currents
  bool control_q = false;    // machines at a reactive limit give up their voltage
  int verbose = 0;           // from 2 on the solvers print their state
  bool initialize_with_existing_solution = false;
  bool control_taps_modules = true;
  bool control_taps_phase = true;
  bool control_remote_voltage = true;
  bool orthogonalize_controls = true;
  bool apply_temperature_correction = true;
  BranchImpedanceMode branch_impedance_tolerance_mode = BranchImpedanceMode::Specified;
  bool distributed_slack = false;  // share the slack power by installed power
  bool ignore_single_node_islands = false;
  double trust_radius = 1.0;  // first step factor of the damped solvers
  double backtracking_parameter = 0.05;
  bool use_stored_guess = false;
  bool initialize_angles = false;  // from a linear power flow
  bool use_autodiff_jacobian = false;
  bool generate_report = false;

  PowerFlowOptions() : OptionsTemplate("PowerFlowOptions") {}
};

}  // namespace zelk
