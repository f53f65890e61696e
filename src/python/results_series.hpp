#pragma once

#include <pybind11/numpy.h>

#include <algorithm>

#include "engine/core/results.hpp"
#include "engine/simulations/results/series.hpp"
#include "python/bind.hpp"

namespace zelk {

/// What the columns of a series stand for.
inline const char* an_element(std::size_t CircuitSizes::* family) {
  const MultiCircuit grid(1, "", "", 100.0, 50.0);
  return find_family(device_families(grid), family).one;
}

// Arguments of constructors of results.
inline constexpr ArgumentText nbus_text{"nbus", "Number of buses."};
inline constexpr ArgumentText nbr_text{"nbr", "Number of branches, all kinds together."};
inline constexpr ArgumentText nhvdc_text{"nhvdc", "Number of HVDC lines."};
inline constexpr ArgumentText nvsc_text{"nvsc", "Number of converters."};

/// Binds the constructor of results without values. The names of its last arguments differ.
template <typename Class, typename TimeArray, typename Clustering>
void def_empty_results(Class& cls, const TimeArray& time_array, const Clustering& clustering_results) {
  using Results = typename Class::type;
  const auto construct = [](std::size_t nbus, std::size_t nbr, std::size_t nhvdc, std::size_t nvsc, std::size_t ngen,
                            std::size_t nbatt, std::size_t nsh, const arma::vec& time_array,
                            const std::optional<ClusteringResults>& clustering_results) {
    const CircuitSizes sizes{
        .nbus = nbus, .nbr = nbr, .nhvdc = nhvdc, .nvsc = nvsc, .ngen = ngen, .nbatt = nbatt, .nshunt = nsh};
    return Results(sizes, time_array, clustering_results);
  };
  const std::string doc = constructor_doc(cls, "Results of zeros.",
                                          {nbus_text,
                                           nbr_text,
                                           nhvdc_text,
                                           nvsc_text,
                                           {"ngen", "Number of generators."},
                                           {"nbatt", "Number of batteries."},
                                           {"nsh", "Number of shunts, controllable ones too."},
                                           {time_array.name, "time_array"},
                                           {clustering_results.name, "clustering_results"}});
  cls.def(py::init(construct), py::arg("nbus"), py::arg("nbr"), py::arg("nhvdc"), py::arg("nvsc"), py::arg("ngen"),
          py::arg("nbatt"), py::arg("nsh"), time_array, clustering_results, doc.c_str());
}

template <typename Series>
std::string series_doc(const Series& series) {
  return std::string(series.doc) + "\n\nOne row a time step, one column " + an_element(series.family) +
         ". Each reading copies the array: take it out of loops.";
}

/// An array with one row a time step, in one copy.
template <typename Value>
py::array_t<Value> rows_of_steps(const arma::Mat<Value>& series) {
  py::array_t<Value> rows({series.n_cols, series.n_rows});
  std::copy_n(series.memptr(), series.n_elem, rows.mutable_data());
  return rows;
}

/// The same for a series of these results. Where they know which steps were set, the others take no memory there
/// either.
template <typename Results, typename Value>
py::array_t<Value> read_series(const Results& results, const arma::Mat<Value>& series) {
  if constexpr (requires { results.is_set(0); }) {
    const auto shape = py::make_tuple(series.n_cols, series.n_rows);
    py::array_t<Value> rows = py::module_::import("numpy").attr("zeros")(shape, py::dtype::of<Value>());
    for (arma::uword t = 0; t < series.n_cols; ++t) {
      if (results.is_set(t)) std::copy_n(series.colptr(t), series.n_rows, rows.mutable_data() + t * series.n_rows);
    }
    return rows;
  } else {
    return rows_of_steps(series);
  }
}

/// Binds a series of results under a name.
template <typename Class, typename Series>
void def_result(Class& cls, const char* name, const Series& series) {
  using Results = typename Class::type;
  cls.def_property_readonly(
      name, [matrix = series.matrix](const Results& results) { return read_series(results, results.*matrix); },
      series_doc(series).c_str());
}

/// Binds every series that the results name.
template <typename Class>
void def_results(Class& cls) {
  for_each_series<typename Class::type>([&](const auto& series) { def_result(cls, series.name, series); });
}

}  // namespace zelk
