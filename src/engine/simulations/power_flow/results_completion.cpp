/*
 * Derives branch losses, loading and bus powers from a solved state. The AC and the DC function
 * each store V, fill the flows and currents at both branch ends, and hand over to
 * finish_branch_results, which reads Sf and St and so has to come last. Currents stay per unit,
 * while powers are scaled by Sbase.
 */
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

void finish_branch_results(NumericPowerFlowResults& results, const arma::uvec& F, const arma::uvec& T,
                           const arma::vec& ratings) {
  results.losses = results.Sf + results.St;
  results.loading = results.Sf / ratings;
  // The loop below adds up, so old values must go first; a bus without branches ends at 0.
  results.Scalc.zeros();
  for (std::size_t k = 0; k < F.n_elem; ++k) {
    results.Scalc[F[k]] += results.Sf[k];
    results.Scalc[T[k]] += results.St[k];
  }
}

void finish_power_flow_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                               const AdmittanceMatrices& admittances, const arma::cx_vec& V) {
  results.V = V;
  const arma::cx_vec Vf = V(admittances.F);
  const arma::cx_vec Vt = V(admittances.T);
  results.If = admittances.yff % Vf + admittances.yft % Vt;
  results.It = admittances.ytf % Vf + admittances.ytt % Vt;
  results.Sf = Vf % arma::conj(results.If) * circuit.Sbase;
  results.St = Vt % arma::conj(results.It) * circuit.Sbase;
  finish_branch_results(results, admittances.F, admittances.T, circuit.passive_branch_data.rates + no_rating);
}

void finish_dc_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                       const AdmittanceMatrices& admittances, const arma::cx_vec& V, const arma::vec& Pf) {
  results.V = V;
  results.Sf = arma::conv_to<arma::cx_vec>::from(Pf * circuit.Sbase);
  // With Sbase 100, a Pf of 0.5 gives 50 at one end and -50 at the other, hence losses of 0.
  results.St = -results.Sf;
  results.If = results.Sf / (V(admittances.F) * circuit.Sbase);
  results.It = -results.If;
  finish_branch_results(results, admittances.F, admittances.T, circuit.passive_branch_data.rates + no_linear_rating);
}

}  // namespace zelk
