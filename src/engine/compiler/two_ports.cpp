/*
 * Builds sparse matrices straight in compressed-column form, without sorting. EndsByBus first
 * groups the ends of connected branches by bus. The two branch-based builders then walk the buses,
 * so that the rows of every column come in ascending order, which ColumnsByRow needs to merge
 * entries of one position and find_entry needs for its binary search. The incidence matrix has at
 * most one entry in a row, so a count and a fill are enough there.
 */
#include "engine/compiler/two_ports.hpp"

#include <complex>
#include <vector>

namespace zelk {

namespace {

/// The ends of branches that lie at each bus, branches ascending: 2k is the from end of branch k, 2k + 1 its to end.
struct EndsByBus {
  // Bus b owns ends[first[b]] up to but not including ends[first[b + 1]], hence nbus + 1 elements.
  arma::uvec first;
  arma::uvec ends;

  EndsByBus(arma::uword nbus, const BranchEnds& branches) : first(nbus + 1, arma::fill::zeros) {
    // Counting and placing share this visit, so both skip the same unconnected branches and the
    // counts fit exactly.
    const auto visit = [&](auto&& use) {
      for (arma::uword k = 0; k < branches.F.n_elem; ++k) {
        if (!branches.connected(k)) continue;
        use(branches.F[k], 2 * k);
        use(branches.T[k], 2 * k + 1);
      }
    };
    // Each count goes one place up, so that the running sum gives starts: counts 2, 0, 1 are
    // stored as 0, 2, 0, 1 and become 0, 2, 2, 3.
    visit([&](arma::uword bus, arma::uword) { ++first(bus + 1); });
    first = arma::cumsum(first);
    ends.set_size(first.back());
    arma::uvec next = first;
    visit([&](arma::uword bus, arma::uword end) { ends[next[bus]++] = end; });
  }
};

/// Collects the entries of a matrix whose rows come in ascending order, and adds up those of one position.
template <typename T>
class ColumnsByRow {
 public:
  /// `first`: where each column may begin, and the end of the last one.
  explicit ColumnsByRow(arma::uvec first) : first_(std::move(first)), next_(first_), rows_(first_.back()) {
    values_.set_size(first_.back());
  }

  // Comparing with the last entry alone finds a duplicate only because the rows of a column never
  // descend. A column must not get more distinct rows than `first` left room for; nothing checks
  // that.
  void add(arma::uword row, arma::uword column, T value) {
    const arma::uword last = next_[column];
    if (last > first_[column] && rows_[last - 1] == row) {
      values_[last - 1] += value;
    } else {
      rows_[last] = row;
      values_[last] = value;
      ++next_[column];
    }
  }

  arma::SpMat<T> matrix(arma::uword n_rows) {
    const arma::uword n_cols = first_.n_elem - 1;
    arma::uvec columns(n_cols + 1);
    arma::uword n = 0;
    // The used entries move to the front, over the room that merging left free. This works in
    // place because n never overtakes i.
    for (arma::uword column = 0; column < n_cols; ++column) {
      columns[column] = n;
      for (arma::uword i = first_[column]; i < next_[column]; ++i, ++n) {
        rows_[n] = rows_[i];
        values_[n] = values_[i];
      }
    }
    columns[n_cols] = n;
    rows_.resize(n);
    values_.resize(n);
    // The last argument turns off the check for zeros, so entries that cancelled out stay in the
    // pattern.
    return {rows_, columns, values_, n_rows, n_cols, false};
  }

 private:
  arma::uvec first_;
  arma::uvec next_;
  arma::uvec rows_;
  arma::Col<T> values_;
};

}  // namespace

template <typename T>
arma::SpMat<T> build_bus_matrix(arma::uword nbus, const BranchEnds& ends, const arma::Col<T>& ff,
                                const arma::Col<T>& ft, const arma::Col<T>& tf, const arma::Col<T>& tt,
                                const arma::Col<T>& diagonal) {
  const EndsByBus by_bus(nbus, ends);
  // A column has at most two entries for each branch end at its bus, and the diagonal one.
  ColumnsByRow<T> entries(2 * by_bus.first + arma::regspace<arma::uvec>(0, nbus));
  for (arma::uword bus = 0; bus < nbus; ++bus) {
    for (arma::uword i = by_bus.first[bus]; i < by_bus.first[bus + 1]; ++i) {
      // End 5 is the to end of branch 2: 5 / 2 = 2, and the remainder is 1.
      const arma::uword k = by_bus.ends[i] / 2;
      const bool from = by_bus.ends[i] % 2 == 0;
      entries.add(bus, ends.F[k], from ? ff(k) : tf(k));
      entries.add(bus, ends.T[k], from ? ft(k) : tt(k));
    }
    // A zero adds no position, so a bus without connected branches and with a zero here has no
    // diagonal entry.
    if (!diagonal.empty() && diagonal(bus) != T{}) entries.add(bus, bus, diagonal[bus]);
  }
  return entries.matrix(nbus);
}

template <typename T>
arma::SpMat<T> build_branch_matrix(arma::uword nbus, const BranchEnds& ends, const arma::Col<T>& at_f,
                                   const arma::Col<T>& at_t) {
  const EndsByBus by_bus(nbus, ends);
  // One entry for each end, so the starts of the ends serve as the starts of the columns. The ends
  // of a bus ascend, and so do their rows k; a branch with both ends at one bus adds up in one
  // entry.
  ColumnsByRow<T> entries(by_bus.first);
  for (arma::uword bus = 0; bus < nbus; ++bus) {
    for (arma::uword i = by_bus.first[bus]; i < by_bus.first[bus + 1]; ++i) {
      const arma::uword k = by_bus.ends[i] / 2;
      entries.add(k, bus, by_bus.ends[i] % 2 == 0 ? at_f(k) : at_t(k));
    }
  }
  return entries.matrix(ends.F.n_elem);
}

arma::SpMat<std::int32_t> build_incidence(arma::uword nbus, const arma::ivec& bus,
                                          const arma::Col<std::int32_t>& joining) {
  arma::uvec columns(nbus + 1, arma::fill::zeros);
  for (arma::uword k = 0; k < bus.n_elem; ++k) {
    // `bus[k]` is read only where `joining` is set, so it may be -1 elsewhere.
    if (joining(k)) ++columns(bus[k] + 1);
  }
  columns = arma::cumsum(columns);
  arma::uvec rows(columns.back());
  arma::uvec next = columns;
  for (arma::uword k = 0; k < bus.n_elem; ++k) {
    if (joining[k]) rows[next[bus[k]]++] = k;
  }
  return {rows, columns, arma::Col<std::int32_t>(rows.n_elem, arma::fill::ones), bus.n_elem, nbus, false};
}

// The templates are defined in this source, so another element type needs its own line here to
// link.
#define INSTANTIATE(T)                                                                                               \
  template arma::SpMat<T> build_bus_matrix(arma::uword, const BranchEnds&, const arma::Col<T>&, const arma::Col<T>&, \
                                           const arma::Col<T>&, const arma::Col<T>&, const arma::Col<T>&);           \
  template arma::SpMat<T> build_branch_matrix(arma::uword, const BranchEnds&, const arma::Col<T>&, const arma::Col<T>&);
INSTANTIATE(double)
INSTANTIATE(std::complex<double>)
INSTANTIATE(std::int32_t)
#undef INSTANTIATE

}  // namespace zelk
