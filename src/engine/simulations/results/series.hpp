#pragma once

// The series of a study's results: quantities of the devices of a family over time. The results name each of them once,
// in the list that their static `series()` returns; storage, exports and Python walk it.
//
// A matrix holds one column a time step, so that a step is written as one piece and worker threads never share a cache
// line. Files and Python see it the other way round, one row a time step.

#include <optional>
#include <stdexcept>
#include <tuple>
#include <type_traits>

#include "engine/core/format.hpp"
#include "engine/simulations/results/device_families.hpp"
#include "utils/memory.hpp"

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

/// The bytes that `steps` of all series take.
template <typename Results>
double memory_of_series(const CircuitSizes& sizes, std::size_t steps) {
  double bytes = 0.0;
  for_each_series<Results>(
      [&]<typename Owner, typename Matrix, typename... Of>(const Series<Owner, Matrix, Of...>& series) {
        bytes += double(sizes.*series.family) * double(steps) * sizeof(typename Matrix::elem_type);
      });
  return bytes;
}

/// Makes a series of zeros. Steps that no study writes take no memory.
template <typename Matrix>
void size_matrix(Matrix& matrix, std::size_t devices, std::size_t steps, std::size_t studied) {
  matrix.set_size(devices, steps);
  clear_memory(matrix.memptr(), matrix.n_elem * sizeof(*matrix.memptr()), studied < steps / 2);
}

/// Makes all series. The machine has to have memory for the number `studied` of the steps, all if it isn't given.
template <typename Results>
void size_series(Results& results, const CircuitSizes& sizes, std::size_t steps,
                 std::optional<std::size_t> studied = {}) {
  const std::size_t written = studied.value_or(steps);
  require_memory(memory_of_series<Results>(sizes, written));
  for_each_series<Results>(
      [&](const auto& series) { size_matrix(results.*series.matrix, sizes.*series.family, steps, written); });
}

/// Writes the values of step `t`; a real series takes the real part of complex values.
template <typename Results, typename Step>
void store_step(Results& results, const Step& step, std::size_t t) {
  for_each_series<Results>([&]<typename Owner, typename Matrix, typename Of, typename Column>(
                               const Series<Owner, Matrix, Of, Column>& series) {
    if constexpr (std::is_same_v<Of, Step>) {
      Matrix& matrix = results.*series.matrix;
      const Column& values = step.*series.of_step;
      if (matrix.empty()) return;  // the grid has none of these devices
      if (values.n_elem != matrix.n_rows) {
        throw std::logic_error(
            zelk::format("The series {} has {} values for {} devices", series.name, values.n_elem, matrix.n_rows));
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
