#include "engine/simulations/contingencies/overloads.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

namespace zelk {

namespace {

constexpr double no_answer = 99999.999;

/// A bus that can change the flow on a branch.
struct Helper {
  arma::uword bus;
  double sensitivity;
  double power;
};

/// What the helpers change the flow by when each sheds all that it can, up to `most` together.
double largest_change(const std::vector<Helper>& helpers, double most) {
  double power = 0.0;
  double change = 0.0;
  for (const auto& [bus, sensitivity, available] : helpers) {
    if (power + available > most) return change + sensitivity * (most - power);
    change += sensitivity * available;
    power += available;
  }
  return change;
}

}  // namespace

/// Where the circle of all flows at these voltages, about `fixed`, meets the one of the rating about 0.
double AcFlow::active_excess(double rating) const {
  const double distance = std::abs(fixed);
  const double along =
      (rating * rating - std::norm(power) + 2.0 * (power * std::conj(fixed)).real()) / (2.0 * distance);
  const double across = std::sqrt(rating * rating - along * along);
  if (!(across >= 0.0)) return std::numeric_limits<double>::infinity();
  const std::complex<double> direction = fixed / distance;
  const std::complex<double> one = direction * std::complex(along, across);
  const std::complex<double> other = direction * std::complex(along, -across);
  const std::complex<double> relieved = std::abs(one - power) < std::abs(other - power) ? one : other;
  return std::copysign(1.0, power.real()) * (power - relieved).real();
}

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
    if (!(flow > rates(m))) continue;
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
  for (const auto m : monitored) {
    const double flow = contingency.flow(m);
    const double before = std::abs(contingency.base_flow(m));
    const double loading = std::abs(contingency.loading(m));
    const double rise = std::abs(flow) / (before + no_rating) - 1.0;
    if (!(rise > contingency_dead_band) || !(loading > 1.0) || !(before < std::abs(flow))) continue;

    ContingencyTableEntry row = describe(m);
    row.con_group_idx = contingency.position;
    row.contingency_name = contingency.name;
    row.base_flow = before;
    row.post_contingency_flow = std::abs(flow);
    row.base_loading = std::abs(contingency.base_loading(m));
    row.post_contingency_loading = loading;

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
    if (tries_srap && use_srap && contingency.sensitivity) {
      row.solved_by_srap = relieve(contingency, m, row.srap_power, srap_used_power);
      if (row.solved_by_srap && loading <= srap_limit) row.msg_ov = "Overload acceptable";
    }
    const double relief = row.msg_ov == "Error" ? 0.0 : row.srap_power;
    row.post_srap_flow = std::max(0.0, std::abs(flow) - relief);
    row.post_srap_loading = row.post_srap_flow.real() / rate;
    report.add_entry(std::move(row));
  }
}

/// Lets buses shed what brings the branch back to its rating, if they can. `relief` is what its flow falls by.
bool OverloadJudge::relieve(const Case& contingency, arma::uword branch, double& relief,
                            arma::vec& srap_used_power) const {
  constexpr double smallest_sensitivity = 0.001;
  const arma::vec sensitivity = contingency.sensitivity(branch);
  const double direction = contingency.flow(branch) > 0.0 ? 1.0 : -1.0;
  std::vector<Helper> helpers;
  for (arma::uword bus = 0; bus < sensitivity.n_elem; ++bus) {
    const double useful =
        std::round(direction * sensitivity[bus] * 1e9) / 1e9;  // rounding puts no bus before its equals
    const double lost = contingency.lost_power.is_empty() ? 0.0 : contingency.lost_power(bus);
    const double available = available_power(bus) - lost;
    if (useful > smallest_sensitivity && available > 0.0) helpers.push_back({bus, useful, available});
  }
  std::ranges::stable_sort(helpers, std::greater(), &Helper::sensitivity);
  if (srap_top_n >= 0 && helpers.size() > static_cast<std::size_t>(srap_top_n)) helpers.resize(srap_top_n);

  const double rating = srap_rever_to_nominal_rating ? rates(branch) : contingency_rates(branch);
  const double flow = std::abs(contingency.flow(branch));
  const double needed = contingency.ac_flow ? contingency.ac_flow(branch).active_excess(rating) : flow - rating;
  if (helpers.empty() || largest_change(helpers, srap_max_power) < needed) return false;
  double left = std::max(needed, 0.0);
  for (const auto& [bus, useful, available] : helpers) {
    const double power = std::min(available, left / useful);
    srap_used_power(bus) += power;
    left -= power * useful;
    if (!(left > 0.0)) break;
  }
  relief = static_cast<float>(std::abs(flow - rating));
  return true;
}

void OverloadJudge::report_unsolved(std::uint64_t position, const std::string& name,
                                    ContingencyResultsReport& report) const {
  ContingencyTableEntry row{.time_index = t, .t_prob = t_prob, .con_group_idx = position, .contingency_name = name};
  row.msg_ov = row.msg_srap = "Error";
  row.srap_power = no_answer;
  report.add_entry(std::move(row));
}

}  // namespace zelk
