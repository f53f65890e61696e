#include "engine/compiler/numerical_circuit.hpp"

#include "engine/compiler/field_operations.hpp"

namespace zelk {

NumericalCircuit::NumericalCircuit(const CircuitSizes& sizes, double Sbase, int t_idx)
    : Sbase(Sbase),
      t_idx(t_idx),
      bus_data(sizes.nbus),
      active_branch_data(sizes.nbr, sizes.nbus),
      passive_branch_data(sizes.nbr, sizes.nbus),
      hvdc_data(sizes.nhvdc, sizes.nbus),
      vsc_data(sizes.nvsc, sizes.nbus),
      generator_data(sizes.ngen, sizes.nbus),
      battery_data(sizes.nbatt, sizes.nbus),
      load_data(sizes.nload, sizes.nbus),
      shunt_data(sizes.nshunt, sizes.nbus),
      fluid_node_data(sizes.n_fluid_node),
      fluid_path_data(sizes.n_fluid_path),
      fluid_turbine_data(sizes.n_fluid_turbine),
      fluid_pump_data(sizes.n_fluid_pump),
      fluid_p2x_data(sizes.n_fluid_p2x) {}

void NumericalCircuit::check() const {
  const std::uint64_t nbus = bus_data.nbus;
  check_record(bus_data, nbus);
  check_record(active_branch_data, nbus);
  check_record(passive_branch_data, nbus);
  check_record(hvdc_data, nbus);
  check_record(vsc_data, nbus);
  check_record(generator_data, nbus);
  check_record(battery_data, nbus);
  check_record(load_data, nbus);
  check_record(shunt_data, nbus);
  if (active_branch_data.nelm != passive_branch_data.nelm) {
    throw std::invalid_argument("The active and the passive record do not have the same branches");
  }
  if (branches_reduced && bus_map.size() != nbus) {
    throw std::invalid_argument("The circuit has another number of buses than when its switches were merged");
  }
}

// Devices by idtag

void NumericalCircuit::build_idtag_index() {
  auto index = std::make_shared<IdtagIndex>();
  // Where two devices have the same idtag, the first one keeps it.
  const auto add = [&](const TextColumn& idtags, DeviceKindCode kind) {
    for (std::size_t i = 0; i < idtags.size(); ++i) {
      index->try_emplace(idtags[i], DevicePosition{static_cast<std::int64_t>(i), kind});
    }
  };
  add(passive_branch_data.idtag, DeviceKindCode::Branch);
  add(generator_data.idtag, DeviceKindCode::Generator);
  add(hvdc_data.idtag, DeviceKindCode::Hvdc);
  add(battery_data.idtag, DeviceKindCode::Battery);
  add(shunt_data.idtag, DeviceKindCode::Shunt);
  add(load_data.idtag, DeviceKindCode::Load);
  add(vsc_data.idtag, DeviceKindCode::Vsc);
  add(bus_data.idtag, DeviceKindCode::Bus);
  idtag_index_ = std::move(index);
}

DevicePosition NumericalCircuit::find_device_by_idtag(const std::string& idtag) {
  if (!idtag_index_) build_idtag_index();
  const auto entry = idtag_index_->find(idtag);
  return entry == idtag_index_->end() ? DevicePosition{} : entry->second;
}

// Per bus

arma::cx_vec NumericalCircuit::get_power_injections() const {
  return -load_data.get_injections_per_bus() + generator_data.get_injections_per_bus() +
         battery_data.get_injections_per_bus();
}
arma::cx_vec NumericalCircuit::get_power_injections_pu() const { return get_power_injections() / Sbase; }

arma::cx_vec NumericalCircuit::get_current_injections() const { return -load_data.get_current_injections_per_bus(); }
arma::cx_vec NumericalCircuit::get_current_injections_pu() const { return get_current_injections() / Sbase; }

arma::cx_vec NumericalCircuit::get_admittance_injections() const {
  return -load_data.get_admittance_injections_per_bus();
}
arma::cx_vec NumericalCircuit::get_admittance_injections_pu() const { return get_admittance_injections() / Sbase; }

arma::cx_vec NumericalCircuit::get_yshunt_bus_pu() const { return shunt_data.get_admittance_per_bus() / Sbase; }

std::pair<arma::vec, arma::vec> NumericalCircuit::get_reactive_power_limits() const {
  constexpr double unlimited = 1e20;
  const std::uint64_t nbus = bus_data.nbus;
  arma::vec Qmax(nbus, arma::fill::value(unlimited));
  arma::vec Qmin(nbus, arma::fill::value(-unlimited));
  Bits limited(nbus);
  const auto add = [&](arma::sword bus, double qmin, double qmax) {
    if (bus < 0) return;
    const bool first = !limited.at(bus);
    limited[bus] = true;
    Qmax(bus) = (first ? 0.0 : Qmax(bus)) + qmax / Sbase;
    Qmin(bus) = (first ? 0.0 : Qmin(bus)) + qmin / Sbase;
  };
  const auto add_controllable = [&](const auto& devices) {
    for (std::size_t i = 0; i < devices.nelm; ++i) {
      if (devices.active(i) && devices.controllable(i)) add(devices.bus_idx(i), devices.qmin(i), devices.qmax(i));
    }
  };
  add_controllable(generator_data);
  add_controllable(battery_data);
  add_controllable(shunt_data);
  for (std::size_t i = 0; i < hvdc_data.nelm; ++i) {
    if (!hvdc_data.active(i)) continue;
    add(hvdc_data.F(i), hvdc_data.Qmin_f(i), hvdc_data.Qmax_f(i));
    add(hvdc_data.T(i), hvdc_data.Qmin_t(i), hvdc_data.Qmax_t(i));
  }
  return {Qmax, Qmin};
}

SimulationIndices NumericalCircuit::get_simulation_indices(const std::optional<arma::vec>& P) const {
  return {P ? *P : arma::vec(arma::real(get_power_injections())), bus_data.bus_types};
}

// Matrices

Flags NumericalCircuit::get_joining_elements(const BranchParentData& elements) const {
  const auto in_service = [&](arma::sword bus) { return bus >= 0 && bus_data.active(bus) != 0; };
  Flags joining(elements.nelm);
  for (std::size_t k = 0; k < elements.nelm; ++k) {
    const auto f = elements.F(k);
    const auto t = elements.T(k);
    joining[k] = elements.active(k) != 0 && f != t && in_service(f) && in_service(t);
  }
  return joining;
}

ConnectivityMatrices NumericalCircuit::get_connectivity_matrices() const {
  check();
  const Flags conducting = get_conducting_branches();
  ConnectivityMatrices conn;
  conn.Cf = build_incidence(bus_data.nbus, passive_branch_data.F, conducting);
  conn.Ct = build_incidence(bus_data.nbus, passive_branch_data.T, conducting);
  return conn;
}

AdmittanceMatrices NumericalCircuit::get_admittance_matrices() const {
  check();
  return compute_admittances(passive_branch_data, get_conducting_branches(), active_branch_data.tap_module,
                             active_branch_data.tap_angle, get_yshunt_bus_pu());
}

SeriesAdmittanceMatrices NumericalCircuit::get_series_admittances(
    const std::optional<ConnectivityMatrices>& conn) const {
  check();
  return compute_series_admittances(passive_branch_data, active_branch_data.tap_module, active_branch_data.tap_angle,
                                    conn ? *conn : get_connectivity_matrices(), get_yshunt_bus_pu());
}

FastDecoupledAdmittanceMatrices NumericalCircuit::get_fast_decoupled_admittances(
    const std::optional<ConnectivityMatrices>& conn) const {
  check();
  return compute_fast_decoupled_admittances(passive_branch_data, active_branch_data.tap_module,
                                            conn ? *conn : get_connectivity_matrices());
}

}  // namespace zelk
