#pragma once

// Each program here gives a reader of files whatever the fuzzer thinks of, and compiles the grids that come out:
// `./dev fuzz raw` runs that of PSS/E files.
//
// A fault ends the run and leaves the text that led to it; the program given that file shows the fault again.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <new>
#include <stdexcept>
#include <string_view>

#include "engine/compiler/compile.hpp"
#include "engine/core/notes.hpp"
#include "engine/core/text.hpp"

namespace zelk {

/// Python takes no text that is not valid UTF-8.
inline void check_text(const std::string& text) {
  if (valid_utf8(text) != text) std::abort();
}

inline void check_texts(const Logger& logger) {
  for (const LogEntry& entry : logger.entries) {
    for (const std::string& text : entry.to_list()) check_text(text);
  }
}

/// What studies do first with a grid.
inline void compile_everything(const MultiCircuit& grid, Logger& logger) {
  for (const bool fill_three_phase : {false, true}) {
    const NumericalCircuit circuit =
        compile(grid, logger, 0, {.apply_temperature = fill_three_phase, .fill_three_phase = fill_three_phase});
    for (const auto* names : {&circuit.bus_data.names, &circuit.passive_branch_data.names, &circuit.load_data.names,
                              &circuit.generator_data.names, &circuit.shunt_data.names}) {
      for (std::size_t i = 0; i < names->size(); ++i) check_text((*names)[i]);
    }
    for (const NumericalCircuit& island : circuit.islands(logger, false, true)) {
      island.get_admittance_matrices();
      island.get_simulation_indices();
    }
  }
}

/// Runs one input. An exception is a fair answer to a bad file, unless it is about memory.
template <typename Read>
int run_input(const std::uint8_t* data, std::size_t size, Read read) {
  std::cout.rdbuf(nullptr);  // readers talk
  std::cerr.rdbuf(nullptr);
  Logger logger;
  try {
    read(std::string_view(reinterpret_cast<const char*>(data), size), logger);
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const std::length_error&) {
    throw;
  } catch (const std::exception& error) {
    check_text(error.what());
    if (const auto* noted = dynamic_cast<const Notes*>(&error)) std::ranges::for_each(noted->notes, check_text);
  }
  check_texts(logger);
  return 0;
}

}  // namespace zelk
