#pragma once

#include "engine/compiler/text_column.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Names and idtags of the elements of one record.
struct ElementTexts {
  TextColumn names;
  TextColumn idtags;
};

/// The texts of all records. They are the same at every time step, so a study that compiles many of them reads them
/// once:
///
///     const GridTexts texts(grid);
///     ... compile(grid, logger, t, {.texts = &texts}) ...
struct GridTexts {
  ElementTexts buses;
  ElementTexts branches;
  ElementTexts hvdc_lines;
  ElementTexts vscs;
  ElementTexts generators;
  ElementTexts batteries;
  ElementTexts loads;
  ElementTexts shunts;
  ElementTexts fluid_nodes;
  ElementTexts fluid_paths;
  ElementTexts fluid_turbines;
  ElementTexts fluid_pumps;
  ElementTexts fluid_p2xs;

  explicit GridTexts(const MultiCircuit& grid);
};

}  // namespace zelk
