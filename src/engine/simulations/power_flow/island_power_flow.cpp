#include "engine/simulations/power_flow/island_power_flow.hpp"

#include <algorithm>
#include <cmath>
#include <format>
#include <limits>

#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"
#include "engine/simulations/power_flow/single_method.hpp"

namespace zelk {

namespace {

constexpr double not_solved = 1e20;

// Ways to a solution -------------------------------------------------------------------------------------------------

enum class From {
  Here,            // the given voltages, or what another method has made of them
  LinearAngles,    // the voltages without load at the angles of the linear power flow
  RestingDevices,  // the given voltages, with the devices where they stand as far as the grid can do without them
  ReactiveLimits,  // the given voltages, with machines at their reactive limits that may never reach their set points
};

struct Way {
  SolverType method;
  From from = From::Here;
};

/// Newton's method finds what is near, so that it gets a second start before others are asked. With devices, every
/// method does: where the set points of all of them together lead nowhere, the controls let them go as far as they can.
std::vector<Way> ways_to_a_solution(const PowerFlowOptions& options, bool has_devices) {
  using enum SolverType;
  std::vector<SolverType> methods{options.solver_type};
  if (options.retry_with_other_methods) {
    const auto all = {NR, PowellDogLeg, HELM, IWAMOTO, LM, LACPF, FASTDECOUPLED, GAUSS};
    const auto of_formulations = {NR, PowellDogLeg, LM};
    for (const SolverType method : has_devices ? of_formulations : all) {
      if (method != options.solver_type) methods.push_back(method);
    }
  }
  // Many taps set out together from where they rest: Powell's dog leg follows them furthest.
  std::vector<SolverType> from_rest = methods;
  std::ranges::stable_partition(from_rest, [](SolverType method) { return method == PowellDogLeg; });
  std::vector<Way> ways;
  for (std::size_t i = 0; i < methods.size(); ++i) {
    const SolverType method = methods[i];
    ways.push_back({method});
    if (has_devices && !is_linear(from_rest[i])) ways.push_back({from_rest[i], From::RestingDevices});
    if (!has_devices && method == NR && options.retry_with_other_methods) ways.push_back({NR, From::LinearAngles});
  }
  if (options.control_q) {
    for (const SolverType method : methods) {
      if (!is_linear(method)) ways.push_back({method, From::ReactiveLimits});
    }
  }
  return ways;
}

/// The problem with all devices at rest that may be. Nothing where none may.
std::optional<IslandProblem> at_rest(IslandProblem problem) {
  bool has_changed = false;
  for (DeviceControl& control : problem.devices.controls) {
    if (!control.can_rest) continue;
    control.state = DeviceControl::resting;
    has_changed = true;
  }
  return has_changed ? std::optional(std::move(problem)) : std::nullopt;
}

arma::cx_vec with_set_points(arma::cx_vec V, const SimulationIndices& buses, const arma::cx_vec& V0) {
  V.elem(buses.vd) = V0.elem(buses.vd);
  for (const arma::uvec* held : {&buses.pv, &buses.pqv}) {
    for (const auto bus : *held) V[bus] = std::polar(std::abs(V0[bus]), std::arg(V[bus]));
  }
  return V;
}

// What a result is worth ---------------------------------------------------------------------------------------------

/// Why no grid runs at a state that balances: beyond such a voltage or angle more of it means less power, or a
/// flashover.
struct OddPlace {
  const char* what;
  std::string device;
  double value;
};

std::optional<OddPlace> find_odd_place(const NumericPowerFlowResults& results, const NumericalCircuit& circuit) {
  const arma::uword lowest = lowest_voltage(results.V);
  if (const double Vm = std::abs(results.V[lowest]); Vm < lowest_ordinary_voltage) {
    return OddPlace{"has a bus below half its nominal voltage", circuit.bus_data.names[lowest], Vm};
  }
  constexpr double highest_ordinary_voltage = 1.5;
  const auto highest = std::ranges::max_element(results.V, {}, [](const auto& v) { return std::norm(v); });
  if (const double Vm = std::abs(*highest); Vm > highest_ordinary_voltage) {
    return OddPlace{"has a bus above one and a half times its nominal voltage",
                    circuit.bus_data.names[highest - results.V.begin()], Vm};
  }
  const PassiveBranchData& branches = circuit.passive_branch_data;
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    std::complex<double> ratio = results.V[branches.F[k]] * std::conj(results.V[branches.T[k]]);
    if (results.tap_angle[k] != 0.0) ratio *= std::polar(1.0, -results.tap_angle[k]);
    if (ratio.real() < 0.0) {
      return OddPlace{"has more than 90 degrees between the ends of a branch", branches.names[k],
                      std::arg(ratio) / degree};
    }
  }
  return std::nullopt;
}

/// The better ones last.
enum class Quality { Unsolved, Odd, Ordinary };

Quality quality_of(const NumericPowerFlowResults& results, const NumericalCircuit& circuit) {
  if (!results.converged) return Quality::Unsolved;
  return is_linear(results.method) || !find_odd_place(results, circuit) ? Quality::Ordinary : Quality::Odd;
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
    for (const Way& way : ways_to_a_solution(options_, !problem_.devices.is_empty())) {
      if (quality_ == Quality::Ordinary) break;
      go(way);
    }
    logger_.merge(best_.converged ? best_.logger : troubles_);
    if (quality_ == Quality::Odd) {
      const OddPlace odd = *find_odd_place(best_, problem_.circuit);
      logger_.add_warning(std::string("The only solution found ") + odd.what, odd.device,
                          std::format("{:.3f}", odd.value));
    }
    if (!best_.converged) log_unsolved();
    best_.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    best_.reports.push_back(std::move(report_));
    return std::move(best_);
  }

