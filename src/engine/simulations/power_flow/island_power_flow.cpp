#include "engine/simulations/power_flow/island_power_flow.hpp"

#include <limits>

#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/controls/outer_controls.hpp"
#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

NumericPowerFlowResults empty_results(const NumericalCircuit& circuit, const std::vector<BusMode>& types) {
  NumericPowerFlowResults results(circuit.bus_data.nbus, circuit.passive_branch_data.nelm, circuit.hvdc_data.nelm,
                                  circuit.vsc_data.nelm);
  results.tap_module.ones();
  results.settled = {types, circuit.shunt_data.Y, arma::zeros(circuit.bus_data.nbus), {}};
  return results;
}

NumericPowerFlowResults IslandPowerFlow::attempt(SolverType method, const arma::cx_vec& V) {
  const auto start = std::chrono::steady_clock::now();
  NumericPowerFlowResults results = solve(method, V);
  results.method = method;
  results.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return results;
}

std::optional<arma::cx_vec> IslandPowerFlow::linear_start() const {
  return solve_dc_power_flow(problem_, V0_).transform([&](const DcSolution& dc) {
    return polar_voltage(arma::abs(no_load_voltages(problem_, V0_)), arma::arg(dc.V));
  });
}

// A solver that gives up by an exception has found nothing; the others still get their turn.
NumericPowerFlowResults IslandPowerFlow::solve(SolverType method, const arma::cx_vec& V) {
  try {
    if (!problem_.devices.is_empty()) return solve_with_devices(method, V);
    switch (method) {
      case SolverType::NR:
      case SolverType::LM:
      case SolverType::PowellDogLeg:
      case SolverType::GAUSS:
      case SolverType::FASTDECOUPLED:
      case SolverType::HELM:
        return iterate(method, with_set_points(V), problem_, logger_);
      case SolverType::DC:
        return solve_dc();
      case SolverType::LACPF:
        return solve_linear_ac();
      default:
        logger_.add_error("Solver not supported in power flow mode", solver_type_to_text(method));
    }
  } catch (const std::runtime_error& failure) {
    logger_.add_error(failure.what(), solver_type_to_text(method));
  }
  return unsolved();
}

namespace {

/// Leaves the devices where they stand, as far as the grid can do without their controls. False when it cannot.
bool rest(AcDcDevices& devices) {
  bool has_changed = false;
  for (DeviceControl& control : devices.controls) {
    if (!control.can_rest) continue;
    control.state = DeviceControl::resting;
    has_changed = true;
  }
  return has_changed;
}

}  // namespace

// Where the set points of all devices together lead nowhere, the devices start from where they stand, and the controls
// let them go as far as they can.
NumericPowerFlowResults IslandPowerFlow::solve_with_devices(SolverType method, const arma::cx_vec& V) {
  if (method == SolverType::DC) return solve_dc();
  if (method != SolverType::NR && method != SolverType::LM && method != SolverType::PowellDogLeg) {
    logger_.add_error("Solver not supported in power flow mode", solver_type_to_text(method));
    return unsolved();
  }
  const auto attempt = [&](IslandProblem problem) {
    Logger log;
    NumericPowerFlowResults results = iterate(method, with_set_points(V), std::move(problem), log);
    return std::pair(std::move(results), std::move(log));
  };
  auto [results, log] = attempt(problem_);
  IslandProblem resting = problem_;
  if (!results.converged && rest(resting.devices)) std::tie(results, log) = attempt(std::move(resting));
  logger_.merge(log);
  return std::move(results);
}

NumericPowerFlowResults IslandPowerFlow::unsolved() const {
  NumericPowerFlowResults results = empty_results(problem_.circuit, problem_.indices.types);
  results.norm_f = std::numeric_limits<double>::infinity();
  return results;
}

arma::cx_vec IslandPowerFlow::with_set_points(arma::cx_vec V) const {
  const SimulationIndices& buses = problem_.indices;
  V.elem(buses.vd) = V0_.elem(buses.vd);
  for (const arma::uvec* held : {&buses.pv, &buses.pqv}) {
    for (const auto bus : *held) V[bus] = std::polar(std::abs(V0_[bus]), std::arg(V[bus]));
  }
  return V;
}

