/*
 * Sets up the DC power flow equations of a circuit and solves them island by island. Each island
 * with a reference and at least one free bus gets its reduced Bbus factorised up front, and its
 * data are stored at the positions of the whole circuit. Islands that cannot be solved are logged
 * and left out. Powers become angles in `angles` and angles become flows in `flows`, while
 * `gradient` is the transpose of `flows` and leads from branches back to angles.
 */
#include "engine/simulations/contingencies/linear_network.hpp"
#include "engine/core/format.hpp"
#include "engine/core/units.hpp"

#include <algorithm>
#include <stdexcept>

#include "utils/sparse_selection.hpp"

namespace zelk {

SharedLu::SharedLu(arma::sp_mat A)
    : A_(std::move(A)), factors_([this] {
        SparseLu<double> lu;
        is_regular_ = lu.factorise(A_);
        return lu;
      }) {
  // The pool makes factors only when they are needed. Lending once here runs the first
  // factorisation after all members are initialised, so that `is_regular()` has its answer before
  // anyone solves. `A_` is kept because further factors are made from it.
  factors_.lend([](const SparseLu<double>&) {});
}

arma::mat SharedLu::solve(arma::mat B) const {
  factors_.lend([&](SparseLu<double>& lu) { B = lu.solve(std::move(B)); });
  return B;
}

// A DC bus has no angle, so control of its voltage is enough. An AC bus needs both voltage and
// angle held: one that controls its voltage alone does not count.
bool stands_still(const BusData& buses, std::size_t i) {
  return buses.is_vm_controlled[i] && (buses.is_dc[i] || buses.is_va_controlled[i]);
}

namespace {

constexpr double loose_coupling = 0.01;  // Promise: per unit

/// What ties the angles at the two ends of converters and HVDC lines together.
arma::sp_mat converter_couplings(const NumericalCircuit& island, bool as_setpoint) {
  std::vector<arma::uword> F, T;
  std::vector<double> y;
  const auto add = [&](const BranchParentData& links, std::size_t k, bool follows_angles, double droop) {
    F.push_back(links.F(k));
    T.push_back(links.T(k));
    // A droop per degree becomes a susceptance per radian and per unit: 10 MW per degree at a base
    // of 100 gives 10 / 0.01745 / 100 ≈ 5.73.
    y.push_back(follows_angles && !as_setpoint ? droop / degree / island.Sbase : loose_coupling);
  };
  const VscData& converters = island.vsc_data;
  for (std::size_t k = 0; k < converters.nelm; ++k) {
    add(converters, k, converters.control1[k] == ConverterControlType::P_dc_angle_droop, converters.control1_val[k]);
  }
  const HvdcData& lines = island.hvdc_data;
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    add(lines, k, lines.control_mode[k] == HvdcControlType::type_0_free, lines.angle_droop[k]);
  }
  const arma::vec coupling(y);
  // Each link enters like a branch, with +y at both diagonal places and -y between them. It ties
  // the angles in Bbus but gets no entry in `b`, so no flow is computed for it.
  return build_bus_matrix<double>(island.bus_data.nbus, {.F = F, .T = T}, coupling, -coupling, -coupling, coupling);
}

/// Slack buses, and beside converters the other buses whose angle stands still.
arma::uvec find_references(const NumericalCircuit& island, const SimulationIndices& indices) {
  if (island.vsc_data.nelm == 0) return indices.vd;
  std::vector<arma::uword> references;
  for (std::size_t i = 0; i < island.bus_data.nbus; ++i) {
    if (stands_still(island.bus_data, i) || indices.types[i] == BusMode::Slack) references.push_back(i);
  }
  return references;
}

void check_sides(const NumericalCircuit& island) {
  const PassiveBranchData& branches = island.passive_branch_data;
  const arma::ivec& is_dc = island.bus_data.is_dc;
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    if ((is_dc(branches.F[k]) != 0) == (is_dc(branches.T[k]) != 0)) continue;
    // Promise: this text
    throw std::runtime_error(zelk::format("The branch {} is nether fully AC not fully DC :(", k));
  }
}

}  // namespace

// What `add` does not fill in keeps b = 0 and F = T = 0. Bus 0 is then a mere placeholder, so code
// that reads F or T for more than a product with b has to test b first.
LinearNetwork::LinearNetwork(const NumericalCircuit& nc, bool converters_as_setpoint)
    : island_of_bus(nc.bus_data.nbus, arma::fill::value(-1)),
      b(nc.passive_branch_data.nelm, arma::fill::zeros),
      F(nc.passive_branch_data.nelm, arma::fill::zeros),
      T(nc.passive_branch_data.nelm, arma::fill::zeros),
      types(nc.bus_data.bus_types) {
  for (const NumericalCircuit& island : nc.islands(logger, true, false)) add(island, converters_as_setpoint);
}

