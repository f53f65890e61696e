/*
 * Checks the linear factors that tell how injections and outages move the flows on branches. The
 * expected values come from grids small enough to work out by hand, from relations between the
 * factors, and from the DC power flow, which has to give the same flows. Rows of the PTDF are
 * branches and columns are buses. LinearAnalysis works on a compiled circuit, so each test
 * finishes its grid before it calls circuit_of.
 */
#include "engine/simulations/contingencies/linear_analysis.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/switch.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

NumericalCircuit circuit_of(const MultiCircuit& grid) {
  Logger logger;
  return compile(grid, logger);
}

// The tolerance holds for each entry by itself, and matrices of different size are never the same.
bool same(const arma::mat& a, const arma::mat& b) { return arma::approx_equal(a, b, "absdiff", 1e-12); }

/// The flows of the DC power flow, MW.
arma::vec dc_flows(const NumericalCircuit& nc) {
  PowerFlowOptions options;
  options.solver_type = SolverType::DC;
  return arma::real(multi_island_pf_nc(nc, options).Sf);
}

}  // namespace

TEST_CASE("Sensitivities of a ring of three equal lines") {
  const LinearAnalysis lin(circuit_of(three_bus_ring()));
  // Two thirds take the direct way to the slack bus B1, one third the way round.
  const arma::mat PTDF{{0, -2.0 / 3, -1.0 / 3}, {0, 1.0 / 3, -1.0 / 3}, {0, 1.0 / 3, 2.0 / 3}};
  // The lines point round the ring: what one has carried goes the other way through both others.
  const arma::mat LODF(3, 3, arma::fill::value(-1));
  CHECK(same(lin.PTDF(), PTDF));
  CHECK(same(lin.LODF(), LODF));
  // The columns have to come in the order asked for, 2 before 1.
  CHECK(same(lin.ptdf_columns({2, 1}), PTDF.cols(arma::uvec{2, 1})));
  // The chosen rows come back as columns, hence the transposed expectation.
  CHECK(same(lin.ptdf_rows({2, 0}), PTDF.rows(arma::uvec{2, 0}).t()));
  CHECK(same(lin.lodf_columns({1}), LODF.col(1)));
  CHECK_THROWS_AS(lin.ptdf_rows({3}), std::out_of_range);
  CHECK_THROWS_AS(lin.get_corrected_injections(arma::vec(4)), std::invalid_argument);
  // The slack bus takes whatever brings the sum to zero: its 1 becomes -(2 + 3) = -5.
  CHECK(same(lin.get_corrected_injections({1, 2, 3}), arma::vec{-5, 2, 3}));
  // get_injections goes back from flows to injections, here -15, 15 and 0, and the PTDF must
  // return the same flows. This needs flows that add up to zero round the ring, as they do
  // wherever injections drive three equal lines.
  CHECK(same(lin.apply_ptdf(lin.get_injections({-10, 5, 5})), arma::vec{-10, 5, 5}));
  // The most that a single bus can change until 100 MW flow: bus B3 on the first line.
  CHECK(lin.get_transfer_limits({10, 0, 0}, {100, 100, 100})(0) == doctest::Approx(-270));
}

TEST_CASE("A distributed slack takes the power back at all buses that hold a voltage") {
  MultiCircuit grid = three_bus_ring();
  add_generator(grid, {.bus = grid.buses[2], .name = "G3"});
  const NumericalCircuit nc = circuit_of(grid);
  const arma::mat one_slack = LinearAnalysis(nc).PTDF();
  const LinearAnalysis lin(nc, true);
  // B1 and B3 each take back half. One MW at B3 then changes the first line by -1/3 + 1/6 = -1/6.
  const arma::vec at_slack = (one_slack.col(0) + one_slack.col(2)) / 2.0;
  for (std::size_t bus = 0; bus < 3; ++bus) CHECK(same(lin.PTDF().col(bus), one_slack.col(bus) - at_slack));
  CHECK(same(lin.ptdf_rows({0, 1, 2}), lin.PTDF().t()));
  // The surplus of 6 is split into halves, which gives 1 - 3 = -2 at B1 and 3 - 3 = 0 at B3.
  CHECK(same(lin.get_corrected_injections({1, 2, 3}), arma::vec{-2, 2, 0}));
}

TEST_CASE("A line that holds the grid together moves no other flow") {
  MultiCircuit grid = two_buses();
  const arma::mat nothing_but_itself{-1.0};
  // Power between the ends of such a line has no other way, so the usual quotient for the LODF
  // would divide by 1 - 1 = 0.
  CHECK(same(LinearAnalysis(circuit_of(grid)).LODF(), nothing_but_itself));
}

