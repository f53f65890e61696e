/*
 * Checks the values that loads, shunts and other injections derive from their constructor
 * arguments. Shunts are followed from sequence values to a phase matrix, and switched shunts from
 * their steps to susceptance limits. Loads show which arguments reach which profile, and a last
 * case builds each kind with defaults and reads its device type. The cases share no state.
 */
#include <doctest/doctest.h>

#include "engine/devices/fluid.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"

namespace zelk {

TEST_CASE("The phases of a shunt follow its sequence values at the first step") {
  // Compares the whole 4 by 4 matrix: row and column 0 must be zero, the rest of the diagonal
  // holds the self value and the remaining entries the mutual one.
  const auto check = [](const Shunt& shunt, std::complex<double> self, std::complex<double> mutual) {
    const auto Y = shunt.phase_admittance().Y;
    for (int i = 0; i < 4; ++i) {
      for (int k = 0; k < 4; ++k) {
        const std::complex<double> expected = i == 0 || k == 0 ? 0.0 : i == k ? self : mutual;
        CHECK(std::abs(Y[i][k] - expected) < 1e-12);
      }
    }
  };
  Shunt shunt({.nt = 2, .G = 3.0, .B = 6.0});
  // With no zero sequence values given, the self value is 2/3 and the mutual one -1/3 of G + jB: 3
  // + 6j gives 2 + 4j and -1 - 2j.
  check(shunt, {2.0, 4.0}, {-1.0, -2.0});
  // Neither a change at step 1 nor the phase value Ga may show, since the matrix is built from the
  // sequence values of step 0.
  shunt.G.set(1, 50.0);
  shunt.Ga.fill(1.0);
  check(shunt, {2.0, 4.0}, {-1.0, -2.0});
  // G is now 9 at step 0 as well, so only the real parts move: 6 and -3.
  shunt.G.fill(9.0);
  check(shunt, {6.0, 4.0}, {-3.0, -2.0});
}

TEST_CASE("A switched shunt without limits ranges over its steps, capacitor or reactor") {
  struct Case {
    int steps;
    double b_per_step, bmin, bmax;
  };
  // Three steps of 10 range from 10 to 30. For a reactor the full bank is the lower limit, -30,
  // and a single step the upper. Without steps the limits are the wide defaults.
  for (const Case& c : {Case{3, 10.0, 10.0, 30.0}, Case{3, -10.0, -30.0, -10.0}, Case{0, 10.0, -9999.0, 9999.0}}) {
    const ControllableShunt shunt({.number_of_steps = c.steps, .b_per_step = c.b_per_step});
    CHECK(shunt.get_bmin() == c.bmin);
    CHECK(shunt.get_bmax() == c.bmax);
  }
  // A limit that is given stays, and only the other is derived: 2 steps of 10 make 20. The
  // conductances add up step by step, to 0.5 and 1.0.
  ControllableShunt shunt({.number_of_steps = 2, .g_per_step = 0.5, .b_per_step = 10.0, .bmin = -5.0});
  CHECK(shunt.g_steps == std::vector{0.5, 1.0});
  CHECK(shunt.get_bmin() == -5.0);
  CHECK(shunt.get_bmax() == 20.0);
}

TEST_CASE("The phase powers of a load are its own") {
  // The total of 4.0 is not split over the phases, nor does p3 add to it.
  const Load load({.nt = 3, .P = 4.0, .p3 = 1.5});
  CHECK(load.P3.to_list() == std::vector(3, 1.5));
  CHECK(load.P.to_list() == std::vector(3, 4.0));
  CHECK(load.P1.get(0) == 0.0);
  // P is stored densely even when constant, while P3 stays sparse.
  CHECK_FALSE(load.P.is_sparse());
  CHECK(load.P3.is_sparse());
}

TEST_CASE("Every kind of injection knows what it is") {
  CHECK(Load().device_type == DeviceType::LoadDevice);
  CHECK(StaticGenerator().device_type == DeviceType::StaticGeneratorDevice);
  CHECK(ExternalGrid().device_type == DeviceType::ExternalGridDevice);
  CHECK(ExternalGrid().cost.get(0) == 1200.0);
  CHECK(CurrentInjection().device_type == DeviceType::CurrentInjectionDevice);
  CHECK(Shunt().device_type == DeviceType::ShuntDevice);
  CHECK(ControllableShunt().device_type == DeviceType::ControllableShuntDevice);
  CHECK(FluidTurbine().device_type == DeviceType::FluidTurbineDevice);
  CHECK(FluidPump().device_type == DeviceType::FluidPumpDevice);
  CHECK(FluidP2x().device_type == DeviceType::FluidP2XDevice);
  CHECK(FluidNode().device_type == DeviceType::FluidNodeDevice);
  CHECK(FluidPath().device_type == DeviceType::FluidPathDevice);
}

}  // namespace zelk
