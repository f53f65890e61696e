/*
 * Picks the reader of a grid file by the ending of its name alone, without a look at the content.
 */
#include "engine/io/read_file.hpp"

#include "engine/core/text.hpp"
#include "engine/io/archive/read_model_archive.hpp"
#include "engine/io/matpower/read_matpower_file.hpp"
#include "engine/io/psse/read_raw_file.hpp"

namespace zelk {

std::optional<MultiCircuit> read_file(const std::string& file_name, Logger& logger, int verbose) {
  // Lower case serves the comparison only: "CASE.RAW" is read too, but the reader gets the name as
  // given, since file systems may tell case apart.
  const std::string name = lower_case(file_name);
  if (name.ends_with(".morvane") || name.ends_with(".tarnwick")) return read_model_archive(file_name, logger, verbose);
  if (name.ends_with(".matpower") || name.ends_with(".m")) return read_matpower_file(file_name, logger);
  if (name.ends_with(".raw")) return read_raw_file(file_name, logger);
  logger.add_error("Unrecognized file format :( ->" + file_name);  // Promise: this text
  return std::nullopt;
}

}  // namespace zelk
