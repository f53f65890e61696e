/*
 * Builds small circuits by hand and compares the matrices derived from them with values worked out
 * on paper or with a fresh build. Most cases start from one line and one transformer in series,
 * change a few columns, and ask the circuit for its matrices again. The cases on updating and
 * patching instead keep a set of matrices and bring it up to date in place, with the rebuilt set
 * as the reference.
 */
#include <doctest/doctest.h>

#include "engine/compiler/numerical_circuit.hpp"
#include "utils/sparse_selection.hpp"

using namespace zelk;
using std::complex;

namespace {

constexpr complex<double> j{0.0, 1.0};

// `T` is deduced from the sparse argument alone; `type_identity_t` keeps the second one out of
// deduction, so callers can pass a bare braced list. The tolerance is of the real type under `T`,
// because a complex tolerance has no order to compare by.
template <typename T>
void check_equal(const arma::SpMat<T>& sparse, const std::type_identity_t<arma::Mat<T>>& expected) {
  const arma::Mat<T> actual(sparse);
  INFO(actual);
  CHECK(arma::approx_equal(actual, expected, "absdiff", typename arma::Mat<T>::pod_type(1e-9)));
}

/// Buses 0 - 1 - 2: a line with charging, then a transformer with a tap of 1.05 and 30 degrees; 20 MVAr at bus 2.
NumericalCircuit line_and_transformer() {
  NumericalCircuit circuit({.nbus = 3, .nbr = 2, .nshunt = 1});
  auto& branches = circuit.passive_branch_data;
  branches.set_bus_from_to(0, 0, 1);
  branches.set_bus_from_to(1, 1, 2);
  branches.R = {0.03, 0.0};
  branches.X = {0.04, 0.1};
  branches.B = {0.2, 0.0};
  circuit.active_branch_data.tap_module[1] = 1.05;
  circuit.active_branch_data.tap_angle[1] = arma::datum::pi / 6.0;
  circuit.shunt_data.bus_idx[0] = 2;
  circuit.shunt_data.active[0] = 1;
  circuit.shunt_data.Y[0] = {0.0, 20.0};
  return circuit;
}

// Yf and Yt have to be asked for with add_branch_matrices, so tests that read them go through here
// or make that call themselves.
AdmittanceMatrices all_matrices(const NumericalCircuit& circuit) {
  AdmittanceMatrices matrices = circuit.get_admittance_matrices();
  matrices.add_branch_matrices();
  return matrices;
}

}  // namespace

TEST_CASE("the matrices take the values of another step") {
  NumericalCircuit circuit = line_and_transformer();
  AdmittanceMatrices matrices;
  for (int step = 0; step < 4; ++step) {
    circuit.shunt_data.Y = {complex<double>(0.0, 10.0 * step)};
    circuit.active_branch_data.tap_module[1] = 1.0 + 0.01 * step;
    circuit.passive_branch_data.active[0] = step != 2;
    if (step == 3) circuit.passive_branch_data.T[1] = 0;  // and bus 2 keeps its shunt alone
    const AdmittanceMatrices expected = circuit.get_admittance_matrices();
    const bool is_updated =
        matrices.update({expected.F, expected.T}, circuit.get_branch_models(), circuit.get_yshunt_bus_pu());
    // Steps 1 and 2 change only values, and switching a branch off counts as such. Step 0 starts
    // from empty matrices and step 3 moves a branch end, so update declines and the full build has
    // to be taken over.
    CHECK(is_updated == (step == 1 || step == 2));
    if (!is_updated) matrices = expected;
    check_equal(matrices.Ybus, arma::cx_mat(expected.Ybus));
    CHECK(arma::all(matrices.yft == expected.yft));
    CHECK(arma::all(matrices.ytt == expected.ytt));
    CHECK(arma::all(matrices.Yshunt_bus == expected.Yshunt_bus));
  }
}

