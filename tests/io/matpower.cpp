/*
 * Checks the import of MATPOWER cases by feeding short case texts, written inline, through its two
 * steps: reading the text into a MatpowerCase, then converting that into a MultiCircuit. The early
 * tests look at the parsed tables and statements, the later ones at the devices of the grid. Each
 * step reports through a Logger, the reader into the one inside the case and the converter into
 * the one it is given, and log_of turns the entries of one severity into texts that can be
 * compared as a whole. Since those lists are compared for equality, an additional message or
 * another order fails a test just as a missing message does.
 */
#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/devices/dc_line.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/transformer.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/io/matpower/convert.hpp"
#include "tests/io/log.hpp"

using namespace zelk;

namespace {

using Texts = std::vector<std::string>;
using Numbers = std::vector<double>;

// The name given here comes back as the device of messages about the whole text, as in "No bus
// data|case.m". Messages of reading stay in the logger of the returned case, and exceptions pass
// through to the test.
MatpowerCase parse(const std::string& text) {
  MatpowerCase data;
  parse_matpower_case(data, text, "case.m");
  return data;
}

// The case is a temporary, and its own log is not copied into logger here. A test that needs the
// messages of both steps has to call parse itself and start from data.logger.
MultiCircuit convert(const std::string& text, Logger& logger) {
  return convert_matpower_case(parse(text), "case.m", logger);
}

// Each zero brings its own leading space, so the result can follow a number directly and pad a row
// to the width a table needs: "1 2" + zeros(11) has 13 columns.
std::string zeros(int n) {
  std::string text;
  for (int i = 0; i < n; ++i) text += " 0";
  return text;
}

}  // namespace

TEST_CASE("tables are read as the language that they are written in reads them") {
  // Flattens the rows into pairs, so that one list shows both the values and where rows begin.
  const auto areas = [](const std::string& block) {
    Numbers numbers;
    for (const MatpowerArea& row : parse("mpc.areas = [" + block + "];").areas) {
      numbers.push_back(row.area);
      numbers.push_back(row.price_ref_bus);
    }
    return numbers;
  };
  CHECK(areas("1 3; 2 1") == Numbers{1, 3, 2, 1});
  // The "];" inside the comment must not end the table, and blank or commented lines must not add
  // rows. The 1.9 is cut to 1, not rounded, because the column holds an integer.
  CHECK(areas("\n 1,3 % a note ];\n\n % 9 9\n +2\t1.9;\r\n") == Numbers{1, 3, 2, 1});
  // Three dots drop the rest of their line and join the next one to the same row.
  CHECK(areas("1 ... goes on\n 3") == Numbers{1, 3});
  CHECK(areas("\n%{\n9 9\n%}\n1 3") == Numbers{1, 3});
  CHECK(areas("").empty());

  const auto resistance = [](const std::string& r) {
    // The value is the third of 13 columns. If the expression were split into two elements, the
    // row would grow and r would hold only its first part.
    return parse("mpc.branch = [1 2 " + r + zeros(10) + "];").branches.at(0).r;
  };
  CHECK(resistance(".5") == 0.5);
  CHECK(resistance("-1e-3") == -0.001);
  CHECK(resistance("-Inf") == -std::numeric_limits<double>::infinity());
  CHECK(std::isnan(resistance("NaN")));
  // A number too large for a double is clamped here, whereas a written Inf stays infinite. The
  // base power differs: the same 1e999 throws there.
  CHECK(resistance("1e999") == std::numeric_limits<double>::max());
  CHECK(resistance("135/sqrt(3)") == doctest::Approx(77.942286));
  // The power comes before the product: (1 - 3)^2 is 4, times 2 is 8.
  CHECK(resistance("2 * (1 - 3)^2") == 8.0);
  // The sign binds more weakly than the power: -(2^2) / 0.5 is -8, where (-2)^2 / 0.5 would give
  // +8.
  CHECK(resistance("-2^2/.5") == -8.0);
  // With a space on both sides the minus subtracts; with a space only before it, as in "1 -3"
  // below, it starts a new element.
  CHECK(resistance("1 - 3") == -2.0);
  CHECK(areas("1 -3") == Numbers{1, -3});  // a sign, not a difference
  // After a space a parenthesis opens a new element, so "2 (5-1)" is the two numbers 2 and 4
  // rather than an index into 2.
  CHECK(areas("1 -3*pi/pi; 2 (5-1)") == Numbers{1, -3, 2, 4});
}

