/*
 * Turns arbitrary names into distinct ones that the LP format can read. A name is cut to length,
 * its forbidden characters become underscores, and one more goes in front where it would read as a
 * number or a keyword. Names that need no change are handed out first, then the others get what is
 * left, with a number where they clash.
 */
#include "engine/lp/lp_names.hpp"

#include <parallel_hashmap/phmap.h>

#include <algorithm>
#include <array>

#include "engine/core/text.hpp"

namespace zelk {
namespace {

constexpr std::size_t longest_name = 255;

constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::string_view digits = "0123456789";
constexpr std::string_view signs = "_.,;!?#$%&@~'`\"(){}";

// Compared with the whole name in lower case: Max becomes _Max, while max_power stays.
constexpr std::array keywords = {"obj",      "max",      "maximize", "maximise", "maximum",  "min",      "minimize",
                                 "minimise", "minimum",  "st",       "s.t.",     "st.",      "subject",  "such",
                                 "bound",    "bounds",   "free",     "gen",      "general",  "generals", "int",
                                 "integer",  "integers", "bin",      "binary",   "binaries", "semi",     "semis",
                                 "sin",      "sec",      "sos",      "sos1",     "sos2",     "end"};

/// Readers take 2 e5 for a number, and so infeed and nanny, which begin like "inf" and "nan".
bool begins_like_number(std::string_view name) {
  const std::string lower = lower_case(name.substr(0, 3));
  if (digits.contains(lower[0]) || lower[0] == '.' || lower == "inf" || lower == "nan") return true;
  // So e, e5 and eel are caught, but energy is not.
  return lower[0] == 'e' && (lower.size() == 1 || lower[1] == 'e' || digits.contains(lower[1]));
}

std::string without_forbidden(std::string_view name) {
  std::string sound(name.substr(0, longest_name));
  for (char& c : sound) {
    if (!letters.contains(c) && !digits.contains(c) && !signs.contains(c)) c = '_';
  }
  if (begins_like_number(sound) || std::ranges::contains(keywords, lower_case(sound))) sound.insert(0, 1, '_');
  // The underscore in front may have made 256 characters of 255.
  sound.resize(std::min(sound.size(), longest_name));
  return sound;
}

}  // namespace

std::vector<std::string> sound_lp_names(const std::vector<std::string_view>& names) {
  std::vector<std::string> sound(names.size());
  phmap::flat_hash_set<std::string> taken;
  const auto take = [&](std::size_t i, const std::string& name) {
    if (taken.insert(name).second) sound[i] = name;
  };
  // Good names go first, so that a changed one can't take their place: "a b" and "a_b" become
  // a_b_0 and a_b.
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!names[i].empty() && without_forbidden(names[i]) == names[i]) take(i, std::string(names[i]));
  }
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (names[i].empty()) continue;
    // Leaves 20 characters for the underscore and the number.
    const std::string name = without_forbidden(names[i]).substr(0, longest_name - 20);
    if (sound[i].empty()) take(i, name);
    // Counting from the position spares repeated tries: three columns x become x, x_1 and x_2.
    for (std::size_t number = i; sound[i].empty(); ++number) take(i, name + "_" + std::to_string(number));
  }
  return sound;
}

}  // namespace zelk
