/*
 * Writes the results of a dispatch to a zip archive and reads its files back as text. The first
 * test sets a few values by hand and looks for them in the rows of their files. The second
 * compares the header of a result with the first column of the device table that belongs to it, so
 * a column that is missing or out of place shows up.
 */
#include <doctest/doctest.h>

#include "engine/core/format.hpp"
#include "engine/core/zip.hpp"
#include "engine/simulations/opf/export_results.hpp"
#include "tests/folder.hpp"
#include "tests/grid/every_kind.hpp"
#include "tests/simulations/results/files.hpp"

using namespace zelk;

TEST_CASE("An archive of a dispatch has a file for every result and every family") {
  const test::Folder folder;
  const MultiCircuit grid = test::every_kind();
  OptimalPowerFlowResults results(sizes_of(grid), {0, 3600});
  results.converged = {1, 0};
  // Device 0 at step 1, which has to turn up in the second row of the file, at 3600.
  results.generator_producing(0, 1) = 1;
  results.system_energy_cost = {12.5, 0};
  export_csv_zip(results, folder.file("results.zip"), grid);

  test::check_files<OptimalPowerFlowResults>(folder.file("results.zip"),
                                             {"results/system_total_energy_cost.csv", "metadata/fuels.csv"});
  const ZipArchive archive = open_zip(folder.file("results.zip"));
  CHECK(read_zip_entry(archive, "results/converged.csv") == "time,converged\n0,1\n3600,0\n");
  CHECK(read_zip_entry(archive, "results/system_energy_cost.csv") == "time,system_energy_cost\n0,12.5\n3600,0\n");
  CHECK(read_zip_entry(archive, "results/generator_producing.csv")->ends_with("\n0,0\n3600,1\n"));
}

TEST_CASE("Columns and device tables of an archive tell the same devices in the same order") {
  const test::Folder folder;
  const MultiCircuit grid = test::every_kind();
  export_csv_zip({sizes_of(grid), {0}}, folder.file("results.zip"), grid);
  const ZipArchive archive = open_zip(folder.file("results.zip"));
  for (const auto& [series, table] : {std::pair{"branch_loading", "branches"},
                                      {"load_like_power", "load_like"},
                                      {"shunt_like_reactive_power", "shunt_like"},
                                      {"system_fuel", "fuels"},
                                      {"power_by_technology", "technologies"}}) {
    std::string columns = "time";
    std::istringstream rows(*read_zip_entry(archive, zelk::format("metadata/{}.csv", table)));
    std::string row;
    // Skips the header of the table, so that the names of the devices alone are collected.
    std::getline(rows, row);
    while (std::getline(rows, row)) columns += "," + row.substr(0, row.find(','));
    const std::string text = *read_zip_entry(archive, zelk::format("results/{}.csv", series));
    // The word "time" has four letters, so this asks for at least one device: two empty lists
    // would agree as well.
    CHECK(columns.size() > 4);
    CHECK(text.substr(0, text.find('\n')) == columns);
  }
}
