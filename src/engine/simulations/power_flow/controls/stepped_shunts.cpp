#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"

namespace zelk {

SteppedShunts::SteppedShunts(const NumericalCircuit& circuit) : Sbase_(circuit.Sbase) {
  const ShuntData& s = circuit.shunt_data;
  for (std::size_t i = 0; i < s.nelm; ++i) {
    const std::size_t steps = std::min(s.g_steps[i].size(), s.b_steps[i].size());
    if (!s.active[i] || s.control_mode[i] != ShuntControlMode::Discrete || s.bus_idx[i] < 0 || steps == 0) continue;
    Shunt shunt{i, static_cast<arma::uword>(s.bus_idx[i]), s.vmin[i], s.vmax[i], 1, {}, s.step[i] - 1, {}};
    if (s.b_steps[i][steps - 1] < s.b_steps[i][0]) shunt.raising = -1;
    for (std::size_t k = 0; k < steps; ++k) {
      shunt.admittances.emplace_back(s.g_steps[i][k] / circuit.Sbase, s.b_steps[i][k] / circuit.Sbase);
    }
    shunts_.push_back(std::move(shunt));
  }
}

bool SteppedShunts::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger& logger) {
  constexpr int most_reversals = 2;
  if (state.noise > accuracy()) return false;
  bool has_changed = false;
  for (Shunt& shunt : shunts_) {
    const auto highest = static_cast<std::int64_t>(shunt.admittances.size()) - 1;
    const std::int64_t now = std::clamp<std::int64_t>(shunt.position, 0, highest);
    const double Vm = state.Vm(shunt.bus);
    std::int64_t move = 0;
    if (Vm > shunt.vmax + state.voltage_noise()) move = -shunt.raising;
    if (Vm < shunt.vmin - state.voltage_noise()) move = shunt.raising;
    if (move < 0 && shunt.position <= 0) move = 0;
    if (move > 0 && now == highest) move = 0;
    if (move == 0 || shunt.reversals == most_reversals) continue;
    if (move == -shunt.last_move && ++shunt.reversals == most_reversals) {
      logger.add_warning("No step of a shunt brings its voltage between its limits",
                         problem.circuit.shunt_data.names[shunt.element]);
      continue;
    }
    const std::complex<double> dY = shunt.admittances[now + move] - shunt.admittances[now];
    shunt.position = now + move;
    shunt.last_move = move;
    shunt.switched += dY;
    problem.Y[shunt.bus] -= dY;
    has_changed = true;
  }
  return has_changed;
}

void SteppedShunts::leave(SettledControls& settled) const {
  for (const Shunt& shunt : shunts_) settled.shunt_Y[shunt.element] += shunt.switched * Sbase_;
}

}  // namespace zelk
