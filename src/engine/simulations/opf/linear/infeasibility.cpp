// A model without a solution has one when its rows may be broken. The breaches that are smallest in sum show where its
// limits clash:
//
//     min sum of s   with   a x + s⁺ - s⁻ = b,   a x - s <= b,   a x + s >= b

#include "engine/simulations/opf/linear/infeasibility.hpp"

#include <algorithm>
#include <format>
#include <functional>

#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

/// What the rows whose names begin like this ask for.
struct Meaning {
  std::string_view prefix;
  const char* text;
  std::function<std::string(const MultiCircuit&, std::size_t)> device = {};
};

template <typename List>
std::function<std::string(const MultiCircuit&, std::size_t)> name_in(List Assets::* list) {
  return [list](const MultiCircuit& grid, std::size_t i) {
    return i < (grid.*list).size() ? (grid.*list)[i]->name : std::string();
  };
}

const std::vector<Meaning>& meanings() {
  const auto generator = name_in(&Assets::generators);
  const auto battery = name_in(&Assets::batteries);
  const auto node = name_in(&Assets::fluid_nodes);
  static const std::vector<Meaning> table{
      {"kirchhoff_", "the power balance of a bus", name_in(&Assets::buses)},
      {"copper_plate_", "the power balance of the grid"},
      {"island_bus_", "the angle of a bus by itself", name_in(&Assets::buses)},
      {"ramp_", "a ramp of a generator", generator},
      {"gen_quad_", "the cost curve of a generator", generator},
      {"gen_reserve_", "the reserve of a generator", generator},
      {"gen_", "the limits of a generator", generator},
      {"max_prod_", "the limits of a candidate", generator},
      {"persist_", "the building of a candidate", generator},
      {"binary_bat_", "the commitment of a battery", battery},
      {"binary_", "the commitment of a generator", generator},
      {"area_spinning_reserve_", "the spinning reserve of an area", name_in(&Assets::areas)},
      {"batt_energy_", "the energy of a battery", battery},
      {"batt_", "the limits of a battery", battery},
      {"hvdc_", "the droop of an HVDC line", name_in(&Assets::hvdc_lines)},
      {"nodal_balance_", "the water of a reservoir", node},
      {"turbine_river_", "the water of the turbines at a reservoir", node},
      {"pump_river_", "the water of the pumps at a reservoir", node},
  };
  return table;
}

/// The model whose rows may be broken, and for each row the sum of its breaches.
std::pair<LpModel, std::vector<LpExp>> make_elastic(const LpModel& model) {
  LpModel elastic = model;
  std::vector<LpExp> breaches;
  std::vector<LpCstPtr> rows;
  LpExp total;
  for (const LpCstPtr& row : model.constraints()) {
    LpExp& breach = breaches.emplace_back();
    LpCst& loose = *rows.emplace_back(std::make_shared<LpCst>(*row));
    const auto may_break = [&](double sign) {
      const LpVarPtr s = elastic.add_var("", 0.0);
      loose.expr.addTerm(*s, sign);
      breach += s;
    };
    if (row->sense != LpConstraintType::LEQ) may_break(1.0);
    if (row->sense != LpConstraintType::GEQ) may_break(-1.0);
    total += breach;
  }
  elastic.set_constraints(rows);
  elastic.minimize(std::move(total));
  return {std::move(elastic), std::move(breaches)};
}

/// The two numbers at the end of a row's name: its step and its device.
std::pair<std::size_t, std::size_t> read_position(std::string_view name, std::string_view prefix) {
  const auto digit = std::ranges::find_if(name.substr(prefix.size()), [](char c) { return c >= '0' && c <= '9'; });
  const std::string numbers(digit, name.end());
  const std::size_t underscore = numbers.find('_');
  if (numbers.empty() || underscore == std::string::npos) return {0, 0};
  return {std::strtoull(numbers.c_str(), nullptr, 10), std::strtoull(numbers.c_str() + underscore + 1, nullptr, 10)};
}

}  // namespace

void explain_infeasibility(const LpModel& model, const MultiCircuit& grid,
                           const std::vector<std::uint64_t>& time_indices, Logger& log) {
  const auto [elastic, breaches] = make_elastic(model);
  const LpResult result = elastic.solve(MIPSolvers::HIGHS, false, 1);
  if (!result.optimal) return;
  constexpr double noise = 1e-6;
  constexpr int most = 10;
  int told = 0;
  for (std::size_t i = 0; i < breaches.size() && told < most; ++i) {
    if (result.getExpValue(breaches[i]) <= noise) continue;
    const std::string& name = model.constraints()[i]->name;
    const auto meaning = std::ranges::find_if(meanings(), [&](const Meaning& m) { return name.starts_with(m.prefix); });
    if (meaning == meanings().end()) continue;
    const auto [t, device] = read_position(name, meaning->prefix);
    log.add_error(std::format("Nothing meets all limits. What clashes: {}", meaning->text),
                  meaning->device ? meaning->device(grid, device) : "",
                  t < time_indices.size() ? std::format("time step {}", time_indices[t]) : "");
    ++told;
  }
}

}  // namespace zelk
