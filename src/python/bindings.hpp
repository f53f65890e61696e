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
void declare_device_classes(pybind11::module_& m);
void bind_profiles(pybind11::module_& m);
void bind_device_bases();
void bind_groups();
void bind_buses();
void bind_catalogue();
void bind_lines();
void bind_dc_links();
void bind_transformers();
void bind_injection_bases();
void bind_loads();
void bind_shunts();
void bind_generators();
void bind_fluid_devices();
void bind_measurements();
void bind_grid(pybind11::module_& m);
void bind_logging(pybind11::module_& m);
void bind_io(pybind11::module_& m);
void bind_circuit_records(pybind11::module_& m);
void bind_circuit_matrices(pybind11::module_& m);
void bind_numerical_circuit(pybind11::module_& m);
void bind_results(pybind11::module_& m);
void bind_power_flow(pybind11::module_& m);
void bind_linear_analysis(pybind11::module_& m);
void bind_contingencies(pybind11::module_& m);
void bind_optimal_power_flow(pybind11::module_& m);
void bind_investments(pybind11::module_& m);
void bind_curtailment(pybind11::module_& m);
void bind_clearing_model(pybind11::module_& m);
// These look through all that is bound.
void name_properties(pybind11::module_& m);
void guard_calls(pybind11::module_& m);

}  // namespace zelk
