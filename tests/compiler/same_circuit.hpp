/*
 * Helpers for tests that treat columns generically: mark fills a column with values that can be
 * told apart, and check_same compares two circuits through the lists of records and fields, with
 * same deciding on single entries. Nothing is rounded, so a difference in the last digit fails.
 */
#pragma once

#include <doctest/doctest.h>

#include "engine/compiler/field_operations.hpp"
#include "engine/compiler/numerical_circuit.hpp"

namespace zelk::test {

// Armadillo's == gives a result per element, not one bool, so matrix entries take the other path,
// with a tolerance of zero.
template <typename Entry>
bool same(const Entry& a, const Entry& b) {
  if constexpr (requires { a.n_elem; }) {
    return arma::approx_equal(a, b, "absdiff", 0.0);
  } else {
    return a == b;
  }
}

// Entries that tell a column from others: first, first + 1 and so on.

template <typename T>
void mark(arma::Col<T>& column, int first) {
  for (std::size_t i = 0; i < column.n_elem; ++i) column[i] = static_cast<T>(first + static_cast<int>(i));
}
// A bit can only alternate: an odd `first` sets the odd positions.
inline void mark(Bits& column, int first) {
  for (std::size_t i = 0; i < column.size(); ++i) column[i] = (first + i) % 2 == 0;
}
inline void mark(TextColumn& column, int first) {
  for (std::size_t i = 0; i < column.size(); ++i) column.set(i, std::to_string(first + i));
}
// Entries that fit none of the three cases stay as they were.
template <typename T>
void mark(std::vector<T>& column, int first) {
  for (std::size_t i = 0; i < column.size(); ++i) {
    if constexpr (std::is_enum_v<T>) column[i] = static_cast<T>(first + i);
    if constexpr (std::is_same_v<T, std::vector<double>>) column[i] = {first + static_cast<double>(i)};
    if constexpr (requires { column[i].fill(1.0); }) column[i].fill(first + static_cast<double>(i));
  }
}

/// Every column of every record, to the last digit.
inline void check_same(const NumericalCircuit& a, const NumericalCircuit& b) {
  CHECK(a.t_idx == b.t_idx);
  CHECK(a.bus_map == b.bus_map);
  CHECK(a.active_branch_data.any_pf_control == b.active_branch_data.any_pf_control);
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    for_each_field<Data>([&]<typename F>(const F& field) {
      CAPTURE(record.name);
      CAPTURE(field.name);
      const auto& column = a.*record.data.*field.column;
      const auto& expected = b.*record.data.*field.column;
      // Must stop here on a mismatch, since the loop below indexes both columns by the length of
      // one.
      REQUIRE(column.size() == expected.size());
      bool are_same = true;
      for (std::size_t i = 0; i < column.size(); ++i) are_same = are_same && same(column[i], expected[i]);
      CHECK(are_same);
    });
  });
}

}  // namespace zelk::test
