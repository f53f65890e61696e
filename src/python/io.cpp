#include "engine/core/logger.hpp"
#include "engine/io/read_file.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

void bind_io(py::module_& m) {
  m.def("read_file", &read_file, py::arg("file_name"), shared_logger(), py::arg("verbose") = 0,
        "Reads a file and returns a MultiCircuit object");
}

}  // namespace zelk
