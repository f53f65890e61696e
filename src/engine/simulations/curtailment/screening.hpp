#pragma once

// Finds what overloads branches, by AC power flows of the intact grid and of every outage. Where an outage has no
// solution, its flows are estimated from those before it, as linear_outages.hpp tells.

#include <map>
#include <memory>
#include <span>
#include <tuple>

#include "engine/simulations/contingencies/linear_outages.hpp"
#include "engine/simulations/contingencies/outage_power_flow.hpp"
#include "engine/simulations/curtailment/fleet.hpp"

namespace zelk {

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

/// The flow on a branch in the intact grid or after an outage, where it has been too high under some dispatch.
struct Congestion {
  arma::uword branch = 0;
  std::optional<std::size_t> outage;  // none: the intact grid
  double flow = 0.0;                  // MW at the end that carries more, positive from -> to
  double size = 0.0;                  // MVA there
  double rating = 0.0;                // MVA
  double limit = 0.0;                 // MW that relief aims at: what reactive power leaves of the rating
  bool is_overload = false;
  std::size_t near_misses = 0;                        // looks that have found it overloaded by less than 1 %
  std::shared_ptr<const arma::sp_vec> sensitivities;  // MW on the branch per MW of each generator

  double sign() const { return flow < 0.0 ? -1.0 : 1.0; }
  double excess() const { return std::abs(flow) - limit; }
  /// After a change of the dispatch, in MW for each generator.
  double flow_after(const arma::vec& change) const { return flow + arma::dot(*sensitivities, change); }
  double excess_after(const arma::vec& change) const { return sign() * flow_after(change) - limit; }
  double sensitivity(std::size_t generator) const { return (*sensitivities)[generator]; }
  /// MW by which the overload grows per MW of a generator.
  double effect(std::size_t generator) const { return sign() * sensitivity(generator); }
};

/// What a dispatch does to the grid.
struct Findings {
  bool is_solved = false;  // the power flow of the intact grid has a solution
  std::vector<Congestion> congestions;
  std::vector<std::size_t> unsolved;  // outages without a solution

  bool is_safe() const;
  /// What tells the better of two unsafe dispatches: the overloads of the intact grid, which are there already, then
  /// the outages without a solution, then MVA of all overloads together.
  std::tuple<double, std::size_t, double> harm() const;
};

/// One time step under one dispatch after the other.
class Screening {
 public:
  /// Refers to both. The compiler has compiled the step that `nc` is. The threads share the outages.
  Screening(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc, unsigned n_threads);

  /// Flows that have been too high under an earlier dispatch are always among the findings. Whether the intact grid has
  /// a solution is up to Newton's method alone where others aren't worth their time.
  Findings look_at(const Fleet& fleet, double load_factor, bool tries_all_methods);

 private:
  using Key = std::pair<std::optional<std::size_t>, arma::uword>;
  /// What a power flow has shown.
  struct Flows {
    bool is_solved = true;
    std::vector<Congestion> congestions;
  };

  void look_at_outages(const SolvedStep& step, const LinearStep& linear, Findings& findings);
  void solve_outages(const SolvedStep& step, const LinearStep& linear, std::span<const arma::uword> outages,
                     Findings& findings);
  Flows solve_outage(std::size_t c, const LinearStep& linear, OutagePowerFlow& rest) const;
  std::optional<arma::cx_vec> estimate_changes(const LinearStep& linear, std::size_t c) const;
  double target_after(std::size_t near_misses) const;
  std::vector<Congestion> find_congestions(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                                           const NumericPowerFlowResults& results, bool may_act) const;
  void add(std::vector<Congestion> congestions, Findings& findings);
  std::shared_ptr<const arma::sp_vec> find_sensitivities(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                                                         const arma::vec& of_buses) const;
  template <typename F>
  void for_each_outage(std::size_t count, F&& f) const;
  bool is_relieved_by_srap(const NumericalCircuit& nc, const NumericPowerFlowResults& results) const;

  const CurtailmentStudy& study_;
  StepCompiler& compiler_;
  unsigned n_threads_;
  arma::uvec monitored_;
  arma::vec rates_;
  arma::vec outage_rates_;
  arma::vec protection_rates_;
  std::map<Key, Congestion> known_;  // flows that have been too high, as they were last
  Pool<LuMemory> factors_{[] { return LuMemory(); }};
  std::vector<std::size_t> unsolved_;  // outages without a solution at the last look
};

}  // namespace zelk