 private:
  void go(const Way& way) {
    if (way.from == From::LinearAngles) {
      const auto dc = solve_dc_power_flow(problem_, V0_);
      if (dc)
        attempt(way.method, problem_, polar_voltage(arma::abs(no_load_voltages(problem_, V0_)), arma::arg(dc->V)));
    } else if (way.from == From::RestingDevices) {
      if (auto problem = at_rest(problem_)) attempt(way.method, std::move(*problem), V0_);
    } else if (way.from == From::ReactiveLimits) {
      IslandProblem problem = problem_;
      problem.machines_start_at_limits = true;
      attempt(way.method, std::move(problem), V0_);
    } else {
      // Another method begins where one has come near, but not at a state that balances and is no good.
      attempt(way.method, problem_, best_.norm_f <= tolerance_ ? V0_ : best_.V);
    }
  }

  void attempt(SolverType method, IslandProblem problem, const arma::cx_vec& V) {
    constexpr double garbage = 0.1;
    NumericPowerFlowResults results =
        solve_by(method, std::move(problem), links_, options_, with_set_points(V, problem_.indices, V0_));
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
                       std::format("{:.6f}", results.norm_f), std::format("{:.6f}", best_.norm_f));
      return;
    }
    report_.attempts.push_back({method, results.converged, results.iterations, results.norm_f, results.elapsed});
    if (is_linear(method) || results.norm_f < garbage || !options_.retry_with_other_methods) {
      best_ = std::move(results);
      quality_ = quality;
    } else {
      logger_.add_info("Tried solution is garbage", solver_type_to_text(method), std::format("{:.6f}", results.norm_f),
                       "0.1");
    }
  }

  void log_unsolved() const {
    const NumericalCircuit& circuit = problem_.circuit;
    const auto bus = [&](arma::uword i) { return std::format("{}@t={}", circuit.bus_data.names[i], circuit.t_idx); };
    if (nearest_.error <= tolerance_) {
      logger_.add_error("Not solved: the powers balance, but the controls do not converge in the island of", bus(0), "",
                        "", "Bus");
    } else if (nearest_.method != SolverType::NoSolver) {
      logger_.add_error(
          "Not solved: " + solver_type_to_text(nearest_.method) + " came nearest, its largest mismatch at",
          bus(nearest_.worst_bus), std::format("{:.6g}", nearest_.error), std::format("{:.6g}", tolerance_), "Bus");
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
  arma::cx_vec start = is_voltage_sane(V0) ? V0 : problem.circuit.bus_data.Vbus;
  if (!is_linear(options.solver_type)) start = find_start(problem, std::move(start)).V;
  return Search(problem, links, options, std::move(start), logger).run();
}

}  // namespace zelk
