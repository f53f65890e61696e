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
//
// See B. Stott, J. Jardim and O. Alsaç, "DC Power Flow Revisited", 2009.

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "utils/sparse_lu.hpp"
#include "utils/sparse_selection.hpp"

namespace zelk {

namespace {

/// The matrix [[A, B], [C, D]].
arma::sp_mat pack_2_by_2(const arma::sp_mat& A, const arma::sp_mat& B, const arma::sp_mat& C, const arma::sp_mat& D) {
  return arma::join_cols(arma::join_rows(A, B), arma::join_rows(C, D));
}

}  // namespace

Mismatch ac_mismatch(const IslandProblem& problem, const arma::cx_vec& V) {
  const arma::uvec& idx_p = problem.indices.no_slack;
  const arma::uvec idx_q = arma::join_cols(problem.indices.pq, problem.indices.pqv);
  const arma::cx_vec Sbus = injections_at(problem.S, problem.I, problem.Y, arma::abs(V));
  const arma::vec f = compute_mismatch(compute_power(problem.admittances->Ybus, V), Sbus, idx_p, idx_q);
  if (f.is_empty()) return {0.0, 0, 0.0};
  const arma::uvec buses = arma::join_cols(idx_p, idx_q);
  return {infinity_norm(f), buses[arma::abs(f).index_max()], arma::accu(arma::abs(f))};
}

LinearGrid::LinearGrid(const IslandProblem& problem, const arma::cx_vec& V)
    : b(compute_linear_susceptances(problem.circuit.passive_branch_data,
                                    problem.circuit.active_branch_data.tap_module)),
      matrices(compute_linear_admittances(b, problem.circuit.get_connectivity_matrices())),
      P(arma::real(injections_at(problem.S, problem.I, problem.Y, arma::abs(V)))),
      tau(problem.circuit.active_branch_data.tap_angle),
      F(problem.admittances->F),
      T(problem.admittances->T) {
  tau += arma::datum::tau * arma::round((arma::arg(V(F)) - arma::arg(V(T)) - tau) / arma::datum::tau);
  P += matrices.Bf.t() * tau - arma::real(problem.admittances->Yshunt_bus) % arma::square(arma::abs(V));
}

std::optional<DcSolution> solve_dc_power_flow(const IslandProblem& problem, const arma::cx_vec& V0, int verbose) {
  const SimulationIndices& buses = problem.indices;
  const arma::vec Vm = arma::abs(V0);
  arma::vec Va = arma::arg(V0);
  const LinearGrid grid(problem, V0);
  const arma::sp_mat Bred = grid.matrices.get_Bred(buses.no_slack);
  const arma::vec rhs = grid.P(buses.no_slack) - grid.matrices.get_Bslack(buses.no_slack, buses.vd) * Va(buses.vd);
  if (verbose > 1) {
    arma::mat(Bred).print("Bpqpv:");
    rhs.print("Pinj:");
  }
  const auto angles = solve(Bred, rhs);
  if (!angles) return std::nullopt;
  Va(buses.no_slack) = angles->col(0);
  return DcSolution{polar_voltage(Vm, Va), grid.flows(Va)};
}

std::optional<arma::cx_vec> solve_lacpf(const IslandProblem& problem, const arma::cx_vec& V0, int verbose) {
  const SimulationIndices& buses = problem.indices;
  const arma::sp_cx_mat& Ybus = problem.admittances->Ybus;
  const arma::uvec& a = buses.no_slack;                                  // angle free, P specified
  const arma::uvec free_magnitude = arma::join_cols(buses.pq, buses.p);  // and these rows have Q specified:
  const arma::uvec q = arma::join_cols(buses.pq, buses.pqv);
  arma::vec Vm = arma::abs(V0);
  Vm(free_magnitude).ones();

  const arma::sp_cx_mat Yseries = problem.circuit.get_series_admittances().Yseries;
  const arma::sp_mat G = arma::real(Ybus);
  const arma::sp_mat B = arma::imag(Ybus);
  const arma::sp_mat Gs = arma::real(Yseries);
  const arma::sp_mat Bs = arma::imag(Yseries);
  const arma::sp_mat A11 = -sp_submatrix(Bs, a, a);
  const arma::sp_mat A12 = sp_submatrix(G, a, free_magnitude);
  const arma::sp_mat A21 = -sp_submatrix(Gs, q, a);
  const arma::sp_mat A22 = -sp_submatrix(B, q, free_magnitude);
  const arma::sp_mat A = pack_2_by_2(A11, A12, A21, A22);
  const arma::cx_vec flat = arma::conv_to<arma::cx_vec>::from(Vm);
  const arma::vec rhs =
      -compute_mismatch(compute_power(Ybus, flat), injections_at(problem.S, problem.I, problem.Y, Vm), a, q);
  if (verbose > 1) {
    arma::mat(A11).print("A11:");
    arma::mat(A12).print("A12:");
    arma::mat(A21).print("A21:");
    arma::mat(A22).print("A22:");
    arma::mat(A).print("Asys:");
    rhs.print("rhs:");
  }
  const auto x = solve(A, rhs);
  if (!x) return std::nullopt;
  arma::vec Va(Vm.n_elem, arma::fill::value(std::arg(V0(buses.vd(0)))));
  Va(buses.vd) = arma::arg(V0.elem(buses.vd));
  Va(a) += x->head_rows(a.n_elem);
  Vm(free_magnitude) += x->tail_rows(free_magnitude.n_elem);
  return polar_voltage(Vm, Va);
}

void report_linear_flows(const NumericalCircuit& circuit, NumericPowerFlowResults& results) {
  constexpr double far_off = 0.2;  // so much is missing in each public grid with a flow that is off by the largest one
  const double missing = results.norm_f * circuit.Sbase;
  if (!results.converged || missing <= far_off * arma::norm(results.Sf, "inf")) return;
  results.logger.add_warning("The linear flows are far off: they miss the power of a bus by a fifth of the largest",
                             zelk::format("{}@t={}", circuit.bus_data.names[results.worst_bus], circuit.t_idx),
                             zelk::format("{:.1f} MVA", missing), "", "Bus");
}

}  // namespace zelk
