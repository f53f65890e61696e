// Gauss-Seidel, one bus after the other, each with the newest voltages of the others. With Y' = Ybus - Y:
//
//     PQ buses   V_k <- V_k + (conj(S_k / V_k) + I_k V_k / |V_k| - (Y' V)_k) / D_k,   D_k = Y'_kk
//     PV buses   the same step with the Q_k that balances, then |V_k| is set back to its set point
//
// Buses of a remote voltage control have no such step: an island that holds some does not converge by this method.
// See J. B. Ward and H. W. Hale, "Digital Computer Solution of Power-Flow Problems", 1956.

#include "engine/core/interrupt.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

SolverOutcome solve_gauss_seidel(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                 Logger& logger) {
  const SimulationIndices& buses = problem.indices;
  const arma::vec set_point = arma::abs(V);
  const arma::sp_cx_mat rows = problem.admittances->Ybus.st();  // one column for each row of Ybus
  // Reactive power that a bus injects makes its voltage react less: a step that ignored it would swing.
  const arma::vec injected = arma::clamp(arma::imag(problem.S), 0.0, arma::datum::inf);
  const arma::cx_vec D = arma::cx_vec(rows.diag()) - problem.Y - arma::cx_vec(arma::zeros(V.n_elem), injected);

  const auto current = [&](arma::uword k) {
    std::complex<double> I = -problem.Y[k] * V[k];
    for (auto e = rows.col_ptrs[k]; e < rows.col_ptrs[k + 1]; ++e) I += rows.values[e] * V[rows.row_indices[e]];
    return I;
  };
  const auto step = [&](arma::uword k, std::complex<double> S, std::complex<double> I) {
    return V[k] + (std::conj(S / V[k]) + problem.I[k] * V[k] / std::abs(V[k]) - I) / D[k];
  };

  SolverOutcome outcome{.error = ac_mismatch(problem, V).error};
  while (!(outcome.error <= settings.tolerance) && outcome.iterations < settings.max_iter) {
    check_interrupt();
    ++outcome.iterations;
    for (const auto k : buses.pq) V[k] = step(k, problem.S[k], current(k));
    for (const auto k : buses.pv) {
      const std::complex<double> I = current(k);
      const double Q = std::imag(V[k] * std::conj(I)) + problem.I[k].imag() * std::abs(V[k]);
      const std::complex<double> W = step(k, {problem.S[k].real(), Q}, I);
      V[k] = W * (set_point[k] / std::abs(W));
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