TEST_CASE("rows of each width fill the columns that they have") {
  // The bus rows have 13 and 19 columns. The branch rows have 2 + 19 + 2 + 13 + 1 = 37 and, with
  // one more zero, 38. Only the width of 37 selects the extended columns, so the same 1.03 is read
  // in the first branch and ignored in the second.
  const MatpowerCase data = parse("mpc.bus = [\n 7 1 10 5 0 19 1 1.02 30 230 1 1.1 0.9\n 8 2" + zeros(17) +
                                  " \n];\nmpc.branch = [\n" + "1 2" + zeros(19) + " 1.01 1.03" + zeros(13) +
                                  " 0.5\n1 2" + zeros(19) + " 1.01 1.03" + zeros(14) + " 0.5];\n");
  REQUIRE(data.buses.size() == 2);
  CHECK(data.buses[0].name == "7");
  CHECK(data.buses[0].Vmin == 0.9);
  CHECK(data.buses[1].Vmax == 0.0);
  REQUIRE(data.branches.size() == 2);
  CHECK(data.branches[0].extended);
  CHECK(data.branches[0].vset_to == 1.03);
  CHECK(data.branches[0].kdp == 0.5);
  CHECK(!data.branches[1].extended);  // 38 columns are another extension
  CHECK(data.branches[1].vset_to == 0.0);
  CHECK(data.logger.entries.empty());
}

TEST_CASE("buses take names from a list in which a name may be missing") {
  // Follows a bus number to complete a row of 13 columns, semicolon included.
  const std::string bus = " 1" + zeros(11) + ";";
  // An empty name and a name beyond the end of the list both leave the bus its number, here "2"
  // and "5". Inside quotes the characters ; % , and } are plain text and a doubled quote stands
  // for one. The single byte FC is Latin-1 and comes out as the two bytes C3 BC of UTF-8.
  const MatpowerCase data =
      parse("mpc.bus = [1" + bus + "2" + bus + "3" + bus + "4" + bus + "5" + bus +
            "];\nmpc.bus_name = {\n 'North  1';\n ''; % none\n 'Z\xFCrich; O''Brien %1, }';\n \"C, O'Hara\" };");
  Texts names;
  for (const MatpowerBus& bus : data.buses) names.push_back(bus.name);
  CHECK(names == Texts{"North  1", "2", "Z\xC3\xBCrich; O'Brien %1, }", "C, O'Hara", "5"});
}

TEST_CASE("cost polynomials count back from the constant") {
  struct Case {
    const char* row;
    Numbers costs;  // c0, c1, c2
    Texts warnings;
  };
  // The fourth number of a row says how many coefficients follow, highest power first. With 3 of
  // them, 0.11 5 150 gives c2, c1 and c0; with 2, 5 150 gives c1 and c0, and the zeros behind are
  // padding. A fourth coefficient is reported only when it is not zero. Rows that cannot be used
  // leave all three costs at zero and warn.
  for (const Case& c : {
           Case{"2 0 0 3 0.11 5 150", {150, 5, 0.11}, {}},
           Case{"2 0 0 2 5 150 0 0", {150, 5, 0}, {}},
           Case{"2 0 0 1 150", {150, 0, 0}, {}},
           Case{"2 0 0 4 0 0.11 5 150", {150, 5, 0.11}, {}},
           Case{"2 0 0 4 1 0.11 5 150", {150, 5, 0.11}, {"Generator cost terms above the quadratic one are left out|"}},
           Case{"2 0 0 0", {0, 0, 0}, {"No curve points declared|"}},
           Case{"1 0 0 2 0 0 10 100",
                {0, 0, 0},
                {"Piecewise linear generator costs are not converted to quadratic form|"}},
           Case{"3 0 0 1 1", {0, 0, 0}, {"Unsupported curve model|"}},
           Case{"2 0 0", {0, 0, 0}, {"Invalid generator cost row|"}},
       }) {
    CAPTURE(c.row);
    // The empty bus table keeps the text from lacking one altogether, which would be an error of
    // its own.
    const MatpowerCase data = parse("mpc.gen = [1" + zeros(9) + "];\nmpc.gencost = [" + c.row + "];\nmpc.bus = [];");
    const MatpowerGenerator& generator = data.generators.at(0);
    CHECK(Numbers{generator.cost_c0, generator.cost_c1, generator.cost_c2} == c.costs);
    CHECK(log_of(data.logger, LogSeverity::Warning) == c.warnings);
  }
}

TEST_CASE("what describes a table may stand before it") {
  // Costs and names stand before the rows they belong to, so they cannot be joined to generators
  // and buses at the moment they are met.
  const MatpowerCase data = parse("mpc.gencost = [2 0 0 2 5 150];\nmpc.bus_name = {'North'};\nmpc.gen = [1" + zeros(9) +
                                  "];\nmpc.bus = [1 1" + zeros(11) + "];");
  CHECK(data.generators.at(0).cost_c1 == 5.0);
  CHECK(data.buses.at(0).name == "North");
}

