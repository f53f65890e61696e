#pragma once

// Finds what overloads branches, by AC power flows of the intact grid and of every outage. Where an outage has no
// solution, the power that stays open counts in place of its flows: see open_power.cpp.

#include <map>
#include <memory>
#include <set>

#include "engine/core/unlimited.hpp"
#include "engine/simulations/contingencies/outage_power_flow.hpp"
#include "engine/simulations/curtailment/fleet.hpp"

namespace zelk {

constexpr double clearance = 1e-4;  // share of a rating that relief leaves free

/// What all time steps of a study share.
struct CurtailmentStudy {
  const MultiCircuit& grid;
  const CurtailmentOptions options;
  PowerFlowOptions power_flow;
  StepCompiler compiler;
  std::vector<GeneratorRole> roles;
  std::vector<Outage> outages;
  Logger log;  // of the devices that contingencies name in vain

  /// Refuses options that no study can work with.
  CurtailmentStudy(const MultiCircuit& grid, const CurtailmentOptions& options);
};

/// What a branch carries in the intact grid or after an outage, where it has been too much under some dispatch. Near
/// the dispatch that was looked at it follows the power p of the generators: size(p) = at_rest + slopes·p.
struct Congestion {
  std::optional<arma::uword> branch;  // none: the outage has no solution, and so much power stays open
  std::optional<std::size_t> outage;  // none: the intact grid
  double size = 0.0;                  // MVA at the end that carries more
  double rating = 0.0;                // MVA
  double limit = 0.0;                 // MVA that relief aims at
  double active_share = 1.0;          // MW per MVA: its slopes are so much smaller than those of the active power
  bool is_reverse = false;            // it flows to -> from
  bool is_overload = false;
  double at_rest = 0.0;                             // MVA
  std::shared_ptr<const arma::sp_vec> slopes = {};  // MVA per MW of each generator

  /// From the dispatch `p` on that has led to its size.
  void follow(const arma::vec& p, std::shared_ptr<const arma::sp_vec> by_power) {
    slopes = std::move(by_power);
    at_rest = size - arma::dot(*slopes, p);
  }
  /// Has it grow by `more` on the `way` from the dispatch `p` on, where it stays what it is.
  void grow(const arma::vec& p, const arma::sp_vec& way, double more) {
    const arma::sp_vec change = more / arma::dot(way, way) * way;
    slopes = std::make_shared<arma::sp_vec>(*slopes + change);
    at_rest -= arma::dot(change, p);
  }
  double size_at(const arma::vec& p) const { return at_rest + arma::dot(*slopes, p); }
  double excess_at(const arma::vec& p) const { return size_at(p) - limit; }

  using Key = std::tuple<std::optional<std::size_t>, std::optional<arma::uword>, bool>;
  Key key() const { return {outage, branch, is_reverse}; }

  using State = std::pair<std::optional<arma::uword>, bool>;
  /// Congestions of the same state cost together as much as the worst of them.
  State state() const { return {branch, outage.has_value()}; }
};

/// In the order of their keys.
using Congestions = std::vector<Congestion>;

bool is_safe(const Congestions& congestions);

/// One time step under one dispatch after the other.
class Screening {
 public:
  /// Refers to all of them. The compiler has compiled the step that `nc` is. The threads share the outages.
  Screening(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc, unsigned n_threads);

  /// What a dispatch `p` congests, or has done so under an earlier one. Nothing where the intact grid has no solution.
  std::optional<Congestions> look_at(const arma::vec& p, const Flags& is_in_service, double load_factor);

  /// From now on relief goes down to the ratings also where remedial actions seem to help.
  void forget_srap() { counts_on_srap_ = false; }

 private:
  std::vector<Congestions> solve_outages(const SolvedStep& step);
  Congestions solve_outage(std::size_t c, const SolvedStep& step, OutagePowerFlow& rest) const;
  Congestions find_congestions(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                               const NumericPowerFlowResults& results) const;
  void find_slopes(const NumericalCircuit& nc, const NumericPowerFlowResults& results, Congestions& congestions) const;
  void set_slopes(const arma::vec& of_buses, const NumericalCircuit& nc, Congestion& congestion) const;
  void count_on_srap(const GeneratorData& generators, Congestion& congestion) const;

  const CurtailmentStudy& study_;
  StepCompiler& compiler_;
  const PassiveBranchData& branches_;
  arma::uvec monitored_;
  double target_;  // share of a rating that relief aims at
  unsigned n_threads_;
  bool counts_on_srap_;
  std::set<Congestion::Key> known_;           // flows that have been too high
  arma::vec p_;                               // the dispatch at hand
  std::map<arma::uword, Congestion> intact_;  // of the intact grid, by their branches
  Pool<LuMemory> factors_{[] { return LuMemory(); }};
};

}  // namespace zelk
