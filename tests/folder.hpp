#pragma once

#include <filesystem>
#include <random>
#include <string>

namespace zelk::test {

/// A place for files that goes with the test. Its folder is made by the first file that needs it.
struct Folder {
  std::filesystem::path path =
      std::filesystem::temp_directory_path() / ("zelk-" + std::to_string(std::random_device()()));
  ~Folder() { std::filesystem::remove_all(path); }
  std::string file(const char* name) const { return (path / name).string(); }
};

}  // namespace zelk::test
