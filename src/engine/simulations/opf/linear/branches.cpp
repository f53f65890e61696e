// The network. A branch carries what the angles at its ends ask for, as in the DC power flow:
//
//     flow = b (va_f - va_t - tau),   of direct current: b (vm_f - vm_t)
//     flow + flow_slack_pos - flow_slack_neg within ± rate      where its loading is monitored
//     sum of all that enters a bus = 0                          whose dual is the price of the bus
//
// With losses, which branch_losses.hpp keeps at k |flow|, half of them is drawn at each end. At its rating, a branch
// loses by that what it should: k = R rate. One that never reaches it, as the equivalent of another grid, has a k of at
// most R b.

#include <algorithm>
#include <cmath>
#include <complex>

#include "engine/compiler/reduced_matrices.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/branch.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

std::string name_of_branch(const MultiCircuit& grid, std::size_t i) {
  std::string name;
  for_each_device(grid.branch_lists(), [&](const auto& branch, std::size_t k) {
    if (k == i) name = branch.name;
  });
  return name;
}

const Meanings of_network{
    {"kirchhoff_", "the power balance of a bus", name_in(&Assets::buses), RowUnit::Power},
    {"island_bus_", "the angle of an isolated bus", name_in(&Assets::buses)},
    {"tap_ang_", "the angles of a phase shifter", name_of_branch},
};

/// The phase shift of a branch: fixed, or a variable where it controls the flow.
LpAtom phase_shift(OpfStep& step, std::size_t i) {
  const ActiveBranchData& controls = step.nc.active_branch_data;
  LpAtom tau = controls.tap_angle[i];
  if (controls.tap_phase_control_mode[i] == TapPhaseControl::Pf) {
    tau = step.add_var("tap_ang_", i, controls.tap_angle_min[i], controls.tap_angle_max[i]);
  }
  return step.vars.branch_vars.tap_angles[i] = tau;
}

void add_losses(OpfStep& step, std::size_t i, double b) {
  const PassiveBranchData& branches = step.nc.passive_branch_data;
  BranchVars& vars = step.vars.branch_vars;
  const double rate = branches.rates[i] < unlimited_rate ? step.per_unit(branches.rates[i]) : 1.0;
  const double k = branches.R[i] * std::min(rate, std::abs(b));
  if (k <= 0.0) return;  // a winding of several may have less than no resistance
  const LpVarPtr pos = step.add_var("z_flow_pos_", i, 0.0, lp_infinity);
  const LpVarPtr neg = step.add_var("z_flow_neg_", i, 0.0, lp_infinity);
  vars.z_pos[i] = pos;
  vars.z_neg[i] = neg;
  vars.z_row[i] = step.add_cst("z_flow_", i, vars.flows[i] - pos + neg == 0.0);
  const LpExp losses = k * (pos + neg);
  vars.losses[i] = losses;
  step.objective += losses;
  for (const arma::sword bus : {branches.F[i], branches.T[i]}) {
    step.balances[bus].addExp(losses, -0.5);
  }
}

void add_overload(OpfStep& step, std::size_t i) {
  const PassiveBranchData& branches = step.nc.passive_branch_data;
  BranchVars& vars = step.vars.branch_vars;
  const double rate = step.per_unit(branches.rates[i]);
  const LpVarPtr within = step.add_dependent_var("flow_", i, -rate, rate);
  const LpVarPtr pos = step.add_var("flow_slack_pos_", i, 0.0, lp_infinity);
  const LpVarPtr neg = step.add_var("flow_slack_neg_", i, 0.0, lp_infinity);
  vars.flow_slack_pos[i] = pos;
  vars.flow_slack_neg[i] = neg;
  step.add_cst("flow_limit_", i, vars.flows[i] + pos - neg - within == 0.0);
  LpExp cost = branches.overload_cost[i] * (pos + neg);
  step.objective += cost;
  vars.overload_cost[i] = std::move(cost);
}

}  // namespace

void add_branches(OpfStep& step) {
  const PassiveBranchData& branches = step.nc.passive_branch_data;
  BranchVars& vars = step.vars.branch_vars;
  const arma::vec b = compute_linear_susceptances(branches, step.nc.active_branch_data.tap_module);
  for (std::size_t i = 0; i < branches.nelm; ++i) {
    vars.rates[i] = branches.rates[i];
    if (!branches.active[i]) continue;
    const LpAtoms& potential = branches.dc[i] ? step.vars.bus_vars.vm : step.vars.bus_vars.va;
    LpExp flow = potential[branches.F[i]];
    flow -= potential[branches.T[i]];
    if (!branches.dc[i]) flow -= phase_shift(step, i);
    vars.flows[i] = b[i] * std::move(flow);
    step.add_transfer(branches.F[i], branches.T[i], vars.flows[i]);
    if (step.options.add_losses_approximation) add_losses(step, i, b[i]);
    if (branches.monitor_loading[i] && branches.rates[i] < unlimited_rate) add_overload(step, i);
  }
}

void add_nodal_balance(OpfStep& step) {
  const BusData& buses = step.nc.bus_data;
  BusVars& vars = step.vars.bus_vars;
  for (std::size_t bus = 0; bus < buses.nbus; ++bus) {
    if (!buses.active[bus]) continue;
    LpExp& balance = step.balances[bus];
    if (!balance.coefficients.empty()) {
      vars.kirchhoff[bus] = step.add_cst("kirchhoff_", bus, std::move(balance) == 0.0);
      continue;
    }
    const LpAtom& va = vars.va[bus];
    if (std::holds_alternative<LpVarPtr>(va.value)) step.add_cst("island_bus_", bus, va == 0.0);
    step.log.add_warning("bus isolated", zelk::format("{}@t={}", buses.names[bus], step.nc.t_idx),
                         balance.offset == 0.0 ? "" : zelk::format("{:f} MW", balance.offset * step.nc.Sbase));
  }
  for (const arma::uword bus : step.nc.get_simulation_indices().vd) {
    const auto* angle = std::get_if<LpVarPtr>(&vars.va[bus].value);
    const double given = std::arg(buses.Vbus[bus]);
    if (angle) step.model.set_var_bounds(**angle, given, given);
  }
}

}  // namespace zelk
