#include "engine/simulations/opf/linear/opf_step.hpp"

#include <charconv>

namespace zelk {

std::string OpfStep::name(const char* prefix, std::size_t i) const {
  std::string text = prefix;
  const auto append = [&](std::size_t number) {
    char digits[20];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
  };
  append(t);
  text += '_';
  append(i);
  return text;
}

void OpfStep::add_generation(std::int64_t bus, const LpAtom& p) {
  BusVars& buses = vars.bus_vars;
  for (LpMat* sum : {&buses.bus_balance, &buses.bus_injection, &buses.bus_generation}) {
    sum->at(t, bus).ensureMutableExp() += p;
  }
}

void OpfStep::add_demand(std::int64_t bus, const LpAtom& p) {
  for (LpMat* sum : {&vars.bus_vars.bus_balance, &vars.bus_vars.bus_injection}) {
    LpAtom::addAtomToExp(sum->at(t, bus).ensureMutableExp(), p, -1.0);
  }
}

void OpfStep::add_transfer(std::int64_t from, std::int64_t to, const LpAtom& flow) {
  LpMat& balance = vars.bus_vars.bus_balance;
  LpAtom::addAtomToExp(balance.at(t, from).ensureMutableExp(), flow, -1.0);
  LpAtom::addAtomToExp(balance.at(t, to).ensureMutableExp(), flow, 1.0);
}

}  // namespace zelk
