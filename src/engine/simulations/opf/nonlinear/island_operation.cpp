#include "engine/simulations/opf/nonlinear/island_operation.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "engine/core/format.hpp"
#include "engine/simulations/opf/nonlinear/opf_start.hpp"
#include "engine/simulations/opf/nonlinear/persistent_solver.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

constexpr double operation_noise = 1e-3;  // per unit: so near to a balance or a limit is there

/// The start that the options ask for: a given one, or a power flow. Nothing where that has no solution.
std::optional<OpfPoint> find_start(const OpfModel& model, const OptimalPowerFlowOptions& options,
                                   const std::optional<arma::cx_vec>& S0) {
  if (!options.ips_init_with_pf) return {};
  const NumericalCircuit& island = *model.island;
  const arma::uvec& buses = island.bus_data.original_idx;
  const auto S = S0.transform([&](const arma::cx_vec& whole) { return arma::cx_vec(whole.elem(buses)); });
  if (options.acopf_v0 && model.converters.empty()) {
    return opf_point_of(model, options.acopf_v0->elem(buses), S.value_or(island.get_power_injections_pu()));
  }
  PowerFlowOptions power_flow;
  power_flow.max_iter = 80;
  const NumericPowerFlowResults solution = multi_island_pf_nc(island, power_flow, options.acopf_v0, S);
  return solution.converged ? std::optional(opf_point_of(model, solution)) : std::nullopt;
}

/// A given start falls back to the usual one. There, units have the power of the day also at night: another start,
/// where they deliver what the loads take, may lead further.
PersistentResult solve_from_starts(NonlinearOpfProblem& problem, const IpsSettings& settings,
                                   const std::optional<OpfPoint>& given, bool is_solution) {
  if (given) {
    problem.start_at(*given);
    IpsSettings warm = settings;
    warm.warm_start = is_solution;
    IpsResult result = ips_solve(problem, warm);
    if (result.converged) return {std::move(result), {}};
    problem.start_at(problem.model().start);
  }
  const arma::vec usual = problem.start();
  problem.start_at(balanced_point(problem.model()));
  return solve_persistently(problem, settings, usual, problem.start());
}

/// Transformers in a ring can drive a current round it, which turns a flow away or burns power that nobody takes. Where
/// their taps agree no slope tells of it, as losses rise with the square of what the taps differ by. Here they differ.
/// Nothing where no tap is free.
std::optional<OpfPoint> start_with_taps_apart(const OpfModel& model) {
  constexpr double golden_section = 0.618;  // its multiples keep apart, however many there are
  constexpr double furthest = 0.1;          // in per unit and rad
  OpfPoint point = model.start;
  double place = 0.0;
  bool is_other = false;
  for (std::size_t k = 0; k < point.tap_gain.n_elem; ++k) {
    place = std::fmod(place + golden_section, 1.0);
    const double apart = furthest * (2.0 * place - 1.0);
    const bool has_gain = model.variable.tap_gain[k] >= 0;
    const bool has_angle = model.variable.tap_angle[k] >= 0;
    if (has_gain) point.tap_gain[k] += apart;
    if (has_angle) point.tap_angle[k] += apart;
    is_other = is_other || has_gain || has_angle;
  }
  return is_other ? std::optional(std::move(point)) : std::nullopt;
}

using Solved = std::pair<std::unique_ptr<NonlinearOpfProblem>, PersistentResult>;

/// The same with converters that burn no power as they do at x. Where the way from there leads nowhere, an operation
/// that avoids their currents at any price is a better start.
Solved solve_with_exact_currents(NonlinearOpfProblem& problem, const IpsSettings& settings, const arma::vec& x) {
  constexpr double any_price = 1.0;
  OpfModel model = problem.model();
  model.has_exact_currents = true;
  auto exact = std::make_unique<NonlinearOpfProblem>(std::move(model));
  const auto solve_from = [&](const arma::vec& start, bool is_near) {
    exact->start_at(problem.point_at(start));
    IpsSettings warm = settings;
    warm.warm_start = is_near;
    PersistentResult result = solve_persistently(*exact, warm, exact->start());
    result.breaches.reset();  // the limits don't clash: all of them hold at x
    return result;
  };
  PersistentResult result = solve_from(x, false);
  if (!result.converged) {
    problem.charge_currents(any_price);
    const PersistentResult idle = solve_persistently(problem, settings, x);
    if (idle.converged) result = solve_from(idle.x, true);
  }
  return {std::move(exact), std::move(result)};
}

