// After contingency c, with the factors M, O_H and O_V of multi_contingencies.hpp:
//
//     flow_c = flow + M flow_C + O_H p_H + O_V p_V
//     -rate <= flow_c + pos - neg <= rate              at the cost of the branch's overload for pos + neg
//
// HVDC lines and converters that are left keep their power, even where they follow the angles.
// See O. Alsaç and B. Stott, "Optimal Load Flow with Steady-State Security", 1974.

#include "engine/simulations/opf/linear/contingency_limits.hpp"

#include "engine/core/format.hpp"
#include "engine/devices/branch.hpp"
#include "engine/simulations/contingencies/linear_outages.hpp"

namespace zelk {

namespace {

// Keeps branch flows within their ratings after contingencies by adding rows to a dispatch model
// as solutions break them. The constructor settles which contingencies count, and add_step stores
// their factors with the ratings and costs of a time step. After a solve, add_broken works out the
// flows after the contingencies as numbers and has add_limit write rows for those beyond a rating.
// The caller solves again until it returns 0, and find_overloads then reads the slack that was
// paid for. Steps must be added in the order of the variables given to add_broken, as one index t
// serves both.
arma::vec values(const LpAtoms& atoms, const LpResult& solution) {
  arma::vec values(atoms.size());
  for (std::size_t i = 0; i < atoms.size(); ++i) values[i] = atoms[i].eval(solution);
  return values;
}

/// Adds what row `branch` of the factors makes of the devices' flows.
void add_row(LpExp& flow, const arma::sp_mat& factors, const arma::uvec& devices, const LpAtoms& flows,
             std::size_t branch) {
  for (std::size_t k = 0; k < factors.n_cols; ++k) {
    const double factor = factors(branch, k);
    // Column k belongs to device devices[k], not to device k.
    if (factor != 0.0) LpAtom::addAtomToExp(flow, flows[devices[k]], factor);
  }
}

/// Whether the flow of a branch follows the outage, however little the solution at hand has on what fails.
bool is_touched(const LinearMultiContingency& outage, std::size_t branch) {
  const auto has_factor = [&](const arma::sp_mat& factors) {
    // The check of n_cols comes first, as a matrix without columns has no row to read.
    return factors.n_cols > 0 && arma::any(arma::rowvec(factors.row(branch)));
  };
  return has_factor(outage.mlodf_factors) || has_factor(outage.hvdc_odf) || has_factor(outage.vsc_odf);
}

/// AC areas and DC grids by themselves. Those that have their voltage from a converter have their reference there.
NumericalCircuit circuit_of_areas(const NumericalCircuit& nc) {
  NumericalCircuit areas = part_at_converters(nc);
  for (std::size_t i = 0; i < areas.bus_data.nbus; ++i) {
    if (stands_still(areas.bus_data, i)) areas.bus_data.bus_types[i] = BusMode::Slack;
  }
  return areas;
}

}  // namespace

ContingencyLimits::ContingencyLimits(const MultiCircuit& grid, const OptimalPowerFlowOptions& options)
    : threshold_(options.lodf_threshold) {
  // contingencies_ stays empty then, so add_step stores nothing and add_broken, with no steps to
  // walk through, returns 0.
  if (!options.consider_contingencies) return;
  contingencies_.emplace(grid, options.contingency_groups_used.value_or(grid.contingency_groups));
  for (std::size_t c = 0; c < contingencies_->contingency_indices_list.size(); ++c) {
    if (contingencies_->contingency_indices_list[c]->bus_contingency_indices.empty()) continue;
    contingencies_->logger.add_warning("What a contingency does to generators and loads is left out of the dispatch",
                                       contingencies_->contingency_groups_used[c]->name);
  }
  if (!contingencies_->contingency_groups_used.empty()) return;
  contingencies_->logger.add_warning("There are no contingencies to consider: the dispatch is the cheapest one");
}

void ContingencyLimits::add_step(const OpfStep& step) {
  if (!contingencies_ || contingencies_->contingency_groups_used.empty()) return;
  auto network = std::make_shared<const LinearAnalysis>(circuit_of_areas(step.nc), false, true);
  // Steps with the same network share their factors. The comparison reaches back to the last
  // computed network alone: networks A, A, B, A are computed three times.
  if (!network_ || !(network->network() == network_->network())) {
    contingencies_->compute(*network, threshold_, threshold_);
    // Has to follow compute, as the move leaves `network` null.
    network_ = std::move(network);
  }
  const PassiveBranchData& branches = step.nc.passive_branch_data;
  steps_.push_back({.t_idx = static_cast<std::uint64_t>(step.nc.t_idx),
                    .factors = contingencies_->multi_contingencies,
                    .rates = branches.rates / step.nc.Sbase,
                    .overload_cost = step.hours * branches.overload_cost,
                    .Sbase = step.nc.Sbase});
}

// Writes the flow with variables, so the dispatch can answer by moving the branch's own flow or
// that of the devices that fail. The names stay unique because has_limit_ admits each triple of
// step, contingency and branch once.
ContingencyLimits::Limit ContingencyLimits::add_limit(std::size_t t, std::size_t contingency, std::size_t branch,
                                                      const LinearOpfVars& vars, LpModel& model,
                                                      LpExp& objective) const {
  const Step& step = steps_[t];
  const LinearMultiContingency& factors = *step.factors[contingency];
  LpExp flow = vars.branch_vars.flows[branch];
  add_row(flow, factors.mlodf_factors, factors.branch_indices, vars.branch_vars.flows, branch);
  add_row(flow, factors.hvdc_odf, factors.hvdc_indices, vars.hvdc_vars.flows, branch);
  add_row(flow, factors.vsc_odf, factors.vsc_indices, vars.vsc_vars.flows, branch);

  const std::string suffix = zelk::format("{}_{}_{}", t, branch, contingency);
  Limit limit{t, contingency, branch, model.add_var("br_cst_flow_pos_sl_" + suffix, 0.0),
              model.add_var("br_cst_flow_neg_sl_" + suffix, 0.0)};
  // neg takes what exceeds the rating upwards, pos what exceeds it downwards. At a rate of 1.0, a
  // flow of 1.2 needs neg = 0.2 and one of -1.2 needs pos = 0.2.
  flow += LpExp(limit.pos) - limit.neg;
  model.add_cst(flow <= step.rates[branch], "br_cst_flow_upper_lim_" + suffix);
  // The row above needs its own copy of the flow, so the move has to wait for this last use.
  model.add_cst(std::move(flow) >= -step.rates[branch], "br_cst_flow_lower_lim_" + suffix);
  // A slack of 0.2 for 2 hours at a cost of 50 adds 2 * 50 * 0.2 = 20.
  objective += step.overload_cost[branch] * (limit.pos + limit.neg);
  return limit;
}

std::size_t ContingencyLimits::add_broken(const LpResult& solution, const std::vector<LinearOpfVars>& steps,
                                          LpModel& model, LpExp& objective) {
  const std::size_t before = limits_.size();
  for (std::size_t t = 0; t < steps_.size(); ++t) {
    const Step& step = steps_[t];
    const LinearOpfVars& vars = steps[t];
    const arma::vec flows = values(vars.branch_vars.flows, solution);
    const arma::vec hvdc = values(vars.hvdc_vars.flows, solution);
    const arma::vec vsc = values(vars.vsc_vars.flows, solution);
    for (std::size_t c = 0; c < step.factors.size(); ++c) {
      const arma::vec after = step.factors[c]->get_contingency_flows(flows, hvdc, vsc);
      for (std::size_t k = 0; k < after.n_elem; ++k) {
        // The stored rate is per unit and unlimited_rate is not, so it is scaled back first.
        const bool is_limited = step.rates[k] * step.Sbase < unlimited_rate;
        // The noise keeps rounding in the solution from adding rows. is_touched comes last because
        // it copies rows of the factors. Where no factor acts, the limit would hold nothing but
        // the branch's own flow, which no answer to this outage could change.
        if (!is_limited || std::abs(after[k]) <= step.rates[k] + power_noise || !is_touched(*step.factors[c], k))
          continue;
        // A limit whose slack was paid for still looks broken here. emplace refuses it the second
        // time; otherwise the count might never reach 0.
        if (has_limit_.emplace(t, c, k).second) limits_.push_back(add_limit(t, c, k, vars, model, objective));
      }
    }
  }
  return limits_.size() - before;
}

// Needs a solution of the model that already holds these limits, as it reads both slacks of each.
std::vector<Overload> ContingencyLimits::find_overloads(const LpResult& solution) const {
  std::vector<Overload> overloads;
  for (const Limit& limit : limits_) {
    const double power = solution.getPrimal(*limit.pos) + solution.getPrimal(*limit.neg);
    const Step& step = steps_[limit.t];
    // The noise is compared per unit, the result is in MW: 0.05 at an Sbase of 100 gives 5. t_idx
    // replaces the position in steps_ with the index in the grid.
    if (power > power_noise) overloads.push_back({limit.contingency, limit.branch, step.t_idx, power * step.Sbase});
  }
  return overloads;
}

}  // namespace zelk