TEST_CASE("a file's units are converted as the file says") {
  // Loads of 1500 kW and 300 kvar, a line of 529 and 1058 ohms: 1 and 2 per unit of 230 kV and 100 MVA
  const std::string tables =
      "mpc.baseMVA = 100 % MVA\nmpc.bus = [1 3 1500 300 0 0 1 1 0 230 1 1.1 0.9; 2 1 2000 0 0 0 1 1 0 230 1 1.1 0.9];\n"
      "mpc.branch = [1 2 529 1058" +
      zeros(9) + "];\n";
  // Carried out, this gives Vbase = 230 * 1e3 = 230000 and Sbase = 100 * 1e6, so the divisor is
  // 230000^2 / 1e8 = 529. It needs the names of columns, a continued line and values read back
  // from the case.
  const std::string ohms =
      "[F_BUS, T_BUS, BR_R, ...\n BR_X] = idx_brch;\nVbase = mpc.bus(1, BASE_KV) * 1e3; % in V\n"
      "Sbase = mpc.baseMVA * 1e6;\n"
      "mpc.branch(:, [BR_R BR_X]) = mpc.branch(:, [BR_R BR_X]) / (Vbase^2 / Sbase);\n";
  struct Case {
    std::string program;
    // Six values: R and X of the branch, then Pd and Qd of the first bus and of the second. The
    // loop below runs over the values read, so a shorter list would be indexed past its end.
    Numbers expected;  // R, X, loads
    Texts warnings;
    // The targets of statements that were not carried out, in the order of the program.
    Texts refused;
  };
  const std::string told_ohms = "Converted Ohms to p.u.|";
  const std::string told_kilowatts = "Converted kW to MW|";
  // A remark about units converts the tables and warns; a statement converts them without a word.
  // Where both speak of ohms, 529 is divided once and becomes 1. Statements see the results of
  // earlier ones: Pd is 1500 / 1e3 = 1.5 before Qd is taken as 1.5 * tan(acos(0.8)) = 1.125. The
  // last program is refused four times, for a value that is not one number, an unknown condition,
  // a row beyond the table and two columns put into one, and leaves the values as they were.
  for (const Case& c : {
           Case{"", {529, 1058, 1500, 300, 2000, 0}, {}, {}},
           Case{"% Ohms to p.u., kW to MW", {1, 2, 1.5, 0.3, 2, 0}, {told_ohms, told_kilowatts}, {}},
           Case{ohms, {1, 2, 1500, 300, 2000, 0}, {}, {}},
           // Statements count, whatever a comment says.
           Case{"% Ohms to p.u.\n" + ohms + "% kW to MW has been done\n", {1, 2, 1500, 300, 2000, 0}, {told_ohms}, {}},
           Case{"% kW to MW\nmpc.bus(:, [PD, QD]) = mpc.bus(:, [PD, QD]) / 1e3;",
                {529, 1058, 1.5, 0.3, 2, 0},
                {told_kilowatts},
                {}},
           Case{"pf = 0.8;\nmpc.bus(:, PD) = mpc.bus(:, PD) / 1e3;\nmpc.bus(:, QD) = mpc.bus(:, PD) * tan(acos(pf));",
                {529, 1058, 1.5, 1.125, 2, 1.5},
                {},
                {}},
           Case{"mpc.bus(1, 3) = 5; mpc.bus(1:2, 4) = 1;", {529, 1058, 5, 1, 2000, 1}, {}, {}},
           // A quote begins a text or transposes.
           Case{"a = mpc.bus'; b = a(:, 1).'; c = [1 2]''; d = ['a;' 'b''s;']; mpc.bus(1, 3) = 5; % a's",
                {529, 1058, 5, 300, 2000, 0},
                {},
                {}},
           Case{"pf = 0.8; pf = ones(2); mpc.bus(1, 3) = pf;\nif x, mpc.bus(1, 3) = 5; end\nmpc.bus(3, 3) = 5;"
                "mpc.bus(:, 4) = mpc.bus(:, 3:4);",
                {529, 1058, 1500, 300, 2000, 0},
                {},
                {"mpc.bus(1, 3)", "mpc.bus(1, 3)", "mpc.bus(3, 3)", "mpc.bus(:, 4)"}},
       }) {
    CAPTURE(c.program);
    const MatpowerCase data = parse(tables + c.program);
    const MatpowerBranch& branch = data.branches.at(0);
    const Numbers values{branch.r, branch.x, data.buses[0].Pd, data.buses[0].Qd, data.buses[1].Pd, data.buses[1].Qd};
    for (std::size_t i = 0; i < values.size(); ++i) CHECK(values[i] == doctest::Approx(c.expected[i]));
    CHECK(log_of(data.logger, LogSeverity::Warning) == c.warnings);
    // Collected whatever the severity of the entry, since the message alone identifies a refusal.
    Texts refused;
    for (const LogEntry& entry : data.logger.entries) {
      if (entry.msg == "The statement is not carried out") refused.push_back(entry.device);
    }
    CHECK(refused == c.refused);
  }
}

