#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// The power flow of one island, for the solvers that work on its matrices.
struct IslandProblem {
  const NumericalCircuit& circuit;
  const AdmittanceMatrices& admittances;
  const SimulationIndices& indices;
  const PowerFlowOptions& options;
  arma::cx_vec S;  // specified injections of each bus, per unit: constant power, current, admittance
  arma::cx_vec I;
  arma::cx_vec Y;

  NumericPowerFlowResults empty_results() const;
};

// Each solver starts from V and returns its results in MVA, converged or not. What stopped it goes to the logger.
NumericPowerFlowResults solve_gauss_seidel(const IslandProblem& problem, arma::cx_vec V, Logger& logger);
NumericPowerFlowResults solve_fast_decoupled(const IslandProblem& problem, const arma::cx_vec& V, Logger& logger);
NumericPowerFlowResults solve_dc_power_flow(const IslandProblem& problem, const arma::cx_vec& V);
NumericPowerFlowResults solve_lacpf(const IslandProblem& problem, const arma::cx_vec& V);

}  // namespace zelk
