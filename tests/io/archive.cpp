// The archive as a whole: its file, its entries and what becomes of damaged ones.

#include <doctest/doctest.h>

#include "engine/core/notes.hpp"
#include "engine/devices/bus.hpp"
#include "engine/devices/load.hpp"
#include "tests/archives.hpp"
#include "tests/console.hpp"
#include "tests/io/log.hpp"

using namespace zelk;
using namespace zelk::test;

using Texts = std::vector<std::string>;

TEST_CASE("an archive gives the grid its base values and time steps") {
  struct Case {
    Documents documents;
    double Sbase, fBase;
    std::vector<double> stamps;
    std::string idtag;  // empty: a new one
  };
  const std::string circuit = R"({"Sbase": 10, "fBase": 60, "idtag": "not-normalised"})";
  for (const Case& c : {
           // An empty list of stamps and an absent time document both give one step at 0. The
           // third row has the same circuit document as the first two, but without a time document
           // the grid gets a new idtag instead of the stored one. Without a circuit document the
           // frequency is 50, and the base power comes from gui_config.json or else is 100.
           Case{{{"circuit", circuit}, {"time", R"({"unix": [0, 900, 1800]})"}},
                10,
                60,
                {0, 900, 1800},
                "not-normalised"},
           Case{{{"circuit", circuit}, {"time", R"({"unix": []})"}}, 10, 60, {0}, "not-normalised"},
           Case{{{"circuit", circuit}}, 10, 60, {0}, ""},
           Case{{{"gui_config.json", R"({"general": {"base_power": 1000}})"}}, 1000, 50, {0}, ""},
           Case{{{"bus.model", "[{}]"}}, 100, 50, {0}, ""},
       }) {
    CAPTURE(c.documents);
    const Captured console(std::cerr);
    Logger logger;
    const auto grid = read_file(ArchiveFile(c.documents).path(), logger);
    REQUIRE(grid);
    CHECK(grid->Sbase == c.Sbase);
    CHECK(grid->fBase == c.fBase);
    CHECK(grid->nt == c.stamps.size());
    CHECK(std::vector<double>(grid->time_array.begin(), grid->time_array.end()) == c.stamps);
    // A new idtag has 32 characters. The stored one keeps its 14, hyphen included; normalising it
    // would leave 13.
    CHECK(grid->idtag.size() == (c.idtag.empty() ? 32 : c.idtag.size()));
    // The last archive does hold a bus document, but it is named bus.model outright where other
    // cases write bus, and no bus comes of it.
    CHECK(grid->buses.empty());
    CHECK(logger.entries.empty());
  }
}

TEST_CASE("only archives of version 5 are read") {
  // The first line counts as the header, so a lone version row is refused. The value must be
  // exactly 5: neither 5.0 nor a 5 after a space will do. Other rows may stand before it, and a 5
  // after a 4 passes, but a comment broken over two lines spoils the whole table even though its
  // version row is right.
  const std::pair<const char*, bool> cases[] = {
      {"key,value\nName,a,b\nVersion,5\n", true},
      {"key,value\r\nVersion,5\r\n", true},
      {"key,value\nVersion,4\nVersion,5", true},
      {"key,value\r\nVersion,5\r\nComments,two\r\nlines\r\n", false},
      {"key,value\nVersion,6", false},
      {"key,value\nVersion,5.0", false},
      {"key,value\nVersion, 5", false},
      {"Version,5\n", false},
      {"", false},
  };
  for (const auto& [config, is_read] : cases) {
    CAPTURE(config);
    const Captured errors(std::cerr);
    const Captured output(std::cout);
    Logger logger;
    CHECK(read_archive({{"config.csv", config}}, logger).has_value() == is_read);
    CHECK(errors.text().contains("5 and up") != is_read);
  }
}

TEST_CASE("what is no archive gives no grid") {
  const Captured console(std::cerr);
  Logger logger;
  CHECK_FALSE(read_file("missing.morvane", logger));
  // This path leads through a regular file as if it were a directory, which the system reports
  // differently from a plain missing name. It too has to end in an empty result and not in an
  // exception.
  CHECK_FALSE(read_file(std::string(__FILE__) + "/missing.tarnwick", logger));
  CHECK(console.text().starts_with("File not found! missing.morvane\n"));
}

