#include "engine/simulations/power_flow/controls/voltage_droop.hpp"

#include <cmath>
#include <format>

namespace zelk {

double droop_reactive_power(double dV, double k_droop, double dead_band, double qmin, double qmax) {
  if (std::abs(dV) <= dead_band) return 0.0;
  const double beyond = dV > 0.0 ? dV - dead_band : dV + dead_band;
  return std::max(qmin, std::min(qmax, k_droop * beyond * qmax));
}

VoltageDroop::VoltageDroop(IslandProblem& problem, const arma::cx_vec& V) {
  const GeneratorData& g = problem.circuit.generator_data;
  const double Sbase = problem.circuit.Sbase;
  for (std::size_t i = 0; i < g.nelm; ++i) {
    if (!g.active[i] || g.control_mode[i] != GeneratorControlMode::QVDroop || g.bus_idx[i] < 0) continue;
    const auto bus = static_cast<arma::uword>(g.bus_idx[i]);
    if (problem.indices.types[bus] == BusMode::Slack) continue;
    machines_.push_back({.bus = bus,
                         .vset = g.v[i],
                         .k_droop = g.k_droop[i],
                         .dead_band = g.dead_band[i],
                         .qmin = g.qmin[i] / Sbase,
                         .qmax = g.qmax[i] / Sbase});
    move(machines_.back(), machines_.back().stretch_at(std::abs(V[bus])), problem);
  }
}

VoltageDroop::Stretch VoltageDroop::Machine::stretch_at(double Vm) const {
  const double dV = vset - Vm;
  if (std::abs(dV) <= dead_band) return InBand;
  if (q(Vm) >= qmax) return AtQmax;
  if (q(Vm) <= qmin) return AtQmin;
  return dV > 0.0 ? BelowBand : AboveBand;
}

VoltageDroop::Line VoltageDroop::Machine::line() const {
  const double slope = -k_droop * qmax;
  switch (stretch) {
    case AtQmax:
      return {qmax, 0.0};
    case BelowBand:
      return {-slope * (vset - dead_band), slope};
    case AboveBand:
      return {-slope * (vset + dead_band), slope};
    case AtQmin:
      return {qmin, 0.0};
    case InBand:
      break;
  }
  return {};
}

// conj(I) Vm = j b Vm, so that I = -j b.
void VoltageDroop::move(Machine& machine, Stretch stretch, IslandProblem& problem) {
  const Line before = machine.line();
  machine.stretch = stretch;
  const Line now = machine.line();
  problem.S[machine.bus] += std::complex(0.0, now.a - before.a);
  problem.I[machine.bus] -= std::complex(0.0, now.b - before.b);
}

bool VoltageDroop::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  constexpr int most_moves = 50;
  constexpr double no_difference = 1e-9;
  bool has_changed = false;
  for (Machine& machine : machines_) {
    const double Vm = state.Vm[machine.bus];
    const Stretch there = machine.stretch_at(Vm);
    if (there == machine.stretch || std::abs(machine.excess(Vm)) <= no_difference) continue;
    if (machine.moves == most_moves) continue;
    ++machine.moves;
    move(machine, static_cast<Stretch>(machine.stretch + (there > machine.stretch ? 1 : -1)), problem);
    has_changed = true;
  }
  return has_changed;
}

bool VoltageDroop::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  const double Sbase = problem.circuit.Sbase;
  bool all = true;
  for (const Machine& machine : machines_) {
    const double Vm = state.Vm[machine.bus];
    if (std::abs(machine.excess(Vm)) <= state.noise) continue;
    logger.add_error("Not solved: a machine does not follow its voltage droop",
                     problem.circuit.bus_data.names[machine.bus],
                     std::format("{:.4f} MVAr", (machine.q(Vm) + machine.excess(Vm)) * Sbase),
                     std::format("{:.4f} MVAr", machine.q(Vm) * Sbase), "Generator");
    all = false;
  }
  return all;
}

}  // namespace zelk
