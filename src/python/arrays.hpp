#pragma once

// Armadillo vectors and matrices cross into Python as new NumPy arrays, sparse matrices as SciPy's csc_matrix, and back
// again. Every crossing copies: neither side ever refers to the other's memory. Each binding file whose signatures hold
// such a type includes this header.

#include <pybind11/numpy.h>

#include <armadillo>

#include "python/bind.hpp"

namespace zelk {

template <typename T>
py::object to_python(const arma::Col<T>& column);
template <typename T>
py::object to_python(const arma::Mat<T>& matrix);
template <typename T>
py::object to_python(const arma::SpMat<T>& matrix);

// False when the object does not convert. With `convert` anything that NumPy or SciPy casts will do, else only an array
// of the same element type.
template <typename T>
bool from_python(py::handle source, bool convert, arma::Col<T>& column);
template <typename T>
bool from_python(py::handle source, bool convert, arma::Mat<T>& matrix);
template <typename T>
bool from_python(py::handle source, bool convert, arma::SpMat<T>& matrix);

template <typename Array, typename Name>
struct ArrayCaster {
  PYBIND11_TYPE_CASTER(Array, Name::value);
  bool load(py::handle source, bool convert) { return from_python(source, convert, value); }
  static py::handle cast(const Array& array, py::return_value_policy, py::handle) { return to_python(array).release(); }
};

/// Anything that NumPy makes an array of is taken, an array is given.
template <typename T>
struct DenseName {
  static constexpr auto value = py::detail::io_name("numpy.typing.ArrayLike", "numpy.typing.NDArray[") +
                                py::detail::io_name("", py::detail::npy_format_descriptor<T>::name.text) +
                                py::detail::io_name("", "]");
};
struct SparseName {
  static constexpr auto value = py::detail::const_name("scipy.sparse.csc_matrix");
};

}  // namespace zelk

namespace pybind11::detail {

template <typename T>
struct type_caster<arma::Col<T>> : zelk::ArrayCaster<arma::Col<T>, zelk::DenseName<T>> {};
template <typename T>
struct type_caster<arma::Mat<T>> : zelk::ArrayCaster<arma::Mat<T>, zelk::DenseName<T>> {};
template <typename T>
struct type_caster<arma::SpMat<T>> : zelk::ArrayCaster<arma::SpMat<T>, zelk::SparseName> {};

}  // namespace pybind11::detail
