#pragma once

#include <string>

#include "engine/grid/assets.hpp"

namespace zelk {

/// A grid: its devices, its identity and its base quantities.
class MultiCircuit : public Assets {
 public:
  std::string idtag;
  std::string name;
  double Sbase;  // MVA
  double fBase;  // Hz

  /// The idtag is normalised; an empty one is replaced by a new one.
  MultiCircuit(std::size_t nt, std::string name, const std::string& idtag, double Sbase, double fBase);
};

}  // namespace zelk
