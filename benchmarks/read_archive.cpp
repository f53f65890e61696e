// Time to read archives, against inflating and parsing their documents alone.

#include <sys/resource.h>

#include <chrono>
#include <filesystem>
#include <iostream>
#include <random>

#include "engine/core/format.hpp"
#include "engine/core/zip.hpp"
#include "engine/io/read_file.hpp"

namespace {

using namespace zelk;

// 365 days of 24 hours. The text in generator() repeats the number as a literal, so the two have
// to change together.
constexpr int steps = 8760;

// Step 0 is written by hand so that each later one can bring its own comma. The last entry is 3600
// * 8759 = 31532400.
std::string time_document() {
  std::string text = "{\"unix\": [0";
  for (int t = 1; t < steps; ++t) text += zelk::format(", {}", 3600 * t);
  return text + "]}";
}

// The separator goes in front of each element but the first, so a count of 0 still gives a valid
// "[]".
std::string repeated(int count, const std::function<std::string(int)>& element) {
  std::string text = "[";
  for (int i = 0; i < count; ++i) text += (i > 0 ? ",\n" : "") + element(i);
  return text + "]";
}

/// A value, and the series that holds it at every step.
std::string constant(const char* key, const std::string& value) {
  // The key and the value are each used twice by position, and doubled braces stand for single
  // ones. The value goes in without quotes, so it has to be a JSON literal such as 1.5 or true.
  return zelk::format(
      ", \"{0}\": {1}, \"{0}_prof\": {{\"is_sparse\": true, \"size\": {2}, \"default\": {1}, "
      "\"sparse_data\": {{\"map\": {{}}}}}}",
      key, value, steps);
}

std::string constants(const std::string& keys, const std::string& value) {
  std::string text;
  for (std::size_t start = 0; start < keys.size();) {
    // Behind the last key find() returns npos, which min() cuts to the length. For "P Q" the keys
    // end at 1 and 3, and start = 4 then ends the loop.
    const std::size_t end = std::min(keys.find(' ', start), keys.size());
    text += constant(keys.substr(start, end - start).c_str(), value);
    start = end + 1;
  }
  return text;
}

std::string generator(int i) {
  // Seeded once with a fixed number: each run writes the same document, while the draws go on from
  // one generator to the next.
  static std::mt19937 random(1);
  std::string series =
      ", \"P\": 0, \"P_prof\": {\"is_sparse\": false, \"size\": 8760, \"default\": 0, \"dense_data\": [0";
  // Values run from 0 to 99.9999.
  for (int t = 1; t < steps; ++t) series += zelk::format(", {:.4f}", random() % 1'000'000 * 1e-4);
  return zelk::format("{{\"idtag\": \"{}\", \"bus\": \"B{}\"", i, i % 100) + series + "]}" +
         constants("Cost Pmin Pmax Pf Q Vset Qmin Qmax Cost0 Cost2 shift_key", "1") + constants("active", "true") + "}";
}

std::string load(int i) {
  return zelk::format("{{\"idtag\": \"{}\", \"name\": \"Load {}\", \"bus\": \"B{}\"", i, i, i % 100) +
         constants("P Q G B Ir Ii Cost shift_key", "1.5") + constants("active", "true") + "}";
}

std::string line(int i) {
  std::string numbers;
  for (const char* key :
       {"R",      "X",       "B",       "R0",        "X0",        "B0",    "R2",   "X2",   "B2",    "tolerance",
        "length", "r_fault", "x_fault", "fault_pos", "temp_base", "alpha", "mttf", "mttr", "capex", "opex"}) {
    // The number follows "0." as digits, so i = 4 gives 0.5 and i = 96 gives 0.97. All keys of one
    // line share it.
    numbers += zelk::format(", \"{}\": 0.{}", key, i % 97 + 1);
  }
  return zelk::format("{{\"idtag\": \"{}\", \"name\": \"Line {}\", \"bus_from\": \"B{}\", \"bus_to\": \"B{}\"", i, i,
                      i % 100, (i + 1) % 100) +
         numbers + constants("Cost rate contingency_factor protection_rating_factor temp_oper", "100") +
         constants("active monitor_loading", "true") + "}";
}

template <typename F>
double seconds(const F& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void compare(const char* what, const char* document, int count, const std::function<std::string(int)>& element) {
  const std::string path = std::filesystem::temp_directory_path() / zelk::format("benchmark_{}", document);
  const std::string file = path + ".tarnwick";
  const std::string entry = zelk::format("model_data/{}.model", document);
  write_zip(file, {{"model_data/circuit.model", {[] { return "{}"; }}},
                   {"model_data/time.model", {time_document}},
                   {"model_data/bus.model",
                    {[] { return repeated(100, [](int i) { return zelk::format("{{\"idtag\": \"B{}\"}}", i); }); }}},
                   {entry, {[&] { return repeated(count, element); }}}});
  const double parse = seconds([&] { read_zip_json(open_zip(file), entry); });
  Logger logger;
  const double read = seconds([&] { read_file(file, logger); });
  rusage usage;
  // The peak belongs to the whole process and never falls, so a later comparison also shows the
  // memory of earlier ones. Linux counts it in KiB.
  getrusage(RUSAGE_SELF, &usage);
  std::cout << zelk::format("{}: parsed in {:.2f} s, read in {:.2f} s; {} MB at most so far, {} entries logged\n", what,
                            parse, read, usage.ru_maxrss / 1024, logger.entries.size());
  std::filesystem::remove(file);
}

}  // namespace

int main() {
  compare("10,000 loads that never change", "load", 10'000, load);
  compare("100,000 lines that never change", "line", 100'000, line);
  compare("1,000 generators over a year", "generator", 1'000, generator);
}
