#include <doctest/doctest.h>

#include "engine/compiler/numerical_circuit.hpp"

using namespace zelk;

TEST_CASE("a new record is in service, joins nothing and counts from zero") {
  const PassiveBranchData branches(2, 3);
  CHECK(arma::all(branches.active == 1));
  CHECK(arma::all(branches.virtual_tap_f == 1.0));
  CHECK(branches.original_idx[1] == 1);
  CHECK(branches.C_branch_bus_f().n_rows == 2);
  CHECK(branches.C_branch_bus_f().n_cols == 3);
  CHECK(branches.C_branch_bus_f().n_nonzero == 0);
}
