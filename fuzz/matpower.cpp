// The reader of MATPOWER cases.

#include "engine/io/matpower/convert.hpp"
#include "fuzz.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelk;
  return run_input(data, size, [](std::string_view text, Logger& logger) {
    MatpowerCase tables;
    const bool has_buses = parse_matpower_case(tables, text, "case.m");
    // Merged even when no buses were found, so that run_input() also checks the texts logged for a
    // refused case.
    logger.merge(tables.logger);
    if (has_buses) compile_everything(convert_matpower_case(tables, "case.m", logger), logger);
  });
}
