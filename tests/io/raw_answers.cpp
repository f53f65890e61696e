// Small RAW files, each with the answer that the rules of the format give. Bus 1 is the swing bus at V1; loads are
// shunts, so that the networks are linear and the answers follow from a formula.

#include <doctest/doctest.h>

#include <complex>
#include <numbers>

#include "engine/compiler/compile.hpp"
#include "engine/io/psse/read_raw_file.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/io/log.hpp"

using namespace zelk;
using namespace std::complex_literals;

namespace {

using Complex = std::complex<double>;
using Texts = std::vector<std::string>;

// Magnitude and angle repeat what the record of bus 1 stores, 1.02 and 10.0 degrees: pi / 18 is 10
// degrees. Change both together.
const Complex V1 = std::polar(1.02, std::numbers::pi / 18.0);
constexpr Complex Z(0.01, 0.1);  // of every branch
constexpr Complex Y(0.5, -0.2);  // of the shunt at bus 2: 50 MW and 20 MVAr

/// Behind an impedance z and ratios t1 and t2 on either side of it.
Complex behind(Complex V, Complex z, double t1 = 1.0, double t2 = 1.0) { return V / t1 / (1.0 / t2 + z * t2 * Y); }

// All four buses stay in the file even where a case uses two. Buses 1 and 2 share 230 kV, bus 3
// has 220 and bus 4 has 23, so a case picks its voltage step by picking its bus. The text ends
// with the fixed shunt group open: what is appended must be a shunt record or a line that closes
// the group.
const std::string buses =
    "0, 100.0, 33\n\n\n1,'A',230.0,3,1,1,1,1.02,10.0\n2,'B',230.0,1\n3,'C',220.0,1\n4,'D',23.0,1\n"
    "0 / END OF BUS DATA, BEGIN FIXED SHUNT DATA\n";

// Y on the 100 MVA base of the header: 0.5 * 100 = 50 MW and -0.2 * 100 = -20 MVAr, both at a
// voltage of 1.0.
std::string shunt(int bus) { return std::to_string(bus) + ",'1',1,50.0,-20.0\n"; }

// Closes the shunt group left open by the buses and ends the file, so it has to come last. The
// 0.01 and 0.1 are Z.
std::string branch(int to) {
  return "0 / END OF FIXED SHUNT DATA, BEGIN BRANCH DATA\n1," + std::to_string(to) +
         ",'1',0.01,0.1,0.0,0,0,0,0,0,0,0,1\n0 / END OF BRANCH DATA\nQ\n";
}

/// From bus 1. The codes say how the voltages of the windings are given.
std::string transformer(int to, int CW, const std::string& winding1, const std::string& winding2) {
  // A third bus of 0 makes it a record of two windings on four lines. The two codes after CW are
  // 1, so the impedance is per unit of the system base and equals Z. Each winding text is a ratio
  // or a voltage in kV, then the rated voltage in kV, where 0 stands for the voltage of the bus.
  return "0 / END OF FIXED SHUNT DATA, BEGIN TRANSFORMER DATA\n1," + std::to_string(to) + ",0,'1'," +
         std::to_string(CW) + ",1,1,0,0,2,'',1\n0.01,0.1,100\n" + winding1 + "\n" + winding2 +
         "\n0 / END OF TRANSFORMER DATA\nQ\n";
}

// Returns the complex voltages per unit, in the order of the buses in the file. The tolerance is
// tighter than the 1e-8 of check_voltage, so that what is left of the iteration does not fail a
// comparison. Messages of the compiler go to a local logger and are dropped; the callers look only
// at those of the reader.
arma::cx_vec solve(const MultiCircuit& grid, bool from_stored_voltages = false) {
  Logger logger;
  PowerFlowOptions options;
  options.tolerance = 1e-9;
  return multi_island_pf_nc(compile(grid, logger, 0, {.use_stored_guess = from_stored_voltages}), options).V;
}

// Comparing both parts checks the angle as well as the magnitude. Approx adds 1 to the larger
// value before it multiplies by epsilon, so a part near zero still has a tolerance of about 1e-8.
void check_voltage(Complex actual, Complex expected) {
  CHECK(actual.real() == doctest::Approx(expected.real()).epsilon(1e-8));
  CHECK(actual.imag() == doctest::Approx(expected.imag()).epsilon(1e-8));
}

}  // namespace

