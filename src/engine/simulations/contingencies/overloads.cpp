#include "engine/simulations/contingencies/overloads.hpp"

#include <algorithm>
#include <cmath>

namespace zelk {

namespace {

constexpr double no_answer = 99999.999;
constexpr double rounding = 1e-9;  // of sensitivities, and of flows per unit of their ratings

/// Power flows are solved to a millionth: what is beyond a limit by less is at the limit.
constexpr double as_solved = 1.0 - 1e-6;

/// A bus that sheds power.
struct Helper {
  arma::uword bus;
  std::complex<double> effect;  // what each MW takes off the flow: along it and across
  double power;

  /// MW that bring the size of a flow down to a rating, or else as near to it as they can.
  double needed(std::complex<double> flow, double rating) const {
    const double slope = (std::conj(effect) * flow).real();
    const double rest = slope * slope - std::norm(effect) * (std::norm(flow) - rating * rating);
    return (slope - std::sqrt(std::max(rest, 0.0))) / std::norm(effect);
  }
};

/// Those that bring a flow down to a rating, one after the other, with what each sheds for it. None where all of them
/// can't, or where it takes more than `most` together.
std::vector<Helper> bring_down(std::complex<double> flow, double rating, std::vector<Helper> helpers, double most) {
  for (std::size_t i = 0; i < helpers.size(); ++i) {
    Helper& helper = helpers[i];
    helper.power = std::max(0.0, std::min({helper.needed(flow, rating), helper.power, most}));
    flow -= helper.effect * helper.power;
    most -= helper.power;
    if (std::abs(flow) > rating * (1.0 + rounding)) continue;
    helpers.resize(i + 1);
    return helpers;
  }
  return {};
}

/// What brings a branch back to its rating.
struct Relief {
  std::size_t row;  // of the branch, in the report
  double power;     // that its flow falls by
  std::vector<Helper> helpers;
};

/// The buses that have most effect, with what each sheds. None where that isn't enough.
std::vector<Helper> find_helpers(const OverloadJudge& judge, const OverloadJudge::Case& contingency, arma::uword branch,
                                 double rating) {
  constexpr double smallest_sensitivity = 0.001;
  const arma::mat sensitivity = contingency.sensitivity(branch);
  const double direction = contingency.flow(branch) > 0.0 ? 1.0 : -1.0;
  std::vector<Helper> helpers;
  for (arma::uword bus = 0; bus < sensitivity.n_rows; ++bus) {
    const double across = sensitivity.n_cols > 1 ? sensitivity(bus, 1) : 0.0;
    const std::complex<double> effect = direction * std::complex(sensitivity(bus, 0), across);
    const double lost = contingency.lost_power.is_empty() ? 0.0 : contingency.lost_power(bus);
    const double available = judge.available_power(bus) - lost;
    if (effect.real() > smallest_sensitivity && available > 0.0) helpers.push_back({bus, effect, available});
  }
  const auto usefulness = [](const Helper& helper) { return std::round(helper.effect.real() / rounding); };
  std::ranges::stable_sort(helpers, std::greater(), usefulness);  // equals stay in the order of the grid
  const int most = judge.srap_top_n;
  if (most >= 0 && helpers.size() > static_cast<std::size_t>(most)) helpers.resize(most);
  return bring_down(std::abs(contingency.flow(branch)), rating, std::move(helpers), judge.srap_max_power);
}

/// Whether the grid still has a solution then.
bool is_bearable(const Relief& relief, const OverloadJudge& judge, const OverloadJudge::Case& contingency) {
  if (!contingency.can_shed) return true;
  arma::vec shed(judge.available_power.n_elem, arma::fill::zeros);
  for (const Helper& helper : relief.helpers) shed(helper.bus) = helper.power;
  return contingency.can_shed(shed);
}

}  // namespace

ContingencyTableEntry OverloadJudge::describe(arma::uword m) const {
  ContingencyTableEntry row{.time_index = t, .t_prob = t_prob, .mon_idx = m, .base_name = names[m]};
  if (!area_names.empty()) {
    row.area_from = area_names.at(bus_area_indices(F(m)));
    row.area_to = area_names.at(bus_area_indices(T(m)));
  }
  row.base_rating = rates(m);
  row.contingency_rating = contingency_rates(m);
  row.srap_rating = srap_ratings(m);
  return row;
}

void OverloadJudge::judge_base(const arma::vec& base_flow, ContingencyResultsReport& report) const {
  for (const auto m : monitored) {
    const double flow = std::abs(base_flow(m));
    if (!(as_solved * flow > rates(m))) continue;
    ContingencyTableEntry row = describe(m);
    row.contingency_name = "Base";
    row.base_flow = flow;
    row.base_loading = flow / (rates(m) + no_rating);
    row.msg_ov = "Overload not acceptable";
    row.msg_srap = "SRAP not applicable";
    report.add_entry(std::move(row));
  }
}

void OverloadJudge::judge(const Case& contingency, ContingencyResultsReport& report, arma::vec& srap_used_power) const {
  std::vector<Relief> reliefs;
  for (const auto m : monitored) {
    const double flow = std::abs(contingency.flow(m));
    const double before = std::abs(contingency.base_flow(m));
    const double loading = as_solved * std::abs(contingency.loading(m));
    const double rise = as_solved * flow / (before + no_rating) - 1.0;
    if (!(rise > std::max(0.0, contingency_dead_band)) || !(loading > 1.0)) continue;

    ContingencyTableEntry row = describe(m);
    row.con_group_idx = contingency.position;
    row.contingency_name = contingency.name;
    row.base_flow = before;
    row.post_contingency_flow = flow;
    row.base_loading = std::abs(contingency.base_loading(m));
    row.post_contingency_loading = std::abs(contingency.loading(m));

    const double rate = rates(m) + no_rating;
    const double srap_limit = srap_ratings(m) / rate;
    const double dead_band_limit = srap_dead_band / 100.0 + srap_limit;
    bool tries_srap = false;
    row.msg_ov = "Overload not acceptable";
    row.msg_srap = "SRAP not applicable";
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
    if (tries_srap && use_srap && contingency.sensitivity) {
      const double target = srap_rever_to_nominal_rating ? rates(m) : contingency_rates(m);
      auto helpers = find_helpers(*this, contingency, m, target);
      const double relief = static_cast<float>(std::abs(flow - target));
      if (!helpers.empty()) reliefs.push_back({report.size(), relief, std::move(helpers)});
    }
    report.add_entry(std::move(row));
  }

  for (const Relief& relief : reliefs) {
    if (!is_bearable(relief, *this, contingency)) continue;
    ContingencyTableEntry& row = report.entries[relief.row];
    row.solved_by_srap = true;
    row.srap_power = relief.power;
    row.post_srap_flow = std::max(0.0, row.post_contingency_flow.real() - relief.power);
    row.post_srap_loading = row.post_srap_flow.real() / (row.base_rating + no_rating);
    if (row.msg_srap == "SRAP applicable") row.msg_ov = "Overload acceptable";
    for (const Helper& helper : relief.helpers) srap_used_power(helper.bus) += helper.power;
  }
}

void OverloadJudge::report_unsolved(std::uint64_t position, const std::string& name,
                                    ContingencyResultsReport& report) const {
  ContingencyTableEntry row{.time_index = t, .t_prob = t_prob, .con_group_idx = position, .contingency_name = name};
  row.msg_ov = row.msg_srap = "Error";
  row.srap_power = no_answer;
  report.add_entry(std::move(row));
}

}  // namespace zelk
