#include "engine/simulations/power_flow/single_method.hpp"

#include <limits>

#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/controls/outer_controls.hpp"
#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

NumericPowerFlowResults empty_results(const NumericalCircuit& circuit, const std::vector<BusMode>& types) {
  NumericPowerFlowResults results(circuit.bus_data.nbus, circuit.passive_branch_data.nelm, circuit.hvdc_data.nelm,
                                  circuit.vsc_data.nelm);
  results.tap_module = circuit.active_branch_data.tap_module;
  results.tap_angle = circuit.active_branch_data.tap_angle;
  for (const BusMode type : types) results.settled.push_back({type});
  return results;
}

namespace {

// Iterative methods --------------------------------------------------------------------------------------------------

/// Runs one of the iterative solvers on a problem that changes between its runs.
class IterativeSolver {
 public:
  IterativeSolver(const Method& method, IslandProblem& problem, const arma::cx_vec& V, const PowerFlowOptions& options)
      : method_(method),
        problem_(problem),
        settings_{.max_iter = options.max_iter,
                  .trust_radius = options.trust_radius,
                  .verbose = options.verbose,
                  .is_last_resort = method.type != options.solver_type} {
    if (!problem.devices.is_empty()) with_devices_.emplace(problem, V, options.use_autodiff_jacobian);
  }

  /// That of a problem with devices.
  PfAcDcWithNegativePoles* ac_dc_formulation() { return with_devices_ ? &*with_devices_ : nullptr; }

  /// Starts from V and leaves the last point there.
  SolverOutcome run(arma::cx_vec& V, double tolerance) {
    settings_.tolerance = tolerance;
    return method_.solve ? run(*method_.solve, V, settings_) : method_.solve_island(problem_, V, settings_, log_);
  }

  /// A solver stops where the mismatch is small enough, and its neighbour somewhere else. From there a step or two
  /// of Newton's method leave so little open that the outputs of all devices balance, and are those of all solvers.
  void refine(arma::cx_vec& V, SolverOutcome& outcome) {
    if (!outcome.converged || outcome.error <= balanced || method_.type == SolverType::HELM) return;
    arma::cx_vec refined = V;
    const double error = run(newton_raphson, refined, {.tolerance = balanced, .max_iter = 3}).error;
    if (error < outcome.error) {
      V = std::move(refined);
      outcome.error = error;
    } else if (with_devices_) {
      run(newton_raphson, V, {.max_iter = 0});  // back to where it was
    }
  }

  /// Its trouble, which does not count once it is over.
  const Logger& log() const { return log_; }

 private:
  using Solver = SolverOutcome(PfFormulationTemplate&, const SolverSettings&, Logger&);

  SolverOutcome run(Solver& solver, arma::cx_vec& V, const SolverSettings& settings) {
    const auto solve = [&](auto& formulation) {
      const SolverOutcome outcome = solver(formulation, settings, log_);
      V = formulation.V();
      return outcome;
    };
    if (with_devices_) {
      with_devices_->restart(V);
      const SolverOutcome outcome = solve(*with_devices_);
      if (outcome.converged) with_devices_->store();  // a lost state may hold numbers that drown all others
      return outcome;
    }
    if (formulation_) {
      formulation_->restart(V);
    } else {
      formulation_.emplace(problem_, V);
    }
    if (settings.verbose > 1) arma::cx_mat(problem_.admittances->Ybus).print("Ybus:");
    return solve(*formulation_);
  }