TEST_CASE("voltages behind lines and transformers are those of the format") {
  struct Case {
    const char* what;
    int bus;
    std::string branch;
    Complex V;
  };
  // Each element spells out Case because a braced list in a range-for needs one type for all its
  // elements. Two worked ratios: 241.5 kV on a 230 kV bus is 1.05, whatever the rating of 242;
  // 1.05 per unit of that rating is 1.05 * 242 / 230 = 1.105 per unit of the bus.
  for (const Case& c : {
           Case{"a line", 2, branch(2), behind(V1, Z)},
           Case{"a line between two voltages", 3, branch(3), behind(V1, Z)},
           Case{"the ratio of the first winding", 2, transformer(2, 1, "1.05,0", "1.0,0"), behind(V1, Z, 1.05)},
           Case{"the ratio of the second winding", 2, transformer(2, 1, "1.0,0", "0.9,0"), behind(V1, Z, 1.0, 0.9)},
           Case{"per unit of the bus, whatever the rating", 4, transformer(4, 1, "1.05,242", "0.9,22"),
                behind(V1, Z, 1.05, 0.9)},
           Case{"in kV", 4, transformer(4, 2, "241.5,242", "20.7,22"), behind(V1, Z, 1.05, 0.9)},
           Case{"per unit of the rating", 4, transformer(4, 3, "1.05,242", "0.9,22"),
                behind(V1, Z, 1.05 * 242.0 / 230.0, 0.9 * 22.0 / 23.0)},
           Case{"per unit of the rating, between buses of one voltage", 2, transformer(2, 3, "1.0,225", "1.0,230"),
                behind(V1, Z, 225.0 / 230.0)},
           Case{"the other way round", 2, transformer(2, 3, "1.0,230", "1.0,225"), behind(V1, Z, 1.0, 225.0 / 230.0)},
       }) {
    CAPTURE(c.what);
    Logger logger;
    const MultiCircuit grid = read_raw_text(buses + shunt(c.bus) + c.branch, "case.raw", logger);
    const arma::cx_vec V = solve(grid);
    check_voltage(V(0), V1);  // no machine holds it
    // The buses are numbered from 1 in file order, hence the row. The expected value follows from
    // the current t2 * Y * V2 through z: V / t1 - z * t2 * Y * V2 = V2 / t2, solved for V2.
    check_voltage(V(c.bus - 1), c.V);
    CHECK(log_of(logger, LogSeverity::Warning).empty());
  }
}

TEST_CASE("a transformer has the iron losses of its file, whatever its rated voltages") {
  struct Case {
    const char* core;  // CM, MAG1, MAG2
    const char* windings;
    double voltage;  // of the first winding where it loses 1 MW, per unit of its bus
  };
  for (const Case& c : {
           Case{"1,0.01,0", "1.0,0\n1.0,0", 1.0},
           Case{"1,0.01,0", "1.0,245\n1.0,22", 1.0},
           Case{"1,0.01,0", "1.0,1\n1.0,1", 1.0},
           Case{"1,0.01,0", "1.05,0\n0.9,0", 1.0},
           Case{"2,1000000,0.01", "1.0,241.5\n1.0,22", 1.05},
       }) {
    CAPTURE(c.windings);
    Logger logger;
    // Bus 4 has no load and the resistance is 0.0, so the core is all that can lose active power.
    const MultiCircuit grid = read_raw_text(buses + "0 / , BEGIN TRANSFORMER DATA\n1,4,0,'1',1,1," + c.core +
                                                ",2,'',1\n0.0,0.1,100\n" + c.windings + "\nQ\n",
                                            "case.raw", logger);
    const double losses = multi_island_pf_nc(compile(grid, logger), {}).losses(0).real();
    // The loss grows with the square of the voltage, and std::norm is already the squared
    // magnitude: 1.02² = 1.0404 MW for the first four cases, 1.0404 / 1.05² = 0.944 MW for the
    // last.
    CHECK(losses == doctest::Approx(std::norm(V1) / (c.voltage * c.voltage)).epsilon(1e-3));
  }
}

