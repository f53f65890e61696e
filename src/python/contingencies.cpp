/*
 * Makes the contingency studies callable from Python through pybind11. `bind_contingencies`
 * registers the settings, then the report and its rows, the two kinds of results, and last the
 * functions that run a study. Those functions are thin: they turn Python's optional arguments into
 * C++ values and hand back the results object. The columns of a report row come from one list,
 * `ContingencyTableEntry::columns()`, which feeds both the constructor of a row and the report's
 * `add`. PowerFlowOptions and LinearAnalysisOptions have to be registered before all this, since
 * they serve as default arguments.
 */
#include "engine/simulations/contingencies/multi_contingencies.hpp"
#include "engine/simulations/contingencies/overloads.hpp"
#include "engine/simulations/contingencies/run_contingencies.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/results_series.hpp"
#include "python/settings.hpp"

namespace zelk {

// Defaults that are objects, as help writes them.
static auto python_argument(const Argument<ContingencyAnalysisOptions, PowerFlowOptions, false>& argument) {
  // Chosen for optional settings alone, as the last template argument is false. pybind11 converts
  // the value to a Python object right here, so its class must already be registered. The text is
  // what signatures show in place of the object's repr; it is written by hand and has to be
  // changed along with the default.
  return py::arg_v(argument.name, ContingencyAnalysisOptions{}.*argument.member,
                   "PowerFlowOptions(solver_type=SolverType.DC)");
}
// Here the default is a freshly made LinearAnalysisOptions, not the value that a new
// ContingencyAnalysisOptions holds. Another default given to that member therefore doesn't reach
// Python through this overload, unlike in the one above.
static auto python_argument(const Argument<ContingencyAnalysisOptions, LinearAnalysisOptions, false>& argument) {
  return py::arg_v(argument.name, LinearAnalysisOptions{}, "LinearAnalysisOptions()");
}

namespace {

void bind_contingency_options(py::module_& m) {
  using Args = ContingencyAnalysisOptions;
  auto cls = device_class<Args>(m, "ContingencyAnalysisOptions", R"(Settings of a contingency study.

It judges by 100 % of the ratings, and machines keep to their reactive limits only where `pf_options` ask for it. The
curtailment study goes by rules of its own.

Without `pf_options` its power flows are linear ones, those after each outage too: `PowerFlowOptions()` makes them AC.)");
  def_settings(
      cls, "Constructor for ContingencyAnalysisOptions.",
      OPTIONAL(pf_options,
               "The power flow that says what is right: that of the grid without the devices that fail. Lists with "
               "units want `distributed_slack=True`: else the slack bus feeds in what is missing, even without its own "
               "plant."),
      OPTIONAL(lin_options,
               "With *PTDF*: the sensitivities by which remedial actions are found. `distribute_slack` alone counts."),
      optional(
          &Args::use_srap, "use_srap",
          "Look whether a special remedial action scheme (SRAP) can relieve an overload: units with `srap_enabled` "
          "lower their power, if that leaves the grid with a solution."),
      OPTIONAL(srap_max_power, "Most power that they shed together (MW)."),
      OPTIONAL(srap_top_n, "Most buses where they do it together."),
      OPTIONAL(srap_dead_band,
               "How far above the SRAP rating remedial actions are still tried (per cent of the rating)."),
      OPTIONAL(srap_rever_to_nominal_rating, "Relieve a branch down to its rating, not to that in contingencies."),
      OPTIONAL(detailed_massive_report,
               "Report every overload of branches with `monitor_loading`. Otherwise `report` stays empty, and "
               "`max_loading` tells the overloads."),
      OPTIONAL(contingency_dead_band, "Smallest rise of a flow that is reported, as a share of the flow before."),
      OPTIONAL(contingency_method,
               "*PTDF*: linear changes of the flows before the outage, or a power flow where an outage is not linear. "
               "*PowerFlow*: what a power flow for every outage gives. No other is supported."));
}

/// The columns of the report, as arguments and as properties. Scripts give the first ones by their place: later ones
/// may be left out.
template <std::size_t... i>
auto entry_fields(std::index_sequence<i...>) {
  // Columns 0 to 19 must be given, and those from 20 on have defaults. A new column belongs at the
  // end of `columns()`: put among the first ones, it would shift the values of scripts that pass
  // them by position.
  constexpr std::size_t required_columns = 20;
  // Whether a column is required is part of the type of its `Argument`, so it has to be known at
  // compile time. Passing it as a `bool_constant` lets the lambda deduce it, which a plain bool
  // parameter could not do.
  const auto field = []<bool is_required, typename Value>(std::bool_constant<is_required>,
                                                          const ReportColumn<ContingencyTableEntry, Value>& column) {
    return Argument<ContingencyTableEntry, Value, is_required>{column.value, column.name, column.doc};
  };
  const auto columns = ContingencyTableEntry::columns();
  // Each index is compared with the limit by itself: 19 gives a required argument, 20 an optional
  // one. The results differ in type from column to column, hence a tuple and not an array; it
  // keeps the order of `columns()`.
  return std::tuple{field(std::bool_constant<(i < required_columns)>(), std::get<i>(columns))...};
}

/// Binds a method that takes the columns of a row.
template <typename Class, typename... Members, bool... is_required>
void def_add(Class& cls, Argument<ContingencyTableEntry, Members, is_required>... fields) {
  // The packs `fields`, `member` and `values` run in step, so the value at position k lands in the
  // member of column k. Only the member pointers are captured, by value, because the function
  // lives on after `def_add` has returned.
  cls.def(
      "add",
      [... member = fields.member](ContingencyResultsReport& report, Members... values) {
        // Each call starts from a new row, so nothing is carried over from the row before. What is
        // no column keeps the value that a default-made entry has.
        ContingencyTableEntry entry;
        ((entry.*member = std::move(values)), ...);
        report.add_entry(std::move(entry));
      },
      python_argument(fields)..., "Appends a row.");
}

// Judges one contingency from arrays that the caller has worked out, without solving anything
// itself. It sets up an OverloadJudge for this single call, so no state passes from one
// contingency to the next except the rows in `report`. The flows and loadings before and after the
// outage must be in the branch order of `nc`.
void analyze(ContingencyResultsReport& report, std::uint64_t t, double t_prob, const arma::uvec& monitored,
             const NumericalCircuit& nc, const arma::vec& base_flow, const arma::vec& base_loading,
             const arma::vec& flows, const arma::vec& loadings, std::uint64_t contingency_idx,
             const ContingencyGroup& group, double contingency_dead_band, const arma::ivec& F, const arma::ivec& T,
             const arma::uvec& bus_area_indices, const std::deque<std::string>& area_names, bool detailed, int top_n,
             bool using_srap, const arma::vec& srap_ratings, double srap_dead_band, double srap_max_power,
             bool srap_rever_to_nominal_rating, const LinearMultiContingency& contingency, const arma::mat& PTDF,
             const arma::vec& available_power, const arma::mat& srap_used_power) {
  // The judge starts from the branch data of `nc` and default options; the lines below then
  // replace single fields by the arguments. A field that isn't set below keeps what `of` gave it,
  // so a new setting of the judge has no effect here until it gets an argument and a line of its
  // own.
  OverloadJudge judge = OverloadJudge::of(nc.passive_branch_data, ContingencyAnalysisOptions());
  judge.t = t;
  judge.t_prob = t_prob;
  judge.monitored = monitored;
  judge.srap_ratings = srap_ratings;
  judge.F = to_positions(F);
  judge.T = to_positions(T);
  judge.bus_area_indices = bus_area_indices;
  judge.area_names = area_names;
  judge.contingency_dead_band = contingency_dead_band;
  judge.use_srap = using_srap;
  judge.srap_top_n = top_n;
  judge.srap_max_power = srap_max_power;
  judge.srap_dead_band = srap_dead_band;
  judge.srap_rever_to_nominal_rating = srap_rever_to_nominal_rating;
  // Gives the effect of each bus on the flows of `branches` with the outage in place: the effect
  // in the intact grid plus the share that the failed branches pass on. With 0.2 for the branch,
  // 0.4 for the failed one and a factor of 0.5, that is 0.2 + 0.5 * 0.4 = 0.4. Transposed, the
  // result has a row a bus and a column a branch. It refers to the arguments, so it must not be
  // used after this call.
  const auto sensitivity = [&](const arma::uvec& branches) -> arma::mat {
    // A dense matrix can pick rows by a list of branch numbers, as the next line does. It is
    // local, which is why the lambda names `arma::mat` as its return type: a deduced one would be
    // an unevaluated expression that refers to `factors` after its end.
    const arma::mat factors(contingency.mlodf_factors);
    return (PTDF.rows(branches) + factors.rows(branches) * PTDF.rows(contingency.branch_indices)).t();
  };
  // The grid before any outage is judged with index 0 alone, so a loop over all contingencies
  // reports it once. A caller that leaves out index 0 gets no rows for it. These rows go straight
  // into `report`, whatever `detailed` says.
  if (contingency_idx == 0) judge.judge_base(base_flow, report);
  ContingencyResultsReport rows;
  // Only the number of columns of `srap_used_power` counts here, not its values: the judge gets a
  // vector of zeros of that length, which ends with the call.
  arma::vec used(srap_used_power.n_cols, arma::fill::zeros);
  judge.judge({contingency_idx, group.name, base_flow, base_loading, flows, loadings, sensitivity, available_power},
              rows, used);
  // The outage is judged in any case, but its rows are kept only on request. Without `detailed`, a
  // call with an index above 0 leaves the report as it was.
  if (detailed) report.merge(rows);
}

// Registers the row before the report, because pybind11 writes a signature when a method is
// defined and can name only classes that it knows by then.
void bind_report(py::module_& m) {
  using E = ContingencyTableEntry;
  using R = ContingencyResultsReport;
  py::class_<E, std::shared_ptr<E>> entry(
      m, "ContingencyTableEntry",
      "A branch in a contingency at a time step. Where a power flow was solved, flows are apparent powers (MVA).");
  py::class_<R> report(m, "ContingencyResultsReport",
                       "The overloads that a contingency study has found, and what became of them.");
  // The same fields go to the constructor and to `add`, so both take the same arguments in the
  // same order. The index sequence is as long as the tuple of columns; a column added there turns
  // up in both without a change here.
  std::apply(
      [&](auto... fields) {
        def_settings(entry, "Constructor for ContingencyTableEntry.", fields...);
        def_add(report, fields...);
      },
      entry_fields(std::make_index_sequence<std::tuple_size_v<decltype(E::columns())>>()));

  // Python gets copies of `entries`, since references into the container could dangle once the
  // report grows. Changing such a copy leaves the report as it was; `add_entry` is the way to put
  // in a row.
  report.def(py::init<>())
      .def_readonly("entries", &R::entries, py::return_value_policy::copy, "Copies of the rows.")
      .def("add_entry", &R::add_entry, py::arg("val"), "Appends a copy of a row.")
      .def("merge", &R::merge, py::arg("other"), "Appends the rows of another report.")
      .def("size", &R::size, "Number of rows.")
      .def(
          "nCols", [](const R&) { return R::nCols(); }, "Number of headers.")
      .def_static("get_headers", &R::get_headers, "Headers for a table of the rows and their time stamps.")
      .def("get_index", &R::get_index, "Numbers of the rows.")
      .def("to_string", &R::to_string, py::arg("decimals"), "A text table, with so many decimals.")
      .def(
          "analyze", &analyze, py::arg("t"), py::arg("t_prob"), py::arg("mon_idx"), py::arg("nc"), py::arg("base_flow"),
          py::arg("base_loading"), py::arg("contingency_flows"), py::arg("contingency_loadings"),
          py::arg("contingency_idx"), py::arg("contingency_group"), py::arg("contingency_dead_band"), py::arg("F"),
          py::arg("T"), py::arg("bus_area_indices"), py::arg("area_names"), py::arg("detailed_massive_report"),
          py::arg("top_n"), py::arg("using_srap"), py::arg("srap_ratings"), py::arg("srap_dead_band"),
          py::arg("srap_max_power"), py::arg("srap_rever_to_nominal_rating"), py::arg("multi_contingency"),
          py::arg("PTDF"), py::arg("available_power"), py::arg("srap_used_power"),
          "Appends a row for every monitored branch that the contingency overloads, and with the first contingency for "
          "every one that is overloaded before. Loadings are per unit of the ratings in `nc`.");
}

/// Binds a quantity that no contingency study finds out.
template <typename Value, typename Class>
void def_zeros(Class& cls, const char* name, std::uint64_t CircuitSizes::* family) {
  using R = ContingencyAnalysisResults;
  // `family` is a pointer to one of the counts in CircuitSizes and decides the number of columns,
  // while the rows are the time steps. With 24 steps and 100 buses, `nbus` gives 24 by 100. The
  // matrix is made at each reading and never stored, so writing into it changes nothing in the
  // results.
  cls.def_property_readonly(
      name,
      [family](const R& results) {
        return arma::Mat<Value>(results.step_count(), results.sizes.*family, arma::fill::zeros);
      },
      "Zero: kept for scripts that read it.");
}

void bind_contingency_results(py::module_& m) {
  using R = ContingencyAnalysisResults;
  using N = NumericPowerFlowResults;
  // The base class ResultsTemplate has to be registered first, or pybind11 refuses this one.
  // `module_local` keeps the registration to this extension module, so that another one may bind
  // the same C++ type without a clash.
  py::class_<R, ResultsTemplate> cls(m, "ContingencyAnalysisResults", py::module_local(),
                                     "The worst that the contingencies of each time step do to each branch. `logger` "
                                     "names the outages without a solution.");
  def_results(cls);
  def_empty_results(cls, py::arg("time_array_"), py::arg("clustering_results_"));
  def_zeros<std::complex<double>>(cls, "S", &CircuitSizes::nbus);
  for (const char* name : {"overload_sum", "overload_mean", "std_dev_overload"}) {
    def_zeros<double>(cls, name, &CircuitSizes::nbr);
  }
  // Both forms share one Python name, and the number of arguments tells them apart: two for a
  // solved power flow, three for separate flows and loadings. Both end in `set_contingency`, which
  // takes complex vectors.
  cls.def(
         "setContingency",
         [](R& results, const N& step, std::size_t t) {
           const arma::cx_vec flows = flows_at_stronger_ends(step);
           arma::cx_vec loading = step.loading;
           // The loading belongs to the flow `Sf`, but what is kept is the flow at the stronger
           // end, so it is scaled by the ratio of the two. If `Sf` is 50, the stronger flow 52 and
           // the loading 0.5, it becomes 0.5 * 52 / 50 = 0.52.
           for (std::size_t k = 0; k < loading.n_elem; ++k) {
             // Without flow in `Sf` the ratio would divide by zero and put a NaN or an infinity
             // into the results. The loading then stays as the power flow gave it.
             if (step.Sf[k] != 0.0) loading[k] *= flows[k] / step.Sf[k];
           }
           results.set_contingency(flows, loading, t);
         },
         py::arg("results"), py::arg("t_idx"), "Keeps the branches that a contingency loads more than all before.")
      .def(
          "setContingency",
          [](R& results, const arma::vec& Pf, const arma::vec& loading, std::size_t t) {
            // Real flows and loadings become complex with an imaginary part of zero, so that one
            // `set_contingency` serves both forms.
            results.set_contingency(arma::conv_to<arma::cx_vec>::from(Pf), arma::conv_to<arma::cx_vec>::from(loading),
                                    t);
          },
          py::arg("Pf"), py::arg("loading"), py::arg("t_idx"), "The same for flows (MW) and loadings (pu).")
      .def_readwrite("report", &R::report, "The overloads of all time steps, where the options ask for them.");
}

void bind_snapshot_results(py::module_& m) {
  using R = ContingencySnapshotResults;
  py::class_<R> cls(
      m, "ContingencySnapshotResults",
      "Every contingency at one time step, one row for each active group, in their order. The method *PTDF* "
      "leaves all but the flows and loadings of branches at zero, and takes these per unit of their contingency "
      "ratings.");
  const std::string doc = constructor_doc(
      cls, "Results of zeros.", {nbus_text, nbr_text, nhvdc_text, nvsc_text, {"ncon", "Number of contingencies."}});
  // Four counts of the same type are easily swapped, so they are assigned by name. `ncon` is
  // passed separately, as it describes the study and not the grid.
  cls.def(py::init([](std::size_t nbus, std::size_t nbr, std::size_t nhvdc, std::size_t nvsc, std::size_t ncon) {
            return R({.nbus = nbus, .nbr = nbr, .nhvdc = nhvdc, .nvsc = nvsc}, ncon);
          }),
          py::arg("nbus"), py::arg("nbr"), py::arg("nhvdc"), py::arg("nvsc"), py::arg("ncon"), doc.c_str());
  // One property is made for each series that the results class lists, so a new series appears in
  // Python without a change here. The descriptor is captured by value, because the getter runs
  // long after this loop. `If` alone gets another name, `If_`.
  for_each_series<R>([&](const auto& series) {
    cls.def_property_readonly(
        series.name == std::string_view("If") ? "If_" : series.name,
        [series](const R& results) {
          const auto& values = results.*series.matrix;
          using Value = typename std::remove_cvref_t<decltype(values)>::elem_type;
          // Armadillo stores column by column, and here a column is a contingency. Reading the
          // same memory row by row with the shape turned round gives one row a contingency without
          // transposing: 3 branches and 2 contingencies become an array of 2 by 3. With no owner
          // named, NumPy copies the data, so the array outlives the results.
          if (!values.empty()) return py::array_t<Value>({values.n_cols, values.n_rows}, values.memptr());
          // A series that was never filled still gets the shape that scripts expect, with `ncon`
          // rows. NumPy leaves new memory as it is, hence the fill with zeros below.
          py::array_t<Value> zeros({results.ncon, static_cast<std::size_t>(results.sizes.*series.family)});
          std::fill_n(zeros.mutable_data(), zeros.size(), Value());
          return zeros;
        },
        (std::string(series.doc) + "\n\nOne row a contingency, one column " + an_element(series.family) + ".").c_str());
  });
  cls.def("tic", &R::tic, "Start the clock.")
      .def("toc", &R::toc, "Set `elapsed` to the time since `tic`.")
      .def("set_contingency", py::overload_cast<const NumericPowerFlowResults&, std::size_t>(&R::set_contingency),
           py::arg("results"), py::arg("c_idx"), "Store the power flow of a contingency.")
      .def("set_contingency", py::overload_cast<const arma::vec&, const arma::vec&, std::size_t>(&R::set_contingency),
           py::arg("Pf_"), py::arg("loading_"), py::arg("c_idx"), "Store flows (MW) and loadings (pu) alone.")
      .def_readonly("error_values", &R::error_values, "Largest mismatch of each power flow (pu).")
      .def_readonly(
          "converged_values", &R::converged_values,
          "1 where a power flow has found a solution. 0 where it has not, and for every outage with the method *PTDF*: "
          "`logger` names those without a solution.")
      .def_readonly("elapsed", &R::elapsed, "Seconds that the study took.")
      .def_property_readonly(
          "report", [](const R& results) { return results.report; },
          "A copy of the overloads, where the options ask for them.")
      .def_readonly("logger", &R::logger, "What the study has to say; it names every outage without a solution.")
      .def("__repr__", [](const R& results) {
        return "<ContingencySnapshotResults elapsed=" + std::to_string(results.elapsed) + ">";
      });
}

void bind_contingency_functions(py::module_& m) {
  // A lambda stands between Python and the engine because `logger` may be None. `value_or` then
  // gives an empty log, and otherwise a copy, which is why the caller's log doesn't grow. None and
  // an empty list of time steps remain distinct: they are passed on as they came.
  m.def(
      "run_contingencies",
      [](const MultiCircuit& grid, const ContingencyAnalysisOptions& options, int n_threads,
         const std::optional<std::vector<std::uint64_t>>& time_indices, const std::optional<Logger>& logger,
         const std::optional<ClusteringResults>& clustering_results) {
        return run_contingencies(grid, options, n_threads, time_indices, logger.value_or(Logger()), clustering_results);
      },
      py::arg("grid"), py::arg("options"), py::arg("n_threads") = 0, py::arg("time_indices") = py::none(),
      py::arg("logger") = py::none(), py::arg("clustering_results") = py::none(), R"(
Outages of each group of ``grid.contingency_groups`` at each time step. The results keep the worst of them for
each branch.

Parameters
----------
grid : MultiCircuit
    The grid with its contingencies.
options : ContingencyAnalysisOptions
    Settings of the study.
n_threads : int, optional
    Number of threads. 0: all cores.
time_indices : list of int, optional
    The time steps to study. None: all.
logger : Logger or None, optional
    Its entries begin the log of the results. It stays as it is.
clustering_results : ClusteringResults or None, optional
    Stored with the results. It selects no time steps.

Returns
-------
ContingencyAnalysisResults
    One row a time step; those that were not asked for are zero.

Notes
-----
Inactive groups are left out, and results count the others alone.

A DC grid that loses the converter that holds its voltage, or the cable to it, has no solution, unless the group names
the converters left behind as well.

`logger` names the outages without a solution, those that cut off loads, and contingencies that change nothing.
)");
  m.def(
      "run_contingencies_at",
      [](const MultiCircuit& grid, const ContingencyAnalysisOptions& options, int n_threads, std::uint64_t t_idx,
         const std::optional<Logger>& logger) {
        return run_contingencies_at(grid, options, n_threads, t_idx, logger.value_or(Logger()));
      },
      py::arg("grid"), py::arg("options"), py::arg("n_threads") = 0, py::arg("t_idx") = 0,
      py::arg("logger_") = py::none(), R"(
Outages of each group of ``grid.contingency_groups`` at one time step, with the results of each of them: all outages of 9,241
buses take 12 GB. `run_contingencies` keeps the worst alone.

Parameters
----------
grid : MultiCircuit
    The grid with its contingencies.
options : ContingencyAnalysisOptions
    Settings of the study.
n_threads : int, optional
    Number of threads. 0: all cores.
t_idx : int, optional
    Position of the time step.
logger_ : Logger, optional
    Its entries begin the log of the results. It stays as it is.

Returns
-------
ContingencySnapshotResults
    One row a contingency.
)");
}

}  // namespace

// The order matters for help texts: the functions come last, so that their signatures show the
// Python names of the options and results. Call it once for a module, as pybind11 refuses to
// register a class again.
void bind_contingencies(py::module_& m) {
  bind_contingency_options(m);
  bind_report(m);
  bind_contingency_results(m);
  bind_snapshot_results(m);
  bind_contingency_functions(m);
}

}  // namespace zelk
