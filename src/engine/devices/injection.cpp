/*
 * Sets up what injections, loads and shunts have in common, spreading each scalar over `nt` steps.
 */
#include "engine/devices/injection.hpp"

namespace zelk {

InjectionParent::InjectionParent(InjectionArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), a.device_type),
      nt(a.nt),
      bus(std::move(a.bus)),
      active(a.nt, a.active),
      mttf(a.mttf),
      mttr(a.mttr),
      cost(a.nt, a.cost),
      capex(a.capex),
      opex(a.opex),
      shift_key(a.nt, 1.0),
      build_status(a.build_status) {}

// The base is built first, so its `nt` is ready to size these profiles after `args` has been moved
// from.
LoadParent::LoadParent(InjectionArgs args, double P, double Q)
    : InjectionParent(std::move(args)), P(nt, P, false), Q(nt, Q, false) {}

// The per-phase profiles start at zero and are not derived from the sequence values.
ShuntParent::ShuntParent(InjectionArgs args, double G, double B, double G0, double B0)
    : InjectionParent(std::move(args)),
      G(nt, G),
      B(nt, B),
      G0(nt, G0),
      B0(nt, B0),
      Ga(nt, 0.0),
      Gb(nt, 0.0),
      Gc(nt, 0.0),
      Ba(nt, 0.0),
      Bb(nt, 0.0),
      Bc(nt, 0.0) {}

// Uses the first step only; later values of the profiles have no effect.
PhaseAdmittance ShuntParent::phase_admittance() const {
  return sequence_to_phase({G.get(0), B.get(0)}, {G0.get(0), B0.get(0)});
}

}  // namespace zelk
