/*
 * Tests ClearingModel on small markets that can be worked out by hand, then on random ones against
 * the exhaustive search of best_welfare. The helper clear solves one candidate and passes the
 * result to check_market, so a case that uses it tests the general rules besides its own numbers.
 * Other cases call the model directly, to clear several candidates with one model or to see what
 * it refuses. One looks at settled_orders alone.
 */
#include "engine/simulations/clearing/clearing_model.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <string>

#include "engine/simulations/clearing/settled_orders.hpp"
#include "tests/simulations/clearing/best_welfare.hpp"
#include "tests/simulations/clearing/market.hpp"
#include "tests/simulations/clearing/market_rules.hpp"

using namespace zelk::clearing;
using doctest::Approx;

namespace {

// The first field of an Order is its side. After it come price, power, zone, period, block,
// complex order and mav, with -1 for no block.
constexpr bool sell = true;
constexpr bool buy = false;

ClearingResult clear(const ClearingInput& input, const Candidate& allowed) {
  const ClearingResult result =
      ClearingModel(input, false, 0.0).solveCandidate(allowed.sco_allowed, allowed.block_allowed);
  check_market(input, allowed, result);
  return result;
}

ClearingResult clear(const ClearingInput& input) { return clear(input, all_allowed(input)); }

void check_equal(const std::vector<double>& found, const std::vector<double>& expected) {
  // The loop reads both by the same index, so a difference in size has to end the test here.
  REQUIRE(found.size() == expected.size());
  for (std::size_t i = 0; i < found.size(); ++i) {
    CAPTURE(i);
    CHECK(found[i] == Approx(expected[i]));
  }
}

}  // namespace

TEST_CASE("the last order that is needed sets the price") {
  // Of the 100 wanted, 60 come at 20 and the other 40 are half of the 80 offered at 30, which sets
  // the price. Zone 1 has no orders and so no price; NaN equals nothing, hence isnan.
  const auto result = clear(market({{buy, 50, 100}, {sell, 20, 60}, {sell, 30, 80}, {sell, 40, 10}}));
  check_equal(result.ratio, {1.0, 1.0, 0.5, 0.0});
  check_equal(result.prices_es, {30});
  CHECK(std::isnan(result.prices_pt[0]));
  CHECK(result.welfare == Approx(50 * 100 - 20 * 60 - 30 * 40));
}

TEST_CASE("power flows from the cheap zone to the dear one, and only a full exchange parts their prices") {
  const std::vector<Order> orders{{sell, 10, 100, 0}, {buy, 50, 80, 1}, {sell, 40, 100, 1}};
  // A period is given as import cap, export cap and the fixed demand of zone 0. Here 30 of the 80
  // wanted fit through, and the other 50 come from zone 1's own seller at 40.
  const auto narrow = clear(market(orders, {}, {}, {{-5, 30}}));
  check_equal(narrow.flow, {30});
  check_equal(narrow.prices_es, {10});
  check_equal(narrow.prices_pt, {40});
  // The 80 wanted stay below the cap of 90, so both zones share the price of 10.
  const auto wide = clear(market(orders, {}, {}, {{-5, 90}}));
  check_equal(wide.flow, {80});
  check_equal(wide.prices_pt, {10});
}

TEST_CASE("zone 0 serves the area beyond the market too, and a zone without orders only passes nothing on") {
  const std::vector<Order> orders{{buy, 50, 20, 0}, {sell, 10, 100, 0}};
  // The seller delivers 20 to the buyer and 30 to the area: 50 of its 100.
  check_equal(clear(market(orders, {}, {}, {{-90, 90, 30}})).ratio, {1.0, 0.5});
  // Zone 0 has no orders: zone 1 delivers what the area takes.
  const auto passed_on = clear(market({{buy, 50, 20, 1}, {sell, 10, 100, 1}}, {}, {}, {{-90, 90, 30}}));
  // A negative flow runs from zone 1 to zone 0.
  check_equal(passed_on.flow, {-30});
  check_equal(passed_on.ratio, {1.0, 0.5});
  CHECK(std::isnan(passed_on.prices_es[0]));
}

