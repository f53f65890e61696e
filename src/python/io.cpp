/*
 * Gives Python the function read_file, which returns a grid or None and sends the reader's
 * messages to the caller's logger or, after a failure without one, to standard error.
 */
#include <iostream>

#include "engine/core/logger.hpp"
#include "engine/io/read_file.hpp"
#include "python/bind.hpp"

namespace zelk {

void bind_io(py::module_& m) {
  m.def(
      "read_file",
      [](const std::string& file_name, Logger* logger, int verbose) {
        // Stands in when the caller passes None, which arrives as a null pointer. With a logger of
        // the caller's it stays empty, so that the loop below prints nothing twice. After a
        // successful read its messages are dropped.
        Logger unread;
        auto grid = read_file(file_name, logger ? *logger : unread, verbose);
        if (!grid) {
          for (const LogEntry& entry : unread.entries) std::cerr << entry.msg << '\n';
        }
        return grid;
      },
      py::arg("file_name"), py::arg("logger") = py::none(), py::arg("verbose") = 0,
      R"(Reads a file and returns a MultiCircuit object

:param file_name: The ending tells the kind: a MATPOWER case (.m, .matpower), a PSS/E file (.raw), or an archive with time
    series (.tarnwick, .morvane).
:param logger: Gets what the reader has to say: pass one, and print it.
:param verbose: 0: silent. Otherwise the console shows how the reading of an archive goes on.
:return: The grid, or None where the file can't be read. The logger tells why, or standard error where there is no
    logger, an archive can't be opened or a PSS/E file is missing.
:raises IndexError: A PSS/E file is empty, or a branch of it ends at a bus that it doesn't have.)");
}

}  // namespace zelk