TEST_CASE("the bus admittance matrix of a line, a transformer and a shunt") {
  const complex<double> line(12.0, -16.0);  // 1 / (0.03 + 0.04j)
  // Half of the line's B of 0.2 sits at either end.
  const complex<double> charging = 0.1 * j;
  const complex<double> transformer = -10.0 * j;
  const complex<double> tap = std::polar(1.05, arma::datum::pi / 6.0);
  // The tap is on the from side: that diagonal term is divided by 1.05², while the two mutual
  // terms are divided by the conjugate and by the tap itself. With a phase shift the matrix is
  // therefore not symmetric. The 20 MVAr shunt adds 0.2 per unit at bus 2.
  const arma::cx_mat expected{
      {line + charging, -line, 0.0},
      {-line, line + charging + transformer / (1.05 * 1.05), -transformer / std::conj(tap)},
      {0.0, -transformer / tap, transformer + 0.2 * j},
  };
  const AdmittanceMatrices adm = all_matrices(line_and_transformer());
  check_equal(adm.Ybus, expected);
  // The shunt belongs to a bus and not to a branch, so 0.2j is missing from these rows.
  check_equal(adm.Yf,
              {{line + charging, -line, 0.0}, {0.0, transformer / (1.05 * 1.05), -transformer / std::conj(tap)}});
  check_equal(adm.Yt, {{-line, line + charging, 0.0}, {0.0, -transformer / tap, transformer}});
}

TEST_CASE("new taps are patched into the matrices") {
  NumericalCircuit circuit = line_and_transformer();
  circuit.passive_branch_data.set_bus_from_to(0, 2, 1);  // now parallel to the transformer, the other way round
  AdmittanceMatrices adm = circuit.get_admittance_matrices();
  circuit.active_branch_data.tap_module[1] = 0.9;
  circuit.active_branch_data.tap_angle[1] = -0.2;
  // Both branches add to the same cells of Ybus, so the patch may replace only the share of branch
  // 1. The circuit was given the same taps above, which makes a rebuild the right answer to
  // compare with.
  adm.modify_taps({1}, {0.9}, {-0.2});
  adm.add_branch_matrices();
  const AdmittanceMatrices rebuilt = all_matrices(circuit);
  check_equal(adm.Ybus, arma::cx_mat(rebuilt.Ybus));
  check_equal(adm.Yf, arma::cx_mat(rebuilt.Yf));
  check_equal(adm.Yt, arma::cx_mat(rebuilt.Yt));
  // Branch 2 is past the end of two branches; the call after it has fewer modules than branches.
  CHECK_THROWS_AS(adm.modify_taps({2}, {1.0}, {0.0}), std::out_of_range);
  CHECK_THROWS_AS(adm.modify_taps({1}, {}, {0.0}), std::invalid_argument);
}

TEST_CASE("a branch keeps its place in the admittance matrix when its values cancel out") {
  NumericalCircuit circuit({.nbus = 3, .nbr = 2});
  auto& branches = circuit.passive_branch_data;
  branches.set_bus_from_to(0, 0, 1);
  branches.set_bus_from_to(1, 0, 1);
  branches.X = {0.1, -0.1};  // a line and its series capacitor, as large
  AdmittanceMatrices adm = circuit.get_admittance_matrices();
  // The admittances -10j and 10j sum to zero, yet the four cells must stay stored, or a later
  // patch would have no place to write to.
  CHECK(adm.Ybus.n_nonzero == 4);
  adm.modify_taps({0}, {0.5}, {0.0});
  // With a tap of 0.5 the first branch gives -10j / 0.25 = -40j at bus 0 and 20j between the
  // buses; the second adds 10j and -10j. At bus 1 the two still cancel.
  check_equal(adm.Ybus, {{-30.0 * j, 10.0 * j, 0.0}, {10.0 * j, 0.0, 0.0}, {0.0, 0.0, 0.0}});
}

TEST_CASE("branches that cannot conduct admit nothing") {
  NumericalCircuit circuit = line_and_transformer();
  const auto admits = [&](std::size_t k) {
    const AdmittanceMatrices adm = circuit.get_admittance_matrices();
    return adm.yff[k] != 0.0 || adm.ytt[k] != 0.0;
  };
  // doctest runs the body again for each subcase, so each one starts from a conducting transformer
  // and breaks a single condition. The lambda holds the circuit by reference and sees that change.
  CHECK(admits(1));
  SUBCASE("out of service") { circuit.passive_branch_data.active[1] = 0; }
  SUBCASE("at a bus out of service") { circuit.bus_data.active[2] = 0; }
  SUBCASE("a closed switch") {
    circuit.passive_branch_data.T[1] = 1;
    circuit.passive_branch_data.reducible[1] = true;
  }
  SUBCASE("without a bus") { circuit.passive_branch_data.F[1] = -1; }
  CHECK(!admits(1));
  CHECK(circuit.get_connectivity_matrices().Cf.n_nonzero == 1);
}