TEST_CASE("statements below a condition are carried out when it holds, and refused when nobody knows") {
  struct Case {
    std::string program;
    double base_mva;
    // How many assignments to mpc.baseMVA are reported as refused. A statement skipped because its
    // condition is known to be false does not count.
    std::size_t refused = 0;
  };
  // A base power of 100 means that no assignment took effect. A condition on a column holds only
  // if it does for every element: Pd is 50 and 60, so "<= 50" fails. The end of a loop must not
  // close the if around it. A loop body is refused once, not once per turn, and with an unknown
  // condition both branches are refused, since either might apply.
  for (const Case& c : {
           Case{"if off, mpc.baseMVA = 1; end", 100},
           Case{"if on\n mpc.baseMVA = 1;\nend", 1},
           Case{"if on, mpc.baseMVA = 1, else, mpc.baseMVA = 2, end", 1},
           Case{"if off mpc.baseMVA = 1, else mpc.baseMVA = 2, end", 2},
           Case{"if off\n mpc.baseMVA = 1;\nelseif on\n mpc.baseMVA = 2;\nelse\n mpc.baseMVA = 3;\nend", 2},
           Case{"if (on == 1), mpc.baseMVA = 1; end", 1},
           Case{"if ~on | off, mpc.baseMVA = 1; end", 100, 1},
           Case{"if ~on\n if on, mpc.baseMVA = 1; else, mpc.baseMVA = 2; end\n mpc.baseMVA = 3;\nend", 100},
           Case{"if mpc.bus(1, PD) > 40 * on, mpc.baseMVA = 1; end", 1},
           Case{"if mpc.bus(:, PD) <= 50, mpc.baseMVA = 1; end", 100},
           Case{"if off, for k = 1:3, mpc.baseMVA = k; end, else, mpc.baseMVA = 2; end", 2},
           Case{"if[off], end, else, mpc.baseMVA = 1;", 1},
           Case{"for k = 1:3, mpc.baseMVA = k; end, mpc.baseMVA = 5;", 5, 1},
           Case{"if x, mpc.baseMVA = 1; else, mpc.baseMVA = 2; end", 100, 2},
           // What nobody knows whether it has changed, nobody knows.
           Case{"if x, on = 0; end\nif on, mpc.baseMVA = 1; end", 100, 1},
       }) {
    CAPTURE(c.program);
    const MatpowerCase data =
        parse("mpc.bus = [1 3 50" + zeros(10) + "; 2 1 60" + zeros(10) + "];\non = 1; off = 0;\n" + c.program);
    CHECK(data.base_mva == c.base_mva);
    // The parentheses matter: they build a list of c.refused equal texts, empty for zero.
    CHECK(log_of(data.logger, LogSeverity::Error) == Texts(c.refused, "The statement is not carried out|mpc.baseMVA"));
  }
}

TEST_CASE("a few statements do not fill the memory") {
  std::string ones;
  for (int i = 0; i < 75; ++i) ones += " 1";
  // Each index takes out as many rows and columns as it has elements: 75² of them, then 75⁴, a quarter of a GB.
  const MatpowerCase data = parse("mpc.bus = [];\na = [" + ones +
                                  "];\nb = a(a, a);\nc = b(b, b);\nmpc.baseMVA = b(1);\nmpc.bus(1, 1) = c(1);");
  CHECK(data.base_mva == 1.0);
  REQUIRE(data.logger.entries.size() == 1);
  CHECK(data.logger.entries[0].value == "unknown: c");
}

TEST_CASE("the base power is a number") {
  // The line break ends the statement, as there is no semicolon.
  CHECK(parse("mpc.baseMVA = 12.5\nmpc.x = 1;").base_mva == 12.5);
  // 100 is the default when the text sets no base power.
  CHECK(parse("mpc.x = 1;").base_mva == 100.0);
  // Unlike a bad table entry, which is logged, a base power that is not a number ends the reading
  // with an exception, so callers have to expect one from the parser too.
  CHECK_THROWS_WITH_AS(parse("mpc.baseMVA = abc;"), "stod", std::invalid_argument);
  CHECK_THROWS_WITH_AS(parse("mpc.baseMVA = 1e999;"), "stod", std::out_of_range);
}

TEST_CASE("whatever of a case cannot be read is named") {
  struct Case {
    std::string text;
    Texts errors;
  };
  const std::string no_buses = "No bus data|case.m";
  // An empty bus table is accepted without an error, so the cases about other tables include one
  // to keep their lists to the error they are about. Rows are counted from 1. One bad entry can
  // give two errors: "1/x" ends the second gen row after a single column, which then makes it too
  // short.
  for (const Case& c : {
           Case{"", {no_buses}},
           Case{"PK\x03\x04 mpc.bus", {no_buses}},
           Case{"mpc.bus = [1 3 0 0", {"The table has no end and is not read|bus"}},
           Case{"mpc.bus = [1 3];", {"The row is too short and is not read|bus row 1"}},
           Case{"mpc.bus = [];\nmpc.gen = [1" + zeros(9) + "; 2 1/x" + zeros(9) + "];",
                {"Not a number: the row ends here|gen row 2", "The row is too short and is not read|gen row 2"}},
           Case{"mpc.bus = [];\nmpc.areas = [1 3]';", {"What follows the table is not carried out|areas"}},
           Case{"mpc.bus = [1e10 3" + zeros(11) + "];", {"Not an integer of 32 bits|bus row 1"}},
           Case{"mpc.bus = [];\n%{\nmpc.gen = [];", {"A block comment has no end: the text behind it is not read|"}},
           Case{"mpc.bus = [];\nif 0\nmpc.gen = [];", {"A condition or a loop has no end: text may be missing|"}},
       }) {
    CAPTURE(c.text);
    CHECK(log_of(parse(c.text).logger, LogSeverity::Error) == c.errors);
  }
}

