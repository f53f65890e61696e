#include "python/bind.hpp"
#include "python/bindings.hpp"
#include "utils/memory.hpp"

PYBIND11_MODULE(pyzelk, m) {
  zelk::keep_freed_memory();
  m.doc() = "Power-system simulation: grids, their time series, and studies on them.";
  m.def("get_version", [] { return "0.8.7"; });
  zelk::bind_exceptions();
  zelk::bind_interrupt();
  zelk::bind_enums(m);
  zelk::bind_expressions(m);
  zelk::bind_lp_layer(m);
  zelk::bind_profiles(m);
  zelk::bind_device_bases(m);
  zelk::bind_groups(m);
  zelk::bind_buses(m);
  zelk::bind_catalogue(m);
  zelk::bind_lines(m);
  zelk::bind_dc_links(m);
  zelk::bind_transformers(m);
  zelk::bind_injection_bases(m);
  zelk::bind_loads(m);
  zelk::bind_shunts(m);
  zelk::bind_generators(m);
  zelk::bind_fluid_devices(m);
  zelk::bind_measurements(m);
  zelk::bind_grid(m);
  zelk::bind_logging(m);
  zelk::bind_io(m);
  zelk::bind_circuit_records(m);
  zelk::bind_circuit_matrices(m);
  zelk::bind_numerical_circuit(m);
  zelk::bind_results(m);
  zelk::bind_power_flow(m);
  zelk::bind_clearing_model(m);
}
