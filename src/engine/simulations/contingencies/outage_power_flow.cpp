#include "engine/simulations/contingencies/outage_power_flow.hpp"

#include <algorithm>

#include "engine/simulations/contingencies/network_outage.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "engine/simulations/power_flow/single_method.hpp"

namespace zelk {

namespace {

/// Takes away what rounding leaves on blocked branches.
void clear(NumericPowerFlowResults& results, const arma::uvec& failed) {
  using R = NumericPowerFlowResults;
  for (const auto values : {&R::Sf, &R::St, &R::If, &R::It, &R::loading, &R::losses}) {
    (results.*values).elem(failed).zeros();
  }
}

/// Whether a live bus has a voltage that no grid runs at.
bool has_collapsed(const arma::cx_vec& V) {
  return std::ranges::any_of(V, [](const auto& v) { return v != 0.0 && std::abs(v) < lowest_ordinary_voltage; });
}

}  // namespace

NumericPowerFlowResults OutagePowerFlow::solve(const Outage& outage) {
  restore();
  is_compiled_anew_ = !changes_branches_alone(outage);
  const auto turn = is_compiled_anew_ ? std::nullopt : turn_whole_grid(outage);
  if (is_compiled_anew_) {
    nc_ = compile_without(step_.compiler, outage);
  } else {
    failed_ = outage.branches;
    // Whoever regulates another bus looks for the way there, which a blocked branch must not seem to be.
    const bool looks_for_ways = std::ranges::contains(step_.nc.bus_data.bus_types, BusMode::P);
    is_blocked_ = turn && !looks_for_ways;
    nc_.share_structure(is_blocked_ ? whole_ : nullptr);
    if (is_blocked_) {
      block();
    } else {
      nc_.passive_branch_data.active.elem(failed_).zeros();
    }
  }
  NumericPowerFlowResults results = solve_rest(turn);
  clear(results, outage.branches);
  return results;
}

/// The branches admit nothing, but keep their places in all matrices: those of one outage have the pattern of those of
/// the next, and orderings serve them all.
void OutagePowerFlow::block() {
  constexpr double no_way = 1e20;
  if (!islands_) cut_islands();
  for_each_copy([&](PassiveBranchData& branches, const arma::uvec& positions, const arma::uvec&) {
    branches.X.elem(positions).fill(no_way);
    for (arma::vec* admitted : {&branches.R, &branches.G, &branches.B}) admitted->elem(positions).zeros();
  });
}

void OutagePowerFlow::restore() {
  if (is_compiled_anew_) {
    nc_ = step_.nc;
  } else if (is_blocked_) {
    for_each_copy([&](PassiveBranchData& to, const arma::uvec& positions, const arma::uvec& in_grid) {
      for (const auto column :
           {&PassiveBranchData::R, &PassiveBranchData::X, &PassiveBranchData::G, &PassiveBranchData::B}) {
        (to.*column).elem(positions) = (step_.nc.passive_branch_data.*column).elem(in_grid);
      }
    });
  } else {
    nc_.passive_branch_data.active.elem(failed_) = step_.nc.passive_branch_data.active.elem(failed_);
  }
  is_compiled_anew_ = is_blocked_ = false;
  failed_.reset();
}

/// Calls `f` with the branches of the circuit and of each island, and the failed ones' positions there and in the grid.
template <typename F>
void OutagePowerFlow::for_each_copy(F&& f) {
  f(nc_.passive_branch_data, failed_, failed_);
  for (NumericalCircuit& island : *islands_) {
    PassiveBranchData& branches = island.passive_branch_data;
    const arma::uvec& in_order = branches.original_idx;
    std::vector<arma::uword> positions;
    std::vector<arma::uword> in_grid;
    for (const arma::uword k : failed_) {
      const auto place = std::ranges::lower_bound(in_order, k);
      if (place == in_order.end() || *place != k) continue;
      positions.push_back(place - in_order.begin());
      in_grid.push_back(k);
    }
    f(branches, positions, in_grid);
  }
}

/// Keeps the islands of the intact grid, unless it has thousands of dead buses.
void OutagePowerFlow::cut_islands() {
  constexpr std::size_t few = 100;
  islands_.emplace();
  Logger known;
  for (NumericalCircuit&& island : step_.nc.islands(known, step_.options.ignore_single_node_islands, false)) {
    if (islands_->size() == few) return islands_->clear();
    islands_->push_back(std::move(island));
  }
}

/// The DC power flow keeps the magnitudes that it starts from, and those depend on the taps that are left. A tap that
/// regulates takes the set point of a bus with it.
bool OutagePowerFlow::changes_branches_alone(const Outage& outage) const {
  if (step_.options.solver_type == SolverType::DC) return false;
  const PassiveBranchData& branches = step_.nc.passive_branch_data;
  const auto changes_buses = [&](arma::uword k) {
    const bool is_merged = branches.active[k] && branches.F[k] == branches.T[k];
    return is_merged || step_.nc.active_branch_data.tap_module_control_mode[k] != TapModuleControl::fixed;
  };
  return outage.units.empty() && std::ranges::none_of(outage.branches, changes_buses);
}

/// By how much the voltages turn in the linear network. Nothing where the grid may fall apart, or starts anew.
std::optional<arma::vec> OutagePowerFlow::turn_whole_grid(const Outage& outage) const {
  if (starts_anew()) return std::nullopt;
  // Parts with a slack bus each are not seen to fall apart, but share their own slack power, and may be a bus alone
  // that nobody asks for.
  const bool has_slack_buses =
      std::ranges::any_of(step_.network.islands, [](const auto& i) { return i.references.n_elem > 1; });
  if (has_slack_buses && (step_.options.distributed_slack || step_.options.ignore_single_node_islands)) {
    return std::nullopt;
  }
  const NetworkOutage rest(step_.network, outage.branches);
  if (!rest.is_accurate() || !rest.parts.empty()) return std::nullopt;
  return rest.transfer_angles() * arma::real(step_.results.Sf.elem(rest.branches)) / step_.nc.Sbase;
}

/// Where set points are out of reach it depends on the start which device misses its own, and by how much: an outage
/// then starts as its power flow does. Others start from the intact grid.
bool OutagePowerFlow::starts_anew() const {
  return !step_.results.converged || is_linear(step_.options.solver_type) ||
         needs_device_equations(step_.nc, step_.options);
}

/// Who finds nothing near the intact grid at once looks elsewhere, as a power flow of its own would.
NumericPowerFlowResults OutagePowerFlow::solve_rest(const std::optional<arma::vec>& turn) const {
  const std::vector<NumericalCircuit>* islands = is_blocked_ && !islands_->empty() ? &*islands_ : nullptr;
  if (!starts_anew()) {
    arma::cx_vec V = start_from(nc_, step_.results.V);
    if (turn) V %= arma::exp(arma::cx_vec(arma::zeros(turn->n_elem), *turn));
    PowerFlowOptions near = step_.options;
    near.retry_with_other_methods = false;
    NumericPowerFlowResults results = multi_island_pf_nc(nc_, near, V, {}, islands);
    if (results.converged && !has_collapsed(results.V)) return results;
  }
  return multi_island_pf_nc(nc_, step_.options, {}, {}, islands);
}

}  // namespace zelk
