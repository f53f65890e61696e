// Behind a reactance X, a susceptance B makes the voltage Vm = E / (1 - X B): 1 / Vm is linear in B. In a grid it
// nearly is, so that the slopes at one solution
//
//     d(1/Vm_i) / dB_k = -(Vm_k / Vm_i)^2 dVm_i / dQ_k
//
// tell what a step does to the voltages at all shunts. With them these are switched one after the other, the one
// furthest outside its limits first, and none does what another one has already done.

#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"

#include <format>

#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// d(1/Vm) / dB at each of these buses, one column for the B of each. Not numbers where nobody knows.
arma::mat slopes(IslandProblem problem, const arma::cx_vec& V, const arma::uvec& buses) {
  constexpr double dQ = 1e-3;
  const arma::vec Vm = arma::abs(V(buses));
  arma::mat slopes(buses.n_elem, buses.n_elem, arma::fill::value(std::numeric_limits<double>::quiet_NaN()));
  const auto find = [&](auto formulation) {
    const arma::vec x = formulation.get_x();
    const arma::vec fx = formulation.compute_fx(x);
    SparseLu<double> lu;
    if (!lu.factorise(formulation.compute_J())) return;
    for (arma::uword k = 0; k < buses.n_elem; ++k) {
      const std::complex<double> S = problem.S[buses[k]];
      problem.S[buses[k]] += std::complex(0.0, dQ);
      formulation.set_x(x - lu.solve(formulation.compute_fx(x) - fx));
      problem.S[buses[k]] = S;
      const arma::vec dVm = arma::abs(formulation.V()(buses)) - Vm;
      slopes.col(k) = -dVm / dQ % arma::square(Vm[k] / Vm);
    }
  };
  if (problem.devices.is_empty()) {
    find(PfBasicFormulation(problem, V));
  } else {
    find(PfAcDcWithNegativePoles(problem, V));
  }
  return slopes;
}

}  // namespace

SteppedShunts::SteppedShunts(const IslandProblem& problem) : Sbase_(problem.circuit.Sbase) {
  const ShuntData& s = problem.circuit.shunt_data;
  const auto susceptance = [](std::complex<double> Y) { return Y.imag(); };
  for (std::size_t i = 0; i < s.nelm; ++i) {
    const std::vector<double>& B = s.b_steps[i];
    const bool has_steps = std::ranges::any_of(B, [](double b) { return b != 0.0; });
    if (!s.active[i] || s.control_mode[i] != ShuntControlMode::Discrete || s.bus_idx[i] < 0 || !has_steps) continue;
    // It may stand between its steps at first, or be off.
    const std::complex<double> first = s.Y[i] / Sbase_;
    std::vector positions{first};
    for (std::size_t k = 0; k < B.size(); ++k) {
      const std::complex<double> Y(s.g_steps[i][k], B[k]);
      if (std::abs(Y.imag() - s.Y[i].imag()) > 1e-9 * std::abs(Y.imag())) positions.push_back(Y / Sbase_);
    }
    std::ranges::stable_sort(positions, {}, susceptance);
    const auto position = std::ranges::lower_bound(positions, first.imag(), {}, susceptance) - positions.begin();
    shunts_.push_back({.element = i,
                       .bus = static_cast<arma::uword>(s.bus_idx[i]),
                       .vmin = s.vmin[i],
                       .vmax = s.vmax[i],
                       .positions = positions,
                       .position = static_cast<std::size_t>(position)});
  }
  if (!shunts_.empty()) given_ = problem.indices.types;
}