TEST_CASE("a winding whose impedance cancels out keeps its ratio and its phase shift") {
  // 0.1 + 0.3 - 0.4 leaves nothing for the second winding, up to rounding.
  const std::string file =
      "0, 100.0, 33\n\n\n1,'A',230.0,3,1,1,1,1.02,10.0\n2,'B',230.0,1,1,1,1,0.95,40.0\n3,'C',23.0,1,1,1,1,1.0,10.0\n"
      "0 / END OF BUS DATA, BEGIN FIXED SHUNT DATA\n2,'1',1,50.0,-20.0\n"
      "0 / END OF FIXED SHUNT DATA, BEGIN TRANSFORMER DATA\n1,2,3,'1',1,1,1,0,0,2,'',1\n"
      "0,0.1,100,0,0.3,100,0,0.4,100,1.0,10.0\n1.0,0,0\n0.95,0,30.0\n1.0,0,0\nQ\n";
  Logger logger;
  // The star has half of 0.1 + 0.4 - 0.3 = 0.1 on the first winding, 0 on the second and 0.3 on
  // the third. Bus 3 has no load, so the third carries no current and drops out of the answer.
  const MultiCircuit grid = read_raw_text(file, "case.raw", logger);
  const Complex t2 = std::polar(0.95, std::numbers::pi / 6.0);
  // The solution starts from the voltages in the file, where bus 2 already stands at 40 degrees,
  // the 10 of bus 1 plus the shift of 30. The 1e-5i is the small reactance that the second winding
  // is expected to have in place of zero; the ratio and the shift sit behind it.
  check_voltage(solve(grid, true)(1), V1 * t2 / (1.0 + 0.95 * 0.95 * (0.1i + 1e-5i) * Y));
}

TEST_CASE("a machine holds its reactive power at a load bus and with a fixed power factor, else the voltage") {
  // Behind a reactance X without active power: V2² - V1 V2 = X Q
  const auto voltage = [](int type, const std::string& machine) {
    Logger logger;
    // The load at bus 2 takes the first field of the machine, its active power, so the two cancel
    // and the branch carries reactive power alone. That is what the formula above requires.
    const MultiCircuit grid =
        read_raw_text("0, 100.0, 33\n\n\n1,'A',230.0,3,1,1,1,1.0,0.0\n2,'B',230.0," + std::to_string(type) +
                          "\n0 / , BEGIN LOAD DATA\n2,'1',1,1,1," + machine.substr(0, machine.find(',')) +
                          ",0\n0 / , BEGIN GENERATOR DATA\n2,'1'," + machine +
                          "\n0 / , BEGIN BRANCH DATA\n1,2,'1',0.0,0.1,0.0,0,0,0,0,0,0,0,1\nQ\n",
                      "case.raw", logger);
    return std::abs(solve(grid)(1));
  };
  // The upper root of that equation with V1 = 1 and X = 0.1. For Q = 0.3 it is (1 + sqrt(1.12)) /
  // 2 = 1.0292, well away from the 1.05 of a machine that holds its voltage.
  const auto with = [](double Q) {
    return doctest::Approx((1.0 + std::sqrt(1.0 + 4.0 * 0.1 * Q)) / 2.0).epsilon(1e-8);
  };
  // Limits of 99 MVAr leave room for the set point: 1.05 needs (1.05² - 1.05) / 0.1 = 0.525, or
  // 52.5 MVAr.
  const std::string rest = ",99.0,-99.0,1.05,0,100.0,0,0,0,0,1,1";
  const std::string plant = rest + ",100,99,0,1,1,0,1,0,1,0,1";
  CHECK(voltage(1, "0.0,30.0" + rest) == with(0.3));
  CHECK(voltage(2, "0.0,30.0" + rest) == doctest::Approx(1.05));
  CHECK(voltage(2, "40.0,0.0" + plant + ",1,0.8") == doctest::Approx(1.05));
  // Mode 3 fixes the reactive power by the power factor, not by the 0.0 in the record: 40 MW at
  // 0.8 give 40 * 0.6 / 0.8 = 30 MVAr. The sign of the factor is the sign of the reactive power.
  CHECK(voltage(2, "40.0,0.0" + plant + ",3,0.8") == with(0.3));
  CHECK(voltage(2, "40.0,0.0" + plant + ",3,-0.8") == with(-0.3));
}

