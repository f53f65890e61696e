/*
 * Runs RAW texts of the PSS/E format through read_raw_text and checks the grid that comes back
 * together with what was logged on the way. Small helpers glue bus records and one or more further
 * groups into a complete file, so a test spells out just the records it is about. Many tests are
 * tables of cases: a loop builds a text from each case, reads it with a fresh logger, and compares
 * names, states, electrical values or log entries. The last tests turn to texts that must raise an
 * exception. Expected numbers are in the units of the grid, so they also pin the conversions.
 */
#include <doctest/doctest.h>

#include <numbers>
#include <stdexcept>

#include "engine/core/notes.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/substation.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/io/psse/read_raw_file.hpp"
#include "tests/io/log.hpp"

using namespace zelk;

namespace {

using Texts = std::vector<std::string>;
using Numbers = std::vector<double>;

// The name goes into the END and BEGIN lines around the records, so it has to be one the reader
// knows unless a test is about an unknown one.
struct Group {
  std::string name;
  // Must end with a newline: raw_file appends the closing "0 / END OF" line directly, and without
  // the break it would become part of the last record.
  std::string records;
};

// Many expectations lean on these values. Bus 1 is the slack with 30 degrees and two pairs of
// voltage limits, bus 2 has 13.8 kV for transformer ratios, and bus 3 is voltage controlled and
// names area and zone 9. Bus numbers are one higher than the index in grid.buses, so bus 3 is
// grid.buses[2].
constexpr const char* three_buses =
    "1,'ONE',138.0,3,1,1,1,1.02,30.0,1.1,0.9,1.2,0.8\n"
    "2,'TWO',13.8,1,1,1,1,1.0,0.0\n"
    "3,'THREE',138.0,2,9,9,1,1.0,0.0\n";

/// A file of these groups; the first one holds the buses.
std::string raw_file(int version, const std::vector<Group>& groups) {
  // The first line carries a base power of 100 MVA, the version and 60 Hz. The two line breaks
  // after its own stand for two empty title lines; without them the first bus records would be
  // taken as titles.
  std::string text = "0, 100.0, " + std::to_string(version) + ", 0, 0, 60.0 / a comment\n\n\n";
  for (std::size_t i = 0; i < groups.size(); ++i) {
    // The bus group needs no BEGIN line because it follows the titles at once. Each later group is
    // announced in the line that ends the one before it.
    if (i > 0) text += "0 / END OF " + groups[i - 1].name + " DATA, BEGIN " + groups[i].name + " DATA\n";
    text += groups[i].records;
  }
  // Takes the name of the last group, so the list must not be empty: back() of an empty vector is
  // undefined.
  return text + "0 / END OF " + groups.back().name + " DATA\nQ\n";
}

/// The three buses and one more group.
MultiCircuit read(int version, const std::string& group, const std::string& records, Logger& logger) {
  // The file name given here becomes the name of the grid. The logger belongs to the caller, who
  // can look at its entries after the grid is returned.
  return read_raw_text(raw_file(version, {{"BUS", three_buses}, {group, records}}), "case.raw", logger);
}

}  // namespace

TEST_CASE("the groups of a file are told apart however its lines are written") {
  const std::string head = "0, 100.0, 33, 0, 0, 50.0\n";
  const std::string bus = "1,'A,B/C ',138.0,3\n";
  const std::string load = "1,'1 ',1,1,1,10.0,5.0\n";
  // The variants hold the same bus and load. They differ in blank lines, in lines starting with @!
  // that don't count as titles, in upper and lower case, in a missing Q or final line break, and
  // in carriage returns. The fourth names no next group after the buses, so the order of the
  // groups has to tell that loads follow. The last puts system-wide data before the buses.
  for (const std::string& text : {
           head + "\n\n" + bus + "0 / END OF BUS DATA, BEGIN LOAD DATA\n" + load + "0 / END OF LOAD DATA\nQ\n",
           "\n" + head + "@!titles\n\ntitle\n@!I,'NAME'\n" + bus + " 0 /End of Bus data, Begin Load data\n" + load +
               "Q",
           head + "\n\n" + bus + "0/ END OF BUS DATA, BEGIN LOAD DATA\n\n" + load + "0\n",
           head + "\n\n" + bus + "0   / end of bus cards\n" + load + "0 / end of load cards\nQ\n",
           head + "\r\n\r\n" + bus + "0 / END OF BUS DATA, BEGIN LOAD DATA\r\n" + load + "Q\r\n",
           head + "\n\nGENERAL, THRSHZ=0.0001\nRATING, 1, \"RATE1\"\nVSREG, 1\n" +
               "0 / END OF SYSTEM-WIDE DATA, BEGIN BUS DATA\n" + bus + "0 / , BEGIN LOAD DATA\n" + load + "Q\n",
       }) {
    CAPTURE(text);
    Logger logger;
    const MultiCircuit grid = read_raw_text(text, "case.raw", logger);
    // REQUIRE ends the test case when it fails, so the index in the next line stays within the
    // vector.
    REQUIRE(grid.buses.size() == 1);
    // The blank before the closing quote is trimmed, while the comma and the slash within the
    // quotes stay part of the name.
    CHECK(grid.buses[0]->name == "A,B/C");
    REQUIRE(grid.loads.size() == 1);
    // A load is named after its bus number and its trimmed identifier, so bus 1 and '1 ' give 1_1.
    CHECK(grid.loads[0]->name == "1_1");
    CHECK(grid.loads[0]->Q.get(0) == 5.0);
    CHECK(logger.entries.empty());
  }
}

