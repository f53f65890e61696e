/*
 * Turns the values of a study into CSV entries for an archive. The matrix overloads all go through
 * one template, which checks the sizes at once and cuts the file into closures that each make a
 * range of lines later, possibly on several threads. The closures of one entry stand in the order
 * of their lines, so joining their texts gives the file. Vectors are short enough for one part,
 * whose text is made on the spot.
 */
#include "engine/core/results_export.hpp"

#include <algorithm>

#include "engine/core/csv.hpp"
#include "engine/core/notes.hpp"

namespace zelk {

namespace {

/// Adds the real matrix that `part` makes of the values.
template <typename Matrix, typename Part>
void add_matrix(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                const std::vector<std::string>& devices, const Matrix& values, Part part) {
  if (devices.empty()) return;
  try {
    // Rows and columns are swapped because the file has a line for each time step, while the
    // matrix has a column for it.
    check_matrix_size(time, devices, arma::SizeMat(values.n_cols, values.n_rows));
  } catch (const std::exception&) {
    rethrow_with_note("in the series " + name);
  }
  ZipEntry& entry = entries.emplace_back("results/" + name + ".csv");
  constexpr arma::uword values_per_part = 1 << 14;  // a few milliseconds of work, which are worth a thread
  const arma::uword lines_per_part = std::max<arma::uword>(1, values_per_part / devices.size());
  const arma::uword lines = 1 + time.n_elem;  // the header is the first
  for (arma::uword first = 0; first < lines; first += lines_per_part) {
    // The bounds and `part` are copied because they end with this call; time, devices and values
    // stay references to the caller's objects.
    entry.parts.push_back([&, part, first, end = std::min(first + lines_per_part, lines)] {
      std::string text = first == 0 ? make_csv_header("time", devices) : "";
      const arma::uword first_row = std::max<arma::uword>(first, 1);
      // Happens when the header is alone in its part: without time steps, or with so many devices
      // that a part has one line. The span below would then run from 0 to end - 2, which wraps
      // around.
      if (first_row == end) return text;
      const arma::span steps(first_row - 1, end - 2);
      return text + make_csv_rows(time(steps), part(values.cols(steps.a, steps.b)).t());
    });
  }
}

}  // namespace

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::mat& values) {
  // The reference is to the temporary made from the columns, which lives until the whole
  // expression in the closure is done.
  add_matrix(entries, name, time, devices, values, [](const arma::mat& m) -> const arma::mat& { return m; });
}

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::umat& values) {
  add_matrix(entries, name, time, devices, values,
             [](const arma::umat& m) { return arma::conv_to<arma::mat>::from(m); });
}

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::cx_mat& values) {
  add_matrix(entries, name + "_r", time, devices, values,
             [](const arma::cx_mat& m) { return arma::mat(arma::real(m)); });
  add_matrix(entries, name + "_i", time, devices, values,
             [](const arma::cx_mat& m) { return arma::mat(arma::imag(m)); });
}

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const arma::vec& values) {
  if (values.empty()) return;
  try {
    // The closure owns the finished text, so neither vector is needed after the call. The overload
    // for unsigned numbers relies on this, as its converted vector is a temporary.
    entries.push_back(
        {"results/" + name + ".csv", {[text = make_vector_csv("time", time, name, values)] { return text; }}});
  } catch (const std::exception&) {
    rethrow_with_note("in the series " + name);
  }
}

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const arma::uvec& values) {
  add_results(entries, name, time, arma::conv_to<arma::vec>::from(values));
}

}  // namespace zelk
