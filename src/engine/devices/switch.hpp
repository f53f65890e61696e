#pragma once

#include "engine/devices/branch.hpp"

namespace zelk {

struct SwitchArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  std::string name = "Switch";
  std::string idtag;
  std::string code;
  double r = 1e-20;
  double x = 1e-20;
  double rate = 1.0;
  bool active = true;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool retained = true;
  bool normal_open = false;
  double rated_current = 0.0;
};

/// Near-zero impedance that may vanish when the topology is processed.
class Switch final : public BranchParent {
 public:
  double R;  // per unit
  double X;
  bool retained;
  bool normal_open;  // says nothing about `active`
  double rated_current;

  explicit Switch(SwitchArgs args = {});
};

}  // namespace zelk
