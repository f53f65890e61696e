// A model without a solution has one when its rows may be broken. The breaches that are smallest in sum show where its
// limits clash:
//
//     min sum of s   with   a x + s⁺ - s⁻ = b,   a x - s <= b,   a x + s >= b
//
// See J. W. Chinneck, "Feasibility and Infeasibility in Optimization", 2008.

#include "engine/simulations/opf/linear/infeasibility.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>

#include "engine/core/format.hpp"
#include "engine/simulations/opf/linear/variables.hpp"

namespace zelk {

namespace {

std::vector<Meaning>& meanings() {
  static std::vector<Meaning> of_all_blocks{{"", ""}};
  return of_all_blocks;
}

const Meaning& find_meaning(std::string_view name) {
  return *std::ranges::max_element(
      meanings(), {}, [&](const Meaning& m) { return name.starts_with(m.prefix) ? m.prefix.size() + 1 : 0; });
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
  Explanation(const MultiCircuit& grid, std::span<const std::uint64_t> time_indices, Logger& log)
      : grid_(grid), time_indices_(time_indices), log_(log) {}

  /// `name` is that of a column or row.
  void tell(std::string_view name, double breach = 0.0) {
    constexpr int most = 10;
    if (told_ == most) return;
    const Meaning& meaning = find_meaning(name);
    const auto [step, device] = read_position(name);
    std::string place = meaning.device && device ? meaning.device(grid_, *device) : "";
    if (step) place += zelk::format("@t={}", time_indices_[*step]);
    log_.add_error(zelk::format("Nothing meets all limits. What clashes: {}", *meaning.text ? meaning.text : name),
                   place, amount_of(breach * meaning.missing_if, meaning.unit));
    ++told_;
  }

  bool has_told() const { return told_ > 0; }

 private:
  std::string amount_of(double missing, RowUnit unit) const {
    const auto count_in = [&](const char* name, double size) {
      return zelk::format("{:.6g} {} too {}", std::abs(missing) * size, name, missing > 0.0 ? "little" : "much");
    };
    switch (unit) {
      case RowUnit::Power:
        return count_in("MW", grid_.Sbase);
      case RowUnit::Water:
        return count_in("m³", volume_unit);
      case RowUnit::Other:
        return "";
    }
    return "";
  }

  /// The step, unless a row joins all of them, and the device: the first numbers that stand by themselves in a name.
  static std::array<std::optional<std::size_t>, 2> read_position(std::string_view name) {
    std::optional<std::size_t> step, device;
    for (const auto word : std::views::split(name, '_')) {
      const bool is_number = !word.empty() && std::ranges::all_of(word, [](char c) { return c >= '0' && c <= '9'; });
      if (is_number && !step) step = std::exchange(device, std::stoull(std::string(word.begin(), word.end())));
    }
    return {step, device};
  }

  const MultiCircuit& grid_;
  std::span<const std::uint64_t> time_indices_;
  Logger& log_;
  int told_ = 0;
};

}  // namespace

Meanings::Meanings(std::initializer_list<Meaning> of_block) { meanings().append_range(of_block); }

void explain_infeasibility(const LpModel& model, const MultiCircuit& grid, std::span<const std::uint64_t> time_indices,
                           Logger& log) {
  Explanation explanation(grid, time_indices, log);
  for (const LpVarPtr& var : model.vars()) {
    if (var->lb > var->ub) explanation.tell(var->name);
  }
  if (explanation.has_told()) return;

  const auto [elastic, breaches] = make_elastic(model);
  const auto tell_breaches = [&] {
    const LpResult result = elastic.solve(MIPSolvers::HIGHS, false, 1);
    for (std::size_t i = 0; result.optimal && i < breaches.size(); ++i) {
      const double breach = result.getExpValue(breaches[i]);
      if (std::abs(breach) > lp_tolerance) explanation.tell(model.constraints()[i]->name, breach);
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
