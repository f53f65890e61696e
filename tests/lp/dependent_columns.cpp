/*
 * Compares run_from_corner, which is handed two prepared bases, with a plain run_highs of the same
 * model. Ring builds the model hour by hour and extends both bases with each column and row, so
 * that their statuses stay aligned with the model. Status and cost of the two runs must agree, and
 * the run from the corner may need hardly any simplex iterations.
 */
#include "engine/lp/dependent_columns.hpp"

#include <doctest/doctest.h>

#include <random>
#include <utility>
#include <vector>

#include "engine/lp/run_highs.hpp"

using namespace zelk;

namespace {

/// Hours of a ring of buses, each with a unit, a load and a store. Angles and flows follow from their powers. Costs are
/// often equal, and some lines weak.
struct Ring {
  Highs model;
  HighsBasis start;
  HighsBasis corner;  // with the stores among what follows

  // With b buses an hour has 3 b rows, while b - 1 angles and b flows are marked basic, and b
  // stores more in the corner. For 4 buses that is 7 or 11 basic columns for 12 rows.
  Ring(unsigned seed, bool has_shedding) {
    model.setOptionValue("output_flag", false);
    model.setOptionValue("threads", 1);
    std::mt19937 random(seed);
    const auto pick = [&](int from, int to) { return from + static_cast<int>(random() % (to - from + 1)); };
    constexpr HighsInt hours = 250;
    const HighsInt buses = pick(4, 7);
    std::vector<double> cost(buses);
    std::vector<double> rating(buses);
    std::vector<HighsInt> stored;
    for (double& of : cost) of = pick(0, 4) * 10;
    for (double& of : rating) of = pick(1, 12);
    // These columns are fixed at 0 and stand for the hour before the first, so each store begins
    // empty.
    for (HighsInt bus = 0; bus < buses; ++bus) stored.push_back(column(0.0, 0.0, 0.0));
    for (HighsInt t = 0; t < hours; ++t) {
      std::vector<HighsInt> angle;
      std::vector<std::vector<std::pair<HighsInt, double>>> balance(buses);
      for (HighsInt bus = 0; bus < buses; ++bus) {
        // Flows depend on differences of angles alone, so one angle is fixed to make the others
        // unique.
        angle.push_back(bus == 0 ? column(0.0, 0.0, 0.0) : column(0.0, -kHighsInf, kHighsInf, true));
        const HighsInt in = column(0.0, 0.0, 3.0);
        const HighsInt out = column(0.0, 0.0, 3.0);
        const HighsInt energy = column(0.0, 0.0, pick(0, 9));
        // This marks the column added last, so no other column may be added between the energy and
        // this line.
        corner.col_status.back() = HighsBasisStatus::kBasic;
        // Energy now = energy before + 0.9 in - out. The exchange hands over the column of the
        // hour before and leaves this one for the next hour.
        row(0.0, {{energy, 1.0}, {std::exchange(stored[bus], energy), -1.0}, {in, -0.9}, {out, 1.0}});
        balance[bus] = {{column(cost[bus] + pick(-1, 1), 0.0, pick(5, 12)), 1.0}, {in, -1.0}, {out, 1.0}};
        // Each bus can shed its whole load, so these models have a solution whatever the loads and
        // ratings are.
        if (has_shedding) balance[bus].emplace_back(column(1000.0, 0.0, kHighsInf), 1.0);
      }
      for (HighsInt bus = 0; bus < buses; ++bus) {
        const HighsInt next = (bus + 1) % buses;
        const HighsInt flow = column(0.0, -rating[bus], rating[bus], true);
        row(0.0, {{angle[bus], 10.0}, {angle[next], -10.0}, {flow, -1.0}});
        balance[bus].emplace_back(flow, -1.0);
        balance[next].emplace_back(flow, 1.0);
      }
      // Rows are added last because a line adds its flow to the balances of both its ends.
      for (const auto& terms : balance) row(pick(0, has_shedding ? 9 : 12), terms);
    }
  }

 private:
  HighsInt column(double cost, double lower, double upper, bool is_dependent = false) {
    model.addCol(cost, lower, upper, 0, nullptr, nullptr);
    for (HighsBasis* basis : {&start, &corner}) {
      basis->col_status.push_back(is_dependent ? HighsBasisStatus::kBasic : HighsBasisStatus::kNonbasic);
    }
    return model.getNumCol() - 1;
  }

  void row(double value, const std::vector<std::pair<HighsInt, double>>& terms) {
    std::vector<HighsInt> columns;
    std::vector<double> factors;
    for (const auto& [column, factor] : terms) {
      columns.push_back(column);
      factors.push_back(factor);
    }
    model.addRow(value, value, static_cast<HighsInt>(terms.size()), columns.data(), factors.data());
    for (HighsBasis* basis : {&start, &corner}) {
      // Each row is an equation, so its activity sits at its bound and it starts nonbasic.
      basis->row_status.push_back(HighsBasisStatus::kNonbasic);
      basis->valid = true;
    }
  }
};

}  // namespace

TEST_CASE("the corner without dependent columns is the best one of the whole model") {
  int solved = 0;
  for (unsigned seed = 0; seed < 12; ++seed) {
    CAPTURE(seed);
    Ring whole(seed, seed % 5 > 0);
    // The reference gets its own copy of the model and no basis, so it owes nothing to the corner.
    Highs directly;
    directly.passOptions(whole.model.getOptions());
    directly.passModel(whole.model.getLp());
    const HighsModelStatus status = run_highs(directly);
    CHECK(run_from_corner(whole.model, whole.corner, whole.start, 0) == status);
    if (status != HighsModelStatus::kOptimal) continue;
    ++solved;
    CHECK(whole.model.getInfo().simplex_iteration_count < 10);
    CHECK(whole.model.getObjectiveValue() == doctest::Approx(directly.getObjectiveValue()).epsilon(1e-9));
  }
  // Seeds 0, 5 and 10 have no shedding and must end without an optimum; the other 9 can be solved.
  CHECK(solved == 9);
}