TEST_CASE("Corrected values leave out factors that only reactances of both signs can give") {
  MultiCircuit grid = three_bus_ring();
  grid.lines[1]->X = -0.04;
  const NumericalCircuit nc = circuit_of(grid);
  const arma::mat plain = LinearAnalysis(nc).LODF();
  // The second argument keeps a single slack, the third turns the correction on.
  const arma::mat corrected = LinearAnalysis(nc, false, true).LODF();
  // A factor beyond 1.2 in size becomes 0 and is not cut to 1.2, while 1.1 would stay.
  for (std::size_t i = 0; i < plain.n_elem; ++i) CHECK(corrected[i] == (std::abs(plain[i]) > 1.2 ? 0.0 : plain[i]));
}

TEST_CASE("Linear flows are those of the DC power flow") {
  MultiCircuit grid = three_bus_ring();
  const auto& b = grid.buses;
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = b[1], .bus_to = behind});
  add_load(grid, {.bus = behind, .P = 30.0});
  add_transformer(grid, {.bus_from = b[0], .bus_to = b[2], .x = 0.05, .tap_module = 0.95, .tap_phase = 0.1});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = b[1], .bus_to = b[2], .rate = 50.0, .pset = 20.0});
  // doctest runs the test case from its start for each subcase, so the second slack bus is set on
  // a fresh grid. Compilation has to come after this choice.
  SUBCASE("with one slack bus") {}
  SUBCASE("with two slack buses") { b[2]->is_slack.fill(true); }
  const NumericalCircuit nc = circuit_of(grid);
  const LinearAnalysis lin(nc);
  CHECK(same(lin.PTDF().col(3), lin.PTDF().col(1)));  // buses that the switch has made one
  CHECK(same(lin.ptdf_rows({0}), lin.PTDF().row(0).t()));
  // Has to equal the pset of the HVDC line above, since the DC power flow gets that value from the
  // circuit.
  const arma::vec P_hvdc{20.0};
  const arma::cx_vec S = nc.get_power_injections();
  CHECK(arma::approx_equal(lin.get_flows(S, P_hvdc, {}), dc_flows(nc), "absdiff", 1e-9));
  // Each row is a time step. st() transposes without conjugating, where t() would turn the sign of
  // the reactive power.
  const arma::mat two_steps = lin.get_flows2d(arma::join_rows(S, 2.0 * S).st(), arma::repmat(P_hvdc, 2, 1), {});
  CHECK(same(two_steps.row(0).t(), lin.get_flows(S, P_hvdc, {})));
  // The HVDC line takes power from b[1] and delivers it at b[2]. Its outage undoes this, hence the
  // minus sign in the next check.
  CHECK(same(lin.HvdcDF(), lin.PTDF().col(2) - lin.PTDF().col(1)));
  CHECK(same(lin.HvdcODF(), -lin.HvdcDF()));
}

TEST_CASE("A phase shifter forces a flow") {
  MultiCircuit grid = empty_grid();
  const auto from = add_bus(grid, {.name = "from", .is_slack = true});
  const auto to = add_bus(grid, {.name = "to"});
  add_transformer(grid, {.bus_from = from, .bus_to = to, .x = 0.05, .tap_phase = 0.1});
  const LinearAnalysis lin(circuit_of(grid));
  // A phase of 0.1 over a reactance of 0.05 is 2 per unit, which makes 200 MW at a base of 100
  // MVA.
  CHECK(same(lin.phase_shift_flows(), arma::vec{-200.0}));
  // The same shift written as injections at both ends, which add up to zero.
  CHECK(same(lin.phase_shift_injections(), arma::vec{-200.0, 200.0}));
}

TEST_CASE("What cannot be analysed is named") {
  MultiCircuit grid = three_bus_ring();
  grid.buses[0]->is_slack.fill(false);
  // With the slack flag gone as well, nothing is left from which a slack bus could come.
  grid.generators.clear();
  const LinearAnalysis lin(circuit_of(grid));
  // The analysis does not throw here: the factors stay zero, and the logger tells why and names a
  // bus.
  CHECK(lin.PTDF().is_zero());
  REQUIRE(lin.logger().entries.size() == 1);
  CHECK(lin.logger().entries[0].msg == "No slack bus");
  CHECK(lin.logger().entries[0].device == "B1");
}
