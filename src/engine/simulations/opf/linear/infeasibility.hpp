#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "engine/core/logger.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/lp/model.hpp"

namespace zelk {

using NameOfDevice = std::function<std::string(const MultiCircuit&, std::size_t)>;

template <typename List>
NameOfDevice name_in(List Assets::* list) {
  return [list](const MultiCircuit& grid, std::size_t i) {
    return i < (grid.*list).size() ? (grid.*list)[i]->name : std::string();
  };
}

/// What a row counts in.
enum class RowUnit { Other, Power, Water };

/// What the columns and rows whose names begin like this stand for.
struct Meaning {
  std::string_view prefix;  // the longest that fits counts
  const char* text;
  NameOfDevice device = {};
  RowUnit unit = RowUnit::Other;
  double missing_if = 1.0;  // the sign that a breach has where something is missing
  double weight = 1.0;      // the lightest breach is told: above 1 where the balance that suffers says more
};

/// Each block has a constant of this type, which says what its rows and columns mean. Any other tells its name.
struct Meanings {
  Meanings(std::initializer_list<Meaning> of_block);
};

/// Says which rows of a model without a solution contradict each other, in the words of the grid. `time_indices` are
/// the steps of the model.
void explain_infeasibility(const LpModel& model, const MultiCircuit& grid, std::span<const std::uint64_t> time_indices,
                           Logger& log);

}  // namespace zelk