TEST_CASE("buses come with their areas, loads, shunts and generators") {
  // Bus number 7 occurs twice, and one generator names bus 99, which does not exist. The rows are
  // chosen so that a mix-up of duplicates or of skipped rows shows in the devices below.
  Logger logger;
  const MultiCircuit grid = convert(R"(mpc.baseMVA = 50;
    mpc.areas = [2 5];
    mpc.bus = [
      7 3 10 0 0 19 2 1.02 30 230 1 1.1 0.95
      8 4  0 0 0  0 1 1    0  230 1 1.1 0.9
      7 1  0 3 0  0 1 1    0  230 1 1.1 0.9 ];
    mpc.bus_name = {'North'};
    mpc.gen = [
      7  60 10 250 -300 1.03 120 1 250 20
      99  0  0   0    0 1    100 1   0  0
      8   0  0 -300 -400 1   100 0 250  0 ];
    mpc.gencost = [2 0 0 3 0.11 5 150];)",
                                    logger);
  CHECK(grid.name == "case.m");
  CHECK(grid.nt == 1);
  CHECK(grid.Sbase == 50.0);
  CHECK(grid.fBase == 50.0);

  REQUIRE(grid.buses.size() == 3);
  const Bus& north = *grid.buses[0];
  CHECK(north.name == "North");
  CHECK(north.code == "7");
  // Areas are found by number: the first bus carries 2, as the table does. Bus 8 carries 1, which
  // the table lacks, and is left without an area.
  CHECK(north.area == grid.areas.at(0));
  CHECK(north.area->name == "Area 2");
  CHECK(north.type == BusMode::Slack);
  CHECK(north.is_slack.get(0));
  // The 30 degrees of the case are radians in the grid.
  CHECK(north.Va0.get(0) == doctest::Approx(0.5235987755982988));
  CHECK(north.vmin == 0.95);
  // An isolated bus takes no part.
  CHECK(grid.buses[1]->type == BusMode::PQ);
  CHECK(!grid.buses[1]->active.get(0));
  CHECK(!grid.buses[1]->area);

  // A load appears when either power is not zero: the third bus has only 3 Mvar. Bus 8 has neither
  // and gets none.
  REQUIRE(grid.loads.size() == 2);
  CHECK(grid.loads[0]->name == "Load@North");
  CHECK(grid.loads[0]->P.get(0) == 10.0);
  CHECK(grid.loads[1]->bus == grid.buses[2]);
  REQUIRE(grid.shunts.size() == 1);
  CHECK(grid.shunts[0]->name == "Shunt@North");
  CHECK(grid.shunts[0]->B.get(0) == 19.0);

  // Three rows give two generators, as the one at bus 99 is left out with an error. Positions in
  // the grid therefore do not match row numbers of the case from there on.
  REQUIRE(grid.generators.size() == 2);
  const Generator& generator = *grid.generators[0];
  CHECK(generator.bus == grid.buses[0]);  // the first of that number
  CHECK(generator.name == "gen");
  CHECK(generator.P.get(0) == 60.0);
  CHECK(generator.Vset.get(0) == 1.03);
  // Both sizes fit the larger magnitude of Qmax and Pmax: 250 and 250 here, -300 and 250 for the
  // other machine, which gives 300. Qmin, -300 here, does not enter, nor does the 120 of the
  // machine base.
  CHECK(generator.Snom == 250.0);
  CHECK(generator.cost.get(0) == 5.0);
  CHECK(generator.Cost2.get(0) == 0.11);
  CHECK(generator.Cost0.get(0) == 150.0);
  CHECK(grid.generators[1]->Snom == 300.0);
  CHECK(!grid.generators[1]->active.get(0));
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Generator bus is missing|99"});
}

TEST_CASE("a machine of unlimited reactive power is as large as its active power") {
  Logger logger;
  const MultiCircuit grid = convert(R"(mpc.bus = [7 3 0 0 0 0 1 1 0 230 1 1.1 0.9];
    mpc.gen = [7 60 10 Inf -Inf 1 100 1 80 0];)",
                                    logger);
  // An infinite limit must not become the size, so Pmax is what remains. The machine base of 100
  // is not the fallback.
  CHECK(grid.generators.at(0)->Snom == 80.0);
}

TEST_CASE("a machine at a load bus holds its reactive power") {
  Logger logger;
  const MultiCircuit grid = convert(R"(mpc.bus = [
      1 1 0 0 0 0 1 1 0 230 1 1.1 0.9
      2 2 0 0 0 0 1 1 0 230 1 1.1 0.9
      3 3 0 0 0 0 1 1 0 230 1 1.1 0.9 ];
    mpc.gen = [1 60 10 0 0 1 100 1 80 0; 2 60 10 0 0 1 100 1 80 0; 3 60 10 0 0 1 100 1 80 0];)",
                                    logger);
  // The machines are alike, so the type of the bus decides: 1 gives Q, while 2 and 3 give V.
  CHECK(grid.generators.at(0)->control_mode == GeneratorControlMode::Q);
  CHECK(grid.generators.at(1)->control_mode == GeneratorControlMode::V);
  CHECK(grid.generators.at(2)->control_mode == GeneratorControlMode::V);
}

