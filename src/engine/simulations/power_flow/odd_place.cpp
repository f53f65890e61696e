/*
 * Looks through a balanced state for a sign that no grid would run there: first too low a voltage,
 * then too high a one, then too wide an angle across a branch. The first finding ends the search.
 */
#include "engine/simulations/power_flow/odd_place.hpp"

#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

std::optional<OddPlace> find_odd_place(const arma::cx_mat& V, const arma::vec& tap_angle,
                                       const NumericalCircuit& circuit, const std::string& node) {
  constexpr double highest_ordinary_voltage = 1.5;
  const arma::mat Vm = arma::abs(V);
  const auto odd_bus = [&](const char* where, arma::uword i) {
    // Armadillo counts elements column by column, so the remainder by the rows is the bus: with 4
    // rows, element 6 is bus 2 of column 1.
    return OddPlace{"has a " + node + where, circuit.bus_data.names[i % V.n_rows], Vm[i]};
  };
  const arma::mat fullness = Vm.each_col() / lowest_voltages(circuit.bus_data);
  if (fullness.min() < 1.0) return odd_bus(" below half its nominal voltage", fullness.index_min());
  if (Vm.max() > highest_ordinary_voltage) {
    return odd_bus(" above one and a half times its nominal voltage", Vm.index_max());
  }
  const PassiveBranchData& branches = circuit.passive_branch_data;
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    for (arma::uword column = 0; column < V.n_cols; ++column) {
      std::complex<double> ratio = V(branches.F[k], column) * std::conj(V(branches.T[k], column));
      if (tap_angle[k] != 0.0) ratio *= std::polar(1.0, -tap_angle[k]);
      // The sign is that of the cosine of the angle left after the tap's shift: at 100 degrees it
      // is -0.17, so no angle has to be computed until a branch is found.
      if (ratio.real() < 0.0) {
        return OddPlace{"has more than 90 degrees between the ends of a branch", branches.names[k],
                        std::arg(ratio) / degree};
      }
    }
  }
  return std::nullopt;
}

}  // namespace zelk