TEST_CASE("reduced network matrices") {
  NumericalCircuit circuit = line_and_transformer();
  const ConnectivityMatrices conn = circuit.get_connectivity_matrices();
  check_equal(conn.Cf, {{1, 0, 0}, {0, 1, 0}});
  check_equal(conn.Ct, {{0, 1, 0}, {0, 0, 1}});

  const LinearAdmittanceMatrices linear = compute_linear_admittances({25.0, 5.0}, conn);
  check_equal(linear.Bf, {{25, -25, 0}, {0, 5, -5}});
  check_equal(linear.Bbus, {{25, -25, 0}, {-25, 30, -5}, {0, -5, 5}});
  // Rows and columns come in the order asked for, here bus 2 before bus 1.
  check_equal(linear.get_Bred({2, 1}), {{5, -5}, {-5, 30}});
  check_equal(linear.get_Bslack({1, 2}, {0}), arma::vec{-25, 0});

  circuit.active_branch_data.tap_module = {1.0, 2.0};
  const FastDecoupledAdmittanceMatrices decoupled = circuit.get_fast_decoupled_admittances();
  // B1 uses 1 / X alone, 25 and 10, and ignores the tap of 2. B2 applies the module, 10 / 4 = 2.5
  // on the from side and 10 / 2 = 5 between the buses, but not the angle, which is still 30
  // degrees here.
  check_equal(decoupled.B1, {{25, -25, 0}, {-25, 35, -10}, {0, -10, 10}});
  check_equal(decoupled.B2, {{25.2, -25, 0}, {-25, 25.2 + 2.5, -5}, {0, -5, 10}});

  circuit.active_branch_data.tap_angle.zeros();
  const SeriesAdmittanceMatrices series = circuit.get_series_admittances(conn);
  const complex<double> line(12.0, -16.0);
  // Charging and shunts are kept apart in Yshunt, so each row of the series part would sum to zero
  // but for the tap of 2.
  check_equal(series.Yseries, {{line, -line, 0.0}, {-line, line - 2.5 * j, 5.0 * j}, {0.0, 5.0 * j, -10.0 * j}});
  CHECK(arma::approx_equal(series.Yshunt, arma::cx_vec{0.1 * j, 0.1 * j, 0.2 * j}, "absdiff", 1e-12));
}

TEST_CASE("the linear susceptance of a branch is finite, whatever its impedance") {
  PassiveBranchData branches(5, 2);
  branches.X = {0.1, -0.1, 0.0, 1e-20, 0.0};
  branches.R = {0.0, 0.0, 0.01, 0.01, 0.05};
  branches.dc[4] = 1;
  // A tap of 2 halves the first value to 1 / (0.1 · 2) = 5, and a negative reactance keeps its
  // sign. A reactance of zero or nearly so acts as 1e-6, which gives 1e6, while the DC branch uses
  // 1 / R = 20.
  const arma::vec b = compute_linear_susceptances(branches, {2.0, 1.0, 1.0, 1.0, 1.0});
  CHECK(arma::approx_equal(b, arma::vec{5.0, -10.0, 1e6, 1e6, 20.0}, "reldiff", 1e-12));
}

TEST_CASE("selections of a matrix have their rows in order") {
  const arma::sp_mat A(arma::mat{{1, 0, 2}, {0, 3, 4}, {5, 6, 0}});
  const arma::sp_mat selection = sp_submatrix(A, {2, 0}, {0, 2});
  CHECK(arma::approx_equal(arma::mat(selection), arma::mat{{5, 0}, {1, 2}}, "absdiff", 0.0));
  // Row 2 of A becomes row 0 of the selection. Copying the column in A's order would store the 1
  // before the 5, and Armadillo needs ascending row indices within a column.
  CHECK(selection.row_indices[0] == 0);
  CHECK(sp_submatrix(A, {}, {}).n_elem == 0);
  CHECK_THROWS_AS(sp_submatrix(A, {3}, {0}), std::out_of_range);
  CHECK_THROWS_AS(sp_submatrix(A, {0}, {3}), std::out_of_range);
}
