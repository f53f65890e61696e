#pragma once

// What is done to a whole record by walking the list of its columns.

#include <algorithm>
#include <stdexcept>
#include <type_traits>

#include "engine/compiler/fields.hpp"
#include "engine/core/format.hpp"

namespace zelk {

/// Visits every column, those of the base record first.
template <typename Record, typename Visit>
void for_each_field(Visit&& visit) {
  if constexpr (requires { typename Record::Base; }) for_each_field<typename Record::Base>(visit);
  std::apply([&](const auto&... field) { (visit(field), ...); }, Record::fields());
}

template <typename Record>
auto& element_count(Record& record) {
  if constexpr (requires { record.nelm; }) {
    return record.nelm;
  } else {
    return record.nbus;
  }
}

template <typename T, typename First>
void fill_column(arma::Col<T>& column, std::size_t n, First first) {
  column.set_size(n);
  column.fill(static_cast<T>(first));
}
template <typename T, typename First>
void fill_column(std::vector<T>& column, std::size_t n, First first) {
  if constexpr (std::is_enum_v<T>) {
    column.assign(n, static_cast<T>(first));
  } else {
    column.assign(n, T{});
  }
}
template <typename First>
void fill_column(TextColumn& column, std::size_t n, First) {
  column = TextColumn(n);
}

/// Where the columns in `fields()` end in a record that declares them in the same order, behind its base or counts.
template <typename Record>
consteval std::size_t end_of_columns() {
  std::size_t end = sizeof(std::uint64_t) * (requires { &Record::nelm; } + requires { &Record::nbus; });
  if constexpr (requires { typename Record::Base; }) end = sizeof(typename Record::Base);
  const auto place = [&]<typename Column>(Column Record::*) {
    end = (end + alignof(Column) - 1) / alignof(Column) * alignof(Column) + sizeof(Column);
  };
  std::apply([&](const auto&... field) { (place(field.column), ...); }, Record::fields());
  return end;
}

/// Gives the record's own columns `n` entries of their first value. Behind them it has other members of `others` bytes.
template <std::size_t others = 0, typename Record>
void fill_columns(Record& record, std::size_t n) {
  static_assert(sizeof(Record) < end_of_columns<Record>() + others + alignof(Record),
                "fields() leaves out a column, or has another order than the members");
  if (n == 0) return;
  const auto fill = [&]<typename F>(const F& field) {
    auto& column = record.*field.column;
    if constexpr (F::holds == Holds::Origins) {
      column.set_size(n);
      for (std::size_t i = 0; i < n; ++i) column[i] = i;
    } else if constexpr (F::holds != Holds::PhaseValues) {
      fill_column(column, n, field.first);
    }
  };
  std::apply([&](const auto&... field) { (fill(field), ...); }, Record::fields());
}

template <typename Record>
void fill_phase_columns(Record& record) {
  const auto fill = [&]<typename F>(const F& field) {
    if constexpr (F::holds == Holds::PhaseValues) {
      auto& column = record.*field.column;
      column.resize(record.nelm);
      for (auto& entry : column) entry.zeros();
    }
  };
  std::apply([&](const auto&... field) { (fill(field), ...); }, Record::fields());
}

template <typename T>
arma::Col<T> select(const arma::Col<T>& column, const arma::uvec& elements) {
  return column.elem(elements);
}
template <typename T>
std::vector<T> select(const std::vector<T>& column, const arma::uvec& elements) {
  std::vector<T> selection;
  selection.reserve(elements.n_elem);
  for (const auto i : elements) selection.push_back(column.at(i));
  return selection;
}
inline TextColumn select(const TextColumn& column, const arma::uvec& elements) { return column.select(elements); }

/// Replaces every position by `translate` of it; -1 stays.
template <typename Translate>
void translate_positions(arma::ivec& positions, Translate&& translate) {
  for (auto& position : positions) {
    if (position >= 0) position = translate(position);
  }
}

/// References to another record, or to buses.
constexpr bool refers(Holds holds) {
  return holds == Holds::Buses || holds == Holds::Generators || holds == Holds::FluidNodes;
}

/// Where `element` stands among some elements, given ascending; -1: nowhere.
inline arma::sword position_among(const arma::uvec& elements, arma::sword element) {
  const auto place = std::lower_bound(elements.begin(), elements.end(), static_cast<arma::uword>(element));
  return place != elements.end() && *place == static_cast<arma::uword>(element) ? place - elements.begin() : -1;
}

/// Writes into the new record `part` some elements of this one, given ascending. `new_position(holds, old)` gives the
/// position of a bus or an element of another record in the circuit of `part`, or -1.
template <typename Record, typename NewPosition>
void slice(const Record& record, const arma::uvec& elements, NewPosition&& new_position, Record& part) {
  const bool is_whole = elements.n_elem == element_count(record) && elements.is_sorted();
  element_count(part) = elements.n_elem;
  if (elements.empty()) return;
  for_each_field<Record>([&]<typename F>(const F& field) {
    const auto& column = record.*field.column;
    auto& selection = part.*field.column;
    if constexpr (F::holds == Holds::Origins) {
      selection = elements;
    } else if (F::holds != Holds::PhaseValues || column.size() > 0) {
      selection = is_whole ? column : select(column, elements);
    }
    if constexpr (refers(F::holds)) {
      translate_positions(selection, [&](arma::sword old) { return new_position(F::holds, old); });
    } else if constexpr (F::holds == Holds::Elements) {
      translate_positions(selection, [&](arma::sword old) { return position_among(elements, old); });
    }
  });
}

/// Lets every reference to a bus follow `bus_map`.
template <typename Record>
void remap_buses(Record& record, const std::vector<std::int64_t>& bus_map) {
  for_each_field<Record>([&]<typename F>(const F& field) {
    if constexpr (F::holds == Holds::Buses) {
      translate_positions(record.*field.column, [&](arma::sword old) { return bus_map.at(old); });
    }
  });
}

/// Refuses a record whose columns differ in length or name what the circuit does not have: `count(holds)` gives how
/// many there are. Python can assign any column; nothing below this check looks at lengths again.
template <typename Record, typename Count>
void check_record(const Record& record, Count&& count) {
  const std::uint64_t n = element_count(record);
  for_each_field<Record>([&]<typename F>(const F& field) {
    const auto& column = record.*field.column;
    if (column.size() != n && !(F::holds == Holds::PhaseValues && column.empty())) {
      throw std::invalid_argument(
          zelk::format("'{}' has {} entries for {} elements", field.name, std::size_t{column.size()}, n));
    }
    if constexpr (refers(F::holds)) {
      const auto limit = static_cast<arma::sword>(count(F::holds));
      for (const auto position : column) {
        if (position < -1 || position >= limit) {
          throw std::out_of_range(zelk::format("'{}' names position {}, but the circuit has {} such elements",
                                               field.name, position, limit));
        }
      }
    }
  });
}

}  // namespace zelk
