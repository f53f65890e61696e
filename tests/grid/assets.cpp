/*
 * Checks how the container of a grid's devices adds, finds and deletes them. Adding compares the
 * time steps of a device with those of the container, deleting goes by object or by position, and
 * lookups go by idtag. An N-winding transformer is the hard case, since its windings and star bus
 * are listed along with it and have to leave with it. The lists may hold a device more than once,
 * which is where the two ways to delete differ.
 */
#include "engine/grid/assets.hpp"

#include <doctest/doctest.h>

#include "tests/grid/every_kind.hpp"

using namespace zelk;
using test::add;

namespace {

const char* const other_steps = "The number of time steps must match the circuit.";

// True for classes with a member nt, which are those whose number of steps can clash with the
// container.
template <typename Device>
constexpr bool has_steps = requires(Device device) { device.nt; };

template <typename T>
std::vector<std::string> names(const DeviceList<T>& list) {
  std::vector<std::string> names;
  for (const auto& device : list) names.push_back(device->name);
  return names;
}

using Names = std::vector<std::string>;

}  // namespace

TEST_CASE("a new container has hourly time stamps") {
  CHECK(Assets(0).time_array.empty());
  const arma::vec stamps = Assets(3).time_array;
  CHECK(std::vector(stamps.begin(), stamps.end()) == std::vector{0.0, 3600.0, 7200.0});
}

TEST_CASE("devices with time series are refused when the steps do not match") {
  const MultiCircuit grid = test::every_kind(2);
  Assets one_step(1);
// Expanded once for each entry of device_kinds.def. The devices have 2 steps and the container 1,
// so a kind with nt must be refused and leave its list empty, while a kind without is simply
// listed.
#define KIND(list, Class, singular, words)                                                            \
  if (has_steps<Class>) {                                                                             \
    CHECK_THROWS_WITH_AS(one_step.add_##singular(grid.list.front()), other_steps, std::out_of_range); \
    CHECK(one_step.list.empty());                                                                     \
  } else {                                                                                            \
    one_step.add_##singular(grid.list.front());                                                       \
    CHECK(one_step.list.size() == 1);                                                                 \
  }
// Defined as nothing, so entries of the .def that use this macro are left out here.
#define FLUID_KIND(list, Class, singular, words)
#include "engine/grid/device_kinds.def"
}

TEST_CASE("a delete removes the very device, however often it is listed") {
  Assets assets(1);
  const auto a = add(assets.areas, "a", "same idtag");
  add(assets.areas, "b", "same idtag");
  assets.add_area(a);
  add(assets.areas, "c");
  // Sharing the idtag is not enough: devices are compared by identity, and this one was never
  // listed.
  assets.delete_area(std::make_shared<Area>("stranger", "same idtag"));
  CHECK(names(assets.areas) == Names{"a", "b", "a", "c"});

  // Both entries of a go, though the argument is itself an element of the list that is being
  // changed. The entry b stays, despite its equal idtag.
  assets.delete_area(assets.areas[0]);
  CHECK(names(assets.areas) == Names{"b", "c"});
}

TEST_CASE("a delete by position removes one entry and refuses other positions") {
  Assets assets(1);
  const auto a = add(assets.areas, "a");
  add(assets.areas, "b");
  assets.add_area(a);
  // Unlike a delete by object, this takes the entry at 0 alone, and the second a remains.
  assets.delete_area_at(0);
  CHECK(names(assets.areas) == Names{"b", "a"});

  // Two entries are left, so 2 is the first position past the end.
  CHECK_THROWS_WITH_AS(assets.delete_area_at(2), "Index out of range for areas.", std::out_of_range);
  CHECK_THROWS_WITH(assets.delete_dc_line_at(0), "Index out of range for DC lines.");
  CHECK_THROWS_WITH(assets.delete_transformer_3w_at(0), "Index out of range for transformer 3Ws.");
  CHECK_THROWS_WITH(assets.delete_transformer_nw_at(0), "Index out of range for transformer NWs.");
  CHECK_THROWS_WITH(assets.get_area_at(2), "Index out of range for areas.");
  CHECK_THROWS_WITH(assets.get_substation_at(0), "Index out of range for substations.");
  CHECK(assets.get_area_at(1) == a);
}

TEST_CASE("a transformer with N windings comes and goes with its windings and its star bus") {
  MultiCircuit grid = test::two_buses();
  // Three windings but two buses, so the third winding is unconnected.
  const auto make = [&](const char* name) {
    return std::make_shared<TransformerNW>(
        TransformerNWArgs{.name = name, .winding_count = 3, .buses = {grid.buses[0], grid.buses[1]}});
  };
  const auto a = make("A");
  const auto b = make("B");

  SUBCASE("only connected windings are listed") {
    grid.add_transformer_nw(a);
    CHECK(names(grid.windings) == Names{"A_W1", "A_W2"});
    CHECK(grid.buses.back() == a->bus0());
    // With false the star bus is not listed, but the connected windings are.
    grid.add_transformer_nw(b, false);
    CHECK(names(grid.buses) == Names{"B1", "B2", "A_bus"});

    grid.delete_transformer_nw(a);
    CHECK(names(grid.transformers_nw) == Names{"B"});
    CHECK(names(grid.windings) == Names{"B_W1", "B_W2"});
    CHECK(names(grid.buses) == Names{"B1", "B2"});
    // The deleted transformer gives up its windings as well, not just its places in the lists.
    CHECK(a->windings().empty());
  }

  SUBCASE("one that does not fit changes nothing") {
    // The second winding has 24 steps and the grid does not. All parts have to be checked before
    // the first is listed, or a refusal would leave some behind.
    a->set_winding(1, std::make_shared<Winding>(WindingArgs{.nt = 24, .bus_from = grid.buses[0]}));
    CHECK_THROWS_WITH_AS(grid.add_transformer_nw(a), other_steps, std::out_of_range);
    CHECK(grid.transformers_nw.empty());
    CHECK(grid.windings.empty());
    CHECK(grid.buses.size() == 2);
  }

  SUBCASE("a delete by position takes every entry of that transformer") {
    for (const auto& transformer : {a, b, b, a}) grid.add_transformer_nw(transformer);
    // Position 0 only picks the transformer; its other entry at the end goes too, while both
    // entries of B stay.
    grid.delete_transformer_nw_at(0);
    CHECK(names(grid.transformers_nw) == Names{"B", "B"});
  }
}

TEST_CASE("positions by idtag name the first of several devices") {
  Assets assets(1);
  for (const char* idtag : {"a", "b", "a"}) add(assets.buses, BusArgs{.idtag = idtag});
  // For the idtag "a" at 0 and 2, position 0 is kept.
  CHECK(assets.bus_idtag_to_index() == std::map<std::string, std::size_t>{{"a", 0}, {"b", 1}});
  CHECK(assets.hvdc_idtag_to_index().empty());
}