TEST_CASE("the current of a DC link is that of its own voltage") {
  // 100 MW at 500 kV are 0.2 kA, which lose 4 MW in 100 ohms, and 20 kV. The AC buses have 230 and 23 kV.
  for (const auto& [group, records] : {
           std::pair{"TWO-TERMINAL DC", "'L',1,100,100,480\n1,2,20,5\n4,2,20,18\n"},
           std::pair{"VSC DC LINE", "'V',1,100\n1,2,1,-100,1.05\n4,1,1,480,1\n"},
           std::pair{"VSC DC LINE", "'V',1,100\n1,1,1,480,1\n4,2,1,-100,0.95\n"},
       }) {
    CAPTURE(records);
    Logger logger;
    const MultiCircuit grid = read_raw_text(
        buses + "0 / END OF FIXED SHUNT DATA, BEGIN " + group + " DATA\n" + records + "Q\n", "case.raw", logger);
    const NumericalCircuit circuit = compile(grid, logger);
    const HvdcInjections injections = compute_hvdc_injections(circuit.hvdc_data, arma::zeros(4), circuit.Sbase);
    // The losses are per unit until multiplied by the base. A current worked out from the 230 kV
    // of the bus would be 0.435 kA and lose 18.9 MW.
    CHECK(injections.losses(0) * circuit.Sbase == doctest::Approx(4.0));
  }
}