std::vector<SteppedShunts::Shunt> SteppedShunts::switched(const IslandProblem& problem, const SolvedState& state,
                                                          const Reason& least) const {
  constexpr double no_difference = 1e-9;
  std::vector<Shunt> shunts = shunts_;
  struct Candidate {
    Shunt* shunt;
    int direction;
  };
  std::vector<Candidate> candidates;
  std::vector<arma::uword> buses;
  for (Shunt& shunt : shunts) {
    const double Vm = state.Vm[shunt.bus];
    const int direction = Vm < shunt.middle() ? 1 : -1;
    if (shunt.stays || shunt.missing(Vm) <= least.missing || !shunt.has_step(direction)) continue;
    candidates.push_back({&shunt, direction});
    buses.push_back(shunt.bus);
  }
  if (candidates.empty()) return shunts;

  const arma::mat by_B = slopes(problem, state.V, buses);
  arma::vec inverse = 1.0 / state.Vm(arma::uvec(buses));
  while (true) {
    std::size_t furthest = candidates.size();
    double most_missing = least.missing;
    double step = 0.0;
    for (std::size_t k = 0; k < candidates.size(); ++k) {
      const auto& [shunt, direction] = candidates[k];
      const double Vm = 1.0 / inverse[k];
      if (shunt->missing(Vm) <= most_missing || direction == 0 || !shunt->has_step(direction)) continue;
      const double dB = shunt->positions[shunt->position + direction].imag() - shunt->susceptance();
      const double next = 1.0 / (inverse[k] + by_B(k, k) * dB);
      const double gain = std::abs(Vm - shunt->middle()) - std::abs(next - shunt->middle());
      if (!(gain >= least.gain * std::max(std::abs(next - Vm), 1e-6) - no_difference)) continue;
      furthest = k;
      most_missing = shunt->missing(Vm);
      step = dB;
    }
    if (furthest == candidates.size()) return shunts;
    candidates[furthest].shunt->position += candidates[furthest].direction;
    inverse += by_B.col(furthest) * step;
    // Where a machine holds the voltage, nobody knows how many steps that lasts.
    if (std::abs(by_B(furthest, furthest) * step) < no_difference) candidates[furthest].direction = 0;
  }
}

bool SteppedShunts::move(Shunt& shunt, std::size_t position, IslandProblem& problem) {
  if (position == shunt.position) return false;
  problem.Y[shunt.bus] -= shunt.positions[position] - shunt.positions[shunt.position];
  shunt.position = position;
  return true;
}

bool SteppedShunts::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger&) {
  // Where two steps are as good as each other, the slopes at each may speak for the other one.
  constexpr int most_rounds = 20;
  constexpr Reason any{.missing = 1e-5, .gain = 0.0};
  if (state.noise > accuracy()) return false;
  if (trial_) {
    const Shunt& shunt = shunts_[trial_->shunt];
    const double middle = shunt.middle();
    if (std::abs(state.Vm[shunt.bus] - middle) > std::abs(trial_->Vm - middle)) return retreat(problem, V);
    trial_.reset();
  }
  if (rounds_ == most_rounds) return false;
  ++rounds_;

  bool has_changed = false;
  const std::vector<Shunt> next = switched(problem, state, any);
  for (std::size_t k = 0; k < next.size(); ++k) {
    has_changed = move(shunts_[k], next[k].position, problem) || has_changed;
  }
  if (has_changed || problem.indices.types == given_) return has_changed;

  // A machine at its limit may hold its voltage again after a step. No slope tells: it has to be tried.
  IslandProblem relieved = problem;
  relieved.indices = SimulationIndices(given_);
  const std::vector<Shunt> hoped = switched(relieved, state, any);
  for (std::size_t k = 0; k < hoped.size(); ++k) {
    Shunt& shunt = shunts_[k];
    if (hoped[k].position == shunt.position) continue;
    trial_ = {k, shunt.position, state.Vm[shunt.bus]};
    shunt.stays = true;
    return move(shunt, hoped[k].position > shunt.position ? shunt.position + 1 : shunt.position - 1, problem);
  }
  return false;
}

/// Takes back a trial that has not helped.
bool SteppedShunts::retreat(IslandProblem& problem, arma::cx_vec&) {
  const auto trial = std::exchange(trial_, std::nullopt);
  return trial && move(shunts_[trial->shunt], trial->position, problem);
}

bool SteppedShunts::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  const std::vector<Shunt> next = switched(problem, state, {.missing = 1e-4, .gain = 0.1});
  bool all = true;
  for (std::size_t k = 0; k < next.size(); ++k) {
    const Shunt& shunt = shunts_[k];
    const double Vm = state.Vm[shunt.bus];
    if (shunt.missing(Vm) <= 1e-4) continue;
    const std::string name = problem.circuit.shunt_data.names[shunt.element];
    const std::string value = std::format("{:.4f} with {:.4f} MVAr", Vm, shunt.susceptance() * Sbase_);
    const std::string limits = std::format("{:.4f} to {:.4f}", shunt.vmin, shunt.vmax);
    if (next[k].position != shunt.position) {
      logger.add_error("A shunt has a step left that its voltage asks for", name, value, limits, "Controllable shunt");
      all = false;
    } else {
      logger.add_warning("No step of a shunt brings its voltage between its limits", name, value, limits,
                         "Controllable shunt");
    }
  }
  return all;
}

void SteppedShunts::leave(SettledControls& settled) const {
  for (const Shunt& shunt : shunts_) settled.shunt_Y[shunt.element] = shunt.positions[shunt.position] * Sbase_;
}

}  // namespace zelk