TEST_CASE("of a tree of variants the root is read") {
  // The root is the node whose parent_id is null. Node c is no object and is passed over without a
  // log entry.
  const std::string two = R"({"a": {"parent_id": null, "circuit_idtag": "A-1"},
                              "b": {"parent_id": "a", "circuit_idtag": "B"}, "c": "text"})";
  struct Case {
    std::string tree;
    Texts errors, warnings;  // a grid is read when there are no errors
  };
  const std::string found = "Multiverse archive detected, loading root node only|A-1";
  const std::string file = "|multiverse/metadata.json";
  // The nodes may also lie under a "nodes" key. Of two roots the first is used, with a warning,
  // but a second root whose circuit_idtag is no text stops the reading. A node that lacks
  // parent_id is not a root: the key has to be there and be null.
  for (const Case& c : {
           Case{two, {}, {found}},
           Case{R"({"nodes": )" + two + "}", {}, {found}},
           Case{R"({"a": {"parent_id": null, "circuit_idtag": "A-1"}, "z": {"parent_id": null, "circuit_idtag": "Z"}})",
                {},
                {"Multiple multiverse roots found, using the first one|A-1", found}},
           Case{R"({"a": {"parent_id": null, "circuit_idtag": "A-1"}, "z": {"parent_id": null, "circuit_idtag": 7}})",
                {"Missing root circuit idtag in multiverse metadata|z"},
                {}},
           Case{R"({"a": {"circuit_idtag": "A-1"}, "b": {"parent_id": "a"}})",
                {"No root node found in multiverse metadata" + file},
                {}},
           Case{"[]", {"Invalid multiverse metadata structure" + file}, {}},
           Case{"{", {"Failed to parse multiverse metadata" + file}, {}},
       }) {
    CAPTURE(c.tree);
    const Captured console(std::cerr);
    Logger logger;
    // The plain bus document is a decoy with two nameless buses. The name "root" can only come
    // from the folder that is called after the root's circuit_idtag.
    const auto grid = read_archive({{"multiverse/metadata.json", c.tree},
                                    {"bus", "[{}, {}]"},
                                    {"multiverse/A-1/model_data/bus.model", R"([{"name": "root"}])"}},
                                   logger);
    CHECK(log_of(logger, LogSeverity::Error) == c.errors);
    CHECK(log_of(logger, LogSeverity::Warning) == c.warnings);
    REQUIRE(grid.has_value() == c.errors.empty());
    if (grid) CHECK(grid->buses.at(0)->name == "root");
  }
}

TEST_CASE("a damaged document is named, and the others are read") {
  const Captured console(std::cerr);
  // Three kinds of damage: nesting so deep that a parser which recurses without limit would
  // exhaust the stack, text that breaks off inside a string, and no text.
  for (const std::string& text : {std::string(1'000'000, '['), std::string(R"([{"name": "half)"), std::string()}) {
    CAPTURE(text.substr(0, 20));
    for (const char* name : {"circuit", "time", "generator"}) {
      Logger logger;
      const auto grid = read_archive({{name, text}, {"bus", "[{}]"}}, logger);
      REQUIRE(grid);
      CHECK(grid->buses.size() == 1);
      const std::string entry = "model_data/" + std::string(name) + ".model";
      CHECK(log_of(logger, LogSeverity::Error) == Texts{"The document is damaged and is not read|" + entry});
    }
  }
}

namespace {

/// The notes of the exception that ends the reading.
Texts notes_of(const Documents& documents, Logger& logger) {
  try {
    read_archive(documents, logger);
  } catch (const Notes& error) {
    return error.notes;
  }
  // An empty list equals none of the expected notes, so a document that is read after all fails
  // the comparison.
  return {};
}

}  // namespace

TEST_CASE("what cannot be read around is thrown, with document, device and key") {
  const std::string steps = R"("is_sparse": false, "default": 0, "dense_data")";
  struct Case {
    std::string document, key, value;
  };
  // Enum texts are matched by case: "planned" and "sd" fail where "Planned" and "SD" are read. The
  // large sizes and counts must be refused before memory is set aside for them, and the longer
  // winding_count does not even fit 64 bits.
  const Case cases[] = {
      {"bus", "Vnom", R"("132")"},
      {"bus", "is_dc", "1"},
      {"bus", "Vm0", "null"},
      {"bus", "action", R"("add")"},
      {"bus", "device_type", R"("bus")"},
      {"bus", "build_status", R"("planned")"},
      {"area", "spinning_reserve_requirement", "true"},
      {"load", "P_prof", R"({"size": 1, )" + steps + R"(: ["1"]})"},
      {"load", "P_prof", R"({"size": 2e9, )" + steps + ": []}"},
      {"generator", "control_bus_prof", R"("B1")"},
      {"line", "contingency_factor", "0"},
      {"transformer2w", "conn", R"("sd")"},
      {"transformer3w", "active", "1"},
      {"transformernw", "winding_count", "2000000000"},
      {"transformernw", "winding_count", "20000000000000000000000"},
      {"linear_shunt", "b_steps", R"([1, "2"])"},
      {"contingency", "prop", R"("Active")"},
  };
  const Captured console(std::cerr);
  for (const auto& [document, key, value] : cases) {
    CAPTURE(document);
    CAPTURE(key);
    const std::string entry = "model_data/" + document + ".model";
    // Without "_prof" in the key, find returns npos and substr keeps the whole key. P_prof is
    // reported as P.
    const std::string attribute = key.substr(0, key.find("_prof"));
    Logger logger;
    CHECK(notes_of({{document, R"([{"name": "B", ")" + key + "\": " + value + "}]"}}, logger) ==
          Texts{"in " + entry + ", device B, key \"" + attribute + "\""});
    REQUIRE(logger.entries.size() == 1);
    CHECK(logger.entries[0].device == "B");
    CHECK(logger.entries[0].device_class == entry);
    CHECK(logger.entries[0].device_property == attribute);
  }

  Logger logger;
  const std::string time = "in model_data/time.model";
  // Notes run from the inside out, the array before its document. The logger is shared from here
  // on, which does no harm because just the notes are compared.
  CHECK(notes_of({{"time", R"({"unix": [0, 1.5]})"}}, logger) == Texts{"in the array \"unix\"", time});
  CHECK(notes_of({{"time", R"({"unix": 7})"}}, logger) == Texts{time});
  CHECK(notes_of({{"time", "[]"}}, logger) == Texts{time});
  CHECK(notes_of({{"circuit", R"({"Sbase": "100"})"}}, logger) == Texts{"in model_data/circuit.model"});
  // The element is no object and has no name to report, so the note uses the default name for its
  // place.
  CHECK(notes_of({{"bus", "[7]"}}, logger) == Texts{"in model_data/bus.model, device Bus1"});
}

