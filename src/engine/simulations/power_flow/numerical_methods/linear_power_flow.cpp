// The two power flows that solve one linear system.
//
// DC: all magnitudes as given, no losses, no reactive power.
//
//     Bbus Va = P + Bfᵀ tau,   Pf = b (Va_f - Va_t - tau),   b = 1 / (tap_module X), of a DC branch 1 / R
//
// Linear AC: the power-flow equations linearised at the state V0 whose angles are the slack's and whose magnitudes are
// the set points, 1 where the magnitude is free. With G + jB = Ybus and Gs + jBs its series part:
//
//     [ -Bs   G ] [ Va - Va_slack ]   [ P - P(V0) ]   at every bus but the slack
//     [ -Gs  -B ] [ Vm - 1        ] = [ Q - Q(V0) ]   where Q is specified

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"
#include "utils/sparse_lu.hpp"
#include "utils/sparse_selection.hpp"

namespace zelk {

namespace {

double ac_mismatch(const IslandProblem& problem, const arma::cx_vec& V) {
  const SimulationIndices& indices = problem.indices;
  const arma::cx_vec Sbus = injections_at(problem.S, problem.I, problem.Y, arma::abs(V));
  return infinity_norm(compute_mismatch(compute_power(problem.admittances.Ybus, V), Sbus, indices.no_slack,
                                        arma::join_cols(indices.pq, indices.pqv)));
}

/// The matrix [[A, B], [C, D]].
arma::sp_mat pack_4_by_4(const arma::sp_mat& A, const arma::sp_mat& B, const arma::sp_mat& C, const arma::sp_mat& D) {
  return arma::join_cols(arma::join_rows(A, B), arma::join_rows(C, D));
}

}  // namespace

NumericPowerFlowResults solve_dc_power_flow(const IslandProblem& problem, const arma::cx_vec& V0) {
  constexpr double no_rating = 1e-20;
  const NumericalCircuit& circuit = problem.circuit;
  const SimulationIndices& indices = problem.indices;
  const arma::vec& tau = circuit.active_branch_data.tap_angle;
  NumericPowerFlowResults results = problem.empty_results();
  results.tic();

  const arma::vec b = compute_linear_susceptances(circuit.passive_branch_data, circuit.active_branch_data.tap_module);
  const LinearAdmittanceMatrices linear = compute_linear_admittances(b, circuit.get_connectivity_matrices());
  const arma::vec Vm = arma::abs(V0);
  arma::vec Va = arma::arg(V0);
  const arma::vec P = arma::real(problem.S + arma::conj(problem.I + problem.Y)) + linear.Bf.t() * tau;
  const arma::sp_mat Bred = linear.get_Bred(indices.no_slack);
  const arma::vec rhs = P(indices.no_slack) - linear.get_Bslack(indices.no_slack, indices.vd) * Va(indices.vd);
  if (problem.options.verbose > 1) {
    arma::mat(Bred).print("Bpqpv:");
    rhs.print("Pinj:");
  }

  if (const auto angles = solve(Bred, rhs)) {
    Va(indices.no_slack) = angles->col(0);
    results.V = polar_voltage(Vm, Va);
    results.Scalc = compute_power(problem.admittances.Ybus, results.V) * circuit.Sbase;
    const arma::uvec& F = problem.admittances.F;
    const arma::uvec& T = problem.admittances.T;
    const arma::vec Pf = b % (Va(F) - Va(T) - tau);
    results.Sf = arma::conv_to<arma::cx_vec>::from(Pf * circuit.Sbase);
    results.St = -results.Sf;
    results.If = results.Sf / (results.V(F) * circuit.Sbase);
    results.It = -results.If;
    results.loading = results.Sf / (circuit.passive_branch_data.rates + no_rating);
    results.converged = true;
  } else {
    results.V = V0;
    results.Scalc = compute_power(problem.admittances.Ybus, V0) * circuit.Sbase;
  }
  results.norm_f = ac_mismatch(problem, results.V);
  results.iterations = 1;
  results.toc();
  return results;
}

NumericPowerFlowResults solve_lacpf(const IslandProblem& problem, const arma::cx_vec& V0) {
  const NumericalCircuit& circuit = problem.circuit;
  const SimulationIndices& indices = problem.indices;
  const arma::sp_cx_mat& Ybus = problem.admittances.Ybus;
  NumericPowerFlowResults results = problem.empty_results();
  results.tic();

  const arma::uvec& a = indices.no_slack;                                    // angle free, P specified
  const arma::uvec free_magnitude = arma::join_cols(indices.pq, indices.p);  // and these rows have Q specified:
  const arma::uvec q = arma::join_cols(indices.pq, indices.pqv);
  arma::vec Vm = arma::abs(V0);
  Vm(free_magnitude).ones();
  const double slack_angle = std::arg(V0(indices.vd(0)));

  const arma::sp_cx_mat Yseries = circuit.get_series_admittances().Yseries;
  const arma::sp_mat G = arma::real(Ybus);
  const arma::sp_mat B = arma::imag(Ybus);
  const arma::sp_mat Gs = arma::real(Yseries);
  const arma::sp_mat Bs = arma::imag(Yseries);
  const arma::sp_mat A11 = -sp_submatrix(Bs, a, a);
  const arma::sp_mat A12 = sp_submatrix(G, a, free_magnitude);
  const arma::sp_mat A21 = -sp_submatrix(Gs, q, a);
  const arma::sp_mat A22 = -sp_submatrix(B, q, free_magnitude);
  const arma::sp_mat A = pack_4_by_4(A11, A12, A21, A22);
  const arma::cx_vec flat = arma::conv_to<arma::cx_vec>::from(Vm);
  const arma::vec rhs =
      -compute_mismatch(compute_power(Ybus, flat), injections_at(problem.S, problem.I, problem.Y, Vm), a, q);
  if (problem.options.verbose > 1) {
    arma::mat(A11).print("A11:");
    arma::mat(A12).print("A12:");
    arma::mat(A21).print("A21:");
    arma::mat(A22).print("A22:");
    arma::mat(A).print("Asys:");
    rhs.print("rhs:");
  }

  if (const auto x = solve(A, rhs)) {
    arma::vec Va(Vm.n_elem, arma::fill::value(slack_angle));
    Va(indices.vd) = arma::arg(V0.elem(indices.vd));
    Va(a) += x->head_rows(a.n_elem);
    Vm(free_magnitude) += x->tail_rows(free_magnitude.n_elem);
    finish_power_flow_results(results, circuit, problem.admittances, polar_voltage(Vm, Va));
    results.converged = true;
  } else {
    results.V = V0;
    results.Scalc = compute_power(Ybus, V0) * circuit.Sbase;
  }
  results.norm_f = ac_mismatch(problem, results.V);
  results.iterations = 1;
  results.toc();
  return results;
}

}  // namespace zelk