TEST_CASE("a bus of unknown type ends the import, and is named") {
  Logger logger;
  // The exception does not say which bus it was. The entry must be logged before the throw, as the
  // log is all that remains to the caller.
  CHECK_THROWS_WITH_AS(convert("mpc.bus = [12 9" + zeros(11) + "];", logger), "BusMode from int failed",
                       std::runtime_error);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Unknown bus type|12"});
}

namespace {

// Bus 3 differs in its nominal voltage, 115 against 230, so a branch to it is a transformer even
// without a tap. The text ends in a line break, ready for further tables.
constexpr const char* four_buses = R"(mpc.bus = [
    1 3 0 0 0 0 1 1 0 230 1 1.1 0.9
    2 1 0 0 0 0 1 1 0 230 1 1.1 0.9
    3 1 0 0 0 0 1 1 0 115 1 1.1 0.9
    4 1 0 0 0 0 1 1 0 230 1 1.1 0.9 ];
)";

/// A branch row of 37 columns: the given ones by their position, zero elsewhere.
std::string extended_row(const std::map<int, double>& columns) {
  std::string row;
  // Positions count from zero, and one beyond 36 would be dropped without notice. The text has six
  // decimals, which is enough for the values used here.
  for (int i = 0; i < 37; ++i) row += " " + std::to_string(columns.contains(i) ? columns.at(i) : 0.0);
  return row + ";";
}

}  // namespace

TEST_CASE("branch rows become lines and transformers") {
  Logger logger;
  // A branch becomes a transformer through a tap ratio other than 0 or 1, a phase shift or two
  // different voltages; otherwise it is a line. The second row has a ratio of 1 and so stays a
  // line. The one to bus 5 is left out with an error.
  const MultiCircuit grid = convert(four_buses + std::string(R"(mpc.branch = [
    1 2 0.01 0.1 0.02 250 0 0 0    0  1 -360 360
    1 2 0.01 0.1 0.02   0 0 0 1    0  0 -360 360
    1 2 0.01 0.1 0.02  50 0 0 0.98 0  1 -360 360
    1 2 0.01 0.1 0.02  50 0 0 0    -2 1 -360 360
    1 3 0.01 0.1 0.02  50 0 0 0    0  1 -360 360
    1 5 0.01 0.1 0.02  50 0 0 0    0  1 -360 360
    1 2 0.01 0.1 0.02  -5 0 0 0    0  1 -360 360 ];)"),
                                    logger);
  REQUIRE(grid.lines.size() == 3);
  const Line& line = *grid.lines[0];
  CHECK(line.name == "1_2_1");
  CHECK(line.bus_to == grid.buses[1]);
  CHECK(Numbers{line.R, line.X, line.B, line.rate().get(0)} == Numbers{0.01, 0.1, 0.02, 250});
  CHECK(line.active.get(0));
  CHECK(line.monitor_loading.get(0));
  // A rating of 0 stands for no limit: the rate becomes 10000 and the loading is not monitored.
  // Two rows lack a usable rating, yet the closing warning comes once.
  CHECK(grid.lines[1]->rate().get(0) == 10000.0);
  CHECK(!grid.lines[1]->active.get(0));
  CHECK(!grid.lines[1]->monitor_loading.get(0));

  REQUIRE(grid.transformers.size() == 3);
  CHECK(grid.transformers[0]->tap_module.get(0) == 0.98);
  CHECK(grid.transformers[0]->B == 0.02);
  // -2 degrees in radians.
  CHECK(grid.transformers[1]->tap_phase.get(0) == doctest::Approx(-0.03490658503988659));
  CHECK(grid.transformers[2]->HV == 230.0);
  CHECK(grid.transformers[2]->LV == 115.0);
  // A ratio of 0 in the case means no tap and is read as 1.
  CHECK(grid.transformers[2]->tap_module.get(0) == 1.0);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Branch bus is missing|1->5"});
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"The case has no generators|", "The rating is not positive and is left out|1_2_1",
              "Branches without a rating are not monitored: beside a rate they need monitor_loading|"});
}

