/*
 * Checks that an angle-driven HVDC flow is held at the rating, that losses come off the receiving
 * end, and that an undefined set point stays undefined.
 */
#include <doctest/doctest.h>

#include "engine/compiler/branch_data.hpp"

using namespace zelk;

TEST_CASE("an HVDC line that follows the angles stops at its rating") {
  HvdcData hvdc(2, 2);
  hvdc.set_bus_from_to(0, 0, 1);
  hvdc.set_bus_from_to(1, 0, 1);
  hvdc.control_mode[0] = HvdcControlType::type_0_free;
  hvdc.angle_droop[0] = 1.0;
  hvdc.rates.fill(10.0);
  hvdc.r.fill(2.0);
  hvdc.Vnf.fill(5.0);
  hvdc.Vset_f.fill(1.0);
  const HvdcInjections result = compute_hvdc_injections(hvdc, {1.0, 0.0}, 100.0);
  CHECK(result.n_free == 1);
  CHECK(result.Pf[0] == doctest::Approx(-0.10));
  CHECK(result.losses[0] == doctest::Approx(0.08));  // 2 · (10 / 5)² MW
  // The receiving bus gets what was sent less the losses, 0.10 - 0.08; the second line has no set
  // point and adds nothing.
  CHECK(result.Pbus[1] == doctest::Approx(0.02));
  CHECK(result.loading[1] == 0.0);

  hvdc.Pset[1] = std::numeric_limits<double>::quiet_NaN();
  CHECK(std::isnan(compute_hvdc_injections(hvdc, {1.0, 0.0}, 100.0).Pf[1]));
}