TEST_CASE("what a file lacks or has too much is told") {
  // The bus group is left open on purpose: a case can end the text here, or go on with more bus
  // records or with the line that closes the group.
  const std::string head = "0, 100.0, 33\n\n\n1,'A',138.0,3\n";
  struct Case {
    std::string text;
    // Each text is the message, a bar, and what the entry is about, which may be empty. A record
    // is quoted by its first few fields.
    Texts errors;
    Texts warnings;
  };
  // In the load case x, 99999999999, 1e and 1e999 each give a warning, and so does inf in the
  // second record. The status 1.0, the empty area, .5 and +5 pass silently. A bare 0 after the
  // induction machines closes their group without naming another, so the record behind it is an
  // error. The two loads with generation differ in their last field, 1 and 0, and a single warning
  // is expected for both.
  for (const Case& c : {
           Case{head, {}, {"The file ends within a record group|bus"}},
           Case{head + "0 / END OF BUS DATA, BEGIN LOAD DATA",
                {},
                {"The file ends where it announces a record group|load"}},
           Case{head + "0 / END OF BUS DATA, BEGIN LOAD DATA\n0 / END OF LOAD DATA", {}, {}},
           Case{head + "0 / , BEGIN INDUCTION MACHINE DATA\n0\n1,'1',1\nQ",
                {"Records follow the end of a group, and nothing names theirs|"},
                {}},
           Case{head + "0 / , BEGIN MULTI-TERMINAL DC DATA\n1,2\n3,4\nQ",
                {},
                {"The record group is not read|multi-terminal dc line"}},
           Case{head + "0 / , BEGIN TRANSFORMER DATA\n1,1,0,'1',1,1,1,0,0,2,'',1\n0.0,0.1,100\n1.0\nQ",
                {"The record is cut off and is not read|transformer 1,1,0"},
                {}},
           Case{head + "2 'B' 138.0 1\nQ", {}, {"A bus record without a comma is skipped|2 'B' 138.0 1"}},
           Case{head + "0 / , BEGIN LOAD DATA\n1,'1',x,99999999999,1,1e,1e999\n1,'1',1.0,,1,.5,+5,inf\nQ",
                {},
                {"Not a number|load 1,'1',x", "Not an integer of 32 bits|load 1,'1',x", "Not a number|load 1,'1',x",
                 "Not a number|load 1,'1',x", "Not a number|load 1,'1',1.0"}},
           Case{head + "0 / , BEGIN INDUCTION MACHINE DATA\n1,'1'\n1,'2',1,1,1,1,1,1,1,1,100,0\n1,0.5\n0.1\nQ",
                {},
                {"Induction machines are not converted|"}},
           Case{head + "0 / , BEGIN GNE DEVICE DATA\n'G','M',1\nQ", {}, {"GNE data is parsed but not converted|"}},
           Case{
               head +
                   "0 / , BEGIN LOAD DATA\n1,'1',1,1,1,9,0,0,0,0,0,1,1,0,5,0,1\n1,'2',1,1,1,9,0,0,0,0,0,1,1,0,5,0,0\n" +
                   "0\nQ / the end",
               {},
               {"Generation at loads is not converted|"}},
       }) {
    CAPTURE(c.text);
    Logger logger;
    // The grid is dropped, since these cases are about the log alone.
    read_raw_text(c.text, "case.raw", logger);
    // Whole lists are compared, so a message too many, a missing one or a changed order fails as
    // well. That is why cases without errors still state an empty list.
    CHECK(log_of(logger, LogSeverity::Error) == c.errors);
    CHECK(log_of(logger, LogSeverity::Warning) == c.warnings);
  }
}

TEST_CASE("a field that is left out is told once, where the format puts another value there") {
  // The end of a transformer's first record, from the magnetizing values on, and its whole second
  // record. The cases put the codes for the units before it and the windings behind it.
  const std::string transformer = ",0,0,2,'',1\n0,0.1,100\n";
  struct Case {
    const char* group;
    std::string records;
    Texts warnings;
  };
  // Three loads lack their status in three ways: an empty field, a record that ends early, and
  // empty quotes. They make one message that names the first and counts two more. Whether a
  // missing WINDV is told depends on the code for its unit: 1 is the right value for a ratio, but
  // with code 2 the field is in kV. The three-winding case lacks the reactances of two of its
  // winding pairs.
  for (const Case& c : {
           Case{"LOAD",
                "1,'1',1,,,9\n1,'2',,1,1,9\n2,'1'\n3,'1', '' ,1,1,9\n",
                {"STATUS is left out and read as 0: the format has 1 there|load 1,'2', and 2 more"}},
           Case{"FIXED SHUNT",
                "1,'1'\n",
                {"STATUS is left out and read as 0: the format has 1 there|fixed shunt 1,'1'"}},
           Case{"GENERATOR", "1,'1',9,0,9,-9,1,0,50,0,0,0,0,0,1,100,9,0\n", {}},
           Case{"GENERATOR",
                "1,'1',9,0,,-9,1,0,,0,0,0,0,0,1,100,,0\n",
                {"QT is left out and read as 0: the format has 9999 there|generator 1,'1',9",
                 "MBASE is left out and read as 100: the format has 50 there|generator 1,'1',9",
                 "PT is left out and read as 0: the format has 9999 there|generator 1,'1',9"}},
           Case{"BRANCH",
                "1,3,'1',,,,,,,,,,,1\n",
                {"X is left out and read as 0: the format has no default there|branch 1,3,'1'"}},
           Case{"TRANSFORMER", "1,2,0,'1',,," + transformer + ",138\n,13.8\n", {}},
           Case{"TRANSFORMER",
                "1,2,0,'1',2,1,1" + transformer + ",138\n,13.8\n",
                {"WINDV is left out and read as 1: the format has the kV of the bus there|transformer 1,2,0"}},
           Case{"TRANSFORMER",
                "1,2,3,'1',1,1,1" + transformer + "1\n1\n1\n",
                {"X2-3 is left out and read as 0: the format has no default there|transformer 1,2,3",
                 "X3-1 is left out and read as 0: the format has no default there|transformer 1,2,3"}},
           Case{"VSC DC LINE",
                "'V',,1\n1,1,1,400,1\n2,2,1,30,1\n",
                {"MDC is left out and read as 0: the format has 1 there|vsc dc line 'V',,1"}},
       }) {
    CAPTURE(c.records);
    Logger logger;
    // The base power is 50 here and not the 100 of raw_file. A missing MBASE is read as 100 while
    // the format takes the base of the file, so with a base of 100 the two would agree and the
    // warning could not show up.
    read_raw_text("0, 50.0, 33\n\n\n" + std::string(three_buses) + "0 / , BEGIN " + c.group + " DATA\n" + c.records +
                      "0 / END OF DATA\nQ\n",
                  "case.raw", logger);
    CHECK(log_of(logger, LogSeverity::Warning) == c.warnings);
  }

  // Without that area a bus that names none is in none either way.
  for (const auto& [area, warnings] :
       {std::pair{"2,0", Texts{}},
        {"1,0", {"AREA is left out and read as 0: the format has 1 there|bus 1,'A',138.0"}}}) {
    Logger logger;
    // The bus record stops after its type, which leaves the area out. Read as 0 the area matches
    // neither group, but the format's 1 would match the second one, so that case alone is told.
    read_raw_text(raw_file(33, {{"BUS", "1,'A',138.0,3\n"}, {"AREA", std::string(area) + "\n"}}), "case.raw", logger);
    CHECK(log_of(logger, LogSeverity::Warning) == warnings);
  }
}