TEST_CASE("extended branch rows control transformers and converters") {
  // Zero-based positions of the columns used; unnamed values continue from the one before, so QF
  // is 14, PT is 15 and vset_to is 22.
  enum Column { f_bus, t_bus, r, status = 10, PF = 13, QF, PT, QT, vset_from = 21, vset_to, converter = 25 };
  Logger logger;
  const MultiCircuit grid =
      convert(four_buses + ("mpc.branch = [" + extended_row({{f_bus, 1}, {t_bus, 4}, {status, 1}}) +
                            extended_row({{f_bus, 1}, {t_bus, 4}, {vset_to, 1.03}, {PT, 30}}) +
                            extended_row({{f_bus, 1}, {t_bus, 4}, {QF, 20}}) +
                            extended_row({{f_bus, 1}, {t_bus, 3}, {converter, 1}, {PF, 50}, {vset_from, 1.02}}) +
                            extended_row({{f_bus, 2}, {t_bus, 3}, {converter, 1}, {QF, 20}}) +
                            extended_row({{f_bus, 1}, {t_bus, 2}, {r, 0.05}}) + "];"),
              logger);
  // Buses 1 and 4 have the same voltage and no row sets a tap, so it is the control columns alone
  // that make these two rows transformers. The first row has none and stays a line.
  REQUIRE(grid.transformers.size() == 2);
  const Transformer2W& voltage = *grid.transformers[0];
  CHECK(voltage.tap_module_control_mode.get(0) == TapModuleControl::Vm);
  CHECK(voltage.vset.get(0) == 1.03);
  // The target voltage was given for the "to" end, so the regulated bus is bus 4.
  CHECK(voltage.regulation_bus == grid.buses[3]);
  CHECK(voltage.tap_phase_control_mode.get(0) == TapPhaseControl::Pt);
  CHECK(voltage.Pset.get(0) == 30.0);
  CHECK(grid.transformers[1]->tap_module_control_mode.get(0) == TapModuleControl::Qf);
  CHECK(grid.transformers[1]->Qset.get(0) == 20.0);

  REQUIRE(grid.vscs.size() == 2);
  const Vsc& converters = *grid.vscs[0];
  CHECK(converters.control1.get(0) == ConverterControlType::P_dc);
  CHECK(converters.control1_val.get(0) == 50.0);
  // The DC side of a converter is its "from" bus, and the power set there is controlled at that
  // bus.
  CHECK(converters.control1_dev.get(0) == grid.buses[0]);
  CHECK(converters.control2.get(0) == ConverterControlType::Vm_dc);
  CHECK(converters.control2_val.get(0) == 1.02);
  CHECK(grid.vscs[1]->control2.get(0) == ConverterControlType::Q_ac);
  // The QF of 20 in this row is not taken as the set point of a converter: reactive power is held
  // at 0.
  CHECK(grid.vscs[1]->control2_val.get(0) == 0.0);

  // Both ends of the last row have become DC buses.
  REQUIRE(grid.lines.size() == 1);
  CHECK(grid.lines[0]->name == "1_4_1");
  REQUIRE(grid.dc_lines.size() == 1);
  CHECK(grid.dc_lines[0]->name == "1_2_1");
  CHECK(grid.dc_lines[0]->R == 0.05);
}

TEST_CASE("the DC tables become a DC grid behind converters") {
  // Builds a converter row from its DC and AC bus numbers, its DC and AC types and its current
  // limit. The other columns are the same for all, so differences between the converters come from
  // these three.
  const auto converter = [](const std::string& buses, const std::string& types, const std::string& Imax) {
    return buses + types + " 60 10 0 1.02" + zeros(9) + " 345 1.1 0.9 " + Imax + " 1 1.103 0.887 2.885 2.885 0.005" +
           zeros(7) + ";";
  };
  Logger logger;
  const MultiCircuit grid = convert(
      four_buses + ("mpc.busdc = [1 1 40 1 345 1.1 0.9 0; 2 1 0 1 345 1.1 0.9 0; 3 1 0 1 320 1.1 0.9 0];\n"
                    "mpc.convdc = [" +
                    converter("1 4", " 1 2", "1.1") + converter("2 4", " 2 1", "0") + converter("3 4", " 1 1", "0") +
                    converter("3 4", " 2 2", "0") + converter("1 3", " 3 1", "0") + converter("3 9", " 1 1", "0") +
                    "];\nmpc.branchdc = [1 2 0.05 0 0 100 0 0 1; 2 3 0.05 0 0 0 0 0 1; 1 4 0.05 0 0 0 0 0 1];"),
      logger);
  // The four AC buses come first, then the three DC buses from position 4 on. The two tables
  // number their buses independently: DC bus 1 is not AC bus 1.
  REQUIRE(grid.buses.size() == 7);
  CHECK(grid.buses[4]->is_dc);
  CHECK(grid.loads.at(0)->name == "DcLoad@1");

  struct Control {
    ConverterControlType type1;
    double value1;
    ConverterControlType type2;
    double value2;
  };
  using enum ConverterControlType;
  // The DC type picks the first control and the AC type the second. DC type 1 holds the power and
  // 2 the DC voltage; AC type 1 holds Q and 2 the AC voltage. Powers change sign, 60 to -60 and 10
  // to -10, and both voltages take the converter's 1.02, not the DC bus's 1. The fifth converter
  // has DC type 3, a droop, and holds its power instead. The sixth names AC bus 9 and is dropped.
  const std::vector<Control> expected = {{P_ac, -60, Vm_ac, 1.02},
                                         {Vm_dc, 1.02, Q_ac, -10},
                                         {P_ac, -60, Q_ac, -10},
                                         {Vm_dc, 1.02, Vm_ac, 1.02},
                                         {P_ac, -60, Q_ac, -10}};
  REQUIRE(grid.vscs.size() == expected.size());
  for (std::size_t i = 0; i < expected.size(); ++i) {
    CAPTURE(i);
    CHECK(grid.vscs[i]->control1.get(0) == expected[i].type1);
    CHECK(grid.vscs[i]->control1_val.get(0) == expected[i].value1);
    CHECK(grid.vscs[i]->control2.get(0) == expected[i].type2);
    CHECK(grid.vscs[i]->control2_val.get(0) == expected[i].value2);
  }
  const Vsc& first = *grid.vscs[0];
  // The base current in kA for 100 MVA at the converter's 345 kV, about 0.1673. The loss terms are
  // divided by 100 MVA, and the linear and quadratic ones are multiplied by this current once and
  // twice.
  const double Ib = 100.0 / (345.0 * std::sqrt(3.0));
  CHECK(first.bus_from == grid.buses[4]);
  CHECK(first.bus_to == grid.buses[3]);
  // The rating uses the 230 kV of the AC bus, not the 345 kV of the row: 1.1 kA gives about 438
  // MVA. A limit of 0 gives the 10000 of an unrated device, as checked for the second converter.
  CHECK(first.rate().get(0) == doctest::Approx(1.1 * 230.0 * std::sqrt(3.0)));
  CHECK(first.alpha1 == doctest::Approx(0.01103));
  CHECK(first.alpha2 == doctest::Approx(0.00887 * Ib));
  CHECK(first.alpha3 == doctest::Approx(0.02885 * Ib * Ib));
  CHECK(grid.vscs[1]->rate().get(0) == 10000.0);

  // Of three DC branches, the one between 345 and 320 kV becomes a transformer. The one to bus 4
  // is an error although an AC bus 4 exists, because its ends are looked up among the DC buses.
  REQUIRE(grid.dc_lines.size() == 1);
  CHECK(grid.dc_lines[0]->R == 0.05);
  CHECK(grid.dc_lines[0]->rate().get(0) == 100.0);
  REQUIRE(grid.transformers.size() == 1);
  CHECK(grid.transformers[0]->LV == 320.0);
  CHECK(grid.transformers[0]->X == 0.0);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Converter bus is missing|3->9", "DC branch bus is missing|1->4"});
  CHECK(log_of(logger, LogSeverity::Warning) == Texts{"The case has no generators|", "The case has no branches|",
                                                      "A converter's droop is not read: it holds its power|1_3_1"});
}