namespace {

/// Runs one of the iterative solvers on a problem that changes between its runs.
class IterativeSolver {
 public:
  IterativeSolver(SolverType method, IslandProblem& problem, const arma::cx_vec& V, const PowerFlowOptions& options,
                  Logger& logger)
      : method_(method),
        problem_(problem),
        settings_{.max_iter = options.max_iter, .trust_radius = options.trust_radius, .verbose = options.verbose},
        logger_(logger) {
    if (!problem.devices.is_empty()) ac_dc_formulation_.emplace(problem, V, options.use_autodiff_jacobian);
  }

  /// That of a problem with devices.
  PfAcDcWithNegativePoles* ac_dc_formulation() { return ac_dc_formulation_ ? &*ac_dc_formulation_ : nullptr; }

  /// Starts from V and leaves the last point there.
  SolverOutcome run(arma::cx_vec& V, double tolerance) {
    settings_.tolerance = tolerance;
    if (method_ == SolverType::GAUSS) return solve_gauss_seidel(problem_, V, settings_, logger_);
    if (method_ == SolverType::FASTDECOUPLED) return solve_fast_decoupled(problem_, V, settings_, logger_);
    if (method_ == SolverType::HELM) return solve_holomorphic_embedding(problem_, V, settings_, logger_);
    return run(method_, V, settings_, logger_);
  }

  /// A solver stops where the mismatch is small enough, and its neighbour somewhere else. From there a step or two
  /// of Newton's method leave so little open that the outputs of all devices balance, and are those of all solvers.
  void refine(arma::cx_vec& V, SolverOutcome& outcome) {
    if (!outcome.converged || outcome.error <= balanced || method_ == SolverType::HELM) return;
    Logger silent;
    arma::cx_vec refined = V;
    const double error = run(SolverType::NR, refined, {.tolerance = balanced, .max_iter = 3}, silent).error;
    if (error < outcome.error) {
      V = std::move(refined);
      outcome.error = error;
    } else if (ac_dc_formulation_) {
      run(SolverType::NR, V, {.max_iter = 0}, silent);  // back to where it was
    }
  }

 private:
  SolverOutcome run(SolverType method, arma::cx_vec& V, const SolverSettings& settings, Logger& logger) {
    const auto solver = method == SolverType::LM             ? levenberg_marquardt
                        : method == SolverType::PowellDogLeg ? powell_dog_leg
                                                             : newton_raphson;
    const auto solve = [&](auto& formulation) {
      formulation.restart(V);
      const SolverOutcome outcome = solver(formulation, settings, logger);
      V = formulation.V();
      return outcome;
    };
    if (ac_dc_formulation_) {
      const SolverOutcome outcome = solve(*ac_dc_formulation_);
      if (outcome.converged) ac_dc_formulation_->store();  // a lost state may hold numbers that drown all others
      return outcome;
    }
    if (!formulation_) formulation_.emplace(problem_, V);
    if (settings.verbose > 1) arma::cx_mat(problem_.admittances->Ybus).print("Ybus:");
    return solve(*formulation_);
  }

  SolverType method_;
  IslandProblem& problem_;
  SolverSettings settings_;
  Logger& logger_;
  std::optional<PfBasicFormulation> formulation_;
  std::optional<PfAcDcWithNegativePoles> ac_dc_formulation_;
};

}  // namespace

