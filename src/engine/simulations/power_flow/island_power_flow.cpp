#include "engine/simulations/power_flow/island_power_flow.hpp"

#include <cmath>
#include <limits>
#include <ranges>

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/odd_place.hpp"
#include "engine/simulations/power_flow/single_method.hpp"

namespace zelk {

namespace {

// Ways to a solution -------------------------------------------------------------------------------------------------

enum class From {
  Voltages,        // the given ones, or those without load
  RestingDevices,  // the same, with the devices where they stand as far as the grid can do without them
  LinearAngles,    // those without load at the angles of the linear power flow, with machines that deliver all they
                   // have: where their set points can't be reached, no solution tells who is too weak for them
};

const char* text_of(From from) {
  return from == From::Voltages ? "" : from == From::RestingDevices ? "from resting devices" : "from linear angles";
}

struct Way {
  SolverType method;
  From from = From::Voltages;
};

/// Newton's method finds what is near, so that another start does more than another method: resting devices are the
/// best one. The holomorphic embedding follows some remote controls further. Linear angles help where machines are too
/// weak for their set points.
std::vector<Way> ways_to_a_solution(const PowerFlowOptions& options, const IslandProblem& problem) {
  using enum SolverType;
  const SolverType next = options.retry_with_other_methods ? NR : options.solver_type;
  std::vector<Way> ways{{options.solver_type, From::Voltages}};
  if (!problem.similar_Vm.is_empty()) return ways;  // whoever knows one nearby looks there alone
  const bool has_devices = !problem.devices.is_empty();
  if (next != options.solver_type) ways.push_back({next, From::Voltages});
  if (method_of(next).needs_start && method_of(next).can_solve(has_devices)) {
    if (has_devices) ways.push_back({next, From::RestingDevices});
    ways.push_back({next, From::LinearAngles});
  }
  if (options.retry_with_other_methods) ways.push_back(has_devices ? Way{NR, From::RestingDevices} : Way{HELM});
  return ways;
}

/// Has all devices rest that may, some of them for good. False where none may.
bool rest(std::vector<DeviceControl>& controls, bool taps_stay) {
  auto may_rest = controls | std::views::filter(&DeviceControl::can_rest);
  for (DeviceControl& control : may_rest) {
    control.state = DeviceControl::resting;
    control.gave_up = taps_stay && is_tap(control);
  }
  return !may_rest.empty();
}

// What a result is worth ---------------------------------------------------------------------------------------------

/// The better ones last.
enum class Quality { Unsolved, Odd, Ordinary };

Quality quality_of(const NumericPowerFlowResults& results, const NumericalCircuit& circuit) {
  if (!results.converged) return Quality::Unsolved;
  if (is_linear(results.method)) return Quality::Ordinary;
  return find_odd_place(results.V, results.tap_angle, circuit, "bus") ? Quality::Odd : Quality::Ordinary;
}

/// The search for the best result, with what has been tried.
class Search {
 public:
  Search(const IslandProblem& problem, const LinkEnds& links, const PowerFlowOptions& options, arma::cx_vec V0,
         Logger& logger)
      : problem_(problem),
        links_(links),
        options_(options),
        V0_(std::move(V0)),
        logger_(logger),
        best_(empty_results(problem.circuit, problem.indices.types)) {
    best_.V = V0_;
    best_.Scalc = problem.S;
    best_.norm_f = not_solved;
  }

  NumericPowerFlowResults run() {
    const auto start = std::chrono::steady_clock::now();
    const std::vector<Way> ways = ways_to_a_solution(options_, problem_);
    for (const Way& way : ways) {
      if (quality_ == Quality::Ordinary) break;
      go(way, &way == &ways.back());
    }
    logger_.merge(best_.converged ? best_.logger : troubles_);
    if (quality_ == Quality::Odd) {
      const OddPlace odd = *find_odd_place(best_.V, best_.tap_angle, problem_.circuit, "bus");
      logger_.add_warning("There may be a better solution: the one found " + odd.what, odd.device,
                          zelk::format("{:.3f}", odd.value));
    }
    if (!best_.converged) log_unsolved();
    best_.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    best_.reports.push_back(std::move(report_));
    return std::move(best_);
  }