  const Method& method_;
  IslandProblem& problem_;
  SolverSettings settings_;
  Logger log_;
  std::optional<PfBasicFormulation> formulation_;
  std::optional<PfAcDcWithNegativePoles> with_devices_;
};

void iterate(const Method& method, IslandProblem& problem, const LinkEnds& links, const PowerFlowOptions& options,
             arma::cx_vec V, NumericPowerFlowResults& results) {
  IterativeSolver solver(method, problem, V, options);
  PfAcDcWithNegativePoles* devices = solver.ac_dc_formulation();
  OuterControls controls(problem, V, links, options, devices);
  SolverOutcome outcome =
      solve_with_controls(problem, V, controls, options, results.logger,
                          [&](arma::cx_vec& state, double tolerance) { return solver.run(state, tolerance); });
  if (!outcome.converged) results.logger.merge(solver.log());
  solver.refine(V, outcome);

  finish_power_flow_results(results, problem.circuit, *problem.admittances, V);
  if (devices) {
    devices->store();
    results.tap_module = devices->tap_module();
    results.tap_angle = devices->tap_angle();
    finish_device_results(results, problem);
  }
  results.norm_f = outcome.error;
  results.iterations = outcome.iterations;
  results.converged = outcome.converged && controls.agree(problem, V, results.logger);
  if (!outcome.converged) results.worst_bus = ac_mismatch(problem, V).bus;
  controls.mark(results.settled);
  results.flows_are_controlled = controls.change_flows();
  for (std::size_t i = 0; i < results.settled.size(); ++i) results.settled[i].last_type = problem.indices.types[i];
}

// Linear methods -----------------------------------------------------------------------------------------------------

/// Solves, and solves again until the slack power is shared. `run` gives the state of the problem, or nothing.
template <typename Run>
void share_slack(IslandProblem& problem, const PowerFlowOptions& options, NumericPowerFlowResults& results, Run&& run) {
  constexpr int most_rounds = 50;  // areas pass on to each other what lines that follow the angles carry
  // All but the slack buses deliver what is specified, whatever the AC equations say of linear voltages.
  const auto solve = [&] {
    std::optional<SolvedState> state = run();
    if (!state) return state;
    const arma::cx_vec specified = injections_at(problem.S, problem.I, problem.Y, state->Vm);
    state->Scalc(problem.indices.no_slack) = specified(problem.indices.no_slack);
    return state;
  };
  std::optional<SharedSlack> slack;
  if (options.distributed_slack) slack.emplace(problem, results.V);
  std::optional<SolvedState> state = solve();
  arma::cx_vec V;
  for (int round = 0; slack && state && slack->act(problem, *state, V, results.logger); ++round) {
    state = round < most_rounds ? solve() : std::nullopt;
  }
  results.converged = state.has_value();
  if (slack && state) slack->mark(results.settled);
  results.iterations = 1;
  const Mismatch open = ac_mismatch(problem, results.V);
  results.norm_f = open.error;
  results.worst_bus = open.bus;
}

/// Controls have no voltages here that they could act on: it only shares the slack.
void solve_dc(IslandProblem& problem, const PowerFlowOptions& options, const arma::cx_vec& V0,
              NumericPowerFlowResults& results) {
  Logger log;  // of the last round
  share_slack(problem, options, results, [&]() -> std::optional<SolvedState> {
    log = {};
    const auto solution = problem.devices.is_empty() ? solve_dc_power_flow(problem, V0, options.verbose)
                                                     : solve_linear_ac_dc(problem, V0, log);
    if (!solution) return std::nullopt;
    finish_dc_results(results, problem.circuit, *problem.admittances, solution->V, solution->Pf);
    const arma::vec Vm = arma::abs(solution->V);
    const arma::cx_vec shunts = arma::conj(problem.admittances->Yshunt_bus) % arma::square(Vm);
    return SolvedState{Vm, results.Scalc / problem.circuit.Sbase + shunts, 1e-11};
  });
  results.logger.merge(log);
  if (results.converged) finish_device_results(results, problem);
}

void solve_linear_ac(IslandProblem& problem, const LinkEnds& links, const PowerFlowOptions& options,
                     const arma::cx_vec& V0, NumericPowerFlowResults& results) {
  PowerFlowOptions left_out = options;
  left_out.distributed_slack = false;
  OuterControls::warn_of_all(problem, V0, links, left_out, results.logger);
  share_slack(problem, options, results, [&]() -> std::optional<SolvedState> {
    const auto V = solve_lacpf(problem, V0, options.verbose);
    if (!V) return std::nullopt;
    finish_power_flow_results(results, problem.circuit, *problem.admittances, *V);
    return solved_state(problem, *V, 0.0);
  });
  report_linear_flows(problem.circuit, results);
}

}  // namespace

// A solver that gives up by an exception has found nothing; others still get their turn.
NumericPowerFlowResults solve_by(SolverType type, IslandProblem problem, const LinkEnds& links,
                                 const PowerFlowOptions& options, arma::cx_vec V) {
  NumericPowerFlowResults results = empty_results(problem.circuit, problem.indices.types);
  results.tic();
  results.V = V;
  results.method = type;
  results.norm_f = std::numeric_limits<double>::infinity();
  const Method& method = method_of(type);
  const std::string name = solver_type_to_text(type);
  try {
    if (!method.can_solve(!problem.devices.is_empty())) {
      results.logger.add_error("Solver not supported in power flow mode", name);
    } else if (type == SolverType::DC) {
      solve_dc(problem, options, V, results);
    } else if (type == SolverType::LACPF) {
      solve_linear_ac(problem, links, options, V, results);
    } else {
      iterate(method, problem, links, options, std::move(V), results);
    }
    if (results.converged && !problem.devices.is_empty()) refuse_open_poles(results, problem);
    results.changes = std::move(problem.changes);
  } catch (const std::runtime_error& failure) {
    results.logger.add_error(failure.what(), name);
  }
  results.toc();
  return results;
}

}  // namespace zelk
