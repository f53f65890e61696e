#include "engine/simulations/power_flow/limited_features_power_flow.hpp"

#include <cmath>
#include <format>
#include <limits>

#include "engine/simulations/power_flow/controls/outer_controls.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

namespace {

constexpr double not_solved = 1e20;

bool is_linear(SolverType method) { return method == SolverType::DC || method == SolverType::LACPF; }

std::vector<SolverType> attempts_in_order(const PowerFlowOptions& options) {
  std::vector<SolverType> attempts{options.solver_type};
  if (!options.retry_with_other_methods) return attempts;
  for (const SolverType method : {SolverType::NR, SolverType::PowellDogLeg, SolverType::HELM, SolverType::IWAMOTO,
                                  SolverType::LM, SolverType::LACPF, SolverType::FASTDECOUPLED, SolverType::GAUSS}) {
    if (method != options.solver_type) attempts.push_back(method);
  }
  return attempts;
}

/// One island and what every attempt at it needs.
class IslandPowerFlow {
 public:
  IslandPowerFlow(const IslandProblem& problem, const LinkEnds& links, const PowerFlowOptions& options,
                  const arma::cx_vec& V0, Logger& logger)
      : problem_(problem), links_(links), options_(options), V0_(V0), logger_(logger) {}

  /// Starts from the angles of V, and its magnitudes where the voltage is free.
  NumericPowerFlowResults attempt(SolverType method, const arma::cx_vec& V) {
    const auto start = std::chrono::steady_clock::now();
    NumericPowerFlowResults results = guarded(method, V);
    results.method = method;
    results.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return results;
  }

  /// The set voltages at the angles of the linear power flow.
  std::optional<arma::cx_vec> linear_start() const {
    return solve_dc_power_flow(problem_, V0_).transform([](const DcSolution& dc) { return dc.V; });
  }

 private:
  NumericPowerFlowResults unsolved() const {
    NumericPowerFlowResults results = empty_results(problem_.circuit);
    results.norm_f = std::numeric_limits<double>::infinity();
    return results;
  }

