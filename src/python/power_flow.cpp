/*
 * Gives Python the power flow: its options, the results of a grid over time, the results of one
 * circuit, the reports on solver attempts, and the functions that solve. `multi_island_pf` and
 * `power_flow_3ph` take a grid, the functions with `_nc` a compiled circuit, which is checked
 * before it is solved. The circuit's results are bound from the same list of series as the grid's,
 * but show the values of a single step, some under other names. Reports are handed out as
 * references into the results, which therefore stay alive as long as a report is held.
 */
#include "engine/simulations/power_flow/power_flow.hpp"

#include <map>

#include "engine/core/logger.hpp"
#include "engine/devices/bus.hpp"
#include "engine/devices/groups.hpp"
#include "engine/simulations/power_flow/export_results.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow_3ph.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/results_series.hpp"
#include "python/settings.hpp"

namespace zelk {

namespace {

void bind_power_flow_options(py::module_& m) {
  using Args = PowerFlowOptions;
  auto cls = device_class<Args>(m, "PowerFlowOptions", "Settings of the power flow.");
  def_settings(
      cls, "Constructor for PowerFlowOptions.",
      OPTIONAL(solver_type, "NR, FASTDECOUPLED, GAUSS, HELM, LM or PowellDogLeg; LACPF, DC and Linear approximate."),
      OPTIONAL(retry_with_other_methods, "Try other solvers where the chosen one finds no solution."),
      OPTIONAL(verbose, "2 and more: the solvers print their state. Progress bars are always shown."),
      OPTIONAL(initialize_with_existing_solution,
               "Start from `Vm0` and `Va0` of the buses. Voltage set points hold all the same."),
      OPTIONAL(tolerance, "Largest power mismatch at a bus that counts as solved (pu)."),
      OPTIONAL(max_iter,
               "Most iterations of a solver. They count anew when a device reaches a limit or moves by a step."),
      OPTIONAL(limit_i_vsc, "Converters keep to their `rate`, as far as a control can give way."),
      OPTIONAL(control_q, "Machines keep to their reactive limits: at a limit they no longer hold their voltage."),
      OPTIONAL(control_taps_modules, "Transformers in the mode `Vm`, `Qf` or `Qt` move their taps."),
      OPTIONAL(control_taps_phase, "Phase shifters in the mode `Pf` or `Pt` move theirs."),
      OPTIONAL(control_remote_voltage,
               "Machines hold the voltage of their `control_bus`, otherwise that of their own bus."),
      OPTIONAL(orthogonalize_controls, "Only stored."),
      OPTIONAL(apply_temperature_correction,
               "Take the resistances of branches at `temp_oper`, otherwise at `temp_base`."),
      OPTIONAL(branch_impedance_tolerance_mode, "Which end of their `tolerance` the resistances of branches are at."),
      optional(
          &Args::distributed_slack, "distributed_slack",
          "All machines in service share what is missing beyond their set points, by their `Snom`, whatever `Pmax` "
          "says. Otherwise the slack bus delivers it."),
      OPTIONAL(ignore_single_node_islands, "Leave out buses that are connected to no other: their voltage is 0."),
      OPTIONAL(trust_radius,
               "Part of each step that *NR* tries first (0-1), and length of the first step of *PowellDogLeg*."),
      OPTIONAL(backtracking_parameter, "Only stored."),
      OPTIONAL(use_stored_guess,
               "Start from `Vm0` and `Va0` of the buses, which replace the voltage set points of machines too."),
      OPTIONAL(initialize_angles,
               "Start from the angles of a linear power flow. Without effect in grids with converters."),
      OPTIONAL(use_autodiff_jacobian,
               "Find derivatives by finite differences in grids with converters or regulating taps: slower."),
      OPTIONAL(generate_report, "Only stored."),
      OPTIONAL(controls_start_tolerance, "Power mismatch below which the controls begin to act (pu)."));
  // A second attribute for the same field, so writing one changes the other. The list of settings
  // above has `control_q` alone.
  cls.def_readwrite("control_Q", &Args::control_q, "The same as `control_q`.");
}

/// Binds a list with one entry an attempt.
template <typename Class, typename T>
void def_attempts(Class& cls, const char* name, T ConvergenceReport::Attempt::* member, const char* doc) {
  // Collects one member over all attempts. Attempts that took 20 and 6 iterations read as [20, 6],
  // and a report without attempts as an empty list. The values are copied, so changing the list in
  // Python leaves the report as it is.
  const auto read = [member](const ConvergenceReport& report) {
    std::vector<T> values;
    for (const auto& attempt : report.attempts) values.push_back(attempt.*member);
    return values;
  };
  cls.def_property_readonly(name, read, doc);
}

void bind_convergence_report(py::module_& m) {
  using A = ConvergenceReport::Attempt;
  py::class_<ConvergenceReport> cls(m, "ConvergenceReport", py::module_local(),
                                    "The attempts to solve an island: lists with an entry for each one.");
  // The five lists run in the order of the attempts, so the same index in each tells of the same
  // attempt: `methods[1]` and `error[1]` belong to the second.
  def_attempts(cls, "methods", &A::method, "Solver of each attempt.");
  def_attempts(cls, "converged", &A::converged, "Whether each attempt converged.");
  def_attempts(cls, "error", &A::error, "Largest power mismatch at the end of each attempt (pu).");
  def_attempts(cls, "elapsed", &A::elapsed, "Time that each attempt took (s).");
  def_attempts(cls, "iterations", &A::iterations, "Iterations of each attempt.");
}

/// The reports stay with the results, which live as long as one of them is held.
py::list reports_of(const auto& reports, py::handle owner) {
  py::list list;
  // The loop variable must be a reference: its address goes to Python without a copy, and a local
  // copy would be gone after its round. `reference_internal` ties each report to `owner`, so the
  // results can't be freed while a script still holds a report.
  for (const ConvergenceReport& report : reports) {
    list.append(py::cast(&report, py::return_value_policy::reference_internal, owner));
  }
  return list;
}

/// Binds the values that a series takes from each step. Some have names of their own.
template <typename Class, typename Series>
void def_values(Class& cls, const Series& series) {
  using C = CircuitSizes;
  // Names under which this class shows a series in place of the series' own: `Sbus` reads as
  // `Scalc`, `Pf_hvdc` as `Sf_hvdc`. The keys are compared as text, not as pointers.
  const std::map<std::string_view, const char*> own_names{
      {"voltage", "V"}, {"Sbus", "Scalc"}, {"Pf_hvdc", "Sf_hvdc"}, {"Pt_hvdc", "St_hvdc"}};
  const auto own = own_names.find(series.name);
  const char* name = own == own_names.end() ? series.name : own->second;
  const std::string doc = std::string(series.doc) + "\n\nOne entry " + an_element(series.family) + ".";
  // The family is a pointer to a member of CircuitSizes, which tells the kind of device.
  // Generators, batteries and shunts go on to the getter below; the rest are exposed directly. The
  // test happens at run time, so both ways must compile for every type of series.
  if (series.family != &C::ngen && series.family != &C::nbatt && series.family != &C::nshunt) {
    cls.def_readonly(name, series.of_step, doc.c_str());
    return;
  }
  // The devices' outputs are matrices of one column, and have no size before a whole circuit is solved.
  const auto read = [values = series.of_step](const NumericPowerFlowResults& results) {
    // The real part alone is shown. Three generators give a matrix of 3 by 1; without values it is
    // 0 by 0, whereas converting an empty column would leave 0 by 1.
    const auto& column = results.*values;
    return column.is_empty() ? arma::mat() : arma::mat(arma::real(column));
  };
  cls.def_property_readonly(name, read, doc.c_str());
}

void bind_power_flow_results(py::module_& m) {
  using R = PowerFlowResults;
  // The base ResultsTemplate has to be registered by now, otherwise pybind11 refuses the class and
  // the import fails.
  py::class_<R, ResultsTemplate> cls(m, "PowerFlowResults", py::module_local(),
                                     R"(Power flow of a grid over its time steps.

The arrays have a row for each time step of the grid and a column for each device, in the order of the grid's lists.)");
  def_results(cls);
  // Binds `S` to the series at position 1, the second of the engine's list. The position is fixed
  // here, so reordering that list would change what `S` means.
  def_result(cls, "S", std::get<1>(R::series()));
  def_empty_results(cls, py::arg("time_array"), py::arg("clustering_results") = py::none());

  // `error_values` and `converged_values` have an entry for each step, while `converged`, `error`,
  // `elapsed` and `iterations` call member functions that condense the steps into one value. None
  // of them can be set from Python.
  cls.def_readonly("error_values", &R::error_values, "Largest power mismatch of each time step (pu).")
      .def_readonly("converged_values", &R::converged_values,
                    "1 for each time step that is solved. 0 also for steps that nobody asked for.")
      .def_property_readonly("converged", &R::converged,
                             "Whether every time step that was asked for is solved. Islands without a slack bus don't "
                             "count: their voltages are 0, and `logger` names them.")
      .def_property_readonly("error", &R::error, "Largest power mismatch of all time steps (pu).")
      .def_property_readonly("elapsed", &R::longest_elapsed, "Longest time that an island took at a time step (s).")
      .def_property_readonly("iterations", &R::iterations, "Most iterations that an island took at a time step.")
      .def_property_readonly(
          "reports",
          [](py::handle self) {
            // The getter takes the Python object itself, since `reports_of` needs it as owner of
            // the references. The result is nested by step and then by island: `reports[2][0]` is
            // the first report of the third step. The lists are made anew at each read.
            py::list steps;
            for (const auto& reports : py::cast<const R&>(self).reports) steps.append(reports_of(reports, self));
            return steps;
          },
          "For each time step a list with the report of each island.")
      .def("export_csv_zip", py::overload_cast<const R&, const std::string&, const MultiCircuit&>(&export_csv_zip),
           py::arg("zip_file_path"), py::arg("grid"),
           R"(Write the results as a zip archive of CSV files.

Columns are headed by the devices' idtags, which the tables in `metadata/` name. Complex values fill two files, `_r` and
`_i`. Times are Unix seconds.

:param zip_file_path: The new file.
:param grid: The grid that was solved.)");
}

void bind_numeric_power_flow_results(py::module_& m) {
  using R = NumericPowerFlowResults;
  py::class_<R, std::shared_ptr<R>> cls(m, "NumericPowerFlowResults", "Power flow of one circuit at one time step.");
  const std::string doc = constructor_doc(cls, "Results of zeros.", {nbus_text, nbr_text, nhvdc_text, nvsc_text});
  // The positions given to `apply_from_island` lead from the island to the whole: with `b_idx` =
  // [4, 7], the island's second bus is bus 7 of these results.
  cls.def(py::init<std::size_t, std::size_t, std::size_t, std::size_t>(), py::arg("nbus"), py::arg("nbr"),
          py::arg("nhvdc"), py::arg("nvsc"), doc.c_str())
      .def("tic", &R::tic, "Start the clock.")
      .def(
          "toc", [](R& results) { results.toc(); }, "Set `elapsed` to the time since `tic`.")
      .def("apply_from_island", &R::apply_from_island, py::arg("results"), py::arg("b_idx"), py::arg("br_idx"),
           py::arg("hvdc_idx"), py::arg("vsc_idx"), R"(
Take over the results of an island.

Parameters
----------
results : NumericPowerFlowResults
    Results of the island.
b_idx, br_idx, hvdc_idx, vsc_idx : array_like
    Positions of its buses, branches, HVDC lines and converters in these results.
)")
      .def("__repr__", [](const R& results) {
        // Reads like `<NumericPowerFlowResults converged=True, iterations=4>`, with Python's
        // spelling of the truth value.
        return std::string("<NumericPowerFlowResults converged=") + (results.converged ? "True" : "False") +
               ", iterations=" + std::to_string(results.iterations) + ">";
      });

  // Goes through the series of PowerFlowResults though this is the other class: each series also
  // knows the member of a single step that it belongs to, which `def_values` binds. A series added
  // to the engine's list thus appears here too.
  for_each_series<PowerFlowResults>([&](const auto& series) { def_values(cls, series); });

  // The results cover one step, so the list is flat, with no level for steps. Here too the Python
  // object is passed on as owner.
  const auto read_reports = [](py::handle self) { return reports_of(py::cast<const R&>(self).reports, self); };
  cls.def_readonly("norm_f", &R::norm_f, "Largest power mismatch (pu).")
      .def_readonly("converged", &R::converged, "Whether every island converged.")
      .def_readonly("iterations", &R::iterations,
                    "Iterations of a three-phase power flow; those of the islands of a circuit are in `reports`.")
      .def_readonly("elapsed", &R::elapsed, "Time that a three-phase power flow took, or from `tic` to `toc` (s).")
      .def_readonly("method", &R::method,
                    "Solver of a three-phase power flow; those of the islands of a circuit are in `reports`.")
      .def_readonly("logger", &R::logger, "What the solution has to say.")
      .def_property_readonly("reports", read_reports, "Report of the attempts at each island.");
}

void bind_power_flow_functions(py::module_& m) {
  using Indices = std::optional<std::vector<std::uint64_t>>;
  using BusDict = std::optional<std::map<std::shared_ptr<Bus>, std::uint64_t>>;
  using AreaDict = std::optional<std::map<std::shared_ptr<Area>, std::uint64_t>>;
  // `bus_dict`, `area_dict` and `force_generalized` are accepted and dropped, so calls that pass
  // them still work. They are converted before the lambda runs, though: a dictionary whose keys
  // aren't buses raises a TypeError even though nothing reads it.
  m.def(
      "multi_island_pf",
      [](const MultiCircuit& grid, const PowerFlowOptions& options, int n_threads, const Indices& time_indices,
         const std::optional<Logger>& logger, const BusDict& /*bus_dict*/, const AreaDict& /*area_dict*/,
         const std::optional<ClusteringResults>& clustering_results, bool /*force_generalized*/) {
        return multi_island_pf(grid, options, n_threads, time_indices, logger.value_or(Logger()), clustering_results);
      },
      py::arg("grid"), py::arg_v("options", PowerFlowOptions(), "PowerFlowOptions()"), py::arg("n_threads") = 0,
      py::arg("time_indices") = py::none(), py::arg("logger") = py::none(), py::arg("bus_dict") = py::none(),
      py::arg("area_dict") = py::none(), py::arg("clustering_results") = py::none(),
      py::arg("force_generalized") = false, R"(
Power flow of a grid over its time steps, which run in parallel.

Parameters
----------
grid : MultiCircuit
    The grid with its time series.
options : PowerFlowOptions
    Solver and control settings.
n_threads : int
    Number of threads. 0: all cores.
time_indices : list of int, optional
    The time steps to solve. None: all.
logger : Logger, optional
    Its entries begin the log of the results. It stays as it is.
bus_dict, area_dict
    Have no effect.
clustering_results : ClusteringResults, optional
    Stored with the results. It selects no time steps.
force_generalized : bool
    Has no effect.

Returns
-------
PowerFlowResults
    One row a time step; the steps that were not asked for are zero. Its ``logger`` tells what happened, in the order
    of the steps: of those without a solution which method came how near, and at which bus the largest mismatch stands.

Notes
-----
Every step is compiled and solved by itself, so the result does not depend on the number of threads.
)");
  m.def(
      "multi_island_pf_nc",
      [](const NumericalCircuit& nc, const PowerFlowOptions& options, const std::optional<arma::cx_vec>& V_guess,
         const std::optional<arma::cx_vec>& Sbus_input, bool /*force_generalized*/) {
        // A script can put a circuit together from records of its own or change one after
        // compiling, so it is checked before the solver gets it.
        nc.check();
        // None arrives as an empty optional, which is not the same as zeros: a `Sbus_input` of
        // zeros means that nothing is fed in at the buses, None that the devices' powers count.
        return multi_island_pf_nc(nc, options, V_guess, Sbus_input);
      },
      py::arg("nc"), py::arg_v("options", PowerFlowOptions(), "PowerFlowOptions()"), py::arg("V_guess") = py::none(),
      py::arg("Sbus_input") = py::none(), py::arg("force_generalized") = false, R"(
Power flow of a circuit at its time step.

Parameters
----------
nc :
    The circuit.
options :
    Solver and control settings.
V_guess :
    Voltages to start from, one a bus (pu). None: those of the circuit.
Sbus_input :
    Powers fed into the buses in place of the devices', one a bus (pu on `Sbase`). None: the devices'.
force_generalized :
    Has no effect.

Returns
-------
NumericPowerFlowResults
    One entry a device. Its ``logger`` tells what happened.
)");
}

void bind_three_phase_functions(py::module_& m) {
  // A circuit compiled with the default settings lacks the phases, since `fill_three_phase` is
  // false there. There is no argument for a logger; messages are in the logger of the results.
  m.def(
      "multi_island_pf_nc_3ph",
      [](const NumericalCircuit& nc, const PowerFlowOptions& options) {
        nc.check();
        return multi_island_pf_nc_3ph(nc, options);
      },
      py::arg("nc"), py::arg_v("options", PowerFlowOptions(), "PowerFlowOptions()"), R"(
Power flow of unbalanced phases on a circuit that was compiled with ``fill_three_phase=True``.

Parameters
----------
nc : NumericalCircuit
    The compiled circuit.
options : PowerFlowOptions
    Solver settings. Controls do not act.

Returns
-------
NumericPowerFlowResults
    See :func:`power_flow_3ph`.
)");
  // Starts from the grid and a step, where `multi_island_pf_nc_3ph` starts from a compiled
  // circuit. With four entries a bus in the order neutral, A, B, C, phase A of bus 5 is entry 4 *
  // 5 + 1 = 21, counted from 0.
  m.def(
      "power_flow_3ph",
      [](const MultiCircuit& grid, const PowerFlowOptions& options, std::uint64_t t_idx,
         const std::optional<Logger>& logger) {
        return power_flow_3ph(grid, options, t_idx, logger.value_or(Logger()));
      },
      py::arg("grid"), py::arg_v("options", PowerFlowOptions(), "PowerFlowOptions()"), py::arg("t_idx") = 0,
      py::arg("logger") = py::none(),
      R"(
Power flow of unbalanced phases at one time step.

The slack bus has balanced voltages. Machines beside it deliver their set powers, a third on each phase, and hold no
voltage.

Parameters
----------
grid : MultiCircuit
    The grid. Loads may have powers of their own on each phase.
options : PowerFlowOptions
    Solver settings. Controls do not act.
t_idx : int
    The time step.
logger : Logger, optional
    Its entries begin the log of the results. It stays as it is.

Returns
-------
NumericPowerFlowResults
    Four entries for each bus and each branch: neutral, A, B and C. ``results.V.reshape(-1, 4)`` has a row for each
    bus. Voltages are per unit to earth, powers in MVA; a conductor is loaded against a third of the branch's rating.
    Lines and transformers have no neutral of their own: its entries are 0, and what returns is the sum of the phases.
    Taps and the powers of single devices are not filled in.
)");
}

}  // namespace

void bind_power_flow(py::module_& m) {
  // The options must be registered before the functions: their default `PowerFlowOptions()`
  // becomes a Python object while the functions are bound, which fails for an unknown type. A
  // function's calls that leave the options out share that instance.
  bind_power_flow_options(m);
  bind_convergence_report(m);
  bind_power_flow_results(m);
  bind_numeric_power_flow_results(m);
  bind_power_flow_functions(m);
  bind_three_phase_functions(m);
}

}  // namespace zelk