TEST_CASE("texts that no honest file holds do no harm") {
  Logger logger;
  // The status overflows 32 bits and ends in a byte that is not valid UTF-8 on its own.
  read(33, "LOAD", "1,'1',99999999999\xFF\n", logger);
  REQUIRE(logger.entries.size() == 2);
  // The byte 0xFF is taken as Latin-1 and logged as the two UTF-8 bytes 0xC3 0xBF, so the log
  // remains valid UTF-8.
  CHECK(logger.entries.back().value == "99999999999\xC3\xBF");

  std::string name = "X";
  // Makes a group name of 2,000,001 characters out of a word that also ends the names in the BEGIN
  // lines, so the time and memory spent on trimming it count too.
  for (int i = 0; i < 500'000; ++i) name += "DATA";
  Logger other;
  read(33, name, "1,'1',1\n", other);
  REQUIRE(other.entries.size() == 1);
  // The announced name is unknown, so the group is taken as the one that follows the buses.
  CHECK(other.entries[0].value == "load");
  // An entry quotes a piece of the name and not the whole two million characters.
  CHECK(other.entries[0].device.size() < 1000);
}

TEST_CASE("names may hold whatever separates fields") {
  // An apostrophe inside a quoted name does not end it, an unquoted name may hold one too, and
  // either kind of quote may enclose the other.
  for (const auto& [field, name] : {std::pair{"'A,B/C '", "A,B/C"},
                                    {"'ST JOHN'S'", "ST JOHN'S"},
                                    {"ST JOHN'S", "ST JOHN'S"},
                                    {"\"ST JOHN'S\"", "ST JOHN'S"},
                                    {"'12\" PIPE'", "12\" PIPE"}}) {
    CAPTURE(field);
    Logger logger;
    // The apostrophe in the trailing comment must not open a quote: the comment has to be cut off
    // first, or a warning about an open quote would appear.
    const std::string record = "1," + std::string(field) + ",138.0,3,1,1,'1',1.02 / it's a comment\n";
    const MultiCircuit grid = read_raw_text(raw_file(33, {{"BUS", record}}), "case.raw", logger);
    CHECK(grid.buses.at(0)->name == name);
    // The voltage stands behind the name, so it also shows that no separator within the name has
    // shifted the later columns.
    CHECK(grid.buses.at(0)->Vm0.get(0) == 1.02);
    CHECK(logger.entries.empty());
  }
  // Here the quote never closes. The rest of the line then belongs to the name, commas included,
  // and a warning tells so.
  Logger logger;
  read_raw_text(raw_file(33, {{"BUS", "1,'ST JOHN,138.0,3\n"}}), "case.raw", logger);
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"A quote has no end: it takes what follows in its line|bus 1,'ST JOHN,138.0,3"});
}

TEST_CASE("numbers are read from their front") {
  // The entries are not checked here; the test on what a file lacks does that for the same kinds
  // of fields.
  Logger logger;
  const MultiCircuit grid = read(33, "LOAD",
                                 "1,'1',1,1,1,.5,+5,-1.5x,1e,inf,1e999\n"
                                 "1,'Z\xFCrich',1.7,1,1,'.5 ', ,1e2\n",
                                 logger);
  REQUIRE(grid.loads.size() == 2);
  const Load& load = *grid.loads[0];
  // What can be read at the front counts, so -1.5x gives -1.5. An exponent without digits is no
  // number, and 1e gives 0 rather than 1; inf gives 0 as well.
  CHECK(Numbers{load.P.get(0), load.Q.get(0), load.Ir.get(0), load.Ii.get(0), load.G.get(0)} ==
        Numbers{0.5, 5.0, -1.5, 0.0, 0.0});
  // 1e999 is too large for a double and is held at the largest finite one, so no infinity gets
  // into the grid.
  CHECK(load.B.get(0) == std::numeric_limits<double>::max());
  // The Latin-1 byte 0xFC in the name becomes the UTF-8 bytes 0xC3 0xBC.
  CHECK(grid.loads[1]->name == "1_Z\xC3\xBCrich");
  // A number may stand in quotes and have blanks around it. The blank field after it still takes
  // up its column, so 1e2 lands in Ir.
  CHECK(grid.loads[1]->P.get(0) == 0.5);
  CHECK(grid.loads[1]->Ir.get(0) == 100.0);
}

TEST_CASE("the first line tells the version, and so the columns") {
  // In the old columns the fifth and sixth number are a shunt, in the new ones they are the area and the zone.
  const std::string bus = "\n\n\n7,'A',138.0,1,2.0,5.0,1,1,1.02,-3.5,1\nQ";
  struct Case {
    const char* first_line;
    std::size_t shunts;
    Texts normalized;  // value and expected value
  };
  // Versions 29 and 30 use the old columns, and 31 and later the new ones. 35.9 counts as 35.
  // Without a version field the comment of the line is searched, and if nothing is found there
  // either, the new columns hold. A version below 29 is read as 33, one above 36 as 36. 1e12
  // doesn't fit an int, appears as the lowest one, and so ends at 33.
  for (const Case& c : {
           Case{"0, 100.0, 29", 1, {}},
           Case{"0, 100.0, 30, 0, 1, 60.0", 1, {}},
           Case{"0, 100.0, 31", 0, {}},
           Case{"0, 100.0, 35.9", 0, {}},
           Case{"0, 100.0 / PSS/E-29.3  WED, SEP 15 2021", 1, {}},
           Case{"0, 100.0 / PSS(R)E 30 RAW", 1, {}},
           Case{"0, 100.0,", 0, {}},
           Case{"0, 100.0, 28", 0, {"28", "33"}},
           Case{"0, 100.0, 37", 0, {"37", "36"}},
           Case{"0, 100.0, 1e12", 0, {"-2147483648", "33"}},
       }) {
    CAPTURE(c.first_line);
    Logger logger;
    const MultiCircuit grid = read_raw_text(c.first_line + bus, "case.raw", logger);
    CHECK(grid.shunts.size() == c.shunts);
    // The same record gives 1.02 from the ninth field in the old columns and 1 from the eighth in
    // the new ones.
    CHECK(grid.buses.at(0)->Vm0.get(0) == (c.shunts > 0 ? 1.02 : 1.0));
    Texts normalized;
    for (const LogEntry& entry : logger.entries) {
      // Just this message is picked out, so other entries, such as those on fields the short
      // record leaves out, don't disturb the comparison.
      if (entry.msg == "PSSE version normalized to supported range") normalized = {entry.value, entry.expected_value};
    }
    CHECK(normalized == c.normalized);
  }
}

