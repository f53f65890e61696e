#include "engine/simulations/power_flow/controls/reactive_limits.hpp"

#include <algorithm>
#include <format>
#include <limits>

#include "engine/simulations/power_flow/controls/remote_regulation.hpp"

namespace zelk {

namespace {

constexpr double unlimited = std::numeric_limits<double>::infinity();

void add(Range& range, double lower, double upper) { range = {range.lower + lower, range.upper + upper}; }

}  // namespace

// What the problem injects at each bus ------------------------------------------------------------------------------

/// With this voltage at its bus.
Range ReactiveLimits::Member::range(double Vm) const {
  return {machines.lower + shunts.lower * Vm * Vm, machines.upper + shunts.upper * Vm * Vm};
}

void ReactiveLimits::Member::deliver(double new_Q, double new_B, IslandProblem& problem) {
  problem.S[bus] += std::complex(0.0, new_Q - Q);
  problem.Y[bus] -= std::complex(0.0, new_B - B);
  Q = new_Q;
  B = new_B;
}

ReactiveLimits::ReactiveLimits(IslandProblem& problem, const arma::vec& set_points, const LinkEnds& links,
                               bool machines_are_limited) {
  find_supports(problem, set_points);
  const bool are_shared = std::ranges::any_of(supports_, [](const Support& s) { return s.members.size() > 1; });
  if (!machines_are_limited && !are_shared && !arma::any(problem.circuit.shunt_data.controllable)) {
    supports_.clear();
    return;
  }
  add_devices(problem.circuit, links, machines_are_limited);
  std::erase_if(supports_, [](const Support& s) { return !s.has_limits && s.members.size() == 1; });
  for (Support& support : supports_) {
    Sharing sharing;
    for (const Member& member : support.members) sharing.add(member.range(support.set_point));
    for (Member& member : support.members) {
      const bool leads = &member == &support.members[0];
      member.deliver(leads ? 0.0 : sharing.part(member.range(support.set_point), support.assumed), 0.0, problem);
    }
  }
  if (problem.machines_start_at_limits) start_at_limits(problem);
}

/// Whoever is too weak to hold a voltage against the grid around it begins with all that it has.
void ReactiveLimits::start_at_limits(IslandProblem& problem) {
  arma::cx_vec V(problem.S.n_elem, arma::fill::ones);
  for (Support& support : supports_) {
    const auto is_weak = [&](const Member& member) {
      return member.range(1.0).upper < 0.5 * std::abs(problem.admittances->Ybus(member.bus, member.bus));
    };
    if (support.has_limits && std::ranges::all_of(support.members, is_weak)) go(support, At::Upper, problem, V);
  }
  problem.indices = SimulationIndices(problem.indices.types);
}

void ReactiveLimits::find_supports(const IslandProblem& problem, const arma::vec& set_points) {
  const std::vector<BusMode>& types = problem.indices.types;
  const arma::ivec& regulated = problem.regulated_bus;
  std::vector<std::size_t> support_of(types.size(), types.size());
  const auto lead = [&](arma::uword bus, arma::uword target) {
    support_of[target] = supports_.size();
    supports_.push_back({.target = target, .set_point = set_points[target], .members = {{.bus = bus}}});
  };
  for (const auto bus : problem.indices.pv) lead(bus, bus);
  if (regulated.empty()) return;
  for (const auto bus : problem.indices.p) {
    if (regulated[bus] >= 0) lead(bus, static_cast<arma::uword>(regulated[bus]));
  }
  for (const auto bus : problem.indices.pq) {
    if (regulated[bus] < 0 || support_of[regulated[bus]] == types.size()) continue;
    supports_[support_of[regulated[bus]]].members.push_back({.bus = bus});
  }
}

void ReactiveLimits::add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited) {
  const double Sbase = circuit.Sbase;
  std::vector<std::pair<Support*, Member*>> at_bus(circuit.bus_data.nbus);
  for (Support& support : supports_) {
    support.has_limits = false;
    for (Member& member : support.members) at_bus[member.bus] = {&support, &member};
  }
  const auto for_each_holder = [&](const auto& devices, auto&& add) {
    for (std::size_t i = 0; i < devices.nelm; ++i) {
      if (!devices.active[i] || !devices.controllable[i] || devices.bus_idx[i] < 0) continue;
      const auto [support, member] = at_bus[devices.bus_idx[i]];
      if (support) add(*support, *member, i);
    }
  };

  for_each_holder(circuit.shunt_data, [&](Support& support, Member& member, std::size_t i) {
    const ShuntData& shunts = circuit.shunt_data;
    add(member.shunts, shunts.qmin[i] / Sbase, shunts.qmax[i] / Sbase);
    member.B += shunts.Y[i].imag() / Sbase;
    support.has_limits = true;
  });
  const auto add_machines = [&](const GeneratorData& machines) {
    for_each_holder(machines, [&](Support& support, Member& member, std::size_t i) {
      add(member.machines, machines.qmin[i] / Sbase, machines.qmax[i] / Sbase);
      member.Q += machines.q[i] / Sbase;
      support.has_limits = machines_are_limited;
    });
  };
  add_machines(circuit.generator_data);
  add_machines(circuit.battery_data);
  for (Support& support : supports_) {
    for (Member& member : support.members) {
      if (links.Qmin[member.bus] == 0.0 && links.Qmax[member.bus] == 0.0) continue;
      add(member.machines, links.Qmin[member.bus], links.Qmax[member.bus]);
      support.has_limits = machines_are_limited;
    }
  }
  // A neighbouring grid that holds a voltage has no limits.
  for_each_holder(circuit.load_data, [&](Support& support, Member& member, std::size_t) {
    add(member.machines, -unlimited, unlimited);
    support.has_limits = false;
  });
}

