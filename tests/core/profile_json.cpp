/*
 * Reads an attribute of a device from JSON, either as a series under its name with "_prof" or as a
 * single value under the plain name. parseJsonProfile passes the result to one of two setters, or
 * writes straight into a Profile in its other overload. The number of steps always comes from the
 * caller, here nt, and not from the size in the text. The cases cover lengths that do not match,
 * the fallback to the single value, other value types and the errors for malformed series.
 */
#include "engine/core/profile_json.hpp"

#include <doctest/doctest.h>

#include <optional>

#include "tests/console.hpp"

using namespace zelk;

namespace {

constexpr std::size_t nt = 4;

// Records which setter was called: an empty member means that its setter was not.
template <typename T>
struct Attribute {
  std::optional<Profile<T>> series;
  std::optional<T> value;
};

/// What the two setters get for the attribute "x" of a device.
template <typename T>
Attribute<T> read(const std::string& device) {
  // REQUIRE ends the test case on unreadable text, so the document is not dereferenced when there
  // is none.
  const auto document = parse_json(device);
  REQUIRE(document);
  Attribute<T> read;
  parseJsonProfile<T>(
      "x", JsonObject(*document), [&](Profile<T> series) { read.series = std::move(series); },
      [&](T value) { read.value = value; }, nt);
  return read;
}

}  // namespace

TEST_CASE("a series is read from its own form and gets the grid's steps") {
  struct Case {
    const char* json;
    std::vector<double> steps;
    bool is_sparse;
  };
  // The size 8760 gives way to the 4 steps of the grid. Keys are read as leading numbers: "02" is
  // step 2 again and loses to the earlier 0.5, " 3rd" is step 3, and 30 lies outside. A short
  // dense list is filled up with 0, not with the default, while a long one is cut to 1, 1, 1, 1
  // and thus becomes sparse. A null list means the default at every step, yet stays dense.
  const Case cases[] = {
      {R"({"size": 8760, "is_sparse": true, "default": 1, "sparse_data": {"map": {}}})", {1, 1, 1, 1}, true},
      {R"({"size": 4, "is_sparse": true, "default": 1, "sparse_data": {"map": {"2": 0.5, "02": 9, " 3rd": 2, "30": 7}}})",
       {1, 1, 0.5, 2},
       true},
      {R"({"size": 2, "is_sparse": false, "default": 1, "dense_data": [5, 6]})", {5, 6, 0, 0}, false},
      {R"({"size": 9, "is_sparse": false, "default": 1, "dense_data": [1, 1, 1, 1, 5, 6]})", {1, 1, 1, 1}, true},
      {R"({"size": 9, "is_sparse": false, "default": 3, "dense_data": null})", {3, 3, 3, 3}, false},
  };
  for (const Case& c : cases) {
    CAPTURE(c.json);
    // The single value 8 stands beside each series to show that the series takes precedence.
    const auto x = read<double>(std::string(R"({"x": 8, "x_prof": )") + c.json + "}");
    REQUIRE(x.series);
    CHECK_FALSE(x.value);
    CHECK(x.series->to_list() == c.steps);
    CHECK(x.series->is_sparse() == c.is_sparse);
  }
}

TEST_CASE("a short list takes no memory for the steps that it leaves out") {
  const auto document = parse_json(R"({"is_sparse": false, "default": 1, "dense_data": [5, 6]})");
  // 2^40 doubles would take 8 TiB, so the call succeeds only if the steps after the second are not
  // stored.
  const std::size_t steps = std::size_t{1} << 40;
  const auto series =
      read_profile<double>(*document, steps, [](const JsonValue& value) { return json_to<double>(value, "x"); });
  CHECK(series.size() == steps);
  CHECK(series.get(1) == 6);
  CHECK(series.get(2) == 0);
}

TEST_CASE("without a series the single value counts") {
  // None of these counts as a series, and none is an error: the value 8 is used instead.
  for (const char* series : {R"({"size": 0})", R"({"size": -1})", R"({"is_sparse": true})", "5", "null"}) {
    CAPTURE(series);
    const auto x = read<double>(std::string(R"({"x": 8, "x_prof": )") + series + "}");
    CHECK(x.value == 8);
    CHECK_FALSE(x.series);
  }
  CHECK_FALSE(read<double>("{}").value);
}

