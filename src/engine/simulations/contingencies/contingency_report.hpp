#pragma once

#include <complex>
#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

namespace zelk {

/// A column of a report.
template <typename Entry, typename Value>
struct ReportColumn {
  const char* name;
  const char* header;  // in a table; those without one are not shown
  Value Entry::* value;
  const char* doc;
};

/// One branch in one contingency at one time step. Powers and ratings are in MW or MVA, loadings per unit of the
/// rating.
struct ContingencyTableEntry {
  std::uint64_t time_index = 0;
  double t_prob = 0.0;
  std::uint64_t mon_idx = 0;
  std::uint64_t con_group_idx = 0;
  std::string area_from;
  std::string area_to;
  std::string base_name;
  std::string contingency_name;
  double base_rating = 0.0;
  double contingency_rating = 0.0;
  double srap_rating = 0.0;
  std::complex<double> base_flow;
  std::complex<double> post_contingency_flow;
  std::complex<double> post_srap_flow;
  double base_loading = 0.0;
  double post_contingency_loading = 0.0;
  double post_srap_loading = 0.0;
  std::string msg_ov;
  std::string msg_srap;
  double srap_power = 0.0;
  bool solved_by_srap = false;

  /// What tables and Python show, a new one last: scripts make rows by the place of the values.
  static constexpr auto columns() {
    using E = ContingencyTableEntry;
    return std::tuple{
        ReportColumn{"time_index", "Time idx", &E::time_index, "Position of the time step."},
        ReportColumn{"t_prob", "Probability cluster", &E::t_prob, "Probability of the time step."},
        ReportColumn{"mon_idx", nullptr, &E::mon_idx, "Position of the monitored branch."},
        ReportColumn{"con_group_idx", nullptr, &E::con_group_idx,
                     "Position of the contingency group among the active ones. Where groups are inactive, this is not "
                     "its place in `grid.contingency_groups`."},
        ReportColumn{"area_from", "Area 1", &E::area_from, "Area at the branch's from end."},
        ReportColumn{"area_to", "Area 2", &E::area_to, "Area at the branch's to end."},
        ReportColumn{"base_name", "Monitored", &E::base_name, "Name of the monitored branch."},
        ReportColumn{"contingency_name", "Contingency", &E::contingency_name,
                     "Name of the contingency group, \"Base\" before any outage."},
        ReportColumn{"base_rating", "Base rating (MW)", &E::base_rating, "Rating of the branch (MW)."},
        ReportColumn{"contingency_rating", "Contingency rating (MW)", &E::contingency_rating,
                     "Its rating in contingencies (MW)."},
        ReportColumn{"srap_rating", "SRAP rating (MW)", &E::srap_rating,
                     "Rating up to which remedial actions make an overload acceptable (MW)."},
        ReportColumn{
            "base_flow", "Base flow (MW)", &E::base_flow,
            "Size of the flow before the contingency (MW), as all flows at the end of the branch that carries more."},
        ReportColumn{"post_contingency_flow", "Post-Contingency flow (MW)", &E::post_contingency_flow,
                     "Size of the flow after it (MW)."},
        ReportColumn{"post_srap_flow", "Post-SRAP flow (MW)", &E::post_srap_flow,
                     "Size of the flow after remedial actions (MW)."},
        ReportColumn{"base_loading", "Base loading (pu)", &E::base_loading,
                     "Loading before the contingency (pu of `base_rating`)."},
        ReportColumn{"post_contingency_loading", "Post-Contingency loading (pu)", &E::post_contingency_loading,
                     "Loading after it (pu of `base_rating`)."},
        ReportColumn{"post_srap_loading", "Post-SRAP loading (pu)", &E::post_srap_loading,
                     "Loading after remedial actions (pu of `base_rating`)."},
        ReportColumn{"msg_ov", "Overload", &E::msg_ov, "Verdict on the overload."},
        ReportColumn{"msg_srap", "SRAP availability", &E::msg_srap, "Verdict on remedial actions."},
        ReportColumn{"srap_power", "SRAP Power (MW)", &E::srap_power, "What remedial actions take off the flow (MW)."},
        ReportColumn{"solved_by_srap", "Solved with SRAP", &E::solved_by_srap, "Whether they relieve the overload."},
    };
  }
};

/// The overloads that a study has found, and what became of them.
class ContingencyResultsReport {
 public:
  std::vector<ContingencyTableEntry> entries;

  void add_entry(ContingencyTableEntry entry) { entries.push_back(std::move(entry)); }
  /// Appends the rows of another report, or its own once more.
  void merge(const ContingencyResultsReport& other);

  std::size_t size() const { return entries.size(); }
  std::vector<std::int32_t> get_index() const;

  /// What a table of the report shows. Its second column is the time stamp of the step, which the study knows.
  static const std::vector<std::string>& get_headers();
  static std::size_t nCols() { return get_headers().size(); }

  /// A text table of all but the positions.
  std::string to_string(int precision) const;
};

}  // namespace zelk
