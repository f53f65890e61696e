// A model without a solution has one when its rows may be broken. The breaches that are smallest in sum show where its
// limits clash:
//
//     min sum of s   with   a x + s⁺ - s⁻ = b,   a x - s <= b,   a x + s >= b

#include "engine/simulations/opf/linear/infeasibility.hpp"

#include <algorithm>
#include <cmath>
#include <format>
#include <functional>
#include <ranges>

#include "engine/grid/device_classes.hpp"
#include "engine/simulations/opf/linear/variables.hpp"

namespace zelk {

namespace {

/// What the columns and rows whose names begin like this stand for.
struct Meaning {
  std::string_view prefix;
  const char* text;
  std::function<std::string(const MultiCircuit&, std::size_t)> device = {};
  const char* unit = "";    // of the row, where its breach tells something
  double missing_if = 1.0;  // the sign that a breach has where something is missing
  double weight = 1.0;      // above 1 where the balance that suffers says more
};

template <typename List>
std::function<std::string(const MultiCircuit&, std::size_t)> name_in(List Assets::* list) {
  return [list](const MultiCircuit& grid, std::size_t i) {
    return i < (grid.*list).size() ? (grid.*list)[i]->name : std::string();
  };
}

std::string name_of_branch(const MultiCircuit& grid, std::size_t i) {
  std::string name;
  const auto look_in = [&](const auto& list) {
    if (i < list.size()) name = list[i]->name;
    i -= list.size();  // beyond the end of all later lists once it is found
  };
  std::apply([&](const auto&... lists) { (look_in(lists), ...); }, grid.branch_lists());
  return name;
}

const std::vector<Meaning>& meanings() {
  const auto generator = name_in(&Assets::generators);
  const auto battery = name_in(&Assets::batteries);
  const auto node = name_in(&Assets::fluid_nodes);
  static const std::vector<Meaning> table{
      {"kirchhoff_", "the power balance of a bus", name_in(&Assets::buses), "MW"},
      {"copper_plate_", "the power balance of the grid", {}, "MW"},
      {"island_bus_", "the angle of an isolated bus", name_in(&Assets::buses)},
      {"ramp_", "a ramp of a generator", generator},
      {"gen_quad_", "the cost curve of a generator", generator},
      {"gen_reserve_", "the reserve of a generator", generator},
      {"gen_", "the limits of a generator", generator},
      {"min_prod_", "the limits of a candidate", generator},
      {"max_prod_", "the limits of a candidate", generator},
      {"persist_", "the building of a candidate", generator},
      {"binary_bat_", "the commitment of a battery", battery},
      {"binary_", "the commitment of a generator", generator},
      {"area_spinning_reserve_", "the spinning reserve of an area", name_in(&Assets::areas), "MW"},
      {"batt_energy_", "the energy of a battery", battery, "", 1.0, 100.0},
      {"batt_", "the limits of a battery", battery},
      {"charging_", "the limits of a battery", battery},
      {"discharging_", "the limits of a battery", battery},
      {"hvdc_", "the droop of an HVDC line", name_in(&Assets::hvdc_lines), "", 1.0, 100.0},
      {"nodal_balance_", "the water of a reservoir", node, "m³", -1.0},
      {"turbine_river_", "the water of the turbines at a reservoir", node},
      {"pump_river_", "the water of the pumps at a reservoir", node},
      {"level_", "the levels of a reservoir", node},
      {"tap_ang_", "the angles of a phase shifter", name_of_branch},
      {"Va_", "the angles of a bus", name_in(&Assets::buses)},
      {"Vm_", "the voltages of a bus", name_in(&Assets::buses)},
      {"", ""},  // any other tells its name
  };
  return table;
}

const Meaning& find_meaning(std::string_view name) {
  return *std::ranges::find_if(meanings(), [&](const Meaning& m) { return name.starts_with(m.prefix); });
}

/// The model whose rows may be broken, and for each row by how much: what has to be added on its left side.
std::pair<LpModel, std::vector<LpExp>> make_elastic(const LpModel& model) {
  LpModel elastic = model;
  std::vector<LpExp> breaches;
  std::vector<LpCstPtr> rows;
  LpExp total;
  for (const LpCstPtr& row : model.constraints()) {
    LpExp& breach = breaches.emplace_back();
    const double weight = find_meaning(row->name).weight;
    const auto may_break = [&](double sign) {
      const LpVarPtr s = elastic.add_var("", 0.0);
      breach.addTerm(*s, sign);
      total.addTerm(*s, weight);
    };
    if (row->sense != LpConstraintType::LEQ) may_break(1.0);
    if (row->sense != LpConstraintType::GEQ) may_break(-1.0);
    rows.emplace_back(std::make_shared<LpCst>(*row))->expr += breach;
  }
  elastic.set_constraints(rows);
  elastic.minimize(std::move(total));
  return {std::move(elastic), std::move(breaches)};
}

/// Tells the clashes in the words of the grid.
class Explanation {
 public:
  Explanation(const MultiCircuit& grid, const std::vector<std::uint64_t>& time_indices, Logger& log)
      : grid_(grid), time_indices_(time_indices), log_(log) {}

