#include "engine/simulations/power_flow/export_results.hpp"

#include <algorithm>

#include "engine/core/csv.hpp"
#include "engine/core/results_export.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_tables.hpp"

namespace zelk {

namespace {

/// The idtags of a family of devices.
struct Family {
  std::size_t CircuitSizes::* size;
  std::vector<std::string> idtags;
};

std::vector<Family> families_of(const MultiCircuit& grid) {
  return {{&CircuitSizes::nbus, get_idtags(grid.buses)},       {&CircuitSizes::nbr, grid.get_branch_idtags()},
          {&CircuitSizes::nhvdc, get_idtags(grid.hvdc_lines)}, {&CircuitSizes::nvsc, get_idtags(grid.vscs)},
          {&CircuitSizes::ngen, get_idtags(grid.generators)},  {&CircuitSizes::nbatt, get_idtags(grid.batteries)},
          {&CircuitSizes::nshunt, grid.get_shunt_idtags()}};
}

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

void add_device_tables(std::vector<ZipEntry>& entries, const MultiCircuit& grid) {
  const auto add = [&](const char* name, auto text) {
    entries.push_back({std::string("metadata/") + name + ".csv", std::move(text)});
  };
  add("buses", [&] { return make_bus_info_csv(get_bus_info(grid.buses)); });
  add("branches", [&] { return make_rated_branch_info_csv(grid.get_rated_branch_info()); });
  add("hvdc", [&] { return make_branch_info_csv(get_branch_info(grid.hvdc_lines)); });
  add("vsc", [&] { return make_branch_info_csv(get_branch_info(grid.vscs)); });
  add("generators", [&] { return make_injection_info_csv(get_injection_info(grid.generators)); });
  add("batteries", [&] { return make_injection_info_csv(get_injection_info(grid.batteries)); });
  add("shunt_like", [&] { return make_injection_info_csv(grid.get_shunt_info()); });
}

}  // namespace

void export_csv_zip(const PowerFlowResults& results, const std::string& zip_file_path, const MultiCircuit& grid) {
  const arma::vec& time = results.time_array;
  const std::vector<Family> families = families_of(grid);
  std::vector<ZipEntry> entries;
  const auto add = [&](const auto& series) {
    const auto family = std::ranges::find(families, series.family, &Family::size);
    add_results(entries, series.file, time, family->idtags, results.*series.matrix);
  };
  std::apply([&](const auto&... series) { (add(series), ...); }, PowerFlowResults::series());
  add_results(entries, "error_values", time, results.error_values);
  add_results(entries, "converged", time, arma::uvec(results.converged_values > 0));
  add_device_tables(entries, grid);
  entries.push_back({"reports/convergence_reports.csv", [&] { return make_reports_csv(results); }});
  write_zip(zip_file_path, std::move(entries));
}

}  // namespace zelk