// Sharing -----------------------------------------------------------------------------------------------------------

/// Reactive power that the devices deliver together in this state.
double ReactiveLimits::total(const Support& support, const IslandProblem& problem, const SolvedState& state) {
  const arma::uword k = support.members[0].bus;
  const double Vm = state.Vm[k];
  const std::complex<double> specified = problem.S[k] + std::conj(problem.I[k] + problem.Y[k] * Vm) * Vm;
  double Q = support.at == At::SetPoint ? state.Scalc[k].imag() - specified.imag() : 0.0;
  for (const Member& member : support.members) Q += member.Q + member.B * state.Vm[member.bus] * state.Vm[member.bus];
  return Q;
}

/// How much all deliver depends a little on who does it: the answers to two assumptions tell the next one.
bool ReactiveLimits::share(Support& support, IslandProblem& problem, const SolvedState& state) {
  support.has_just_shared = false;
  if (support.members.size() == 1 || support.at != At::SetPoint || support.keeps_parts) return false;
  Sharing sharing;
  for (const Member& member : support.members) sharing.add(member.range(state.Vm[member.bus]));
  const auto part = [&](const Member& member, double Q) { return sharing.part(member.range(state.Vm[member.bus]), Q); };
  const double Q = total(support, problem, state);
  const auto others = std::ranges::subrange(support.members.begin() + 1, support.members.end());
  const bool is_settled = std::ranges::all_of(
      others, [&](const Member& member) { return std::abs(part(member, Q) - member.Q) <= state.noise; });
  if (is_settled) return false;
  double next = Q;
  if (support.before && support.before->first != support.assumed) {
    const double slope = (Q - support.before->second) / (support.assumed - support.before->first);
    if (slope < 0.99) next = (Q - slope * support.assumed) / (1.0 - slope);
  }
  support.before = {support.assumed, Q};
  support.assumed = next;
  for (Member& member : others) {
    member.last_Q = member.Q;
    member.deliver(part(member, next), 0.0, problem);
  }
  support.has_just_shared = true;
  return true;
}

// Limits ------------------------------------------------------------------------------------------------------------

std::optional<ReactiveLimits::Need> ReactiveLimits::need_of(const Support& support, const IslandProblem& problem,
                                                            const SolvedState& state) {
  if (!support.has_limits) return std::nullopt;
  if (support.at != At::SetPoint) {
    const double beyond = state.Vm[support.target] - support.set_point;
    const double passed = support.at == At::Upper ? beyond : -beyond;
    if (passed <= state.voltage_noise()) return std::nullopt;
    return Need{At::SetPoint, state.stiffness * passed};
  }
  double lower = 0.0;
  double upper = 0.0;
  for (const Member& member : support.members) {
    const Range range = member.range(state.Vm[member.bus]);
    lower += range.lower;
    upper += range.upper;
  }
  const double Q = total(support, problem, state);
  if (support.keeps_parts) {  // then one of them may be out of range alone
    const Member& first = support.members[0];
    const Range range = first.range(state.Vm[first.bus]);
    double Q_first = Q;
    for (std::size_t i = 1; i < support.members.size(); ++i) Q_first -= support.members[i].Q;
    if (Q_first - range.upper > state.noise) return Need{At::Upper, Q_first - range.upper};
    if (range.lower - Q_first > state.noise) return Need{At::Lower, range.lower - Q_first};
  }
  if (Q - upper > state.noise) return Need{At::Upper, Q - upper};
  if (lower - Q > state.noise) return Need{At::Lower, lower - Q};
  return std::nullopt;
}

