// Gauss-Seidel, one block of buses after the other. With r = (Ybus - Y) V and D its diagonal:
//
//     PQ buses   V_k <- V_k + (conj(S_k / V_k) + I_k V_k / |V_k| - r_k) / D_k
//     PV buses   the same step with Q_k = Im(V_k conj(r_k)), then |V_k| is set back to its set point
//
// Buses of a remote voltage control have no such step: an island that holds some does not converge by this method.

#include "engine/core/interrupt.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

SolverOutcome solve_gauss_seidel(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                 Logger& logger) {
  const arma::sp_cx_mat& Ybus = problem.admittances.Ybus;
  const SimulationIndices& buses = problem.indices;
  const arma::vec set_point = arma::abs(V);
  // Reactive power that a bus injects makes its voltage react less: a step that ignored it would swing.
  const arma::vec injected = arma::clamp(arma::imag(problem.S), 0.0, arma::datum::inf);
  const arma::cx_vec D =
      arma::cx_vec(Ybus.diag()) - problem.Y - arma::cx_vec(arma::vec(V.n_elem, arma::fill::zeros), injected);

  const auto step = [&](arma::uword k, std::complex<double> S, std::complex<double> r) {
    return V[k] + (std::conj(S / V[k]) + problem.I[k] * V[k] / std::abs(V[k]) - r) / D[k];
  };
  const auto currents = [&] { return arma::cx_vec(Ybus * V - problem.Y % V); };

  SolverOutcome outcome{.error = ac_mismatch(problem, V).error};
  while (!(outcome.error <= settings.tolerance) && outcome.iterations < settings.max_iter) {
    check_interrupt();
    ++outcome.iterations;
    arma::cx_vec r = currents();
    for (const auto k : buses.pq) V[k] = step(k, problem.S[k], r[k]);
    if (!buses.pv.is_empty()) {
      r = currents();
      for (const auto k : buses.pv) {
        const std::complex<double> W = step(k, {problem.S[k].real(), std::imag(V[k] * std::conj(r[k]))}, r[k]);
        V[k] = W * (set_point[k] / std::abs(W));
      }
    }
    outcome.error = ac_mismatch(problem, V).error;
    if (!std::isfinite(outcome.error)) {
      logger.add_error("Gauss-Seidel mismatch has non-finite values");
      break;
    }
  }
  outcome.converged = outcome.error <= settings.tolerance;
  return outcome;
}

}  // namespace zelk
