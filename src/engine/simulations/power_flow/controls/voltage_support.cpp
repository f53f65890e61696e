/*
 * Holds a voltage with several devices and shares the reactive power among them. At the set point
 * the first member's bus has its reactive power left open, and total reads what it delivers from
 * the solution; the others have fixed parts in the problem. asks proposes a move between set point
 * and limits, and go carries it out. share corrects the parts after a solution, and share_less
 * takes them back where there was none; both work from assumed_ and solved_, so the total behind
 * the parts must be kept in assumed_.
 */
#include "engine/simulations/power_flow/controls/voltage_support.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace zelk {

/// With this voltage at its bus.
Range VoltageSupport::Member::range(double Vm) const {
  return {machines.lower + shunts.lower * Vm * Vm, machines.upper + shunts.upper * Vm * Vm};
}

void VoltageSupport::Member::deliver(double new_Q, double new_B, IslandProblem& problem) {
  problem.S[bus] += std::complex(0.0, new_Q - Q);
  // Minus, because the admittance draws conj(Y Vm) Vm: with B = 0.2, Y is -0.2j and delivers 0.2
  // Vm².
  problem.Y[bus] -= std::complex(0.0, new_B - B);
  Q = new_Q;
  B = new_B;
}

double VoltageSupport::total(const IslandProblem& problem, const SolvedState& state) const {
  const arma::uword k = members[0].bus;
  const double Vm = state.Vm[k];
  const std::complex<double> specified = problem.S[k] + std::conj(problem.I[k] + problem.Y[k] * Vm) * Vm;
  // The first member delivers what the solved flow has at its bus beyond what is specified there.
  // At a limit everything is specified, and the sum over the members is enough.
  double Q = at_ == At::SetPoint ? state.Scalc[k].imag() - specified.imag() : 0.0;
  for (const Member& member : members) Q += member.Q + member.B * state.Vm[member.bus] * state.Vm[member.bus];
  return Q;
}

std::optional<VoltageSupport::Move> VoltageSupport::asks(const IslandProblem& problem, const SolvedState& state) const {
  if (!has_limits) return std::nullopt;
  if (at_ != At::SetPoint) {
    // At the upper limit they may return once the voltage has risen above the set point, at the
    // lower one once it has fallen below.
    const double beyond = at_ == At::Upper ? state.Vm[target] - set_point : set_point - state.Vm[target];
    if (beyond <= state.voltage_noise()) return std::nullopt;
    return Move{at_, At::SetPoint, state.stiffness * beyond};
  }
  const double Q = total(problem, state);
  const Range all = range(state.Vm);
  const double above = Q - all.upper;
  const double below = all.lower - Q;
  // With Q = 0.7 and a range from -0.3 to 0.5, above is 0.2 and below -1.0: they go to Upper with
  // urgency 0.2.
  if (std::max(above, below) <= state.noise) return std::nullopt;
  return above > below ? Move{at_, At::Upper, above} : Move{at_, At::Lower, below};
}

void VoltageSupport::go(At to, IslandProblem& problem, arma::cx_vec& V) {
  std::vector<BusMode>& types = problem.indices.types;
  Member& first = members[0];
  if (to == At::SetPoint) {
    types[target] = BusMode::PQV;
    // Comes after the line for the target, since both may be the same bus, which then has to end
    // as PV.
    types[first.bus] = first.bus == target ? BusMode::PV : BusMode::P;
    V[target] = std::polar(set_point, std::arg(V[target]));
    first.deliver(0.0, 0.0, problem);
  } else {
    types[first.bus] = types[target] = BusMode::PQ;
    assumed_ = 0.0;
    for (Member& member : members) {
      const bool is_low = to == At::Lower;
      // Shunts go in as B, so that at a limit their power follows the square of the voltage.
      member.deliver(is_low ? member.machines.lower : member.machines.upper,
                     is_low ? member.shunts.lower : member.shunts.upper, problem);
      assumed_ += member.Q + member.B;
    }
  }
  at_ = to;
}

Range VoltageSupport::range(const arma::vec& Vm) const {
  double lower = 0.0;
  double upper = 0.0;
  for (const Member& member : members) {
    const Range range = member.range(Vm[member.bus]);
    lower += range.lower;
    upper += range.upper;
  }
  return {lower, upper};
}

double VoltageSupport::within_limits(double Q, const arma::vec& Vm) const {
  return has_limits ? range(Vm).nearest(Q) : Q;
}

std::vector<double> VoltageSupport::parts(double total, const arma::vec& Vm) const {
  Sharing all;
  Sharing machines;
  for (const Member& member : members) {
    all.add(member.range(Vm[member.bus]));
    if (member.has_machines) machines.add(member.range(Vm[member.bus]));
  }
  std::vector<double> parts(members.size());
  double rest = total;
  for (std::size_t i = 0; i < members.size(); ++i) {
    // Members with shunts alone come first and are cut to their ranges; what they can't take stays
    // in rest for those with machines.
    if (members[i].has_machines) continue;
    const Range range = members[i].range(Vm[members[i].bus]);
    parts[i] = range.nearest(all.part(range, total));
    rest -= parts[i];
  }
  for (std::size_t i = 0; i < members.size(); ++i) {
    if (members[i].has_machines) parts[i] = machines.part(members[i].range(Vm[members[i].bus]), rest);
  }
  return parts;
}

void VoltageSupport::give_parts(double total, IslandProblem& problem, const arma::vec& Vm) {
  const std::vector<double> given = parts(total, Vm);
  for (std::size_t i = 1; i < members.size(); ++i) members[i].deliver(given[i], 0.0, problem);
  assumed_ = total;
}

bool VoltageSupport::is_shared(const IslandProblem& problem, const SolvedState& state) const {
  if (members.size() == 1 || at_ != At::SetPoint) return true;
  const std::vector<double> asked = parts(within_limits(total(problem, state), state.Vm), state.Vm);
  for (std::size_t i = 1; i < members.size(); ++i) {
    if (std::abs(asked[i] - members[i].Q) > state.noise) return false;
  }
  return true;
}

bool VoltageSupport::share(IslandProblem& problem, const SolvedState& state) {
  const double Q = total(problem, state);
  const auto before = std::exchange(solved_, {assumed_, Q});
  if (is_shared(problem, state)) return false;
  // What all deliver depends a little on who does it: the last two answers tell how much.
  double slope = 0.0;
  // Seeks the assumption that comes out as itself. If 1.0 gave 1.2 and 1.2 gave 1.25, the slope is
  // 0.25 and the next assumption 1.2 + 0.05 / 0.75 = 1.267.
  if (assumed_ != before.assumed) slope = (Q - before.total) / (assumed_ - before.assumed);
  give_parts(within_limits(assumed_ + (Q - assumed_) / (1.0 - slope), state.Vm), problem, state.Vm);
  return true;
}

bool VoltageSupport::share_less(IslandProblem& problem, const arma::vec& Vm) {
  constexpr double smallest_step = 1e-3;  // per unit: with less, sharing is not what keeps the grid from a solution
  if (members.size() == 1 || at_ != At::SetPoint || std::abs(assumed_ - solved_.assumed) < smallest_step) return false;
  // solved_ stays as it is, so repeated calls halve the distance to it: from 1.4 with 1.0 solved
  // to 1.2, then to 1.1.
  give_parts(std::midpoint(assumed_, solved_.assumed), problem, Vm);
  return true;
}

}  // namespace zelk
