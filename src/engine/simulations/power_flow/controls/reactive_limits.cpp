#include "engine/simulations/power_flow/controls/reactive_limits.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/simulations/power_flow/controls/remote_regulation.hpp"

namespace zelk {

namespace {

/// What the devices of a bus do before their limits are looked at.
struct Scheduled {
  double Q = 0.0;  // of the machines, per unit
  double B = 0.0;  // of the continuous shunts
};

}  // namespace

ReactiveLimits::ReactiveLimits(IslandProblem& problem, const arma::vec& set_points, const LinkEnds& links,
                               bool machines_are_limited) {
  const NumericalCircuit& circuit = problem.circuit;
  const std::vector<BusMode>& types = problem.indices.types;
  if (!machines_are_limited && !arma::any(circuit.shunt_data.controllable)) return;

  constexpr double unlimited = std::numeric_limits<double>::infinity();
  std::vector<Scheduled> scheduled(types.size());
  std::vector<Support> supports(types.size());
  const arma::ivec regulated = find_regulated_buses(circuit, problem.indices);
  for (std::size_t i = 0; i < types.size(); ++i) {
    supports[i].bus = i;
    supports[i].target = types[i] == BusMode::PV || regulated[i] < 0 ? i : static_cast<arma::uword>(regulated[i]);
    supports[i].set_point = set_points[supports[i].target];
  }
  const auto support_at = [&](arma::sword bus) -> Support* {
    if (bus < 0 || (types[bus] != BusMode::PV && types[bus] != BusMode::P)) return nullptr;
    supports[bus].is_used = true;
    return &supports[bus];
  };

  const ShuntData& shunts = circuit.shunt_data;
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (!shunts.active[i] || !shunts.controllable[i]) continue;
    if (Support* support = support_at(shunts.bus_idx[i])) {
      support->Bmin += shunts.qmin[i] / circuit.Sbase;
      support->Bmax += shunts.qmax[i] / circuit.Sbase;
      scheduled[support->bus].B += shunts.Y[i].imag() / circuit.Sbase;
    }
  }
  const auto add_range = [&](Support& support, double Qmin, double Qmax) {
    support.Qmin += machines_are_limited ? Qmin : -unlimited;
    support.Qmax += machines_are_limited ? Qmax : unlimited;
  };
  const auto add_machines = [&](const GeneratorData& machines) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      if (!machines.active[i] || !machines.controllable[i]) continue;
      if (Support* support = support_at(machines.bus_idx[i])) {
        add_range(*support, machines.qmin[i] / circuit.Sbase, machines.qmax[i] / circuit.Sbase);
        scheduled[support->bus].Q += machines.q[i] / circuit.Sbase;
      }
    }
  };
  add_machines(circuit.generator_data);
  add_machines(circuit.battery_data);
  for (std::size_t i = 0; i < types.size(); ++i) {
    if (links.Qmin[i] == 0.0 && links.Qmax[i] == 0.0) continue;
    if (Support* support = support_at(static_cast<arma::sword>(i))) {
      add_range(*support, links.Qmin[i], links.Qmax[i]);
    }
  }
  const LoadData& grids = circuit.load_data;  // a neighbouring grid that holds a voltage has no limits
  for (std::size_t i = 0; i < grids.nelm; ++i) {
    if (!grids.active[i] || !grids.controllable[i]) continue;
    if (Support* support = support_at(grids.bus_idx[i])) {
      support->Qmin = -unlimited;
      support->Qmax = unlimited;
    }
  }

  for (const Support& support : supports) {
    if (!support.is_used || (support.Qmin == -unlimited && support.Qmax == unlimited)) continue;
    // From here on the problem specifies what the others at the bus inject; these devices come on top.
    problem.S[support.bus] -= std::complex(0.0, scheduled[support.bus].Q);
    problem.Y[support.bus] += std::complex(0.0, scheduled[support.bus].B);
    supports_.push_back(support);
  }
}

bool ReactiveLimits::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) {
  // Devices near each other may swing when all of them move at once: later on the most urgent one moves alone.
  constexpr int joint_rounds = 8;
  constexpr int most_releases = 6;
  std::vector<Move> moves;
  for (Support& support : supports_) {
    const std::optional<Move> move = move_of(support, problem, state);
    if (!move) continue;
    if (move->to == At::SetPoint && support.releases == most_releases) {
      support.is_left_at_limit = true;
      logger.add_warning("A bus keeps switching between its voltage set point and its reactive limit: it stays there",
                         problem.circuit.bus_data.names[support.bus]);
      continue;
    }
    moves.push_back(*move);
  }
  if (moves.empty()) return false;
  if (++rounds_ > joint_rounds) moves = {*std::ranges::max_element(moves, {}, &Move::urgency)};
  for (const Move& move : moves) apply(move, problem, V);
  problem.indices = SimulationIndices(problem.indices.types);
  return true;
}

std::optional<ReactiveLimits::Move> ReactiveLimits::move_of(Support& support, const IslandProblem& problem,
                                                            const SolvedState& state) const {
  if (support.is_left_at_limit) return std::nullopt;
  if (support.at != At::SetPoint) {
    const double beyond = state.Vm[support.target] - support.set_point;
    const double passed = support.at == At::Upper ? beyond : -beyond;
    if (passed > state.voltage_noise()) return Move{&support, At::SetPoint, state.stiffness * passed};
    return std::nullopt;
  }
  const arma::uword k = support.bus;
  const double Vm = state.Vm[k];
  const std::complex<double> others = problem.S[k] + std::conj(problem.I[k] + problem.Y[k] * Vm) * Vm;
  const double Q = state.Scalc[k].imag() - others.imag();
  const double above = Q - support.Qmax - support.Bmax * Vm * Vm;
  const double below = support.Qmin + support.Bmin * Vm * Vm - Q;
  if (above > state.noise) return Move{&support, At::Upper, above};
  if (below > state.noise) return Move{&support, At::Lower, below};
  return std::nullopt;
}

void ReactiveLimits::apply(const Move& move, IslandProblem& problem, arma::cx_vec& V) {
  Support& s = *move.support;
  std::vector<BusMode>& types = problem.indices.types;
  if (move.to == At::SetPoint) {
    problem.S[s.bus] -= s.limit_S();
    problem.Y[s.bus] -= s.limit_Y();
    types[s.bus] = s.bus == s.target ? BusMode::PV : BusMode::P;
    if (s.bus != s.target) types[s.target] = BusMode::PQV;
    V[s.target] = std::polar(s.set_point, std::arg(V[s.target]));
    ++s.releases;
    s.at = At::SetPoint;
  } else {
    s.at = move.to;
    problem.S[s.bus] += s.limit_S();
    problem.Y[s.bus] += s.limit_Y();
    types[s.bus] = types[s.target] = BusMode::PQ;
  }
}

}  // namespace zelk
