// Building a model of 100,000 rows with a million terms and handing it to HiGHS, against solving it. Each row balances
// a step of a chain of stores: what comes in from its neighbours and its supplies meets its demand.

#include <chrono>
#include <iostream>

#include "engine/core/format.hpp"
#include "engine/lp/model.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;
using Clock = std::chrono::steady_clock;

constexpr int rows = 100'000;
constexpr int supplies = 8;

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

LpModel chain_of_stores() {
  LpModel model("stores");
  LpExp cost;
  LpVarPtr before = model.add_var("stored", 0.0, 0.0);
  for (int row = 0; row < rows; ++row) {
    const LpVarPtr stored = model.add_var("stored", 0.0, 50.0);
    LpExp balance = before - stored;
    for (int supply = 0; supply < supplies; ++supply) {
      const LpVarPtr power = model.add_var("power", 0.0, 10.0);
      balance += power;
      cost += (10.0 + (row * 7 + supply * 13) % 40) * power;
    }
    model.add_cst(std::move(balance) == 30.0 + row % 24);
    before = stored;
  }
  model.minimize(std::move(cost));
  return model;
}

}  // namespace

int main() {
  keep_freed_memory();
  for (int run = 0; run < 3; ++run) {
    auto start = Clock::now();
    const LpModel model = chain_of_stores();
    const double building = seconds_since(start);
    start = Clock::now();
    const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
    const double solving = seconds_since(start);
    std::cout << zelk::format("{} rows of {} terms: built in {:.3f} s, {} in {:.2f} s, {:.0f} times as long\n", rows,
                              supplies + 2, building, result.status_name, solving, solving / building);
  }
}
