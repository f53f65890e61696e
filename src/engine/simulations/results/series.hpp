#pragma once

// The series of a study's results: quantities of the devices of a family over time. The results name each of them once,
// in the list that their static `series()` returns; storage, exports and Python walk it.
//
// A matrix holds one column a time step, so that a step is written as one piece and worker threads never share a cache
// line. Files and Python see it the other way round, one row a time step.

#include <format>
#include <stdexcept>
#include <tuple>
#include <type_traits>
#include <vector>

#include "engine/simulations/results/device_families.hpp"

namespace zelk {

/// A study that finds out all about a step at once, as a `Step`, says where the values stand there.
template <typename Results, typename Matrix, typename Step = Results, typename Column = Matrix>
struct Series {
  const char* name;
  const char* file;  // without its ending
  Matrix Results::* matrix;
  std::size_t CircuitSizes::* family;
  const char* doc;
  Column Step::* of_step = nullptr;
};

/// Calls f with every series of a class of results.
template <typename Results, typename F>
constexpr void for_each_series(F&& f) {
  std::apply([&](const auto&... series) { (f(series), ...); }, Results::series());
}

/// Gives every matrix its size. All values are zero, but for the steps `to_be_stored`: there they are undefined until
/// `store_step`, so that the threads of a study touch that memory and not the one that starts them.
template <typename Results>
void size_series(Results& results, const CircuitSizes& sizes, std::size_t steps,
                 const std::vector<std::uint64_t>& to_be_stored = {}) {
  std::vector<bool> is_stored(steps);
  for (const std::uint64_t t : to_be_stored) {
    if (t < steps) is_stored[t] = true;
  }
  for_each_series<Results>([&](const auto& series) {
    auto& matrix = results.*series.matrix;
    matrix.set_size(sizes.*series.family, steps);
    for (std::size_t t = 0; t < steps; ++t) {
      if (!is_stored[t] || !series.of_step) matrix.col(t).zeros();
    }
  });
}

/// Writes the values of step `t`; a real series takes the real part of complex values.
template <typename Results, typename Step>
void store_step(Results& results, const Step& step, std::size_t t) {
  for_each_series<Results>(
      [&]<typename Matrix, typename Of, typename Column>(const Series<Results, Matrix, Of, Column>& series) {
        if constexpr (std::is_same_v<Of, Step>) {
          Matrix& matrix = results.*series.matrix;
          const Column& values = step.*series.of_step;
          if (matrix.empty()) return;  // the grid has none of these devices
          if (values.n_elem != matrix.n_rows) {
            throw std::logic_error(
                std::format("The series {} has {} values for {} devices", series.name, values.n_elem, matrix.n_rows));
          }
          if constexpr (std::is_same_v<typename Matrix::elem_type, typename Column::elem_type>) {
            matrix.col(t) = values;
          } else {
            matrix.col(t) = arma::real(values);
          }
        }
      });
}

}  // namespace zelk
