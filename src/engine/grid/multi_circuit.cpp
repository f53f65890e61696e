/*
 * Gives a grid its identity, counts its device families and adds default devices to its lists. The
 * counts unfold the tuples of list references tied together in the header, so a list added to a
 * family there is counted here with no further change. The create functions share one helper,
 * which lists the new device and returns a second owner of it.
 */
#include "engine/grid/multi_circuit.hpp"

#include <iostream>

#include "engine/core/idtag.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

// A fold over + has no value for an empty pack, so a family needs at least one list to compile.
constexpr auto total_size = [](const auto&... lists) { return (lists.size() + ...); };

// The number is the current length plus one: with three buses listed, the next is "Bus4". Callers
// evaluate this before `create` appends, so a device does not count itself.
template <typename T>
std::string next_name(const char* prefix, const DeviceList<T>& list) {
  return prefix + std::to_string(list.size() + 1);
}

template <typename T, typename... Args>
std::shared_ptr<T> create(DeviceList<T>& list, Args&&... args) {
  // The list and the caller then own the device together.
  return list.emplace_back(std::make_shared<T>(std::forward<Args>(args)...));
}

}  // namespace

MultiCircuit::MultiCircuit(std::size_t nt, std::string name, const std::string& idtag, double Sbase, double fBase)
    : Assets(nt), idtag(normalize_idtag(idtag)), name(std::move(name)), Sbase(Sbase), fBase(fBase) {}

void MultiCircuit::print_stats() const {
  std::cout << "Grid stats: \n\tidtag: " << idtag << '\n';
  print_counts();
}

std::size_t MultiCircuit::get_branch_number() const { return std::apply(total_size, branch_lists()); }
std::size_t MultiCircuit::get_load_like_number() const { return std::apply(total_size, load_like_lists()); }
std::size_t MultiCircuit::get_shunt_like_number() const { return std::apply(total_size, shunt_like_lists()); }

std::shared_ptr<Bus> MultiCircuit::create_bus() {
  return create(buses, BusArgs{.nt = nt, .name = next_name("Bus", buses)});
}

std::shared_ptr<BusBar> MultiCircuit::create_bus_bar() {
  return create(bus_bars, next_name("BusBar", bus_bars), "", "");
}

std::shared_ptr<Winding> MultiCircuit::create_winding() { return create(windings, WindingArgs{.nt = nt}); }

std::shared_ptr<Battery> MultiCircuit::create_battery() {
  return create(batteries, BatteryArgs{.nt = nt, .name = next_name("Battery", batteries)});
}

std::shared_ptr<ControllableShunt> MultiCircuit::create_controllable_shunt() {
  return create(controllable_shunts,
                ControllableShuntArgs{.nt = nt, .name = next_name("ControllableShunt", controllable_shunts)});
}

std::shared_ptr<ContingencyGroup> MultiCircuit::create_contingency_group() {
  return create(contingency_groups, next_name("ContingencyGroup", contingency_groups));
}

std::shared_ptr<InvestmentGroup> MultiCircuit::create_investment_group() {
  return create(investment_groups, next_name("InvestmentGroup", investment_groups));
}

std::shared_ptr<DcLine> MultiCircuit::create_dc_line() {
  return create(dc_lines, DcLineArgs{.nt = nt, .name = next_name("DcLine", dc_lines)});
}

}  // namespace zelk
