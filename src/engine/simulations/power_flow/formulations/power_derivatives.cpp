#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"

#include <vector>

namespace zelk {

namespace {

using Complex = std::complex<double>;
constexpr Complex j{0.0, 1.0};

/// Where each of n things stands in a selection; -1 where it does not.
std::vector<std::int64_t> positions(const arma::uvec& selection, std::size_t n) {
  std::vector<std::int64_t> position(n, -1);
  for (std::size_t i = 0; i < selection.n_elem; ++i) position.at(selection[i]) = static_cast<std::int64_t>(i);
  return position;
}

/// Collects entries whose row and column exist, and builds the matrix at once.
class Entries {
 public:
  explicit Entries(std::size_t capacity) {
    places_.reserve(2 * capacity);
    values_.reserve(capacity);
  }

  void add(std::int64_t row, std::int64_t column, Complex value) {
    if (row < 0 || column < 0) return;
    places_.push_back(static_cast<arma::uword>(row));
    places_.push_back(static_cast<arma::uword>(column));
    values_.push_back(value);
  }

  arma::sp_cx_mat matrix(std::size_t rows, std::size_t columns) const {
    if (values_.empty()) return arma::sp_cx_mat(rows, columns);
    const arma::umat places(places_.data(), 2, values_.size());
    return arma::sp_cx_mat(true, places, arma::cx_vec(values_), rows, columns);
  }

 private:
  std::vector<arma::uword> places_;
  std::vector<Complex> values_;
};

bool is_voltage(BranchVariable variable) {
  return variable == BranchVariable::angle || variable == BranchVariable::magnitude;
}

Complex by_tap(const BranchEndPower& power, BranchVariable variable) {
  return variable == BranchVariable::tap_module ? power.by_tap_module : power.by_tap_angle;
}

}  // namespace

BranchEndPower branch_end_power(const BranchPowerState& s, std::size_t k, BranchEnd end) {
  const bool is_from = end == BranchEnd::from;
  const arma::uword here = is_from ? s.F(k) : s.T(k);
  const arma::uword there = is_from ? s.T(k) : s.F(k);
  const Complex V = s.V(here);
  const Complex own = std::norm(V) * std::conj(is_from ? s.yff(k) : s.ytt(k));
  const Complex mutual = V * std::conj(s.V(there)) * std::conj(is_from ? s.yft(k) : s.ytf(k));
  return {.here = here,
          .there = there,
          .S = own + mutual,
          .by_angle_here = j * mutual,
          .by_magnitude_here = (2.0 * own + mutual) / std::abs(V),
          .by_magnitude_there = mutual / std::abs(s.V(there)),
          .by_tap_module = -(is_from ? 2.0 * own + mutual : mutual) / s.tap_module(k),
          .by_tap_angle = is_from ? -j * mutual : j * mutual};
}

// dS/dVm = diag(V) conj(Ybus diag(V/Vm)) + conj(diag(Ibus)) diag(V/Vm)
// dS/dVa = j diag(V) conj(diag(Ibus) - Ybus diag(V))
//
// Both are made of the powers V_i conj(Y_ij V_j) and V_i conj(I_i).
std::pair<arma::cx_vec, arma::cx_vec> bus_power_voltage_derivatives(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V,
                                                                    const arma::vec& Vm, const arma::cx_vec& S) {
  arma::cx_vec dS_dVa(Ybus.n_nonzero, arma::fill::none);
  arma::cx_vec dS_dVm(Ybus.n_nonzero, arma::fill::none);
  const auto turned = [](Complex s) { return Complex(-s.imag(), s.real()); };  // j s
  for (arma::uword column = 0; column < Ybus.n_cols; ++column) {
    const double per_Vm = Vm[column] > 0.0 ? 1.0 / Vm[column] : 1.0;
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) {
      const arma::uword row = Ybus.row_indices[k];
      Complex by_magnitude = plain_product(V[row], std::conj(plain_product(Ybus.values[k], V[column])));
      Complex by_angle = -turned(by_magnitude);
      if (row == column) {
        by_magnitude += S[row];
        by_angle += turned(S[row]);
      }
      dS_dVm[k] = by_magnitude * per_Vm;
      dS_dVa[k] = by_angle;
    }
  }
  return {std::move(dS_dVa), std::move(dS_dVm)};
}

arma::sp_cx_mat branch_power_derivatives(const BranchPowerState& s, BranchEnd end, BranchVariable variable,
                                         const arma::uvec& rows, const arma::uvec& columns, std::size_t n) {
  const auto column = positions(columns, n);
  Entries entries(2 * rows.n_elem);
  for (std::size_t i = 0; i < rows.n_elem; ++i) {
    const auto row = static_cast<std::int64_t>(i);
    const auto k = rows[i];
    const BranchEndPower power = branch_end_power(s, k, end);
    if (!is_voltage(variable)) {
      entries.add(row, column.at(k), by_tap(power, variable));
    } else if (variable == BranchVariable::angle) {
      entries.add(row, column.at(power.here), power.by_angle_here);
      entries.add(row, column.at(power.there), -power.by_angle_here);
    } else {
      entries.add(row, column.at(power.here), power.by_magnitude_here);
      entries.add(row, column.at(power.there), power.by_magnitude_there);
    }
  }
  return entries.matrix(rows.n_elem, columns.n_elem);
}

arma::sp_cx_mat bus_power_tap_derivatives(const BranchPowerState& s, BranchVariable variable, const arma::uvec& buses,
                                          const arma::uvec& branches, std::size_t n_bus) {
  const auto row = positions(buses, n_bus);
  Entries entries(2 * branches.n_elem);
  for (std::size_t i = 0; i < branches.n_elem; ++i) {
    const auto k = branches[i];
    const auto column = static_cast<std::int64_t>(i);
    entries.add(row.at(s.F(k)), column, by_tap(branch_end_power(s, k, BranchEnd::from), variable));
    entries.add(row.at(s.T(k)), column, by_tap(branch_end_power(s, k, BranchEnd::to), variable));
  }
  return entries.matrix(buses.n_elem, branches.n_elem);
}

}  // namespace zelk
