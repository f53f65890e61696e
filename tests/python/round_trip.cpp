/*
 * Builds a Python module whose functions take an array into an Armadillo type and hand it straight
 * back, so that a caller sees the conversions of both directions.
 */
#include "python/arrays.hpp"

namespace {

template <typename Array>
void def_round_trip(py::module_& m, const char* name) {
  m.def(name, [](const Array& array) { return array; });
}

}  // namespace

PYBIND11_MODULE(round_trip, m) {
  def_round_trip<arma::vec>(m, "column");
  def_round_trip<arma::Col<int>>(m, "int_column");
  def_round_trip<arma::ivec>(m, "long_column");
  def_round_trip<arma::uvec>(m, "unsigned_column");
  def_round_trip<arma::cx_vec>(m, "complex_column");
  def_round_trip<arma::mat>(m, "matrix");
  def_round_trip<arma::cx_mat>(m, "complex_matrix");
  def_round_trip<arma::sp_mat>(m, "sparse");
  def_round_trip<arma::SpMat<int>>(m, "int_sparse");
  def_round_trip<arma::sp_cx_mat>(m, "complex_sparse");
  // Only goes out to Python; with two rows and three columns, a transposed result shows in its
  // shape.
  m.def("unsigned_matrix", [] { return arma::umat{{1, 2, 3}, {4, 5, 6}}; });
}
