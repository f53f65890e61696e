/*
 * Checks the snapping of a value to a sorted table, including what comes back when the table is
 * empty or out of order.
 */
#include "engine/core/nearest_value.hpp"

#include <doctest/doctest.h>

#include <cmath>

#include "tests/console.hpp"

using zelk::nearest_table_value;

TEST_CASE("a value goes to the nearest entry of the table") {
  const arma::vec taps = {0.9, 1.0, 1.1};
  // Values beyond the ends go to the last entry there, 1.05 in the middle goes up, and NaN gets
  // the first entry.
  const std::pair<double, double> cases[] = {{0.5, 0.9},  {0.96, 1.0}, {1.04, 1.0}, {1.05, 1.1},
                                             {1.06, 1.1}, {1.3, 1.1},  {NAN, 0.9}};
  for (const auto& [x, nearest] : cases) {
    CAPTURE(x);
    CHECK(nearest_table_value(taps, x) == nearest);
  }
  CHECK(nearest_table_value({}, 1.5) == 1.5);
  CHECK(nearest_table_value({1.0}, 1.5) == 1.0);

  const Captured console(std::cerr);
  // Equal neighbours count as not increasing, so the value comes back unchanged with a message.
  CHECK(nearest_table_value({1.0, 1.0, 2.0}, 1.5) == 1.5);
  CHECK(console.text() == "The array must be monotonically increasing\n");
}
