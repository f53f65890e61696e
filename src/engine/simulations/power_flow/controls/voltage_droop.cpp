#include "engine/simulations/power_flow/controls/voltage_droop.hpp"

#include <cmath>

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
    follow(machines_.back(), std::abs(V[bus]), problem);
  }
}

VoltageDroop::Line VoltageDroop::Machine::line_at(double Vm) const {
  const double q_here = q(Vm);
  const double dV = vset - Vm;
  const double slope = -k_droop * qmax;
  const double intercept = k_droop * (dV > 0.0 ? vset - dead_band : vset + dead_band) * qmax;
  const bool is_on_slope = std::abs(dV) > dead_band && q_here > qmin && q_here < qmax;
  return is_on_slope ? Line{intercept, slope} : Line{q_here, 0.0};
}

// conj(I) Vm = j b Vm, so that I = -j b.
void VoltageDroop::follow(Machine& machine, double Vm, IslandProblem& problem) {
  const Line next = machine.line_at(Vm);
  problem.S[machine.bus] += std::complex(0.0, next.a - machine.line.a);
  problem.I[machine.bus] -= std::complex(0.0, next.b - machine.line.b);
  machine.line = next;
}

bool VoltageDroop::act(IslandProblem& problem, const SolvedState& state, Logger& logger) {
  constexpr int most_moves = 20;
  bool has_changed = false;
  for (Machine& machine : machines_) {
    const double Vm = state.Vm[machine.bus];
    const double off = machine.line.a + machine.line.b * Vm - machine.q(Vm);
    if (std::abs(off) <= std::min(state.noise, 1e-9)) continue;
    if (machine.moves == most_moves) {
      if (!has_failed_) {
        logger.add_error("The reactive power of a machine with droop does not settle",
                         problem.circuit.bus_data.names[machine.bus]);
      }
      has_failed_ = true;
      continue;
    }
    ++machine.moves;
    follow(machine, Vm, problem);
    has_changed = true;
  }
  return has_changed;
}

}  // namespace zelk
