// The reader of PSS/E RAW files.

#include "engine/io/psse/read_raw_file.hpp"
#include "fuzz.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelk;
  return run_input(data, size, [](std::string_view text, Logger& logger) {
    // Reader and compiler log to the same logger, whose texts run_input() checks at the end.
    compile_everything(read_raw_text(text, "case.raw", logger), logger);
  });
}
