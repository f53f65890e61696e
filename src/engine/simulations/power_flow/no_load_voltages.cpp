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
#include <numeric>

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

/// The voltages without load, and all that they follow from.
struct NoLoadVoltages {
  /// A branch that passes the voltage on.
  struct Way {
    double weakness;  // the strongest come first
    arma::uword branch;
    arma::uword from;
    arma::uword to;
    double ratio;  // Vm_t / Vm_f
    double turn;   // Va_t - Va_f

    auto operator<=>(const Way&) const = default;
  };

  std::vector<Way> ways;
  std::vector<Way> strongest_first;
  std::vector<BusMode> types;
  arma::cx_vec given;
  arma::cx_vec V;
};

namespace {

using Way = NoLoadVoltages::Way;

/// Buses in groups, whose values are known beside each other. A group with a given value keeps it.
class Differences {
 public:
  explicit Differences(arma::uword n) : parent_(n), size_(n, 1), above_parent_(n), given_(n) {
    std::iota(parent_.begin(), parent_.end(), arma::uword{0});
  }

  void give(arma::uword i, double value) { given_[i] = value; }

  /// The value of b is that of a and `step`, if it isn't known already.
  void join(arma::uword a, arma::uword b, double step) {
    auto [root_a, above_a] = find(a);
    auto [root_b, above_b] = find(b);
    if (root_a == root_b || (given_[root_a] && given_[root_b])) return;
    double b_above_a = above_a + step - above_b;  // of the roots
    if (size_[root_a] < size_[root_b]) {
      std::swap(root_a, root_b);
      b_above_a = -b_above_a;
    }
    if (given_[root_b]) given_[root_a] = *given_[root_b] - b_above_a;
    parent_[root_b] = root_a;
    above_parent_[root_b] = b_above_a;
    size_[root_a] += size_[root_b];
  }

  double value(arma::uword i) {
    const auto [root, above] = find(i);
    return given_[root].value_or(0.0) + above;
  }

 private:
  /// The root of i, and how much i is above it. Whoever is met on the way gets the root as parent.
  std::pair<arma::uword, double> find(arma::uword i) {
    const arma::uword parent = parent_[i];
    if (parent_[parent] == parent) return {parent, parent == i ? 0.0 : above_parent_[i]};
    const auto [root, above] = find(parent);
    parent_[i] = root;
    above_parent_[i] += above;
    return {root, above_parent_[i]};
  }

  std::vector<arma::uword> parent_;
  std::vector<arma::uword> size_;
  std::vector<double> above_parent_;
  std::vector<std::optional<double>> given_;
};

std::vector<Way> find_ways(const IslandProblem& problem) {
  const PassiveBranchData& branches = problem.circuit.passive_branch_data;
  const ActiveBranchData& taps = problem.circuit.active_branch_data;
  const AdmittanceMatrices& y = *problem.admittances;
  std::vector<Way> ways;
  ways.reserve(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    const double strength = std::norm(y.yft[k]);
    const double ratio = branches.virtual_tap_t[k] / (branches.virtual_tap_f[k] * taps.tap_module[k]);
    if (!(strength > 0.0) || !std::isfinite(strength) || !(ratio > 0.0)) continue;
    ways.push_back({-strength, k, y.F[k], y.T[k], ratio, -taps.tap_angle[k]});
  }
  return ways;
}

arma::cx_vec follow(const std::vector<Way>& strongest_first, const IslandProblem& problem, const arma::cx_vec& V) {
  const SimulationIndices& buses = problem.indices;
  Differences magnitudes(V.n_elem);
  Differences angles(V.n_elem);
  const arma::uvec dc = arma::find(problem.circuit.bus_data.is_dc);
  const arma::uvec held = arma::join_cols(buses.vd, buses.pv, buses.pqv, dc);
  for (const auto bus : held) magnitudes.give(bus, std::log(std::abs(V[bus])));
  for (const auto bus : arma::join_cols(buses.vd, dc).eval()) angles.give(bus, std::arg(V[bus]));
  for (const Way& way : strongest_first) {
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
  std::vector<Way> ways = find_ways(problem);
  const std::vector<BusMode>& types = problem.indices.types;
  IslandStructure* shared = problem.circuit.structure();
  const auto found = shared ? shared->no_load_voltages.load() : nullptr;
  const bool fits = found && found->ways == ways;
  if (fits && found->types == types && std::ranges::equal(found->given, V)) return found->V;
  std::vector<Way> strongest_first = fits ? found->strongest_first : ways;
  if (!fits) std::ranges::sort(strongest_first);
  arma::cx_vec without_load = follow(strongest_first, problem, V);
  if (shared && !found) {
    shared->no_load_voltages.store(
        std::make_shared<const NoLoadVoltages>(std::move(ways), std::move(strongest_first), types, V, without_load));
  }
  return without_load;
}

std::optional<arma::cx_vec> voltages_at_linear_angles(const IslandProblem& problem, const arma::cx_vec& V) {
  const auto linear = solve_dc_power_flow(problem, V);
  if (!linear) return std::nullopt;
  arma::cx_vec start = no_load_voltages(problem, V);
  for (const auto bus : arma::find(problem.circuit.bus_data.is_dc == 0).eval()) {
    start[bus] = std::polar(std::abs(start[bus]), std::arg(linear->V[bus]));
  }
  return start;
}

// Without load all powers are open, and large ones hide what a small transformer leaves: the sum shows it. Whoever
// leaves less than half of them comes from a solution nearby, and needs no other start beside it.
Start find_start(const IslandProblem& problem, arma::cx_vec V) {
  const Mismatch given = ac_mismatch(problem, V);
  const bool has_collapsed = std::abs(V[lowest_voltage(V)]) < lowest_ordinary_voltage;
  if (!has_collapsed && given.total < 0.5 * arma::accu(arma::abs(problem.S))) return {std::move(V), given.error};
  arma::cx_vec without_load = no_load_voltages(problem, V);
  const Mismatch there = ac_mismatch(problem, without_load);
  return has_collapsed || there.total < given.total ? Start{std::move(without_load), there.error}
                                                    : Start{std::move(V), given.error};
}

}  // namespace zelk