TEST_CASE("buses stand in their areas and zones") {
  Logger logger;
  // The last bus repeats number 1 with type 4. It is kept as a fourth, inactive bus, but number 1
  // must go on leading to the first.
  const MultiCircuit grid = read_raw_text(raw_file(33, {{"BUS", std::string(three_buses) + "1,'AGAIN',10.0,4\n"},
                                                        {"AREA", "1,0,0.0,0.0,'NORTH'\n"},
                                                        {"ZONE", "1,'Z'\n"},
                                                        {"LOAD", "1,'1',1,1,1,10.0\n"}}),
                                          "case.raw", logger);
  CHECK(grid.name == "case.raw");
  CHECK(grid.Sbase == 100.0);
  CHECK(grid.fBase == 60.0);
  REQUIRE(grid.buses.size() == 4);
  const Bus& one = *grid.buses[0];
  CHECK(one.code == "1");
  CHECK(one.type == BusMode::Slack);
  CHECK(one.is_slack.get(0));
  CHECK(one.area == grid.areas.at(0));
  CHECK(one.area->name == "NORTH");
  CHECK(one.zone == grid.zones.at(0));
  // The limits are the last pair of the record, 1.2 and 0.8, and not the pair 1.1 and 0.9 before
  // it.
  CHECK(Numbers{one.vmin, one.vmax, one.Vm0.get(0)} == Numbers{0.8, 1.2, 1.02});
  // Angles are in degrees in the file and in radians in the grid: 30 degrees are pi / 6.
  CHECK(one.Va0.get(0) == doctest::Approx(std::numbers::pi / 6.0));
  CHECK(grid.buses[2]->type == BusMode::PV);
  // Bus 3 names area 9, which the file doesn't define, so the pointer stays null and no area is
  // made up.
  CHECK(!grid.buses[2]->area);
  CHECK(!grid.buses[3]->active.get(0));
  CHECK(grid.loads.at(0)->bus == grid.buses[0]);  // the first bus of the number

  // Version 30 calls the group by another name, which must lead to the same areas.
  const MultiCircuit old = read(30, "AREA INTERCHANGE", "1,0,0.0,0.0,'SOUTH'\n", logger);
  CHECK(old.areas.at(0)->name == "SOUTH");
}

TEST_CASE("injections keep the signs and states of their records") {
  Logger logger;
  // In the load, generator and shunt groups the last record names a bus that isn't there. Such a
  // record is logged and left out, and the ones before it are kept.
  const MultiCircuit grid =
      read_raw_text(raw_file(33, {{"BUS", three_buses},
                                  {"LOAD", "1,'1',1,1,1,10.0,5.0,2.0,1.0,3.0,-4.0\n1,'2',-1\n8,'1',1\n"},
                                  {"GENERATOR",
                                   "1,'1',3.0,-4.0,9.0,-9.0,1.01,3,50.0,0,0,0,0,1,1,100,250.0,10.0\n"
                                   "2,'1',0.0,7.0,9.0,-9.0,1.0,0,50.0,0,0,0,0,1,0\n8,'1'\n"},
                                  {"FIXED SHUNT", "2,'1',1,1.0,2.0\n2,'2',0,1.0,2.0\n9,'A',1\n"}}),
                    "case.raw", logger);
  REQUIRE(grid.loads.size() == 2);
  const Load& load = *grid.loads[0];
  // The reactive part of the constant current changes its sign, from 1 to -1, while the reactive
  // part of the admittance keeps its -4.
  CHECK(Numbers{load.P.get(0), load.Q.get(0), load.Ir.get(0), load.Ii.get(0), load.G.get(0), load.B.get(0)} ==
        Numbers{10, 5, 2, -1, 3, -4});
  CHECK(load.active.get(0));
  // A status of -1 doesn't switch the load on.
  CHECK(!grid.loads[1]->active.get(0));

  REQUIRE(grid.generators.size() == 2);
  const Generator& generator = *grid.generators[0];
  CHECK(generator.name == "1_1");
  // The power factor follows from P and Q: 3 / sqrt(3² + 4²) = 0.6. The minus sign of Q is lost in
  // it, so it remains visible in Q alone.
  CHECK(Numbers{generator.P.get(0), generator.Q.get(0), generator.power_factor.get(0)} == Numbers{3, -4, 0.6});
  // The regulated bus is given by number, 3 in this record. A 0, as in the second generator,
  // leaves the pointer null.
  CHECK(generator.control_bus.get(0) == grid.buses[2]);
  CHECK(generator.Pmax.get(0) == 250.0);
  // A condenser keeps its reactive power.
  CHECK(grid.generators[1]->Q.get(0) == 7.0);
  CHECK(!grid.generators[1]->active.get(0));
  CHECK(!grid.generators[1]->control_bus.get(0));

  REQUIRE(grid.shunts.size() == 2);
  CHECK(grid.shunts[0]->name == "2_1");
  CHECK(grid.shunts[0]->B.get(0) == 2.0);
  CHECK(!grid.shunts[1]->active.get(0));
  CHECK(log_of(logger, LogSeverity::Error) ==
        Texts{"Load bus is missing! |8_1", "Generator bus is missing! |8_1", "Shunt bus is missing! |Load9_A"});
}

TEST_CASE("generators and switched shunts are the same in each version, whatever its columns") {
  struct Case {
    int version;
    const char* generator;
    const char* shunt;
  };
  // Version 32 adds two fields to the shunt after its mode. Version 35 adds an identifier, a node
  // after the regulated bus and a state before each block, and version 36 a name before the
  // blocks. Generators gain a node and one more field before their owners in 35. A reader off by
  // one column would take a neighbour's value, so the neighbours differ where it matters.
  for (const Case& c : {
           Case{31, "1,'1',8,5,10,0,1.05,3,174,0,1,0,0,1,1,100,20,8,1,1.0\n", "2,2,1.06,0.94,3,100,'',19,2,10,1,-5\n"},
           Case{32, "1,'1',8,5,10,0,1.05,3,174,0,1,0,0,1,1,100,20,8,1,1.0\n",
                "2,2,0,1,1.06,0.94,3,100,'',19,2,10,1,-5\n"},
           Case{35, "1,'1',8,5,10,0,1.05,3,0,174,0,1,0,0,1,1,100,20,8,0,1,1.0\n",
                "2,'1',2,0,1,1.06,0.94,3,0,100,'',19,1,2,10,1,1,-5,0,3,7\n"},
           Case{36, "1,'1',8,5,10,0,1.05,3,0,174,0,1,0,0,1,1,100,20,8,0,1,1.0\n",
                "2,'1',2,0,1,1.06,0.94,3,0,100,'',19,'BANK',1,2,10,1,1,-5,0,3,7\n"},
       }) {
    CAPTURE(c.version);
    Logger logger;
    const MultiCircuit grid = read_raw_text(
        raw_file(c.version, {{"BUS", three_buses}, {"GENERATOR", c.generator}, {"SWITCHED SHUNT", c.shunt}}),
        "case.raw", logger);
    const Generator& generator = *grid.generators.at(0);
    CHECK(Numbers{generator.Snom, generator.Pmax.get(0), generator.Pmin.get(0)} == Numbers{174, 20, 8});
    CHECK(generator.active.get(0));
    const ControllableShunt& shunt = *grid.controllable_shunts.at(0);
    // The name comes from the bus number in each version, even in 36, where the record carries the
    // name BANK.
    CHECK(shunt.name == "CtrlShunt_2");
    // The voltage to hold is the middle of the band, (1.06 + 0.94) / 2 = 1. The blocks 2 x 10 and
    // 1 x -5 give a range from -5 to 20. In versions 35 and 36 a third block of 3 x 7 has the
    // state 0 and must not count, or the upper end would be 41.
    CHECK(Numbers{shunt.B.get(0), shunt.Vset.get(0), shunt.Vmax, shunt.get_bmin(), shunt.get_bmax()} ==
          Numbers{19, 1, 1.06, -5, 20});
    CHECK(shunt.control_mode == ShuntControlMode::Continuous);
    CHECK(shunt.control_bus.get(0) == grid.buses[2]);
    CHECK(shunt.active.get(0));
  }
}

