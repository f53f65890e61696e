/*
 * Checks how buses are split by type and which PV bus is promoted when there is no slack.
 */
#include "engine/compiler/simulation_indices.hpp"

#include <doctest/doctest.h>

using namespace zelk;

TEST_CASE("buses are sorted by type, and a PV bus becomes slack for want of one") {
  struct Row {
    std::vector<int> types;
    arma::vec P;
    arma::uvec vd;
    arma::uvec pv;
    arma::uvec no_slack;
  };
  // Without a slack, the PV bus with the most power is taken: 50 beats 10. At 30 each the first
  // wins, as it does when both are negative. With no PV bus either, the slack list stays empty.
  const Row rows[] = {
      {{3, 1, 2, 1}, {0, 0, 0, 0}, {0}, {2}, {1, 2, 3}}, {{3, 3, 4, 5}, {0, 0, 0, 0}, {0, 1}, {}, {2, 3}},
      {{1, 2, 2}, {0, 10, 50}, {2}, {1}, {0, 1}},        {{1, 2, 2}, {0, 30, 30}, {1}, {2}, {0, 2}},
      {{1, 2, 2}, {0, -5, -1}, {1}, {2}, {0, 2}},        {{1, 1}, {0, 0}, {}, {}, {0, 1}},
  };
  for (const Row& row : rows) {
    std::vector<BusMode> types;
    for (const int type : row.types) types.push_back(static_cast<BusMode>(type));
    const SimulationIndices indices(row.P, types);
    CHECK(arma::approx_equal(indices.vd, row.vd, "absdiff", 0));
    CHECK(arma::approx_equal(indices.pv, row.pv, "absdiff", 0));
    CHECK(arma::approx_equal(indices.no_slack, row.no_slack, "absdiff", 0));
    // Promotion must also rewrite the bus's type, not just the index lists.
    for (const auto slack : row.vd) CHECK(indices.types[slack] == BusMode::Slack);
  }
  CHECK_THROWS_WITH(SimulationIndices({0.0}, {BusMode{}}), "BusMode to string failed");
}
