#pragma once

#include <string>

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// Writes the results as a zip archive of CSV files, with tables of the grid's devices. The grid is the one that was
/// solved. An export that fails leaves the file that stood there, or none.
void export_csv_zip(const OptimalPowerFlowResults& results, const std::string& zip_file_path, const MultiCircuit& grid);

}  // namespace zelk