TEST_CASE("only continuous banks hold a voltage") {
  Logger logger;
  // The two records on bus 1 differ in their mode and status. The third names a bus that isn't
  // there and gives an error instead of a shunt.
  const MultiCircuit grid =
      read(33, "SWITCHED SHUNT", "1,0,0,0,1.05,0.95,0,80,'',50\n1,1,0,1,1.05,0.95,0,80,'',50\n9,1\n", logger);
  REQUIRE(grid.controllable_shunts.size() == 2);
  CHECK(grid.controllable_shunts[0]->control_mode == ShuntControlMode::Locked);
  CHECK(grid.controllable_shunts[0]->B.get(0) == 50.0);
  CHECK(!grid.controllable_shunts[0]->active.get(0));
  CHECK(grid.controllable_shunts[1]->control_mode == ShuntControlMode::Discrete);
  // A discrete bank is scaled by its share of the regulation, 50 x 80 / 100 = 40. The locked one
  // above has the same 80 percent and keeps its 50.
  CHECK(grid.controllable_shunts[1]->B.get(0) == 40.0);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Switched shunt bus is missing! |CtrlShunt_9"});
}

TEST_CASE("lines take their ratings and the shunts at their ends along") {
  const std::string owners = ",1,1.0\n";
  struct Case {
    int version;
    std::string record;
  };
  // In version 30 a minus before the second bus number marks the metered end and is not part of
  // the number. Later versions have a field of their own for it, here the 2 before the length.
  // Version 34 adds a name and widens the three ratings to twelve.
  for (const Case& c : {
           Case{30, "1,-3,'1 ',0.01,0.1,0.02,100,120,150,0.0,0.02,0,0,1,10.0" + owners},
           Case{33, "1,3,'1 ',0.01,0.1,0.02,100,120,150,0.0,0.02,0,0,1,2,10.0" + owners},
           Case{34, "1,3,'1 ',0.01,0.1,0.02,'NAME',100,120,150,0,0,0,0,0,0,0,0,0,0.0,0.02,0,0,1,2,10.0" + owners},
       }) {
    CAPTURE(c.version);
    Logger logger;
    const MultiCircuit grid = read(c.version, "BRANCH", c.record, logger);
    const Line& line = *grid.lines.at(0);
    CHECK(line.name == "1_3_1");
    CHECK(line.bus_to == grid.buses[2]);
    CHECK(Numbers{line.R, line.X, line.B, line.rate().get(0), line.design_rate.get(0)} ==
          Numbers{0.01, 0.1, 0.02, 100, 100});
    // The second and third rating become factors of the first: 120 / 100 = 1.2 and 150 / 100 =
    // 1.5.
    CHECK(line.contingency_factor.get(0) == 1.2);
    CHECK(line.protection_rating_factor.get(0) == 1.5);
    CHECK(line.active.get(0));
    // Read with the columns of version 30, each of the three bus records yields a shunt, so the
    // one of the line comes fourth, at index 3.
    const Shunt& shunt = *grid.shunts.at(c.version == 30 ? 3 : 0);  // the old bus columns hold shunts
    CHECK(shunt.name == "1_3_1");
    CHECK(shunt.code == "1_1");
    // The line gives the susceptance at its first end per unit: 0.02 x 100 MVA = 2 MVAr.
    CHECK(shunt.B.get(0) == 2.0);  // MVAr
    CHECK(logger.entries.empty());
  }

  Logger logger;
  // The first record stops after X, so it has neither ratings nor a status. Bus number 0 in the
  // second makes that branch invalid: it is logged and skipped, and the import goes on.
  const MultiCircuit grid = read(33, "BRANCH", "1,3,'1',0,0.1\n1,0,'1',0,0.1\n", logger);
  REQUIRE(grid.lines.size() == 1);
  // Without a rating the line gets 9999 and not 0, which would forbid any flow.
  CHECK(grid.lines[0]->rate().get(0) == 9999.0);
  CHECK(!grid.lines[0]->active.get(0));
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Invalid branch |1_0_1"});
}

TEST_CASE("a branch or link to nowhere ends the import and is named") {
  struct Case {
    const char* group;
    const char* records;
    const char* note;
  };
  // Unlike a load on an unknown bus, these records stop the import. The transformer shows that the
  // third bus is looked up as well, and the DC link that a bus in its second record is.
  for (const Case& c : {
           Case{"BRANCH", "1,99,'1',0,0.1\n", "branch 1-99-1 names bus 99, which the file doesn't have"},
           Case{"TRANSFORMER", "1,2,7,'1'\n0,0.1\n1\n1\n1\n",
                "transformer 1-2-7-1 names bus 7, which the file doesn't have"},
           Case{"TWO-TERMINAL DC", "'L'\n9\n1\n", "DC line 9-1-1 names bus 9, which the file doesn't have"},
       }) {
    Logger logger;
    try {
      read(33, c.group, c.records, logger);
      // FAIL throws an exception of doctest's own, which the handler below doesn't catch, so a
      // missing exception can't pass for the expected one.
      FAIL("no exception");
    } catch (const std::out_of_range& error) {
      CHECK(error.what() == std::string("map::at"));
      // The exception is thrown as an out_of_range that is also a Notes. If it weren't, the cast
      // to a reference would throw std::bad_cast and the test would fail.
      CHECK(dynamic_cast<const Notes&>(error).notes == Texts{c.note});
    }
    // The log must have its error before the exception leaves read; the logger lives outside the
    // try block and so can still be asked.
    CHECK(log_of(logger, LogSeverity::Error).back().starts_with("The file has no such bus|"));
  }
}

