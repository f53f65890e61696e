/*
 * Names the columns and rows of a step and books power at buses. Generation and demand go straight
 * into the injection of their bus, transfers into separate balances, and add_cst lets a row reach
 * back to older columns only where may_look_back allows it.
 */
#include "engine/simulations/opf/linear/opf_step.hpp"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace zelk {

std::string OpfStep::name(const char* prefix, std::size_t i) const {
  std::string text = prefix;
  const auto append = [&](std::size_t number) {
    // The largest 64-bit number, 18446744073709551615, has 20 digits, so to_chars can't run out of
    // room.
    char digits[20];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
  };
  append(t);
  text += '_';
  append(i);
  return text;
}

LpCstPtr OpfStep::add_cst(const char* prefix, std::size_t i, LpCst row) {
  const auto is_older = [&](const CoefficientMap::Term& term) { return term.first < first_column; };
  if (!may_look_back && std::ranges::any_of(row.expr.coefficients, is_older)) {
    throw std::logic_error(name(prefix, i) + " ties two steps: ask is_joined or follows_another before");
  }
  return model.add_cst(std::move(row), name(prefix, i));
}

void OpfStep::add_generation(std::int64_t bus, const LpAtom& p) {
  vars.bus_vars.bus_injection.at(t, bus).ensureMutableExp() += p;
}

void OpfStep::add_demand(std::int64_t bus, const LpAtom& p) {
  vars.bus_vars.bus_injection.at(t, bus).ensureMutableExp() -= p;
}

void OpfStep::add_transfer(std::int64_t from, std::int64_t to, const LpAtom& flow) {
  balances.at(from) -= flow;
  balances.at(to) += flow;
}

}  // namespace zelk
