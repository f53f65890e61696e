/*
 * Gives Python the linear and the AC optimal power flow, their common options and their common
 * results. A call passes the grid and the options to the engine, which returns an
 * OptimalPowerFlowResults. Inside the engine a series has a column for each time step, while
 * Python sees a row for each: getters and setters turn it on the way. Besides whole matrices,
 * single steps can be written through methods named `set_..._row`, so a script can fill results of
 * its own. The options have to be registered before the functions, whose default arguments hold an
 * instance.
 */
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/core/format.hpp"
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"

#include <algorithm>
#include <cctype>

#include "engine/simulations/opf/export_results.hpp"
#include "engine/simulations/opf/tables.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/results_series.hpp"
#include "python/settings.hpp"

namespace zelk {

namespace {

void bind_opf_options(py::module_& m) {
  using Args = OptimalPowerFlowOptions;
  auto cls = device_class<Args>(m, "OptimalPowerFlowOptions", R"(Settings of both optimal power flows.

The AC one reads those that begin with *acopf* and *ips*, and *verbose*; the linear one reads the others.)");
  // OPTIONAL takes a field and its text; `optional` spells out the pointer and the Python name as
  // well. Options without effect are listed all the same, so scripts that set them keep running.
  def_settings(
      cls, "Constructor for OptimalPowerFlowOptions.",
      OPTIONAL(dispatch_mode, "What the study decides on: the output of units alone, or more."),
      OPTIONAL(solver_type, "Without effect: HiGHS solves all linear programs."),
      OPTIONAL(zonal_grouping, "Whether the network counts: anything but *NoGrouping* is a copper plate."),
      OPTIONAL(
          time_grouping,
          "Which steps are planned together. *NoGrouping*: all of them. A group begins with what batteries and lakes "
          "hold and with the units that run or are built at the end of the one before, which saves nothing for it."),
      optional(
          &Args::skip_generation_limits, "skip_generation_limits",
          "Units may exceed `Pmax` and go below `Pmin`, down to 0, whatever their ramps. Batteries may exceed both; "
          "their ramps still count."),
      OPTIONAL(
          consider_contingencies,
          "All branches, monitored or not, keep to their `rate` after each contingency, too, or exceed it at their "
          "`cost`. What others deliver for units that it cuts off is not foreseen."),
      OPTIONAL(contingency_groups_used, "Contingencies to consider; None means all."),
      OPTIONAL(ramp_constraints,
               "Units keep to `ramp_up` and `ramp_down` (MW/h) between the steps that are planned together."),
      OPTIONAL(consider_time_up_down, "Without effect: minimum up and down times are not kept."),
      OPTIONAL(area_spinning_reserve, "Running units hold the `spinning_reserve_requirement` of each area (MW)."),
      OPTIONAL(lodf_threshold,
               "With `consider_contingencies`: branches that take on less than this share of what a failed one carried "
               "don't follow its outage (0-1)."),
      OPTIONAL(inter_aggregation_info,
               "Buses whose units may go up, and those whose units may go down; *InterAreaRedispatch* needs it."),
      OPTIONAL(nodal_capacity_sign,
               "*NodalCapacity* asks what the nodes could feed in (0 and more) or draw (below 0)."),
      OPTIONAL(capacity_nodes_idx_in, "Positions of the buses whose capacity *NodalCapacity* looks for. None: no bus."),
      OPTIONAL(use_glsk_as_cost, "Take the units' shift keys in place of all their costs."),
      OPTIONAL(add_losses_approximation,
               "Branches have losses that grow with the flow alone: right at the rating, too high below it. Otherwise "
               "they have none."),
      OPTIONAL(verbose, "1 and more: tell on the console how the solution goes on. Progress bars are always shown."),
      OPTIONAL(robust, "Without effect."),
      OPTIONAL(acopf_mode, "Whether flows and voltages may leave their limits at a cost."),
      OPTIONAL(ips_method, "Without effect."), OPTIONAL(ips_tolerance, "Tolerance of the interior-point solver."),
      OPTIONAL(ips_iterations, "Most iterations of it."),
      OPTIONAL(ips_trust_radius, "Share of a step that it tries first (0-1)."),
      OPTIONAL(ips_init_with_pf, "Start from a power flow, or from `acopf_v0`."),
      optional(
          &Args::ips_control_q_limits, "ips_control_q_limits",
          "Units keep to their rated current, too: an apparent power of `Snom` times the voltage (pu). They always "
          "keep to `Qmin` and `Qmax`."),
      OPTIONAL(acopf_v0,
               "With `ips_init_with_pf`: voltages to start from, one a bus (pu). None: those of a power flow."),
      OPTIONAL(acopf_s0,
               "With `ips_init_with_pf`: power fed in at each bus at the start, less what is drawn there (pu). None: "
               "that of the devices."),
      OPTIONAL(acopf_pf_converged, "Whether the start solves a power flow: the solver then stays closer to it."),
      OPTIONAL(quadratic_costs,
               "Count `Cost2`, in four linear blocks. Without it `Cost2` counts neither in the dispatch nor in "
               "`generator_cost`. *InterAreaRedispatch* and *GenerationExpansionPlanning* never count it."));
}

// Writes one time step. The series is stored with a column for each step and a row for each
// device, so what Python calls a row is a column here. With 5 buses over 24 steps the matrix is 5
// by 24, and step 3 with its 5 values goes into column 3. Both checks come before the write, so a
// failing call leaves the series as it was.
template <typename Value>
void set_row(arma::Mat<Value>& series, std::size_t t, const arma::Col<Value>& row) {
  // Reaches Python as an IndexError. The message says row, since a step is a row to the script.
  if (t >= series.n_cols) throw std::out_of_range("Mat::row(): index out of bounds");
  // A row must be as long as the series has devices: 4 values for 5 buses fail with `1x5 and 1x4`,
  // as a RuntimeError in Python.
  if (row.n_elem != series.n_rows) {
    throw std::logic_error(
        zelk::format("copy into submatrix: incompatible matrix dimensions: 1x{} and 1x{}", series.n_rows, row.n_elem));
  }
  series.col(t) = row;
}

/// Binds a matrix that Python may replace as a whole, in any size, or row by row.
template <typename Class, typename Results, typename Value, typename SetRow = decltype(&set_row<Value>)>
void def_matrix(Class& cls, std::string name, arma::Mat<Value> Results::* matrix, const std::string& doc,
                SetRow set = &set_row<Value>) {
  // The getter hands out rows of steps and the setter turns them back: an array of 24 by 5 is
  // stored as 5 by 24. It needs `st()`, the plain transpose, since `t()` would also conjugate
  // complex values.
  cls.def_property(
      name.c_str(), [matrix](const Results& results) { return rows_of_steps(results.*matrix); },
      [matrix](Results& results, const arma::Mat<Value>& rows) { results.*matrix = rows.st(); }, doc.c_str());
  // The property keeps its spelling, and from here on the name is lower case for the method:
  // `Sbus` would give `set_sbus_row`. The cast to unsigned char matters because `tolower` is
  // undefined for most negative values.
  std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
  // `matrix` and `set` are captured by value, since the binding outlives this call. The name may
  // be a temporary string: pybind11 keeps its own copy.
  cls.def(("set_" + name + "_row").c_str(),
          [matrix, set](Results& results, std::size_t t, const arma::Col<Value>& row) { set(results.*matrix, t, row); },
          py::arg("t"), py::arg("row"), "Set the values of a time step.");
}

/// Binds a quantity of the whole grid, with one value a time step.
template <typename Class, typename Results>
void def_system_series(Class& cls, const std::string& name, arma::vec Results::* values, const char* doc) {
  // The vector has one value a step, so it needs no turning and is exposed as it is. Unlike in
  // `def_matrix`, the name goes into the method unchanged, so pass it in lower case.
  cls.def_readwrite(name.c_str(), values, doc);
  cls.def(("set_" + name + "_row").c_str(),
          [values](Results& results, std::size_t t, double val) { (results.*values)(t) = val; }, py::arg("t"),
          py::arg("val"), "Set the value of a time step.");
}

/// The matrix gets as many columns as the row has. Rows of other widths are lost.
void set_nodal_capacity_row(arma::mat& capacity, std::size_t t, const arma::vec& row) {
  // Capacity nodes are a choice of buses, so their number need not match the size that the matrix
  // has. With 24 steps, a row of 3 values turns a matrix of 5 by 24 into zeros of 3 by 24 before
  // it is written; further rows of 3 then keep what is there. A step out of range skips the
  // resize, so that `set_row` throws with the matrix untouched.
  if (t < capacity.n_cols && row.n_elem != capacity.n_rows) capacity.zeros(row.n_elem, capacity.n_cols);
  set_row(capacity, t, row);
}

void bind_opf_results(py::module_& m) {
  using R = OptimalPowerFlowResults;
  // ResultsTemplate must be registered before this line, or the import fails for want of the base
  // class. `module_local` keeps the registration within this module, so that another pybind11
  // module in the same process can bind the same type.
  py::class_<R, ResultsTemplate> cls(m, "OptimalPowerFlowResults", py::module_local(),
                                     R"(Dispatch of a grid over its time steps, and what it costs.

The arrays have a row for each time step of the grid and a column for each device, in the order of the grid's lists.)");
  // The constructor text borrows the descriptions of `time_array` and `clustering_results` from
  // properties that the class has already at this point, which are those inherited from
  // ResultsTemplate.
  cls.def(
      py::init([](std::size_t n, std::size_t m, std::size_t ngen, std::size_t nbat, std::size_t nsh, std::size_t nload,
                  std::size_t nhvdc, std::size_t nvsc, std::size_t n_fluid_node, std::size_t n_fluid_path,
                  std::size_t n_fluid_injection, std::size_t nfuels, std::size_t nemissions, std::size_t ntech,
                  const arma::vec& time_array, const std::optional<ClusteringResults>& clustering_results) {
        // In this lambda `m` is the number of branches and hides the module. The sizes are
        // assigned by name, in the order in which CircuitSizes declares them, which differs from
        // that of the arguments.
        const CircuitSizes sizes{.nbus = n,
                                 .nbr = m,
                                 .nhvdc = nhvdc,
                                 .nvsc = nvsc,
                                 .nload = nload,
                                 .ngen = ngen,
                                 .nbatt = nbat,
                                 .nshunt = nsh,
                                 .n_fluid_node = n_fluid_node,
                                 .n_fluid_path = n_fluid_path,
                                 .n_fluid_injection = n_fluid_injection,
                                 .nfuels = nfuels,
                                 .nemissions = nemissions,
                                 .ntech = ntech};
        return R(sizes, time_array, clustering_results);
      }),
      py::arg("n"), py::arg("m"), py::arg("ngen"), py::arg("nbat"), py::arg("nsh"), py::arg("nload"), py::arg("nhvdc"),
      py::arg("nvsc"), py::arg("n_fluid_node"), py::arg("n_fluid_path"), py::arg("n_fluid_injection"),
      py::arg("nfuels"), py::arg("nemissions"), py::arg("ntech"), py::arg("time_array"),
      py::arg("clustering_results") = py::none(),
      (R"(Results of zeros.

:param n: Number of buses.
:param m: Number of branches.
:param ngen: Number of generators.
:param nbat: Number of batteries.
:param nsh: Number of shunts.
:param nload: Number of loads and of what stands beside them in `load_power`.
:param nhvdc: Number of HVDC lines.
:param nvsc: Number of converters.
:param n_fluid_node: Number of reservoirs.
:param n_fluid_path: Number of rivers and channels.
:param n_fluid_injection: Number of turbines, pumps and power-to-X plants.
:param nfuels: Number of fuels.
:param nemissions: Number of gases.
:param ntech: Number of technologies.
:param time_array: )" +
       text_of_property(cls, "time_array") +
       "\n:param clustering_results: " + text_of_property(cls, "clustering_results"))
          .c_str());

  // Walks the engine's own list of series, so a series added there gets its property and its row
  // method here without further code. Their rows must have the length that the matrix already has,
  // unlike those of `nodal_capacity`.
  for_each_series<R>([&](const auto& series) { def_matrix(cls, series.name, series.matrix, series_doc(series)); });
  // The one matrix with a row setter of its own: its width is the number of capacity nodes, which
  // the sizes in the constructor don't tell.
  def_matrix(
      cls, "nodal_capacity", &R::nodal_capacity,
      "What each capacity node could feed in, if units elsewhere made way (MW); negative: what it could draw.\n\n"
      "A MW of capacity counts as 100 per hour. So it overloads branches whose `cost` is below that and the price of "
      "the power that it replaces: give them a high one. It draws no power dearer than 100.\n\n"
      "One row a time step, one column a node.",
      &set_nodal_capacity_row);
  def_system_series(cls, "system_energy_cost", &R::system_energy_cost,
                    "What a MWh generated costs on average, load shedding included.");
  def_system_series(cls, "system_total_energy_cost", &R::system_total_energy_cost,
                    "What generators and load shedding cost (per hour). Investments and overloads come on top.");
  // The fields bound with `def_readwrite` can be replaced from Python as a whole. `overload_cast`
  // names the argument types, so that the `export_csv_zip` for this class of results is taken.
  cls.def_readwrite("converged", &R::converged,
                    "1 where a time step has an optimal dispatch. 0 also for steps that nobody asked for.")
      .def_readwrite("rates", &R::rates, "Room for the rating of each branch (MVA). No study fills it.")
      .def_readwrite("contingency_rates", &R::contingency_rates, "The same for its rating in contingencies.")
      .def_readwrite("contingency_flows_list", &R::contingency_flows_list,
                     "Room for flows after contingencies (MW). No study fills it.")
      .def_readwrite("contingency_indices_list", &R::contingency_indices_list,
                     "Room for the positions of the branches and contingencies that they belong to.")
      .def_readwrite("contingency_flows_slacks_list", &R::contingency_flows_slacks_list,
                     "Room for what these flows exceed the ratings by (MW).")
      .def("export_csv_zip", py::overload_cast<const R&, const std::string&, const MultiCircuit&>(&export_csv_zip),
           py::arg("zip_file_path"), py::arg("grid"),
           R"(Write the results as a zip archive of CSV files.

Columns are headed by the devices' idtags, which the tables in `metadata/` name. Complex values fill two files, `_r` and
`_i`. Times are Unix seconds.

:param zip_file_path: The new file.
:param grid: The grid that was solved.)");

  // The table functions take the results as their first argument, so Python can call them as
  // methods. `family` just completes the text: `bus` gives "a line for each bus."
  const auto def_table = [&](const char* name, auto get_table, const std::string& family) {
    cls.def(name, get_table, py::arg("t_idx"), ("A time step as text: a line for each " + family + ".").c_str());
  };
  def_table("get_buses_table", &get_buses_table, "bus");
  def_table("get_branches_table", &get_branches_table, "branch");
  def_table("get_hvdc_table", &get_hvdc_table, "HVDC line");
  def_table("get_vsc_table", &get_vsc_table, "converter");
  def_table("get_generators_table", &get_generators_table, "generator");
  def_table("get_batteries_table", &get_batteries_table, "battery");
  def_table("get_shunts_table", &get_shunts_table, "shunt");
  cls.def("print", &print, py::arg("t_idx"), "Print all tables of a time step.");
}

void bind_opf_functions(py::module_& m) {
  // pybind11 turns a default argument into a Python object when the function is bound, not when it
  // is called. So OptimalPowerFlowOptions must be registered by now, and calls without options
  // share one instance; the lambda takes it by const reference. `arg_v` puts the readable
  // `OptimalPowerFlowOptions()` into the signature in place of the object's own representation.
  m.def(
      "optimal_power_flow",
      [](const MultiCircuit& grid, const OptimalPowerFlowOptions& options, int n_threads,
         const std::optional<std::vector<std::uint64_t>>& time_indices, const std::optional<Logger>& logger,
         const std::optional<ClusteringResults>& clustering_results) {
        // `value_or` on a const optional copies the given logger or makes an empty one, so the
        // engine has a log to go on with apart from the caller's. The script reads the outcome
        // from the logger of the results.
        return optimal_power_flow(grid, options, n_threads, time_indices, logger.value_or(Logger()),
                                  clustering_results);
      },
      py::arg("grid"), py::arg_v("options", OptimalPowerFlowOptions(), "OptimalPowerFlowOptions()"),
      py::arg("n_threads") = 0, py::arg("time_indices") = py::none(), py::arg("logger_") = py::none(),
      py::arg("clustering_results") = py::none(), R"(
Find the cheapest dispatch of a grid over time, by a linear model of its network.

A load is shed where power costs more than the `cost` of the load, and a branch overloaded where every other way costs
more than the `cost` of the branch: `load_shedding` and `overloads` tell where. An external grid feeds in its `P`, whatever
its mode: give a generator where power can be bought.

There are neither voltages nor reactive power, and no losses unless the options ask for them. `Cost2` of the generators
counts with ``quadratic_costs`` alone. Phase shifters move in the mode `Pf`, not in `Pt`.

Parameters
----------
grid : MultiCircuit
    The grid with its time series and costs.
options : OptimalPowerFlowOptions
    What is decided, and which limits hold. Steps that ``time_grouping`` puts together are planned together.
n_threads : int
    Number of threads; 0 means all.
time_indices : list of int, optional
    Sub-set of time steps to plan.
logger_ : Logger, optional
    Its entries begin the log of the results. It stays as it is.
clustering_results : ClusteringResults, optional
    The selection of time steps that the results belong to.

Returns
-------
OptimalPowerFlowResults
    One row a time step; the steps that were not asked for are zero, and so are those without a solution. Its ``logger``
    tells which limits clash there.
)");
  // Differs from the linear call in solving a single step: it takes one `t_idx`, 0 by default, in
  // place of a list of steps, and no number of threads.
  m.def(
      "nonlinear_optimal_power_flow",
      [](const MultiCircuit& grid, const OptimalPowerFlowOptions& options, std::uint64_t t_idx,
         const std::optional<Logger>& logger, const std::optional<ClusteringResults>& clustering_results) {
        return nonlinear_optimal_power_flow(grid, options, t_idx, logger.value_or(Logger()), clustering_results);
      },
      py::arg("grid"), py::arg_v("options", OptimalPowerFlowOptions(), "OptimalPowerFlowOptions()"),
      py::arg("t_idx") = 0, py::arg("logger_") = py::none(), py::arg("clustering_results") = py::none(), R"(
Find the cheapest operation of a grid at one time step, by its AC power flow.

It decides on the power of the units, the voltages, and the taps, shunts, HVDC lines and converters that can be
controlled. Voltages, reactive power and losses are those of the real grid, and `Cost2` of the generators counts.

Batteries and external grids keep their given active power, and shunts in the mode *Discrete* their step. Reactive power
comes within its limits also from batteries, from units without dispatch and from the ends of HVDC lines, wherever they
hold a voltage. Every load that a unit can reach is served. Nothing ties the step to others: neither ramps nor the water
of a lake.

Parameters
----------
grid : MultiCircuit
    The grid with the costs and limits of its devices.
options : OptimalPowerFlowOptions
    Those whose names begin with ``acopf`` and ``ips``, and ``verbose``.
t_idx : int
    The time step.
logger_ : Logger, optional
    Its entries begin the log of the results. It stays as it is.
clustering_results : ClusteringResults, optional
    The selection of time steps that the results belong to.

Returns
-------
OptimalPowerFlowResults
    One row. Where ``converged`` is 0 there, no operation meets all limits: the ``logger`` tells which of them clash.
)");
}

}  // namespace

void bind_optimal_power_flow(py::module_& m) {
  // The options come first, since the functions need them for their default arguments. With the
  // results bound before the functions, the signatures show their Python name rather than the C++
  // one.
  bind_opf_options(m);
  bind_opf_results(m);
  bind_opf_functions(m);
}

}  // namespace zelk
