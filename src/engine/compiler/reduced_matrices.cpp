/*
 * Assembles the bus and branch matrices of methods that simplify the network: series admittances
 * alone, the two matrices of the fast-decoupled method, and the linear power flow. Each starts
 * from the incidence of the branches in service, which `ends` turns back into one bus position per
 * branch end. For the linear method the susceptances are computed first and handed to the
 * assembly, and the solver then cuts the result into the parts for unknown and known angles.
 */
#include "engine/compiler/reduced_matrices.hpp"

#include <cmath>
#include <utility>

#include "engine/compiler/admittance.hpp"
#include "engine/devices/branch.hpp"
#include "utils/sparse_selection.hpp"

namespace zelk {

ConnectivityMatrices::ConnectivityMatrices(const arma::SpMat<std::int32_t>& Cf0, const arma::SpMat<std::int32_t>& Ct0,
                                           const Flags& branch_active) {
  const arma::uword n = branch_active.n_elem;
  // Serves as the column pointers of a diagonal matrix, and without its last element as the row
  // indices. For 3 branches these are 0 1 2 3 and 0 1 2, so each column holds one value, on the
  // diagonal. Multiplying by it from the left scales each branch row by 1 or 0.
  const arma::uvec columns = arma::regspace<arma::uvec>(0, n);
  arma::uvec rows = columns;
  rows.resize(n);
  const arma::SpMat<std::int32_t> D(rows, columns, branch_active, n, n);
  Cf = D * Cf0;
  Ct = D * Ct0;
}

// Relies on a row having at most one entry, whose column is the bus. Rows without an entry keep
// `no_position`.
BranchEnds ConnectivityMatrices::ends() const {
  const auto end_of_rows = [](const arma::SpMat<std::int32_t>& C) {
    arma::uvec bus(C.n_rows);
    bus.fill(no_position);
    for (auto entry = C.begin(); entry != C.end(); ++entry) bus[entry.row()] = entry.col();
    return bus;
  };
  return {end_of_rows(Cf), end_of_rows(Ct)};
}

SeriesAdmittanceMatrices compute_series_admittances(const PassiveBranchData& branches, const ActiveBranchData& taps,
                                                    const ConnectivityMatrices& conn, const arma::cx_vec& Yshunt_bus) {
  const BranchEnds ends = conn.ends();
  std::vector<PiModel> series(branches.nelm);
  SeriesAdmittanceMatrices result{.Yseries = {}, .Yshunt = Yshunt_bus};
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    // A branch without both ends has no bus to take its shunts, and its position could not serve
    // as an index below.
    if (!ends.connected(k)) continue;
    series[k] = pi_model(branches, taps, k);
    // Takes the shunt out of the branch model and leaves zero there, so that it counts in `Yshunt`
    // and not a second time in `Yseries`.
    result.Yshunt(ends.F[k]) += std::exchange(series[k].ysh_f, 0.0);
    result.Yshunt(ends.T[k]) += std::exchange(series[k].ysh_t, 0.0);
  }
  result.Yseries = AdmittanceMatrices(ends, std::move(series), arma::cx_vec(conn.Cf.n_cols, arma::fill::zeros)).Ybus;
  return result;
}

FastDecoupledAdmittanceMatrices compute_fast_decoupled_admittances(const PassiveBranchData& branches,
                                                                   const ActiveBranchData& taps,
                                                                   const ConnectivityMatrices& conn) {
  const BranchEnds ends = conn.ends();
  const arma::uword nbus = conn.Cf.n_cols;
  const arma::vec& m = taps.tap_module;
  const arma::vec& vf = branches.virtual_tap_f;
  const arma::vec& vt = branches.virtual_tap_t;
  // The tiny addition keeps a branch with X = 0 from dividing by zero.
  const arma::vec b1 = 1.0 / (branches.X + tiny_impedance);
  arma::vec b2 = b1;
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    const PiModel branch = pi_model(branches, taps, k);
    b2[k] += (branch.ysh_f + branch.ysh_t).imag();
  }
  // B1 ignores all taps, while B2 includes them. With X = 0.1, m = 1.25, virtual taps of 1 and no
  // shunts, B1 gets 10 and -10. B2 gets 10 / 1.5625 = 6.4 at the from end, -8 between the ends and
  // 10 at the to end.
  const arma::vec across = -b1 / (m % vf % vt);
  return {.B1 = build_bus_matrix<double>(nbus, ends, b1, -b1, -b1, b1),
          .B2 = build_bus_matrix<double>(nbus, ends, b2 / (vf % vf % m % m), across, across, b2 / (vt % vt))};
}

arma::vec compute_linear_susceptances(const PassiveBranchData& branches, const arma::vec& tap_module) {
  constexpr double smallest = 1e-6;
  arma::vec b(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    const double x = branches.dc(k) ? branches.R(k) : tap_module(k) * branches.X(k);
    // The sign survives the replacement: x = -1e-8 becomes -1e-6 and gives -1e6, while x = 0 gives
    // 1e6.
    b[k] = 1.0 / (std::abs(x) < smallest ? std::copysign(smallest, x) : x);
  }
  return b;
}

// A branch carries b times the difference of its end angles: b = 10 with 0.03 and 0.01 rad gives
// 0.2.
LinearAdmittanceMatrices compute_linear_admittances(const arma::vec& b, const ConnectivityMatrices& conn) {
  const BranchEnds ends = conn.ends();
  const arma::uword nbus = conn.Cf.n_cols;
  return {.Bbus = build_bus_matrix<double>(nbus, ends, b, -b, -b, b),
          .Bf = build_branch_matrix<double>(nbus, ends, b, -b)};
}

arma::sp_mat LinearAdmittanceMatrices::get_Bred(const arma::uvec& pqpv) const { return sp_submatrix(Bbus, pqpv, pqpv); }

// Has the same rows as `get_Bred`, so that the known angles at `vd` can move to the other side:
// Bred · angles(pqpv) = P(pqpv) - Bslack · angles(vd).
arma::sp_mat LinearAdmittanceMatrices::get_Bslack(const arma::uvec& pqpv, const arma::uvec& vd) const {
  return sp_submatrix(Bbus, pqpv, vd);
}

}  // namespace zelk
