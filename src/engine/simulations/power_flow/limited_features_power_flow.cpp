/*
 * Tries solution methods one after another on a single island and keeps the best state so far in
 * `best`, which is what the caller gets. Each try goes through the `attempt` lambda, which notes
 * how near the method came, has `is_better` judge the result and only then may replace `best`. The
 * loop reads `best` again to choose the next start and to decide whether to stop. `nearest` is
 * kept apart from it and serves just the error message when nothing has converged.
 */
#include "engine/simulations/power_flow/limited_features_power_flow.hpp"

#include <cmath>
#include <format>

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/island_power_flow.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"

namespace zelk {

namespace {

// Stands for the error of a record that holds no result yet, so that a finite error from a first
// attempt can beat it.
constexpr double not_solved = 1e20;

bool is_linear(SolverType method) { return method == SolverType::DC || method == SolverType::LACPF; }

// The chosen method comes first, even if it is not among the three that are retried when there are
// devices. The loop then skips it so that it does not run twice: with LM chosen and devices
// present, the order is LM, NR, PowellDogLeg.
std::vector<SolverType> attempts_in_order(const PowerFlowOptions& options, bool has_devices) {
  using enum SolverType;
  std::vector<SolverType> attempts{options.solver_type};
  if (!options.retry_with_other_methods) return attempts;
  const auto all = {NR, PowellDogLeg, HELM, IWAMOTO, LM, LACPF, FASTDECOUPLED, GAUSS};
  const auto of_formulations = {NR, PowellDogLeg, LM};
  for (const SolverType method : has_devices ? of_formulations : all) {
    if (method != options.solver_type) attempts.push_back(method);
  }
  return attempts;
}

/// The bus with the lowest voltage, when that is no voltage that a grid runs at.
std::optional<arma::uword> collapsed_bus(const NumericPowerFlowResults& results) {
  const arma::uword lowest = lowest_voltage(results.V);
  return std::abs(results.V[lowest]) < lowest_ordinary_voltage ? std::optional(lowest) : std::nullopt;
}

/// What a result is worth, the better ones last.
enum class Quality { Unsolved, Collapsed, Ordinary };

// Linear methods are exempt from the check for collapse, so a converged result of theirs always
// counts as ordinary.
Quality quality_of(const NumericPowerFlowResults& results) {
  if (!results.converged) return Quality::Unsolved;
  return is_linear(results.method) || !collapsed_bus(results) ? Quality::Ordinary : Quality::Collapsed;
}

// Quality goes before error: an ordinary state with an error of 1e-7 replaces a collapsed one with
// 1e-9. Within one quality the error must be strictly smaller, so a tie keeps the earlier result.
bool is_better(const NumericPowerFlowResults& results, const NumericPowerFlowResults& best) {
  if (!std::isfinite(results.norm_f) || !is_voltage_sane(results.V)) return false;
  const Quality quality = quality_of(results);
  return quality == quality_of(best) ? results.norm_f < best.norm_f : quality > quality_of(best);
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
    // Reached only when no attempt left an error below `not_solved`, as with NaN. A power that is
    // not finite would explain that, so it is looked for before the general message.
    logger.add_error("Not solved: the power is not a finite number at", bus(odd[0]), "", "", "Bus");
  } else {
    logger.add_error("Not solved: no method came near a solution in the island of", bus(0), "", "", "Bus");
  }
}

}  // namespace

NumericPowerFlowResults limited_features_power_flow(const IslandProblem& problem, const LinkEnds& links,
                                                    const PowerFlowOptions& options, const arma::cx_vec& given_V0,
                                                    Logger& logger) {
  constexpr double garbage = 0.1;
  const auto start = std::chrono::steady_clock::now();
  const ActiveBranchData& taps = problem.circuit.active_branch_data;
  arma::cx_vec V0 = is_voltage_sane(given_V0) ? given_V0 : problem.circuit.bus_data.Vbus;
  if (!is_linear(options.solver_type)) V0 = find_start(problem, std::move(V0)).V;
  const double tolerance = sensible_tolerance(options.tolerance);
  const bool has_devices = !problem.devices.is_empty();
  logger.add_info(has_devices ? "Using complete features power flow" : "Using limited features power flow");

  // If no attempt is kept, this record goes back to the caller: the start voltages, the specified
  // powers and the taps as the circuit has them.
  NumericPowerFlowResults best = empty_results(problem.circuit, problem.indices.types);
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
    // Noted before the result is judged, so the error message can name a state that `is_better`
    // turns down. A NaN error compares false and is not noted.
    if (results.norm_f < nearest.error) nearest = {method, results.norm_f, results.worst_bus};
    // The linear methods call their one solve a success. As a retry they must meet the tolerance like all others.
    if (is_linear(method) && method != options.solver_type) results.converged = results.norm_f <= tolerance;

    if (!is_better(results, best)) {
      logger.add_info("Tried solver but it did not improve the solution", solver_type_to_text(method),
                      std::format("{:.6f}", results.norm_f), std::format("{:.6f}", best.norm_f));
      return;
    }
    report.attempts.push_back({method, results.converged, results.iterations, results.norm_f, results.elapsed});
    // While retries are allowed, a nonlinear result with an error of 0.1 or more is reported but
    // not kept. After an error of 0.5, `best` and with it the next start stay as they were.
    if (is_linear(method) || results.norm_f < garbage || !options.retry_with_other_methods) {
      best = std::move(results);
    } else {
      logger.add_info("Tried solution is garbage", solver_type_to_text(method), std::format("{:.6f}", results.norm_f),
                      "0.1");
    }
  };

  for (const SolverType method : attempts_in_order(options, has_devices)) {
    if (quality_of(best) == Quality::Ordinary) break;
    // An unconverged state is worth going on from. A converged one that gets here has collapsed,
    // and starting from it would lead back to it, so the next method begins at `V0` again.
    attempt(method, best.converged ? V0 : best.V);
    if (method != SolverType::NR || !options.retry_with_other_methods) continue;
    // Newton's method finds what is near. Before others are asked, it starts from better angles.
    if (quality_of(best) == Quality::Ordinary) break;
    if (has_devices) continue;
    if (const auto V = island.linear_start()) attempt(SolverType::NR, *V);
    // Stricter than the check at the top of the loop: once the second start has had its turn, a
    // collapsed solution ends the search too.
    if (best.converged) break;
  }
  if (quality_of(best) == Quality::Collapsed) {
    const arma::uword bus = *collapsed_bus(best);
    logger.add_warning("The only solution found has a bus below half its nominal voltage",
                       problem.circuit.bus_data.names[bus], std::format("{:.3f}", std::abs(best.V[bus])));
  }
  if (!best.converged) log_unsolved(problem, nearest, tolerance, logger);
  // The time of the whole call replaces that of the winning attempt, whose own time stays in the
  // report.
  best.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  best.reports.push_back(std::move(report));
  return best;
}

}  // namespace zelk
