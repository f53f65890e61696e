/*
 * Holds the results of a whole circuit and fills them island by island. The constructor sizes the
 * arrays, `apply_from_island` copies each island to its positions and merges its error and
 * convergence, and `change_devices` then turns the collected control changes into altered copies
 * of the device data. Those copies are what `circuit_after_controls` puts into a circuit.
 */
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

#include <stdexcept>

#include "engine/simulations/power_flow/power_flow_results.hpp"

namespace zelk {

namespace {

/// Calls f with the values of each series of a family.
template <typename F>
void for_each_array(std::size_t CircuitSizes::* family, F&& f) {
  // The series listed for `PowerFlowResults` decide which arrays are sized and copied here, so
  // both follow that one list.
  for_each_series<PowerFlowResults>([&](const auto& series) {
    if (series.family == family) f(series.of_step);
  });
}

void check_positions(const arma::uvec& positions, std::size_t island_count, std::size_t circuit_count,
                     const char* family) {
  // The test for emptiness must come first, as `max()` throws on an empty vector. In a circuit of
  // 4 buses, position 4 is refused.
  if (positions.n_elem != island_count || (!positions.is_empty() && positions.max() >= circuit_count)) {
    throw std::out_of_range(std::string("The island's ") + family + " positions do not fit the circuit");
  }
}

}  // namespace

NumericPowerFlowResults::NumericPowerFlowResults(std::size_t nbus, std::size_t nbr, std::size_t nhvdc,
                                                 std::size_t nvsc) {
  for_each_array(&CircuitSizes::nbus, [&](auto array) { (this->*array).zeros(nbus); });
  for_each_array(&CircuitSizes::nbr, [&](auto array) { (this->*array).zeros(nbr); });
  for_each_array(&CircuitSizes::nhvdc, [&](auto array) { (this->*array).zeros(nhvdc); });
  for_each_array(&CircuitSizes::nvsc, [&](auto array) { (this->*array).zeros(nvsc); });
}

void NumericPowerFlowResults::apply_from_island(const NumericPowerFlowResults& island, const arma::uvec& b_idx,
                                                const arma::uvec& br_idx, const arma::uvec& hvdc_idx,
                                                const arma::uvec& vsc_idx) {
  // All checks run before the first write, so a refusal leaves the record unchanged.
  check_positions(b_idx, island.V.n_elem, V.n_elem, "bus");
  check_positions(br_idx, island.Sf.n_elem, Sf.n_elem, "branch");
  check_positions(hvdc_idx, island.Sf_hvdc.n_elem, Sf_hvdc.n_elem, "HVDC line");
  check_positions(vsc_idx, island.St_vsc.n_elem, St_vsc.n_elem, "converter");

  const auto scatter = [&](std::size_t CircuitSizes::* family, const arma::uvec& positions) {
    for_each_array(family, [&](auto array) {
      for (std::size_t i = 0; i < positions.n_elem; ++i) (this->*array)(positions[i]) = (island.*array)(i);
    });
  };
  scatter(&CircuitSizes::nbus, b_idx);
  scatter(&CircuitSizes::nbr, br_idx);
  scatter(&CircuitSizes::nhvdc, hvdc_idx);
  scatter(&CircuitSizes::nvsc, vsc_idx);

  settled.resize(V.n_elem);
  for (std::size_t i = 0; i < island.settled.size(); ++i) settled.at(b_idx[i]) = island.settled[i];
  // Appended as they are, since their positions already refer to the whole circuit.
  changes.insert(changes.end(), island.changes.begin(), island.changes.end());
  flows_are_controlled = flows_are_controlled || island.flows_are_controlled;

  // The largest error of all islands wins, and `worst_bus` is translated from the island's
  // numbering to the circuit's.
  if (island.norm_f > norm_f) {
    norm_f = island.norm_f;
    worst_bus = b_idx[island.worst_bus];
  }
  // True only if every island so far has converged. The flag lets the first island count although
  // `converged` begins as false.
  converged = island.converged && (converged || awaiting_first_island_);
  awaiting_first_island_ = false;
  if (!island.reports.empty()) reports.push_back(island.reports.front());
}

NumericalCircuit NumericPowerFlowResults::circuit_after_controls(NumericalCircuit circuit) const {
  for_each_record([&](const auto& record) {
    auto& devices = circuit.*record.data;
    // Picks the records of devices at a bus. Their types must be among those in `changed_`, or
    // `std::get` does not compile.
    if constexpr (requires { devices.bus_idx; }) devices = after_controls(devices);
  });
  return circuit;
}

// Needs the final `V`, since the changes depend on the voltage magnitude. Call it once: the
// changes are added to the copies, so a second call would count them twice.
void NumericPowerFlowResults::change_devices(const NumericalCircuit& given) {
  const auto own = [&]<typename Devices>(const Devices& devices) -> Devices& {
    auto& changed = std::get<std::shared_ptr<Devices>>(changed_);
    if (!changed) changed = std::make_shared<Devices>(devices);
    return *changed;
  };
  for (const auto& [device, bus, S, I, Y] : changes) {
    const auto k = static_cast<arma::uword>(device.position);
    const double Vm = std::abs(V(bus));
    const auto change = [&](GeneratorData& machines) {
      // With `Sbase` 100 and S = 0.1 + 0.05j alone, p grows by 10 MW and q by 5 MVAr.
      const std::complex<double> power = given.Sbase * (S + std::conj(I + Y * Vm) * Vm);
      machines.p[k] += power.real();
      machines.q[k] += power.imag();
    };
    if (device.kind == DeviceKindCode::Generator) {
      change(own(given.generator_data));
    } else if (device.kind == DeviceKindCode::Battery) {
      change(own(given.battery_data));
    } else if (device.kind == DeviceKindCode::Load) {
      LoadData& loads = own(given.load_data);
      // Loads draw power, so what is fed in is subtracted, each part from its own kind.
      loads.S[k] -= given.Sbase * S;
      loads.I[k] -= given.Sbase * I;
      loads.Y[k] -= given.Sbase * Y;
    } else {
      // A shunt has only an admittance, so all three parts are folded into one that gives the same
      // power at this voltage. For S = 0.1 at Vm = 0.5 that is 0.4 per unit, and 0.4 * 0.25 is 0.1
      // again. Vm must not be zero.
      own(given.shunt_data).Y[k] -= given.Sbase * (Y + I / Vm + std::conj(S) / (Vm * Vm));
    }
  }
}

double NumericPowerFlowResults::toc() {
  // Call `tic` first, as `start_` is otherwise the clock's epoch.
  elapsed = std::chrono::duration<double>(std::chrono::system_clock::now() - start_).count();
  return elapsed;
}

}  // namespace zelk
