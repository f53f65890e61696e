/*
 * Sorts the requested time steps by the branches in service and builds one linear analysis for
 * each distinct set. All grouping happens in the constructor, and the queries work with what it
 * has built. A query for one step goes from its time index to its row and through `mapping` to its
 * group. A query over time checks its input first, hands each group its own rows and writes the
 * answers back to the same rows, so results keep the order of `time_indices`.
 */
#include "engine/simulations/contingencies/linear_analysis_ts.hpp"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>

#include "engine/compiler/compile.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

// The key for grouping: one flag for each branch, in the order of the grid's lists. Two steps that
// differ in taps alone have equal keys.
std::vector<bool> branches_in_service(const MultiCircuit& grid, std::size_t t) {
  std::vector<bool> active;
  for_each_device(grid.branch_lists(),
                  [&](const auto& branch, std::size_t) { active.push_back(branch.active.get(t)); });
  return active;
}

/// Fills the rows of each group with what `rows_of(group)` makes of them.
template <typename RowsOf>
arma::mat fill_groups(const std::map<std::uint64_t, LinearAnalysisTs::Group>& groups, std::size_t rows,
                      std::size_t columns, RowsOf&& rows_of) {
  // No row stays unwritten: the constructor has put each row into exactly one group. `rows_of` has
  // to return as many rows as the group has, in the same order.
  arma::mat result(rows, columns);
  for (const auto& [t, group] : groups) {
    const arma::uvec positions = arma::conv_to<arma::uvec>::from(group.rows);
    result.rows(positions) = rows_of(group, positions);
  }
  return result;
}

template <typename Matrix>
void check_shape(const Matrix& matrix, std::size_t rows, std::size_t columns, const char* what) {
  if (matrix.n_rows == rows && matrix.n_cols == columns) return;
  throw std::invalid_argument(std::string("LinearAnalysisTs ") + what + " input has wrong shape");
}

}  // namespace

LinearAnalysisTs::LinearAnalysisTs(const MultiCircuit& grid, const Options& options)
    : time_indices(options.time_indices), nbr(grid.get_branch_number()), nbus(grid.buses.size()) {
  if (time_indices.empty()) time_indices = all_steps(grid);
  if (time_indices.empty()) throw std::runtime_error("No time indices found for LinearAnalysisTs");
  // A grid without profiles has nt = 0 and still counts as one step, so index 0 passes and 1 is
  // refused.
  if (std::ranges::max(time_indices) >= std::max<std::size_t>(grid.nt, 1)) {
    throw std::out_of_range("LinearAnalysisTs time index not found");
  }

  std::unordered_map<std::vector<bool>, std::uint64_t> first_step;
  for (std::size_t row = 0; row < time_indices.size(); ++row) {
    const auto t = time_indices[row];
    // With time indices 3, 5, 7 and the same branches at 3 and 7, the representatives become {3,
    // 5}, `mapping` becomes {3, 5, 3}, and group 3 holds rows {0, 2}.
    const auto [entry, is_new] = first_step.try_emplace(branches_in_service(grid, t), t);
    if (is_new) representative_time_indices.push_back(t);
    mapping.push_back(entry->second);
    groups[entry->second].rows.push_back(row);
  }

  const auto& contingency_groups =
      options.contingency_groups_used.empty() ? grid.contingency_groups : options.contingency_groups_used;
  StepCompiler compiler(grid);
  for (auto& [t, group] : groups) {
    Logger logger;
    group.analysis = std::make_shared<LinearAnalysis>(compiler.compile(logger, t), options.distributed_slack,
                                                      options.correct_values, options.converters_as_setpoint);
    if (!options.compute_multi_contingencies) continue;
    group.multi_contingencies = std::make_shared<LinearMultiContingencies>(grid, contingency_groups);
    group.multi_contingencies->compute(*group.analysis, options.ptdf_threshold, options.lodf_threshold);
  }
}

