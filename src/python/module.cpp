#include "python/bind.hpp"
#include "python/bindings.hpp"
#include "utils/memory.hpp"

PYBIND11_MODULE(pyzelk, m) {
  zelk::keep_freed_memory();
  m.doc() = R"(Power-system simulation: grids, their time series, and studies on them.

A grid comes from `read_file` or begins as a `MultiCircuit`; `multi_island_pf` solves its power flow. Studies use all cores.
Most keep Python's other threads waiting, and Ctrl-C ends them in the main thread alone: run a long one that you don't want
to wait for in a process of its own.)";
  m.def("get_version", [] { return PYZELK_VERSION; }, "Version of the module.");
  zelk::bind_exceptions();
  zelk::bind_interrupt();
  zelk::bind_enums(m);
  zelk::declare_device_classes(m);
  zelk::bind_profiles(m);
  zelk::bind_expressions(m);
  zelk::bind_lp_layer(m);
  zelk::bind_device_bases();
  zelk::bind_groups();
  zelk::bind_buses();
  zelk::bind_catalogue();
  zelk::bind_lines();
  zelk::bind_dc_links();
  zelk::bind_transformers();
  zelk::bind_injection_bases();
  zelk::bind_loads();
  zelk::bind_shunts();
  zelk::bind_generators();
  zelk::bind_fluid_devices();
  zelk::bind_measurements();
  zelk::bind_grid(m);
  zelk::bind_logging(m);
  zelk::bind_io(m);
  zelk::bind_circuit_records(m);
  zelk::bind_circuit_matrices(m);
  zelk::bind_numerical_circuit(m);
  zelk::bind_results(m);
  zelk::bind_power_flow(m);
  zelk::bind_linear_analysis(m);
  zelk::bind_contingencies(m);
  zelk::bind_optimal_power_flow(m);
  zelk::bind_investments(m);
  zelk::bind_curtailment(m);
  zelk::bind_clearing_model(m);
  zelk::name_properties(m);
  zelk::guard_calls(m);
}
