/*
 * Turns contingency groups into sparse factors that give the flows after an outage from those
 * before it. The constructor finds what each group takes out, `compute` makes the factors for
 * failed branches, converters and injections, and the flow methods then only multiply and add.
 * Groups, indices and factors are listed in the same order, so a position in one holds in the
 * others once `compute` has run.
 */
#include "engine/simulations/contingencies/multi_contingencies.hpp"

#include <algorithm>

#include "engine/core/interrupt.hpp"

namespace zelk {

// What groups touch

namespace {

/// The bus of an injection, or -1.
arma::sword find_bus(const NumericalCircuit& circuit, const DevicePosition& device) {
  // Kinds without a case, such as HVDC lines and converters, give -1 and so stay out of the bus
  // list.
  switch (device.kind) {
    case DeviceKindCode::Generator:
      return circuit.generator_data.bus_idx[device.position];
    case DeviceKindCode::Battery:
      return circuit.battery_data.bus_idx[device.position];
    case DeviceKindCode::Load:
      return circuit.load_data.bus_idx[device.position];
    case DeviceKindCode::Shunt:
      return circuit.shunt_data.bus_idx[device.position];
    default:
      return -1;
  }
}

}  // namespace

// Buses and factors are filled in pairs, so entry i of one belongs to entry i of the other. A bus
// appears once for each affected unit and may therefore be repeated. HVDC lines and converters are
// listed only when they are off.
ContingencyIndices::ContingencyIndices(const Outage& outage, const NumericalCircuit& circuit)
    : branch_contingency_indices(outage.branches) {
  std::vector<arma::uword> hvdc, vsc, bus;
  std::vector<double> factor;
  for (const DeviceLoss& unit : outage.units) {
    const auto position = static_cast<arma::uword>(unit.device.position);
    if (unit.is_off && unit.device.kind == DeviceKindCode::Hvdc) hvdc.push_back(position);
    if (unit.is_off && unit.device.kind == DeviceKindCode::Vsc) vsc.push_back(position);
    if (const arma::sword own = find_bus(circuit, unit.device); own >= 0) {
      bus.push_back(own);
      factor.push_back(unit.is_off ? 1.0 : unit.remaining);
    }
  }
  hvdc_contingency_indices = hvdc;
  vsc_contingency_indices = vsc;
  bus_contingency_indices = bus;
  injections_factors = factor;
}

LinearMultiContingencies::LinearMultiContingencies(const MultiCircuit& grid, const DeviceList<ContingencyGroup>& groups)
    : contingency_group_dict(events_by_group(grid)) {
  // Without a snapshot to compile, only the events by group are known and the lists stay empty.
  if (grid.nt == 0) return;
  Logger of_step;
  const NumericalCircuit circuit = compile(grid, of_step);
  for (const Outage& outage : find_outages(grid, groups, circuit, logger)) {
    contingency_groups_used.push_back(outage.group);
    contingency_indices_list.push_back(std::make_shared<ContingencyIndices>(outage, circuit));
  }
}

// Looked up by `idtag`; an unknown group gives no events.
Events LinearMultiContingencies::query_group(const ContingencyGroup& group) const {
  const auto entry = contingency_group_dict.find(group.idtag);
  return entry == contingency_group_dict.end() ? Events() : entry->second;
}

std::vector<std::string> LinearMultiContingencies::get_contingency_group_names() const {
  std::vector<std::string> names;
  for (const auto& group : contingency_groups_used) names.push_back(group->name);
  return names;
}

// Needs `compute` first, as it reads the finished factors. For groups that take out branches {5},
// {2, 3} and {7} it returns branches 5, 7 and positions 0, 2. Only branches are counted, so a
// group that also takes out a generator is included.
std::pair<arma::uvec, arma::uvec> LinearMultiContingencies::get_single_con_branch_idx() const {
  std::vector<arma::uword> branches, groups;
  for (std::size_t k = 0; k < multi_contingencies.size(); ++k) {
    const arma::uvec& out = multi_contingencies[k]->branch_indices;
    if (out.n_elem != 1) continue;
    branches.push_back(out[0]);
    groups.push_back(k);
  }
  return {branches, groups};
}

// Factors

namespace {

// A factor equal to the threshold is dropped too: with 0.01, -0.01 becomes zero and -0.02 stays.
arma::sp_mat keep_above(arma::mat factors, double threshold) {
  factors.transform([threshold](double x) { return std::abs(x) <= threshold ? 0.0 : x; });
  return arma::sp_mat(factors);
}

/// M, before small factors are left out.
arma::mat multi_outage_factors(const LinearAnalysis& lin, const arma::uvec& out) {
  constexpr double singular = 1e-9;
  arma::mat factors = lin.lodf_columns(out);
  if (out.n_elem > 1) {
    // Failed branches shift flow onto each other, so their flows f are first turned into x = f + L
    // x, with L the factors between them; hence the inverse of 1 - L. With factors 0.5 and 0.4 and
    // flows of 100 and 50 MW, x is 156.25 and 112.5: 100 + 0.5 · 112.5 = 156.25 and 50 + 0.4 ·
    // 156.25 = 112.5.
    arma::mat others = -factors.rows(out);
    // The factor of a branch on itself has no part in this and is overwritten.
    others.diag().ones();
    arma::mat inverse;
    const bool is_regular = arma::rcond(others) >= singular && arma::inv(inverse, others);
    // Two branches that are the only links between two areas have a factor of 1 on each other. The
    // rows are then 1, -1 and -1, 1, which have no inverse, and the pseudoinverse takes its place.
    if (!is_regular) inverse = arma::pinv(others, singular * arma::norm(others, 2));
    factors *= inverse;
  }
  // A branch that is out carries nothing, whatever rounding has left.
  for (std::size_t i = out.n_elem; i-- > 0;) {
    // With -1 in its own column the flow becomes f - f = 0. As each pass clears the row first, a
    // branch listed twice keeps a single -1 and is not subtracted twice.
    factors.row(out[i]).zeros();
    factors(out[i], i) = -1.0;
  }
  return factors;
}

}  // namespace

// Drops earlier factors first, so it can be called again with other thresholds.
void LinearMultiContingencies::compute(const LinearAnalysis& lin, double ptdf_threshold, double lodf_threshold,
                                       bool with_corrective_converter_df) {
  multi_contingencies.clear();
  const arma::mat hvdc_df = lin.HvdcDF();
  const arma::mat vsc_df = lin.VscDF();
  for (const auto& indices : contingency_indices_list) {
    check_interrupt();
    const arma::uvec& C = indices->branch_contingency_indices;
    const arma::uvec& B = indices->bus_contingency_indices;
    auto multi = std::make_shared<LinearMultiContingency>();
    multi->branch_indices = C;
    multi->hvdc_indices = indices->hvdc_contingency_indices;
    multi->vsc_indices = indices->vsc_contingency_indices;
    multi->bus_indices = B;
    multi->injections_factor = indices->injections_factors;
    // Must be set before `compensate` is called, which reads it. A threshold of 1 or more would
    // also remove the -1 of the failed branches.
    if (!C.is_empty()) multi->mlodf_factors = keep_above(multi_outage_factors(lin, C), lodf_threshold);
    // The same factors once the branches are out.
    const auto compensate = [&](const arma::mat& factors) -> arma::mat {
      // What a factor puts on the failed branches moves on to the others. With 0.2 on a branch,
      // 0.5 on the failed one and 0.4 between them, it becomes 0.2 + 0.4 · 0.5 = 0.4.
      return C.is_empty() ? factors : factors + multi->mlodf_factors * arma::mat(factors.rows(C));
    };
    if (!B.is_empty()) {
      // Small factors are left out before the correction here, but after it for the converters
      // below.
      const arma::mat factors(keep_above(lin.ptdf_columns(B), ptdf_threshold));
      multi->compensated_ptdf_factors = arma::sp_mat(compensate(factors));
    }
    // Negative, as losing a line takes its effect away: a factor of 0.3 and 50 MW change the flow
    // by -15 MW. Made even when no line fails, because `get_alpha_n1` takes the number of branches
    // from its rows.
    multi->hvdc_odf = keep_above(compensate(-hvdc_df.cols(multi->hvdc_indices)), lodf_threshold);
    multi->vsc_odf = keep_above(compensate(-vsc_df.cols(multi->vsc_indices)), lodf_threshold);
    // These cover every converter and keep their sign, as they describe a change of set point and
    // not a loss.
    if (with_corrective_converter_df) {
      if (!vsc_df.is_empty()) multi->compensated_vsc_df = keep_above(compensate(vsc_df), lodf_threshold);
      if (!hvdc_df.is_empty()) multi->compensated_hvdc_df = keep_above(compensate(hvdc_df), lodf_threshold);
    }
    multi_contingencies.push_back(std::move(multi));
  }
}

// Flows

arma::vec LinearMultiContingency::get_contingency_flows(const arma::vec& base_flow,
                                                        const std::optional<arma::vec>& hvdc_flow,
                                                        const std::optional<arma::vec>& vsc_flow) const {
  arma::vec flows = base_flow;
  // A failed branch with 100 MW and a factor of 0.4 brings another from 30 to 70 MW.
  if (!branch_indices.is_empty()) flows += mlodf_factors * arma::vec(base_flow.elem(branch_indices));
  // Without the flows of the converters their loss is left out of the result.
  if (!hvdc_indices.is_empty() && hvdc_flow) flows += hvdc_odf * arma::vec(hvdc_flow->elem(hvdc_indices));
  if (!vsc_indices.is_empty() && vsc_flow) flows += vsc_odf * arma::vec(vsc_flow->elem(vsc_indices));
  return flows;
}

arma::vec LinearMultiContingency::get_contingency_flows2(const arma::vec& base_flow, const arma::vec& injections,
                                                         const std::optional<arma::vec>& hvdc_flow,
                                                         const std::optional<arma::vec>& vsc_flow) const {
  arma::vec flows = get_contingency_flows(base_flow, hvdc_flow, vsc_flow);
  if (bus_indices.is_empty()) return flows;
  arma::vec change = injections.elem(bus_indices) % injections_factor;
  for (std::size_t i = 0; i < bus_indices.n_elem; ++i) {
    // Only the first entry of a repeated bus counts: with buses 4, 7, 4 the third change is set to
    // zero.
    if (std::ranges::contains(bus_indices.begin(), bus_indices.begin() + i, bus_indices[i])) change[i] = 0.0;
  }
  return flows + compensated_ptdf_factors * change;
}

arma::vec LinearMultiContingency::get_alpha_n1(const arma::vec& dP, double dT) const {
  // Without failed buses `compensated_ptdf_factors` was not filled, so the product below must not
  // be reached.
  if (branch_indices.is_empty() || bus_indices.is_empty()) return arma::zeros(hvdc_odf.n_rows);  // a row a branch
  const arma::vec change = compensated_ptdf_factors * arma::vec(dP.elem(bus_indices));
  return mlodf_factors * arma::vec(change.elem(branch_indices)) / dT;
}

}  // namespace zelk
