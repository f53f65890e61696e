/*
 * Compares the text of the result tables and of print with what a small set of results should
 * give. The helper fills two buses, one branch and one generator in the second time step only, so
 * the expected tables can be written out in full. The other two tests cover a step that is out of
 * range, and the order in which print puts its titles and tables.
 */
#include "engine/simulations/opf/tables.hpp"

#include <doctest/doctest.h>

#include "tests/console.hpp"

using namespace zelk;

namespace {

OptimalPowerFlowResults two_steps() {
  OptimalPowerFlowResults results({.nbus = 2, .nbr = 1, .ngen = 1}, {0, 3600});
  // The second voltage is 0 + 1j, which the bus table shows as magnitude 1 and angle 90 degrees.
  results.voltage.col(1) = arma::cx_vec{{1, 0}, {0, 1}};
  results.Sbus.col(1) = arma::cx_vec{{-12.5, 3}, {1000, 0}};
  // Loading is kept as a fraction, so 0.5 appears as 50.000000 under the percent heading.
  results.loading(0, 1) = 0.5;
  results.generator_power(0, 1) = 7;
  results.generator_producing(0, 1) = 1;
  return results;
}

}  // namespace

TEST_CASE("A time step of an optimal power flow is a table for each family") {
  const OptimalPowerFlowResults results = two_steps();
  CHECK(get_buses_table(results, 1) ==
        "Bus  Voltage (p.u.)  Angle (deg)       P (MW)  Q (MVAr)\n"
        "  0        1.000000     0.000000   -12.500000  3.000000\n"
        "  1        1.000000    90.000000  1000.000000  0.000000\n");
  CHECK(get_branches_table(results, 1) ==
        "Branch   Pf (MW)  Qf (MVAr)   Pt (MW)  Qt (MVAr)  Loading (%)  Losses (MW)  tap module (p.u.)  "
        "tap angle (rad)\n"
        "     0  0.000000   0.000000  0.000000   0.000000    50.000000     0.000000           0.000000  "
        "       0.000000\n");
  CHECK(
      get_generators_table(results, 1) ==
      "Generator    P (MW)  Q (MVAr)  Pshedding (MW)  Cost (Curr)  Producing  Starting up  Shutting down  Invested\n"
      "        0  7.000000  0.000000        0.000000     0.000000          1            0              0         0\n");
  CHECK(get_hvdc_table(results, 1) == "HVDC Link  Pf (MW)  Loading (%)\n");
  CHECK(get_vsc_table(results, 1) == "VSC  Pf (MW)  Loading (%)\n");
  CHECK(get_shunts_table(results, 1) == "Shunt  Q (MVAr)\n");
}

TEST_CASE("A step that is not there has no table, but of a family without devices") {
  const char* no_step = "Mat::operator(): index out of bounds";
  OptimalPowerFlowResults results = two_steps();
  CHECK_THROWS_WITH_AS(get_branches_table(results, 2), no_step, std::out_of_range);
  // Without batteries no row is built and so no cell is read, which is why the missing step goes
  // unnoticed here.
  CHECK(get_batteries_table(results, 2) == "Battery  P (MW)  E (MWh)  Invested\n");
  const Captured out(std::cout);
  CHECK_THROWS_AS(print(results, 2), std::out_of_range);
  // The title is written before its table is made, so it is already out when the exception comes.
  CHECK(out.text() == "\nBuses:\n");

  // The voltages remain, but a bus row needs the power too, so even step 0 fails now.
  results.Sbus.reset();
  CHECK_THROWS_WITH_AS(get_buses_table(results, 0), no_step, std::out_of_range);
}

TEST_CASE("All tables of a step are printed under their titles") {
  const OptimalPowerFlowResults results = two_steps();
  const Captured out(std::cout);
  print(results, 0);
  CHECK(out.text() == "\nBuses:\n" + get_buses_table(results, 0) + "\n\nBranches:\n" + get_branches_table(results, 0) +
                          "\n\nHVDC:\n" + get_hvdc_table(results, 0) + "\n\nVSC:\n" + get_vsc_table(results, 0) +
                          "\n\nGenerators:\n" + get_generators_table(results, 0) + "\n\nBatteries:\n" +
                          get_batteries_table(results, 0) + "\n\nShunts:\n" + get_shunts_table(results, 0) + "\n");
}
