#pragma once

// A compiled record is a struct of columns, one entry an element. Each record lists its columns once, in `fields()`;
// construction, cutting out an island, merging buses, the checks and the Python properties walk that list.

#include <armadillo>
#include <complex>
#include <cstdint>
#include <tuple>
#include <vector>

#include "engine/compiler/text_column.hpp"

namespace zelk {

using Flags = arma::Col<std::int32_t>;  // 0 or 1 each
using Bits = std::vector<bool>;

// Three-phase values of one element, in the order neutral, A, B, C.
using PhaseVector = arma::cx_vec::fixed<4>;
using PhaseMatrix = arma::cx_mat::fixed<4, 4>;

/// What the entries of a column are, hence what becomes of them when a circuit is cut or its buses merge.
enum class Holds {
  Values,       // stay as they are, even a position: it goes on counting in the whole circuit
  Limits,       // what an element may do at most or at least; endless: anything, NaN: nobody knows
  Buses,        // positions of buses, -1: none
  Generators,   // positions of generators, -1: none
  FluidNodes,   // positions of fluid nodes, -1: none
  Elements,     // positions in this same record, -1: none
  Origins,      // position of each element in the record that this one was cut from
  BusTotals,    // sums over the devices of a bus: buses that merge add theirs
  PhaseValues,  // three-phase data: no entries until `add_phases`
};

template <Holds what, typename Record, typename Column, typename First>
struct Field {
  static constexpr Holds holds = what;
  Column Record::* column;
  const char* name;
  First first;  // what a new record holds in every entry
  bool in_python;
};

template <Holds what, bool in_python = true, typename Record, typename Column, typename First = int>
constexpr Field<what, Record, Column, First> field(Column Record::* column, const char* name, First first = {}) {
  return {column, name, first, in_python};
}

// The columns in `fields()` of a `Record`: the member, and what a new record holds there if not 0.
#define COLUMN_OF(what, member, ...) field<Holds::what>(&Record::member, #member __VA_OPT__(, ) __VA_ARGS__)
#define COLUMN(member, ...) COLUMN_OF(Values, member __VA_OPT__(, ) __VA_ARGS__)
/// Python does not see it.
#define HIDDEN(member, ...) field<Holds::Values, false>(&Record::member, #member __VA_OPT__(, ) __VA_ARGS__)

}  // namespace zelk
