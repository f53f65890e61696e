/*
 * Binds the base classes of study settings and study results, and the record of time steps that
 * stand for a longer series. The record comes before the results, which take one as an optional
 * argument. In both, the properties are bound first and the constructor last, because its help is
 * built from the class and the property names.
 */
#include "engine/core/results.hpp"

#include "engine/simulations/options_template.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"

namespace zelk {

void bind_results(py::module_& m) {
  // pybind11 looks up the base while it creates the class, so EditableDevice has to be registered
  // before this runs.
  device_class<OptionsTemplate, EditableDevice>(m, "OptionsTemplate", "Base of the settings of studies.")
      .def(py::init<std::string>(), py::arg("name"),
           "Constructor for OptionsTemplate.\n\n:param name: The name of the options template.");

  using C = ClusteringResults;
  py::class_<C> clustering(m, "ClusteringResults", py::module_local(),
                           "Time steps that stand for all of a series, each for a share of them. Studies store it with "
                           "their results.");
  // The probabilities are weights: if two chosen steps stand for 6 and 2 of 8 steps, they have
  // 0.75 and 0.25.
  clustering.def_readonly("time_array", &C::time_array, "Time stamps of the chosen steps.")
      .def_readonly("time_indices", &C::time_indices, "Positions of the chosen steps.")
      .def_readonly("original_sample_idx", &C::original_sample_idx, "Numbers of the steps before the reduction.")
      .def_readonly("sampled_probabilities", &C::sampled_probabilities, "Share of each chosen step (0-1).");
  const std::string doc_of_clustering =
      constructor_doc(clustering, "Constructor for ClusteringResults.",
                      {{"time_array"}, {"time_indices"}, {"original_sample_idx"}, {"sampled_probabilities"}});
  // pybind11 copies the help text, so the string may end with this function.
  clustering.def(py::init<std::vector<std::uint64_t>, arma::ivec, arma::ivec, arma::vec>(), py::arg("time_array"),
                 py::arg("time_indices"), py::arg("original_sample_idx"), py::arg("sampled_probabilities"),
                 doc_of_clustering.c_str());

  using R = ResultsTemplate;
  py::class_<R> results(m, "ResultsTemplate", py::module_local(), "Base of the results of studies.");
  // Python can't assign these fields, yet toc changes elapsed. It measures from tic, so call tic
  // first.
  results.def_readonly("name", &R::name, "Name of the study.")
      .def_readonly("time_array", &R::time_array, "Time stamp of each step (Unix seconds).")
      .def_readonly("study_results_type", &R::study_results_type, "Kind of the study.")
      .def_readonly("clustering_results", &R::clustering_results,
                    "The ClusteringResults that the study was given, None if it had none.")
      .def_readonly("logger", &R::logger,
                    "What the study has to say: the entries of the logger it was given, then its own.")
      .def_readonly("elapsed", &R::elapsed, "Time that the study took (s).")
      .def("tic", &R::tic, "Start the clock.")
      .def("toc", &R::toc, "Set `elapsed` to the time since `tic`.");
  const std::string doc_of_results =
      constructor_doc(results, "Constructor for ResultsTemplate.",
                      {{"name"}, {"time_array"}, {"study_results_type"}, {"clustering_results"}});
  // py::arg labels arguments by position only: labels in another order than the C++ types would
  // still compile.
  results.def(py::init<std::string, arma::vec, StudyResultsType, std::optional<C>>(), py::arg("name"),
              py::arg("time_array"), py::arg("study_results_type"), py::arg("clustering_results") = py::none(),
              doc_of_results.c_str());
}

}  // namespace zelk
