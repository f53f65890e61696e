/*
 * Stores what contingencies do to the branches, in two forms. Over time, each branch keeps the
 * flow with the highest loading of each step, whatever contingency caused it. For a snapshot, each
 * contingency has a column of its own, and the matrices get their memory when the first results
 * arrive: three for plain flows, all series for a full power flow.
 */
#include "engine/simulations/contingencies/contingency_results.hpp"

#include <stdexcept>

namespace zelk {

namespace {

// Promise: this text
[[noreturn]] void refuse_index() { throw std::out_of_range("Mat::operator(): index out of bounds"); }

}  // namespace

ContingencyAnalysisResults::ContingencyAnalysisResults(const CircuitSizes& sizes, const arma::vec& time_array,
                                                       const std::optional<ClusteringResults>& clustering_results,
                                                       std::optional<std::size_t> studied)
    : ResultsTemplate("Contingency analysis", time_array, StudyResultsType::ContingencyAnalysis, clustering_results),
      sizes(sizes) {
  size_series(*this, sizes, time_array.n_elem, studied);
}

// Loadings compare by size, so -1.2 replaces 0.9 and a later 1.1 changes nothing. The count grows
// with each new maximum.
void ContingencyAnalysisResults::raise(std::size_t t, std::size_t branch, std::complex<double> flow,
                                       std::complex<double> loading) {
  // Written as a negation so that a loading that is not a number is passed over too.
  if (!(std::abs(loading) > std::abs(max_loading(branch, t)))) return;
  max_flows(branch, t) = flow;
  max_loading(branch, t) = loading;
  overload_count(branch, t) += 1.0;
}

void ContingencyAnalysisResults::set_contingency(const arma::cx_vec& flows, const arma::cx_vec& loading,
                                                 std::size_t t) {
  // All sizes are tested before the first write, so refused input changes nothing. Fewer loadings
  // than branches are accepted, and the remaining branches keep their values.
  if (t >= step_count() || loading.n_elem > max_loading.n_rows) refuse_index();
  if (flows.n_elem < loading.n_elem) throw std::invalid_argument("There are fewer flows than loadings");
  for (std::size_t k = 0; k < loading.n_elem; ++k) raise(t, k, flows[k], loading[k]);
}

// Both start at zero, so a contingency without results reads as not converged.
ContingencySnapshotResults::ContingencySnapshotResults(const CircuitSizes& sizes, std::size_t ncon)
    : sizes(sizes), ncon(ncon), error_values(ncon, arma::fill::zeros), converged_values(ncon, arma::fill::zeros) {}

void ContingencySnapshotResults::prepare_flows() {
  if (holds_flows_) return;
  const auto matrices = {&Sf, &St, &loading};
  // Computed in floating point, where a product of large counts cannot wrap around. For 1000
  // branches and 500 contingencies it is 3 * 1000 * 500 * 16 bytes, or 24 MB.
  require_memory(double(matrices.size()) * double(sizes.nbr) * double(ncon) * sizeof(arma::cx_double));
  for (arma::cx_mat* matrix : matrices) matrix->zeros(sizes.nbr, ncon);
  holds_flows_ = true;
}

void ContingencySnapshotResults::prepare_power_flows() {
  if (holds_power_flows_) return;
  require_memory(memory_of_series<ContingencySnapshotResults>(sizes, ncon));
  prepare_flows();
  for_each_series<ContingencySnapshotResults>([&](const auto& series) {
    auto& matrix = this->*series.matrix;
    // Matrices that already hold flows are left alone, so columns written before survive the step
    // to full results.
    if (matrix.empty()) matrix.zeros(sizes.*series.family, ncon);
  });
  holds_power_flows_ = true;
}

void ContingencySnapshotResults::check(std::size_t c) const {
  if (c >= ncon) refuse_index();
}

void ContingencySnapshotResults::set_contingency(const NumericPowerFlowResults& results, std::size_t c) {
  check(c);
  for_each_series<ContingencySnapshotResults>([&](const auto& series) {
    // This return leaves only the lambda and goes on to the next series. Every series is checked
    // before anything is allocated or stored.
    if ((results.*series.of_step).n_elem == sizes.*series.family) return;
    throw std::invalid_argument(std::string("The results of the power flow do not fit: ") + series.name);
  });
  prepare_power_flows();
  store_step(*this, results, c);
  error_values[c] = results.norm_f;
  converged_values[c] = results.converged ? 1 : 0;
}

// Without losses, what enters at one end leaves at the other, hence the opposite sign of St. The
// error and the convergence of the contingency are not touched here.
void ContingencySnapshotResults::set_contingency(const arma::vec& flows, const arma::vec& loading_of_flows,
                                                 std::size_t c) {
  check(c);
  if (flows.n_elem < sizes.nbr || loading_of_flows.n_elem < sizes.nbr) {
    throw std::invalid_argument("Each branch needs one flow and one loading");
  }
  prepare_flows();
  for (std::size_t k = 0; k < sizes.nbr; ++k) {
    Sf(k, c) = flows[k];
    St(k, c) = -flows[k];
    loading(k, c) = loading_of_flows[k];
  }
}

}  // namespace zelk
