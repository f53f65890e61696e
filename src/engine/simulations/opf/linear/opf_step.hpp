#pragma once

#include <set>
#include <string>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/lp/model.hpp"
#include "engine/simulations/opf/linear/variables.hpp"
#include "engine/simulations/opf/options.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

struct LinearOpfStudy;

/// What the stores hold before the first step of a group.
struct StoredEnergy {
  arma::vec batteries;   // MWh
  arma::vec reservoirs;  // m³
};

/// Whether two plans that were made apart may follow one another: a limit over time holds between their steps, and
/// being planned together would save nothing there. Each limit has a rule of its own.
using CanFollow = bool (*)(const LinearOpfStudy& study, const OptimalPowerFlowResults& results, std::uint64_t last,
                           std::uint64_t t);

/// Ends an attempt to solve steps apart.
struct StepsAreTied {};

/// The only way from a step to the one before it: who asks for that says whether they need a model together.
class LastStep {
 public:
  /// Without `stored` steps are solved apart; `rules` collects what their plans have to keep.
  LastStep(const LinearOpfVars* vars, const StoredEnergy* stored, std::set<CanFollow>& rules)
      : vars_(vars), stored_(stored), rules_(rules) {}

  /// Its variables, none at the first step of a group. All steps of a group get one model.
  const LinearOpfVars* tied_vars() const {
    stored();
    return vars_;
  }
  /// The same, but faster in large grids, for a limit between neighbouring steps that such a rule can judge: these get
  /// one model where it finds that they need it. Until then each is the first.
  const LinearOpfVars* vars_if_tied(CanFollow rule) {
    rules_.insert(rule);
    return vars_;
  }
  /// What stores begin with: groups are solved one after the other.
  const StoredEnergy& stored() const {
    if (!stored_) throw StepsAreTied();
    return *stored_;
  }

 private:
  const LinearOpfVars* vars_;
  const StoredEnergy* stored_;
  std::set<CanFollow>& rules_;
};

/// What each MWh costs that a unit does not draw although it is told to: as much as that of a load by default.
inline constexpr double withdrawal_shedding_cost = 1200.0;

/// A time step on its way into the model of its group. Each block adds the columns, rows and costs of a family of
/// devices, in the order of the steps: ramps and stores ask `last` for the step before.
///
/// Powers in the model are per unit of Sbase, and so are costs: a cost per MWh multiplies a power as it is, and any
/// other is divided by Sbase. They are those of an hour: the model counts them as long as the step lasts.
struct OpfStep {
  std::string number;              // "3_", as names have it
  double hours;                    // how long it lasts
  double hours_since_last;         // from the step before it in its group, for ramps
  bool is_apart;                   // another model holds the step before
  const arma::uvec& units_before;  // states of units before the first step of the model; empty where nobody knows them
  LastStep last;
  const NumericalCircuit& nc;
  const OptimalPowerFlowOptions& options;
  const arma::vec& candidate_sizes;  // MW
  LpModel& model;
  LinearOpfVars& vars;
  LpExp& objective;  // of an hour
  Logger& log;
  std::vector<LpExp> balances = {};  // all that enters each bus, while the network is added

  double per_unit(double value) const { return value / nc.Sbase; }
  /// What is paid once, such as a start, however long the step lasts.
  double paid_once(double cost) const { return per_unit(cost) / hours; }

  /// The bus of the circuit that stands for one of the grid: another one behind a closed switch.
  std::size_t merged_bus(std::size_t bus) const {
    return nc.branches_reduced && bus < nc.bus_map.size() ? nc.bus_map[bus] : bus;
  }

  /// "gen_p_3_12" of device 12 at step 3.
  std::string name(const char* prefix, std::size_t i) const { return prefix + number + std::to_string(i); }

  LpVarPtr add_var(const char* prefix, std::size_t i, double lb, double ub) {
    return model.add_var(name(prefix, i), lb, ub);
  }
  /// One without cost that follows from others, such as an angle from the powers: solving starts with the others alone
  /// to be chosen. Without branches only stores do, each step from the one before: there HiGHS finds a far better start
  /// by itself.
  LpVarPtr add_dependent_var(const char* prefix, std::size_t i, double lb, double ub) {
    const LpVarPtr var = add_var(prefix, i, lb, ub);
    var->is_dependent = nc.passive_branch_data.nelm > 0;
    return var;
  }
  LpVarPtr add_bin(const char* prefix, std::size_t i) { return model.add_bin(name(prefix, i)); }
  /// A limit on flows has these in its row: by what they follow from alone, prices wouldn't know of it.
  LpCstPtr add_cst(const char* prefix, std::size_t i, LpCst row) {
    return model.add_cst(std::move(row), name(prefix, i));
  }

  /// A unit feeds power into its bus.
  void add_generation(std::int64_t bus, const LpAtom& p) {
    vars.bus_vars.bus_injection.at(bus).ensureMutableExp() += p;
  }
  /// A load or shunt draws power from it.
  void add_demand(std::int64_t bus, const LpAtom& p) { vars.bus_vars.bus_injection.at(bus).ensureMutableExp() -= p; }
  /// Power leaves one bus and reaches another.
  void add_transfer(std::int64_t from, std::int64_t to, const LpAtom& flow) {
    balances.at(from) -= flow;
    balances.at(to) += flow;
  }
};

// The blocks, in the order in which a step calls them.

void add_loads(OpfStep& step);
void add_shunts(OpfStep& step);

// One of these, as the dispatch mode says.
void add_generators(OpfStep& step);
void add_generators_uc(OpfStep& step);
void add_generators_redispatch(OpfStep& step);
void add_generators_expansion(OpfStep& step);

/// The states of units at each step, which the next one goes on from: whether they run, or are built.
const arma::umat& unit_states(const OptimalPowerFlowOptions& options, const OptimalPowerFlowResults& results);

/// Whether a plan that was made without knowing the states before it is as good as one that knows them.
bool go_on_from(const arma::uvec& before, const LinearOpfStudy& study, const OptimalPowerFlowResults& results,
                std::uint64_t t);

/// Adds how often each unit starts to a model whose steps are complete: a single row, as for any sum over time. The
/// results tell what earlier groups have done.
void count_starts(const std::vector<LinearOpfVars>& steps, LpModel& model);

void add_batteries(OpfStep& step);

/// Where power is worth less than nothing, a battery that charges and discharges at once would burn it. Lets
/// batteries that do so in a solution do one of both, and returns how many: 0 when there are none.
std::size_t separate_charging(const LpResult& solution, const std::vector<LinearOpfVars>& steps, LpModel& model);

void add_spinning_reserves(OpfStep& step);

void add_hvdc_links(OpfStep& step);
void add_vsc_converters(OpfStep& step);
void add_branches(OpfStep& step);
void add_nodal_balance(OpfStep& step);
void add_fluid_network(OpfStep& step);

}  // namespace zelk
