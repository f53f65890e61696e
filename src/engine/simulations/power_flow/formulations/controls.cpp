/*
 * Adjusts the specified injections, bus types and shunt admittances of a power flow to what
 * reactive limits, slack power and bus voltages call for. The free functions work directly on the
 * arrays they are given, while the two classes pick their devices from the circuit once and are
 * then asked again with new voltages. The droop class keeps the reactive injections it was built
 * with as a base, so it has to be built before any droop is in them. The shunt class remembers
 * positions, so each of its steps builds on the one before.
 */
#include "engine/simulations/power_flow/formulations/controls.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace zelk {

// The limits must cover the whole injection of a bus, as bus_reactive_limits returns them, because
// the limit replaces its entire reactive part in S0. A bus exactly at its limit stays PV, and no
// bus is turned back here.
bool apply_q_limits(SimulationIndices& indices, const arma::cx_vec& Scalc, arma::cx_vec& S0, const arma::vec& Qmin,
                    const arma::vec& Qmax) {
  std::vector<arma::uword> still_pv;
  std::vector<arma::uword> pq(indices.pq.begin(), indices.pq.end());
  for (const auto bus : indices.pv) {
    const double Q = Scalc(bus).imag();
    if (Q > Qmax(bus)) {
      S0(bus).imag(Qmax(bus));
      pq.push_back(bus);
    } else if (Q < Qmin(bus)) {
      S0(bus).imag(Qmin(bus));
      pq.push_back(bus);
    } else {
      still_pv.push_back(bus);
    }
  }
  // No bus has moved, so neither S0 nor the indices were touched.
  if (still_pv.size() == indices.pv.n_elem) return false;
  // The converted buses were appended at the end; sorting brings the list back into ascending
  // order.
  std::ranges::sort(pq);
  indices.pq = arma::uvec(pq);
  indices.pv = arma::uvec(still_pv);
  return true;
}

// With 0.3 at the slack buses and installed powers of 1 and 2, the buses get 0.1 and 0.2 more.
bool distribute_slack_power(const arma::cx_vec& Scalc, arma::cx_vec& S0, const arma::uvec& vd,
                            const arma::vec& installed_power) {
  const double total = arma::accu(installed_power);
  // Written as a negation so that a NaN total is turned away as well as zero.
  if (!(total > 0.0) || !std::isfinite(total)) return false;
  double slack = 0.0;
  for (const auto bus : vd) slack += Scalc(bus).real();
  S0 += arma::conv_to<arma::cx_vec>::from(installed_power * (slack / total));
  return true;
}

double droop_reactive_power(double voltage_error, double k_droop, double dead_band, double qmin, double qmax) {
  if (std::abs(voltage_error) <= dead_band) return 0.0;
  // Measured from the edge of the dead band, so the response starts at zero without a jump. An
  // error of 0.05 with a band of 0.01, k_droop 10 and qmax 0.5 gives 0.04 · 10 · 0.5 = 0.2.
  const double beyond = voltage_error > 0.0 ? voltage_error - dead_band : voltage_error + dead_band;
  return std::max(qmin, std::min(qmax, k_droop * beyond * qmax));
}

GeneratorControlData::GeneratorControlData(const arma::cx_vec& S0, const NumericalCircuit& circuit)
    : q_base(arma::imag(S0)) {
  const GeneratorData& g = circuit.generator_data;
  for (std::size_t i = 0; i < g.nelm; ++i) {
    if (g.control_mode[i] != GeneratorControlMode::QVDroop || !g.active[i] || g.bus_idx[i] < 0) continue;
    droops_.push_back({static_cast<arma::uword>(g.bus_idx[i]), g.k_droop[i], g.dead_band[i], g.v[i],
                       g.qmin[i] / circuit.Sbase, g.qmax[i] / circuit.Sbase});
  }
}

bool GeneratorControlData::apply_q_droop_control(arma::cx_vec& S0, const arma::vec& Vm) const {
  // All buses go back to their base before anything is added: repeated calls don't pile up, and
  // machines that share a bus add to each other.
  for (const Droop& d : droops_) S0(d.bus).imag(q_base(d.bus));
  bool changed = false;
  for (const Droop& d : droops_) {
    const double q = droop_reactive_power(d.vset - Vm(d.bus), d.k_droop, d.dead_band, d.qmin, d.qmax);
    S0(d.bus) += std::complex<double>(0.0, q);
    changed = changed || q != 0.0;
  }
  return changed;
}

