// The reader of model archives. An input is a row of documents, each below a line "@" with its name: bytes in a zip
// archive would be refused by their checksums.

#include "../tests/archives.hpp"
#include "fuzz.hpp"

namespace {

zelk::test::Documents split(std::string_view text) {
  zelk::test::Documents documents;
  while (!text.empty()) {
    const std::string_view document = text.substr(0, text.find("\n@", 1));
    text.remove_prefix(std::min(document.size() + 1, text.size()));
    const std::size_t end = std::min(document.find('\n'), document.size());
    if (end > 1) {
      documents.emplace_back(zelk::valid_utf8(std::string(document.substr(1, end - 1))), document.substr(end));
    }
  }
  return documents;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelk;
  return run_input(data, size, [](std::string_view text, Logger& logger) {
    if (const auto grid = test::read_archive(split(text), logger)) compile_everything(*grid, logger);
  });
}
