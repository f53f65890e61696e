/*
 * Writes the results of a power flow into a zip file of CSV tables. Series, error values,
 * convergence flags and device tables are gathered as entries first, and write_zip then takes them
 * over.
 */
#include "engine/simulations/power_flow/export_results.hpp"

#include "engine/core/csv.hpp"
#include "engine/simulations/results/export_series.hpp"

namespace zelk {

namespace {

// One row for each attempt of a solver, so a report without attempts leaves no row; the three
// indices tell where the attempt belongs.
std::string make_reports_csv(const PowerFlowResults& results) {
  std::string csv;
  write_csv_row(
      csv, {"time_index", "report_index", "attempt_index", "method", "converged", "error", "elapsed", "iterations"});
  for (std::size_t t = 0; t < results.reports.size(); ++t) {
    for (std::size_t r = 0; r < results.reports[t].size(); ++r) {
      const auto& attempts = results.reports[t][r].attempts;
      for (std::size_t a = 0; a < attempts.size(); ++a) {
        const auto& attempt = attempts[a];
        write_csv_row(csv,
                      {std::to_string(t), std::to_string(r), std::to_string(a), solver_type_to_text(attempt.method),
                       attempt.converged ? "1" : "0", double_to_text(attempt.error), double_to_text(attempt.elapsed),
                       std::to_string(attempt.iterations)});
      }
    }
  }
  return csv;
}

}  // namespace

void export_csv_zip(const PowerFlowResults& results, const std::string& zip_file_path, const MultiCircuit& grid) {
  const std::vector<DeviceFamily> families = device_families(grid);
  std::vector<ZipEntry> entries;
  add_series(entries, results, families);
  add_results(entries, "error_values", results.time_array, results.error_values);
  // The comparison makes the flags 0 or 1.
  add_results(entries, "converged", results.time_array, arma::uvec(results.converged_values > 0));
  add_device_tables<PowerFlowResults>(entries, families);
  // The text is made by a function that refers to results, so the entry must not outlive this
  // call.
  entries.push_back({"reports/convergence_reports.csv", {[&] { return make_reports_csv(results); }}});
  write_zip(zip_file_path, std::move(entries));
}

}  // namespace zelk
