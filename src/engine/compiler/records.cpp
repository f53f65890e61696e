/*
 * Gives the columns of the compiled records one row per bus or element, and implements the
 * operations that have to keep several columns in step. Constructors size the columns, the setters
 * then fill single rows, and the `_per_bus` methods add up the finished rows by bus. A bus has two
 * type columns: the type in force, and the given one from which its control is worked out again
 * after buses merge. Branch rows name their buses by position, and the incidence matrices are
 * derived from those positions on each call.
 */
#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/bus_data.hpp"
#include "engine/compiler/field_operations.hpp"
#include "engine/compiler/fluid_data.hpp"
#include "engine/compiler/impedance.hpp"
#include "engine/compiler/injection_data.hpp"
#include "engine/compiler/two_ports.hpp"

namespace zelk {

BusData::BusData(std::uint64_t nbus) : nbus(nbus) { fill_columns(*this, nbus); }

namespace {

/// P and PQV come in pairs, which units alone can make.
BusMode without_units(BusMode type) { return type == BusMode::P || type == BusMode::PQV ? BusMode{} : type; }

}  // namespace

// Records the type as given and puts it in force. A P or PQV type goes into force but is given as
// the default, because it has to come anew from the units whenever the control of the buses is
// determined again.
void BusData::set_type(std::size_t i, BusMode type) {
  given_types.at(i) = without_units(type);
  write_type(i, type);
}

// Only a bus whose type differs from the one in force gets a new given type. Types that are read
// out, changed at one bus and written back thus leave the given types of the others intact.
void BusData::set_types(std::vector<BusMode> types) {
  bus_types.resize(types.size());
  given_types.resize(types.size());
  for (std::size_t i = 0; i < types.size(); ++i) {
    // Compares with the old types, so this has to come before they are replaced below.
    if (types[i] != bus_types[i]) given_types[i] = without_units(types[i]);
  }
  bus_types = std::move(types);
}

// Derives the four control flags from the type and from `is_dc`, which therefore has to be set
// first. On an AC bus PV holds P and the magnitude and leaves Q and the angle free. On a DC bus
// there is no Q to hold and the angle counts as held whatever the type.
void BusData::write_type(std::size_t i, BusMode type) {
  const bool dc = is_dc(i) != 0;
  const bool slack = type == BusMode::Slack;
  const bool keeps_q = type == BusMode::PQ || type == BusMode::PQV;
  bus_types.at(i) = type;
  is_p_controlled.at(i) = !slack;
  is_q_controlled.at(i) = keeps_q && !dc;
  is_va_controlled.at(i) = slack || dc;
  is_vm_controlled.at(i) = slack || type == BusMode::PV || type == BusMode::PQV;
}

BranchParentData::BranchParentData(std::uint64_t nelm, std::uint64_t nbus) : nelm(nelm), nbus(nbus) {
  fill_columns(*this, nelm);
}

PassiveBranchData::PassiveBranchData(std::uint64_t nelm, std::uint64_t nbus) : BranchParentData(nelm, nbus) {
  fill_columns(*this, nelm);
}

ActiveBranchData::ActiveBranchData(std::uint64_t nelm, std::uint64_t nbus) : nelm(nelm), nbus(nbus) {
  fill_columns<sizeof(any_pf_control)>(*this, nelm);
}

HvdcData::HvdcData(std::uint64_t nelm, std::uint64_t nbus) : BranchParentData(nelm, nbus) { fill_columns(*this, nelm); }

VscData::VscData(std::uint64_t nelm, std::uint64_t nbus) : BranchParentData(nelm, nbus) { fill_columns(*this, nelm); }

GeneratorData::GeneratorData(std::uint64_t nelm, std::uint64_t nbus) : nelm(nelm), nbus(nbus) {
  fill_columns<sizeof(name_to_idx)>(*this, nelm);
}

BatteryData::BatteryData(std::uint64_t nelm, std::uint64_t nbus) : GeneratorData(nelm, nbus) {
  fill_columns(*this, nelm);
}

LoadData::LoadData(std::uint64_t nelm, std::uint64_t nbus) : nelm(nelm), nbus(nbus) { fill_columns(*this, nelm); }

ShuntData::ShuntData(std::uint64_t nelm, std::uint64_t nbus) : nelm(nelm), nbus(nbus) { fill_columns(*this, nelm); }

FluidNodeData::FluidNodeData(std::uint64_t nelm) : nelm(nelm) { fill_columns(*this, nelm); }

FluidPathData::FluidPathData(std::uint64_t nelm) : nelm(nelm) { fill_columns(*this, nelm); }

FluidInjectionData::FluidInjectionData(std::uint64_t nelm) : nelm(nelm) { fill_columns(*this, nelm); }

// Branches

void BranchParentData::set_bus_from_to(std::size_t k, std::int64_t f, std::int64_t t) {
  // Buses are numbered from 0 to nbus - 1: with 5 buses, both -1 and 5 are refused. All checks
  // precede the first write, so a refused call leaves the row as it was.
  const auto in_circuit = [&](std::int64_t bus) { return bus >= 0 && static_cast<std::uint64_t>(bus) < nbus; };
  // Promise: this text
  if (k >= nelm || !in_circuit(f) || !in_circuit(t)) throw std::out_of_range("SpMat::operator(): out of bounds");
  F(k) = f;
  T(k) = t;
  original_idx(k) = k;
}

namespace {

// A branch with a missing end or with both ends at one bus gets no entry. Both matrices use the
// same flags, so they lack the same branches. Whether a branch is in service does not matter here;
// ConnectivityMatrices drops those rows.
arma::SpMat<std::int32_t> incidence(const BranchParentData& branches, const arma::ivec& bus) {
  check_record(branches, [&](Holds) { return branches.nbus; });
  const Flags joining = arma::conv_to<Flags>::from(branches.F >= 0 && branches.T >= 0 && branches.F != branches.T);
  return build_incidence(branches.nbus, bus, joining);
}

}  // namespace

arma::SpMat<std::int32_t> BranchParentData::C_branch_bus_f() const { return incidence(*this, F); }
arma::SpMat<std::int32_t> BranchParentData::C_branch_bus_t() const { return incidence(*this, T); }

arma::uvec BranchParentData::get_flagged_branch_indices() const { return arma::find(monitor_loading > 0); }

void PassiveBranchData::add_phases() { fill_phase_columns(*this); }

// Decides what becomes of a branch without series impedance, which would otherwise divide by zero.
// If it has to stay, or has a shunt admittance that merging its ends would lose, it gets the small
// reactance of a wire. Otherwise it is marked for merge_buses, which makes one bus of its two
// ends.
void PassiveBranchData::check_reducible(std::size_t k, bool has_to_count) {
  if (!is_none(R(k), X(k))) return;
  if (has_to_count || !is_none(G(k), B(k))) {
    X(k) = reactance_of_a_wire;
  } else {
    reducible.at(k) = true;
  }
}

// Injections

bool GeneratorData::has_given_q(std::size_t k) const {
  switch (control_mode[k]) {
    case GeneratorControlMode::Q:
      return true;
    case GeneratorControlMode::V:
    case GeneratorControlMode::QVDroop:
      return false;
  }
  // Reached only by a value that no case names.
  return false;
}

// The reactive limits depend on the active power where there is a capability curve, so they move
// with it. Without a curve they stay as they are, and `q` is not adjusted in either case.
void GeneratorData::set_power(std::size_t k, double P) {
  p(k) = P;
  if (!q_curve[k].get_data().empty()) std::tie(qmin(k), qmax(k)) = q_curve[k].get_q_limits(P);
}

void LoadData::add_phases() { fill_phase_columns(*this); }
void ShuntData::add_phases() { fill_phase_columns(*this); }

// Divides the row in place, 500 becoming 0.5, so it may run only once per row. Columns per phase
// can be empty, and those are passed over because they have no row `k`.
void LoadData::scale_from_kilo(std::size_t k) {
  for (auto* column : {&S, &I, &Y}) (*column)(k) /= 1000.0;
  for_each_field<LoadData>([&]<typename F>(const F& field) {
    if constexpr (F::holds == Holds::PhaseValues) {
      auto& column = this->*field.column;
      if (!column.empty()) column.at(k) /= 1000.0;
    }
  });
}

namespace {

/// Adds the values of the elements in service to those of their buses.
template <typename Injections>
arma::cx_vec sum_per_bus(const Injections& elements, const arma::cx_vec& values) {
  // Elements at the same bus add up: 1 + 0.5j and 2 at bus 3 give 3 + 0.5j there. A bus without
  // elements keeps zero, and a negative bus position means that the element is connected to none.
  arma::cx_vec sums(elements.nbus, arma::fill::zeros);
  for (std::size_t i = 0; i < elements.bus_idx.n_elem; ++i) {
    if (elements.active(i) != 0 && elements.bus_idx[i] >= 0) sums(elements.bus_idx[i]) += values(i);
  }
  return sums;
}

}  // namespace

arma::cx_vec GeneratorData::get_injections_per_bus() const { return sum_per_bus(*this, arma::cx_vec(p, q)); }

arma::cx_vec LoadData::get_injections_per_bus() const { return sum_per_bus(*this, S); }
arma::cx_vec LoadData::get_current_injections_per_bus() const { return sum_per_bus(*this, I); }
arma::cx_vec LoadData::get_admittance_injections_per_bus() const { return sum_per_bus(*this, Y); }

arma::cx_vec ShuntData::get_admittance_per_bus() const { return sum_per_bus(*this, Y); }

}  // namespace zelk
