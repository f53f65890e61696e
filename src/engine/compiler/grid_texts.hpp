#pragma once

#include <vector>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Names and idtags of the devices of a grid. They are the same at every time step, so a study that compiles many of
/// them reads them once:
///
///     const GridTexts texts(grid);
///     ... compile(grid, logger, t, {.texts = &texts}) ...
class GridTexts {
 public:
  explicit GridTexts(const MultiCircuit& grid);

  /// Names the elements of a circuit that is compiled from the grid.
  void name_elements(NumericalCircuit& circuit) const;

 private:
  struct ElementTexts {
    TextColumn names;
    TextColumn idtags;
  };
  std::vector<ElementTexts> texts_;  // of each record that has them, in their order
};

}  // namespace zelk
