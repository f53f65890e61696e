// GCC takes <regex> for uninitialised when the sanitizers are on.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "engine/core/idtag.hpp"

#include <doctest/doctest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <string_view>
#include <unordered_set>

using namespace zelk;

namespace {

// Tells a version 4 UUID in small hex digits without separators: position 12 holds the version,
// and position 16 the variant, one of 8, 9, a and b.
bool is_random_uuid(std::string_view idtag) {
  constexpr auto npos = std::string_view::npos;
  // The length is tested first, since positions 12 and 16 must exist before they are read.
  return idtag.size() == 32 && idtag.find_first_not_of("0123456789abcdef") == npos && idtag[12] == '4' &&
         std::string_view("89ab").find(idtag[16]) != npos;
}

}  // namespace

TEST_CASE("half a million identifiers are all different") {
  CHECK(is_random_uuid(new_idtag()));
  // An empty text gets a new identifier.
  CHECK(is_random_uuid(normalize_idtag("")));
  std::unordered_set<std::string> seen;
  for (int i = 0; i < 500'000; ++i) seen.insert(new_idtag());
  CHECK(seen.size() == 500'000);
}

TEST_CASE("a forked process draws identifiers of its own") {
  int ends[2];
  REQUIRE(pipe(ends) == 0);
  // Draws once before the fork, so that the child inherits a generator already in use. If it
  // simply went on from there, both processes would draw the same identifier next.
  new_idtag();
  const pid_t child = fork();
  if (child == 0) {
    const std::string drawn = new_idtag();
    // _exit leaves without running the exit handlers that the child has copied from the test
    // runner.
    _exit(write(ends[1], drawn.data(), drawn.size()) == 32 ? 0 : 1);
  }
  std::string drawn(32, ' ');
  CHECK(read(ends[0], drawn.data(), drawn.size()) == 32);
  waitpid(child, nullptr, 0);
  // This is the parent's first draw since the fork, the one that could equal the child's.
  CHECK(drawn != new_idtag());
}

TEST_CASE("only a UUID loses its separators") {
  const std::string digits = "0123456789ABCDEF0123456789abcdef";
  // Separators go only if exactly 32 hex digits remain, and the case of the digits is kept.
  // Hyphens alone leave no digits, and digits + "-0" would leave 33, so both stay as they are.
  const std::pair<std::string, std::string> cases[] = {
      {digits, digits},
      {"01234567-89AB-CDEF-0123-456789abcdef", digits},
      {"0123456789ABCDEF_0123456789abcdef-", digits},
      {std::string(32, '-'), std::string(32, '-')},
      {digits + "-0", digits + "-0"},
      {"a-b_c", "a-b_c"},
  };
  for (const auto& [given, stored] : cases) CHECK(normalize_idtag(given) == stored);
}
