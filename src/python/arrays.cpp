/*
 * Converts Armadillo's columns, matrices and sparse matrices to NumPy arrays or SciPy's csc_matrix
 * and back. The elements are copied both ways, so neither side depends on the other's memory.
 * Reading returns false when the source is of no suitable kind, and throws when it is but its
 * shape or contents don't fit. The sparse version reads its three arrays through the one for
 * columns.
 */
#include "python/arrays.hpp"

#include <algorithm>
#include <optional>

namespace zelk {

namespace {

/// An array of T in the column-major order of Armadillo. NumPy is imported when the first one is made.
template <typename T>
using Elements = py::array_t<T, py::array::f_style | py::array::forcecast>;

// `shape` decides how many elements are read from `first`, so it must not ask for more than there
// are. A shape of {2, 3} copies 6, column by column.
template <typename T>
Elements<T> copy_elements(const T* first, std::vector<py::ssize_t> shape) {
  Elements<T> array(std::move(shape));
  std::copy_n(first, array.size(), array.mutable_data());
  return array;
}

template <typename T>
std::optional<Elements<T>> read_elements(py::handle source, bool convert, py::ssize_t most_dimensions) {
  // NumPy would make a NaN of None, and read a number from a text.
  if (!source || source.is_none() || py::isinstance<py::str>(source) || py::isinstance<py::bytes>(source)) {
    return std::nullopt;
  }
  // Without `convert` only an array that already has elements of T is taken, in whatever memory
  // order; `ensure` then brings it into column-major order.
  if (!convert && !py::array_t<T, 0>::check_(source)) return std::nullopt;
  // A failed conversion comes back as an empty handle with the Python error cleared, which the
  // next line turns into nullopt.
  auto array = Elements<T>::ensure(source);
  if (!array) return std::nullopt;
  if (array.ndim() > most_dimensions) throw std::runtime_error("Incompatible buffer dimensions");
  return array;
}

// Converts whatever number type the attribute has, since SciPy often keeps its indices as 32-bit
// integers where arma::uword is wanted here.
template <typename T>
arma::Col<T> attribute_column(const py::object& object, const char* name) {
  arma::Col<T> column;
  if (!from_python(object.attr(name), true, column)) {
    throw std::runtime_error(std::string("The sparse matrix has no numbers in its ") + name);
  }
  return column;
}

}  // namespace

template <typename T>
py::object to_python(const arma::Col<T>& column) {
  return copy_elements(column.memptr(), {py::ssize_t(column.n_elem)});
}

template <typename T>
py::object to_python(const arma::Mat<T>& matrix) {
  return copy_elements(matrix.memptr(), {py::ssize_t(matrix.n_rows), py::ssize_t(matrix.n_cols)});
}

template <typename T>
bool from_python(py::handle source, bool convert, arma::Col<T>& column) {
  const auto array = read_elements<T>(source, convert, 1);
  if (!array) return false;
  // The constructor from a const pointer copies, so `column` can outlive `array`. A single number
  // has no dimensions but a size of 1, and gives one element.
  column = arma::Col<T>(array->data(), arma::uword(array->size()));
  return true;
}

template <typename T>
bool from_python(py::handle source, bool convert, arma::Mat<T>& matrix) {
  const auto array = read_elements<T>(source, convert, 2);
  if (!array) return false;
  // A missing axis counts as 1: an array of 5 numbers becomes a 5 x 1 matrix.
  const auto extent = [&](py::ssize_t axis) { return axis < array->ndim() ? arma::uword(array->shape(axis)) : 1; };
  matrix = arma::Mat<T>(array->data(), extent(0), extent(1));
  return true;
}

template <typename T>
py::object to_python(const arma::SpMat<T>& matrix) {
  // Armadillo can hold recent element writes in a cache; without this the three arrays read below
  // could be out of date.
  matrix.sync();
  const py::ssize_t n = py::ssize_t(matrix.n_nonzero);
  // csc_matrix takes the values, row indices and column starts, then the shape. There is one more
  // start than columns: two columns with 2 and 1 entries give 0, 2, 3.
  return py::module_::import("scipy.sparse")
      .attr("csc_matrix")(py::make_tuple(copy_elements(matrix.values, {n}), copy_elements(matrix.row_indices, {n}),
                                         copy_elements(matrix.col_ptrs, {py::ssize_t(matrix.n_cols) + 1})),
                          py::make_tuple(matrix.n_rows, matrix.n_cols));
}

// SciPy neither checks the three arrays of a csc_matrix nor keeps them sorted and free of duplicates, as the engine's
// matrices are: the entries are taken one by one, sorted and summed.
template <typename T>
bool from_python(py::handle source, bool /*convert*/, arma::SpMat<T>& matrix) {
  if (!source || source.is_none()) return false;
  const py::object csc_matrix = py::module_::import("scipy.sparse").attr("csc_matrix");
  py::object sparse = py::reinterpret_borrow<py::object>(source);
  // Anything but a plain csc_matrix, such as a dense array or another sparse format, goes through
  // its constructor; what that refuses counts as no match rather than an error.
  if (!py::type::of(source).is(csc_matrix)) {
    try {
      sparse = csc_matrix(source);
    } catch (py::error_already_set&) {
      return false;
    }
  }
  const auto values = attribute_column<T>(sparse, "data");
  const auto rows = attribute_column<arma::uword>(sparse, "indices");
  const auto column_starts = attribute_column<arma::uword>(sparse, "indptr");
  const auto [n_rows, n_cols] = sparse.attr("shape").cast<std::pair<arma::uword, arma::uword>>();

  // The length is compared first, so that front() and back() have an element to read. Entries
  // beyond the last start are allowed and left out below.
  const bool well_formed = column_starts.n_elem == n_cols + 1 && column_starts.front() == 0 &&
                           std::is_sorted(column_starts.begin(), column_starts.end()) &&
                           column_starts.back() <= std::min(values.n_elem, rows.n_elem);
  if (!well_formed) throw std::runtime_error("The column pointers of the sparse matrix do not fit its entries");
  const arma::uword n = column_starts.back();
  // A negative index has become a huge one in the conversion to unsigned, so this check catches it
  // as well.
  if (std::any_of(rows.begin(), rows.begin() + n, [&](arma::uword row) { return row >= n_rows; })) {
    throw std::runtime_error("The sparse matrix has a row index beyond its rows");
  }

  // Spreads the column starts into one (row, column) pair per entry: starts of 0, 2, 3 put entries
  // 0 and 1 in column 0 and entry 2 in column 1.
  arma::umat locations(2, n);
  for (arma::uword column = 0; column < n_cols; ++column) {
    for (arma::uword k = column_starts[column]; k < column_starts[column + 1]; ++k) {
      locations(0, k) = rows[k];
      locations(1, k) = column;
    }
  }
  // The leading `true` makes the constructor add up entries at the same place; sorting is its
  // default.
  matrix = arma::SpMat<T>(true, locations, values.head(n), n_rows, n_cols);
  return true;
}

// The templates have their bodies here, so other files can link only to the types instantiated
// below; a new type needs a line of its own.
#define CROSS_BOTH_WAYS(Array)                         \
  template py::object to_python<>(const Array& array); \
  template bool from_python<>(py::handle source, bool convert, Array& array);

CROSS_BOTH_WAYS(arma::Col<double>)
CROSS_BOTH_WAYS(arma::Col<int>)
CROSS_BOTH_WAYS(arma::Col<arma::sword>)
CROSS_BOTH_WAYS(arma::Col<arma::uword>)
CROSS_BOTH_WAYS(arma::Col<arma::cx_double>)
CROSS_BOTH_WAYS(arma::Mat<double>)
CROSS_BOTH_WAYS(arma::Mat<arma::uword>)
CROSS_BOTH_WAYS(arma::Mat<arma::cx_double>)
CROSS_BOTH_WAYS(arma::SpMat<double>)
CROSS_BOTH_WAYS(arma::SpMat<int>)
CROSS_BOTH_WAYS(arma::SpMat<arma::cx_double>)

}  // namespace zelk
