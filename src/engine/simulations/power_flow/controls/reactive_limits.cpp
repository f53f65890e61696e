/*
 * Keeps the reactive power of the devices behind each held voltage within its range, and shares it
 * where several buses hold the same voltage. The constructor groups buses by the voltage they
 * hold, sums the ranges of their devices and drops the groups that have neither limits nor
 * anything to share. After a solution, act first lets each group share and only then asks whether
 * it should move between its set point and a limit. The moves stay in moves_, where the next act
 * or retreat reads what was tried last. They point into supports_, which must therefore keep its
 * size once constructed.
 */
#include "engine/simulations/power_flow/controls/reactive_limits.hpp"

#include <algorithm>
#include <limits>

#include "engine/core/format.hpp"

namespace zelk {

namespace {

using At = VoltageSupport::At;
using Member = VoltageSupport::Member;
using Move = VoltageSupport::Move;

constexpr int rounds_together = 10;  // after that the most urgent one moves alone
constexpr double unlimited = std::numeric_limits<double>::infinity();

// Expects a limit: a set point would give Upper.
At opposite(At limit) { return limit == At::Upper ? At::Lower : At::Upper; }

// For one support alone. Loops over several call go themselves and rebuild the indices once at the
// end.
void reach(VoltageSupport& support, At limit, IslandProblem& problem, arma::cx_vec& V) {
  support.go(limit, problem, V);
  problem.indices = SimulationIndices(problem.indices.types);
}

void add(Range& range, double lower, double upper) { range = {range.lower + lower, range.upper + upper}; }

void add_machine(Member& member, double Qmin, double Qmax) {
  add(member.machines, Qmin, Qmax);
  member.has_machines = true;
}

}  // namespace

ReactiveLimits::ReactiveLimits(IslandProblem& problem, arma::cx_vec& V, const LinkEnds& links,
                               bool machines_are_limited) {
  // Taken before anything moves, since start_at_limits may change V.
  const arma::vec set_points = arma::abs(V);
  find_supports(problem, set_points);
  const bool are_shared = std::ranges::any_of(supports_, [](const auto& s) { return s.members.size() > 1; });
  if (!machines_are_limited && !are_shared && !arma::any(problem.circuit.shunt_data.controllable)) {
    supports_.clear();
    return;
  }
  add_devices(problem.circuit, links, machines_are_limited);
  // A bus that stands alone without limits has nothing to switch and nothing to share. Several
  // without limits stay, because they still have to share.
  std::erase_if(supports_, [](const VoltageSupport& s) { return !s.has_limits && s.members.size() == 1; });
  for (VoltageSupport& support : supports_) {
    support.members[0].deliver(0.0, 0.0, problem);
    support.give_parts(0.0, problem, set_points);
  }
  start_at_limits(problem, V);
}

void ReactiveLimits::find_supports(const IslandProblem& problem, const arma::vec& set_points) {
  const SimulationIndices& buses = problem.indices;
  // A PV bus holds its own voltage; any other may hold one elsewhere. Negative means none.
  const auto target_of = [&](arma::uword bus) -> arma::sword {
    if (buses.types[bus] == BusMode::PV) return static_cast<arma::sword>(bus);
    return problem.regulated_bus.empty() ? -1 : problem.regulated_bus[bus];
  };
  constexpr std::size_t none = -1;
  std::vector<std::size_t> support_of(buses.types.size(), none);
  for (const arma::uvec* members : {&buses.pv, &buses.p, &buses.pq}) {  // those that lead come first
    for (const arma::uword bus : *members) {
      const arma::sword target = target_of(bus);
      if (target < 0) continue;
      std::size_t& support = support_of[target];
      if (support == none) {
        // A PQ bus may join those that hold a voltage, but never starts a support. As the PQ buses
        // come last, every support that they could join exists by then.
        if (members == &buses.pq) continue;
        support = supports_.size();
        supports_.emplace_back(static_cast<arma::uword>(target), set_points[target]);
      }
      supports_[support].members.push_back({.bus = bus});
    }
  }
}

void ReactiveLimits::add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited) {
  const double Sbase = circuit.Sbase;
  // Points into supports_ and their members, so neither may grow or shrink while devices are
  // added.
  std::vector<std::pair<VoltageSupport*, Member*>> at_bus(circuit.bus_data.nbus);
  for (VoltageSupport& support : supports_) {
    for (Member& member : support.members) at_bus[member.bus] = {&support, &member};
  }
  const auto for_each_holder = [&](const auto& devices, auto&& add) {
    for (std::size_t i = 0; i < devices.nelm; ++i) {
      if (!devices.active[i] || !devices.controllable[i] || devices.bus_idx[i] < 0) continue;
      const auto [support, member] = at_bus[devices.bus_idx[i]];
      if (support) add(*support, *member, i);
    }
  };

  // Shunts come first: the machines and links below overwrite has_limits, so that a shunt beside
  // an unlimited machine leaves the support without limits. With Sbase = 100, a qmax of 50 adds
  // 0.5 to the range.
  for_each_holder(circuit.shunt_data, [&](VoltageSupport& support, Member& member, std::size_t i) {
    const ShuntData& shunts = circuit.shunt_data;
    add(member.shunts, shunts.qmin[i] / Sbase, shunts.qmax[i] / Sbase);
    member.B += shunts.Y[i].imag() / Sbase;
    support.has_limits = true;
  });
  const auto add_machines = [&](const GeneratorData& machines) {
    for_each_holder(machines, [&](VoltageSupport& support, Member& member, std::size_t i) {
      add_machine(member, machines.qmin[i] / Sbase, machines.qmax[i] / Sbase);
      member.Q += machines.q[i] / Sbase;
      support.has_limits = machines_are_limited;
    });
  };
  add_machines(circuit.generator_data);
  add_machines(circuit.battery_data);
  for (VoltageSupport& support : supports_) {
    for (Member& member : support.members) {
      // A range of zero at both ends counts as no link, and must not touch has_limits.
      if (links.Qmin[member.bus] == 0.0 && links.Qmax[member.bus] == 0.0) continue;
      add_machine(member, links.Qmin[member.bus], links.Qmax[member.bus]);
      support.has_limits = machines_are_limited;
    }
  }
  // A neighbouring grid that holds a voltage has no limits.
  for_each_holder(circuit.load_data, [&](VoltageSupport& support, Member& member, std::size_t) {
    // Comes last, so that nothing sets has_limits again. An infinite range stays infinite whatever
    // finite ranges it is added to.
    add_machine(member, -unlimited, unlimited);
    support.has_limits = false;
  });
}