TEST_CASE("values are read as their type") {
  // The list ends before the fourth step, which reads false, the zero of the type, and not the
  // default true.
  const auto flags = read<bool>(R"({"x_prof": {"size": 1, "is_sparse": false, "default": true,
    "dense_data": [true, false, true]}})");
  REQUIRE(flags.series);
  CHECK(flags.series->to_list() == std::vector<bool>{true, false, true, false});

  // A converter's control has no zero for the steps that the file leaves out.
  const auto controls = read<ConverterControlType>(R"({"x_prof": {"size": -1, "is_sparse": false, "default": "P_dc",
    "dense_data": ["Vm_ac"]}})");
  REQUIRE(controls.series);
  CHECK(controls.series->get(0) == ConverterControlType::Vm_ac);
  CHECK(controls.series->get(3) == ConverterControlType::P_dc);
}

TEST_CASE("a malformed series is refused before anything is set") {
  // Each text breaks one thing: a type, a missing member or a value inside the data. The last one
  // lacks is_sparse, and it alone is printed to standard error, as the check after the loop shows.
  const char* cases[] = {
      R"({"size": 3.5, "is_sparse": true, "default": 1, "sparse_data": {"map": {}}})",
      R"({"size": 3, "is_sparse": 1, "default": 1, "sparse_data": {"map": {}}})",
      R"({"size": 3, "is_sparse": true, "default": "x", "sparse_data": {"map": {}}})",
      R"({"size": 3, "is_sparse": true, "default": 1, "sparse_data": {"map": []}})",
      R"({"size": 3, "is_sparse": true, "default": 1, "sparse_data": {}})",
      R"({"size": 3, "is_sparse": true, "default": 1, "sparse_data": 7})",
      R"({"size": 3, "is_sparse": true, "default": 1, "sparse_data": {"map": {"1": "x"}}})",
      R"({"size": 3, "is_sparse": true, "sparse_data": {"map": {}}})",
      R"({"size": 3, "is_sparse": false, "default": 1})",
      R"({"size": 3, "is_sparse": false, "default": 1, "dense_data": [1, "x"]})",
      R"({"size": 3, "default": 1})",
  };
  const Captured console(std::cerr);
  for (const char* series : cases) {
    CAPTURE(series);
    CHECK_THROWS_AS(read<double>(std::string(R"({"x": 8, "x_prof": )") + series + "}"), std::runtime_error);
  }
  CHECK(console.text() == "{\"size\":3,\"default\":1}\n");

  // The text stays open after "map":, and each check below adds the map and the four closing
  // braces it needs.
  const std::string with_step = R"({"x_prof": {"size": 3, "is_sparse": true, "default": 1, "sparse_data": {"map": )";
  // A key without a leading number and one of 20 digits, too large for 64 bits, raise other
  // exceptions than the cases above. Both derive from std::logic_error, so a handler for
  // std::runtime_error does not catch them.
  CHECK_THROWS_AS(read<double>(with_step + R"({"first": 1}}}})"), std::invalid_argument);
  CHECK_THROWS_AS(read<double>(with_step + R"({"99999999999999999999": 1}}}})"), std::out_of_range);
}

TEST_CASE("an attribute that is a plain series takes either form") {
  // P has only a single value, which becomes a constant series. Q comes from its map: the default
  // 2 everywhere but at step 1.
  const auto document = parse_json(R"({"P": 5, "Q_prof": {"size": 4, "is_sparse": true, "default": 2,
    "sparse_data": {"map": {"1": 3}}}})");
  REQUIRE(document);
  Profile<double> P(nt, 0.0);
  Profile<double> Q(nt, 0.0);
  parseJsonProfile("P", JsonObject(*document), P, nt);
  parseJsonProfile("Q", JsonObject(*document), Q, nt);
  CHECK(P.to_list() == std::vector<double>(nt, 5));
  CHECK(Q.to_list() == std::vector<double>{2, 3, 2, 2});
}
