/*
 * Builds lines, switches, HVDC links and converters from their argument structs and checks what
 * the constructors refuse, replace or derive. Arguments that are left out take defaults, so each
 * case names just those it is about. Quantities such as the phase admittances, the virtual taps
 * and the corrected resistance are compared with values worked out by hand.
 */
#include <doctest/doctest.h>

#include "engine/devices/dc_line.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/vsc.hpp"

using namespace zelk;
using doctest::Approx;

namespace {

// Makes a bus with the nominal voltage in kV; a branch with none is built by leaving its buses
// out.
std::shared_ptr<Bus> bus(double kv, bool is_dc = false) {
  return std::make_shared<Bus>(BusArgs{.Vnom = kv, .is_dc = is_dc});
}

}  // namespace

TEST_CASE("a branch needs a positive rate and positive factors") {
  // Both numbers are invalid here, and the message shows that the rate is checked first.
  CHECK_THROWS_WITH_AS(Line({.name = "L1", .rate = 0.0, .contingency_factor = 0.0}), "Rate must be positive at L1",
                       std::invalid_argument);
  CHECK_THROWS_WITH_AS(Line({.name = "L1", .contingency_factor = -1.0}), "Contingency factor must be positive at L1",
                       std::invalid_argument);
  CHECK_THROWS_WITH_AS(Switch({.name = "S1", .protection_rating_factor = 0.0}),
                       "Protection rating factor must be positive at S1", std::invalid_argument);
}

TEST_CASE("a rating that is not positive means no limit, however the series is stored") {
  Line line({.nt = 3});
  Profile<double> dense(3, 50.0, false);
  dense.set(1, 0.0);
  // Here the non-positive value is the default itself, read at step 1 only, while the dense series
  // holds it as an ordinary value. Both must come out as 9999, the number that means no limit.
  Profile<double> sparse(3, -1.0);
  sparse.set(0, 50.0);
  sparse.set(2, 50.0);
  for (const Profile<double>& rate : {dense, sparse}) {
    line.set_rate(rate);
    CHECK(line.rate().to_list() == std::vector{50.0, 9999.0, 50.0});
  }
}

TEST_CASE("the design rate is the rate unless it is given") {
  CHECK(Line({.rate = 80.0}).design_rate.get(0) == 80.0);
  CHECK(Line({.rate = 80.0, .design_rate = 50.0}).design_rate.get(0) == 50.0);
}

TEST_CASE("a branch between voltage levels carries their ratio on its to side") {
  using Taps = std::pair<double, double>;
  // 132 / 33 = 4 goes to the to side. A voltage of 0 or a missing bus would give no usable ratio,
  // so both taps stay 1.
  CHECK(Line({.bus_from = bus(132), .bus_to = bus(33)}).get_virtual_taps() == Taps(1.0, 4.0));
  CHECK(Line({.bus_from = bus(132), .bus_to = bus(0)}).get_virtual_taps() == Taps(1.0, 1.0));
  CHECK(Line({.bus_from = bus(132)}).get_virtual_taps() == Taps(1.0, 1.0));
}

TEST_CASE("the phases of a line are coupled by the difference of its sequence admittances") {
  // y1 = 1/(j0.1) = -j10, y0 = 1/(j0.25) = -j4: (2 y1 + y0)/3 = -j8 and (y0 - y1)/3 = j2
  const Line line({.r = 0.0, .x = 0.1, .b = 0.3, .r0 = 0.0, .x0 = 0.25, .b0 = 0.0});
  const ConductorMatrix series = line.ys_abc().Y;
  CHECK(series[1][1].imag() == Approx(-8.0));
  CHECK(series[1][2].imag() == Approx(2.0));
  CHECK(series[0][1] == 0.0);
  CHECK(line.ysh_abc().Y[2][2].imag() == Approx(0.2));
  CHECK(line.ysh_abc().Y[2][3].imag() == Approx(-0.1));

  // Without zero-sequence data the coupling vanishes, as if y0 were equal to y1, and each phase
  // keeps y1 = -j10.
  const ConductorMatrix uncoupled = Line({.r = 0.0, .x = 0.1}).ys_abc().Y;
  CHECK(uncoupled[1][1].imag() == Approx(-10.0));
  CHECK(std::abs(uncoupled[1][2]) < 1e-12);
}

TEST_CASE("resistance follows the operating temperature") {
  DcLine line({.nt = 2, .r = 0.1, .alpha = 0.004});
  // The reference is 20 degrees: 0.1 * (1 + 0.004 * (70 - 20)) = 0.12, and below 2 * (1 + 0.004 *
  // 25) = 2.2. Step 0 keeps its default temperature and so the plain resistance.
  line.temp_oper.set(1, 70.0);
  CHECK(line.get_r_corrected(0) == 0.1);
  CHECK(line.get_r_corrected(1) == Approx(0.12));
  CHECK(SeriesReactance({.r = 2.0, .temp_oper = 45.0, .alpha = 0.004}).get_r_corrected(0) == Approx(2.2));
}

TEST_CASE("an HVDC link has a dense set-point, its overload cost, and reliability data of its own") {
  HvdcLine link({.nt = 2, .pset = 30.0, .mttf = 5.0, .overload_cost = 7.0});
  // The set-point is stored as a full list even though both steps are equal.
  CHECK(link.Pset.dense_array() == std::vector{30.0, 30.0});
  CHECK(link.cost.get(0) == 7.0);
  // The link declares a member that hides the one of BranchParent. They are two separate values,
  // so code that works through the base does not see this change.
  link.mttf = 6.0;
  CHECK(link.BranchParent::mttf == 5.0);
}

TEST_CASE("a switch may vanish, and costs nothing") {
  // An open normal state does not take the switch out of service: active stays true.
  const Switch breaker({.normal_open = true});
  CHECK(breaker.reducible);
  CHECK(breaker.cost.get(0) == 0.0);
  CHECK(breaker.active.get(0));
}

TEST_CASE("a converter runs from its DC to its AC bus") {
  const auto dc = bus(320, true);
  const auto ac = bus(400);
  // The order of the two buses does not matter, since the constructor swaps them if the AC bus
  // comes first.
  for (const auto& [from, to] : {std::pair(dc, ac), std::pair(ac, dc)}) {
    const Vsc converter({.bus_from = from, .bus_to = to});
    CHECK(converter.bus_from == dc);
    CHECK(converter.bus_to == ac);
  }
  for (const auto& side : {dc, ac}) {
    CHECK_THROWS_WITH_AS(Vsc({.bus_from = side, .bus_to = side}),
                         "Vsc devices must be connected between AC and DC buses.", std::invalid_argument);
  }
  // With one bus missing there is nothing to compare, so neither the check nor the swap takes
  // place.
  CHECK(Vsc({.bus_from = ac}).bus_from == ac);
}

TEST_CASE("a converter always monitors its loading, and its cost is not that of an overload") {
  // The request not to monitor is overridden. The cost comes from the cost argument, unlike that
  // of the HVDC link above, which takes overload_cost.
  const Vsc converter({.overload_cost = 7.0, .monitor_loading = false, .cost = 3.0});
  CHECK(converter.monitor_loading.get(0));
  CHECK(converter.cost.get(0) == 3.0);
}
