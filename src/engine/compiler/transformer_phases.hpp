#pragma once

#include <array>

#include "engine/compiler/admittance.hpp"
#include "engine/devices/transformer.hpp"

namespace zelk {

class Logger;

/// Admittance blocks between the conductors of the two sides.
struct TransformerPhaseAdmittance {
  PhaseMatrix Yff;
  PhaseMatrix Yft;
  PhaseMatrix Ytf;
  PhaseMatrix Ytt;
};

/// The blocks of a transformer that is the two-port `y` for balanced voltages, by its winding connection. One that is
/// not supported is logged and taken for grounded stars.
TransformerPhaseAdmittance transformer_abc_admittances(const Transformer2W& transformer, const TwoPort& y,
                                                       Logger& logger);

/// Which conductors the transformer has: the neutral first, then the phases.
std::array<std::int32_t, 4> transformer_abc_phases(const Transformer2W& transformer, Logger& logger);

}  // namespace zelk