TEST_CASE("transformer data come in several units") {
  struct Case {
    const char* codes;      // CW, CZ, CM, MAG1, MAG2
    const char* impedance;  // R, X, base power
    const char* windings;   // WINDV and NOMV of each
    // CW sets the unit of WINDV: 1 is per unit of the bus voltage, 2 is kV, 3 is per unit of NOMV.
    // With code 2, 144.9 / 138 = 1.05. With code 1 and a NOMV of 144.9 kV, a winding at 138 kV
    // gives 138 / 144.9.
    double tap;
    // CZ 1 is already on the system base of 100 MVA, so the 50 has no effect. CZ 2 is on the base
    // of the winding, so 0.1 x 100 / 50 = 0.2, and a base of 0 leaves the values as they are. CZ 3
    // gives losses in watts and the size of the impedance: R = 0.3 / 50 x 2 = 0.012 and X = 2 x
    // sqrt(0.1² - 0.006²) = 0.1996.
    Numbers rxgb;
  };
  // With CM 1 the magnetizing admittance is multiplied by the square of the tap: 0.1 x 1.05² =
  // 0.11025. CM 2 gives no-load losses in watts and the exciting current: G = 0.05 / 100 = 0.0005,
  // the whole admittance is 0.01 x 50 / 100 = 0.005, and B = -sqrt(0.005² - 0.0005²) = -0.00497.
  for (const Case& c : {
           // Buses of 138 and 13.8 kV
           Case{"1,1,1,0.1,-0.2", "0.01,0.1,50", "1.05,0|1.0,0", 1.05, {0.01, 0.1, 0.11025, -0.2205}},
           Case{"1,0,1,0,0", "0.01,0.1,50", "1.0,144.9|1.0,13.8", 138.0 / 144.9, {0.01, 0.1, 0, 0}},
           Case{"2,2,1,0,0", "0.01,0.1,50", "144.9,0|13.8,0", 1.05, {0.02, 0.2, 0, 0}},
           Case{"3,2,1,0,0", "0.01,0.1,0", "1.05,138|1.0,13.8", 1.05, {0.01, 0.1, 0, 0}},
           Case{"1,3,2,50000,0.01", "300000,0.1,50", "1,0|1,0", 1.0, {0.012, 0.19963968, 0.0005, -0.0049749}},
       }) {
    CAPTURE(c.codes);
    const std::string windings = c.windings;
    // The bar separates the two windings. Just the first gets the angle of 30 degrees and the
    // ratings, which are appended where the text is split.
    const std::size_t second = windings.find('|');
    Logger logger;
    const MultiCircuit grid =
        read(33, "TRANSFORMER",
             "1,2,0,'1'," + std::string(c.codes) + ",2,'T',1\n" + c.impedance + "\n" + windings.substr(0, second) +
                 ",30.0,100,120,150\n" + windings.substr(second + 1) + "\n",
             logger);
    const Transformer2W& transformer = *grid.transformers.at(0);
    CHECK(transformer.tap_module.get(0) == doctest::Approx(c.tap));
    CHECK(transformer.tap_phase.get(0) == doctest::Approx(std::numbers::pi / 6.0));
    CHECK(transformer.HV > transformer.LV);
    CHECK(transformer.rate().get(0) == 100.0);
    CHECK(transformer.active.get(0));
    const Numbers rxgb{transformer.R, transformer.X, transformer.G, transformer.B};
    // doctest multiplies epsilon by one plus the larger magnitude, so small values are compared to
    // within about 1e-4 and not to four digits.
    for (std::size_t i = 0; i < 4; ++i) CHECK(rxgb[i] == doctest::Approx(c.rxgb[i]).epsilon(1e-4));
    CHECK(logger.entries.empty());
  }
}

TEST_CASE("transformers of two and of three windings stand side by side") {
  // Four lines, where the transformer with a third bus has five. The reader must tell from the
  // third bus number how many lines to take, and the copy of this one behind the other shows
  // whether it stopped at the right place.
  const std::string two = "1,2,0,'1',1,1,1,0,0,2,'',1\n0.0,0.1,100\n1.0,0,0,100\n1.0,0\n";
  const std::string three =
      "1,3,2,'A',1,1,1,0,0,2,' T1 ',4\n0.01,0.2,100,0.02,0.4,100,0.03,0.3,100,0.99,-30.0\n"
      "1.1,0,0,200\n1.0,0,0,0\n1.0,13.8,30,50\n";
  Logger logger;
  const MultiCircuit grid = read(33, "TRANSFORMER", two + three + two, logger);
  CHECK(grid.transformers.size() == 2);
  REQUIRE(grid.transformer_3ws.size() == 1);
  const Transformer3W& transformer = *grid.transformer_3ws[0];
  CHECK(transformer.name == "T1");
  CHECK(transformer.code == "1_3_2_A");

  // Studies see the star point and the windings.
  REQUIRE(grid.buses.size() == 4);
  CHECK(grid.buses[3] == transformer.bus0());
  // The star point gets its starting voltage from the end of the second line, 0.99 at -30 degrees.
  CHECK(grid.buses[3]->Vm0.get(0) == 0.99);
  CHECK(grid.buses[3]->Va0.get(0) == doctest::Approx(-std::numbers::pi / 6.0));
  REQUIRE(grid.windings.size() == 3);
  // The file gives reactances between pairs of windings, 0.2, 0.4 and 0.3 for 1-2, 2-3 and 3-1.
  // Each winding takes half of its two pairs less the third: (0.2 + 0.3 - 0.4) / 2 = 0.05, then
  // 0.15 and 0.25.
  const Numbers reactances{0.05, 0.15, 0.25};
  // The second winding has a rating of 0 in the file, which stands for no limit and becomes 9999.
  const Numbers ratings{200, 9999, 50};
  const Numbers taps{1.1, 1.0, 1.0};
  const std::vector<bool> active{false, true, true};  // a state of 4 takes the first one out
  for (std::size_t k = 0; k < 3; ++k) {
    CAPTURE(k);
    const Winding& winding = *grid.windings[k];
    CHECK(winding.bus_to == transformer.bus0());
    CHECK(winding.X == doctest::Approx(reactances[k]));
    CHECK(winding.rate().get(0) == ratings[k]);
    CHECK(winding.tap_module.get(0) == taps[k]);
    CHECK(winding.active.get(0) == active[k]);
  }
  // The windings follow the order of the buses in the record, 1, 3 and 2, and not the order of
  // their numbers.
  CHECK(grid.windings[1]->bus_from == grid.buses[2]);
  CHECK(grid.windings[2]->tap_phase.get(0) == doctest::Approx(std::numbers::pi / 6.0));
  CHECK(logger.entries.empty());
}

