/*
 * Checks the text of the CSV tables of devices, header and rows.
 */
#include "engine/grid/device_tables.hpp"

#include <doctest/doctest.h>

using namespace zelk;

TEST_CASE("device tables have a column for each thing known") {
  CHECK(make_bus_info_csv({}) == "idtag,name,device_type\n");
  // The comma in the name forces quotes around that field; without them the row would have one
  // column too many.
  CHECK(make_injection_info_csv({{"1", "L,1", "Load", "b", "B"}}) ==
        "idtag,name,device_type,bus_idtag,bus_name\n1,\"L,1\",Load,b,B\n");
  const BranchInfo branch = {"1", "L", "Line", "f", "F", "t", "T"};
  const std::string header = "idtag,name,device_type,bus_from_idtag,bus_from_name,bus_to_idtag,bus_to_name";
  CHECK(make_branch_info_csv({branch}) == header + "\n1,L,Line,f,F,t,T\n");
  // 0.1 is written with 17 significant digits, enough to read the same double back.
  CHECK(make_rated_branch_info_csv({{branch, 100, 0.1}}) ==
        header + ",rate,contingency_rate\n1,L,Line,f,F,t,T,100,0.10000000000000001\n");
}
