// A market is cleared for the greatest welfare:
//
//     max   sum_i  +-price_i power_i r_i  -  sum_k  max(mic_k, 0) / dt z_k         + buys, - sells
//
//     zone 0 in period p:   sum_i +-power_i r_i + f_p = -france_p                    (its dual is the price)
//     zone 1 in period p:   sum_i +-power_i r_i - f_p = 0
//     block b:              max(mar_b, taken) y_b <= r_b <= y_b
//     exclusive group:      sum_b r_b <= 1
//     complex order k:      r_i <= z_k,   sum_i r_i >= taken z_k
//                           sum_i power_i r_i >= max_i mav_i z_k                    in each of its periods
//
// with the accepted share r_i of order i, which is r_b for all orders of block b, the flow f_p from zone 0 to zone 1,
// and y_b and z_k, 1 for what is accepted, else 0.

#include "engine/simulations/clearing/clearing_program.hpp"

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/simulations/clearing/settled_orders.hpp"

namespace zelk::clearing {

namespace {

/// The least share of what counts as accepted. The solver takes a violation of 1e-6 for none: with less, the program
/// that gives the prices would at times have no solution.
constexpr double taken = 1e-5;

/// The coefficients of one row. Orders that share a column add up.
using Row = std::map<HighsInt, double>;

void add_row(HighsLp& lp, const Row& row, double lower, double upper) {
  constexpr double smallest_coefficient = 1e-9;  // HiGHS refuses less
  HighsSparseMatrix& matrix = lp.a_matrix_;
  for (const auto& [column, coefficient] : row) {
    if (std::abs(coefficient) <= smallest_coefficient) continue;
    matrix.index_.push_back(column);
    matrix.value_.push_back(coefficient);
  }
  matrix.start_.push_back(static_cast<HighsInt>(matrix.index_.size()));
  lp.row_lower_.push_back(lower);
  lp.row_upper_.push_back(upper);
  ++lp.num_row_;
}

std::vector<std::int32_t> next_columns(std::int32_t& n_cols, std::size_t count) {
  std::vector<std::int32_t> columns(count);
  for (std::int32_t& column : columns) column = n_cols++;
  return columns;
}

void number_columns(const ClearingInput& input, ClearingProgram& program) {
  program.col_of_order.assign(input.n_orders(), -1);
  program.sco_orders.resize(input.n_sco());
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    if (input.block_idx[i] < 0) program.col_of_order[i] = program.n_cols++;
    if (input.sco_idx[i] >= 0) program.sco_orders[static_cast<std::size_t>(input.sco_idx[i])].push_back(i);
  }
  program.block_ratio_col = next_columns(program.n_cols, input.n_blocks());
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    const std::int32_t block = input.block_idx[i];
    if (block >= 0) program.col_of_order[i] = program.block_ratio_col[static_cast<std::size_t>(block)];
  }
  program.first_int_col = program.n_cols;
  program.block_accept_col = next_columns(program.n_cols, input.n_blocks());
  program.sco_accept_col = next_columns(program.n_cols, input.n_sco());
  program.n_int_cols = program.n_cols - program.first_int_col;
  program.flow_col = next_columns(program.n_cols, input.n_periods());
}

void add_columns(const ClearingInput& input, ClearingProgram& program) {
  HighsLp& lp = program.lp;
  const auto n_cols = static_cast<std::size_t>(program.n_cols);
  lp.num_col_ = program.n_cols;
  lp.col_lower_.assign(n_cols, 0.0);
  lp.col_upper_.assign(n_cols, 1.0);
  for (std::size_t p = 0; p < input.n_periods(); ++p) {
    lp.col_lower_[static_cast<std::size_t>(program.flow_col[p])] = input.import_cap[p];
    lp.col_upper_[static_cast<std::size_t>(program.flow_col[p])] = input.export_cap[p];
  }
  for (const auto& [order, share] : settled_orders(input)) {
    const auto column = static_cast<std::size_t>(program.col_of_order[order]);
    lp.col_lower_[column] = lp.col_upper_[column] = share;
  }
  lp.integrality_.assign(n_cols, HighsVarType::kContinuous);
  std::fill_n(lp.integrality_.begin() + program.first_int_col, program.n_int_cols, HighsVarType::kInteger);

  lp.sense_ = ObjSense::kMaximize;
  lp.col_cost_.assign(n_cols, 0.0);
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    const double value = input.price[i] * input.power[i];
    lp.col_cost_[static_cast<std::size_t>(program.col_of_order[i])] += input.is_sell[i] ? -value : value;
  }
  for (std::size_t k = 0; k < input.n_sco(); ++k) {
    lp.col_cost_[static_cast<std::size_t>(program.sco_accept_col[k])] = -std::max(input.sco_mic[k], 0.0) / input.dt;
  }
}

