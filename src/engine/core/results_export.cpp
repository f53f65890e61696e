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
    check_matrix_size(time, devices, arma::SizeMat(values.n_cols, values.n_rows));
  } catch (const std::exception&) {
    rethrow_with_note("in the series " + name);
  }
  ZipEntry& entry = entries.emplace_back("results/" + name + ".csv");
  entry.parts.push_back([&] { return make_csv_header("time", devices); });
  constexpr arma::uword values_per_part = 1 << 14;  // a few milliseconds of work
  const arma::uword steps = std::max<arma::uword>(1, values_per_part / devices.size());
  for (arma::uword first = 0; first < time.n_elem; first += steps) {
    const arma::span part_of_time(first, std::min(first + steps, time.n_elem) - 1);
    entry.parts.push_back([&, part, part_of_time] {
      return make_csv_rows(time(part_of_time), part(values.cols(part_of_time.a, part_of_time.b)).t());
    });
  }
}

template <typename Column>
void add_column(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time, const Column& values) {
  if (values.empty()) return;
  try {
    entries.push_back(
        {"results/" + name + ".csv", {[text = make_vector_csv("time", time, name, values)] { return text; }}});
  } catch (const std::exception&) {
    rethrow_with_note("in the series " + name);
  }
}

}  // namespace

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::mat& values) {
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
  add_column(entries, name, time, values);
}

void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const arma::uvec& values) {
  add_column(entries, name, time, values);
}

}  // namespace zelk
