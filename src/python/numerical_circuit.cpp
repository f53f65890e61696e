/*
 * Gives Python the class NumericalCircuit and the function `compile`, which makes one from a grid.
 * The entry function registers the class, then hands it to helpers that add constructors, records,
 * islands, injections, matrices and events in turn. Many methods are those of the C++ class as
 * they stand; lambdas step in where something has to happen around the call, such as checking the
 * circuit, adding matrices or standing in for a missing logger. Events change a circuit in place,
 * and the same call with `revert` takes them back.
 */
#include "engine/compiler/numerical_circuit.hpp"

#include "engine/compiler/compile.hpp"
#include "engine/devices/groups.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

using Circuit = NumericalCircuit;

// Python has two constructors, told apart by their arguments: ten numbers, or two numbers and nine
// records. No argument has a name, so a call must give them by position. The counts are unsigned,
// so a negative one raises a TypeError rather than turning into a huge size.
void def_constructors(py::class_<Circuit>& cls) {
  using Count = std::uint64_t;
  cls.def(py::init([](Count nbus, Count nbr, Count nhvdc, Count nvsc, Count nload, Count ngen, Count nbatt,
                      Count nshunt, double Sbase, unsigned t_idx) {
            // Sizes without an argument here, such as `n_fluid_node`, keep the defaults of
            // CircuitSizes.
            const CircuitSizes sizes{.nbus = nbus,
                                     .nbr = nbr,
                                     .nhvdc = nhvdc,
                                     .nvsc = nvsc,
                                     .nload = nload,
                                     .ngen = ngen,
                                     .nbatt = nbatt,
                                     .nshunt = nshunt};
            return Circuit(sizes, Sbase, static_cast<int>(t_idx));
          }),
          "Make a circuit of so many buses, branches, HVDC lines, converters, loads, generators, batteries and shunts, "
          "with this base power (MVA) and time step.");
  cls.def(py::init([](double Sbase, unsigned t_idx, const BusData& buses, const ActiveBranchData& active_branches,
                      const PassiveBranchData& passive_branches, const HvdcData& hvdc, const VscData& vsc,
                      const GeneratorData& generators, const BatteryData& batteries, const LoadData& loads,
                      const ShuntData& shunts) {
            // The circuit starts with default sizes, and its records are then replaced whole.
            // Assigning from const references copies, so a script can go on using the objects that
            // it passed without changing this circuit.
            Circuit circuit({}, Sbase, static_cast<int>(t_idx));
            circuit.bus_data = buses;
            circuit.active_branch_data = active_branches;
            circuit.passive_branch_data = passive_branches;
            circuit.hvdc_data = hvdc;
            circuit.vsc_data = vsc;
            circuit.generator_data = generators;
            circuit.battery_data = batteries;
            circuit.load_data = loads;
            circuit.shunt_data = shunts;
            return circuit;
          }),
          "Make a circuit of its base power (MVA), its time step and copies of its records.");
}

void def_records(py::class_<Circuit>& cls) {
  cls.def_readonly("Sbase", &Circuit::Sbase, "Base power (MVA).")
      .def_readonly("t_idx", &Circuit::t_idx, "Time step of the grid.");
  // Runs for each record that the engine lists, so a new one with an `nbus` shows up here without
  // further code. The text comes from the Python class of the record, which must be registered by
  // now: `type::of` throws for an unknown type, and the import fails.
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    // Python has no classes for the waters.
    if constexpr (requires { &Data::nbus; }) {
      // Read-only means that the attribute can't be replaced. It refers to the record inside the
      // circuit, not to a copy, and keeps the circuit alive.
      cls.def_readonly(record.name, record.data,
                       py::type::of<Data>().attr("__doc__").template cast<std::string>().c_str());
    }
  });
}

