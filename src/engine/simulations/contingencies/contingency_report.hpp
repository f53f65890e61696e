#pragma once

#include <complex>
#include <cstdint>
#include <string>
#include <vector>

namespace zelk {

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
