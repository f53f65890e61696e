#pragma once

#include <pybind11/numpy.h>

#include "engine/simulations/results/series.hpp"
#include "python/bind.hpp"

namespace zelk {

/// What the columns of a series stand for.
inline const char* an_element(std::size_t CircuitSizes::* family) {
  using C = CircuitSizes;
  if (family == &C::nbr) {
    return "a branch: lines, DC lines, transformers, windings, UPFCs, series reactances and switches, each kind in the "
           "order of the grid's list";
  }
  if (family == &C::nhvdc) return "an HVDC line";
  if (family == &C::nvsc) return "a converter";
  if (family == &C::ngen) return "a generator";
  if (family == &C::nbatt) return "a battery";
  if (family == &C::nshunt) return "a shunt, the controllable ones last";
  return "a bus";
}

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
      (std::string(series.doc) + "\n\nOne row a time step, one column " + an_element(series.family) + ".").c_str());
}

/// Binds every series that the results name.
template <typename Class>
void def_results(Class& cls) {
  for_each_series<typename Class::type>([&](const auto& series) { def_result(cls, series.name, series); });
}

}  // namespace zelk
