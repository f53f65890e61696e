#include "engine/core/results.hpp"

#include "engine/simulations/options_template.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

void bind_results(py::module_& m) {
  device_class<OptionsTemplate, EditableDevice>(m, "OptionsTemplate", "Base of the settings of studies.")
      .def(py::init<std::string>(), py::arg("name"),
           "Constructor for OptionsTemplate.\n\n:param name: The name of the options template.");

  py::class_<ClusteringResults>(m, "ClusteringResults", py::module_local(),
                                "Time steps that stand for all of a series, each for a share of them.")
      .def(py::init<std::vector<std::uint64_t>, arma::ivec, arma::ivec, arma::vec>(), py::arg("time_array"),
           py::arg("time_indices"), py::arg("original_sample_idx"), py::arg("sampled_probabilities"),
           "Constructor for ClusteringResults.\n\n:param time_array: Time stamps of the chosen steps.\n:param "
           "time_indices: The chosen steps.\n:param original_sample_idx: Numbers of the steps before the "
           "reduction.\n:param sampled_probabilities: Share of each chosen step (0-1).")
      .def_readonly("time_array", &ClusteringResults::time_array, "Time stamps of the chosen steps.")
      .def_readonly("time_indices", &ClusteringResults::time_indices, "The chosen steps.")
      .def_readonly("original_sample_idx", &ClusteringResults::original_sample_idx,
                    "Numbers of the steps before the reduction.")
      .def_readonly("sampled_probabilities", &ClusteringResults::sampled_probabilities,
                    "Share of each chosen step (0-1).");

  py::class_<ResultsTemplate>(m, "ResultsTemplate", py::module_local(), "Base of the results of studies.")
      .def(py::init<std::string, arma::vec, StudyResultsType, std::optional<ClusteringResults>>(), py::arg("name"),
           py::arg("time_array"), py::arg("study_results_type"), py::arg("clustering_results") = py::none(),
           "Constructor for ResultsTemplate.\n\n:param name: Name of the study.\n:param time_array: Time "
           "stamps.\n:param "
           "study_results_type: Kind of the study.\n:param clustering_results: Selection of time steps, if any.")
      .def_readonly("name", &ResultsTemplate::name, "Name of the study.")
      .def_readonly("time_array", &ResultsTemplate::time_array, "Time stamp of each step.")
      .def_readonly("study_results_type", &ResultsTemplate::study_results_type, "Kind of the study.")
      .def_readonly("clustering_results", &ResultsTemplate::clustering_results, "Selection of time steps, if any.")
      .def_readonly("logger", &ResultsTemplate::logger,
                    "What the study has to say: the entries of the logger it was given, then its own.")
      .def_readonly("elapsed", &ResultsTemplate::elapsed, "Time that the study took (s).")
      .def("tic", &ResultsTemplate::tic, "Start the clock.")
      .def("toc", &ResultsTemplate::toc, "Set `elapsed` to the time since `tic`.");
}

}  // namespace zelk
