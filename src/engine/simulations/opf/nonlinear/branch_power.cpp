/*
 * Computes the complex powers into both ends of a branch, with their first and second derivatives
 * by its two angles, two voltage magnitudes, tap gain and tau. A BranchPower holds the four terms
 * of these powers and the reciprocals of the variables. The slopes and the curvature come from
 * these and from constant factors alone, so one BranchPower serves both, but a new one is needed
 * once a voltage or the tap changes.
 */
#include "engine/simulations/opf/nonlinear/branch_power.hpp"

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;

constexpr PerBranchVariable<Complex> factors_a{0.0, 0.0, 2.0, 0.0, 2.0, 0.0};
constexpr PerBranchVariable<Complex> factors_b{j, -j, 1.0, 1.0, 1.0, -j};
constexpr PerBranchVariable<Complex> factors_c{0.0, 0.0, 0.0, 2.0, 0.0, 0.0};
constexpr PerBranchVariable<Complex> factors_e{-j, j, 1.0, 1.0, 1.0, j};

constexpr PerBranchVariable<double> curvatures_a{0.0, 0.0, 2.0, 0.0, 2.0, 0.0};
constexpr PerBranchVariable<double> curvatures_b{-1.0, -1.0, 0.0, 0.0, 0.0, -1.0};
constexpr PerBranchVariable<double> curvatures_c{0.0, 0.0, 0.0, 2.0, 0.0, 0.0};
constexpr PerBranchVariable<double> curvatures_e = curvatures_b;

/// What one term adds to the second derivatives by u and v.
constexpr Complex second_factor(const PerBranchVariable<Complex>& factors, const PerBranchVariable<double>& curvatures,
                                std::size_t u, std::size_t v) {
  // On the diagonal a squared factor would be wrong: b is linear in Vm_f, so its factor 1 goes
  // with the curvature 0. Elsewhere the factors multiply: for a, by Vm_f and u, 2 · 2 = 4, as for
  // Vm_f² u².
  return u == v ? Complex(curvatures[u]) : plain_product(factors[u], factors[v]);
}

/// The real part of (a, b, c, e) times these numbers, which are real or imaginary each.
struct SecondFactors {
  double a;
  double b_real;
  double b_imag;
  double c;
  double e_real;
  double e_imag;
};

constexpr auto second_factors = [] {
  PerBranchVariable<PerBranchVariable<SecondFactors>> table{};
  for (std::size_t u = 0; u < n_branch_variables; ++u) {
    for (std::size_t v = u; v < n_branch_variables; ++v) {
      const Complex b = second_factor(factors_b, curvatures_b, u, v);
      const Complex e = second_factor(factors_e, curvatures_e, u, v);
      table[u][v] = {second_factor(factors_a, curvatures_a, u, v).real(), b.real(), b.imag(),
                     second_factor(factors_c, curvatures_c, u, v).real(), e.real(), e.imag()};
    }
  }
  return table;
}();

}  // namespace

// y must already contain the tap, as the derivatives by u take y.ff to grow with u², and y.ft and
// y.tf with u.
BranchPower::BranchPower(const TwoPort& y, Complex V_f, Complex V_t, double Vm_f, double Vm_t, double u)
    : a(Vm_f * Vm_f * std::conj(y.ff)),
      c(Vm_t * Vm_t * std::conj(y.tt)),
      per_unit_of{1.0, 1.0, 1.0 / Vm_f, 1.0 / Vm_t, 1.0 / u, 1.0} {
  const Complex across = plain_product(V_f, std::conj(V_t));
  b = plain_product(across, std::conj(y.ft));
  e = plain_product(std::conj(across), std::conj(y.tf));
}

BranchSlopes branch_slopes(const BranchPower& power) {
  BranchSlopes slopes;
  for (std::size_t u = 0; u < n_branch_variables; ++u) {
    const double scale = power.per_unit_of[u];
    // By Vm_f, for example, this gives (2a + b) / Vm_f.
    slopes.Sf[u] = scale * (factors_a[u].real() * power.a + plain_product(factors_b[u], power.b));
    slopes.St[u] = scale * (factors_c[u].real() * power.c + plain_product(factors_e[u], power.e));
  }
  return slopes;
}

PerBranchVariable<PerBranchVariable<double>> branch_curvature(const BranchPower& power, Complex w_f, Complex w_t) {
  // The factors of a and c are real, so the imaginary parts of these weighted terms cannot reach
  // the sum.
  const double a = plain_product(std::conj(w_f), power.a).real();
  const double c = plain_product(std::conj(w_t), power.c).real();
  const Complex b = plain_product(std::conj(w_f), power.b);
  const Complex e = plain_product(std::conj(w_t), power.e);
  PerBranchVariable<PerBranchVariable<double>> curvature;
  for (std::size_t u = 0; u < n_branch_variables; ++u) {
    for (std::size_t v = u; v < n_branch_variables; ++v) {
      const SecondFactors& by = second_factors[u][v];
      // The real part of factor · b is Re · Re - Im · Im, hence the minus signs.
      const double sum = by.a * a + by.b_real * b.real() - by.b_imag * b.imag() + by.c * c + by.e_real * e.real() -
                         by.e_imag * e.imag();
      curvature[u][v] = power.per_unit_of[u] * power.per_unit_of[v] * sum;
    }
  }
  return curvature;
}

}  // namespace zelk