/// They begin at the limits at which a similar problem has left them, or with all that they have.
void ReactiveLimits::start_at_limits(IslandProblem& problem, arma::cx_vec& V) {
  for (VoltageSupport& support : supports_) {
    if (!support.has_limits) continue;
    if (problem.machines_start_at_limits) {
      support.go(At::Upper, problem, V);
    } else if (!problem.similar_Vm.is_empty()) {
      // A similar voltage below the set point means that all the reactive power was not enough,
      // hence the upper limit. With 0.99 against a set point of 1.02, beyond is -0.03, and V is
      // scaled by 0.99 / 1.02, about 0.97, which keeps its angle.
      const double beyond = problem.similar_Vm[support.target] - support.set_point;
      if (std::abs(beyond) < control_noise) continue;
      support.go(beyond < 0.0 ? At::Upper : At::Lower, problem, V);
      V[support.target] *= problem.similar_Vm[support.target] / support.set_point;
    }
  }
  problem.indices = SimulationIndices(problem.indices.types);
}

bool ReactiveLimits::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger&) {
  constexpr int most_rounds = 50;  // of moves, before they count as endless
  problem.are_parts_open = false;
  const Moves last_moves = std::exchange(moves_, {});
  for (VoltageSupport& support : supports_) {
    if (support.share(problem, state)) {  // until then nobody knows what all have to deliver
      problem.are_parts_open = true;
    } else if (const auto move = support.asks(problem, state)) {
      moves_.push_back({&support, *move});
    }
  }
  // Rounds count only when something asks to move. Once they are used up, sharing alone can still
  // call for another solution.
  if (moves_.empty() || ++rounds_ > most_rounds) return problem.are_parts_open;
  // The last round moved one support off its set point, and it asks again. If it went to Upper,
  // those at Lower are released; where there are none, it goes to Lower itself.
  if (last_moves.size() == 1 && last_moves[0].second.from == At::SetPoint) {
    const auto& [alone, move] = last_moves[0];
    if (std::ranges::contains(moves_, alone, &Moves::value_type::first)) {  // its voltage has gone the other way
      // Emptied so that neither retreat nor the next act takes this step for an ordinary move.
      moves_.clear();
      if (!release(opposite(move.to), problem, V)) reach(*alone, opposite(move.to), problem, V);
      return true;
    }
  }
  if (rounds_ > rounds_together) {
    moves_ = {*std::ranges::max_element(moves_, {}, [](const auto& move) { return move.second.urgency; })};
  }
  for (const auto& [support, move] : moves_) support->go(move.to, problem, V);
  problem.indices = SimulationIndices(problem.indices.types);
  return true;
}

