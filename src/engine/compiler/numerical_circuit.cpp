/*
 * Sizes and fills the frame of a circuit from a grid's device lists, checks its records against
 * each other, and derives from them what studies read: bus injections, reactive limits, bus types
 * and matrices. Most of it walks the one list of records, so a new record there is sized, built
 * and checked too. The matrices rest on one choice of conducting branches, and the admittances can
 * be shared with other circuits through the common structure. Checks come before the matrix
 * builders read any bus reference.
 */
#include "engine/compiler/numerical_circuit.hpp"

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/field_operations.hpp"

namespace zelk {

CircuitSizes sizes_of(const MultiCircuit& grid) {
  CircuitSizes sizes;
  // A record may gather several lists, whose lengths add up. Both branch records write the same
  // count from the same lists.
  for_each_record([&](const auto& record) {
    std::apply([&](const auto&... lists) { sizes.*record.size = (lists.size() + ...); }, device_lists(grid, record));
  });
  // Without fluid nodes the devices that would refer to them are dropped. This has to precede the
  // sum below: 2 turbines and 1 pump give 3 injections, but 0 in a grid without nodes.
  if (grid.fluid_nodes.empty()) {
    sizes.n_fluid_path = sizes.n_fluid_turbine = sizes.n_fluid_pump = sizes.n_fluid_p2x = 0;
  }
  sizes.n_fluid_injection = sizes.n_fluid_turbine + sizes.n_fluid_pump + sizes.n_fluid_p2x;
  sizes.nfuels = grid.fuels.size();
  sizes.nemissions = grid.emission_gases.size();
  sizes.ntech = grid.technologies.size();
  return sizes;
}

NumericalCircuit::NumericalCircuit(const CircuitSizes& sizes, double Sbase, int t_idx) : Sbase(Sbase), t_idx(t_idx) {
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    // Records that can be built from two counts are also told the number of buses; the others get
    // only their own length.
    if constexpr (std::is_constructible_v<Data, std::uint64_t, std::uint64_t>) {
      this->*record.data = Data(sizes.*record.size, sizes.nbus);
    } else {
      this->*record.data = Data(sizes.*record.size);
    }
  });
}

void NumericalCircuit::check() const {
  // Gives the number of elements that a reference may point into, chosen by what the column holds:
  // generators, fluid nodes or, for everything else, buses.
  const auto count = [&](Holds holds) {
    if (holds == Holds::Generators) return generator_data.nelm;
    return holds == Holds::FluidNodes ? fluid_node_data.nelm : bus_data.nbus;
  };
  for_each_record([&](const auto& record) { check_record(this->*record.data, count); });
  // Both records are read with one branch position k, so a differing length would pair the wrong
  // rows or run past the end.
  if (active_branch_data.nelm != passive_branch_data.nelm) {
    throw std::invalid_argument("The active and the passive record do not have the same branches");
  }
  if (branches_reduced && bus_map.size() != bus_data.nbus) {
    throw std::invalid_argument("The circuit has another number of buses than when its switches were merged");
  }
}

// Devices by idtag

void NumericalCircuit::build_idtag_index() {
  auto index = std::make_shared<IdtagIndex>();
  for_each_record([&](const auto& record) {
    // A hit of kind NotFound could not be told from a miss, so such records stay out of the index.
    if (record.kind == DeviceKindCode::NotFound) return;
    if constexpr (requires { (this->*record.data).idtag; }) {
      const TextColumn& idtags = (this->*record.data).idtag;
      for (std::size_t i = 0; i < idtags.size(); ++i) {
        // An idtag that is already there keeps its entry. So the earlier record wins, and within a
        // record the lower position.
        index->try_emplace(idtags[i], DevicePosition{static_cast<std::int64_t>(i), record.kind});
      }
    }
  });
  // A new map replaces the pointer instead of changing the old map, so copies of the circuit that
  // hold the old one are unaffected.
  idtag_index_ = std::move(index);
}

DevicePosition NumericalCircuit::find_device_by_idtag(const std::string& idtag) {
  if (!idtag_index_) build_idtag_index();
  const auto entry = idtag_index_->find(idtag);
  // A miss has position 0, which is also a valid position: test the kind, not the position.
  return entry == idtag_index_->end() ? DevicePosition{} : entry->second;
}

// Per bus

namespace {

// Armadillo would take the real divisor for a complex one, which takes far longer.
arma::cx_vec per_unit(arma::cx_vec values, double Sbase) {
  for (auto& value : values) value /= Sbase;
  return values;
}

}  // namespace

// Loads count as consumption and change sign. Generation of 50 MW and a load of 30 MW at one bus
// give 20 MW, or 0.2 per unit at an Sbase of 100.
arma::cx_vec NumericalCircuit::get_power_injections() const {
  return -load_data.get_injections_per_bus() + generator_data.get_injections_per_bus() +
         battery_data.get_injections_per_bus();
}
arma::cx_vec NumericalCircuit::get_power_injections_pu() const { return per_unit(get_power_injections(), Sbase); }

arma::cx_vec NumericalCircuit::get_current_injections() const { return -load_data.get_current_injections_per_bus(); }
arma::cx_vec NumericalCircuit::get_current_injections_pu() const { return per_unit(get_current_injections(), Sbase); }

arma::cx_vec NumericalCircuit::get_admittance_injections() const {
  return -load_data.get_admittance_injections_per_bus();
}
arma::cx_vec NumericalCircuit::get_admittance_injections_pu() const {
  return per_unit(get_admittance_injections(), Sbase);
}

arma::cx_vec NumericalCircuit::get_yshunt_bus_pu() const {
  return per_unit(shunt_data.get_admittance_per_bus(), Sbase);
}

