#include <doctest/doctest.h>

#include "engine/core/zip.hpp"
#include "engine/simulations/power_flow/export_results.hpp"
#include "tests/folder.hpp"
#include "tests/grid/every_kind.hpp"

using namespace zelk;

namespace {

PowerFlowResults results_for(const MultiCircuit& grid, const arma::vec& time) { return {sizes_of(grid), time}; }

}  // namespace

TEST_CASE("an archive has a file for every result and every family") {
  const test::Folder folder;
  const MultiCircuit grid = test::every_kind();
  export_csv_zip(results_for(grid, {0}), folder.file("new/results.zip"), grid);
  const std::vector<std::string> expected = {
      "results/bus_voltage_r.csv",
      "results/bus_voltage_i.csv",
      "results/bus_s_r.csv",
      "results/bus_s_i.csv",
      "results/branch_sf_r.csv",
      "results/branch_sf_i.csv",
      "results/branch_st_r.csv",
      "results/branch_st_i.csv",
      "results/branch_if_r.csv",
      "results/branch_if_i.csv",
      "results/branch_it_r.csv",
      "results/branch_it_i.csv",
      "results/branch_tap_module.csv",
      "results/branch_tap_angle.csv",
      "results/branch_loading_r.csv",
      "results/branch_loading_i.csv",
      "results/branch_losses_r.csv",
      "results/branch_losses_i.csv",
      "results/hvdc_pf.csv",
      "results/hvdc_pt.csv",
      "results/hvdc_losses.csv",
      "results/hvdc_loading.csv",
      "results/vsc_pf.csv",
      "results/vsc_pfp.csv",
      "results/vsc_pfn.csv",
      "results/vsc_st_r.csv",
      "results/vsc_st_i.csv",
      "results/vsc_if.csv",
      "results/vsc_it_r.csv",
      "results/vsc_it_i.csv",
      "results/vsc_losses.csv",
      "results/vsc_loading.csv",
      "results/generator_p.csv",
      "results/generator_q.csv",
      "results/battery_p.csv",
      "results/battery_q.csv",
      "results/shunt_q.csv",
      "results/error_values.csv",
      "results/converged.csv",
      "metadata/buses.csv",
      "metadata/branches.csv",
      "metadata/hvdc.csv",
      "metadata/vsc.csv",
      "metadata/generators.csv",
      "metadata/batteries.csv",
      "metadata/shunt_like.csv",
      "reports/convergence_reports.csv",
  };
  CHECK(list_zip_entries(open_zip(folder.file("new/results.zip"))) == expected);
}

TEST_CASE("an archive tells results, devices and solver attempts") {
  const test::Folder folder;
  MultiCircuit grid = test::empty_grid(2);
  const auto a = test::add_bus(grid, {.name = "A", .idtag = "a"});
  const auto b = test::add_bus(grid, {.name = "B,2", .idtag = "b"});
  test::add_line(grid, {.name = "L", .idtag = "l", .bus_from = a, .bus_to = b, .rate = 100.0});

  PowerFlowResults results = results_for(grid, {1.5, 12});
  results.voltage = {{{1, 0}, {1, 0.5}}, {{2, 0}, {2, -1}}};
  results.converged_values = {1, 0};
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
  CHECK_FALSE(has_zip_entry(list_zip_entries(archive), "results/generator_p.csv"));
}

TEST_CASE("results of another grid are not exported") {
  const test::Folder folder;
  const MultiCircuit grid = test::two_buses();
  const std::string path = folder.file("new/results.zip");
  CHECK_THROWS_WITH(export_csv_zip(results_for(grid, {0}), path, test::three_bus_ring()),
                    "Result column count does not match the metadata headers");
  CHECK_FALSE(std::filesystem::exists(folder.path));
}
