/*
 * Builds loads, static generators, external grids and current injections. Each passes its common
 * arguments through injection_args to its base, and electrical quantities given as single numbers
 * become profiles of nt steps. The first three kinds share LoadParent, which holds P and Q, while
 * CurrentInjection sits directly on InjectionParent.
 */
#include "engine/devices/load.hpp"

namespace zelk {

Load::Load(LoadArgs a)
    : LoadParent(injection_args(a, {.cost = a.Cost, .device_type = DeviceType::LoadDevice}), a.P, a.Q),
      G(a.nt, a.G),
      B(a.nt, a.B),
      Ir(a.nt, a.Ir),
      Ii(a.nt, a.Ii),
      P1(a.nt, a.p1),
      P2(a.nt, a.p2),
      P3(a.nt, a.p3),
      Q1(a.nt, a.q1),
      Q2(a.nt, a.q2),
      Q3(a.nt, a.q3),
      Ir1(a.nt, a.ir1),
      Ir2(a.nt, a.ir2),
      Ir3(a.nt, a.ir3),
      Ii1(a.nt, a.ii1),
      Ii2(a.nt, a.ii2),
      Ii3(a.nt, a.ii3),
      G1(a.nt, a.g1),
      G2(a.nt, a.g2),
      G3(a.nt, a.g3),
      B1(a.nt, a.b1),
      B2(a.nt, a.b2),
      B3(a.nt, a.b3),
      n_customers(a.n_customers),
      contracted_power(a.contracted_power) {}

StaticGenerator::StaticGenerator(StaticGeneratorArgs a)
    : LoadParent(injection_args(a, {.cost = a.Cost, .device_type = DeviceType::StaticGeneratorDevice}), a.P, a.Q) {}

ExternalGrid::ExternalGrid(ExternalGridArgs a)
    : LoadParent(injection_args(a, {.device_type = DeviceType::ExternalGridDevice}), a.P, a.Q),
      mode(a.mode),
      substituted_device_id(std::move(a.substituted_device_id)),
      Vm(a.nt, a.Vm),
      Va(a.nt, a.Va) {
  // ExternalGridArgs has no cost, so the base gets the 0.0 default of InjectionArgs. The fill
  // replaces it with the default Cost of the other devices here.
  cost.fill(1200.0);
}

CurrentInjection::CurrentInjection(CurrentInjectionArgs a)
    : InjectionParent(injection_args(a, {.cost = a.Cost, .device_type = DeviceType::CurrentInjectionDevice})),
      Ir(a.nt, a.Ir, false),
      Ii(a.nt, a.Ii, false) {}

}  // namespace zelk
