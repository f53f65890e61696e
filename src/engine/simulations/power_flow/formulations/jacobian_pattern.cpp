/*
 * Builds the column starts and row numbers of the Jacobian straight from those of Ybus and records
 * for each entry a place in the derivative arrays. The constructor first counts what each column
 * will hold, then walks the rows and puts each entry at the next free place of its column. The
 * index arrays of Ybus are copied, so that fits can later tell whether a kept pattern serves
 * another matrix and other unknowns; the values of Ybus play no part in that.
 */
#include "engine/simulations/power_flow/formulations/jacobian_pattern.hpp"

#include <algorithm>
#include <span>

#include "engine/compiler/two_ports.hpp"

namespace zelk {

namespace {

std::span<const arma::uword> columns_of(const arma::sp_cx_mat& A) { return {A.col_ptrs, A.n_cols + 1}; }
std::span<const arma::uword> rows_of(const arma::sp_cx_mat& A) { return {A.row_indices, A.n_nonzero}; }

}  // namespace

// J is filled row by row, which leaves the rows of each column ascending. Ybus is stored by columns, but its pattern is
// symmetric: the buses of row i are those of column i.
JacobianPattern::JacobianPattern(const arma::sp_cx_mat& Ybus, PowerFlowRows given)
    : rows(std::move(given)),
      columns_of_Ybus_(Ybus.col_ptrs, Ybus.n_cols + 1),
      rows_of_Ybus_(Ybus.row_indices, Ybus.n_nonzero) {
  const arma::uword n_buses = Ybus.n_cols;
  const auto for_each_entry = [&](arma::uword column, auto&& f) {
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) f(k, Ybus.row_indices[k]);
  };
  std::vector<std::uint32_t> mirrored(Ybus.n_nonzero);  // for entry (j, i) the place of entry (i, j)
  std::vector<std::uint32_t> next(Ybus.col_ptrs, Ybus.col_ptrs + n_buses);
  // Columns i are visited in ascending order, so the entries (i, j) of column j come up in the
  // order in which they are stored, and next[j] steps through them. Descending or unsorted visits
  // would pair the wrong places.
  for (arma::uword i = 0; i < n_buses; ++i)
    for_each_entry(i, [&](arma::uword k, arma::uword j) { mirrored[k] = next[j]++; });

  std::vector<int> n_rows(n_buses);  // of J at each bus
  for (const arma::uvec* buses : {&rows.dVa, &rows.dQ}) {
    for (const arma::uword bus : *buses) ++n_rows[bus];
  }
  arma::uvec starts(rows.dVa.n_elem + rows.dVm.n_elem + 1, arma::fill::zeros);
  arma::uword column = 0;
  const auto place_columns = [&](const arma::uvec& buses) {
    std::vector<arma::uword> place(n_buses, no_position);
    for (const arma::uword bus : buses) {
      place[bus] = starts[column];
      // A column starts where the last one ended. Its end then grows by the rows, at most two,
      // that each neighbour has in J.
      arma::uword& end = starts[++column] = place[bus];
      for_each_entry(bus, [&](arma::uword, arma::uword neighbour) { end += n_rows[neighbour]; });
    }
    return place;
  };
  std::vector<arma::uword> by_angle = place_columns(rows.dVa);
  std::vector<arma::uword> by_magnitude = place_columns(rows.dVm);

  arma::uvec entries(starts.back(), arma::fill::none);
  source.resize(entries.n_elem);
  arma::uword row = 0;
  const auto add_rows = [&](const arma::uvec& buses, std::uint32_t part) {
    for (const arma::uword bus : buses) {
      const auto add = [&](arma::uword& place, std::size_t number) {
        if (place == no_position) return;
        entries[place] = row;
        source[place++] = static_cast<std::uint32_t>(number);
      };
      for_each_entry(bus, [&](arma::uword k, arma::uword neighbour) {
        // The row belongs to bus and the column to neighbour, hence the mirrored place. With 7
        // entries in Ybus, mirrored place 3 and part 1, the numbers are 7 by angle and 21 by
        // magnitude.
        add(by_angle[neighbour], 2 * mirrored[k] + part);
        add(by_magnitude[neighbour], 2 * (Ybus.n_nonzero + mirrored[k]) + part);
      });
      ++row;
    }
  };
  add_rows(rows.dVa, 0);
  add_rows(rows.dQ, 1);
  // The last argument keeps Armadillo from dropping the zeros, which are places still to be
  // filled.
  J = arma::sp_mat(entries, starts, arma::vec(entries.n_elem, arma::fill::zeros), row, column, false);
}

bool JacobianPattern::fits(const arma::sp_cx_mat& Ybus, const PowerFlowRows& others) const {
  return std::ranges::equal(rows.dVa, others.dVa) && std::ranges::equal(rows.dVm, others.dVm) &&
         std::ranges::equal(rows.dQ, others.dQ) && std::ranges::equal(columns_of_Ybus_, columns_of(Ybus)) &&
         std::ranges::equal(rows_of_Ybus_, rows_of(Ybus));
}

}  // namespace zelk
