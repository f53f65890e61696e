// The middles m of the voltage limits differ from bus to bus. Between the ends of a coupler they would drive thousands
// of megawatts, which no solver finds its way back from; so would equal ones between the ends of a transformer that
// hardly has an impedance, but a tap. So each bus is drawn to its own middle with the weight 1, and with the admittance
// of each branch to what the other end j gives it without load, which is `ratio` times as much:
//
//     ln Vm - ln m + sum(|ys| (ln Vm - ln Vm_j - ln ratio)) = 0
//
// What is left to drive power at a bus is ln Vm - ln m, however strong its branches are.

#include "engine/simulations/opf/nonlinear/even_voltages.hpp"

#include <algorithm>
#include <cmath>

#include "utils/sparse_assembly.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

void even_out_voltages(OpfModel& model) {
  constexpr double held = 1e9;  // the weight of a given voltage
  const BusData& buses = model.island->bus_data;
  arma::vec& Vm = model.start.Vm;
  arma::vec drawn = arma::log(Vm);
  SparseAssembly weights;
  weights.restart(Vm.n_elem, Vm.n_elem);
  weights.begin();
  for (arma::uword i = 0; i < Vm.n_elem; ++i) {
    const double weight = model.variable.Vm[i] < 0 ? held : 1.0;
    weights.add(i, i, weight);
    drawn[i] *= weight;
  }
  for (const OpfBranch& branch : model.branches) {
    const double y = std::abs(branch.model.ys);
    const double rise = std::log(branch.model.vt / (branch.model.vf * branch.model.m));
    weights.add(branch.F, branch.F, y);
    weights.add(branch.T, branch.T, y);
    weights.add(branch.F, branch.T, -y);
    weights.add(branch.T, branch.F, -y);
    drawn[branch.T] += y * rise;
    drawn[branch.F] -= y * rise;
  }
  const auto even = solve(weights.end(), drawn);
  if (!even || !even->is_finite()) return;
  for (arma::uword i = 0; i < Vm.n_elem; ++i) {
    if (model.variable.Vm[i] < 0) continue;
    Vm[i] = std::exp((*even)(i));
    if (buses.Vmax[i] > 0.0) Vm[i] = std::min(Vm[i], buses.Vmax[i]);
    if (buses.Vmin[i] > 0.0) Vm[i] = std::max(Vm[i], buses.Vmin[i]);
  }
}

}  // namespace zelk
