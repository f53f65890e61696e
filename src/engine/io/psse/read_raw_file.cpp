/*
 * Turns the text of a PSS/E RAW file into a grid in two steps, first into records, then into the
 * grid. Reading from disk only adds the text and a name, which is the file's without its folder.
 */
#include "engine/io/psse/read_raw_file.hpp"

#include <filesystem>
#include <iostream>

#include "engine/io/psse/convert.hpp"
#include "engine/io/psse/parse_case.hpp"
#include "engine/io/text.hpp"

namespace zelk {

MultiCircuit read_raw_text(std::string_view text, std::string name, Logger& logger) {
  const PSSeCircuit data = parse_raw_case(text, logger);
  return convert_raw_case(data, 1, std::move(name), logger);
}

std::optional<MultiCircuit> read_raw_file(const std::string& file_name, Logger& logger) {
  const std::filesystem::path path(file_name);
  if (!std::filesystem::exists(path)) {
    std::cerr << "File not found! " << file_name << std::endl;  // Promise: the log says nothing
    return std::nullopt;
  }
  // A file that exists but cannot be read counts as empty text, so nullopt is left to missing
  // files.
  return read_raw_text(read_text_file(file_name).value_or(""), path.filename().string(), logger);
}

}  // namespace zelk
