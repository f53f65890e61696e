#include "engine/simulations/power_flow/limited_features_power_flow.hpp"

#include <cmath>
#include <format>
#include <limits>

#include "engine/simulations/power_flow/formulations/controls.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"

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

NumericPowerFlowResults solve_formulation(const IslandProblem& problem, SolverType method, const arma::cx_vec& V,
                                          Logger& logger) {
  const PowerFlowOptions& options = problem.options;
  PfBasicFormulation formulation(V, {problem.S, problem.I, problem.Y}, problem.circuit, problem.admittances,
                                 problem.indices, options);
  switch (method) {
    case SolverType::LM:
      return levenberg_marquardt(formulation, options.max_iter, logger);
    case SolverType::PowellDogLeg:
      return powell_dog_leg(formulation, options.max_iter, logger, options.trust_radius);
    default:
      return newton_raphson(formulation, options.max_iter, logger, options.tolerance, options.trust_radius);
  }
}

NumericPowerFlowResults solve_linear(const IslandProblem& problem, SolverType method, const arma::cx_vec& V0) {
  const auto run = method == SolverType::DC ? solve_dc_power_flow : solve_lacpf;
  NumericPowerFlowResults results = run(problem, V0);
  if (!problem.options.distributed_slack) return results;
  IslandProblem shared = problem;
  if (!distribute_slack_power(results.Scalc / problem.circuit.Sbase, shared.S, problem.indices.vd,
                              problem.circuit.bus_data.installed_power)) {
    return results;
  }
  return run(shared, V0);
}

NumericPowerFlowResults unsolved(const IslandProblem& problem) {
  NumericPowerFlowResults results = problem.empty_results();
  results.norm_f = std::numeric_limits<double>::infinity();
  return results;
}

NumericPowerFlowResults attempt(const IslandProblem& problem, SolverType method, const arma::cx_vec& V0,
                                const arma::cx_vec& best_V, Logger& logger) {
  switch (method) {
    case SolverType::NR:
    case SolverType::LM:
    case SolverType::PowellDogLeg:
      return solve_formulation(problem, method, best_V, logger);
    case SolverType::GAUSS:
      return solve_gauss_seidel(problem, best_V, logger);
    case SolverType::FASTDECOUPLED:
      return solve_fast_decoupled(problem, best_V, logger);
    case SolverType::DC:
    case SolverType::LACPF:
      return solve_linear(problem, method, V0);
    default:
      logger.add_error("Solver not supported in power flow mode", solver_type_to_text(method));
      return unsolved(problem);
  }
}

/// A solver that gives up by an exception has found nothing; the others still get their turn.
NumericPowerFlowResults guarded_attempt(const IslandProblem& problem, SolverType method, const arma::cx_vec& V0,
                                        const arma::cx_vec& best_V, Logger& logger) {
  try {
    return attempt(problem, method, V0, best_V, logger);
  } catch (const std::runtime_error& failure) {
    logger.add_error(failure.what(), solver_type_to_text(method));
    return unsolved(problem);
  }
}

}  // namespace

NumericPowerFlowResults limited_features_power_flow(const IslandProblem& problem, const arma::cx_vec& V0,
                                                    Logger& logger) {
  constexpr double garbage = 0.1;
  const PowerFlowOptions& options = problem.options;
  const ActiveBranchData& taps = problem.circuit.active_branch_data;
  logger.add_info("Using limited features power flow");

  NumericPowerFlowResults best = problem.empty_results();
  best.tic();
  best.V = is_voltage_sane(V0) ? V0 : problem.circuit.bus_data.Vbus;
  best.Scalc = problem.S;
  best.tap_module = taps.tap_module;
  best.tap_angle = taps.tap_angle;
  best.norm_f = not_solved;
  const auto start = std::chrono::steady_clock::now();

  ConvergenceReport report;
  for (const SolverType method : attempts_in_order(options)) {
    if (best.converged) break;
    NumericPowerFlowResults results = guarded_attempt(problem, method, V0, best.V, logger);
    results.method = method;
    // The linear methods call their one solve a success. As a retry they must meet the tolerance like all others.
    const bool meets_tolerance = results.norm_f <= options.tolerance;
    const bool is_chosen = method == options.solver_type;
    results.converged = meets_tolerance || (results.converged && (is_chosen || !is_linear(method)));

    if (!std::isfinite(results.norm_f) || !is_voltage_sane(results.V) || !(results.norm_f < best.norm_f)) {
      logger.add_info("Tried solver but it did not improve the solution", solver_type_to_text(method),
                      std::format("{:.6f}", results.norm_f), std::format("{:.6f}", best.norm_f));
      continue;
    }
    report.attempts.push_back({method, results.converged, results.iterations, results.norm_f, results.elapsed});
    if (is_linear(method) || results.norm_f < garbage || !options.retry_with_other_methods) {
      best = std::move(results);
    } else {
      logger.add_info("Tried solution is garbage", solver_type_to_text(method), std::format("{:.6f}", results.norm_f),
                      "0.1");
    }
  }
  best.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  best.reports.push_back(std::move(report));
  return best;
}

}  // namespace zelk
