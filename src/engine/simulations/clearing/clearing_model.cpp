// A market with some of its paradoxical orders forbidden is cleared in two steps: the mixed-integer program says which
// blocks and complex orders are accepted. With these decisions fixed a linear program is left, and the duals of its
// balances are the prices.
//
// Several prices may fit, and the solver's leave an order with a loss that others spare it. Then each order g may buy
// back a share s_g of its sales q_gb in the balances b, for its costs c_g. To the program this adds
//
//     + sum_g c_g s_g  to the welfare,     + sum_g q_gb s_g  to balance b,     0 <= s_g <= 1
//
// The welfare stays the same just where some prices p_b fit at which no order loses, sum_b p_b q_gb >= c_g, and the
// duals are such prices.
//
// Usual terms: uniform prices, paradoxically rejected orders.

#include "engine/simulations/clearing/clearing_model.hpp"

#include <chrono>
#include <cmath>
#include <limits>
#include <map>
#include <ranges>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/lp/run_highs.hpp"

namespace zelk::clearing {

namespace {

constexpr std::string_view optimal = "Optimal";

/// What became of the solver's model in the solver's words. Adds the time that it took.
std::string solve(Highs& solver, double& seconds) {
  const auto start = std::chrono::steady_clock::now();
  const HighsModelStatus status = run_highs(solver);
  seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return solver.modelStatusToString(status);
}

}  // namespace

ClearingModel::ClearingModel(ClearingInput input, bool verbose, double mip_rel_gap, double time_limit_s)
    : input_(std::move(input)) {
  check(input_);
  program_ = build_program(input_);
  solver_.setOptionValue("output_flag", verbose);
  solver_.setOptionValue("log_to_console", verbose);
  solver_.setOptionValue("threads", 1);  // many markets are cleared side by side
  if (mip_rel_gap >= 0.0) solver_.setOptionValue("mip_rel_gap", mip_rel_gap);
  if (time_limit_s > 0.0) solver_.setOptionValue("time_limit", time_limit_s);
  solver_.getOptionValue("mip_rel_gap", default_mip_rel_gap_);
  pass(program_.lp);
}

void ClearingModel::setMipRelGap(double gap) {
  solver_.setOptionValue("mip_rel_gap", gap >= 0.0 ? gap : default_mip_rel_gap_);
}

ClearingResult ClearingModel::solveCandidate(const std::vector<std::uint8_t>& sco_allowed,
                                             const std::vector<std::uint8_t>& block_allowed,
                                             const std::vector<double>* hint) {
  if (sco_allowed.size() != input_.n_sco() || block_allowed.size() != input_.n_blocks()) {
    throw std::invalid_argument("allowed-mask sizes do not match the input");
  }
  HighsLp lp = allowed_program(sco_allowed, block_allowed);
  pass(lp);
  if (hint && hint->size() == static_cast<std::size_t>(n_cols())) {
    HighsSolution start;
    start.col_value = *hint;
    start.value_valid = true;
    solver_.setSolution(start);
  }

  ClearingResult result;
  result.status = solve(solver_, result.t_milp_s);
  if (result.status != optimal) return result;
  last_solution_ = solver_.getSolution().col_value;
  result.welfare = lp.objectiveValue(last_solution_);

  for (std::size_t j = 0; j < lp.integrality_.size(); ++j) {
    if (lp.integrality_[j] != HighsVarType::kInteger) continue;
    lp.col_lower_[j] = lp.col_upper_[j] = std::round(last_solution_[j]);
  }
  lp.integrality_.clear();
  pass(lp);
  const std::string status = solve(solver_, result.t_lp_s);
  result.optimal = status == optimal;
  if (!result.optimal) {
    result.status = "LP:" + status;
    return result;
  }
  read_shares(result);
  read_prices(result);
  if (!result.income_ok && nobody_buys_back(result)) read_prices(result);
  return result;
}

HighsLp ClearingModel::allowed_program(const std::vector<std::uint8_t>& sco_allowed,
                                       const std::vector<std::uint8_t>& block_allowed) const {
  HighsLp lp = program_.lp;
  const auto forbid = [&](std::int32_t column) { lp.col_upper_[static_cast<std::size_t>(column)] = 0.0; };
  for (std::size_t b = 0; b < input_.n_blocks(); ++b) {
    if (block_allowed[b]) continue;
    forbid(program_.block_ratio_col[b]);
    forbid(program_.block_accept_col[b]);
  }
  for (std::size_t k = 0; k < input_.n_sco(); ++k) {
    if (sco_allowed[k] || input_.sco_mic[k] <= 0.0) continue;
    forbid(program_.sco_accept_col[k]);
    for (const std::size_t i : program_.sco_orders[k]) forbid(program_.col_of_order[i]);
  }
  return lp;
}

/// Nothing of earlier programs sways this one.
void ClearingModel::pass(HighsLp lp) {
  if (solver_.passModel(std::move(lp)) == HighsStatus::kOk) return;
  const std::runtime_error error("HiGHS rejected the clearing model");
  for (std::size_t p = 0; p < input_.n_periods(); ++p) {
    const double least = input_.import_cap[p];
    const double most = input_.export_cap[p];
    if (least <= most) continue;
    throw Noted(error, zelk::format("the least flow import_cap[{}] is {}, above the largest, export_cap[{}], of {}", p,
                                    least, p, most));
  }
  throw error;
}

void ClearingModel::read_shares(ClearingResult& result) const {
  const std::vector<double>& values = solver_.getSolution().col_value;
  const auto value = [&](std::int32_t column) { return values[static_cast<std::size_t>(column)]; };
  for (const std::int32_t column : program_.flow_col) result.flow.push_back(value(column));
  for (const std::int32_t column : program_.col_of_order) result.ratio.push_back(value(column));
}

void ClearingModel::read_prices(ClearingResult& result) const {
  const HighsSolution& solution = solver_.getSolution();
  const auto price = [&](std::size_t balance) {
    const std::int32_t row = program_.balance_row[balance];
    if (row < 0) return std::numeric_limits<double>::quiet_NaN();
    return solution.row_dual[static_cast<std::size_t>(row)];
  };
  result.prices_es.clear();
  result.prices_pt.clear();
  for (std::size_t p = 0; p < input_.n_periods(); ++p) {
    result.prices_es.push_back(price(2 * p));
    result.prices_pt.push_back(price(2 * p + 1));
  }
  check_income(input_, result);
}

bool ClearingModel::nobody_buys_back(ClearingResult& result) {
  struct Offer {
    double cost = 0.0;
    std::map<HighsInt, double> power;  // in each balance
  };
  std::vector<Offer> offers(input_.n_par());
  for (std::size_t k = 0; k < input_.n_sco(); ++k) offers[k].cost = input_.sco_mic[k] / input_.dt;
  for (std::size_t i = 0; i < input_.n_orders(); ++i) {
    const std::int64_t g = paradox_index(input_, i);
    if (g < 0) continue;
    Offer& offer = offers[static_cast<std::size_t>(g)];
    const double power = result.ratio[i] * input_.power[i];
    offer.cost += input_.price[i] * power;
    if (input_.zone[i] < 2) offer.power[program_.balance_row[2 * input_.period_idx[i] + input_.zone[i]]] += power;
  }
  const double welfare = solver_.getInfo().objective_function_value;
  for (std::size_t g = 0; g < input_.n_par(); ++g) {
    if (!result.paradox_cleared[g]) continue;
    const auto rows = std::views::keys(offers[g].power) | std::ranges::to<std::vector>();
    const auto power = std::views::values(offers[g].power) | std::ranges::to<std::vector>();
    solver_.addCol(offers[g].cost, 0.0, 1.0, static_cast<HighsInt>(rows.size()), rows.data(), power.data());
  }
  return solve(solver_, result.t_lp_s) == optimal &&
         solver_.getInfo().objective_function_value <= welfare + rounding * (1.0 + std::abs(welfare));
}

}  // namespace zelk::clearing