TEST_CASE("DC links carry their schedule") {
  struct Case {
    const char* control;  // MDC, RDC, SETVL, VSCHD
    bool active;
    double Pset;
  };
  // A positive 100 is the power at the rectifier. A negative one is the power at the inverter, so
  // the losses are added: 100 / 500 = 0.2 kA and 0.2² x 7.85 = 0.314 MW. Mode 2 gives a current,
  // 1000 A x 500 kV = 500 MW. Mode 0 switches the link off.
  for (const Case& c : {Case{"1,7.85,100,500", true, 100.0}, Case{"1,7.85,-100,500", true, 100.314},
                        Case{"2,7.85,1000,500", true, 500.0}, Case{"0,7.85,100,500", false, 100.0}}) {
    CAPTURE(c.control);
    Logger logger;
    const MultiCircuit grid =
        read(33, "TWO-TERMINAL DC", "'DC'," + std::string(c.control) + "\n1,2,13.0,7.5\n3,2,21.0,18.5\n", logger);
    const HvdcLine& link = *grid.hvdc_lines.at(0);
    CHECK(link.name == "1_3_1");
    CHECK(link.active.get(0) == c.active);
    CHECK(link.Pset.get(0) == doctest::Approx(c.Pset));
    // In each converter record the largest angle stands before the smallest, so 7.5 is the second
    // of the first pair and 21 the first of the second.
    CHECK(Numbers{link.min_firing_angle_f, link.max_firing_angle_t} == Numbers{7.5, 21.0});
    const Texts warnings{"The link regulates a voltage without the reactive limits of the file|1_3_1"};
    // A link that is switched off regulates nothing and gives no warning.
    CHECK(log_of(logger, LogSeverity::Warning) == (c.active ? warnings : Texts{}));
  }

  struct VscCase {
    int version;
    const char* group;
    const char* converters;  // IBUS, TYPE, MODE, DCSET, ACSET, losses, SMAX, IMAX, PWF, MAXQ, MINQ, REMOT
    Numbers expected;        // Pset, Vset_f, Vset_t, rate
    bool active = true;
    Texts ignored;  // the limits of the reactive power, and another bus whose voltage is held
  };
  // Positive power flows from the first converter to the second. -20 at the second therefore means
  // -20 for the link, and -209 at the first means 209. Mode 2 holds a power factor, which the link
  // can't, so its voltage is set to 1 and the factor is logged. The limits of 100 either way at
  // bus 1 match its rating and leave no entry, while the 50 at bus 3 does. Without a rating 9999
  // is used, and type 0 on one side switches the link off.
  for (const VscCase& c : {
           VscCase{30, "VSC DC LINE", "1,1,1,150,1.05,0,0,0,100\n3,2,1,-20,0.98,0,0,0,150\n", {-20, 1.05, 0.98, 150}},
           VscCase{33,
                   "VOLTAGE SOURCE CONVERTER",
                   "1,2,2,-209,0.95\n3,1,1,100,0.99\n",
                   {209, 1.0, 0.99, 9999},
                   true,
                   {"power factor 0.95 at bus 1"}},
           VscCase{33,
                   "VSC DC LINE",
                   "1,1,1,150,1,0,0,0,100,0,1,100,-100,2\n3,2,1,-50,1,0,0,0,100,0,1,50,-100\n",
                   {-50, 1.0, 1.0, 100},
                   true,
                   {"2", "-100 to 50 MVAr at bus 3"}},
           VscCase{33, "VSC DC LINE", "1,0,1,150,1.05\n3,2,1,-20,0.98\n", {-20, 1.05, 0.98, 9999}, false},
       }) {
    CAPTURE(c.group);
    Logger logger;
    // The name holds a comma within its quotes, so a split at each comma would shift the mode and
    // the resistance behind it.
    const MultiCircuit grid = read(c.version, c.group, "\"VSC, 1\",1,0.71\n" + std::string(c.converters), logger);
    const HvdcLine& link = *grid.hvdc_lines.at(0);
    CHECK(Numbers{link.Pset.get(0), link.Vset_f.get(0), link.Vset_t.get(0), link.rate().get(0)} == c.expected);
    CHECK(link.active.get(0) == c.active);
    Texts ignored;
    for (const LogEntry& entry : logger.entries) ignored.push_back(entry.value);
    CHECK(ignored == c.ignored);
  }
}

TEST_CASE("a DC link loses what its direct current does") {
  struct Case {
    const char* group;
    const char* link;
    double Pset;    // MW: what the link delivers, and its losses
    double losses;  // 0: no current would do
  };
  const char* lcc = "TWO-TERMINAL DC";  // MDC, RDC, SETVL, VSCHD, VCMOD, RCOMP
  const char* vsc = "VSC DC LINE";
  // With 400 kV at the inverter and 100 ohm, 84 MW need 400 x I + 100 x I² = 84, so I = 0.2 kA and
  // 4 MW are lost. At 1 kV and 20 ohm, 30 MW sent give I = 1.2 kA and 28.8 MW lost. To deliver 30
  // MW with 1 kV held at the rectifier has no solution at all, as I - 20 x I² never reaches 30.
  for (const Case& c : {
           Case{lcc, "'DC',1,100,84,400,0,0\n1,2\n3,2\n", 84, 4.0},     // 400 kV at the inverter
           Case{lcc, "'DC',1,100,84,420,0,100\n1,2\n3,2\n", 84, 4.0},   // 420 kV at the rectifier
           Case{lcc, "'DC',1,100,-80,420,0,100\n1,2\n3,2\n", 84, 4.0},  // 80 MW at the inverter
           Case{lcc, "'DC',2,100,200,400,0,0\n1,2\n3,2\n", 80, 4.0},    // a given current
           Case{lcc, "'DC',1,20,30,1,0,0\n1,2\n3,2\n", 30, 28.8},
           Case{lcc, "'DC',1,20,-30,1,0,20\n1,2\n3,2\n", 30, 0.0},
           Case{lcc, "'DC',1,20,-30,1,0,0\n1,2\n3,2\n", 30, 0.0},  // 18 GW to deliver 30 MW
           Case{vsc, "'V',1,100\n1,1,1,420,1\n3,2,1,80,1\n", 84, 4.0},
           Case{vsc, "'V',1,100\n1,2,1,80,1\n3,1,1,420,1\n", -84, 4.0},
           Case{vsc, "'V',1,100\n1,1,1,400,1\n3,2,1,-84,1\n", -84, 4.0},
           Case{vsc, "'V',1,20\n1,1,1,1,1\n3,2,1,30,1\n", 30, 0.0},
       }) {
    CAPTURE(c.link);
    Logger logger;
    const MultiCircuit grid = read(33, c.group, c.link, logger);
    const HvdcLine& link = *grid.hvdc_lines.at(0);
    // A link without a workable current is switched off and a message says why, but its scheduled
    // power is kept.
    CHECK(link.active.get(0) == (c.losses > 0.0));
    const bool is_told = std::ranges::any_of(
        logger.entries, [](const LogEntry& entry) { return entry.msg.contains("too low for its power"); });
    CHECK(is_told == (c.losses == 0.0));
    CHECK(link.Pset.get(0) == doctest::Approx(c.Pset).epsilon(0.001));
    // The link computes its losses from the nominal voltage of its first bus and not from the DC
    // voltage, so its resistance isn't that of the file. For 84 MW at 138 kV the current is 0.609
    // kA, and 4 MW of losses need about 10.8 ohm instead of 100.
    const double I = link.Pset.get(0) / link.bus_from->Vnom;
    if (c.losses > 0.0) CHECK(link.r * I * I == doctest::Approx(c.losses).epsilon(0.01));
  }
}

