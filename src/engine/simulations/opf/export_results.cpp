/*
 * Gathers the series, the system-wide results and the device tables as entries of one list, and
 * writes the archive only once that list is complete.
 */
#include "engine/simulations/opf/export_results.hpp"

#include "engine/simulations/results/export_series.hpp"

namespace zelk {

void export_csv_zip(const OptimalPowerFlowResults& results, const std::string& zip_file_path,
                    const MultiCircuit& grid) {
  // The series and the device tables both go by this one list of families.
  const std::vector<DeviceFamily> families = device_families(grid);
  std::vector<ZipEntry> entries;
  add_series(entries, results, families);
  add_results(entries, "system_energy_cost", results.time_array, results.system_energy_cost);
  add_results(entries, "system_total_energy_cost", results.time_array, results.system_total_energy_cost);
  add_results(entries, "converged", results.time_array, results.converged);
  add_device_tables<OptimalPowerFlowResults>(entries, families);
  write_zip(zip_file_path, std::move(entries));
}

}  // namespace zelk