  /// `name` is that of a column or row.
  void tell(std::string_view name, double breach = 0.0) {
    constexpr int most = 10;
    if (told_ == most) return;
    const Meaning& meaning = find_meaning(name);
    const auto [t, device] = read_position(name);
    std::string amount;
    if (*meaning.unit != '\0') {
      const double unit = meaning.unit == std::string_view("MW") ? grid_.Sbase : volume_unit;
      const double missing = breach * meaning.missing_if * unit;
      amount = std::format("{:.6g} {} too {}", std::abs(missing), meaning.unit, missing > 0.0 ? "little" : "much");
    }
    log_.add_error(std::format("Nothing meets all limits. What clashes: {}", *meaning.text ? meaning.text : name),
                   std::format("{}@t={}", meaning.device ? meaning.device(grid_, device) : "", time_indices_.at(t)),
                   amount);
    ++told_;
  }

  bool has_told() const { return told_ > 0; }

 private:
  /// The first two numbers that stand by themselves in a name: its step and its device.
  static std::pair<std::size_t, std::size_t> read_position(std::string_view name) {
    std::vector<std::size_t> numbers;
    for (const auto word : std::views::split(name, '_')) {
      const bool is_number = !word.empty() && std::ranges::all_of(word, [](char c) { return c >= '0' && c <= '9'; });
      if (is_number) numbers.push_back(std::stoull(std::string(word.begin(), word.end())));
    }
    numbers.resize(std::max<std::size_t>(numbers.size(), 2));
    return {numbers[0], numbers[1]};
  }

  const MultiCircuit& grid_;
  const std::vector<std::uint64_t>& time_indices_;
  Logger& log_;
  int told_ = 0;
};

}  // namespace

void explain_infeasibility(const LpModel& model, const MultiCircuit& grid,
                           const std::vector<std::uint64_t>& time_indices, Logger& log) {
  Explanation explanation(grid, time_indices, log);
  for (const LpVarPtr& var : model.vars()) {
    if (var->lb > var->ub) explanation.tell(var->name);
  }
  if (explanation.has_told()) return;

  const auto [elastic, breaches] = make_elastic(model);
  const auto tell_breaches = [&] {
    const LpResult result = elastic.solve(MIPSolvers::HIGHS, false, 1);
    constexpr double noise = 1e-6;
    for (std::size_t i = 0; result.optimal && i < breaches.size(); ++i) {
      const double breach = result.getExpValue(breaches[i]);
      if (std::abs(breach) > noise) explanation.tell(model.constraints()[i]->name, breach);
    }
  };
  // Most clashes show without the integers, and far sooner.
  std::vector<LpVarPtr> integers;
  std::ranges::copy_if(elastic.vars(), std::back_inserter(integers), [](const LpVarPtr& var) { return var->is_int; });
  for (const LpVarPtr& var : integers) var->is_int = false;
  tell_breaches();
  if (explanation.has_told() || integers.empty()) return;
  for (const LpVarPtr& var : integers) var->is_int = true;
  tell_breaches();
}

}  // namespace zelk