TEST_CASE("a block is accepted with at least its share, or not at all") {
  const std::vector<Order> orders{{buy, 50, 50}, {sell, 40, 100}, {sell, 10, 60, 0, 0, 0}};
  // The block offers 60 but only 50 are wanted, so it cannot be taken whole, cheap as it is.
  const auto whole = clear(market(orders, {{1.0}}));
  check_equal(whole.ratio, {1.0, 0.5, 0.0});
  check_equal(whole.prices_es, {40});
  // A least share of 0.5 lets the block serve all 50. Accepted in part, it sets the price at its
  // own 10 and neither gains nor loses.
  const auto in_part = clear(market(orders, {{0.5}}));
  check_equal(in_part.ratio, {1.0, 0.0, 50.0 / 60});
  check_equal(in_part.prices_es, {10});
  CHECK(in_part.n_losers == 0);
}

TEST_CASE("the orders of a block share one fate over periods and zones") {
  // Cheap in one period, in vain in the other: 2 x 40 are saved, 2 x 30 more spent.
  const auto result = clear(market({{buy, 90, 2, 0, 0},
                                    {sell, 50, 9, 0, 0},
                                    {buy, 90, 2, 1, 1},
                                    {sell, 20, 9, 1, 1},
                                    {sell, 10, 2, 0, 0, 0},
                                    {sell, 50, 2, 1, 1, 0}},
                                   {{1.0}}, {}, {{}, {}}));
  check_equal(result.ratio, {1, 0, 1, 0, 1, 1});
}

TEST_CASE("of an exclusive group one block is accepted, the one that is worth more") {
  // Against the seller at 40, the first block saves 40 x 30 = 1200 and the second 80 x 20 = 1600.
  // The last 20 come from that seller, a share of 0.2, and so the price is 40.
  const auto result = clear(market({{buy, 50, 100}, {sell, 10, 40, 0, 0, 0}, {sell, 20, 80, 0, 0, 1}, {sell, 40, 100}},
                                   {{1.0, 0}, {1.0, 0}}));
  check_equal(result.ratio, {1.0, 0.0, 1.0, 0.2});
  check_equal(result.prices_es, {40});
  check_equal(result.paradox_net, {0, 80 * 20});
}

TEST_CASE("a complex order comes with its fixed term, and with its least power in each period") {
  const auto book = [](double mic, double mav) {
    return market({{buy, 40, 60}, {sell, 10, 50, 0, 0, -1, 0, mav}}, {}, {mic});
  };
  // The buyer gets 50 of its 60 and sets the price at 40. The plant earns 50 x 30 = 1500 over its
  // cost, of which the fixed term leaves 500.
  const auto taken = clear(book(1000, 50));
  check_equal(taken.ratio, {50.0 / 60, 1.0});
  check_equal(taken.prices_es, {40});
  check_equal(taken.paradox_net, {500});
  CHECK(taken.welfare == Approx(500));
  check_equal(clear(book(1600, 0)).ratio, {0.0, 0.0});   // welfare 1500 does not pay for it
  check_equal(clear(book(1000, 51)).ratio, {0.0, 0.0});  // it can't sell that much
  CHECK(clear(book(-1000, 0)).welfare == Approx(1500));  // no income condition, and no bonus either
}

TEST_CASE("losses are counted, and those of more than 1 break the income condition") {
  // The block sells 50 where 40 are wanted at 30 and the rest at `price`: that is what all get.
  const auto book = [](double price) {
    return market({{buy, 90, 40}, {buy, price, 20}, {sell, 10, 50, 0, 0, 0}}, {{1.0}});
  };
  const auto check_loss = [&](double price, int losers, bool is_ok) {
    // The buyer at `price` gets 10 of its 20 and so sets the price. At 9.99 the block loses 50 x
    // 0.01 = 0.5, which is counted but tolerated; at 9.9 it loses 5, which is too much.
    const auto result = clear(book(price));
    check_equal(result.paradox_net, {50 * (price - 10)});
    CHECK(result.n_losers == losers);
    CHECK(result.income_ok == is_ok);
  };
  check_loss(10.0, 0, true);
  check_loss(9.99, 1, true);
  check_loss(9.9, 1, false);
}

TEST_CASE("where several prices fit, nobody loses at those found, whatever the order of the orders") {
  // The plant serves the town. Prices from 50 to 90 fit, and from 60 on it earns its fixed term.
  std::vector<Order> orders{{sell, 40, 100, 0, 0, -1, 0}, {buy, 50, 100}, {buy, 90, 100}};
  // next_permutation goes through all six orders only because the list starts sorted by price; it
  // reports false once it is back at the start.
  do {
    const auto result = clear(market(orders, {}, {2000}));
    CHECK(result.income_ok);
    // 100 x (90 - 40) less the fixed term of 2000. At a price of 60 the plant earns just 100 x 20
    // = 2000.
    CHECK(result.welfare == Approx(3000));
  } while (std::ranges::next_permutation(orders, {}, &Order::price).found);
}