void def_islands(py::class_<Circuit>& cls) {
  cls.def("get_adjacency", &Circuit::get_adjacency, py::arg("consider_hvdc_as_island_links"),
          "Get a matrix, buses by buses, of how many elements join two buses; on the diagonal, how many end at each.")
      .def("process_reducible_branches", &Circuit::process_reducible_branches,
           "Make one bus of those that branches without impedance join, and return the number of such branches. "
           "`compile` has done it already.")
      .def("get_island", &Circuit::get_island, py::arg("bus_idx"), py::arg("logger"),
           "Get the circuit of the given buses, with the elements in service between and at them.")
      .def(
          "split_into_islands",
          [](const Circuit& circuit, Logger* logger, bool ignore_single_node_islands,
             bool consider_hvdc_as_island_links) {
            // Takes the entries when the script passes no logger; they are gone at the end of the
            // call.
            Logger unread;
            py::list islands;
            for (const Circuit& island : circuit.islands(logger ? *logger : unread, ignore_single_node_islands,
                                                         consider_hvdc_as_island_links)) {
              // The copy gives Python an island of its own, independent of the element that the
              // loop refers to.
              islands.append(py::cast(island, py::return_value_policy::copy));
            }
            return islands;
          },
          py::arg("logger") = py::none(), py::arg("ignore_single_node_islands") = true,
          py::arg("consider_hvdc_as_island_links") = false, "Get a circuit for each set of connected buses.");
}

// Where names come in pairs, the plain one gives MW and MVAr and the one that ends in `_pu` the
// same per unit: on a base of 100 MVA, 50 MW are 0.5.
void def_injections(py::class_<Circuit>& cls) {
  cls.def(
         "get_power_injections", &Circuit::get_power_injections,
         "Get the power that generators and batteries feed into each bus, less the constant power of its loads (MW + j "
         "MVAr).")
      .def("get_current_injections", &Circuit::get_current_injections,
           "Get the constant current that devices feed into each bus (MW - j MVAr at 1 per unit).")
      .def("get_admittance_injections", &Circuit::get_admittance_injections,
           "Get the admittance of the loads at each bus with its sign reversed (MW - j MVAr at 1 per unit, fed in).")
      .def("get_power_injections_pu", &Circuit::get_power_injections_pu,
           "The same as `get_power_injections`, per unit.")
      .def("get_current_injections_pu", &Circuit::get_current_injections_pu,
           "The same as `get_current_injections`, per unit.")
      .def("get_admittance_injections_pu", &Circuit::get_admittance_injections_pu,
           "The same as `get_admittance_injections`, per unit.")
      .def("get_yshunt_bus_pu", &Circuit::get_yshunt_bus_pu, "Get the admittance of the shunts at each bus (pu).")
      .def("get_reactive_power_limits", &Circuit::get_reactive_power_limits,
           "Get (Qmax, Qmin), the reactive power that the devices that hold a voltage can feed into each bus (pu). "
           "Buses "
           "without one have 1e20 and -1e20.");
}

void def_matrices(py::class_<Circuit>& cls) {
  cls.def("get_simulation_indices", &Circuit::get_simulation_indices, py::arg("P") = py::none(),
          "Sort the buses by type. Without a slack bus, the PV bus with the most power P becomes it. P is None: "
          "`get_power_injections` tells it.")
      .def("get_connectivity_matrices", &Circuit::get_connectivity_matrices,
           "Get where the branches in service begin and end.")
      .def(
          "get_admittance_matrices",
          [](const Circuit& circuit) {
            // The branch matrices are added to a local result, so the script gets them complete
            // while the circuit stays as it was.
            AdmittanceMatrices matrices = circuit.get_admittance_matrices();
            matrices.add_branch_matrices();
            return matrices;
          },
          "Get the admittance matrices (pu).")
      .def("get_series_admittances", &Circuit::get_series_admittances, py::arg("conn") = py::none(),
           "Get the bus admittances (pu) with the shunts apart.")
      .def("get_fast_decoupled_admittances", &Circuit::get_fast_decoupled_admittances, py::arg("conn") = py::none(),
           "Get the matrices of the fast-decoupled power flow (pu).");
}

