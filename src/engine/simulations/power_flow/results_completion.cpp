#include "engine/simulations/power_flow/results_completion.hpp"

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

void finish_power_flow_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                               const AdmittanceMatrices& admittances, const arma::cx_vec& V) {
  constexpr double no_rating = 1e-9;
  const double Sbase = circuit.Sbase;
  results.V = V;

  // Ybus holds the shunts; what leaves the bus through its branches is the rest.
  const arma::cx_vec shunts = arma::conj(admittances.Yshunt_bus) % arma::real(V % arma::conj(V));
  results.Scalc = (compute_power(admittances.Ybus, V) - shunts) * Sbase;

  const arma::cx_vec Vf = V(admittances.F);
  const arma::cx_vec Vt = V(admittances.T);
  results.If = admittances.yff % Vf + admittances.yft % Vt;
  results.It = admittances.ytf % Vf + admittances.ytt % Vt;
  results.Sf = Vf % arma::conj(results.If) * Sbase;
  results.St = Vt % arma::conj(results.It) * Sbase;
  results.losses = results.Sf + results.St;
  results.loading = results.Sf / (circuit.passive_branch_data.rates + no_rating);
}

void finish_dc_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                       const AdmittanceMatrices& admittances, const arma::cx_vec& V, const arma::vec& Pf) {
  constexpr double no_rating = 1e-20;
  results.V = V;
  results.Sf = arma::conv_to<arma::cx_vec>::from(Pf * circuit.Sbase);
  results.St = -results.Sf;
  results.If = results.Sf / (V(admittances.F) * circuit.Sbase);
  results.It = -results.If;
  results.loading = results.Sf / (circuit.passive_branch_data.rates + no_rating);
  results.Scalc.zeros();
  for (std::size_t k = 0; k < Pf.n_elem; ++k) {
    results.Scalc(admittances.F(k)) += results.Sf[k];
    results.Scalc(admittances.T(k)) += results.St[k];
  }
}

}  // namespace zelk