TEST_CASE("prices that leave one order with a loss here and another there meet in between") {
  // The block is accepted in part, so that both prices sum to 100. Each plant needs 45 in its period.
  std::vector<Order> orders;
  for (const std::int32_t p : {0, 1}) {
    orders.insert(orders.end(), {{buy, 90, 150, 0, p},
                                 {buy, 30, 100, 0, p},
                                 {sell, 70, 100, 0, p},
                                 {sell, 50, 100, 0, p, 0},
                                 {sell, 20, 100, 0, p, -1, p}});
  }
  // In each period the plant sells 100 and half the block 50, for a welfare of 13500 - 2000 - 2500
  // - 2500 = 6500. The unserved orders at 30 and 70 allow any price between them, but at 30 a
  // plant would be 1500 short. Only prices from 45 to 55 in both periods pay for both plants.
  const auto result = clear(market(orders, {{0.1}}, {2500, 2500}, {{}, {}}));
  CHECK(result.welfare == Approx(13000));
  CHECK(result.prices_es[0] + result.prices_es[1] == Approx(100));
  CHECK(result.income_ok);
}

TEST_CASE("an order of both a block and a complex order needs both") {
  const ClearingInput input =
      market({{buy, 50, 40}, {sell, 10, 20, 0, 0, 0, 0}, {sell, 10, 10, 0, 0, 0, 0}, {sell, 40, 50}}, {{1.0}}, {5});
  // Index 1 is the first order that belongs to both. Forbidding either the block or the complex
  // order must bring it down to 0.
  CHECK(clear(input).ratio[1] == Approx(1));
  CHECK(clear(input, {{0}, {1}}).ratio[1] == 0);
  CHECK(clear(input, {{1}, {0}}).ratio[1] == 0);
}

TEST_CASE("a market that cannot balance says so, and the model clears the next candidate all the same") {
  // Only the block can serve the area beyond the market.
  const ClearingInput input = market({{sell, 10, 30, 0, 0, 0}, {buy, 50, 1}}, {{0.1}}, {}, {{0, 0, 20}});
  ClearingModel model(input);
  // Without the block only a buyer is left, and with both caps at 0 nothing can flow in to meet
  // the 20.
  const auto result = model.solveCandidate({}, {0});
  CHECK(!result.optimal);
  CHECK(result.status == "Infeasible");
  CHECK(result.prices_es.empty());
  CHECK(!result.income_ok);
  // After a failure no solution is kept, so that of an earlier candidate cannot be taken for this
  // one's. After a success there is a value for each column.
  CHECK(model.last_solution().empty());
  check_market(input, all_allowed(input), model.solveCandidate({}, {1}));
  CHECK(model.last_solution().size() == static_cast<std::size_t>(model.n_cols()));
  // The market has no complex orders, so a mask with one entry for them does not fit.
  CHECK_THROWS_WITH_AS(model.solveCandidate({1}, {1}), "allowed-mask sizes do not match the input",
                       std::invalid_argument);
}

TEST_CASE("powers in watts give the same market") {
  const auto result =
      clear(market({{buy, 50, 100e6}, {sell, 20, 60e6}, {sell, 30, 80e6}, {sell, 10, 30e6, 0, 0, 0}}, {{1.0}}));
  // The block gives 30e6 and the seller at 20 gives 60e6; the last 10e6 are an eighth of the 80e6
  // offered at 30.
  check_equal(result.ratio, {1.0, 1.0, 0.125, 1.0});
  check_equal(result.prices_es, {30});
  check_equal(result.paradox_net, {20 * 30e6});
}

TEST_CASE("orders that no block and no exchange can reach are settled beforehand") {
  // The simple orders may have 5 to sell to the other zone, or buy up to 40 from there and 20 from the block.
  const ClearingInput input = market({{buy, 90, 70},
                                      {buy, 60, 20},
                                      {buy, 50, 20},
                                      {buy, 5, 30},
                                      {sell, 10, 20},
                                      {sell, 40, 20},
                                      {sell, 70, 50},
                                      {sell, 80, 20},
                                      {sell, 30, 20, 0, 0, 0}},
                                     {{1.0}}, {}, {{-40, 5}});
  // A share of 0.5 marks the orders that settled_orders leaves open.
  std::vector<double> shares(input.n_orders(), 0.5);
  for (const auto& [order, share] : settled_orders(input)) shares[order] = share;
  // To sell 5, the simple orders need a price of 70: 75 sold, 70 bought. To buy 60, they need 50:
  // 40 sold, 100 bought. Orders with prices outside 50 to 70 are therefore settled, and those from
  // 50 to 70 stay open, as does the block's.
  check_equal(shares, {1, 0.5, 0.5, 0, 1, 1, 0.5, 0, 0.5});
}

