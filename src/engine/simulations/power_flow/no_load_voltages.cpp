// Without load a branch passes the voltage on by the ratio of its taps:
//
//     V_t / vt = V_f / (m vf e^(j tau))      so that      ln Vm_t = ln Vm_f + ln vt - ln (m vf),   Va_t = Va_f - tau
//
// A start that ignores it drives power through the branch that isn't there, the more the less impedance it has, and
// Newton's method may follow it to a solution with next to no voltage. Where the ways to a bus disagree, the strongest
// branches decide: they join buses to groups, and groups to the buses whose voltage is given, as in a spanning tree.

#include "engine/simulations/power_flow/no_load_voltages.hpp"

#include <algorithm>
#include <cmath>

#include "engine/simulations/power_flow/differences.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

/// The voltages without load, and all that they follow from.
struct NoLoadVoltages {
  /// A branch that passes the voltage on.
  struct Path {
    double weakness;  // the strongest come first
    arma::uword branch;
    arma::uword from;
    arma::uword to;
    double ratio;  // Vm_t / Vm_f
    double turn;   // Va_t - Va_f

    auto operator<=>(const Path&) const = default;
  };

  std::vector<Path> ways;
  std::vector<Path> strongest_first;
  std::vector<BusMode> types;
  arma::cx_vec given;
  arma::cx_vec V;
};

namespace {

using Path = NoLoadVoltages::Path;

std::vector<Path> find_ways(const IslandProblem& problem) {
  const PassiveBranchData& branches = problem.circuit.passive_branch_data;
  const ActiveBranchData& taps = problem.circuit.active_branch_data;
  const AdmittanceMatrices& y = *problem.admittances;
  std::vector<Path> ways;
  ways.reserve(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    const double strength = std::norm(y.yft[k]);
    const double ratio = branches.virtual_tap_t[k] / (branches.virtual_tap_f[k] * taps.tap_module[k]);
    if (!(strength > 0.0) || !std::isfinite(strength) || !(ratio > 0.0)) continue;
    ways.push_back({-strength, k, y.F[k], y.T[k], ratio, -taps.tap_angle[k]});
  }
  return ways;
}

arma::cx_vec follow(const std::vector<Path>& strongest_first, const IslandProblem& problem, const arma::cx_vec& V) {
  const SimulationIndices& buses = problem.indices;
  Differences magnitudes(V.n_elem);
  Differences angles(V.n_elem);
  const BusData& data = problem.circuit.bus_data;
  const arma::uvec dc = arma::find(data.is_dc);
  const arma::uvec dc_held = arma::find(data.is_dc != 0 && data.set_points > 0.0);
  const arma::uvec held = arma::join_cols(buses.vd, buses.pv, buses.pqv, dc_held);
  for (const auto bus : held) magnitudes.give(bus, std::log(std::abs(V[bus])));
  for (const auto bus : arma::join_cols(buses.vd, dc).eval()) angles.give(bus, std::arg(V[bus]));
  for (const Path& way : strongest_first) {
    magnitudes.join(way.from, way.to, std::log(way.ratio));
    angles.join(way.from, way.to, way.turn);
  }
  arma::vec Vm(V.n_elem);
  arma::vec Va(V.n_elem);
  for (arma::uword i = 0; i < V.n_elem; ++i) {
    Vm[i] = std::exp(magnitudes.value(i));
    Va[i] = angles.value(i);
  }
  Vm.elem(held) = arma::abs(V.elem(held));  // to the last digit
  return polar_voltage(Vm, Va);
}

}  // namespace

// The steps of a series mostly have them in common, or at least the branches.
arma::cx_vec no_load_voltages(const IslandProblem& problem, const arma::cx_vec& V) {
  std::vector<Path> ways = find_ways(problem);
  const std::vector<BusMode>& types = problem.indices.types;
  IslandStructure* shared = problem.circuit.structure();
  const auto found = shared ? shared->no_load_voltages.load() : nullptr;
  const bool fits = found && found->ways == ways;
  if (fits && found->types == types && std::ranges::equal(found->given, V)) return found->V;
  std::vector<Path> strongest_first = fits ? found->strongest_first : ways;
  if (!fits) std::ranges::sort(strongest_first);
  arma::cx_vec without_load = follow(strongest_first, problem, V);
  if (shared && !found) {
    shared->no_load_voltages.store(
        std::make_shared<const NoLoadVoltages>(std::move(ways), std::move(strongest_first), types, V, without_load));
  }
  return without_load;
}

arma::cx_vec at_linear_angles(const IslandProblem& problem, const arma::cx_vec& V) {
  const arma::cx_vec without_load = no_load_voltages(problem, V);
  const auto linear = solve_dc_power_flow(problem, without_load);
  return linear ? linear->V : without_load;
}

}  // namespace zelk
