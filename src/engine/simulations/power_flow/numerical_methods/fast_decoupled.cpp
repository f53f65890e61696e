// Fast-decoupled power flow. With dS = (Scalc - Sbus) / Vm, each iteration solves
//
//     B'  dVa = Re(dS)   and   Va <- Va - dVa     at every bus but the slack
//     B'' dVm = Im(dS)   and   Vm <- Vm - dVm     rows where Q is specified, columns where Vm is free
//
// B' and B'' are constant and factorised once. Where reactive power depends on the voltage, Q = q0 + q1 Vm + q2 Vm²,
// the diagonal of B'' holds q0 - q2 beside the susceptance.
// See B. Stott and O. Alsaç, "Fast Decoupled Load Flow", 1974.

#include "engine/core/interrupt.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "utils/sparse_lu.hpp"
#include "utils/sparse_selection.hpp"

namespace zelk {

namespace {

arma::sp_mat magnitude_matrix(const IslandProblem& problem, arma::sp_mat B2) {
  for (std::size_t k = 0; k < problem.S.n_elem; ++k) {
    if (problem.I[k] == 0.0 && problem.Y[k] == 0.0) continue;
    B2(k, k) += problem.S[k].imag() + problem.Y[k].imag();
  }
  return B2;
}

}  // namespace

SolverOutcome solve_fast_decoupled(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                   Logger& logger) {
  const SimulationIndices& buses = problem.indices;
  const arma::uvec p_buses = arma::join_cols(buses.pv, buses.pq, buses.p, buses.pqv);
  const arma::uvec q_rows = arma::join_cols(buses.pq, buses.pqv);
  const arma::uvec q_columns = arma::join_cols(buses.pq, buses.p);

  arma::vec Vm = arma::abs(V);
  arma::vec Va = arma::arg(V);
  arma::vec dP;
  arma::vec dQ;
  SolverOutcome outcome;
  const auto evaluate = [&] {
    V = polar_voltage(Vm, Va);
    const arma::cx_vec mismatch =
        compute_power(problem.admittances->Ybus, V) - injections_at(problem.S, problem.I, problem.Y, Vm);
    dP = arma::real(mismatch.elem(p_buses));
    dQ = arma::imag(mismatch.elem(q_rows));
    outcome.error = infinity_norm(arma::join_cols(dP, dQ));
    outcome.converged = outcome.error <= settings.tolerance;
  };
  const auto give_up = [&](const char* message) {
    logger.add_error(message);
    return outcome;
  };

  evaluate();
  if (outcome.converged) return outcome;
  const FastDecoupledAdmittanceMatrices B = problem.circuit.get_fast_decoupled_admittances();
  SparseLu<double> B1;
  SparseLu<double> B2;
  if (!B1.factorise(sp_submatrix(B.B1, p_buses, p_buses)) ||
      !B2.factorise(sp_submatrix(magnitude_matrix(problem, B.B2), q_rows, q_columns))) {
    return give_up("Failed fast-decoupled matrix factorization");
  }
  while (!outcome.converged && outcome.iterations < settings.max_iter) {
    check_interrupt();
    ++outcome.iterations;
    const arma::vec dVa = B1.solve(dP / Vm(p_buses));
    if (!dVa.is_finite()) return give_up("Failed fast-decoupled angle solve");
    Va(p_buses) -= dVa;
    evaluate();
    if (outcome.converged || q_rows.is_empty()) continue;
    const arma::vec dVm = B2.solve(dQ / Vm(q_rows));
    if (!dVm.is_finite()) return give_up("Failed fast-decoupled voltage magnitude solve");
    Vm(q_columns) -= dVm;
    evaluate();
  }
  return outcome;
}

}  // namespace zelk
