#pragma once

#include <armadillo>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Which investment groups are built, in the order of the grid's list.
using Combination = std::vector<bool>;

/// A group is built where its value is at least 0.5.
Combination to_combination(const arma::rowvec& x);

/// The investment groups of a grid, each with its investments in the order of the grid's list.
struct InvestmentGroupTable {
  std::vector<std::string> group_names;
  std::vector<std::vector<std::shared_ptr<Investment>>> group_investments;
  arma::vec group_capex;

  explicit InvestmentGroupTable(const MultiCircuit& grid);

  std::size_t size() const { return group_names.size(); }
  double capex(const Combination& combination) const;
  std::string describe(const Combination& combination) const;
};

/// Warns of investments whose device the grid does not have, or that are in something that cannot be switched. Refuses
/// buses that share an idtag: a copy of the grid would take one for the other.
void check_investments(const MultiCircuit& grid, const InvestmentGroupTable& groups, Logger& logger);

/// A copy of a grid in which one combination after the other can be built.
class PlannedGrid {
 public:
  /// The groups have to last as long as this. Of the time axis it keeps the first `nt` steps.
  PlannedGrid(const MultiCircuit& grid, const InvestmentGroupTable& groups, std::size_t nt);

  /// The grid with these groups built, all others as they were given. Of two investments in one device the later one
  /// counts.
  const MultiCircuit& build(const Combination& combination);

  /// The service of a device that some investment switches.
  struct Target {
    std::function<void(bool)> set;  // at all steps
    std::function<void()> restore;
  };
  using Targets = std::unordered_map<std::string, Target>;  // by the device's idtag

 private:
  MultiCircuit grid_;
  const InvestmentGroupTable& groups_;
  Targets targets_;
};

}  // namespace zelk
