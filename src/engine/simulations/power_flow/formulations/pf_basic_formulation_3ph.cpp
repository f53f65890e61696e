/*
 * Evaluates the three-phase current balance and its derivatives for a Newton-type solver. The
 * voltages of all nodes are the state; x covers the free nodes alone, and voltages_at turns it
 * into a full voltage vector. From there compute_fx goes through currents_at and w_at to the
 * residual without touching the state. compute_J works at the state instead, so a solver has to
 * call set_x before it asks for the Jacobian of a new point.
 */
#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"

#include <array>

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;

/// The current that a load takes at the voltage d across it, with its derivatives by d and by conj(d).
struct LoadCurrent {
  Complex I;
  Complex by_d;
  Complex by_conj_d;
};

// With 1 / conj(d) = d / |d|², both parts of the current share the direction d / |d|. For S = 1, I
// = 0 and d = 0.5 the current is 2 and by_conj_d is -2 / 0.5 = -4.
LoadCurrent load_current(const PhaseLoad& load, Complex d) {
  constexpr double dead = 1e-12;  // per unit
  const double size = std::abs(d);
  // Without a voltage there is no direction to divide out, so the load takes nothing and has no
  // derivatives. The negated test also catches NaN.
  if (!(size > dead)) return {};
  const Complex direction = d / size;
  const Complex I_power = std::conj(load.S) / size;
  return {.I = (I_power + load.I) * direction,
          .by_d = load.I / (2.0 * size),
          .by_conj_d = -(I_power + load.I / 2.0) / size * direction * direction};
}

}  // namespace

PfBasicFormulation3Ph::PfBasicFormulation3Ph(const PhaseCircuit& circuit, const arma::cx_vec& V0)
    : circuit_(circuit), V_(V0), position_(V0.n_elem, -1) {
  // Nodes outside `free` keep -1, by which add_change recognises them.
  for (std::size_t i = 0; i < circuit.free.n_elem; ++i) position_[circuit.free[i]] = static_cast<arma::sword>(i);
  J_.restart(2 * circuit.free.n_elem, 2 * circuit.free.n_elem);
}

arma::vec PfBasicFormulation3Ph::get_x() const {
  const std::size_t n = circuit_.free.n_elem;
  arma::vec x(2 * n);
  for (std::size_t i = 0; i < n; ++i) {
    const arma::uword node = circuit_.free[i];
    const Complex V = V_[node];
    x[i] = circuit_.is_phase(node) ? std::arg(V) : V.real();
    x[n + i] = circuit_.is_phase(node) ? std::abs(V) : V.imag();
  }
  return x;
}

arma::cx_vec PfBasicFormulation3Ph::voltages_at(const arma::vec& x) const {
  const std::size_t n = circuit_.free.n_elem;
  // Starting from the state keeps the voltages of nodes that are not free, which x does not hold.
  arma::cx_vec V = V_;
  for (std::size_t i = 0; i < n; ++i) {
    const arma::uword node = circuit_.free[i];
    // A solver's step may make Vm negative. The product still gives a voltage then, turned by half
    // a circle, whereas std::polar is undefined for a negative size.
    V[node] = circuit_.is_phase(node) ? x[n + i] * Complex(std::cos(x[i]), std::sin(x[i])) : Complex(x[i], x[n + i]);
  }
  return V;
}

void PfBasicFormulation3Ph::set_x(const arma::vec& x) { V_ = voltages_at(x); }

arma::cx_vec PfBasicFormulation3Ph::currents_at(const arma::cx_vec& V) const {
  arma::cx_vec I = compute_currents(circuit_.Y, V);
  for (const PhaseLoad& load : circuit_.loads) {
    const Complex current = load_current(load, load.voltage_across(V)).I;
    // What enters a load at one end leaves it at the other, hence the opposite sign at `to`. Earth
    // has no equation.
    I[load.from] += current;
    if (load.to != no_position) I[load.to] -= current;
  }
  return I;
}

arma::cx_vec PfBasicFormulation3Ph::w_at(const arma::cx_vec& V) const {
  arma::cx_vec w(V.n_elem, arma::fill::ones);
  for (const auto node : circuit_.free) {
    if (circuit_.is_phase(node)) w[node] = V[node] / std::abs(V[node]);
  }
  return w;
}

arma::vec PfBasicFormulation3Ph::compute_fx(const arma::vec& x) const {
  const std::size_t n = circuit_.free.n_elem;
  const arma::cx_vec V = voltages_at(x);
  const arma::cx_vec I = currents_at(V);
  const arma::cx_vec w = w_at(V);
  arma::vec f(2 * n);
  for (std::size_t i = 0; i < n; ++i) {
    const arma::uword node = circuit_.free[i];
    // At a phase this is power divided by |V|: V = 0.5 and I = 2 give F = 2, though the power is
    // 1.
    const Complex F = plain_product(w[node], std::conj(I[node]));
    f[i] = F.real();
    f[n + i] = F.imag();
  }
  return f;
}

