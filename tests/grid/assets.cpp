#include "engine/grid/assets.hpp"

#include <doctest/doctest.h>

#include "tests/grids.hpp"

using namespace zelk;

TEST_CASE("a new container has hourly time stamps") {
  CHECK(Assets(0).time_array.empty());
  const arma::vec stamps = Assets(3).time_array;
  CHECK(std::vector(stamps.begin(), stamps.end()) == std::vector{0.0, 3600.0, 7200.0});
}

TEST_CASE("a device whose time steps do not match is refused") {
  MultiCircuit grid = test::two_buses(2);
  CHECK_THROWS_WITH_AS(grid.add_bus(std::make_shared<Bus>(BusArgs{.nt = 24})),
                       "The number of time steps must match the circuit.", std::out_of_range);
  CHECK(grid.buses.size() == 2);
}
