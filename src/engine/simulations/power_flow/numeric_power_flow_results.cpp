#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

#include <stdexcept>

namespace zelk {

namespace {

template <typename Arrays, typename F>
void for_each_array(const Arrays& arrays, F&& f) {
  std::apply([&](auto... array) { (f(array), ...); }, arrays);
}

void check_positions(const arma::uvec& positions, std::size_t island_count, std::size_t circuit_count,
                     const char* family) {
  if (positions.n_elem != island_count || (!positions.is_empty() && positions.max() >= circuit_count)) {
    throw std::out_of_range(std::string("The island's ") + family + " positions do not fit the circuit");
  }
}

}  // namespace

NumericPowerFlowResults::NumericPowerFlowResults(std::size_t nbus, std::size_t nbr, std::size_t nhvdc,
                                                 std::size_t nvsc) {
  for_each_array(bus_arrays(), [&](auto array) { (this->*array.member).zeros(nbus); });
  for_each_array(branch_arrays(), [&](auto array) { (this->*array.member).zeros(nbr); });
  for_each_array(hvdc_arrays(), [&](auto array) { (this->*array.member).zeros(nhvdc); });
  for_each_array(vsc_arrays(), [&](auto array) { (this->*array.member).zeros(nvsc); });
}

void NumericPowerFlowResults::apply_from_island(const NumericPowerFlowResults& island, const arma::uvec& b_idx,
                                                const arma::uvec& br_idx, const arma::uvec& hvdc_idx,
                                                const arma::uvec& vsc_idx) {
  check_positions(b_idx, island.V.n_elem, V.n_elem, "bus");
  check_positions(br_idx, island.Sf.n_elem, Sf.n_elem, "branch");
  check_positions(hvdc_idx, island.Sf_hvdc.n_elem, Sf_hvdc.n_elem, "HVDC line");
  check_positions(vsc_idx, island.St_vsc.n_elem, St_vsc.n_elem, "converter");

  const auto scatter = [&](const auto& arrays, const arma::uvec& positions) {
    for_each_array(arrays, [&](auto array) {
      for (std::size_t i = 0; i < positions.n_elem; ++i)
        (this->*array.member)[positions[i]] = (island.*array.member)[i];
    });
  };
  scatter(bus_arrays(), b_idx);
  scatter(branch_arrays(), br_idx);
  scatter(hvdc_arrays(), hvdc_idx);
  scatter(vsc_arrays(), vsc_idx);

  if (island.norm_f > norm_f) {
    norm_f = island.norm_f;
    worst_bus = b_idx[island.worst_bus];
  }
  converged = island.converged && (converged || awaiting_first_island_);
  awaiting_first_island_ = false;
  if (!island.reports.empty()) reports.push_back(island.reports.front());
}

double NumericPowerFlowResults::toc() {
  elapsed = std::chrono::duration<double>(std::chrono::system_clock::now() - start_).count();
  return elapsed;
}

}  // namespace zelk
