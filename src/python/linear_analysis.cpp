/*
 * Opens the linear sensitivities of a grid to Python: how flows follow the powers at the buses,
 * how outages change them, and both over time. LinearAnalysis works on one circuit.
 * LinearMultiContingencies finds what the events of each contingency group touch, kept as
 * ContingencyIndices, and its compute then makes the factors, one LinearMultiContingency for a
 * group; until compute has run there are none to read. LinearAnalysisTs does the same for a grid
 * over its time steps and shares an analysis among steps with the same branches in service.
 */
#include "engine/simulations/contingencies/linear_analysis.hpp"

#include "engine/simulations/contingencies/linear_analysis_ts.hpp"
#include "engine/simulations/contingencies/multi_contingencies.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/settings.hpp"

namespace zelk {

namespace {

using Vector = std::optional<arma::vec>;
using Matrix = std::optional<arma::mat>;
using Groups = DeviceList<ContingencyGroup>;

// Arguments of the analysis of one circuit, and of that of a grid over time.
constexpr ArgumentText distributed_slack_text{"distributed_slack",
                                              "Share the slack among all buses that hold a voltage."};
// These names have to equal those given to py::arg in the constructors of LinearAnalysis and
// LinearAnalysisTs, which both use the texts. Renaming an argument means changing it here and in
// both of them.
constexpr ArgumentText correct_values_text{"correct_values", "Take LODF beyond ±1.2 for 0."};
constexpr ArgumentText as_setpoint_text{
    "converters_as_setpoint",
    "In grids with converters: links with angle droop keep their power. Otherwise they take their part of every flow."};

void bind_linear_options(py::module_& m) {
  using Args = LinearAnalysisOptions;
  auto cls = device_class<Args>(m, "LinearAnalysisOptions",
                                "Settings of linear sensitivities. Contingency studies read `distribute_slack` alone.");
  // Only the text of distributed_slack_text is used, because the field here is called
  // distribute_slack, without the d of the constructors' argument.
  def_settings(cls, "Settings of linear sensitivities.", OPTIONAL(distribute_slack, distributed_slack_text.text),
               OPTIONAL(correct_values, "Only stored."), OPTIONAL(ptdf_threshold, "Only stored."),
               OPTIONAL(lodf_threshold, "Only stored."));
}

void bind_multi_contingency(py::module_& m) {
  using C = LinearMultiContingency;
  // The shared_ptr holder lets Python and C++ own an object together, so it lives as long as
  // either side still holds it.
  py::class_<C, std::shared_ptr<C>> cls(m, "LinearMultiContingency",
                                        "How the flows change when all that a contingency group names fails at once. "
                                        "Flows and powers are in MW.");
  cls.def("has_injection_contingencies", &C::has_injection_contingencies,
          "Whether the power at some bus changes by itself.");
  // Both names lead to the same method, the one that takes injections. The loop has to stand
  // before the shorter overload of get_contingency_flows below, since pybind11 tries overloads in
  // the order in which they were added.
  for (const char* name : {"get_contingency_flows2", "get_contingency_flows"}) {
    cls.def(
        name, &C::get_contingency_flows2, py::arg("base_flow"), py::arg("injections"),
        py::arg("hvdc_flow") = py::none(), py::arg("vsc_flow") = py::none(),
        "The flow on each branch after the contingency (MW), given the flows before, the change of the power at each "
        "bus, of which `injections_factor` counts, and the powers of the links before.");
  }
  // Second overload of the name. A call with base_flow alone fails to match the first one, which
  // requires injections, and ends here. With two vectors by position the first one is tried
  // before, and takes the second vector for injections. To give the powers of the links without
  // injections, pass them by keyword, as in hvdc_flow=p.
  cls.def("get_contingency_flows", &C::get_contingency_flows, py::arg("base_flow"), py::arg("hvdc_flow") = py::none(),
          py::arg("vsc_flow") = py::none(), "The same when no bus changes its power.")
      .def("get_alpha_n1", &C::get_alpha_n1, py::arg("dP"), py::arg("dT"),
           "Change of each flow through the outages, per MW of a transfer dT that changes the powers at the buses by "
           "dP.")
      .def_readonly("branch_indices", &C::branch_indices, "The branches that fail.")
      .def_readonly("hvdc_indices", &C::hvdc_indices, "The HVDC lines that fail.")
      .def_readonly("vsc_indices", &C::vsc_indices, "The converters that fail.")
      .def_readonly("bus_indices", &C::bus_indices, "The bus of each injection that changes.")
      .def_readonly("mlodf_factors", &C::mlodf_factors,
                    "Change of each flow per MW that each failing branch carried, with all of them out.")
      .def_readonly("compensated_ptdf_factors", &C::compensated_ptdf_factors,
                    "Flow on each branch per MW at each of the buses, with the failing branches out.")
      .def_readonly("hvdc_odf", &C::hvdc_odf, "Change of each flow per MW that each failing HVDC line transferred.")
      .def_readonly("vsc_odf", &C::vsc_odf, "Change of each flow per MW that each failing converter transferred.")
      .def_readonly(
          "injections_factor", &C::injections_factor,
          "Share of the given change of power that counts at each of the buses: 1 for an event *Active*, `value` / 100 "
          "for *PowerPercentage*.")
      .def_readonly(
          "compensated_vsc_df", &C::compensated_vsc_df,
          "Flow on each branch per MW of every converter, with the failing branches out; empty unless asked for.")
      .def_readonly("compensated_hvdc_df", &C::compensated_hvdc_df, "The same for every HVDC line.");
  // Built after the attributes have been added, as constructor_doc gets the class itself and most
  // entries here give a name without a text. The string may go out of scope afterwards, because
  // pybind11 copies the docstring when it defines the constructor.
  const std::string doc = constructor_doc(cls, "Make the factors of a group.",
                                          {{"branch_indices"},
                                           {"hvdc_indices"},
                                           {"vsc_indices"},
                                           {"bus_indices"},
                                           {"mlodf_factors"},
                                           {"compensated_ptdf_factors"},
                                           {"hvdc_odf"},
                                           {"vsc_odf"},
                                           {"injections_factor"},
                                           {"compensated_vsc_df"},
                                           {"compensated_hvdc_df"}});
  // The two matrices that may be None come last, as their arguments have defaults. None becomes an
  // empty matrix, the state that the attributes' help describes as not asked for.
  cls.def(py::init([](const arma::uvec& branches, const arma::uvec& hvdc_lines, const arma::uvec& converters,
                      const arma::uvec& buses, const arma::sp_mat& mlodf, const arma::sp_mat& ptdf,
                      const arma::sp_mat& hvdc_odf, const arma::sp_mat& vsc_odf, const arma::vec& injections_factor,
                      const std::optional<arma::sp_mat>& vsc_df, const std::optional<arma::sp_mat>& hvdc_df) {
            // buses and injections_factor are read in pairs, by position: three buses with two
            // factors would leave the last one without a share. Python sees the exception as a
            // ValueError.
            if (injections_factor.n_elem != buses.n_elem) throw std::invalid_argument("Each bus needs one factor");
            // The values are matched by position, and several have the same type, so that swapping
            // mlodf and ptdf, or the two links' matrices, would still compile. Note that
            // injections_factor stands last here, but before the two optional matrices in the
            // Python signature.
            return C{branches,
                     hvdc_lines,
                     converters,
                     buses,
                     mlodf,
                     ptdf,
                     hvdc_odf,
                     vsc_odf,
                     vsc_df.value_or(arma::sp_mat()),
                     hvdc_df.value_or(arma::sp_mat()),
                     injections_factor};
          }),
          py::arg("branch_indices"), py::arg("hvdc_indices"), py::arg("vsc_indices"), py::arg("bus_indices"),
          py::arg("mlodf_factors"), py::arg("compensated_ptdf_factors"), py::arg("hvdc_odf"), py::arg("vsc_odf"),
          py::arg("injections_factor"), py::arg("compensated_vsc_df") = py::none(),
          py::arg("compensated_hvdc_df") = py::none(), doc.c_str());
}

using Positions = std::map<std::string, arma::uword>;  // by idtag

/// Python warns of devices that stand in no map.
ContingencyIndices find_indices(const Events& events, const Positions& branches, const Positions& hvdc_lines,
                                const Positions& converters, const Positions& buses_of_injections) {
  // Each event ends in one of these lists or in a warning. The lists keep the order of the events,
  // and a device named by two events appears twice. bus and factor grow together, which gives them
  // the equal length that the constructor of LinearMultiContingency demands.
  std::vector<arma::uword> branch, hvdc, vsc, bus;
  std::vector<double> factor;
  for (const auto& event : events) {
    // A None in the Python list arrives as a null pointer. It has to be caught before the lambda
    // and remaining_share read the event.
    if (!event) throw std::invalid_argument("An event is missing");
    // Looks up and records in one go: a hit appends the position to the given list, a miss leaves
    // the list alone. The result tells the caller whether to try the next map.
    const auto find = [&](const Positions& positions, std::vector<arma::uword>& found) {
      const auto entry = positions.find(event->device_idtag);
      if (entry != positions.end()) found.push_back(entry->second);
      return entry != positions.end();
    };
    // Empty for an event that takes the whole device out, otherwise the share that becomes the
    // factor. The tests below ask whether there is a share, not whether it is zero: a share of 0
    // still counts as one and is recorded as the factor 0.
    const std::optional<double> remaining = remaining_share(event->prop, event->value);
    // The chain stops at the first hit, so that an idtag in two maps counts once, and as a branch
    // before a link. An event with a share skips all three maps, since a branch or link is either
    // out or not; its device is then looked for among the injections alone.
    if (!remaining && (find(branches, branch) || find(hvdc_lines, hvdc) || find(converters, vsc))) continue;
    if (find(buses_of_injections, bus)) {
      // An outage of an injection has no share and gets 1.0. With a PowerPercentage of 30 the
      // factor is 30 / 100 = 0.3.
      factor.push_back(remaining.value_or(1.0));
    } else if (PyErr_WarnFormat(PyExc_UserWarning, 1, "No map has the device of a contingency: %s",
                                event->device_idtag.c_str()) != 0) {
      // PyErr_WarnFormat returns nonzero when Python's warning filters turn the warning into an
      // exception. That exception is already set in the interpreter, and error_already_set carries
      // it through the C++ frames to the caller. Otherwise the loop goes on, and the device is
      // left out of the result.
      throw py::error_already_set();
    }
  }
  ContingencyIndices indices;
  indices.branch_contingency_indices = branch;
  indices.hvdc_contingency_indices = hvdc;
  indices.vsc_contingency_indices = vsc;
  indices.bus_contingency_indices = bus;
  indices.injections_factors = factor;
  return indices;
}

void bind_contingency_indices(py::module_& m) {
  using C = ContingencyIndices;
  // There are two ways to make one: empty, to be filled by assignment, or from events through
  // find_indices. Whoever assigns the lists by hand has to keep bus_contingency_indices and
  // injections_factors at the same length, since they belong together by position.
  py::class_<C, std::shared_ptr<C>>(m, "ContingencyIndices", "What a contingency group touches, as positions.")
      .def(py::init<>(), "Make one that touches nothing.")
      .def(py::init(&find_indices), py::arg("contingencies"), py::arg("branches_dict"), py::arg("hvdc_dict"),
           py::arg("vsc_dict"), py::arg("injections_bus_index_dict"), R"(What the events of a group touch.

:param contingencies: The events.
:param branches_dict: Position of each branch by its idtag.
:param hvdc_dict: The same for HVDC lines.
:param vsc_dict: The same for converters.
:param injections_bus_index_dict: Position of the bus of each injection, by the idtag of the injection.)")
      .def_readwrite("branch_contingency_indices", &C::branch_contingency_indices, "The branches that fail.")
      .def_readwrite("bus_contingency_indices", &C::bus_contingency_indices, "The bus of each injection that changes.")
      .def_readwrite("injections_factors", &C::injections_factors,
                     "For each of them 1 for an event *Active*, `value` / 100 for *PowerPercentage*.");
}

void bind_multi_contingencies(py::module_& m) {
  using C = LinearMultiContingencies;
  py::class_<C, std::shared_ptr<C>> cls(m, "LinearMultiContingencies", "The contingency groups of a linear study.");
  // Takes the place of a second stage of the constructor: the groups and what they touch are known
  // beforehand, while the factors need an analysis and thresholds. This is why the same object can
  // be given to compute with another analysis.
  cls.def("compute", &C::compute, py::arg("lin"), py::arg("ptdf_threshold"), py::arg("lodf_threshold"),
          py::arg("with_corrective_converter_df") = false,
          "Fills multi_contingencies with the factors of each group. Those up to the thresholds are left out.")
      .def("get_contingency_group_names", &C::get_contingency_group_names, "The names of the groups in use.")
      .def("get_single_con_branch_idx", &C::get_single_con_branch_idx,
           "The branches that fail alone, and the positions of their groups.")
      .def_readonly("contingency_group_dict", &C::contingency_group_dict, "The events of each group, by its idtag.")
      .def_readonly("contingency_groups_used", &C::contingency_groups_used,
                    "The contingency groups. Inactive ones are left out.")
      .def_readonly("contingency_indices_list", &C::contingency_indices_list, "What each of them touches.")
      .def_readonly("multi_contingencies", &C::multi_contingencies, "Their factors, once `compute` has made them.")
      .def_readonly("logger", &C::logger, "Names the contingencies that change nothing.");
  const std::string doc =
      constructor_doc(cls, "Find what the groups touch.",
                      {{"grid", "The grid with the events of the groups."}, {"contingency_groups_used"}});
  cls.def(py::init<const MultiCircuit&, const Groups&>(), py::arg("grid"), py::arg("contingency_groups_used"),
          doc.c_str());
  // Two spellings of one method. none(false) makes pybind11 refuse None with a TypeError, where it
  // would otherwise pass a null pointer for the group.
  for (const char* name : {"query_group", "queryGroup"}) {
    cls.def(name, &C::query_group, py::arg("cg").none(false), "The events of a group.");
  }
}

void bind_analysis(py::module_& m) {
  using L = LinearAnalysis;
  py::class_<L, std::shared_ptr<L>> cls(m, "LinearAnalysis",
                                        R"(How the flows on the branches follow the powers at the buses.

The matrices PTDF and LODF are made when they are first read: they grow with the square of the grid.)");
  const std::string doc =
      constructor_doc(cls, "Analyse a circuit.",
                      {{"nc", "The circuit."}, distributed_slack_text, correct_values_text, as_setpoint_text});
  cls.def(py::init([](const NumericalCircuit& nc, bool distributed_slack, bool correct_values, bool as_setpoint) {
            // Runs before the analysis is built, so that a circuit for which it throws never gets
            // that far, and Python receives the exception instead of an object.
            nc.check();
            return std::make_shared<L>(nc, distributed_slack, correct_values, as_setpoint);
          }),
          py::arg("nc"), py::arg("distributed_slack") = false, py::arg("correct_values") = false,
          py::arg("converters_as_setpoint") = false, doc.c_str());
  // Two names for the flows of one state, and below two for those of many, with a state in each
  // row. A change to the arguments in a loop reaches both of its names.
  for (const char* name : {"get_flows_vec", "get_flows"}) {
    cls.def(name, &L::get_flows, py::arg("Sbus"), py::arg("P_hvdc") = py::none(), py::arg("P_vsc") = py::none(),
            "The flow on each branch (MW), given the powers fed into the buses and those that links carry to their to "
            "end.");
  }
  for (const char* name : {"get_flows_mat", "get_flows2d"}) {
    cls.def(name, &L::get_flows2d, py::arg("Sbus"), py::arg("P_hvdc") = py::none(), py::arg("P_vsc") = py::none(),
            "The same for each row.");
  }
  // The matrices are bound as properties, but reading one calls a method, and the first read of
  // PTDF or LODF may take long on a large grid. logger is handed out by reference: Python sees the
  // one inside the analysis, and reference_internal keeps the analysis alive as long as that
  // object is in use.
  cls.def("get_transfer_limits", &L::get_transfer_limits, py::arg("flows"), py::arg("rates"),
          "For each branch the largest change of the power at a single bus that fills it up to its rate (MW), positive "
          "where more is fed in.")
      .def("get_injections", &L::get_injections, py::arg("flows"),
           "The powers at the buses whose flows come closest to the given ones (MW).")
      .def("get_reverse_injections_2d", &L::get_reverse_injections_2d, py::arg("flows"), "The same for each row.")
      .def("get_corrected_injections", &L::get_corrected_injections, py::arg("P"),
           "The powers, balanced by the buses that share the slack (MW).")
      .def("get_corrected_injections2d", &L::get_corrected_injections2d, py::arg("P"), "The same for each row.")
      .def_property_readonly("PTDF", &L::PTDF, "Flow on each branch per MW fed into each bus, and taken at the slack.")
      .def_property_readonly("LODF", &L::LODF, "Change of each flow per MW that each branch carried before its outage.")
      .def_property_readonly("HvdcDF", &L::HvdcDF,
                             "Flow on each branch per MW that each HVDC line carries to its to end.")
      .def_property_readonly("HvdcODF", &L::HvdcODF,
                             "Change of each flow per MW that the link carried before its outage.")
      .def_property_readonly("VscDF", &L::VscDF,
                             "Flow on each branch per MW that each converter carries from its DC to its AC side.")
      .def_property_readonly("VscODF", &L::VscODF,
                             "Change of each flow per MW that the link carried before its outage.")
      .def_property_readonly("logger", &L::logger, py::return_value_policy::reference_internal,
                             "What is to say of islands that could not be analysed.");
}

// The analysis stores the rows of each group, that is positions in time_indices, while Python gets
// the time indices themselves. With time_indices 4, 7, 9 and the groups 4 with rows 0 and 2 and 7
// with row 1, the result is 4: [4, 9] and 7: [7]. It is made anew on each read, so changing it
// leaves the analysis as it was.
std::map<std::uint64_t, std::vector<std::uint64_t>> steps_by_representative(const LinearAnalysisTs& analysis) {
  std::map<std::uint64_t, std::vector<std::uint64_t>> steps;
  for (const auto& [t, group] : analysis.groups) {
    // The entry for t comes into being with its first row, so a group without rows would not
    // appear in the result.
    for (const auto row : group.rows) steps[t].push_back(analysis.time_indices[row]);
  }
  return steps;
}

void bind_analysis_ts(py::module_& m) {
  using T = LinearAnalysisTs;
  py::class_<T> cls(m, "LinearAnalysisTs", R"(Linear sensitivities over time.

Time steps with the same branches in service share one analysis. Arrays have a row for each analysed time index.)");
  // Methods that take t_idx want a time index of the grid, not a row of the arrays. If the steps
  // 4, 7 and 9 were analysed, the last row of the flows belongs to t_idx 9. time_indices
  // translates from row to time index, and mapping tells which step's analysis stands behind it.
  cls.def("get_linear_analysis_at", &T::get_linear_analysis_at, py::arg("t_idx"), "The analysis of a time index.")
      .def("get_multiple_contingencies_at", &T::get_multiple_contingencies_at, py::arg("t_idx"),
           "The contingencies of a time index, with their factors.")
      .def("get_flows_at", &T::get_flows_at, py::arg("t_idx"), py::arg("P"),
           "The flow on each branch at a time index (MW), given the powers that enter the buses.")
      .def("get_branch_flow_ts", &T::get_branch_flow_ts, py::arg("branch_idx"), py::arg("bus_idx"), py::arg("P"),
           "What the power at a bus, over time, adds to the flow on a branch (MW).")
      .def("get_flows_ts", &T::get_flows_ts, py::arg("P"),
           "The flow on each branch (MW), given the powers that enter the buses.")
      .def("get_reverse_injections_ts", &T::get_reverse_injections_ts, py::arg("flows_ts"),
           "The powers at the buses whose flows come closest to the given ones (MW).")
      .def("get_corrected_injections_ts", &T::get_corrected_injections_ts, py::arg("P_ts"),
           "The powers, balanced by the buses that share the slack (MW).")
      .def("get_hvdc_flows_ts", &T::get_hvdc_flows_ts, py::arg("Pdc_hvdc_ts"),
           "What the transfers of the HVDC lines add to the flow on each branch (MW).")
      .def_readonly("time_indices", &T::time_indices, "Positions of the analysed time steps.")
      .def_readonly("mapping", &T::mapping, "For each time index the one whose analysis it uses.")
      .def_readonly("representative_time_indices", &T::representative_time_indices,
                    "The time indices that have an analysis of their own.")
      .def_property_readonly("groups", &steps_by_representative, "For each of those the time indices that use it.")
      .def_readonly("nbr", &T::nbr, "Number of branches.")
      .def_readonly("nbus", &T::nbus, "Number of buses.")
      .def_property_readonly("nt", &T::nt, "Number of analysed time indices.");
  const std::string doc =
      constructor_doc(cls, "Analyse a grid. Without `time_indices` these are all of its time steps.",
                      {{"grid", "The grid."},
                       distributed_slack_text,
                       correct_values_text,
                       {"time_indices"},
                       {"contingency_groups_used", "The contingency groups. Empty: those of the grid."},
                       {"ptdf_threshold", "PTDF up to this size are left out of the factors of contingencies."},
                       {"lodf_threshold", "LODF up to this size are left out of them."},
                       {"compute_multi_contingencies", "Find the factors of contingencies too."},
                       as_setpoint_text});
  // The arguments are flat in Python, although the C++ constructor takes all but the grid as one
  // group of settings. An empty list stands for the default in both lists: all time steps, and the
  // grid's own contingency groups.
  cls.def(py::init([](const MultiCircuit& grid, bool distributed_slack, bool correct_values,
                      const std::vector<std::uint64_t>& time_indices, const Groups& groups, double ptdf_threshold,
                      double lodf_threshold, bool compute_multi_contingencies, bool converters_as_setpoint) {
            // The settings are filled by position. The two thresholds are neighbours of the same
            // type, and so are the first two flags, so a swap would compile and quietly change the
            // results.
            return T(grid, {distributed_slack, correct_values, time_indices, groups, ptdf_threshold, lodf_threshold,
                            compute_multi_contingencies, converters_as_setpoint});
          }),
          py::arg("grid"), py::arg("distributed_slack") = false, py::arg("correct_values") = false,
          py::arg("time_indices") = std::vector<std::uint64_t>(), py::arg("contingency_groups_used") = Groups(),
          py::arg("ptdf_threshold") = 1e-4, py::arg("lodf_threshold") = 1e-4,
          py::arg("compute_multi_contingencies") = true, py::arg("converters_as_setpoint") = false, doc.c_str());
}

}  // namespace

// pybind11 writes the signatures for help when it defines a method, and shows the C++ name of a
// class that it doesn't know yet. So LinearAnalysis comes before the classes that work with it,
// and LinearAnalysisTs, which hands out analyses and contingencies, comes last.
void bind_linear_analysis(py::module_& m) {
  bind_linear_options(m);
  bind_analysis(m);
  bind_multi_contingency(m);
  bind_contingency_indices(m);
  bind_multi_contingencies(m);
  bind_analysis_ts(m);
}

}  // namespace zelk
