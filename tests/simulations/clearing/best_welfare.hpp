/*
 * Finds the best welfare of a small market by trying the subsets of its paradoxical orders.
 * best_welfare walks them as bit masks, complex orders in the low bits and blocks above, and skips
 * those with a forbidden order. For each one left, a Combination builds and solves a linear
 * program. Its columns are added before its rows, since the rows refer to them by number. The work
 * doubles with each paradoxical order.
 */
#pragma once

#include <Highs.h>

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <vector>

#include "engine/simulations/clearing/heuristic.hpp"

namespace zelk::clearing {

/// Which paradoxical orders are accepted, bit by bit. What is left is a linear program with a column for each order,
/// then one for each flow.
class Combination {
 public:
  Combination(const ClearingInput& input, std::size_t accepted) : input_(input), accepted_(accepted) {
    program_.setOptionValue("output_flag", false);
    program_.changeObjectiveSense(ObjSense::kMaximize);
    add_columns();
    add_balances();
    add_blocks();
    add_complex_orders();
  }

  // The offset set by add_complex_orders is part of this value, so fixed terms are already paid.
  // An impossible combination gives -infinity, which never wins a maximum.
  double welfare() {
    program_.run();
    if (program_.getModelStatus() != HighsModelStatus::kOptimal) return -std::numeric_limits<double>::infinity();
    return program_.getInfo().objective_function_value;
  }

 private:
  using Terms = std::map<int, double>;

  bool is_accepted(std::size_t g) const { return (accepted_ >> g & 1) != 0; }

  void add_row(const Terms& terms, double lower, double upper) {
    std::vector<int> columns;
    std::vector<double> values;
    for (const auto& [column, value] : terms) {
      columns.push_back(column);
      values.push_back(value);
    }
    program_.addRow(lower, upper, static_cast<int>(columns.size()), columns.data(), values.data());
  }

  void add_columns() {
    for (std::size_t i = 0; i < input_.n_orders(); ++i) {
      const int block = input_.block_idx[i], sco = input_.sco_idx[i];
      // An order of both a block and a complex order needs both bits. One that is not free keeps
      // its column, held at 0, so that column i is still order i.
      const bool is_free = (block < 0 || is_accepted(input_.n_sco() + static_cast<std::size_t>(block))) &&
                           (sco < 0 || is_accepted(static_cast<std::size_t>(sco)));
      const double value = input_.price[i] * input_.power[i];
      program_.addCol(input_.is_sell[i] ? -value : value, 0.0, is_free ? 1.0 : 0.0, 0, nullptr, nullptr);
    }
    for (std::size_t p = 0; p < input_.n_periods(); ++p) {
      program_.addCol(0.0, input_.import_cap[p], input_.export_cap[p], 0, nullptr, nullptr);
    }
  }

  void add_balances() {
    for (std::size_t p = 0; p < input_.n_periods(); ++p) {
      const int flow = static_cast<int>(input_.n_orders() + p);
      // Bought less sold, plus what flows out, is 0 in each zone; a positive flow leaves zone 0
      // for zone 1. The third entry takes the orders of other zones and gets no row.
      Terms balances[] = {{{flow, 1.0}}, {{flow, -1.0}}, {}};
      for (std::size_t i = 0; i < input_.n_orders(); ++i) {
        if (input_.period_idx[i] != static_cast<int>(p)) continue;
        balances[std::min(input_.zone[i], 2)][static_cast<int>(i)] =
            input_.is_sell[i] ? -input_.power[i] : input_.power[i];
      }
      add_row(balances[0], -input_.france_fixed[p], -input_.france_fixed[p]);
      add_row(balances[1], 0.0, 0.0);
    }
  }

  /// Each order is held to the share of the block's first.
  void add_blocks() {
    std::map<int, Terms> groups;
    for (std::size_t b = 0; b < input_.n_blocks(); ++b) {
      int first = -1;
      for (std::size_t i = 0; i < input_.n_orders(); ++i) {
        if (input_.block_idx[i] != static_cast<int>(b)) continue;
        if (first < 0)
          first = static_cast<int>(i);
        else
          add_row({{first, 1.0}, {static_cast<int>(i), -1.0}}, 0.0, 0.0);
      }
      if (first < 0) continue;
      // The least share holds only for accepted blocks; the others are already held at 0, which
      // this row would make impossible.
      if (is_accepted(input_.n_sco() + b)) add_row({{first, 1.0}}, input_.block_mar[b], 1.0);
      if (input_.block_excl_group[b] >= 0) groups[input_.block_excl_group[b]][first] = 1.0;
    }
    for (const auto& [group, shares] : groups) add_row(shares, 0.0, 1.0);
  }

  void add_complex_orders() {
    double fixed_terms = 0.0;
    for (std::size_t k = 0; k < input_.n_sco(); ++k) {
      if (!is_accepted(k)) continue;
      // The objective sums price times power without the length of a period, so an amount of money
      // is divided by dt: with dt 0.5, 1000 counts as 2000. A negative term gives no bonus.
      fixed_terms += std::max(input_.sco_mic[k], 0.0) / input_.dt;
      std::map<int, Terms> power;
      std::map<int, double> least;
      for (std::size_t i = 0; i < input_.n_orders(); ++i) {
        if (input_.sco_idx[i] != static_cast<int>(k)) continue;
        power[input_.period_idx[i]][static_cast<int>(i)] = input_.power[i];
        // The largest mav of its orders in a period is the least that their accepted power must
        // sum to.
        least[input_.period_idx[i]] = std::max(least[input_.period_idx[i]], input_.mav[i]);
      }
      for (const auto& [period, sold] : power) add_row(sold, least[period], kHighsInf);
    }
    program_.changeObjectiveOffset(-fixed_terms);
  }

  // Held by reference, so the input must outlive the Combination.
  const ClearingInput& input_;
  std::size_t accepted_;
  Highs program_;
};

/// The greatest welfare of all combinations of accepted blocks and complex orders, each cleared by itself; -infinity
/// when none is possible.
inline double best_welfare(const ClearingInput& input, const Candidate& allowed) {
  const auto is_allowed = [&](std::size_t g) {
    if (g >= input.n_sco()) return allowed.block_allowed[g - input.n_sco()] != 0;
    // A complex order without a positive fixed term cannot be forbidden.
    return allowed.sco_allowed[g] != 0 || input.sco_mic[g] <= 0.0;
  };
  std::size_t forbidden = 0;
  // With one complex order and two blocks, forbidding the second block sets bit 2: of the masks 0
  // to 7, only 0 to 3 are solved.
  for (std::size_t g = 0; g < input.n_par(); ++g) forbidden |= is_allowed(g) ? 0 : 1UL << g;
  double best = -std::numeric_limits<double>::infinity();
  for (std::size_t accepted = 0; accepted < 1UL << input.n_par(); ++accepted) {
    if ((accepted & forbidden) == 0) best = std::max(best, Combination(input, accepted).welfare());
  }
  return best;
}

}  // namespace zelk::clearing
