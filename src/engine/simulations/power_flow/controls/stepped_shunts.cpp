// Behind a reactance X, a susceptance B makes the voltage Vm = E / (1 - X B): 1 / Vm is linear in B. In a grid it
// nearly is, so that the slopes d(1/Vm) / dB at one solution tell what a step does to the voltages at all shunts. With
// them these are switched one after the other, the one furthest outside its limits first, and none does what another
// one has already done.
// Usual term: switched shunts.

#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// d(1/Vm) / dB at each of these buses, one column for the B of each.
template <typename Formulation>
arma::mat slopes(IslandProblem problem, const arma::cx_vec& V, const arma::uvec& buses) {
  constexpr double dB = 1e-3;  // per unit: far above rounding, and far below a step
  const arma::vec Vm = arma::abs(V(buses));
  arma::mat slopes(buses.n_elem, buses.n_elem);
  Formulation formulation(problem, V);
  const arma::vec x = formulation.get_x();
  const arma::vec fx = formulation.compute_fx(x);
  SparseLu<double> lu;
  if (!lu.factorise(formulation.compute_J())) return slopes;
  for (arma::uword k = 0; k < buses.n_elem; ++k) {
    const std::complex<double> S = problem.S[buses[k]];
    problem.S[buses[k]] += std::complex(0.0, dB * Vm[k] * Vm[k]);
    formulation.set_x(x - lu.solve(formulation.compute_fx(x) - fx));
    problem.S[buses[k]] = S;
    slopes.col(k) = (1.0 / arma::abs(formulation.V()(buses)) - 1.0 / Vm) / dB;
  }
  return slopes;
}

}  // namespace

SteppedShunts::SteppedShunts(const IslandProblem& problem)
    : Sbase_(problem.circuit.Sbase), given_(problem.indices.types) {
  const ShuntData& s = problem.circuit.shunt_data;
  for (std::size_t i = 0; i < s.nelm; ++i) {
    const bool has_steps = std::ranges::any_of(s.b_steps[i], [](double B) { return B != 0.0; });
    if (!s.active[i] || s.control_mode[i] != ShuntControlMode::Discrete || s.bus_idx[i] < 0 || !has_steps) continue;
    const std::complex<double> Y = s.Y[i] / Sbase_;
    std::vector steps{Y};  // it may stand between its steps at first, or be off
    for (std::size_t k = 0; k < s.b_steps[i].size(); ++k) {
      steps.push_back(std::complex(s.g_steps[i][k], s.b_steps[i][k]) / Sbase_);
    }
    shunts_.push_back({i, static_cast<arma::uword>(s.bus_idx[i]), s.vmin[i], s.vmax[i], std::move(steps), Y});
  }
}

bool SteppedShunts::changes_flows() const {
  return std::ranges::any_of(shunts_, [](const Shunt& shunt) {
    return std::ranges::any_of(shunt.steps, [&](auto step) { return step.real() != shunt.Y.real(); });
  });
}

std::complex<double> SteppedShunts::Shunt::next(double Vm, double least) const {
  constexpr int most_turns = 3;  // else two shunts may switch each other for ever
  constexpr double same = 1e-9;  // per unit
  if (!(missing(Vm) > least) || turns == most_turns) return Y;
  std::complex<double> next = Y;
  double nearest = std::numeric_limits<double>::infinity();
  for (const std::complex<double> step : steps) {
    const double way = (step - Y).imag() * (Vm < vmin ? 1.0 : -1.0);
    if (way <= same || way >= nearest) continue;
    nearest = way;
    next = step;
  }
  return next;
}

void SteppedShunts::Shunt::take(std::complex<double> step) {
  const double change = (step - Y).imag();
  if (change * std::exchange(direction, change) < 0.0) ++turns;
  Y = step;
}

std::vector<SteppedShunts::Shunt> SteppedShunts::switched(const IslandProblem& problem,
                                                          const SolvedState& state) const {
  const double least = state.voltage_noise();
  std::vector<Shunt> shunts = shunts_;
  std::vector<Shunt*> asked;
  std::vector<arma::uword> buses;
  for (Shunt& shunt : shunts) {
    if (shunt.next(state.Vm[shunt.bus], least) == shunt.Y) continue;
    asked.push_back(&shunt);
    buses.push_back(shunt.bus);
  }
  if (asked.empty()) return shunts;

  const arma::mat by_B = problem.devices.is_empty() ? slopes<PfBasicFormulation>(problem, state.V, buses)
                                                    : slopes<PfAcDcWithNegativePoles>(problem, state.V, buses);
  arma::vec inverse = 1.0 / state.Vm(arma::uvec(buses));
  while (true) {
    std::size_t furthest = asked.size();
    double most_missing = least;
    for (std::size_t k = 0; k < asked.size(); ++k) {
      const Shunt& shunt = *asked[k];
      const double Vm = 1.0 / inverse[k];
      const double next = 1.0 / (inverse[k] + by_B(k, k) * (shunt.next(Vm, least) - shunt.Y).imag());
      const double missing = shunt.missing(Vm);
      if (!(missing > most_missing && missing - shunt.missing(next) > least)) continue;
      furthest = k;
      most_missing = missing;
    }
    if (furthest == asked.size()) return shunts;
    Shunt& shunt = *asked[furthest];
    const std::complex<double> before = shunt.Y;
    shunt.take(shunt.next(1.0 / inverse[furthest], least));
    inverse += by_B.col(furthest) * (shunt.Y - before).imag();
  }
}

bool SteppedShunts::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  std::vector<Shunt> next = switched(problem, state);
  const bool are_at_rest = std::ranges::equal(next, shunts_, {}, &Shunt::Y, &Shunt::Y);
  if (are_at_rest && (problem.indices.types != given_ || !problem.regulated_bus.empty())) {
    // A machine at its limit may hold its voltage again after a step. No slope tells: it has to be tried, once.
    const auto step = [&](const Shunt& shunt) { return shunt.next(state.Vm[shunt.bus], state.voltage_noise()); };
    const auto idle = std::ranges::find_if(next, [&](const Shunt& s) { return s.turns == 0 && step(s) != s.Y; });
    if (idle != next.end()) idle->take(step(*idle));
  }
  bool has_changed = false;
  for (std::size_t k = 0; k < next.size(); ++k) {
    if (next[k].Y == shunts_[k].Y) continue;
    problem.feed(problem.circuit.shunt_data, next[k].element, 0.0, 0.0, shunts_[k].Y - next[k].Y);
    shunts_[k].take(next[k].Y);
    has_changed = true;
  }
  return has_changed;
}

bool SteppedShunts::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  const std::vector<Shunt> next = switched(problem, state);
  bool all = true;
  for (std::size_t k = 0; k < next.size(); ++k) {
    const Shunt& shunt = shunts_[k];
    const double Vm = state.Vm[shunt.bus];
    if (shunt.missing(Vm) <= state.voltage_noise()) continue;
    const std::string name = problem.circuit.shunt_data.names[shunt.element];
    const std::string value = zelk::format("{:.4f} with {:.4f} MVAr", Vm, shunt.Y.imag() * Sbase_);
    const std::string limits = zelk::format("{:.4f} to {:.4f}", shunt.vmin, shunt.vmax);
    if (next[k].Y != shunt.Y) {
      logger.add_error("Not solved: a switched shunt is not at the step that its voltage requires", name, value, limits,
                       "Controllable shunt");
      all = false;
    } else {
      logger.add_warning("No step of a switched shunt brings its voltage between its limits", name, value, limits,
                         "Controllable shunt");
    }
  }
  return all;
}

}  // namespace zelk