/// A zone without orders balances too, by its exchange alone; it has no price.
void add_balances(const ClearingInput& input, ClearingProgram& program) {
  std::vector<Row> balances(2 * input.n_periods());
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    if (input.zone[i] > 1) continue;
    Row& balance =
        balances[2 * static_cast<std::size_t>(input.period_idx[i]) + static_cast<std::size_t>(input.zone[i])];
    balance[program.col_of_order[i]] += input.is_sell[i] ? -input.power[i] : input.power[i];
  }
  program.balance_row.assign(balances.size(), -1);
  for (std::size_t row = 0; row < balances.size(); ++row) {
    const std::size_t period = row / 2;
    const bool is_zone_0 = row % 2 == 0;
    if (!balances[row].empty()) program.balance_row[row] = program.lp.num_row_;
    balances[row][program.flow_col[period]] = is_zone_0 ? 1.0 : -1.0;
    const double exchange = is_zone_0 ? -input.france_fixed[period] : 0.0;
    add_row(program.lp, balances[row], exchange, exchange);
  }
}

void add_blocks(const ClearingInput& input, ClearingProgram& program) {
  std::map<std::int32_t, Row> groups;
  for (std::size_t b = 0; b < input.n_blocks(); ++b) {
    const std::int32_t ratio = program.block_ratio_col[b];
    const std::int32_t accept = program.block_accept_col[b];
    add_row(program.lp, {{accept, 1.0}, {ratio, -1.0}}, 0.0, kHighsInf);
    add_row(program.lp, {{ratio, 1.0}, {accept, -std::max(input.block_mar[b], taken)}}, 0.0, kHighsInf);
    if (input.block_excl_group[b] >= 0) groups[input.block_excl_group[b]][ratio] = 1.0;
  }
  for (const auto& [group, ratios] : groups) add_row(program.lp, ratios, -kHighsInf, 1.0);
}

void add_complex_orders(const ClearingInput& input, ClearingProgram& program) {
  for (std::size_t k = 0; k < input.n_sco(); ++k) {
    const std::int32_t accept = program.sco_accept_col[k];
    Row all{{accept, -taken}};
    std::map<std::int32_t, Row> power_in_period;
    std::map<std::int32_t, double> least_power;
    for (const std::size_t i : program.sco_orders[k]) {
      const std::int32_t ratio = program.col_of_order[i];
      if (!all.contains(ratio)) add_row(program.lp, {{accept, 1.0}, {ratio, -1.0}}, 0.0, kHighsInf);
      all[ratio] = 1.0;
      power_in_period[input.period_idx[i]][ratio] += input.power[i];
      least_power[input.period_idx[i]] = std::max(least_power[input.period_idx[i]], input.mav[i]);
    }
    add_row(program.lp, all, 0.0, kHighsInf);
    for (auto& [period, power] : power_in_period) {
      if (least_power[period] <= 0.0) continue;
      power[accept] = -least_power[period];
      add_row(program.lp, power, 0.0, kHighsInf);
    }
  }
}

}  // namespace

ClearingProgram build_program(const ClearingInput& input) {
  ClearingProgram program;
  program.lp.a_matrix_.format_ = MatrixFormat::kRowwise;
  number_columns(input, program);
  add_columns(input, program);
  add_balances(input, program);
  add_blocks(input, program);
  add_complex_orders(input, program);
  program.lp.a_matrix_.num_col_ = program.n_cols;
  program.lp.a_matrix_.num_row_ = program.lp.num_row_;
  return program;
}

}  // namespace zelk::clearing
