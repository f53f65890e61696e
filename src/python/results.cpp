#include "engine/core/results.hpp"

#include "engine/simulations/options_template.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

void bind_results(py::module_& m) {
  device_class<OptionsTemplate, EditableDevice>(m, "OptionsTemplate")
      .def(py::init<std::string>(), py::arg("name"),
           "Constructor for OptionsTemplate.\n\n:param name: The name of the options template.");

  py::class_<ClusteringResults>(m, "ClusteringResults", py::module_local())
      .def(py::init<std::vector<std::uint64_t>, arma::ivec, arma::ivec, arma::vec>(), py::arg("time_array"),
           py::arg("time_indices"), py::arg("original_sample_idx"), py::arg("sampled_probabilities"))
      .def_readonly("time_array", &ClusteringResults::time_array)
      .def_readonly("time_indices", &ClusteringResults::time_indices)
      .def_readonly("original_sample_idx", &ClusteringResults::original_sample_idx)
      .def_readonly("sampled_probabilities", &ClusteringResults::sampled_probabilities);

  py::class_<ResultsTemplate>(m, "ResultsTemplate", py::module_local())
      .def(py::init<std::string, arma::vec, StudyResultsType, std::optional<ClusteringResults>>(), py::arg("name"),
           py::arg("time_array"), py::arg("study_results_type"), py::arg("clustering_results") = py::none())
      .def_readonly("name", &ResultsTemplate::name)
      .def_readonly("time_array", &ResultsTemplate::time_array)
      .def_readonly("study_results_type", &ResultsTemplate::study_results_type)
      .def_readonly("clustering_results", &ResultsTemplate::clustering_results)
      .def_readonly("logger", &ResultsTemplate::logger,
                    "What the study has to say: the entries of the logger it was given, then its own.")
      .def_readonly("elapsed", &ResultsTemplate::elapsed)
      .def("tic", &ResultsTemplate::tic)
      .def("toc", &ResultsTemplate::toc);
}

}  // namespace zelk