TEST_CASE("random order books are cleared by the rules, for the welfare that no combination beats") {
  std::vector<std::uint64_t> seeds(400);
  std::iota(seeds.begin(), seeds.end(), 0);
  // Here HiGHS has missed the optimum or ended the process.
  seeds.insert(seeds.end(), {13269, 100804, 144734, 155065});
  int cleared = 0;
  for (const std::uint64_t seed : seeds) {
    CAPTURE(seed);
    const ClearingInput input = random_market(seed);
    ClearingModel model(input, false, 0.0);
    // One model clears both candidates, so anything left over from the first would show in the
    // second.
    for (const bool allowed : {true, false}) {
      const Candidate candidate = all_allowed(input, allowed);
      const auto result = model.solveCandidate(candidate.sco_allowed, candidate.block_allowed);
      const double best = best_welfare(input, candidate);
      // best_welfare is -infinity if no combination is possible, and just then the model must
      // report failure.
      CHECK(result.optimal == std::isfinite(best));
      if (!result.optimal) continue;
      ++cleared;
      check_market(input, candidate, result);
      CHECK(result.welfare == Approx(best).epsilon(1e-5));
    }
  }
  // Of 808 candidates more than 600 must have an answer, or the comparisons above would test too
  // little.
  CHECK(cleared > 600);
}

TEST_CASE("a wrong array is named") {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // Each fault is the message expected and the change to a valid market that brings it about. That
  // market has two orders, one block, one period and no complex orders, which the counts in the
  // messages reflect.
  const struct {
    const char* message;
    std::function<void(ClearingInput&)> spoil;
  } faults[] = {
      {"zone has 1 entries, but there are 2 prices", [](auto& input) { input.zone.pop_back(); }},
      {"power has 3 entries, but there are 2 prices", [](auto& input) { input.power.push_back(1); }},
      {"block_excl_group has 0 entries, but there are 1 blocks", [](auto& input) { input.block_excl_group.clear(); }},
      {"export_cap has 0 entries, but there are 1 periods", [](auto& input) { input.export_cap.clear(); }},
      {"period_idx[1] is 1, but there are 1 periods", [](auto& input) { input.period_idx[1] = 1; }},
      {"period_idx[0] is negative: -1", [](auto& input) { input.period_idx[0] = -1; }},
      {"block_idx[0] is 1000000, but there are 1 blocks", [](auto& input) { input.block_idx[0] = 1'000'000; }},
      {"sco_idx[0] is 0, but there are 0 complex orders", [](auto& input) { input.sco_idx[0] = 0; }},
      {"block_excl_group[0] is 0, but there are 0 exclusive groups",
       [](auto& input) { input.block_excl_group[0] = 0; }},
      {"price[1] is nan", [=](auto& input) { input.price[1] = nan; }},
      {"power[0] is inf", [](auto& input) { input.power[0] = kHighsInf; }},
      {"import_cap[0] is nan", [=](auto& input) { input.import_cap[0] = nan; }},
      {"price[1] makes a value of -2e+21, more than can be compared", [](auto& input) { input.price[1] = -1e20; }},
      {"dt is 0, but a period has a length", [](auto& input) { input.dt = 0; }},
  };
  for (const auto& fault : faults) {
    // Built anew for each fault, so that the changes do not add up and hide one another.
    ClearingInput input = market({{buy, 50, 40}, {sell, 10, 20, 0, 0, 0}}, {{1.0}});
    fault.spoil(input);
    CHECK_THROWS_WITH_AS(ClearingModel{input}, fault.message, std::invalid_argument);
  }
  // An import cap of 1 above an export cap of -1 leaves the flow no range. This is refused by
  // HiGHS and not by the checks of the arrays, hence the other type of exception.
  CHECK_THROWS_WITH_AS(ClearingModel(market({}, {}, {}, {{1, -1}})), "HiGHS rejected the clearing model",
                       std::runtime_error);
}
