/*
 * Runs one made-up study through the whole path of its results. The series list is the shared key:
 * by it the matrices are sized, a step is stored and the CSV files are named and filled. The
 * sizing must come first, since the store writes into a row that has to exist.
 */
#include "engine/simulations/results/series.hpp"

#include <doctest/doctest.h>

#include "engine/core/results.hpp"
#include "engine/simulations/results/export_series.hpp"
#include "tests/folder.hpp"
#include "tests/grids.hpp"

using namespace zelk;

namespace {

struct Dispatch {
  // Complex, while the results keep real numbers: of the 5+1i stored below, the export shows 5.
  arma::cx_vec power;
};

/// A study of generators alone: one series comes from its steps, the other is counted up by itself.
struct DispatchResults : ResultsTemplate {
  arma::mat power;
  arma::umat starts;

  static constexpr auto series() {
    using R = DispatchResults;
    using S = CircuitSizes;
    // The first series ends in a pointer to the step's own field, from which storing a step fills
    // it. The second has none, so its numbers have to be written directly.
    return std::tuple{Series{"power", "generator_power", &R::power, &S::ngen, "MW", &Dispatch::power},
                      Series{"starts", "generator_starts", &R::starts, &S::ngen, "Number of starts"}};
  }
};

}  // namespace

TEST_CASE("a study that names its series stores and exports them") {
  MultiCircuit grid = test::two_buses(2);
  test::add_generator(grid, {.bus = grid.buses[0], .name = "G", .idtag = "g"});
  DispatchResults results{{"Dispatch", {0, 1}, StudyResultsType::OptimalPowerFlow}};
  size_series(results, sizes_of(grid), 2);
  store_step(results, Dispatch{{{5.0, 1.0}}}, 1);
  results.starts(0, 1) = 3;
  // An empty step is refused by its count of values, and the 5 stored before stays, as the export
  // below shows.
  CHECK_THROWS_WITH(store_step(results, Dispatch{}, 1), "The series power has 0 values for 1 devices");

  const test::Folder folder;
  const std::string path = folder.file("results.zip");
  const std::vector<DeviceFamily> families = device_families(grid);
  std::vector<ZipEntry> entries;
  add_series(entries, results, families);
  add_device_tables<DispatchResults>(entries, families);
  write_zip(path, std::move(entries));
  const ZipArchive archive = open_zip(path);
  CHECK(list_zip_entries(archive) == std::vector<std::string>{"results/generator_power.csv",
                                                              "results/generator_starts.csv",
                                                              "metadata/generators.csv"});
  // Step 0 was never stored and reads as zero, so the sizing has to clear the matrices.
  CHECK(read_zip_entry(archive, "results/generator_power.csv") == "time,g\n0,0\n1,5\n");
  CHECK(read_zip_entry(archive, "results/generator_starts.csv") == "time,g\n0,0\n1,3\n");
}