/// Adds what a change of V at the node `column` does to F at the node `row` through the current there:
/// dI = by_V dV + by_conj_V conj(dV).
void PfBasicFormulation3Ph::add_derivative(arma::uword row, arma::uword column, Complex by_V, Complex by_conj_V) {
  // F holds conj(I), so dF = w conj(dI), and conjugating dI swaps the two factors: the one of
  // conj(dV) now goes with dV.
  add_change(row, column, plain_product(w_[row], std::conj(by_conj_V)), plain_product(w_[row], std::conj(by_V)));
}

/// dF = by_V dV + by_conj_V conj(dV)
void PfBasicFormulation3Ph::add_change(arma::uword row, arma::uword column, Complex by_V, Complex by_conj_V) {
  const arma::sword i = position_[row];
  const arma::sword k = position_[column];
  // Fixed nodes have neither equation nor unknown, so callers may pass any pair of nodes.
  if (i < 0 || k < 0) return;
  const auto n = static_cast<arma::sword>(circuit_.free.n_elem);
  const Complex V = V_[column];
  // The changes of V by the two unknowns of the column: jV by the angle and V / |V| by the size at
  // a phase, 1 and j elsewhere. For V = 0.6 + 0.8j they are -0.8 + 0.6j and 0.6 + 0.8j.
  const std::array<Complex, 2> dV = circuit_.is_phase(column) ? std::array{Complex(-V.imag(), V.real()), w_[column]}
                                                              : std::array{Complex(1.0), Complex(0.0, 1.0)};
  for (const arma::sword half : {0, 1}) {
    const Complex dF = plain_product(by_V, dV[half]) + plain_product(by_conj_V, std::conj(dV[half]));
    J_.add(i, half * n + k, dF.real());
    J_.add(n + i, half * n + k, dF.imag());
  }
}

const arma::sp_mat& PfBasicFormulation3Ph::compute_J() {
  const arma::cx_vec I = currents_at(V_);
  // Has to come before the first add_derivative, which reads w_ for the rows and, through
  // add_change, for the columns.
  w_ = w_at(V_);
  J_.begin();
  // Which places are added, and in what order, depends on the circuit alone and not on the
  // voltages; this holds for the loops below as well.
  for (arma::uword column = 0; column < circuit_.Y.n_cols; ++column) {
    for (auto entry = circuit_.Y.col_ptrs[column]; entry < circuit_.Y.col_ptrs[column + 1]; ++entry) {
      add_derivative(circuit_.Y.row_indices[entry], column, circuit_.Y.values[entry], 0.0);
    }
  }
  for (const PhaseLoad& load : circuit_.loads) {
    const LoadCurrent current = load_current(load, load.voltage_across(V_));
    add_derivative(load.from, load.from, current.by_d, current.by_conj_d);
    if (load.to == no_position) continue;
    // The voltage across the load is V[from] - V[to], so each derivative by V[to] changes sign; in
    // the row of `to` the current does too, and the last of the four is positive again.
    add_derivative(load.from, load.to, -current.by_d, -current.by_conj_d);
    add_derivative(load.to, load.from, -current.by_d, -current.by_conj_d);
    add_derivative(load.to, load.to, current.by_d, current.by_conj_d);
  }
  // dF = dw conj(I) beside it
  for (const auto node : circuit_.free) {
    if (!circuit_.is_phase(node)) continue;
    // From w = V / |V| follows dw = (dV - w² conj(dV)) / (2 |V|). A change of size alone, dV = w,
    // cancels out, as it does not turn w. The whole term vanishes where the currents balance.
    const Complex by_V = std::conj(I[node]) / (2.0 * std::abs(V_[node]));
    add_change(node, node, by_V, -by_V * w_[node] * w_[node]);
  }
  return J_.end();
}

namespace {

std::vector<std::string> node_names(const PhaseCircuit& circuit, std::array<const char*, 2> of_phases,
                                    std::array<const char*, 2> of_stars) {
  std::vector<std::string> names;
  // The halves form the outer loop because x and f hold the first part of all free nodes before
  // the second part of any.
  for (const std::size_t half : {0, 1}) {
    for (const auto node : circuit.free) {
      names.push_back((circuit.is_phase(node) ? of_phases : of_stars)[half] + std::to_string(node));
    }
  }
  return names;
}

}  // namespace

std::vector<std::string> PfBasicFormulation3Ph::x_names() const {
  return node_names(circuit_, {"dVa_", "dVm_"}, {"dVr_", "dVi_"});
}

std::vector<std::string> PfBasicFormulation3Ph::fx_names() const {
  return node_names(circuit_, {"dP_", "dQ_"}, {"dIr_", "dIi_"});
}

}  // namespace zelk