/// The cheapest operation within the limits of the model, or beyond them at their prices where it has excesses.
Solved solve_model(OpfModel model, IpsSettings settings, const std::optional<OpfPoint>& given, bool is_solution) {
  constexpr double noise = 1e-4;  // per unit, as converters at rest lose
  settings.price = model.dearest_excess;
  auto problem = std::make_unique<NonlinearOpfProblem>(std::move(model));
  PersistentResult result = solve_from_starts(*problem, settings, given, is_solution);
  if (!result.breaches.is_empty()) {
    if (const auto other_start = start_with_taps_apart(problem->model())) {
      problem->start_at(*other_start);
      PersistentResult other = solve_persistently(*problem, settings, problem->start());
      if (other.converged) result = std::move(other);
    }
  }
  if (result.converged && problem->false_losses_at(result.x) > noise) {
    return solve_with_exact_currents(*problem, settings, result.x);
  }
  return {std::move(problem), std::move(result)};
}

/// Says where the units can't do as little or as much as the loads take.
void tell_units(const OpfModel& model, Logger& logger) {
  const GeneratorData& units = model.island->generator_data;
  const double Sbase = model.island->Sbase;
  arma::vec least = Sbase * model.start.Pg;
  arma::vec most = least;
  for (std::size_t k = 0; k < units.nelm; ++k) {
    if (model.variable.Pg[k] < 0) continue;
    least[k] = units.pmin[k];
    most[k] = units.pmax[k];
  }
  const arma::uvec given = arma::find(arma::ivec(model.variable.Pg) < 0);
  const double taken = arma::accu(arma::real(model.S + model.I + model.Y)) + arma::accu(model.start.Pg.elem(given));
  const double load = Sbase * taken;
  const bool is_too_much = arma::accu(least) > load;
  if (!is_too_much && arma::accu(most) >= load) return;
  const arma::vec& power = is_too_much ? least : most;
  const std::string largest = units.nelm == 0 ? "there is none" : units.names[power.index_max()] + " is the largest";
  logger.add_error(
      zelk::format("The units can't deliver as {} as the loads take: {}", is_too_much ? "little" : "much", largest), "",
      zelk::format("{:.6g} MW", arma::accu(power)), zelk::format("{:.6g} MW", load), "Generator");
}

/// Where no limit is to blame, the largest power that is still open says where to look: an HVDC line with a given
/// power, for one, may deliver less than the loads behind it take.
void tell_imbalance(NonlinearOpfProblem& problem, const arma::vec& x, Logger& logger) {
  NlpFunctionValues values;
  problem.evaluate(x, values);
  const arma::vec left = arma::abs(values.g.head(problem.model().n_balances));
  const arma::uword worst = left.index_max();
  if (!(left[worst] > operation_noise)) return;
  logger.add_error("What stays open: " + problem.equality_name(worst), "",
                   zelk::format("{:.4g} MVA", problem.model().island->Sbase * left[worst]));
}

void tell_failure(NonlinearOpfProblem& problem, const PersistentResult& result, Logger& logger) {
  constexpr std::size_t most = 10;
  constexpr double noise = 0.01;  // of the largest breach
  logger.add_error("The problem does not have an optimal solution", problem.model().island->bus_data.names[0],
                   result.failure, "", "Bus");
  tell_units(problem.model(), logger);
  if (result.breaches.is_empty()) tell_imbalance(problem, result.x, logger);
  std::set<std::string> told;  // the two ends of a branch have one name
  for (const arma::uword k : arma::uvec(arma::sort_index(result.breaches, "descend"))) {
    if (told.size() == most || result.breaches[k] < noise * result.breaches.max()) break;
    const std::string limit = problem.inequality_name(k);
    if (!told.insert(limit).second) continue;
    logger.add_error("Nothing meets all limits. What clashes: " + limit, "",
                     problem.excess_text(k, result.breaches[k]));
  }
}