const LinearAnalysisTs::Group& LinearAnalysisTs::group_at(std::uint64_t t_idx) const {
  // A search from the front, because the indices may come in any order. An index given twice finds
  // its first row, which leads to the same group as the second.
  const auto entry = std::ranges::find(time_indices, t_idx);
  if (entry == time_indices.end()) throw std::out_of_range("LinearAnalysisTs time index not found");
  return groups.at(mapping[entry - time_indices.begin()]);
}

const std::shared_ptr<LinearAnalysis>& LinearAnalysisTs::get_linear_analysis_at(std::uint64_t t_idx) const {
  return group_at(t_idx).analysis;
}

const std::shared_ptr<LinearMultiContingencies>& LinearAnalysisTs::get_multiple_contingencies_at(
    std::uint64_t t_idx) const {
  const auto& contingencies = group_at(t_idx).multi_contingencies;
  if (!contingencies) throw std::runtime_error("LinearAnalysisTs multi-contingencies were not computed");
  return contingencies;
}

arma::vec LinearAnalysisTs::get_flows_at(std::uint64_t t_idx, const arma::cx_vec& P) const {
  return group_at(t_idx).analysis->get_flows(P, {}, {});
}

arma::vec LinearAnalysisTs::get_branch_flow_ts(std::size_t branch_idx, std::size_t bus_idx, const arma::vec& P) const {
  if (P.n_elem != nt()) throw std::invalid_argument("LinearAnalysisTs branch flow input has wrong time size");
  // Promise: this text
  if (branch_idx >= nbr || bus_idx >= nbus) throw std::out_of_range("Mat::operator(): index out of bounds");
  // The declared return type makes Armadillo evaluate the product here. A deduced one would be an
  // expression that still refers to temporaries of the finished call.
  return fill_groups(groups, nt(), 1, [&](const Group& group, const arma::uvec& rows) -> arma::mat {
    // `ptdf_rows` gives a column with one factor for each bus. With a factor of 0.25, powers of 40
    // and 80 MW add flows of 10 and 20 MW.
    return P.elem(rows) * group.analysis->ptdf_rows({branch_idx})(bus_idx);
  });
}

arma::mat LinearAnalysisTs::get_flows_ts(const arma::cx_mat& P) const {
  check_shape(P, nt(), nbus, "flows");
  return fill_groups(groups, nt(), nbr, [&](const Group& group, const arma::uvec& rows) {
    return group.analysis->get_flows2d(P.rows(rows), {}, {});
  });
}

arma::mat LinearAnalysisTs::get_reverse_injections_ts(const arma::mat& flows_ts) const {
  check_shape(flows_ts, nt(), nbr, "reverse injections");
  return fill_groups(groups, nt(), nbus, [&](const Group& group, const arma::uvec& rows) {
    return group.analysis->get_reverse_injections_2d(flows_ts.rows(rows));
  });
}

arma::mat LinearAnalysisTs::get_corrected_injections_ts(const arma::mat& P_ts) const {
  check_shape(P_ts, nt(), nbus, "corrected injections");
  return fill_groups(groups, nt(), nbus, [&](const Group& group, const arma::uvec& rows) {
    return group.analysis->get_corrected_injections2d(P_ts.rows(rows));
  });
}

arma::mat LinearAnalysisTs::get_hvdc_flows_ts(const arma::mat& Pdc_hvdc_ts) const {
  if (Pdc_hvdc_ts.n_rows != nt()) {
    throw std::invalid_argument("LinearAnalysisTs HVDC flows input has wrong time size");
  }
  return fill_groups(groups, nt(), nbr, [&](const Group& group, const arma::uvec& rows) -> arma::mat {
    // `HvdcDF` has a row for each branch and a column for each line. Transposed, it turns steps by
    // lines into steps by branches.
    return Pdc_hvdc_ts.rows(rows) * group.analysis->HvdcDF().t();
  });
}

}  // namespace zelk