// The one chance is used up only when some support really stood at this limit.
bool ReactiveLimits::release(At limit, IslandProblem& problem, arma::cx_vec& V) {
  if (have_released_) return false;
  for (VoltageSupport& support : supports_) {
    if (support.at() != limit) continue;
    support.go(At::SetPoint, problem, V);
    have_released_ = true;
  }
  problem.indices = SimulationIndices(problem.indices.types);
  return have_released_;
}

bool ReactiveLimits::retreat(IslandProblem& problem, arma::cx_vec& V) {
  if (moves_.size() > 1) {
    for (const auto& [support, move] : moves_) support->go(move.from, problem, V);
    problem.indices = SimulationIndices(problem.indices.types);
    moves_.clear();
    // The next act counts to at least 11, beyond rounds_together, and so moves only the most
    // urgent one.
    rounds_ = std::max(rounds_, rounds_together);
    return true;
  }
  if (moves_.size() == 1 && problem.similar_Vm.is_empty()) {  // whoever knows a solution nearby looks there alone
    // Copies the move, since the exchanged vector is gone after this statement. With moves_ empty,
    // a further failure goes straight on to share_less.
    const auto [alone, move] = std::exchange(moves_, {})[0];
    if (move.to == At::SetPoint) {  // out of reach: the other limit is the right one
      reach(*alone, opposite(move.from), problem, V);
      return true;
    }
    if (release(opposite(move.to), problem, V)) return true;
  }
  bool has_changed = false;
  // share_less stands before the ||, so that it runs for every support even after one has changed.
  for (VoltageSupport& support : supports_) has_changed = support.share_less(problem, arma::abs(V)) || has_changed;
  return has_changed;
}

// Doesn't stop at the first that disagrees, so that the logger hears of each one. Without a move
// to ask for, only the sharing can be wrong.
bool ReactiveLimits::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  bool all = true;
  for (const VoltageSupport& support : supports_) {
    const auto move = support.asks(problem, state);
    if (!move && support.is_shared(problem, state)) continue;
    all = false;
    const char* asked = !move                      ? "the same part of each range"
                        : move->to == At::SetPoint ? "its set point"
                        : move->to == At::Upper    ? "Qmax"
                                                   : "Qmin";
    logger.add_error("Not solved: the units that regulate a bus do not follow their reactive limits",
                     problem.circuit.bus_data.names[support.target],
                     zelk::format("{:.4f} MVAr at {:.4f} per unit",
                                  support.total(problem, state) * problem.circuit.Sbase, state.Vm[support.target]),
                     zelk::format("{} ({:.4f} per unit)", asked, support.set_point), "Bus");
  }
  return all;
}

void ReactiveLimits::mark(std::vector<SettledBus>& buses) const {
  for (const VoltageSupport& support : supports_) {
    for (const Member& member : support.members) {
      BusMode& type = buses[member.bus].type;
      // Other types stay as they are; only members that ended as PQ are shown as P.
      if (type == BusMode::PQ) type = BusMode::P;
    }
  }
}

}  // namespace zelk
