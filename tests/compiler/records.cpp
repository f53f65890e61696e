/*
 * Checks the records that make up a numerical circuit through the same lists of records and fields
 * that generic code walks, so a listed column is covered without being named here. The size check
 * comes first in importance: the other walks can only see columns that are in the lists. The
 * island test then fills the columns with distinct values, cuts out half of the circuit and traces
 * each entry back to its origin.
 */
#include <doctest/doctest.h>

#include "engine/core/logger.hpp"
#include "tests/compiler/same_circuit.hpp"

using namespace zelk;
using zelk::test::mark;
using zelk::test::same;

TEST_CASE("a new record is in service, joins nothing and counts from zero") {
  const PassiveBranchData branches(2, 3);
  CHECK(arma::all(branches.active == 1));
  CHECK(arma::all(branches.virtual_tap_f == 1.0));
  CHECK(branches.original_idx[1] == 1);
  CHECK(branches.C_branch_bus_f().n_rows == 2);
  CHECK(branches.C_branch_bus_f().n_cols == 3);
  // The shape follows the sizes given, but no branch has a bus yet, so nothing is stored.
  CHECK(branches.C_branch_bus_f().n_nonzero == 0);
}

TEST_CASE("the lists leave out no column") {
  for_each_record([]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    CAPTURE(record.name);
    std::size_t other_members = 0;
    // The flag takes up a whole alignment unit, padding included. Members that are not columns
    // have to be accounted for here, or the sizes differ just as they do for a column left out of
    // the list.
    if constexpr (requires { &Data::any_pf_control; }) other_members = alignof(Data);
    if constexpr (std::is_same_v<Data, GeneratorData>) other_members = sizeof(Data::name_to_idx);
    CHECK(sizeof(Data) == end_of_columns<Data>() + other_members);
  });
}

TEST_CASE("columns of positions say whose they are") {
  for_each_record([]<typename Data, typename Devices>(const Record<Data, Devices>&) {
    for_each_field<Data>([]<typename F>(const F& field) {
      const std::string name = field.name;
      // A position declared as a plain value would be copied unchanged by an island cut and then
      // point at the wrong row.
      if (name.ends_with("_idx") && name != "given_bus_idx") CHECK_MESSAGE(F::holds != Holds::Values, name);
    });
  });
}

TEST_CASE("every column of every record survives an island cut") {
  // Four buses and four elements of each kind; the odd ones make the island.
  CircuitSizes sizes;
  for_each_record([&](const auto& record) { sizes.*record.size = 4; });
  NumericalCircuit whole(sizes, 50.0, 3);
  whole.passive_branch_data.add_phases();
  whole.load_data.add_phases();
  whole.shunt_data.add_phases();
  int first = 1;
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    Data& data = whole.*record.data;
    for_each_field<Data>([&]<typename F>(const F& field) {
      // Steps of ten keep the numbers of two columns apart, as each has only four entries.
      mark(data.*field.column, first += 10);
      // Element k sits at bus k, so buses 1 and 3 bring along elements 1 and 3. References between
      // elements swap 1 and 3, which keeps them inside the island while still showing a missing
      // renumbering.
      if constexpr (refers(F::holds)) data.*field.column = {0, 1, 2, 3};
      if constexpr (F::holds == Holds::Elements) data.*field.column = {0, 3, 2, 1};
    });
    if constexpr (requires { data.active; }) data.active.ones();
    // Branch 1 now runs from bus 1 to 3 and branch 3 back, so neither crosses the cut.
    if constexpr (requires { data.T; }) data.T = {2, 3, 0, 1};
  });

  whole.group_data.area_reserves = {7.0};

  Logger logger;
  const NumericalCircuit island = whole.get_island({1, 3}, logger);
  CHECK(island.Sbase == 50.0);
  CHECK(island.t_idx == 3);
  CHECK(island.group_data.area_reserves.front() == 7.0);
  CHECK(!logger.has_logs());
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    constexpr bool stays_whole = std::is_same_v<Data, FluidNodeData> || std::is_same_v<Data, FluidPathData>;
    for_each_field<Data>([&]<typename F>(const F& field) {
      CAPTURE(record.name);
      CAPTURE(field.name);
      const auto& before = whole.*record.data.*field.column;
      const auto& after = island.*record.data.*field.column;
      REQUIRE(after.size() == (stays_whole ? 4 : 2));
      for (std::size_t i = 0; i < after.size(); ++i) {
        const std::size_t original = stays_whole ? i : 2 * i + 1;
        if constexpr (F::holds == Holds::Origins) {
          CHECK(after[i] == original);
        } else if constexpr (F::holds == Holds::Buses || F::holds == Holds::Generators || F::holds == Holds::Elements) {
          // Old positions 1 and 3 become 0 and 1, hence old = 2 · new + 1.
          CHECK(2 * after[i] + 1 == before[original]);
        } else {
          CHECK(same(after[i], before[original]));
        }
      }
    });
  });
  // Fluid records come along whole with an island, but not with an empty one.
  CHECK(whole.get_island({}, logger).fluid_node_data.nelm == 0);
}

TEST_CASE("copies share texts until one of them writes") {
  TextColumn names({"a", "b", "c"});
  const TextColumn copy = names;
  const TextColumn part = names.select({2, 0});
  // Equal addresses show that a selection refers to the same text and has not copied it.
  CHECK(&part[1] == &names[0]);
  names.set(0, "new");
  CHECK(names[0] == "new");
  CHECK(copy[0] == "a");
  CHECK(part.to_list() == std::vector<std::string>{"c", "a"});
  CHECK_THROWS_AS(names[3], std::out_of_range);
}