/// Events find their device by its idtag, which the script may have changed.
template <typename Change, typename Event>
void def_events(py::class_<Circuit>& cls, const char* name, const char* argument, const char* doc,
                Change (Circuit::*apply)(const std::vector<std::shared_ptr<Event>>& events, bool revert)) {
  // One binding serves both kinds of events. `Change` and `Event` are deduced from the member
  // function that the caller passes, and `Change` may be void, since returning a void call is
  // allowed.
  cls.def(
      name,
      [apply](Circuit& circuit, const std::vector<std::shared_ptr<Event>>& events, bool revert) {
        // The records can have been altered from Python since the last call, so they are checked
        // before the index is built, and the index is built before the events look up their
        // devices. An index from an earlier call could still go by old idtags.
        circuit.check();
        circuit.build_idtag_index();
        return (circuit.*apply)(events, revert);
      },
      py::arg(argument), py::arg("revert"), doc);
}

}  // namespace

void bind_numerical_circuit(py::module_& m) {
  py::class_<Circuit> cls(m, "NumericalCircuit", "The grid at one time step, as arrays: what studies work on.");
  def_constructors(cls);
  def_records(cls);
  def_islands(cls);
  def_injections(cls);
  def_matrices(cls);
  def_events(cls, "set_contingencies_status", "contingencies",
             "Apply the contingencies, or take them back where *revert* is true. Returns the change of the power "
             "fed into each bus (MW): positive where a load fails.",
             &Circuit::set_contingencies_status);
  def_events(cls, "set_remedial_actions_status", "remedial_actions",
             "Apply the remedial actions, or take them back where *revert* is true.",
             &Circuit::set_remedial_actions_status);

  // `t_idx` counts from 0 and is unsigned: a negative index in the manner of Python's lists raises
  // a TypeError.
  m.def(
      "compile",
      [](const MultiCircuit& grid, Logger* logger, std::size_t t_idx, bool use_stored_guess,
         bool control_remote_voltage, bool apply_temperature, BranchImpedanceMode branch_tolerance_mode,
         bool control_taps_modules, bool control_taps_phase, bool fill_three_phase) {
        Logger unread;
        // Designated initializers must follow the order in which the options are declared, so keep
        // to it when adding one. Options that aren't named keep their defaults.
        Circuit circuit = compile(grid, logger ? *logger : unread, t_idx,
                                  {.use_stored_guess = use_stored_guess,
                                   .control_remote_voltage = control_remote_voltage,
                                   .apply_temperature = apply_temperature,
                                   .branch_tolerance_mode = branch_tolerance_mode,
                                   .control_taps_modules = control_taps_modules,
                                   .control_taps_phase = control_taps_phase,
                                   .fill_three_phase = fill_three_phase});
        // Comes after compiling because it needs the finished circuit, which gets the idtags of
        // the grid's devices: events find their devices by them later.
        fill_idtags(grid, circuit);
        return circuit;
      },
      py::arg("grid"), py::arg("logger") = py::none(), py::arg("t_idx") = 0, py::arg("use_stored_guess") = false,
      py::arg("control_remote_voltage") = true, py::arg("apply_temperature") = false,
      py::arg("branch_tolerance_mode") = BranchImpedanceMode::Specified, py::arg("control_taps_modules") = true,
      py::arg("control_taps_phase") = true, py::arg("fill_three_phase") = false,
      R"(Compiles a NumericalCircuit from a MultiCircuit instance.

:param grid: The grid. It stays as it is.
:param logger: Gets what is wrong with the data.
:param t_idx: The time step.
:param fill_three_phase: Fill in the phases too, which only a three-phase power flow needs.

The other arguments are settings of `PowerFlowOptions`, where `apply_temperature` is `apply_temperature_correction` and
`branch_tolerance_mode` is `branch_impedance_tolerance_mode`.)");
}

}  // namespace zelk