 private:
  void go(const Way& way, bool is_last) {
    const SolverType method = way.method;
    constexpr double garbage = 0.1;  // per unit, as the log says
    IslandProblem problem = problem_;
    PowerFlowOptions options = options_;
    if (way.from == From::RestingDevices) {
      if (!rest(problem.devices.controls, is_last) && !is_last) return;
      // It may be that they leave the grid without a solution: they move as soon as powers nearly balance.
      options.controls_start_tolerance = 0.1;
    }
    problem.machines_start_at_limits = way.from == From::LinearAngles;
    problem.may_collapse = is_last;
    NumericPowerFlowResults results = solve_by(method, std::move(problem), links_, options,
                                               way.from == From::LinearAngles ? at_linear_angles(problem_, V0_) : V0_);
    const bool is_asked_for = method == options_.solver_type;
    // The linear methods call their one solve a success. As a retry they must meet the tolerance like all others.
    if (is_linear(method) && !is_asked_for) results.converged = results.converged && results.norm_f <= tolerance_;
    if (!results.converged) troubles_.merge(results.logger);
    if (results.norm_f < nearest_.error) nearest_ = {method, results.norm_f, results.worst_bus};

    const Quality quality = quality_of(results, problem_.circuit);
    const bool is_better = std::isfinite(results.norm_f) && is_voltage_sane(results.V) &&
                           (quality == quality_ ? results.norm_f < best_.norm_f : quality > quality_);
    if (!is_better) {
      logger_.add_info("Tried solver but it did not improve the solution", solver_type_to_text(method),
                       zelk::format("{:.6g}", results.norm_f), zelk::format("{:.6g}", best_.norm_f), "", "",
                       text_of(way.from));
      return;
    }
    report_.attempts.push_back({method, results.converged, results.iterations, results.norm_f, results.elapsed});
    if (is_linear(method) || results.norm_f < garbage || !options_.retry_with_other_methods) {
      best_ = std::move(results);
      quality_ = quality;
    } else {
      logger_.add_info("Tried solution is garbage", solver_type_to_text(method), zelk::format("{:.6g}", results.norm_f),
                       "0.1", "", "", text_of(way.from));
    }
  }

  void log_unsolved() const {
    const NumericalCircuit& circuit = problem_.circuit;
    const auto bus = [&](arma::uword i) { return zelk::format("{}@t={}", circuit.bus_data.names[i], circuit.t_idx); };
    if (nearest_.error <= tolerance_) {
      logger_.add_error("Not solved: the powers balance, but the controls do not converge in the island of", bus(0), "",
                        "", "Bus");
    } else if (nearest_.method != SolverType::NoSolver) {
      logger_.add_error(
          "Not solved: " + solver_type_to_text(nearest_.method) + " came nearest, its largest mismatch at",
          bus(nearest_.worst_bus), zelk::format("{:.6g}", nearest_.error), zelk::format("{:.6g}", tolerance_), "Bus");
    } else if (const arma::uvec odd = arma::find_nonfinite(problem_.S); !odd.is_empty()) {
      logger_.add_error("Not solved: the power is not a finite number at", bus(odd[0]), "", "", "Bus");
    } else {
      logger_.add_error("Not solved: no method came near a solution in the island of", bus(0), "", "", "Bus");
    }
  }

  /// The state with the smallest error that any method reached.
  struct Nearest {
    SolverType method = SolverType::NoSolver;
    double error = not_solved;
    arma::uword worst_bus = 0;
  };

  const IslandProblem& problem_;
  const LinkEnds& links_;
  const PowerFlowOptions& options_;
  const double tolerance_ = sensible_tolerance(options_.tolerance);
  arma::cx_vec V0_;
  Logger& logger_;
  NumericPowerFlowResults best_;
  Quality quality_ = Quality::Unsolved;
  Nearest nearest_;
  Logger troubles_;  // of all that have failed
  ConvergenceReport report_;
};

}  // namespace

NumericPowerFlowResults island_power_flow(const IslandProblem& problem, const LinkEnds& links,
                                          const PowerFlowOptions& options, const arma::cx_vec& V0, Logger& logger) {
  logger.add_info(problem.devices.is_empty() ? "Using limited features power flow"
                                             : "Using complete features power flow");
  // Without load all powers are open: whoever leaves less than half of them comes from a solution nearby.
  const auto is_near = [&] { return ac_mismatch(problem, V0).total < 0.5 * arma::accu(arma::abs(problem.S)); };
  arma::cx_vec start = is_linear(options.solver_type) || is_near() ? V0 : no_load_voltages(problem, V0);
  if (options.initialize_angles && method_of(options.solver_type).needs_start && problem.devices.converters.empty()) {
    start = at_linear_angles(problem, start);
  }
  return Search(problem, links, options, std::move(start), logger).run();
}

}  // namespace zelk
