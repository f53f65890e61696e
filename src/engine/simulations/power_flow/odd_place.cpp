#include "engine/simulations/power_flow/odd_place.hpp"

#include <algorithm>
#include <ranges>

#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

bool has_collapsed(const BusData& buses, const arma::cx_vec& V) {
  const auto is_collapsed = [&](arma::uword i) { return std::abs(V[i]) < lowest_ordinary_voltage(buses, i); };
  return std::ranges::any_of(arma::find(V).eval(), is_collapsed);
}

std::optional<OddPlace> find_odd_place(const arma::cx_mat& V, const arma::vec& tap_angle,
                                       const NumericalCircuit& circuit, const std::string& node) {
  constexpr double highest_ordinary_voltage = 1.5;
  const BusData& buses = circuit.bus_data;
  const auto odd_bus = [&](const char* where, arma::uword i) {
    return OddPlace{"has a " + node + where, buses.names[i % V.n_rows], std::abs(V[i])};
  };
  const auto fullness = [&](arma::uword i) { return std::abs(V[i]) / lowest_ordinary_voltage(buses, i % V.n_rows); };
  const arma::uword lowest = std::ranges::min(std::views::iota(arma::uword{0}, V.n_elem), {}, fullness);
  if (fullness(lowest) < 1.0) return odd_bus(" below half its nominal voltage", lowest);
  const arma::uword highest = arma::abs(V).eval().index_max();
  if (std::abs(V[highest]) > highest_ordinary_voltage) {
    return odd_bus(" above one and a half times its nominal voltage", highest);
  }
  const PassiveBranchData& branches = circuit.passive_branch_data;
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    for (arma::uword column = 0; column < V.n_cols; ++column) {
      std::complex<double> ratio = V(branches.F[k], column) * std::conj(V(branches.T[k], column));
      if (tap_angle[k] != 0.0) ratio *= std::polar(1.0, -tap_angle[k]);
      if (ratio.real() < 0.0) {
        return OddPlace{"has more than 90 degrees between the ends of a branch", branches.names[k],
                        std::arg(ratio) / degree};
      }
    }
  }
  return std::nullopt;
}

}  // namespace zelk