namespace {

/// A file with a record in most of the groups of its version.
struct Layout {
  int version;
  // Title and records, in the order of the file. The order matters: without titles, place alone
  // identifies a group. Empty records mean a group that is present but has nothing in it.
  std::vector<std::pair<const char*, std::string>> groups;
};

// The titles differ between versions on purpose of the check below, as in VSC DC LINE and VOLTAGE
// SOURCE CONVERTER. The substation records hold lines of a bare 0 that end the inner lists of
// nodes, switches and terminals, not the group.
const std::vector<Layout> layouts = [] {
  const std::string line = "1,2,'1',0.01,0.1,0.0,";
  const std::string transformer = "1,3,0,'1',1,1,1,0,0,2,'',1\n0.01,0.1,100\n1.0\n1.0\n";
  // Version 35 has one more field before the machine base, which moves the status by one place.
  // Two ones in a row make it 1 in either reading.
  const std::string generator = "1,'1',0,0,9,-9,1,0,100,0,0,0,0,0,1,1,9,9,9\n";  // in all versions
  const std::string link = "'L',0,7.85,10,500\n1,2\n2,2\n";
  const std::string load = "2,'1',1,1,1,10.0,5.0\n";
  return std::vector<Layout>{
      {30,
       {{"BUS", "1,'A',230.0,3,0,0,1,1,1.0,0.0\n2,'B',230.0,1,0,0,1,1,1.0,0.0\n3,'C',23.0,1,0,0,1,1,1.0,0.0\n"},
        {"LOAD", load},
        {"GENERATOR", generator},
        {"BRANCH", line + "0,0,0,0,0,0,0,1\n"},
        {"TRANSFORMER", transformer},
        {"AREA", "1,0,0.0,0.0,'NORTH'\n"},
        {"TWO-TERMINAL DC LINE", link},
        {"VSC DC LINE", ""},
        {"SHUNT", "3,1,1.0,1.0,0,100,'',19.0\n"},
        {"TRANSFORMER ADJUSTMENT", "1,-30.0,1.1\n"},
        {"MULTI-TERMINAL DC LINE", ""},
        {"MULTI-SECTION LINE", "1,2,'&1',3\n"},
        {"ZONE", "1,'Z'\n"},
        {"INTER-AREA TRANSFER", ""},
        {"OWNER", "1,'O'\n"},
        {"FACTS DEVICE", "'F',1,2,3\n"}}},
      {33,
       {{"BUS", "1,'A',230.0,3,1\n2,'B',230.0,1,1\n3,'C',23.0,1,1\n"},
        {"LOAD", load},
        {"FIXED SHUNT", ""},
        {"GENERATOR", generator},
        {"BRANCH", line + "0,0,0,0,0,0,0,1\n"},
        {"TRANSFORMER", transformer},
        {"AREA", "1,0,0.0,0.0,'NORTH'\n"},
        {"TWO-TERMINAL DC", link},
        {"VOLTAGE SOURCE CONVERTER", ""},
        {"IMPEDANCE CORRECTION", "1,-30.0,1.1\n"},
        {"MULTI-TERMINAL DC", ""},
        {"MULTI-SECTION LINE", "1,2,'&1',3\n"},
        {"ZONE", "1,'Z'\n"},
        {"INTER-AREA TRANSFER", ""},
        {"OWNER", "1,'O'\n"},
        {"FACTS CONTROL DEVICE", "'F',1,2,3\n"},
        {"SWITCHED SHUNT", "3,1,0,1,1.0,1.0,0,100,'',19.0\n"},
        {"GNE DEVICE", ""},
        {"INDUCTION MACHINE", ""}}},
      {35,
       {{"SYSTEM-WIDE", "GENERAL, THRSHZ=0.0001\n"},
        {"BUS", "1,'A',230.0,3,1\n2,'B',230.0,1,1\n3,'C',23.0,1,1\n"},
        {"LOAD", load},
        {"FIXED SHUNT", ""},
        {"GENERATOR", generator},
        {"BRANCH", line + "'',0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,1\n"},
        {"SYSTEM SWITCHING DEVICE", ""},
        {"TRANSFORMER", transformer},
        {"AREA", "1,0,0.0,0.0,'NORTH'\n"},
        {"TWO-TERMINAL DC", link},
        {"VSC DC LINE", ""},
        {"IMPEDANCE CORRECTION", "1,-30.0,1.1,0.0\n30.0,1.1,0.0,0.0,0.0,0.0\n"},
        {"MULTI-TERMINAL DC", ""},
        {"MULTI-SECTION LINE", "1,2,'&1',3\n"},
        {"ZONE", "1,'Z'\n"},
        {"INTER-AREA TRANSFER", ""},
        {"OWNER", "1,'O'\n"},
        {"FACTS DEVICE", "'F',1,2,3\n"},
        {"SWITCHED SHUNT", "3,'1',1,0,1,1.0,1.0,0,0,100,'',19.0\n"},
        {"GNE", ""},
        {"INDUCTION MACHINE", ""},
        {"SUBSTATION", "1,'S1'\n1,'N1',1\n0\n0\n1,1,'1'\n0\n2,'S2'\n0\n0\n0\n"}}}};
}();

// What the line between two groups says: the group that ends and the one that begins, only the one
// that ends, or nothing. The last way leaves out groups without records, so that places no longer
// count and titles must.
enum class Titles { both, ending, none, beginning_of_those_with_records };

std::string write(const Layout& layout, Titles titles) {
  std::string text = "0, 100.0, " + std::to_string(layout.version) + "\n\n\n";
  for (std::size_t i = 0; i < layout.groups.size(); ++i) {
    const auto& [title, records] = layout.groups[i];
    if (titles == Titles::beginning_of_those_with_records) {
      // The line that names a group also closes the one before it. The first group gets none,
      // since it follows the header directly.
      if (!records.empty()) text += (i > 0 ? "0 / BEGIN " + std::string(title) + " DATA\n" : "") + records;
      continue;
    }
    text += records + "0";
    if (titles == Titles::both) text += " / END OF " + std::string(title) + " DATA";
    if (titles == Titles::both && i + 1 < layout.groups.size()) {
      text += ", BEGIN " + std::string(layout.groups[i + 1].first) + " DATA";
    }
    if (titles == Titles::ending) text += " / end of " + std::string(title) + " cards";
    text += "\n";
  }
  return text + "Q\n";
}

}  // namespace

