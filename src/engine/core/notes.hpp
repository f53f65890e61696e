#pragma once

#include <string>
#include <utility>
#include <vector>

// Promise: some exceptions keep their odd texts, "map::at" for one. What such a text leaves out goes along as notes,
// which Python shows below it:
//
//   throw Noted(std::out_of_range("map::at"), "branch 5-99-1 names bus 99, which the file doesn't have");
//
//   try {
//     read(document);
//   } catch (const std::exception&) {
//     rethrow_with_note("while reading " + document.name);
//   }

namespace zelk {

struct Notes {
  std::vector<std::string> notes;  // valid UTF-8, the innermost first
};

/// An exception of its own kind that carries notes.
template <typename Error>
struct Noted : Error, Notes {
  Noted(const Error& error, std::string note) : Error(error), Notes{{std::move(note)}} {}
};

/// Within a handler: sends the exception on with one more note. Its kind and its text stay.
[[noreturn]] void rethrow_with_note(std::string note);

}  // namespace zelk
