/*
 * Copies the arguments into the fields: rs and xs become the series values, rp and xp the shunt
 * ones, and branch_args feeds the base.
 */
#include "engine/devices/upfc.hpp"

namespace zelk {

Upfc::Upfc(UpfcArgs a)
    : BranchParent(branch_args(
          a, {.monitor_loading = a.monitor_loading, .cost = a.cost, .device_type = DeviceType::UpfcDevice})),
      R(a.rs),
      X(a.xs),
      Rsh(a.rp),
      Xsh(a.xp),
      R0(a.rs0),
      X0(a.xs0),
      Rsh0(a.rp0),
      Xsh0(a.xp0),
      R2(a.rs2),
      X2(a.xs2),
      Rsh2(a.rp2),
      Xsh2(a.xp2),
      Vsh(a.vp),
      Pfset(a.Pset),
      Qfset(a.Qset) {}

}  // namespace zelk
