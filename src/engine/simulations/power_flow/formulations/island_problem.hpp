#pragma once

#include <memory>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/formulations/ac_dc_devices.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// What the elements of a record are.
template <typename Data>
consteval DeviceKindCode kind_of() {
  DeviceKindCode kind = DeviceKindCode::NotFound;
  const auto look_at = [&]<typename Other, typename Devices>(const Record<Other, Devices>& record) {
    if (std::is_same_v<Data, Other>) kind = record.kind;
  };
  std::apply([&](const auto&... record) { (look_at(record), ...); }, NumericalCircuit::records());
  return kind;
}

/// The equations of one island as plain data. With V = Vm e^(j Va):
///
///     V conj(Ybus V) = S + conj(I + Y Vm) Vm
///
/// where the type of a bus leaves P or Q specified, and the voltages that a solver starts from hold where they do not.
/// Solvers solve exactly this. Controls change the data between two solutions.
struct IslandProblem {
  const NumericalCircuit& circuit;
  std::shared_ptr<const AdmittanceMatrices> admittances;  // at the present taps; whoever moves these has a copy
  SimulationIndices indices;
  arma::cx_vec S;  // specified injections of each bus, per unit: constant power, current, admittance
  arma::cx_vec I;
  arma::cx_vec Y;
  AcDcDevices devices{};       // with what these feed in, S balances at their present state
  arma::ivec regulated_bus{};  // whose voltage the reactive power of each bus serves, -1: none; empty: its own
  arma::vec similar_Vm{};      // at the solution of a similar problem, if one is known
  bool machines_start_at_limits = false;
  bool are_parts_open = false;  // devices don't yet do their parts of what a voltage takes: taps wait for them
  bool may_collapse = false;    // a state at which no grid runs is better than none
  std::vector<DeviceChange> changes{};

  /// Has a device of the circuit feed in S + conj(I + Y Vm) Vm more. Results and studies know it from then on.
  template <typename Devices>
  void feed(const Devices& devices, std::size_t i, std::complex<double> dS, std::complex<double> dI,
            std::complex<double> dY) {
    const arma::sword bus = devices.bus_idx[i];
    S[bus] += dS;
    I[bus] += dI;
    Y[bus] += dY;
    const auto position = static_cast<std::int64_t>(devices.original_idx[i]);
    changes.push_back({{position, kind_of<Devices>()}, circuit.bus_data.original_idx[bus], dS, dI, dY});
  }
};

/// The bus holds the voltage of a negative pole, as if it were earthed there. It is no slack bus that feeds anything.
inline bool is_earthed_pole(const IslandProblem& problem, arma::uword bus) {
  const BusData& buses = problem.circuit.bus_data;
  return problem.indices.types[bus] == BusMode::Slack && buses.is_dc[bus] && buses.bus_types[bus] != BusMode::Slack;
}

/// What the HVDC lines do at each bus of an island, per unit. `S` of the problem holds their active power.
struct LinkEnds {
  arma::vec P;  // fed into the bus
  arma::vec Qmin;
  arma::vec Qmax;
};

}  // namespace zelk
