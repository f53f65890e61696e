#include "engine/simulations/power_flow/controls/reactive_limits.hpp"

#include <algorithm>
#include <limits>

#include "engine/simulations/power_flow/controls/remote_regulation.hpp"

namespace zelk {

ReactiveLimits::ReactiveLimits(IslandProblem& problem, const arma::vec& set_points, const LinkEnds& links,
                               bool machines_are_limited) {
  if (!machines_are_limited && !arma::any(problem.circuit.shunt_data.controllable)) return;
  find_supports(problem, set_points);
  add_devices(problem.circuit, links, machines_are_limited);
  std::erase_if(supports_, [](const Support& support) { return !support.has_limits(); });
  // From here on the problem specifies what the others at the bus inject; these devices come on top.
  for (const Support& support : supports_) {
    problem.S[support.bus] -= std::complex(0.0, support.scheduled_Q);
    problem.Y[support.bus] += std::complex(0.0, support.scheduled_B);
  }
}

void ReactiveLimits::find_supports(const IslandProblem& problem, const arma::vec& set_points) {
  for (const auto bus : problem.indices.pv) supports_.push_back({bus, bus, set_points[bus]});
  const arma::ivec regulated = find_regulated_buses(problem.circuit, problem.indices);
  for (const auto bus : problem.indices.p) {
    if (regulated[bus] < 0) continue;
    const auto target = static_cast<arma::uword>(regulated[bus]);
    supports_.push_back({bus, target, set_points[target]});
  }
}

void ReactiveLimits::add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited) {
  constexpr double unlimited = std::numeric_limits<double>::infinity();
  const double Sbase = circuit.Sbase;
  std::vector<Support*> support_at(circuit.bus_data.nbus);
  for (Support& support : supports_) support_at[support.bus] = &support;
  const auto for_each_holder = [&](const auto& devices, auto&& add) {
    for (std::size_t i = 0; i < devices.nelm; ++i) {
      if (!devices.active[i] || !devices.controllable[i] || devices.bus_idx[i] < 0) continue;
      if (Support* support = support_at[devices.bus_idx[i]]) add(*support, i);
    }
  };

  const auto add_machines = [&](const GeneratorData& machines) {
    for_each_holder(machines, [&](Support& support, std::size_t i) {
      support.add_range(machines.qmin[i] / Sbase, machines.qmax[i] / Sbase);
      support.scheduled_Q += machines.q[i] / Sbase;
      support.has_machines = true;
    });
  };
  add_machines(circuit.generator_data);
  add_machines(circuit.battery_data);
  for (Support& support : supports_) {
    const arma::uword bus = support.bus;
    support.add_range(links.Qmin[bus], links.Qmax[bus]);
    if (links.Qmin[bus] != 0.0 || links.Qmax[bus] != 0.0) support.has_machines = true;
    if (support.has_machines && !machines_are_limited) support.add_range(-unlimited, unlimited);
  }
  // A neighbouring grid that holds a voltage has no limits.
  for_each_holder(circuit.load_data, [&](Support& support, std::size_t) { support.add_range(-unlimited, unlimited); });

  const ShuntData& shunts = circuit.shunt_data;
  for_each_holder(shunts, [&](Support& support, std::size_t i) {
    support.Bmin += shunts.qmin[i] / Sbase;
    support.Bmax += shunts.qmax[i] / Sbase;
    support.scheduled_B += shunts.Y[i].imag() / Sbase;
    support.has_shunts = true;
  });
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
      logger.add_warning(
          "A bus that keeps switching between its voltage set point and its reactive limit is left there",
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
                                                            const SolvedState& state) {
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
  if (above <= state.noise && below <= state.noise) return std::nullopt;
  At limit = above > state.noise ? At::Upper : At::Lower;
  if (support.bus != support.target && support.released_from == limit) {
    limit = limit == At::Upper ? At::Lower : At::Upper;
  }
  return Move{&support, limit, std::max(above, below)};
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
    s.released_from = s.at;
    s.at = At::SetPoint;
  } else {
    s.at = move.to;
    problem.S[s.bus] += s.limit_S();
    problem.Y[s.bus] += s.limit_Y();
    types[s.bus] = types[s.target] = BusMode::PQ;
  }
}

}  // namespace zelk
