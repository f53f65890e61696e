// What HVDC lines do to the grid. P enters at one end, and what is left after the losses leaves at the other:
//
//   P    = Pset, or Pset + angle_droop (Va_f - Va_t) within the rating of the line
//   loss = r I²,   I = P / (Vn Vset) of the end where P enters
//
// Usual term for a power that follows the angles: AC line emulation.

#include <algorithm>

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/units.hpp"

namespace zelk {

HvdcInjections compute_hvdc_injections(const HvdcData& hvdc, const arma::vec& Va, double Sbase) {
  const std::size_t n = hvdc.nelm;
  HvdcInjections result{arma::zeros(hvdc.nbus), arma::zeros(n), arma::zeros(n), arma::zeros(n), arma::zeros(n)};
  for (std::size_t i = 0; i < n; ++i) {
    if (hvdc.active(i) == 0) continue;
    const auto f = hvdc.F(i);
    const auto t = hvdc.T(i);
    double P = hvdc.Pset(i);
    if (hvdc.control_mode.at(i) == HvdcControlType::type_0_free) {
      P += hvdc.angle_droop(i) * (Va(f) - Va(t)) / degree;
      const double rating = rating_in_power_flow(hvdc.rates(i));
      P = std::clamp(P, -rating, rating);
      ++result.n_free;
    }
    if (P != 0.0) {  // also a NaN, which must not pass for 0
      const double I = P / (P > 0.0 ? hvdc.Vnf(i) * hvdc.Vset_f(i) : hvdc.Vnt(i) * hvdc.Vset_t(i));
      const double loss = hvdc.r(i) * I * I;
      result.losses[i] = loss;
      result.Pf[i] = P > 0.0 ? -P : -P - loss;
      result.Pt[i] = P > 0.0 ? P - loss : P;
    }
    result.loading[i] = result.Pf[i] / (hvdc.rates(i) + 1e-20);
    result.Pbus(f) += result.Pf[i] / Sbase;
    result.Pbus(t) += result.Pt[i] / Sbase;
  }
  result.Pf /= Sbase;
  result.Pt /= Sbase;
  result.losses /= Sbase;
  return result;
}

}  // namespace zelk