void LinearNetwork::add(const NumericalCircuit& circuit, bool converters_as_setpoint) {
  const SimulationIndices indices = circuit.get_simulation_indices();
  const std::string& name = circuit.bus_data.names[0];
  if (indices.vd.is_empty()) return logger.add_error("No slack bus", name);
  if (indices.vd.n_elem > 1) logger.add_warning("More than one slack bus", name);
  const arma::uvec references = find_references(circuit, indices);
  arma::uvec is_free(circuit.bus_data.nbus, arma::fill::ones);
  is_free.elem(references).zeros();
  const arma::uvec free = arma::find(is_free);
  if (free.is_empty()) return logger.add_error("No PQ or PV buses", name);

  const PassiveBranchData& branches = circuit.passive_branch_data;
  const arma::vec susceptances = compute_linear_susceptances(branches, circuit.active_branch_data.tap_module);
  arma::sp_mat Bbus = compute_linear_admittances(susceptances, circuit.get_connectivity_matrices()).Bbus;
  if (circuit.vsc_data.nelm > 0) {
    check_sides(circuit);
    Bbus += converter_couplings(circuit, converters_as_setpoint);
  }
  // Nothing is stored before the factorisation succeeds. An island that returns early therefore
  // leaves no trace but its log entry.
  auto lu = std::make_unique<const SharedLu>(sp_submatrix(Bbus, free, free));
  if (!lu->is_regular()) {
    return logger.add_error("The DC power flow is singular: there are no flows for the island of", name);
  }

  const arma::uvec& buses = circuit.bus_data.original_idx;
  const arma::uvec& positions = branches.original_idx;
  b.elem(positions) = susceptances;
  // Island positions become positions of the circuit: with `buses` {4, 7, 9}, a branch from 0 to 2
  // gets F = 4 and T = 9.
  F.elem(positions) = buses.elem(to_positions(branches.F));
  T.elem(positions) = buses.elem(to_positions(branches.T));
  // The new island's index is the present size, so this has to come before `push_back`.
  island_of_bus.elem(buses).fill(static_cast<arma::sword>(islands.size()));
  for (std::size_t i = 0; i < buses.n_elem; ++i) types[buses[i]] = indices.types[i];
  islands.push_back({buses, buses.elem(references), buses.elem(free), std::move(lu)});
}

bool LinearNetwork::operator==(const LinearNetwork& other) const {
  // `std::ranges::equal` also takes vectors of different lengths, where Armadillo's `==` compares
  // element by element. Values have to agree exactly.
  return std::ranges::equal(island_of_bus, other.island_of_bus) && std::ranges::equal(b, other.b) &&
         std::ranges::equal(F, other.F) && std::ranges::equal(T, other.T) &&
         std::ranges::equal(islands, other.islands, [](const Island& a, const Island& b) {
           return std::ranges::equal(a.references, b.references);
         });
}

arma::mat LinearNetwork::angles(const arma::mat& P) const {
  if (P.n_rows != island_of_bus.n_elem) throw std::invalid_argument("Each bus needs one power");
  arma::mat angles(P.n_rows, P.n_cols, arma::fill::zeros);
  for (const Island& island : islands) {
    arma::mat powers = P.rows(island.free);
    // Without powers the angles stay zero, so a power in one island costs no solve in the others.
    // Rows of references are not read at all.
    if (!powers.is_zero()) angles.rows(island.free) = island.lu->solve(std::move(powers));
  }
  return angles;
}

arma::mat LinearNetwork::flows(const arma::mat& angles) const {
  arma::mat flows(b.n_elem, angles.n_cols);
  for (std::size_t column = 0; column < angles.n_cols; ++column) {
    const double* angle = angles.colptr(column);
    double* flow = flows.colptr(column);
    for (std::size_t k = 0; k < b.n_elem; ++k) flow[k] = b[k] * (angle[F[k]] - angle[T[k]]);
  }
  return flows;
}

arma::mat LinearNetwork::gradient(const arma::mat& weights) const {
  if (weights.n_rows != b.n_elem) throw std::invalid_argument("Each branch needs one weight");
  arma::mat gradient(island_of_bus.n_elem, weights.n_cols, arma::fill::zeros);
  for (std::size_t column = 0; column < weights.n_cols; ++column) {
    for (std::size_t k = 0; k < b.n_elem; ++k) {
      // A bus gathers the terms of all its branches. A weight of 1 on one branch with b = 10 gives
      // +10 at its F bus and -10 at its T bus.
      gradient(F[k], column) += b[k] * weights(k, column);
      gradient(T[k], column) -= b[k] * weights(k, column);
    }
  }
  return gradient;
}

}  // namespace zelk