  /// A solver that gives up by an exception has found nothing; the others still get their turn.
  NumericPowerFlowResults guarded(SolverType method, const arma::cx_vec& V) {
    try {
      switch (method) {
        case SolverType::NR:
        case SolverType::LM:
        case SolverType::PowellDogLeg:
        case SolverType::GAUSS:
        case SolverType::FASTDECOUPLED:
          return iterate(method, with_set_points(V));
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

  arma::cx_vec with_set_points(arma::cx_vec V) const {
    const SimulationIndices& buses = problem_.indices;
    V.elem(buses.vd) = V0_.elem(buses.vd);
    for (const arma::uvec* held : {&buses.pv, &buses.pqv}) {
      for (const auto bus : *held) V[bus] = std::polar(std::abs(V0_[bus]), std::arg(V[bus]));
    }
    return V;
  }

  NumericPowerFlowResults iterate(SolverType method, arma::cx_vec V) {
    IslandProblem problem = problem_;
    OuterControls controls(problem, V, links_, options_);
    SolverSettings settings{
        .max_iter = options_.max_iter, .trust_radius = options_.trust_radius, .verbose = options_.verbose};
    std::optional<PfBasicFormulation> formulation;
    const auto solve = [&](arma::cx_vec& state, double tolerance) -> SolverOutcome {
      settings.tolerance = tolerance;
      if (method == SolverType::GAUSS) return solve_gauss_seidel(problem, state, settings, logger_);
      if (method == SolverType::FASTDECOUPLED) return solve_fast_decoupled(problem, state, settings, logger_);
      if (formulation) {
        formulation->restart(state);
      } else {
        formulation.emplace(problem, state);
      }
      const auto run = method == SolverType::LM             ? levenberg_marquardt
                       : method == SolverType::PowellDogLeg ? powell_dog_leg
                                                            : newton_raphson;
      const SolverOutcome outcome = run(*formulation, settings, logger_);
      state = formulation->V();
      return outcome;
    };
    const SolverOutcome outcome = solve_with_controls(problem, V, controls, options_, logger_, solve);

    NumericPowerFlowResults results = empty_results(problem.circuit);
    if (formulation) {
      results.tap_module = problem.circuit.active_branch_data.tap_module;
      results.tap_angle = problem.circuit.active_branch_data.tap_angle;
    }
    finish_power_flow_results(results, problem.circuit, problem.admittances, V);
    results.norm_f = outcome.error;
    if (!outcome.converged) results.worst_bus = ac_mismatch(problem, V).bus;
    results.converged = outcome.converged;
    results.iterations = outcome.iterations;
    results.switched_shunts = controls.stepped_shunts().switched();
    results.slack_per_installed_power = controls.slack_per_installed_power();
    return results;
  }

  /// Solves, and solves again until the slack power is shared. `run` gives the state of the problem, or nothing.
  template <typename Run>
  double share_slack(IslandProblem& problem, Run&& run) const {
    constexpr int most_rounds = 20;
    std::optional<SolvedState> state = run();
    if (!options_.distributed_slack) return 0.0;
    SharedSlack slack(problem, links_.P);
    if (slack.is_empty()) return 0.0;
    for (int round = 0; state && slack.act(problem, *state) && round < most_rounds; ++round) state = run();
    return slack.per_installed_power();
  }

  NumericPowerFlowResults solve_dc() const {
    IslandProblem problem = problem_;
    std::optional<DcSolution> solution;
    NumericPowerFlowResults results = empty_results(problem.circuit);
    results.slack_per_installed_power = share_slack(problem, [&]() -> std::optional<SolvedState> {
      solution = solve_dc_power_flow(problem, V0_, options_.verbose);
      if (!solution) return std::nullopt;
      finish_dc_results(results, problem.circuit, problem.admittances, solution->V, solution->Pf);
      const arma::vec Vm = arma::abs(solution->V);
      const arma::cx_vec shunts = arma::conj(problem.admittances.Yshunt_bus) % arma::square(Vm);
      return SolvedState{Vm, results.Scalc / problem.circuit.Sbase + shunts, 1e-9};
    });
    return finish_linear(std::move(results), problem, solution.has_value());
  }

  NumericPowerFlowResults solve_linear_ac() const {
    IslandProblem problem = problem_;
    std::optional<arma::cx_vec> V;
    NumericPowerFlowResults results = empty_results(problem.circuit);
    results.slack_per_installed_power = share_slack(problem, [&]() -> std::optional<SolvedState> {
      V = solve_lacpf(problem, V0_, options_.verbose);
      return V.transform([&](const arma::cx_vec& state) { return solved_state(problem, state, 0.0); });
    });
    if (V) finish_power_flow_results(results, problem.circuit, problem.admittances, *V);
    return finish_linear(std::move(results), problem, V.has_value());
  }

  NumericPowerFlowResults finish_linear(NumericPowerFlowResults results, const IslandProblem& problem,
                                        bool is_solved) const {
    if (!is_solved) results.V = V0_;
    results.converged = is_solved;
    const auto [error, worst_bus] = ac_mismatch(problem, results.V);
    results.norm_f = error;
    results.worst_bus = worst_bus;
    results.iterations = 1;
    return results;
  }

  const IslandProblem& problem_;
  const LinkEnds& links_;
  const PowerFlowOptions& options_;
  const arma::cx_vec& V0_;
  Logger& logger_;
};

/// The bus with the lowest voltage, when that is no voltage that a grid runs at: the equations have such solutions too.
std::optional<arma::uword> collapsed_bus(const NumericPowerFlowResults& results) {
  constexpr double ordinary = 0.5;
  const arma::vec Vm = arma::abs(results.V);
  const arma::uword lowest = Vm.index_min();
  return Vm[lowest] < ordinary ? std::optional(lowest) : std::nullopt;
}

/// Solutions with ordinary voltages come before others, and any solution before none.
int rank(const NumericPowerFlowResults& results) {
  if (!results.converged) return 0;
  return is_linear(results.method) || !collapsed_bus(results) ? 2 : 1;
}

/// The state with the smallest error that any method reached.
struct NearestState {
  SolverType method = SolverType::NoSolver;
  double error = not_solved;
  arma::uword worst_bus = 0;
};

void log_unsolved(const IslandProblem& problem, const NearestState& nearest, double tolerance, Logger& logger) {
  const NumericalCircuit& circuit = problem.circuit;
  const auto bus = [&](arma::uword i) { return std::format("{}@t={}", circuit.bus_data.names[i], circuit.t_idx); };
  if (nearest.error <= tolerance) {
    logger.add_error("Not solved: the powers balance, but a control has not come to rest in the island of", bus(0), "",
                     "", "Bus");
  } else if (nearest.method != SolverType::NoSolver) {
    logger.add_error("Not solved: " + solver_type_to_text(nearest.method) + " came nearest, its largest mismatch at",
                     bus(nearest.worst_bus), std::format("{:.6g}", nearest.error), std::format("{:.6g}", tolerance),
                     "Bus");
  } else if (const arma::uvec odd = arma::find_nonfinite(problem.S); !odd.is_empty()) {
    logger.add_error("Not solved: the power is not a finite number at", bus(odd[0]), "", "", "Bus");
  } else {
    logger.add_error("Not solved: no method came near a solution in the island of", bus(0), "", "", "Bus");
  }
}

}  // namespace

NumericPowerFlowResults empty_results(const NumericalCircuit& circuit) {
  NumericPowerFlowResults results(circuit.bus_data.nbus, circuit.passive_branch_data.nelm, circuit.hvdc_data.nelm,
                                  circuit.vsc_data.nelm);
  results.tap_module.ones();
  return results;
}

NumericPowerFlowResults limited_features_power_flow(const IslandProblem& problem, const LinkEnds& links,
                                                    const PowerFlowOptions& options, const arma::cx_vec& given_V0,
                                                    Logger& logger) {
  constexpr double garbage = 0.1;
  const auto start = std::chrono::steady_clock::now();
  const ActiveBranchData& taps = problem.circuit.active_branch_data;
  const arma::cx_vec V0 = is_voltage_sane(given_V0) ? given_V0 : problem.circuit.bus_data.Vbus;
  const double tolerance = options.tolerance > 0.0 ? options.tolerance : 0.0;
  logger.add_info("Using limited features power flow");

  NumericPowerFlowResults best = empty_results(problem.circuit);
  best.V = V0;
  best.Scalc = problem.S;
  best.tap_module = taps.tap_module;
  best.tap_angle = taps.tap_angle;
  best.norm_f = not_solved;

  ConvergenceReport report;
  NearestState nearest;
  IslandPowerFlow island(problem, links, options, V0, logger);
  const auto attempt = [&](SolverType method, const arma::cx_vec& V) {
    NumericPowerFlowResults results = island.attempt(method, V);
    if (results.norm_f < nearest.error) nearest = {method, results.norm_f, results.worst_bus};
    // The linear methods call their one solve a success. As a retry they must meet the tolerance like all others.
    if (is_linear(method) && method != options.solver_type) results.converged = results.norm_f <= tolerance;

    const bool is_better = rank(results) != rank(best) ? rank(results) > rank(best) : results.norm_f < best.norm_f;
    if (!std::isfinite(results.norm_f) || !is_voltage_sane(results.V) || !is_better) {
      logger.add_info("Tried solver but it did not improve the solution", solver_type_to_text(method),
                      std::format("{:.6f}", results.norm_f), std::format("{:.6f}", best.norm_f));
      return;
    }
    report.attempts.push_back({method, results.converged, results.iterations, results.norm_f, results.elapsed});
    if (is_linear(method) || results.norm_f < garbage || !options.retry_with_other_methods) {
      best = std::move(results);
    } else {
      logger.add_info("Tried solution is garbage", solver_type_to_text(method), std::format("{:.6f}", results.norm_f),
                      "0.1");
    }
  };

  constexpr int ordinary = 2;
  for (const SolverType method : attempts_in_order(options)) {
    attempt(method, rank(best) == 1 ? V0 : best.V);
    if (method == SolverType::NR && options.retry_with_other_methods && rank(best) < ordinary) {
      if (const auto V = island.linear_start()) attempt(SolverType::NR, *V);
      if (best.converged) break;
    }
    if (rank(best) == ordinary) break;
  }
  if (rank(best) == 1) {
    const arma::uword bus = *collapsed_bus(best);
    logger.add_warning("The only solution found has a bus below half its nominal voltage",
                       problem.circuit.bus_data.names[bus], std::format("{:.3f}", std::abs(best.V[bus])));
  }
  if (!best.converged) log_unsolved(problem, nearest, tolerance, logger);
  best.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  best.reports.push_back(std::move(report));
  return best;
}

}  // namespace zelk
