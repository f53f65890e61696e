/*
 * Builds the Python module: sets up memory, then has each area add its bindings.
 */
#include "python/bind.hpp"
#include "utils/memory.hpp"

PYBIND11_MODULE(pyzelk, m) {
  zelk::keep_freed_memory();
  m.doc() = R"(Power-system simulation: grids, their time series, and studies on them.

A grid comes from `read_file` or begins as a `MultiCircuit`; `multi_island_pf` solves its power flow. Studies use all cores.
Most keep Python's other threads waiting, and Ctrl-C ends them in the main thread alone: run a long one that you don't want
to wait for in a process of its own.)";
  m.def("get_version", [] { return PYZELK_VERSION; }, "Version of the module.");
// An entry AREA(x) in areas.def becomes the call zelk::x(m); their order there is the order of
// registration.
#define AREA(bind) zelk::bind(m);
#include "python/areas.def"
}
