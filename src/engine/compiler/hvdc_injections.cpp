/*
 * Turns the state of each HVDC line into an `HvdcPassage` and sums what the active lines inject
 * into the buses at given angles. Inactive lines keep zeros in every result.
 */
#include <limits>

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/units.hpp"

namespace zelk {

HvdcPassage HvdcData::passage(std::size_t k) const {
  const bool is_free = control_mode.at(k) == HvdcControlType::type_0_free;
  // Only a free line follows the angles; for the others zero droop and endless reach leave `Pset`
  // as it is.
  return {.Pset = Pset(k),
          .droop = is_free ? angle_droop(k) / degree : 0.0,
          .reach = is_free ? rating_in_power_flow(rates(k)) : std::numeric_limits<double>::infinity(),
          .r = r(k),
          .V_f = Vnf(k) * Vset_f(k),
          .V_t = Vnt(k) * Vset_t(k)};
}

HvdcInjections compute_hvdc_injections(const HvdcData& hvdc, const arma::vec& Va, double Sbase) {
  const std::size_t n = hvdc.nelm;
  HvdcInjections result{arma::zeros(hvdc.nbus), arma::zeros(n), arma::zeros(n), arma::zeros(n), arma::zeros(n)};
  for (std::size_t i = 0; i < n; ++i) {
    if (hvdc.active(i) == 0) continue;
    const auto f = hvdc.F(i);
    const auto t = hvdc.T(i);
    const HvdcPassage line = hvdc.passage(i);
    const HvdcDraw draw = line.draw(line.power(Va(f) - Va(t)));
    if (hvdc.control_mode[i] == HvdcControlType::type_0_free) ++result.n_free;
    // A draw counts as negative injection. With P = 100 MW, r = 4 ohm, V = 200 kV and Sbase = 100,
    // the loss is 1 MW, `Pf` -1 and `Pt` 0.99.
    result.losses[i] = draw.loss() / Sbase;
    result.loading[i] = -draw.Pf / (hvdc.rates(i) + no_linear_rating);
    result.Pf[i] = -draw.Pf / Sbase;
    result.Pt[i] = -draw.Pt / Sbase;
    result.Pbus(f) += result.Pf[i];
    result.Pbus(t) += result.Pt[i];
  }
  return result;
}

}  // namespace zelk