TEST_CASE("series FACTS devices of constant impedance become controllers") {
  Logger logger;
  // Device A has mode 3, a constant series impedance. B has mode 1 and makes neither a device nor
  // an error. C has the same mode but names bus 0, which is an error even so.
  const MultiCircuit grid =
      read(33, "FACTS CONTROL DEVICE",
           "'A',1,3,3,0,0,1,9999,9999,0.9,1.1,1,0,0.05,100,1,0.01,0.1\n'B',1,3,1\n'C',2,0,1\n", logger);
  REQUIRE(grid.upfcs.size() == 1);
  CHECK(grid.upfcs[0]->R == doctest::Approx(0.01));
  // The reactance of the series element is added to the set one: 0.05 + 0.1 = 0.15.
  CHECK(grid.upfcs[0]->X == doctest::Approx(0.15));
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Invalid upfc |2_0_1"});
}

TEST_CASE("switches and substations come with version 34") {
  Logger logger;
  // The first two switches have different column orders: the second carries its name in fourth
  // place, ahead of the reactance. The substation group holds groups of its own for nodes,
  // switches and terminals, each closed by a line that starts with 0. Those lines must not close
  // the substations themselves, which the second substation shows; it has three empty inner
  // groups.
  const MultiCircuit grid =
      read_raw_text(raw_file(34, {{"BUS", three_buses},
                                  {"SYSTEM SWITCHING DEVICE",
                                   "1,3,'1',0.0001,100,120,150,0,0,0,0,0,0,0,0,0,1,1,2,2,' S1 '\n"
                                   "1,3,'2','S2',2,0,0,0.0001,0,110,0\n"
                                   "1,8,'1',0.0001\n0,3,'1',0.0001\n"},
                                  {"SUBSTATION",
                                   "1,' NORTH ',47.1,8.5,0.1\n1,'N1',1\n2,'N2',1\n"
                                   "0 / END OF SUBSTATION NODE DATA, BEGIN SUBSTATION SWITCHING DEVICE DATA\n"
                                   "0 / END OF SUBSTATION SWITCHING DEVICE DATA, BEGIN SUBSTATION TERMINAL DATA\n"
                                   "1,1,'1'\n0 / END OF SUBSTATION TERMINAL DATA\n2,'SOUTH'\n0 /\n0 /\n0 /\n"}}),
                    "case.raw", logger);
  REQUIRE(grid.switches.size() == 2);
  CHECK(grid.switches[0]->name == "S1");
  CHECK(grid.switches[0]->rate().get(0) == 100.0);
  CHECK(grid.switches[0]->design_rate.get(0) == 100.0);
  CHECK(grid.switches[0]->X == 0.0001);
  CHECK(grid.switches[0]->active.get(0));
  CHECK(grid.switches[1]->name == "S2");
  CHECK(grid.switches[1]->rate().get(0) == 1.0);
  CHECK(!grid.switches[1]->active.get(0));
  REQUIRE(grid.substations.size() == 2);
  CHECK(grid.substations[0]->name == "NORTH");
  CHECK(grid.substations[0]->latitude == 47.1);
  CHECK(grid.substations[1]->code == "2");
  // A number that no bus has and the number 0 give different messages, and both records are left
  // out.
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Switch bus is missing! |1_8_1", "Invalid switch |0_3_1"});
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"PSSE 34+ substation node/switch/terminal records were skipped|"});

  // From version 36 on the ratings of a switch stand elsewhere.
  const MultiCircuit recent = read(36, "SYSTEM SWITCHING DEVICE", "1,3,'1',0.0001,'SUMMER',0,1,2,2,'S1'\n", logger);
  CHECK(recent.switches.at(0)->name == "S1");
  CHECK(!recent.switches[0]->active.get(0));
}

TEST_CASE("files that are none, or groups that are incomplete, are refused") {
  struct Case {
    std::string text;
    const char* message;
  };
  // Like read, but returns the text, because the call that throws has to stand inside the check
  // below.
  const auto with = [](int version, const std::string& group, const std::string& records) {
    return raw_file(version, {{"BUS", three_buses}, {group, records}});
  };
  // Rows are counted per group, so four rows of DC lines are refused though the first three would
  // make a link. Substations and switching devices are refused in 33, as they begin with 34. Of
  // the two correction tables the first ends in zeros and the second never does.
  for (const Case& c : {
           Case{"", "map::at"},
           Case{"@!only titles\n\n", "map::at"},
           Case{"PK\x03\x04", "No buses in the .raw file! :("},
           Case{with(33, "TWO-TERMINAL DC LINE", "'A'\n1\n2\n'B'\n"),
                "Raw files must contain exactly 3 rows per two-terminal dc line object, the file contains 4"},
           Case{with(33, "VSC DC LINE", "'A'\n"),
                "Raw files must contain exactly 3 rows per vsc dc line object, the file contains 1"},
           Case{with(33, "SUBSTATION", "1,'A'\n"), "Unsupported PSSE substation version"},
           Case{with(33, "SYSTEM SWITCHING DEVICE", "1,2\n"), "Unsupported PSSE system switching device version"},
           Case{with(33, "INDUCTION MACHINE", "1,'2',1,1,1,1,1,1,1,1,100,0\n1\n"),
                "Raw induction machine data is incomplete"},
           Case{with(35, "IMPEDANCE CORRECTION TABLE", "1,-30.0,1.1,0.0\n30.0,1.1,0.0,0.0,0.0\n2,1,1\n"),
                "Impedance correction table termination not found"},
       }) {
    CAPTURE(c.text);
    Logger logger;
    // The message must match in full, not just in part, so a change of wording in the reader has
    // to be repeated here.
    CHECK_THROWS_WITH(read_raw_text(c.text, "case.raw", logger), c.message);
  }
}
