// GCC takes <regex> for uninitialised when the sanitizers are on.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "engine/core/idtag.hpp"

#include <doctest/doctest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <regex>
#include <unordered_set>

using namespace zelk;

TEST_CASE("half a million identifiers are all different") {
  const std::regex form("[0-9a-f]{12}4[0-9a-f]{3}[89ab][0-9a-f]{15}");
  CHECK(std::regex_match(new_idtag(), form));
  CHECK(std::regex_match(normalize_idtag(""), form));
  std::unordered_set<std::string> seen;
  for (int i = 0; i < 500'000; ++i) seen.insert(new_idtag());
  CHECK(seen.size() == 500'000);
}

TEST_CASE("a forked process draws identifiers of its own") {
  int ends[2];
  REQUIRE(pipe(ends) == 0);
  new_idtag();
  const pid_t child = fork();
  if (child == 0) {
    const std::string drawn = new_idtag();
    _exit(write(ends[1], drawn.data(), drawn.size()) == 32 ? 0 : 1);
  }
  std::string drawn(32, ' ');
  CHECK(read(ends[0], drawn.data(), drawn.size()) == 32);
  waitpid(child, nullptr, 0);
  CHECK(drawn != new_idtag());
}

TEST_CASE("only a UUID loses its separators") {
  const std::string digits = "0123456789ABCDEF0123456789abcdef";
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