TEST_CASE("what a case lacks, or the grid has no place for, is told") {
  const std::string gen = "mpc.gen = [1" + zeros(9) + "];\n";
  // A single bus needs no branches, so this text gives no warning at all and serves as the quiet
  // base for the cases below.
  const std::string one_bus = gen + "mpc.bus = [1 3" + zeros(7) + " 345 1 1.1 0.9];\n";
  const std::string converter = "1 1 1 1 0 0 0 1 0 0 0 1 0.05 1 0 0 1 345 1.1 0.9 1 1" + zeros(12);
  struct Case {
    std::string text;
    Texts warnings;
  };
  // An unknown table is reported only if it has content: the empty storage passes silently. Its
  // name is put into UTF-8 for the message. Two converters with filters give one warning, not two.
  for (const Case& c : {
           Case{one_bus, {}},
           Case{one_bus + "mpc.version = '2';\nmpc.storage = [];", {}},
           Case{gen + four_buses, {"The case has no branches|"}},
           Case{four_buses, {"The case has no generators|", "The case has no branches|"}},
           Case{one_bus + "mpc.storage = [1 2 3; 4 5 6];", {"The table is not read|storage"}},
           Case{one_bus + "mpc.l\xe9gende = [1 2 3; 4 5 6];", {"The table is not read|l\xc3\xa9gende"}},  // Latin-1
           Case{one_bus + "mpc.busdc = [1 1 0 1 345 1.1 0.9 0];\nmpc.convdc = [" + converter + "; " + converter + "];",
                {"Filters of converters are left out|"}},
       }) {
    CAPTURE(c.text);
    const MatpowerCase data = parse(c.text);
    // Starting from a copy of the reader's log puts the warnings of both steps into one list,
    // those of reading first.
    Logger logger = data.logger;
    convert_matpower_case(data, "case.m", logger);
    CHECK(log_of(logger, LogSeverity::Warning) == c.warnings);
  }
}

TEST_CASE("the poles of a DC grid share its power") {
  const std::string dc_grid =
      "mpc.busdc = [1 1 0 1 345 1.1 0.9 0; 2 1 0 1 345 1.1 0.9 0];\nmpc.branchdc = [1 2 0.05 0 0 100 0 0 1];\n";
  struct Case {
    const char* poles;
    double R;
    Texts errors;
  };
  // Two poles halve the resistance, 0.05 / 2 = 0.025. A count of 0 is reported and read as 1,
  // which keeps it from becoming a divisor.
  for (const Case& c : {Case{"", 0.05, {}}, Case{"mpc.dcpol = 2;", 0.025, {}},
                        Case{"mpc.dcpol = 0;", 0.05, {"Not a number of poles: read as 1|dcpol"}}}) {
    CAPTURE(c.poles);
    const MatpowerCase data = parse(four_buses + dc_grid + c.poles);
    // The bad pole count is already reported by the reader, so it is looked for before the
    // conversion, which gets a logger of its own.
    CHECK(log_of(data.logger, LogSeverity::Error) == c.errors);
    Logger logger;
    CHECK(convert_matpower_case(data, "case.m", logger).dc_lines.at(0)->R == c.R);
  }
}
