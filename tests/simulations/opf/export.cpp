#include <doctest/doctest.h>

#include "engine/core/zip.hpp"
#include "engine/simulations/opf/export_results.hpp"
#include "tests/folder.hpp"
#include "tests/grid/every_kind.hpp"

using namespace zelk;

TEST_CASE("An archive of a dispatch has a file for every result and every family") {
  const test::Folder folder;
  const MultiCircuit grid = test::every_kind();
  OptimalPowerFlowResults results(sizes_of(grid), {0, 3600});
  results.converged = {1, 0};
  results.generator_producing(0, 1) = 1;
  results.system_energy_cost = {12.5, 0};
  export_csv_zip(results, folder.file("results.zip"), grid);

  const std::vector<std::string> expected = {
      "results/bus_voltage_r.csv",
      "results/bus_voltage_i.csv",
      "results/bus_sbus_r.csv",
      "results/bus_sbus_i.csv",
      "results/bus_shadow_prices.csv",
      "results/branch_sf_r.csv",
      "results/branch_sf_i.csv",
      "results/branch_st_r.csv",
      "results/branch_st_i.csv",
      "results/branch_loading.csv",
      "results/branch_losses.csv",
      "results/branch_tap_angle.csv",
      "results/branch_tap_module.csv",
      "results/branch_overloads.csv",
      "results/branch_overloads_cost.csv",
      "results/hvdc_pf.csv",
      "results/hvdc_loading.csv",
      "results/vsc_pf.csv",
      "results/vsc_pt.csv",
      "results/vsc_qt.csv",
      "results/vsc_it.csv",
      "results/vsc_loading.csv",
      "results/load_like_power.csv",
      "results/load_like_shedding.csv",
      "results/load_like_shedding_cost.csv",
      "results/generator_power.csv",
      "results/generator_reactive_power.csv",
      "results/generator_shedding.csv",
      "results/generator_reserve.csv",
      "results/generator_cost.csv",
      "results/generator_producing.csv",
      "results/generator_starting_up.csv",
      "results/generator_shutting_down.csv",
      "results/generator_invested.csv",
      "results/shunt_like_reactive_power.csv",
      "results/battery_power.csv",
      "results/battery_energy.csv",
      "results/battery_invested.csv",
      "results/fluid_node_current_level.csv",
      "results/fluid_node_flow_in.csv",
      "results/fluid_node_flow_out.csv",
      "results/fluid_node_p2x_flow.csv",
      "results/fluid_node_spillage.csv",
      "results/fluid_node_fluid_value.csv",
      "results/fluid_path_flow.csv",
      "results/fluid_injection_flow.csv",
      "results/system_fuel.csv",
      "results/system_emissions.csv",
      "results/power_by_technology.csv",
      "results/system_energy_cost.csv",
      "results/system_total_energy_cost.csv",
      "results/converged.csv",
      "metadata/buses.csv",
      "metadata/branches.csv",
      "metadata/hvdc.csv",
      "metadata/vsc.csv",
      "metadata/generators.csv",
      "metadata/batteries.csv",
      "metadata/load_like.csv",
      "metadata/shunt_like.csv",
      "metadata/fuels.csv",
      "metadata/emissions.csv",
      "metadata/technologies.csv",
  };
  const ZipArchive archive = open_zip(folder.file("results.zip"));
  CHECK(list_zip_entries(archive) == expected);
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
    std::istringstream rows(*read_zip_entry(archive, std::format("metadata/{}.csv", table)));
    std::string row;
    std::getline(rows, row);
    while (std::getline(rows, row)) columns += "," + row.substr(0, row.find(','));
    const std::string text = *read_zip_entry(archive, std::format("results/{}.csv", series));
    CHECK(columns.size() > 4);
    CHECK(text.substr(0, text.find('\n')) == columns);
  }
}
