/*
 * Checks that notes can be added to an exception at each level it passes, while handlers further
 * out still catch it by its own type.
 */
#include "engine/core/notes.hpp"

#include <doctest/doctest.h>

#include <stdexcept>

using namespace zelk;

using Texts = std::vector<std::string>;

TEST_CASE("an exception gathers notes on its way and keeps its kind and text") {
  const auto read = [](const auto& error) {
    try {
      try {
        // error has its exact type here, so the copy that is thrown keeps its kind.
        throw error;
      } catch (const std::exception&) {
        rethrow_with_note("in line 7");
      }
    } catch (const std::exception&) {
      rethrow_with_note("of case.raw");
    }
  };
  try {
    // Noted attaches a first note at the throw, so it comes before those added on the way.
    read(Noted(std::out_of_range("map::at"), "no bus 9"));
  } catch (const std::out_of_range& error) {
    CHECK(error.what() == std::string("map::at"));
    // Notes is no base of std::out_of_range, so the cast looks at the object that was really
    // thrown, and throws if it carries no notes.
    CHECK(dynamic_cast<const Notes&>(error).notes == Texts{"no bus 9", "in line 7", "of case.raw"});
  }
  try {
    read(std::runtime_error("text"));
  } catch (const std::runtime_error& error) {
    CHECK(error.what() == std::string("text"));
    CHECK(dynamic_cast<const Notes&>(error).notes == Texts{"in line 7", "of case.raw"});
  }
  CHECK_THROWS_AS(read(std::bad_alloc()), std::bad_alloc);
}