/// A curve that bends inwards can't be kept by lines alone.
void tell_units_beyond_curves(const NumericalCircuit& island, const OpfPoint& point, Logger& logger) {
  const GeneratorData& units = island.generator_data;
  for (std::size_t k = 0; k < units.nelm; ++k) {
    if (units.q_curve[k].get_data().empty() || !units.active[k] || !units.dispatchable[k]) continue;
    const double Q = island.Sbase * point.Qg[k];
    const auto [lowest, highest] = units.q_curve[k].get_q_limits(island.Sbase * point.Pg[k]);
    const double allowed = std::clamp(Q, std::min(lowest, highest), highest);
    if (std::abs(Q - allowed) <= operation_noise * island.Sbase) continue;
    logger.add_warning("The unit leaves its capability curve, which bends inwards", units.names[k],
                       zelk::format("{:.4g} MVAr", Q), zelk::format("{:.4g} MVAr", allowed), "Generator");
  }
}

/// Where units and loads are at rest, every price up to that of the next MWh keeps them there, and the solver makes one
/// up. What it lacks then, in units of the objective, is the same at all buses.
double missing_price(const OpfModel& model, const PersistentResult& result, const OpfFlows& flows) {
  const bool has_losses = !model.converters.empty() || arma::accu(arma::real(flows.Sbus)) > operation_noise;
  const GeneratorData& units = model.island->generator_data;
  double missing = std::numeric_limits<double>::infinity();
  for (std::size_t k = 0; k < units.nelm; ++k) {
    const OpfIndex P = model.variable.Pg[k];
    if (P < 0) continue;
    const double power = result.x[P];
    if (has_losses || power > units.pmin[k] / model.island->Sbase + operation_noise) return 0.0;
    if (units.pmax[k] / model.island->Sbase <= power + operation_noise) continue;
    const double cost = model.cost_1[P] + 2.0 * model.cost_2[P] * power;
    missing = std::min(missing, cost - result.lam[units.bus_idx[k]]);
  }
  return std::isfinite(missing) ? missing : 0.0;
}

}  // namespace

IslandOperation optimise_island(const NumericalCircuit& island, const OptimalPowerFlowOptions& options,
                                const std::optional<arma::cx_vec>& S0, Logger& logger) {
  const IpsSettings settings{.max_iterations = options.ips_iterations,
                             .tolerance = options.ips_tolerance,
                             .verbose = options.verbose,
                             .trust_radius = options.ips_trust_radius};
  OpfModel model = make_opf_model(island, options, true);
  const std::optional<OpfPoint> given = find_start(model, options, S0);
  auto [problem, result] = solve_model(std::move(model), settings, given, options.acopf_pf_converged);

  // Limits are exceeded where that is cheaper than to keep them, or where nothing keeps them all.
  const bool may_exceed = options.acopf_mode == AcOpfMode::ACOPFslacks;
  if (may_exceed && !(result.converged && problem->suits_prices(result.mu))) {
    const bool is_near = result.converged || !result.breaches.is_empty();
    const std::optional<OpfPoint> start = is_near ? problem->point_at(result.x) : given;
    auto [beyond, other] = solve_model(make_opf_model(island, options), settings, start, false);
    if (!result.converged || (other.converged && beyond->cost_at(other.x) < problem->cost_at(result.x))) {
      problem = std::move(beyond);
      result = std::move(other);
    }
  }
  const OpfPoint point = problem->point_at(result.x);
  if (result.converged) {
    tell_units_beyond_curves(island, point, logger);
  } else {
    tell_failure(*problem, result, logger);
  }
  const OpfFlows flows = problem->flows_at(result.x);
  const arma::vec prices = result.lam.head(island.bus_data.nbus) + missing_price(problem->model(), result, flows);
  return {.point = point,
          .flows = flows,
          .prices = prices / (opf_cost_scale * island.Sbase),
          .converged = result.converged};
}

}  // namespace zelk
