#include "engine/simulations/contingencies/outage_power_flow.hpp"

#include <algorithm>

#include "engine/compiler/field_operations.hpp"
#include "engine/compiler/start_voltages.hpp"
#include "engine/simulations/contingencies/network_outage.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/odd_place.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "engine/simulations/power_flow/remote_regulation.hpp"

namespace zelk {

namespace {

/// Takes away what rounding leaves on blocked branches.
void clear(NumericPowerFlowResults& results, const arma::uvec& failed) {
  for_each_series<PowerFlowResults>([&](const auto& series) {
    if (series.family == &CircuitSizes::nbr) (results.*series.of_step).elem(failed).zeros();
  });
}

}  // namespace

NumericPowerFlowResults OutagePowerFlow::solve(const Outage& outage) {
  changed_.emplace();
  compiled_.reset();
  known_islands_ = nullptr;
  if (!changes_branches_alone(outage)) {
    compiled_ = compile_without(step_.compiler, outage);
    return solve_rest({});
  }
  if (!nc_) nc_ = std::make_unique<NumericalCircuit>(step_.nc);
  const auto turn = turn_whole_grid(outage);
  // Whoever regulates another bus looks for the way there, which a blocked branch must not seem to be.
  if (!turn || regulates_another(step_.nc)) {
    nc_->share_structure(nullptr);
    for (const arma::uword k : outage.branches) changed_->set(nc_->passive_branch_data.active[k], 0);
    return solve_rest(turn);
  }
  nc_->share_structure(whole_);
  block(outage.branches);
  if (!islands_->empty()) known_islands_ = &*islands_;
  NumericPowerFlowResults results = solve_rest(turn);
  clear(results, outage.branches);
  return results;
}

/// Behind so much impedance and such taps the branches admit nothing, whatever shunts they have. But they keep their
/// places in all matrices: those of one outage have the pattern of those of the next, and orderings serve them all.
void OutagePowerFlow::block(const arma::uvec& failed) {
  constexpr double no_way = 1e20;
  if (!islands_) cut_islands();
  const auto block_in = [&](PassiveBranchData& branches) {
    for (const arma::uword k : failed) {
      const arma::sword i = position_among(branches.original_idx, static_cast<arma::sword>(k));
      if (i < 0) continue;
      for (arma::vec* column : {&branches.R, &branches.X, &branches.virtual_tap_f, &branches.virtual_tap_t}) {
        changed_->set((*column)[i], no_way);
      }
    }
  };
  block_in(nc_->passive_branch_data);
  for (NumericalCircuit& island : *islands_) block_in(island.passive_branch_data);
}

/// Keeps the islands of the intact grid, unless it has thousands of dead buses.
void OutagePowerFlow::cut_islands() {
  constexpr std::size_t few = 100;
  islands_.emplace();
  Logger known;
  for (const NumericalCircuit& island : step_.nc.islands(known, step_.options.ignore_single_node_islands, false)) {
    if (islands_->size() == few) return islands_->clear();
    islands_->push_back(island);
  }
}

/// The DC power flow keeps the magnitudes that it starts from, and those depend on the taps that are left. So do the
/// solutions of others that start anew. A tap that regulates takes the set point of a bus with it.
bool OutagePowerFlow::changes_branches_alone(const Outage& outage) const {
  if (step_.options.solver_type == SolverType::DC) return false;
  const PassiveBranchData& branches = step_.nc.passive_branch_data;
  const std::vector<StartTap> start = starts_anew() ? find_start_taps(branches) : std::vector<StartTap>();
  const auto changes_buses = [&](arma::uword k) {
    const bool opens = branches.active[k] && branches.is_closed_switch(k);
    const auto depends_on_it = [&](const StartTap& tap) { return tap.is_disputed && std::cmp_equal(tap.branch, k); };
    return opens || std::ranges::any_of(start, depends_on_it) ||
           step_.nc.active_branch_data.tap_module_control_mode[k] != TapModuleControl::fixed;
  };
  return outage.units.empty() && std::ranges::none_of(outage.branches, changes_buses);
}

/// By how much the voltages turn in the linear network. Nothing where the grid may fall apart, or starts anew.
std::optional<arma::vec> OutagePowerFlow::turn_whole_grid(const Outage& outage) const {
  if (starts_anew()) return std::nullopt;
  // Parts with a slack bus each are not seen to fall apart, but share their own slack power, and may be a bus alone
  // that nobody asks for.
  const PassiveBranchData& branches = step_.nc.passive_branch_data;
  const auto joins_slack_buses = [&](arma::uword k) {
    const auto is_slack = [&](arma::sword bus) { return step_.network.types[bus] == BusMode::Slack; };
    return branches.active[k] && is_slack(branches.F[k]) && is_slack(branches.T[k]);
  };
  const bool has_slack_buses =
      std::ranges::any_of(step_.network.islands, [](const auto& i) { return i.references.n_elem > 1; }) ||
      std::ranges::any_of(outage.branches, joins_slack_buses);
  if (has_slack_buses && (step_.options.distributed_slack || step_.options.ignore_single_node_islands)) {
    return std::nullopt;
  }
  const NetworkOutage rest(step_.network, outage.branches);
  if (!rest.is_accurate() || !rest.parts.empty()) return std::nullopt;
  return rest.transfer_angles() * arma::real(step_.results.Sf.elem(rest.branches)) / step_.nc.Sbase;
}

/// Beside converters and taps it depends on the start which device misses a set point that is out of reach, and by how
/// much: an outage then starts as its power flow does. Others start from the intact grid.
bool OutagePowerFlow::starts_anew() const {
  return !step_.results.converged || is_linear(step_.options.solver_type) || has_regulating_devices();
}

bool OutagePowerFlow::has_regulating_devices() const {
  return step_.nc.vsc_data.nelm > 0 || has_regulating_taps(step_.nc, step_.options);
}

/// Who finds nothing near the intact grid at once looks elsewhere, as a power flow of its own would.
NumericPowerFlowResults OutagePowerFlow::solve_rest(const std::optional<arma::vec>& turn) const {
  if (!starts_anew()) {
    arma::cx_vec V = start_from(circuit(), step_.results.V);
    if (turn) V %= arma::exp(arma::cx_vec(arma::zeros(turn->n_elem), *turn));
    NumericPowerFlowResults results =
        multi_island_pf_nc(circuit(), step_.options, V, {}, {known_islands_, &step_.results.V});
    if (results.converged && !has_collapsed(circuit().bus_data, results.V)) return results;
  }
  // Where all methods have failed in the intact grid, one finds every outage that gives it a solution. It does so from
  // the usual start, unless converters or taps have to rest first.
  PowerFlowOptions anew = step_.options;
  SimilarCircuit similar{known_islands_};
  if (!step_.results.converged) {
    anew.retry_with_other_methods = false;
    if (!has_regulating_devices()) similar.V = &circuit().bus_data.Vbus;
  }
  return multi_island_pf_nc(circuit(), anew, {}, {}, similar);
}

bool OutagePowerFlow::can_shed(const arma::vec& power, const NumericPowerFlowResults& solved) const {
  const arma::cx_vec S = circuit().get_power_injections_pu() - power / circuit().Sbase;
  const NumericPowerFlowResults results =
      multi_island_pf_nc(circuit(), step_.options, start_from(circuit(), solved.V), S, {known_islands_, &solved.V});
  return results.converged && !has_collapsed(circuit().bus_data, results.V);
}

}  // namespace zelk
