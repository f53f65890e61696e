/*
 * Checks the parsing of JSON and the typed reading of its members. parse_json gives either a
 * document or an error code, and JsonObject and json_to then take values out of the document,
 * throwing with the field's name when the type does not fit. Depth is limited, numbers must
 * survive exactly, and misuse of a document must end in an exception.
 */
#include "engine/core/json.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "engine/core/format.hpp"

using namespace zelk;

TEST_CASE("a text that is not one JSON value is refused by the error's number") {
  // A blank text counts as empty, a second value after the first is an error, and so is a number
  // too large for a double.
  const std::pair<const char*, int> cases[] = {
      {"", 1},          {" \n ", 1},  {"{} {}", 2},           {"{\"a\": nought}", 3},
      {"{\"a\" 1}", 5}, {"[1, 2", 7}, {"{\"a\": 1e999}", 13}, {"\"open", 11},
  };
  for (const auto& [text, code] : cases) {
    CAPTURE(text);
    const auto document = parse_json(text);
    REQUIRE_FALSE(document);
    CHECK(int(document.error()) == code);
  }
}

TEST_CASE("a text of a million brackets is refused at once, whichever they are") {
  CHECK_FALSE(parse_json(std::string(1'000'000, '[')));
  std::string objects;
  // Nesting by objects must hit the limit just as nesting by arrays does.
  for (int i = 0; i < 1'000'000; ++i) objects += "{\"a\":";
  CHECK_FALSE(parse_json(objects));
  // This text is well formed, so only its depth can be the reason: 1000 levels pass and 1001 do
  // not.
  CHECK_FALSE(parse_json(std::string(1001, '[') + std::string(1001, ']')));
  CHECK(parse_json(std::string(1000, '[') + std::string(1000, ']')));
  // What counts is depth, not length or the number of brackets. This long text is only two levels
  // deep.
  CHECK(parse_json("[" + std::string(2000, ' ') + "[],[],[]]"));
}

TEST_CASE("numbers arrive bit for bit, and what is no number may be written") {
  std::mt19937_64 random(1);
  for (int i = 0; i < 20'000; ++i) {
    const std::uint64_t bits = random();
    double expected = 0;
    std::memcpy(&expected, &bits, sizeof expected);
    // NaN equals nothing, not even itself, so the values that are not finite are tested by
    // themselves below.
    if (!std::isfinite(expected)) continue;
    const auto document = parse_json(zelk::format("\n {} ", expected));
    REQUIRE(document);
    // Compares without a tolerance, so both the writing and the reading must keep the last bit.
    REQUIRE(json_to<double>(*document, "x") == expected);
  }
  const auto document = parse_json("[NaN, Inf, -Infinity]");
  REQUIRE(document);
  CHECK(std::isnan((*document)[0].GetDouble()));
  CHECK((*document)[1].GetDouble() == INFINITY);
  CHECK((*document)[2].GetDouble() == -INFINITY);
}

TEST_CASE("members are taken as the type that is asked for, or refused by name") {
  // The member r comes twice, and the first one counts.
  const auto document = parse_json(R"({"r": 1, "name": "L\u00e9a", "r": 2, "on": true, "big": 3000000000,
    "state": "Planned", "tap": "fixed", "none": null})");
  REQUIRE(document);
  const JsonObject object(*document);

  double r = 0;
  std::string name;
  BuildStatus status{};
  object.read("r", r);
  object.read("name", name);
  object.read("state", status);
  // An absent member leaves the variable as it was, so r is still 1.
  object.read("absent", r);
  CHECK(r == 1);
  // The literal is split because the a would otherwise be read as another digit of the escape
  // \xa9.
  CHECK(name ==
        "L\xc3\xa9"
        "a");
  CHECK(status == BuildStatus::Planned);
  CHECK(object.find("absent") == nullptr);
  // Three thousand million does not fit into 32 bits.
  CHECK(json_to<std::int64_t>(*object.find("big"), "big") == 3'000'000'000);

  bool flag = true;
  std::int64_t integer = 7;
  TapModuleControl control{};
  CHECK_THROWS_WITH(object.read("name", r), "Field 'name' is not a number");
  // A null is not taken for an absent member: it is refused like any other wrong type.
  CHECK_THROWS_WITH(object.read("none", name), "Field 'none' is not a text");
  CHECK_THROWS_WITH(object.read("r", flag), "Field 'r' is not true or false");
  CHECK_THROWS_WITH(object.read("state", integer), "Field 'state' is not an integer");
  CHECK_THROWS_WITH(object.read("tap", control), "Unrecognized TapModuleControl fixed");
  // A refused read must leave the old value in place.
  CHECK((flag && integer == 7));
}

TEST_CASE("what RapidJSON asserts throws") {
  const auto document = parse_json("[1]");
  REQUIRE(document);
  // The document is an array with one number, so this asks for the wrong kind, and the next line
  // for an element past the end. A plain assertion would end the process, or do nothing in a build
  // without assertions.
  CHECK_THROWS_AS(document->GetObject(), std::runtime_error);
  CHECK_THROWS_AS((*document)[5], std::runtime_error);
  CHECK_THROWS_AS((*document)[0].GetString(), std::runtime_error);
  CHECK_THROWS_AS(JsonObject{*document}, std::runtime_error);
}
