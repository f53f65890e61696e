#pragma once

#include <optional>

#include "engine/devices/phase_admittance.hpp"
#include "engine/devices/transformer.hpp"

namespace zelk {

class Logger;

/// Admittance blocks between the conductors of the two sides.
struct TransformerPhaseAdmittance {
  ConductorMatrix Yff{};
  ConductorMatrix Yft{};
  ConductorMatrix Ytf{};
  ConductorMatrix Ytt{};
};

/// The blocks of a transformer at a step, by its winding connection; `tap_f` and `tap_t` are its virtual taps,
/// `resistance` stands for its own where that has been corrected. A connection that is not supported is logged and
/// taken for grounded stars.
TransformerPhaseAdmittance transformer_abc_admittances(const Transformer2W& transformer, Logger& logger, double tap_f,
                                                       double tap_t, std::size_t t_idx = 0,
                                                       std::optional<double> resistance = {});

/// Which conductors the transformer has: the neutral first, then the phases.
std::array<std::int32_t, 4> transformer_abc_phases(const Transformer2W& transformer, Logger& logger);

}  // namespace zelk
