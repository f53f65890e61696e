/*
 * Lays straight lines in place of the droop of generators and batteries and moves them as voltages
 * change. The constructor picks a first stretch for each machine and feeds its line into the
 * problem. After a solution, act compares the stretch at the new voltage with the present one and
 * exchanges the lines, while agrees tells whether the delivered power matches the droop. The
 * problem holds the line of the present stretch, so a stretch may change only between taking its
 * line out and feeding the new one.
 */
#include "engine/simulations/power_flow/controls/voltage_droop.hpp"

#include <cmath>

#include "engine/core/format.hpp"

namespace zelk {

VoltageDroop::VoltageDroop(IslandProblem& problem, const arma::cx_vec& V) {
  add_machines(problem.circuit.generator_data, false, problem, V);
  add_machines(problem.circuit.battery_data, true, problem, V);
}

void VoltageDroop::add_machines(const GeneratorData& g, bool are_batteries, IslandProblem& problem,
                                const arma::cx_vec& V) {
  constexpr double low_voltage = 0.9;  // per unit
  const double Sbase = problem.circuit.Sbase;
  for (std::size_t i = 0; i < g.nelm; ++i) {
    if (!g.active[i] || g.control_mode[i] != GeneratorControlMode::QVDroop) continue;
    if (g.bus_idx[i] < 0 || g.is_at_dc_bus[i]) continue;
    const auto bus = static_cast<arma::uword>(g.bus_idx[i]);
    if (problem.indices.types[bus] == BusMode::Slack) continue;
    machines_.push_back({.is_battery = are_batteries,
                         .element = i,
                         .bus = bus,
                         .vset = g.v[i],
                         .k_droop = g.k_droop[i],
                         .dead_band = g.dead_band[i],
                         .qmin = g.qmin[i] / Sbase,
                         .qmax = g.qmax[i] / Sbase});
    Machine& machine = machines_.back();
    const BusMode type = problem.indices.types[bus];
    const bool is_held = type == BusMode::PV || type == BusMode::PQV;
    // Where the voltage floats, the support of the machine may be what gives the grid a solution: it begins on its
    // slope, or at its lower limit where that is more at a low voltage.
    const bool has_slope = machine.asked(low_voltage) > machine.qmin;
    machine.stretch = is_held ? machine.stretch_at(std::abs(V[bus])) : has_slope ? BelowBand : InBand;
    machine.feed(problem, 1.0);
  }
}

double VoltageDroop::Machine::asked(double Vm) const {
  const double dV = vset - Vm;
  // Outside the dead band, the distance to its edge counts, with the sign of dV: with vset 1.0,
  // dead_band 0.02, k_droop 10 and qmax 0.5, a voltage of 0.95 leaves 0.03 and asks for 0.15.
  const double beyond = std::copysign(std::max(std::abs(dV) - dead_band, 0.0), dV);
  return within_limits(k_droop * beyond * qmax);
}

VoltageDroop::Stretch VoltageDroop::Machine::stretch_at(double Vm) const {
  const double dV = vset - Vm;
  if (std::abs(dV) <= dead_band) return InBand;
  if (asked(Vm) >= qmax) return AtQmax;
  if (asked(Vm) <= qmin) return AtQmin;
  return dV > 0.0 ? BelowBand : AboveBand;
}

VoltageDroop::Line VoltageDroop::Machine::line() const {
  // For the machine with vset 1.0, dead_band 0.02 and k_droop · qmax = 5, BelowBand has a = 5 ·
  // 0.98 = 4.9, so that 0.95 gives 4.9 - 4.75 = 0.15. The sloped lines are not cut at qmin and
  // qmax: that takes a move to another stretch.
  const double slope = -k_droop * qmax;
  switch (stretch) {
    case AtQmax:
      return {qmax, 0.0};
    case BelowBand:
      return {-slope * (vset - dead_band), slope};
    case InBand:
      return {within_limits(0.0), 0.0};
    case AboveBand:
      return {-slope * (vset + dead_band), slope};
    default:
      return {qmin, 0.0};
  }
}

// conj(I) Vm = j b Vm, so that I = -j b.
void VoltageDroop::Machine::feed(IslandProblem& problem, double part) const {
  const auto [a, b] = line();
  const auto feed_by = [&](const auto& units) { problem.feed(units, element, {0.0, part * a}, {0.0, -part * b}, 0.0); };
  is_battery ? feed_by(problem.circuit.battery_data) : feed_by(problem.circuit.generator_data);
}

bool VoltageDroop::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  bool has_changed = false;
  for (Machine& machine : machines_) {
    const double Vm = state.Vm[machine.bus];
    const Stretch there = machine.stretch_at(Vm);
    // At a border two stretches give the same power, so a machine within the noise stays where it
    // is.
    if (there == machine.stretch || std::abs(machine.delivered(Vm) - machine.asked(Vm)) <= state.noise) continue;
    // The old line goes out before stretch changes, since feed takes the line from there.
    machine.feed(problem, -1.0);
    // Relies on the order of the enum: from BelowBand towards AtQmin it comes to InBand first.
    machine.stretch = static_cast<Stretch>(machine.stretch + (there > machine.stretch ? 1 : -1));
    machine.feed(problem, 1.0);
    has_changed = true;
  }
  return has_changed;
}

bool VoltageDroop::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  const double Sbase = problem.circuit.Sbase;
  bool all = true;
  for (const Machine& machine : machines_) {
    const double Vm = state.Vm[machine.bus];
    // Compares powers, not stretches, and goes on after an error, so that each machine that is off
    // gets reported.
    if (std::abs(machine.delivered(Vm) - machine.asked(Vm)) <= state.noise) continue;
    logger.add_error("Not solved: a machine does not follow its voltage droop",
                     problem.circuit.bus_data.names[machine.bus],
                     zelk::format("{:.4f} MVAr", machine.delivered(Vm) * Sbase),
                     zelk::format("{:.4f} MVAr", machine.asked(Vm) * Sbase), "Generator");
    all = false;
  }
  return all;
}

}  // namespace zelk
