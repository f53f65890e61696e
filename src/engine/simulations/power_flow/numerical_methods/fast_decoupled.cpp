// Fast-decoupled power flow. With dS = (Scalc - Sbus) / Vm, each iteration solves
//
//     B'  dVa = Re(dS)   and   Va <- Va - dVa     at every bus but the slack
//     B'' dVm = Im(dS)   and   Vm <- Vm - dVm     rows where Q is specified, columns where Vm is free
//
// B' and B'' are constant: they are factorised once, and again only when a machine gives up its voltage.

#include "engine/simulations/power_flow/formulations/controls.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"
#include "utils/sparse_lu.hpp"
#include "utils/sparse_selection.hpp"

namespace zelk {

namespace {

/// The two constant systems and the buses that they are about.
class DecoupledSystems {
 public:
  arma::uvec p_buses;
  arma::uvec q_rows;
  arma::uvec q_columns;
  SparseLu<double> B1;
  SparseLu<double> B2;

  bool factorise(const FastDecoupledAdmittanceMatrices& B, const SimulationIndices& indices) {
    p_buses = arma::join_cols(indices.pv, indices.pq, indices.p, indices.pqv);
    q_rows = arma::join_cols(indices.pq, indices.pqv);
    q_columns = arma::join_cols(indices.pq, indices.p);
    return B1.factorise(sp_submatrix(B.B1, p_buses, p_buses)) &&
           (q_rows.is_empty() || B2.factorise(sp_submatrix(B.B2, q_rows, q_columns)));
  }
};

}  // namespace

NumericPowerFlowResults solve_fast_decoupled(const IslandProblem& problem, const arma::cx_vec& V0, Logger& logger) {
  constexpr double controls_start = 0.01;
  const PowerFlowOptions& options = problem.options;
  const arma::sp_cx_mat& Ybus = problem.admittances.Ybus;
  NumericPowerFlowResults results = problem.empty_results();
  results.tic();

  SimulationIndices indices = problem.indices;
  const FastDecoupledAdmittanceMatrices B = problem.circuit.get_fast_decoupled_admittances();
  std::optional<ReactiveLimits> limits;
  if (options.control_q) limits = bus_reactive_limits(problem.circuit, problem.S);

  arma::cx_vec S = problem.S;
  arma::cx_vec V = V0;
  arma::vec Vm = arma::abs(V);
  arma::vec Va = arma::arg(V);
  std::int64_t iteration = 0;
  const auto failure = [&](const char* message) {
    logger.add_error(message);
    results.V = V;
    results.Scalc = S * problem.circuit.Sbase;
    results.norm_f = 1e20;
    results.iterations = iteration;
    results.toc();
    return results;
  };

  DecoupledSystems systems;
  if (!systems.factorise(B, indices)) return failure("Failed fast-decoupled matrix factorization");

  arma::cx_vec Sbus;
  arma::cx_vec Scalc;
  arma::vec dP;
  arma::vec dQ;
  const auto evaluate = [&] {
    V = polar_voltage(Vm, Va);
    Sbus = injections_at(S, problem.I, problem.Y, Vm);
    Scalc = compute_power(Ybus, V);
    const arma::cx_vec dS = (Scalc - Sbus) / Vm;
    dP = arma::real(dS.elem(systems.p_buses));
    dQ = arma::imag(dS.elem(systems.q_rows));
    return infinity_norm(dP) < options.tolerance && infinity_norm(dQ) < options.tolerance;
  };

  bool converged = evaluate();
  bool slack_is_distributed = false;
  while (!converged && iteration < options.max_iter) {
    ++iteration;
    const arma::vec dVa = systems.B1.solve(dP);
    if (!dVa.is_finite()) return failure("Failed fast-decoupled angle solve");
    Va(systems.p_buses) -= dVa;
    converged = evaluate();
    if (!converged && !systems.q_rows.is_empty()) {
      const arma::vec dVm = systems.B2.solve(dQ);
      if (!dVm.is_finite()) return failure("Failed fast-decoupled voltage magnitude solve");
      Vm(systems.q_columns) -= dVm;
      converged = evaluate();
    }

    if (!(infinity_norm(dQ) < controls_start)) continue;
    if (limits && apply_q_limits(indices, Scalc - (Sbus - S), S, limits->Qmin, limits->Qmax)) {
      if (!systems.factorise(B, indices)) return failure("Failed fast-decoupled matrix refactorization");
      converged = evaluate();
    }
    if (options.distributed_slack && !slack_is_distributed) {
      slack_is_distributed = distribute_slack_power(Scalc, S, indices.vd, problem.circuit.bus_data.installed_power);
      if (slack_is_distributed) converged = evaluate();
    }
  }

  finish_power_flow_results(results, problem.circuit, problem.admittances, V);
  results.converged = converged;
  results.norm_f = std::max(infinity_norm(dP), infinity_norm(dQ));
  results.iterations = iteration;
  results.toc();
  return results;
}

}  // namespace zelk