ShuntControlData::ShuntControlData(const NumericalCircuit& circuit) : count_(circuit.shunt_data.nelm) {
  const ShuntData& s = circuit.shunt_data;
  for (std::size_t i = 0; i < s.nelm; ++i) {
    const std::size_t steps = std::min(s.g_steps[i].size(), s.b_steps[i].size());
    if (!s.active[i] || s.control_mode[i] != ShuntControlMode::Discrete || s.bus_idx[i] < 0 || steps == 0) continue;
    // Steps count from 1 in the data and from 0 here: step 3 becomes position 2, step 0 becomes
    // -1.
    SteppedShunt shunt{i, static_cast<arma::uword>(s.bus_idx[i]), s.vmin[i], s.vmax[i], {}, s.step[i] - 1, {}};
    for (std::size_t k = 0; k < steps; ++k) {
      shunt.admittances.emplace_back(s.g_steps[i][k] / circuit.Sbase, s.b_steps[i][k] / circuit.Sbase);
    }
    shunts_.push_back(std::move(shunt));
  }
}

std::vector<ShuntControlData::Step> ShuntControlData::step(const arma::vec& Vm) {
  std::vector<Step> steps;
  for (SteppedShunt& shunt : shunts_) {
    const auto highest = static_cast<std::int64_t>(shunt.admittances.size()) - 1;
    // Keeps the index within the table when the position lies outside it.
    const std::int64_t now = std::clamp<std::int64_t>(shunt.position, 0, highest);
    std::int64_t next = now;
    if (Vm(shunt.bus) > shunt.vmax && shunt.position > 0) {
      next = now - 1;
    } else if (Vm(shunt.bus) < shunt.vmin && now < highest) {
      next = now + 1;
    }
    if (next == now) continue;
    shunt.position = next;
    // The table holds the total admittance of each position, so only the difference goes into the
    // matrix.
    const std::complex<double> dY =
        shunt.admittances[static_cast<std::size_t>(next)] - shunt.admittances[static_cast<std::size_t>(now)];
    shunt.switched += dY;
    steps.push_back({shunt.bus, dY});
  }
  return steps;
}

arma::cx_vec ShuntControlData::switched() const {
  arma::cx_vec added(count_, arma::fill::zeros);
  for (const SteppedShunt& shunt : shunts_) added[shunt.shunt] = shunt.switched;
  return added;
}

bool update_controlled_shunts(ShuntControlData& shunts, const arma::vec& Vm, AdmittanceMatrices& admittances) {
  const auto steps = shunts.step(Vm);
  for (const auto& [bus, dY] : steps) {
    // In place: the entry has to stay when the new value is zero. A bus in an island has a branch, hence an entry.
    const arma::uword entry = find_entry(admittances.Ybus, bus, bus);
    if (entry == no_position) throw std::out_of_range("A stepped shunt has no place in the admittance matrix");
    arma::access::rw(admittances.Ybus.values[entry]) += dY;
    // Kept equal in step with the diagonal of Ybus.
    admittances.Yshunt_bus(bus) += dY;
  }
  return !steps.empty();
}

ReactiveLimits bus_reactive_limits(const NumericalCircuit& circuit, const arma::cx_vec& S0) {
  // The maximum comes first here, but the result takes the minimum first.
  const auto [Qmax, Qmin] = circuit.get_reactive_power_limits();
  // What remains after the subtractions shifts both limits. With 0.1 in S0, of which a controlled
  // machine gives 0.3, the others add -0.2, and a Qmax of 0.5 becomes 0.3.
  arma::vec others = arma::imag(S0);
  const auto take_out_controlled = [&](const GeneratorData& g) {
    for (std::size_t i = 0; i < g.nelm; ++i) {
      if (g.active[i] && g.controllable[i] && g.bus_idx[i] >= 0) {
        others(static_cast<arma::uword>(g.bus_idx[i])) -= g.q[i] / circuit.Sbase;
      }
    }
  };
  take_out_controlled(circuit.generator_data);
  take_out_controlled(circuit.battery_data);
  // Ybus holds the present susceptance of the continuous shunts; only the rest of their range is left.
  const ShuntData& shunts = circuit.shunt_data;
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (shunts.active[i] && shunts.controllable[i] && shunts.bus_idx[i] >= 0) {
      others(static_cast<arma::uword>(shunts.bus_idx[i])) -= shunts.Y[i].imag() / circuit.Sbase;
    }
  }
  return {Qmin + others, Qmax + others};
}

}  // namespace zelk