TEST_CASE("series that do not fit the time steps are told once a document") {
  const auto load = [](const std::string& series, int size = 4) {
    return R"({"P_prof": {"size": )" + std::to_string(size) + R"(, "default": 1, )" + series + "}}";
  };
  // A series with a default and no other values fits a grid of any length, so its size of 4 is not
  // reported.
  const std::string fitting = load(R"("is_sparse": true, "sparse_data": {"map": {}})");
  // Written out, this is 1, 2, 1, 4, of which the grid's two steps keep 1, 2. With a declared size
  // of 2 the entry at step 3 still makes the length 4, the value logged below.
  const std::string sparse = R"("is_sparse": true, "dense_data": [], "sparse_data": {"map": {"3": 4, "1": 2}})";
  for (const std::string& other :
       {load(R"("is_sparse": false, "dense_data": [1, 2, 3, 4])"), load(sparse), load(sparse, 2)}) {
    CAPTURE(other);
    Logger logger;
    const auto grid = read_archive({{"time", R"({"unix": [0, 1]})"},
                                    {"load", "[" + fitting + "," + other + "," + other + "]"},
                                    {"static_generator", "[" + fitting + "]"}},
                                   logger);
    CHECK(grid->loads[1]->P.to_list() == std::vector<double>{1, 2});
    REQUIRE(logger.entries.size() == 1);
    CHECK(log_of(logger, LogSeverity::Warning) ==
          Texts{"The series do not have the steps of the grid|model_data/load.model"});
    CHECK(logger.entries[0].value == "4");
    CHECK(logger.entries[0].expected_value == "2");
  }
}

TEST_CASE("a small file that repeats one device for ever does not fill the memory") {
  const auto alike = [](int count, const std::string& device) {
    std::string list = "[" + device;
    for (int i = 1; i < count; ++i) list += "," + device;
    return list + "]";
  };
  CHECK(read_archive({{"bus", alike(10'000, "{}")}}).buses.size() == 10'000);
  // Two ways to 200,000 devices: a list that long, or 200 transformers that ask for 1,000 windings
  // each. The limit therefore has to count the windings that a transformer brings as well.
  for (const auto& [document, list] :
       {std::pair{"bus", alike(200'000, "{}")}, std::pair{"transformernw", alike(200, R"({"winding_count": 1000})")}}) {
    CAPTURE(document);
    Logger logger;
    CHECK_THROWS_WITH_AS(read_archive({{document, list}}, logger), "No archive of this size has so many devices",
                         std::runtime_error);
  }
}
