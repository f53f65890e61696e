/*
 * Exports an investment evaluation as one zip of CSV texts: combinations and objectives, the
 * sorting and the best combination where there are any, then the groups, the investments and the
 * log. Each text is built in full and queued as an entry, and a single call at the end writes the
 * archive.
 */
#include "engine/core/csv.hpp"
#include "engine/core/zip.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_tables.hpp"
#include "engine/simulations/investments/results.hpp"

namespace zelk {

namespace {

// For 3 this gives 0, 1, 2. The cast comes before the subtraction because an unsigned 0 would wrap
// around; as it is, n = 0 asks for a range from 0 up to -1, which is empty.
arma::vec numbers_up_to(arma::uword n) { return arma::regspace(0.0, 1.0, static_cast<double>(n) - 1.0); }

std::string make_investments_csv(const MultiCircuit& grid) {
  std::string csv;
  write_csv_row(
      csv, {"idtag", "name", "device_type", "device_idtag", "group_idtag", "group_name", "capex", "opex", "status"});
  // An investment without a group keeps its row, with both group cells empty.
  for (const auto& i : grid.investments) {
    write_csv_row(csv, {i->idtag, i->name, device_type_to_text(i->device_type), i->device_idtag,
                        i->group ? i->group->idtag : "", i->group ? i->group->name : "", double_to_text(i->CAPEX),
                        double_to_text(i->OPEX), i->status ? "1" : "0"});
  }
  return csv;
}

std::string make_logs_csv(const Logger& logger) {
  std::string csv;
  write_csv_row(
      csv, {"time", "severity", "message", "device_class", "device_property", "device", "value", "expected_value"});
  for (const LogEntry& entry : logger.entries) {
    write_csv_row(csv, {entry.time, log_severity_to_text(entry.severity), entry.msg, entry.device_class,
                        entry.device_property, entry.device, entry.value, entry.expected_value});
  }
  return csv;
}

}  // namespace

void InvestmentsEvaluationResults::export_csv_zip(const std::string& zip_file_path, const MultiCircuit& grid) const {
  std::vector<ZipEntry> entries;
  // The entry holds its own copy of the text, since it is read after `add` has returned.
  const auto add = [&](const char* name, std::string text) { entries.push_back({name, {[text] { return text; }}}); };
  // These head the columns of x by position, so `grid` has to hold the groups in the order in
  // which x was filled.
  const std::vector<std::string> groups = get_idtags(grid.investment_groups);
  const arma::vec rows = numbers_up_to(x.n_rows);
  add("results/x.csv", make_matrix_csv("evaluation", rows, groups, x));
  add("results/f.csv", make_matrix_csv("evaluation", rows, f_names, f));
  if (!sorting_indices.is_empty()) {
    add("results/sorting_indices.csv",
        make_vector_csv("order", numbers_up_to(sorting_indices.n_elem), "evaluation_index", sorting_indices));
  }
  // The best vectors are columns and are turned into a single row labelled 0. An empty one gives
  // no file at all.
  const auto add_best = [&](const char* name, const std::vector<std::string>& headers, const arma::vec& best) {
    if (!best.is_empty()) add(name, make_matrix_csv("result", arma::zeros(1), headers, best.t()));
  };
  add_best("results/best_combination.csv", groups, best_combination);
  add_best("results/best_objectives.csv", f_names, best_objectives);
  add("metadata/investment_groups.csv", make_bus_info_csv(describe_devices(device_info, grid.investment_groups)));
  add("metadata/investments.csv", make_investments_csv(grid));
  add("reports/logs.csv", make_logs_csv(logger));
  write_zip(zip_file_path, std::move(entries));
}

}  // namespace zelk