TEST_CASE("each group is found by its title or by its place") {
  for (const Layout& layout : layouts) {
    for (const Titles titles : {Titles::both, Titles::ending, Titles::none, Titles::beginning_of_those_with_records}) {
      const std::string text = write(layout, titles);
      CAPTURE(text);
      Logger logger;
      const MultiCircuit grid = read_raw_text(text, "case.raw", logger);
      // Each counted group has records for a known number of elements, so a group taken for its
      // neighbour shows up as a wrong count. The link is blocked by its mode of 0 and still has to
      // be counted.
      CHECK(grid.buses.size() == 3);
      CHECK(grid.loads.size() == 1);
      CHECK(grid.generators.size() == 1);
      CHECK(grid.lines.size() == 1);
      CHECK(grid.transformers.size() == 1);
      CHECK(grid.areas.size() == 1);
      CHECK(grid.zones.size() == 1);
      CHECK(grid.hvdc_lines.size() == 1);
      CHECK(grid.upfcs.size() == 1);
      CHECK(grid.controllable_shunts.size() == 1);
      CHECK(grid.substations.size() == (layout.version >= 34 ? 2 : 0));
      CHECK(log_of(logger, LogSeverity::Error).empty());
      // Compared in order and in full, so a warning about a title would fail here too. The text
      // after the bar is empty for these. The substation warning comes first although its group is
      // the last of the file.
      Texts warnings{"Impedance correction tables are not applied|", "Multi-section line groups are not applied|"};
      if (layout.version >= 34) {
        warnings.insert(warnings.begin(), "PSSE 34+ substation node/switch/terminal records were skipped|");
      }
      CHECK(log_of(logger, LogSeverity::Warning) == warnings);
    }
  }
}

TEST_CASE("a title that nobody knows costs no group") {
  const std::string head = "0, 100.0, 33\n\n\n1,'A',230.0,3\n";
  Logger logger;
  // Loads follow buses in version 33, so the place of the unknown title makes its record a load.
  MultiCircuit grid = read_raw_text(
      head + "0 / END OF BUS DATA, BEGIN CONSUMERS DATA\n1,'1',1,1,1,10.0\n0 / END OF CONSUMERS DATA\nQ\n", "case.raw",
      logger);
  CHECK(grid.loads.size() == 1);
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"The title of the record group is unknown: read by its place|consumers"});

  // Nor does a group that nobody knows pass for another one, when that has its own title.
  Logger other;
  // WEATHER stands where loads would, but LOAD appears by name right after it. The record 1,20.0
  // must therefore be dropped with a warning, and the count of loads stay at one.
  grid = read_raw_text(head +
                           "0 / END OF BUS DATA, BEGIN WEATHER DATA\n1,20.0\n0 / END OF WEATHER DATA, BEGIN LOAD DATA\n"
                           "1,'1',1,1,1,10.0\n0 / END OF LOAD DATA\nQ\n",
                       "case.raw", other);
  CHECK(grid.loads.size() == 1);
  CHECK(log_of(other, LogSeverity::Warning) == Texts{"The record group is not read|weather"});
}
