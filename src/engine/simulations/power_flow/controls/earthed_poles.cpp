/*
 * Lets pole buses that hold a voltage become PQ buses when a solution shows active power missing
 * from their balance, and makes them Slack again if the solver can't follow. The constructor fixes
 * the candidates, and `let_go_` carries the latest switch from `act` to `retreat`. One retreat
 * ends all further attempts.
 */
#include "engine/simulations/power_flow/controls/earthed_poles.hpp"

#include <cmath>

namespace zelk {

namespace {

/// A bus that holds a voltage would have to feed something. What the other balances leave open comes together there.
bool feeds(const IslandProblem& problem, const SolvedState& state, arma::uword bus) {
  if (!is_earthed_pole(problem, bus)) return false;
  const double Vm = state.Vm[bus];
  const std::complex<double> S = problem.S[bus] + std::conj(problem.I[bus] + problem.Y[bus] * Vm) * Vm;
  // Through OuterControls, `act` sees a noise of 1e-6, so more than 1e-4 per unit counts as
  // feeding; `agrees` sees 1e-5 and tolerates 1e-3.
  return std::abs(state.Scalc[bus].real() - S.real()) > 100.0 * state.noise;
}

void set_types(IslandProblem& problem, const std::vector<arma::uword>& buses, BusMode type) {
  std::vector<BusMode> types = problem.indices.types;
  for (const arma::uword bus : buses) types[bus] = type;
  problem.indices = SimulationIndices(std::move(types));
}

}  // namespace

EarthedPoles::EarthedPoles(const IslandProblem& problem) {
  for (const arma::uword bus : problem.indices.vd) {
    if (is_earthed_pole(problem, bus)) buses_.push_back(bus);
  }
}

bool EarthedPoles::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  // Emptied before anything else, so that a later retreat can't undo a switch that has already led
  // to a solution.
  let_go_.clear();
  if (has_failed_) return false;
  std::ranges::copy_if(buses_, std::back_inserter(let_go_),
                       [&](arma::uword bus) { return feeds(problem, state, bus); });
  if (let_go_.empty()) return false;
  set_types(problem, let_go_, BusMode::PQ);
  return true;
}

bool EarthedPoles::retreat(IslandProblem& problem, arma::cx_vec&) {
  if (let_go_.empty()) return false;
  set_types(problem, let_go_, BusMode::Slack);
  let_go_.clear();
  return has_failed_ = true;
}

bool EarthedPoles::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  bool all = true;
  for (const arma::uword bus : buses_) {
    if (!feeds(problem, state, bus) && state.Vm[bus] > least_pole_voltage) continue;
    report_open_pole(problem.circuit, bus, logger);
    all = false;
  }
  return all;
}

}  // namespace zelk
