/*
 * Writes power flow results to zip archives in a test folder, reads them back and holds the
 * entries against expected names and exact text. A test builds a grid, takes results of matching
 * size from results_for, fills in values where the text matters and passes both to export_csv_zip.
 * The last test pairs results with a larger grid and expects a refusal.
 */
#include <doctest/doctest.h>

#include <algorithm>

#include "engine/core/zip.hpp"
#include "engine/simulations/power_flow/export_results.hpp"
#include "tests/folder.hpp"
#include "tests/grid/every_kind.hpp"
#include "tests/simulations/results/files.hpp"

using namespace zelk;

namespace {

PowerFlowResults results_for(const MultiCircuit& grid, const arma::vec& time) { return {sizes_of(grid), time}; }

}  // namespace

TEST_CASE("an archive has a file for every result and every family") {
  const test::Folder folder;
  const MultiCircuit grid = test::every_kind();
  export_csv_zip(results_for(grid, {0}), folder.file("new/results.zip"), grid);
  test::check_files<PowerFlowResults>(folder.file("new/results.zip"),
                                      {"results/error_values.csv", "results/converged.csv", "metadata/shunt_like.csv",
                                       "reports/convergence_reports.csv"});
}

TEST_CASE("the tables of branches begin with powers, currents and taps") {
  const test::Folder folder;
  const MultiCircuit grid = test::two_buses();
  export_csv_zip(results_for(grid, {0}), folder.file("results.zip"), grid);
  std::vector<std::string> tables = list_zip_entries(open_zip(folder.file("results.zip")));
  // Only names with "/branch_" stay, which leaves out metadata/branches.csv, and the real halves
  // go, so a complex result counts once. The check below compares vectors, so the order of entries
  // matters too.
  std::erase_if(tables, [](const std::string& name) { return !name.contains("/branch_") || name.contains("_r."); });
  CHECK(tables == std::vector<std::string>{"results/branch_sf_i.csv", "results/branch_st_i.csv",
                                           "results/branch_if_i.csv", "results/branch_it_i.csv",
                                           "results/branch_tap_module.csv", "results/branch_tap_angle.csv",
                                           "results/branch_loading_i.csv", "results/branch_losses_i.csv"});
}

TEST_CASE("an archive tells results, devices and solver attempts") {
  const test::Folder folder;
  MultiCircuit grid = test::empty_grid(2);
  const auto a = test::add_bus(grid, {.name = "A", .idtag = "a"});
  const auto b = test::add_bus(grid, {.name = "B,2", .idtag = "b"});
  test::add_line(grid, {.name = "L", .idtag = "l", .bus_from = a, .bus_to = b, .rate = 100.0});

  PowerFlowResults results = results_for(grid, {1.5, 12});
  // The outer groups are buses and the inner entries times: a goes from 1 to 1+0.5i, b from 2 to
  // 2-1i. The imaginary table thus reads 0,0 at time 1.5 and 0.5,-1 at time 12.
  results.voltage = {{{1, 0}, {1, 0.5}}, {{2, 0}, {2, -1}}};
  results.converged_values = {1, 0};
  // Index 1 is the step at time 12. Its first report is empty and yields no rows but still takes
  // report_index 0, so both attempts appear under report 1.
  results.reports[1] = {{}, {{{SolverType::NR, false, 7, 0.5, 2.0}, {SolverType::LM, true, 3, 0.25, 1.0}}}};
  const std::string path = folder.file("results.zip");
  export_csv_zip(results, path, grid);

  const std::pair<const char*, const char*> expected[] = {
      {"results/bus_voltage_r.csv", "time,a,b\n1.5,1,2\n12,1,2\n"},
      {"results/bus_voltage_i.csv", "time,a,b\n1.5,0,0\n12,0.5,-1\n"},
      {"results/converged.csv", "time,converged\n1.5,1\n12,0\n"},
      {"metadata/buses.csv", "idtag,name,device_type\na,A,Bus\nb,\"B,2\",Bus\n"},
      {"metadata/branches.csv",
       "idtag,name,device_type,bus_from_idtag,bus_from_name,bus_to_idtag,bus_to_name,rate,contingency_rate\n"
       "l,L,Line,a,A,b,\"B,2\",100,100\n"},
      {"metadata/generators.csv", "idtag,name,device_type,bus_idtag,bus_name\n"},
      {"reports/convergence_reports.csv",
       "time_index,report_index,attempt_index,method,converged,error,elapsed,iterations\n"
       "1,1,0,Newton Raphson,0,0.5,2,7\n"
       "1,1,1,Levenberg-Marquardt,1,0.25,1,3\n"},
  };
  const ZipArchive archive = open_zip(path);
  for (const auto& [name, text] : expected) CHECK(read_zip_entry(archive, name) == text);
  // Without generators the metadata table keeps its header, while the result table is left out
  // altogether.
  CHECK_FALSE(std::ranges::contains(list_zip_entries(archive), "results/generator_p.csv"));
}

TEST_CASE("results of another grid are not exported") {
  const test::Folder folder;
  const MultiCircuit grid = test::two_buses();
  const std::string path = folder.file("new/results.zip");
  CHECK_THROWS_WITH(export_csv_zip(results_for(grid, {0}), path, test::three_bus_ring()),
                    "Result column count does not match the metadata headers");
  // The sizes must be compared before anything is written, so that a refusal leaves no folder
  // behind.
  CHECK_FALSE(std::filesystem::exists(folder.path));
}
