// The reader of model archives on the bytes of a file. It needs a few small archives to begin with.

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "engine/io/read_file.hpp"
#include "fuzz.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelk;
  return run_input(data, size, [](std::string_view text, Logger& logger) {
    const std::string path =
        std::filesystem::temp_directory_path() / ("zelk-" + std::to_string(getpid()) + ".Tarnwick");
    std::ofstream(path, std::ios::binary) << text;
    if (const auto grid = read_file(path, logger)) compile_everything(*grid, logger);
  });
}