std::pair<arma::vec, arma::vec> NumericalCircuit::get_reactive_power_limits() const {
  constexpr double unlimited = 1e20;
  const std::uint64_t nbus = bus_data.nbus;
  arma::vec Qmax(nbus, arma::fill::value(unlimited));
  arma::vec Qmin(nbus, arma::fill::value(-unlimited));
  Bits limited(nbus);
  const auto add = [&](arma::sword bus, double qmin, double qmax) {
    if (bus < 0) return;
    // The first device at a bus replaces the ±1e20 instead of adding to it, since 1e20 + 0.5 is
    // still 1e20 in a double. With an Sbase of 100, limits of 50 and 30 MVAr give 0.5 and then
    // 0.8.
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
  // Links need no controllable flag: one in service adds its own range at each of its two ends.
  for (std::size_t i = 0; i < hvdc_data.nelm; ++i) {
    if (!hvdc_data.active(i)) continue;
    add(hvdc_data.F(i), hvdc_data.Qmin_f(i), hvdc_data.Qmax_f(i));
    add(hvdc_data.T(i), hvdc_data.Qmin_t(i), hvdc_data.Qmax_t(i));
  }
  return {Qmax, Qmin};
}

SimulationIndices NumericalCircuit::get_simulation_indices(const std::optional<arma::vec>& P) const {
  const arma::vec power = P ? *P : arma::vec(arma::real(get_power_injections()));
  if (power.n_elem != bus_data.nbus) throw std::invalid_argument("Each bus needs one power");
  return SimulationIndices(types_with_slack(*this, power));
}

// Matrices

namespace {

/// Those in service for which `counts(k)`.
template <typename Counts>
Flags find_elements(const BusData& buses, const BranchParentData& elements, Counts&& counts) {
  // The test for -1 comes first, because an element without a bus must not be used to index the
  // bus record.
  const auto in_service = [&](arma::sword bus) { return bus >= 0 && buses.active(bus) != 0; };
  Flags found(elements.nelm);
  for (std::size_t k = 0; k < elements.nelm; ++k) {
    found[k] = elements.active(k) != 0 && counts(k) && in_service(elements.F(k)) && in_service(elements.T(k));
  }
  return found;
}

}  // namespace

// An element with both ends at one bus, as merging can leave it, joins nothing and is left out
// here. `get_conducting_branches` keeps it unless it is a closed switch.
Flags NumericalCircuit::get_joining_elements(const BranchParentData& elements) const {
  return find_elements(bus_data, elements, [&](std::size_t k) { return elements.F(k) != elements.T(k); });
}

Flags NumericalCircuit::get_conducting_branches() const {
  const PassiveBranchData& branches = passive_branch_data;
  return find_elements(bus_data, branches, [&](std::size_t k) { return !branches.is_closed_switch(k); });
}

ConnectivityMatrices NumericalCircuit::get_connectivity_matrices() const {
  check();
  const Flags conducting = get_conducting_branches();
  ConnectivityMatrices conn;
  conn.Cf = build_incidence(bus_data.nbus, passive_branch_data.F, conducting);
  conn.Ct = build_incidence(bus_data.nbus, passive_branch_data.T, conducting);
  return conn;
}

std::vector<PiModel> NumericalCircuit::get_branch_models() const {
  const Flags conducting = get_conducting_branches();
  std::vector<PiModel> models(conducting.n_elem);
  for (std::size_t k = 0; k < models.size(); ++k) {
    // Branches that do not conduct keep a default model, so that position k remains the branch's
    // position in the records.
    if (conducting[k]) models[k] = pi_model(passive_branch_data, active_branch_data, k);
  }
  return models;
}

std::shared_ptr<const AdmittanceMatrices> NumericalCircuit::share_admittance_matrices() const {
  check();
  BranchEnds ends{to_positions(passive_branch_data.F), to_positions(passive_branch_data.T)};
  std::vector<PiModel> models = get_branch_models();
  arma::cx_vec Yshunt = get_yshunt_bus_pu();
  // There are three ways out, from cheap to dear: the shared matrices as they are, a copy with new
  // values, or a full build. The loaded pointer keeps its matrices alive even if another thread
  // stores new ones meanwhile.
  if (const auto found = structure_ ? structure_->admittances.load() : nullptr) {
    if (found->fit(ends, models, Yshunt)) return found;
    // Other circuits may be reading the shared matrices, so the update works on a copy. That copy
    // is returned but not stored, and the shared ones stay as the base for later steps.
    auto matrices = std::make_shared<AdmittanceMatrices>(*found);
    if (matrices->update(ends, models, Yshunt)) return matrices;
  }
  // The inputs are moved only here, after both attempts above have used them.
  auto matrices = std::make_shared<const AdmittanceMatrices>(std::move(ends), std::move(models), std::move(Yshunt));
  // When several threads get this far, the last store stays for later circuits, while each caller
  // still gets the matrices built from its own values.
  if (structure_) structure_->admittances.store(matrices);
  return matrices;
}

SeriesAdmittanceMatrices NumericalCircuit::get_series_admittances(
    const std::optional<ConnectivityMatrices>& conn) const {
  check();
  // A given `conn` is used as it stands, which saves building it again; it has to come from the
  // same branches and buses.
  return compute_series_admittances(passive_branch_data, active_branch_data, conn ? *conn : get_connectivity_matrices(),
                                    get_yshunt_bus_pu());
}

FastDecoupledAdmittanceMatrices NumericalCircuit::get_fast_decoupled_admittances(
    const std::optional<ConnectivityMatrices>& conn) const {
  check();
  return compute_fast_decoupled_admittances(passive_branch_data, active_branch_data,
                                            conn ? *conn : get_connectivity_matrices());
}

}  // namespace zelk
