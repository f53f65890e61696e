#pragma once

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// How much of a record, such as a fuel, each MWh of a unit takes. Rows are the records, columns the units.
struct UnitAssociations {
  arma::sp_mat fuels;
  arma::sp_mat emissions;
  arma::sp_mat technologies;
  arma::sp_mat battery_technologies;

  /// A unit that names a record which the grid does not have is refused with std::out_of_range "map::at".
  explicit UnitAssociations(const MultiCircuit& grid);
};

/// Fills what step `t` costs, burns and emits as a whole from the results of its units and loads.
void add_up_system(const UnitAssociations& associations, OptimalPowerFlowResults& results, std::size_t t);

}  // namespace zelk
