#pragma once

#include "engine/devices/branch.hpp"

namespace zelk {

struct UpfcArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  std::string name = "Upfc";
  std::string code;
  std::string idtag;
  bool active = true;
  double rs = 0.0;
  double xs = 1e-05;
  double rp = 0.0;
  double xp = 0.0;
  double vp = 1.0;
  double Pset = 0.0;
  double Qset = 0.0;
  double rate = 9999;
  double mttf = 0.0;
  double mttr = 0.0;
  double cost = 100.0;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double rs0 = 0.0;
  double xs0 = 1e-05;
  double rp0 = 0.0;
  double xp0 = 0.0;
  double rs2 = 0.0;
  double xs2 = 1e-05;
  double rp2 = 0.0;
  double xp2 = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// Unified power-flow controller: the series and shunt impedances of its transformers and its set-points, per unit.
class Upfc final : public BranchParent {
 public:
  double R;  // positive sequence
  double X;
  double Rsh;
  double Xsh;
  double R0;  // zero sequence
  double X0;
  double Rsh0;
  double Xsh0;
  double R2;  // negative sequence
  double X2;
  double Rsh2;
  double Xsh2;
  double Vsh;
  double Pfset;  // MW
  double Qfset;  // MVAr

  explicit Upfc(UpfcArgs args = {});
};

}  // namespace zelk
