#include "engine/io/read_file.hpp"

#include "engine/core/text.hpp"
#include "engine/io/archive/read_model_archive.hpp"
#include "engine/io/matpower/read_matpower_file.hpp"
#include "engine/io/psse/read_raw_file.hpp"
#include "engine/io/text.hpp"

namespace zelk {

namespace {

using Reader = std::optional<MultiCircuit> (*)(const std::string& file_name, Logger& logger, int verbose);

struct Format {
  std::string_view ending;
  Reader read;
};

std::optional<MultiCircuit> read_matpower(const std::string& file_name, Logger& logger, int /*verbose*/) {
  return read_matpower_file(file_name, logger);
}

std::optional<MultiCircuit> read_raw(const std::string& file_name, Logger& logger, int /*verbose*/) {
  return read_raw_file(file_name, logger);
}

constexpr Format formats[] = {
    {".morvane", read_model_archive},
    {".tarnwick", read_model_archive},
    {".matpower", read_matpower},
    {".m", read_matpower},
    {".raw", read_raw},
};

}  // namespace

std::optional<MultiCircuit> read_file(const std::string& file_name, Logger& logger, int verbose) {
  const std::string name = lower_case(file_name);
  for (const Format& format : formats) {
    if (name.ends_with(format.ending)) return format.read(file_name, logger, verbose);
  }
  logger.add_error("Unrecognized file format :( ->" + file_name);
  return std::nullopt;
}

}  // namespace zelk
