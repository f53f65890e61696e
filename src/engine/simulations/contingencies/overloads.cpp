/*
 * Compares flows with ratings, writes a report row for each overload found and tries to relieve
 * some of them by shedding power at buses. `judge` first writes the rows of a contingency and
 * notes the position of those worth relieving. `relieve` then takes them in small groups, gets
 * sensitivities, lets `find_relief` choose the buses, has the outcome checked if there is a check,
 * and rewrites the rows in place. Rows must therefore keep their positions in the report until
 * `judge` returns.
 */
#include "engine/simulations/contingencies/overloads.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "engine/compiler/branch_data.hpp"
#include "engine/simulations/contingencies/contingency_options.hpp"

namespace zelk {

namespace {

constexpr double no_answer = 99999.999;  // Promise: MW
constexpr double rounding = 1e-9;        // of sensitivities, and of flows per unit of their ratings

/// A bus that can shed power.
struct Helper {
  arma::uword bus;
  std::complex<double> effect;  // what each MW takes off the flow: along it and across
  double power;                 // MW that it can shed

  /// MW that bring the size of a flow down to a rating, or else as near to it as they can.
  double needed(std::complex<double> flow, double rating) const {
    // Solves |flow - power * effect| = rating for the smaller root. With a flow of 120, a rating
    // of 100 and an effect of 0.5, the slope is 60 and the rest 3600 - 0.25 * 4400 = 2500, so the
    // result is (60 - 50) / 0.25 = 40 MW. The effect must not be zero, which `choose` ensures.
    const double slope = (std::conj(effect) * flow).real();
    const double rest = slope * slope - std::norm(effect) * (std::norm(flow) - rating * rating);
    // A negative rest means that the part across the flow keeps it above the rating. Taking zero
    // instead gives the power at which the flow is smallest.
    return (slope - std::sqrt(std::max(rest, 0.0))) / std::norm(effect);
  }
};

/// The most effective ones first, at most `count` of them; all if it is negative.
std::vector<Helper> choose(std::vector<Helper> helpers, int count) {
  constexpr double smallest_effect = 0.001;
  // Drops buses that would raise the flow by shedding, and, as the comparison is negated, those
  // whose effect is NaN.
  std::erase_if(helpers, [](const Helper& helper) { return !(helper.effect.real() > smallest_effect); });
  // Effects that differ by numerical noise must tie, or the choice of buses would depend on it:
  // 0.3 and 0.3000000001 both become 300000000.
  const auto usefulness = [](const Helper& helper) { return std::round(helper.effect.real() / rounding); };
  std::ranges::stable_sort(helpers, std::greater(), usefulness);  // equals stay in the order of the grid
  if (count >= 0 && helpers.size() > static_cast<std::size_t>(count)) helpers.resize(count);
  return helpers;
}

}  // namespace

// The size is the apparent power and the sign that of the active power: -3 + 4i becomes -5.
arma::vec directed(const arma::cx_vec& S) {
  arma::vec size = arma::abs(S);
  for (std::size_t k = 0; k < S.n_elem; ++k) size[k] = std::copysign(size[k], S[k].real());
  return size;
}

// The buses come out in ascending order, which the stable sort in `choose` keeps among equally
// effective ones.
std::vector<Shed> find_able(const arma::vec& available) {
  std::vector<Shed> able;
  for (const arma::uword bus : arma::uvec(arma::find(available > 0.0))) able.push_back({bus, available[bus]});
  return able;
}

std::vector<Shed> find_relief(double flow, double rating, const arma::mat& sensitivity, const std::vector<Shed>& able,
                              int most_buses, double most_power) {
  std::vector<Helper> helpers;
  for (const auto& [bus, available] : able) {
    const std::complex<double> effect(sensitivity(bus, 0), sensitivity.n_cols > 1 ? sensitivity(bus, 1) : 0.0);
    // From here on the flow counts as positive, so for a negative one the effects change sign:
    // -0.5 on a flow of -120 is a relief of 0.5.
    helpers.push_back({bus, flow > 0.0 ? effect : -effect, available});
  }
  std::complex<double> left = std::abs(flow);
  std::vector<Shed> sheds;
  for (const Helper& helper : choose(std::move(helpers), most_buses)) {
    // For a flow already below the rating the needed power is negative and becomes zero. The
    // result then holds one bus that sheds nothing, which differs from the empty result for a
    // failure.
    const double power = std::max(0.0, std::min({helper.needed(left, rating), helper.power, most_power}));
    sheds.push_back({helper.bus, power});
    left -= helper.effect * power;
    most_power -= power;
    if (std::abs(left) <= rating * (1.0 + rounding)) return sheds;
  }
  // The buses ran out before the rating was reached, so partial relief is discarded.
  return {};
}

OverloadJudge OverloadJudge::of(const PassiveBranchData& branches, const ContingencyAnalysisOptions& options) {
  return {.monitored = branches.get_flagged_branch_indices(),
          .names = branches.names,
          .rates = branches.rates,
          .contingency_rates = branches.contingency_rates,
          .srap_ratings = branches.protection_rates,
          .contingency_dead_band = options.contingency_dead_band,
          .use_srap = options.use_srap,
          .srap_top_n = options.srap_top_n,
          .srap_max_power = options.srap_max_power,
          .srap_dead_band = options.srap_dead_band,
          .srap_rever_to_nominal_rating = options.srap_rever_to_nominal_rating};
}

ContingencyTableEntry OverloadJudge::describe(arma::uword m, double base_flow, double base_loading) const {
  ContingencyTableEntry row{.time_index = t, .t_prob = t_prob, .mon_idx = m, .base_name = names[m]};
  // Without area names the row has no areas. With them, `F`, `T` and `bus_area_indices` must be
  // set as well.
  if (!area_names.empty()) {
    row.area_from = area_names.at(bus_area_indices(F(m)));
    row.area_to = area_names.at(bus_area_indices(T(m)));
  }
  row.base_rating = rates(m);
  row.contingency_rating = contingency_rates(m);
  row.srap_rating = srap_ratings(m);
  row.base_flow = base_flow;
  row.base_loading = base_loading;
  // The verdict for an overload beyond all limits. `judge` overwrites it where a milder case
  // applies.
  row.msg_ov = "Overload not acceptable";
  row.msg_srap = "SRAP not applicable";
  return row;
}

void OverloadJudge::judge_base(const arma::vec& base_flow, ContingencyResultsReport& report) const {
  for (const auto m : monitored) {
    const double flow = std::abs(base_flow(m));
    // A flow of 100.00005 on a rating of 100 is no overload, as the factor brings it to just below
    // 100.
    if (!(as_solved * flow > rates(m))) continue;
    ContingencyTableEntry row = describe(m, flow, flow / (rates(m) + no_rating));
    row.contingency_name = "Base";
    report.add_entry(std::move(row));
  }
}

void OverloadJudge::judge(const Case& contingency, ContingencyResultsReport& report, arma::vec& srap_used_power) const {
  constexpr std::size_t relieved_at_once = 8;  // solving for several is faster, but takes memory for each
  std::vector<Overload> overloads;
  for (const auto m : monitored) {
    const double flow = std::abs(contingency.flow(m));
    const double before = std::abs(contingency.base_flow(m));
    const double loading = as_solved * std::abs(contingency.loading(m));
    const double rise = as_solved * flow / (before + no_rating) - 1.0;
    // An overload counts if the contingency makes it worse: from 80 to 100 the rise is about 0.25.
    // A negative dead band acts as zero, so a flow that falls from 120 to 110 gets no row even
    // above its rating.
    if (!(rise > std::max(0.0, contingency_dead_band)) || !(loading > 1.0)) continue;

    ContingencyTableEntry row = describe(m, before, std::abs(contingency.base_loading(m)));
    row.con_group_idx = contingency.position;
    row.contingency_name = contingency.name;
    row.post_contingency_flow = flow;
    row.post_contingency_loading = std::abs(contingency.loading(m));

    const double rate = rates(m) + no_rating;
    const double srap_limit = srap_ratings(m) / rate;
    // With a rate of 100, an SRAP rating of 140 and a dead band of 10 percent, the limits are
    // about 1.4 and 1.5. A loading of 1.45 is still tried but keeps the messages of an overload
    // that is not acceptable.
    const double dead_band_limit = srap_dead_band / 100.0 + srap_limit;
    bool tries_srap = false;
    if (loading <= contingency_rates(m) / rate) {
      row.msg_ov = "Overload acceptable";
      row.msg_srap = "SRAP not needed";
    } else if (loading <= srap_limit) {
      row.msg_srap = "SRAP applicable";
      tries_srap = true;
    } else if (loading <= dead_band_limit) {
      tries_srap = true;
    } else if (!(loading > dead_band_limit)) {
      row.msg_ov = row.msg_srap = "Error";
      row.srap_power = no_answer;
    }
    row.post_srap_flow = flow;
    row.post_srap_loading = flow / rate;
    // The size of the report is the position of the row that the next line appends, so the order
    // of the two matters.
    if (tries_srap && use_srap && contingency.sensitivity) overloads.push_back({report.size(), m});
    report.add_entry(std::move(row));
  }
  for (const auto some : overloads | std::views::chunk(relieved_at_once)) {
    relieve(some, contingency, report, srap_used_power);
  }
}

void OverloadJudge::relieve(std::span<const Overload> overloads, const Case& contingency,
                            ContingencyResultsReport& report, arma::vec& srap_used_power) const {
  arma::uvec branches(overloads.size());
  std::ranges::transform(overloads, branches.begin(), &Overload::branch);
  const arma::mat sensitivity = contingency.sensitivity(branches);
  // Twice as many columns as branches mean that the second half holds the effects across. For
  // three branches, branch 1 then uses columns 1 and 4.
  const bool has_across = sensitivity.n_cols > branches.n_elem;
  const std::vector<Shed> able = find_able(contingency.available_power);

  struct Relief {
    std::size_t row;
    double power;  // that the flow falls by
  };
  std::vector<Relief> reliefs;
  arma::mat shed(contingency.available_power.n_elem, branches.n_elem, arma::fill::zeros);  // a column for each relief
  for (arma::uword i = 0; i < branches.n_elem; ++i) {
    const double flow = contingency.flow(branches[i]);
    const double target = (srap_rever_to_nominal_rating ? rates : contingency_rates)(branches[i]);
    const arma::uvec columns = has_across ? arma::uvec{i, branches.n_elem + i} : arma::uvec{i};
    const auto sheds = find_relief(flow, target, sensitivity.cols(columns), able, srap_top_n, srap_max_power);
    if (sheds.empty()) continue;
    // Columns are filled by the count of reliefs so far, not by branch, so that branches without
    // relief leave no gaps. The relief must be appended after this.
    for (const auto& [bus, power] : sheds) shed(bus, reliefs.size()) = power;
    // The fall of the flow, not the power shed: a flow of 130 brought down to 100 gives 30, even
    // if the buses shed 65 MW for it.
    reliefs.push_back({overloads[i].row, static_cast<float>(std::abs(std::abs(flow) - target))});
  }
  if (reliefs.empty()) return;

  shed.resize(shed.n_rows, reliefs.size());
  std::vector<bool> has_solution(reliefs.size(), true);
  if (contingency.can_shed) has_solution = contingency.can_shed(shed);
  for (std::size_t i = 0; i < reliefs.size(); ++i) {
    if (!has_solution[i]) continue;
    const Relief& relief = reliefs[i];
    ContingencyTableEntry& row = report.entries[relief.row];
    row.solved_by_srap = true;
    row.srap_power = relief.power;
    row.post_srap_flow = std::max(0.0, row.post_contingency_flow.real() - relief.power);
    row.post_srap_loading = row.post_srap_flow.real() / (row.base_rating + no_rating);
    // Rows within the dead band lack this message: they are marked as solved but stay not
    // acceptable.
    if (row.msg_srap == "SRAP applicable") row.msg_ov = "Overload acceptable";
    // Each relief counts by itself, so a bus that helps two branches is added twice.
    srap_used_power += shed.col(i);
  }
}

// There are no flows to show, so the row names no branch and marks its verdicts as errors.
void OverloadJudge::report_unsolved(std::uint64_t position, const std::string& name,
                                    ContingencyResultsReport& report) const {
  ContingencyTableEntry row{.time_index = t, .t_prob = t_prob, .con_group_idx = position, .contingency_name = name};
  row.msg_ov = row.msg_srap = "Error";
  row.srap_power = no_answer;
  report.add_entry(std::move(row));
}

}  // namespace zelk
