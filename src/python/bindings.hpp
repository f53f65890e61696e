#pragma once

// The areas of the module, in the order in which they are registered: a class after its base, and after the classes of
// its arguments' defaults.

namespace pybind11 {
class module_;
}

namespace zelk {

void bind_exceptions();
void bind_interrupt();
void bind_enums(pybind11::module_& m);
void bind_expressions(pybind11::module_& m);
void bind_lp_layer(pybind11::module_& m);
void bind_profiles(pybind11::module_& m);
void bind_device_bases(pybind11::module_& m);
void bind_groups(pybind11::module_& m);
void bind_buses(pybind11::module_& m);
void bind_catalogue(pybind11::module_& m);
void bind_lines(pybind11::module_& m);
void bind_dc_links(pybind11::module_& m);
void bind_transformers(pybind11::module_& m);
void bind_injection_bases(pybind11::module_& m);
void bind_loads(pybind11::module_& m);
void bind_shunts(pybind11::module_& m);
void bind_generators(pybind11::module_& m);
void bind_fluid_devices(pybind11::module_& m);
void bind_measurements(pybind11::module_& m);
void bind_grid(pybind11::module_& m);
void bind_logging(pybind11::module_& m);
void bind_io(pybind11::module_& m);
void bind_circuit_records(pybind11::module_& m);
void bind_circuit_matrices(pybind11::module_& m);
void bind_numerical_circuit(pybind11::module_& m);
void bind_results(pybind11::module_& m);
void bind_power_flow(pybind11::module_& m);
void bind_clearing_model(pybind11::module_& m);

}  // namespace zelk
