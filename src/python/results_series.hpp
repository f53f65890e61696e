#pragma once

#include <pybind11/numpy.h>

#include "engine/simulations/results/series.hpp"
#include "python/bind.hpp"

namespace zelk {

/// Binds a series of results under a name: an array with one row a time step, in one copy.
template <typename Class, typename Series>
void def_result(Class& cls, const char* name, const Series& series) {
  using Results = typename Class::type;
  cls.def_property_readonly(
      name,
      [matrix = series.matrix](const Results& results) {
        const auto& values = results.*matrix;
        using Value = typename std::remove_cvref_t<decltype(values)>::elem_type;
        return py::array_t<Value>({values.n_cols, values.n_rows}, values.memptr());
      },
      series.doc);
}

/// Binds every series that the results name.
template <typename Class>
void def_results(Class& cls) {
  for_each_series<typename Class::type>([&](const auto& series) { def_result(cls, series.name, series); });
}

}  // namespace zelk