void ReactiveLimits::go(Support& support, At to, IslandProblem& problem, arma::cx_vec& V) {
  if (support.at == to) return;
  std::vector<BusMode>& types = problem.indices.types;
  Member& first = support.members[0];
  if (to == At::SetPoint) {
    types[first.bus] = first.bus == support.target ? BusMode::PV : BusMode::P;
    if (first.bus != support.target) types[support.target] = BusMode::PQV;
    V[support.target] = std::polar(support.set_point, std::arg(V[support.target]));
    first.deliver(0.0, 0.0, problem);
  } else {
    types[first.bus] = types[support.target] = BusMode::PQ;
    for (Member& member : support.members) {
      const bool is_low = to == At::Lower;
      member.deliver(is_low ? member.machines.lower : member.machines.upper,
                     is_low ? member.shunts.lower : member.shunts.upper, problem);
    }
  }
  support.at = to;
  support.before.reset();
}

void ReactiveLimits::visit(const Moves& moves, const SolvedState& state) {
  constexpr double no_difference = 1e-5;
  std::vector<At> stands;
  for (const Support& support : supports_) stands.push_back(support.at);
  last_ = std::ranges::find_if(visits_,
                               [&](const Visit& visit) {
                                 return visit.stands == stands && arma::abs(visit.Vm - state.Vm).max() < no_difference;
                               }) -
          visits_.begin();
  if (last_ < visits_.size()) return;
  Visit visit{std::move(stands), state.Vm, {}};
  Moves in_order = moves;
  std::ranges::sort(in_order, {}, &Move::urgency);
  for (const Move& move : in_order) {
    if (move.to != At::SetPoint) continue;
    visit.ways.push_back({{move.support, move.support->at == At::Lower ? At::Upper : At::Lower, 0.0}});
  }
  for (const Move& move : in_order) visit.ways.push_back({move});
  if (moves.size() > 1) visit.ways.push_back(moves);
  visits_.push_back(std::move(visit));
}

/// Where all ways from there have been tried, the search goes on from the last state that has one left.
bool ReactiveLimits::leave_visit(IslandProblem& problem, arma::cx_vec& V) {
  if (visits_.empty()) return false;
  if (visits_[last_].ways.empty()) {
    const auto open =
        std::ranges::find_if(visits_.rbegin(), visits_.rend(), [](const Visit& v) { return !v.ways.empty(); });
    if (open == visits_.rend()) return false;
    last_ = visits_.rend() - open - 1;
  }
  Visit& from = visits_[last_];
  for (std::size_t i = 0; i < supports_.size(); ++i) go(supports_[i], from.stands[i], problem, V);
  for (const Move& move : from.ways.back()) go(*move.support, move.to, problem, V);
  from.ways.pop_back();
  problem.indices = SimulationIndices(problem.indices.types);
  return true;
}

bool ReactiveLimits::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger&) {
  Moves moves;
  for (Support& support : supports_) {
    if (auto move = need_of(support, problem, state)) moves.push_back({&support, move->to, move->urgency});
  }
  bool has_changed = false;
  for (Support& support : supports_) has_changed = share(support, problem, state) || has_changed;
  if (moves.empty()) return has_changed;
  visit(moves, state);
  return leave_visit(problem, V) || has_changed;
}

/// A unit far away may have to deliver more for its part than the grid can take: then each keeps what it had.
bool ReactiveLimits::retreat(IslandProblem& problem, arma::cx_vec& V) {
  bool has_changed = false;
  for (Support& support : supports_) {
    if (!std::exchange(support.has_just_shared, false) || support.at != At::SetPoint) continue;
    for (Member& member : support.members) {
      if (&member != &support.members[0]) member.deliver(member.last_Q, 0.0, problem);
    }
    support.keeps_parts = has_changed = true;
  }
  return has_changed || leave_visit(problem, V);
}

bool ReactiveLimits::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  const double Sbase = problem.circuit.Sbase;
  const auto& names = problem.circuit.bus_data.names;
  bool all = true;
  for (const Support& support : supports_) {
    const auto move = need_of(support, problem, state);
    if (!move) continue;
    all = false;
    const char* asked = move->to == At::SetPoint ? "its set point" : move->to == At::Upper ? "Qmax" : "Qmin";
    logger.add_error(
        "The units that hold the voltage of a bus don't stand where their reactive limits ask for",
        names[support.target],
        std::format("{:.4f} MVAr at {:.4f} per unit", total(support, problem, state) * Sbase, state.Vm[support.target]),
        std::format("{} ({:.4f} per unit)", asked, support.set_point), "Bus");
  }
  return all;
}

void ReactiveLimits::leave(SettledControls& settled) const {
  for (const Support& support : supports_) {
    for (const Member& member : support.members) {
      if (settled.types[member.bus] == BusMode::PQ) settled.types[member.bus] = BusMode::P;
    }
  }
}

}  // namespace zelk
