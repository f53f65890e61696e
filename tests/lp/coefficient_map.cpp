/*
 * Runs the same random insertions and removals on a CoefficientMap and a std::map, and holds each
 * step and the final content of one against the other.
 */
#include "engine/lp/coefficient_map.hpp"

#include <doctest/doctest.h>

#include <map>
#include <random>

using namespace zelk;

TEST_CASE("coefficients are found, changed and removed like those of any map, however many there are") {
  std::mt19937 random(1);
  // Few columns make insertions often meet an existing term, while 200 let the map grow.
  for (const std::uint64_t columns : {3, 8, 200}) {
    CoefficientMap map;
    std::map<std::uint64_t, double> expected;
    for (int i = 0; i < 2000; ++i) {
      const std::uint64_t column = random() % columns;
      const auto [term, is_new] = map.try_emplace(column, i);
      // On a duplicate the old value stays, and the new i must be ignored.
      REQUIRE(is_new == expected.try_emplace(column, i).second);
      REQUIRE(*term == std::pair(column, expected[column]));
      if (random() % 3 == 0) {
        map.erase(term);
        expected.erase(column);
      }
      REQUIRE((map.find(column) == map.end()) == !expected.contains(column));
      if (i % 100 == 0) map = CoefficientMap(map);
    }
    CHECK(std::map<std::uint64_t, double>(map.begin(), map.end()) == expected);
    CHECK(map.size() == expected.size());
    const CoefficientMap taken = std::move(map);
    CHECK(taken.size() == expected.size());
    // The standard leaves a moved-from std::map unspecified; this map has to be empty.
    CHECK(map.empty());
    map = taken;
    map.clear();
    CHECK(map.empty());
  }
}
