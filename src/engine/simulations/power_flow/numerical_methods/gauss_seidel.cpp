// Gauss-Seidel, one block of buses after the other. With r = Ybus V:
//
//     PQ buses   V_k <- V_k + (conj(S_k / V_k) - r_k) / Y_kk
//     PV buses   Q_k = Im(V_k conj(r_k)), the same step, then |V_k| is set back to its set point
//
// Buses of a remote voltage control have no such step: an island that holds some does not converge by this method.

#include "engine/simulations/power_flow/formulations/controls.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

NumericPowerFlowResults solve_gauss_seidel(const IslandProblem& problem, arma::cx_vec V, Logger& logger) {
  constexpr double controls_start = 0.01;
  const arma::sp_cx_mat& Ybus = problem.admittances.Ybus;
  const PowerFlowOptions& options = problem.options;
  NumericPowerFlowResults results = problem.empty_results();
  results.tic();

  SimulationIndices indices = problem.indices;
  arma::cx_vec S = problem.S;
  arma::vec Vm = arma::abs(V);
  const arma::vec set_point = Vm;
  const arma::cx_vec diagonal(Ybus.diag());
  std::optional<ReactiveLimits> limits;
  if (options.control_q) limits = bus_reactive_limits(problem.circuit, S);

  arma::cx_vec Sbus;
  arma::cx_vec Scalc;
  arma::vec f;
  const auto evaluate = [&] {
    Vm = arma::abs(V);
    Sbus = injections_at(S, problem.I, problem.Y, Vm);
    Scalc = compute_power(Ybus, V);
    f = compute_mismatch(Scalc, Sbus, indices.no_slack, arma::join_cols(indices.pq, indices.pqv));
    return infinity_norm(f);
  };
  const auto step = [&](arma::uword k, std::complex<double> r) {
    return V[k] + (std::conj(Sbus[k] / V[k]) - r) / diagonal[k];
  };

  double error = evaluate();
  bool slack_is_distributed = false;
  std::int64_t sweeps = 0;
  while (!(error < options.tolerance) && sweeps < options.max_iter) {
    ++sweeps;
    arma::cx_vec r = Ybus * V;
    for (const auto k : indices.pq) V[k] = step(k, r[k]);
    if (!indices.pv.is_empty()) {
      r = Ybus * V;
      for (const auto k : indices.pv) {
        Sbus[k].imag(std::imag(V[k] * std::conj(r[k])));
        const std::complex<double> W = step(k, r[k]);
        V[k] = W * (set_point[k] / std::abs(W));
      }
    }
    error = evaluate();
    if (options.verbose > 1 && !f.is_finite()) logger.add_error("Gauss-Seidel mismatch has non-finite values");
    if (!(error < controls_start)) continue;
    bool changed = limits && apply_q_limits(indices, Scalc - (Sbus - S), S, limits->Qmin, limits->Qmax);
    if (options.distributed_slack && !slack_is_distributed) {
      slack_is_distributed = distribute_slack_power(Scalc, S, indices.vd, problem.circuit.bus_data.installed_power);
      changed = changed || slack_is_distributed;
    }
    if (changed) error = evaluate();
  }

  finish_power_flow_results(results, problem.circuit, problem.admittances, V);
  results.converged = error < options.tolerance;
  results.norm_f = error;
  results.iterations = sweeps;
  results.toc();
  return results;
}

}  // namespace zelk