NumericPowerFlowResults IslandPowerFlow::iterate(SolverType method, arma::cx_vec V, IslandProblem problem,
                                                 Logger& logger) const {
  Logger log;  // of the solver, whose trouble does not count once it is over
  IterativeSolver solver(method, problem, V, options_, log);
  PfAcDcWithNegativePoles* devices = solver.ac_dc_formulation();
  OuterControls controls(problem, V, links_, options_, devices);
  SolverOutcome outcome =
      solve_with_controls(problem, V, controls, options_, logger,
                          [&](arma::cx_vec& state, double tolerance) { return solver.run(state, tolerance); });
  if (!outcome.converged) logger.merge(log);
  solver.refine(V, outcome);

  NumericPowerFlowResults results = empty_results(problem.circuit, problem_.indices.types);
  if (method != SolverType::GAUSS && method != SolverType::FASTDECOUPLED) {
    results.tap_module = problem.circuit.active_branch_data.tap_module;
    results.tap_angle = problem.circuit.active_branch_data.tap_angle;
  }
  finish_power_flow_results(results, problem.circuit, *problem.admittances, V);
  if (devices) {
    devices->store();
    results.tap_module = devices->tap_module();
    results.tap_angle = devices->tap_angle();
    finish_device_results(results, problem);
  }
  controls.leave(results.settled);
  if (outcome.converged) outcome.converged = controls.agree(problem, V, outcome.error, logger);
  results.norm_f = outcome.error;
  if (!outcome.converged) results.worst_bus = ac_mismatch(problem, V).bus;
  results.converged = outcome.converged;
  results.iterations = outcome.iterations;
  return results;
}

/// Solves, and solves again until the slack power is shared. `run` gives the state of the problem, or nothing.
template <typename Run>
void IslandPowerFlow::share_slack(IslandProblem& problem, SettledControls& settled, Run&& run) const {
  constexpr int most_rounds = 20;
  std::optional<SolvedState> state = run();
  if (!options_.distributed_slack) return;
  SharedSlack slack(problem, links_.P);
  arma::cx_vec V;
  for (int round = 0; state && slack.act(problem, *state, V, logger_) && round < most_rounds; ++round) state = run();
  slack.leave(settled);
}

NumericPowerFlowResults IslandPowerFlow::solve_dc() const {
  IslandProblem problem = problem_;
  std::optional<DcSolution> solution;
  Logger log;  // of the last round
  NumericPowerFlowResults results = empty_results(problem.circuit, problem_.indices.types);
  share_slack(problem, results.settled, [&]() -> std::optional<SolvedState> {
    log = {};
    solution = problem.devices.is_empty() ? solve_dc_power_flow(problem, V0_, options_.verbose)
                                          : solve_linear_ac_dc(problem, V0_, log);
    if (!solution) return std::nullopt;
    finish_dc_results(results, problem.circuit, *problem.admittances, solution->V, solution->Pf);
    const arma::vec Vm = arma::abs(solution->V);
    const arma::cx_vec shunts = arma::conj(problem.admittances->Yshunt_bus) % arma::square(Vm);
    return SolvedState{Vm, results.Scalc / problem.circuit.Sbase + shunts, 1e-9};
  });
  logger_.merge(log);
  if (solution) finish_device_results(results, problem);
  return finish_linear(std::move(results), problem, solution.has_value());
}

NumericPowerFlowResults IslandPowerFlow::solve_linear_ac() const {
  IslandProblem problem = problem_;
  std::optional<arma::cx_vec> V;
  NumericPowerFlowResults results = empty_results(problem.circuit, problem_.indices.types);
  share_slack(problem, results.settled, [&]() -> std::optional<SolvedState> {
    V = solve_lacpf(problem, V0_, options_.verbose);
    return V.transform([&](const arma::cx_vec& state) { return solved_state(problem, state, 0.0); });
  });
  if (V) finish_power_flow_results(results, problem.circuit, *problem.admittances, *V);
  return finish_linear(std::move(results), problem, V.has_value());
}

NumericPowerFlowResults IslandPowerFlow::finish_linear(NumericPowerFlowResults results, const IslandProblem& problem,
                                                       bool is_solved) const {
  if (!is_solved) results.V = V0_;
  results.converged = is_solved;
  const auto [error, worst_bus] = ac_mismatch(problem, results.V);
  results.norm_f = error;
  results.worst_bus = worst_bus;
  results.iterations = 1;
  return results;
}

}  // namespace zelk
