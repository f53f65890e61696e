// With the series admittance y = 1 / (R + jX), the shunt admittance s = G + jB, the tap m at the angle a and the
// virtual taps f and t, a transformer has for each phase
//
//   yff = (y + s/2) / (m f)²      yft = -y / (m f t e^(-ja))      ytf = -y / (m f t e^(ja))      ytt = (y + s/2) / t²
//
// Its winding connection spreads them over the phases: a star winding S = 1 joins a phase to earth, a delta winding D
// two phases with each other, and between star and delta stands the coupling C, with C Cᵀ = D:
//
//       |  2 -1 -1 |              |  1 -1  0 |
//   D = | -1  2 -1 | / 3      C = |  0  1 -1 | / √3
//       | -1 -1  2 |              | -1  0  1 |
//
// The from side sees the to side through C and the to side sees the from side through Cᵀ, whichever of them is the
// star. So the to side lags by 30° in both groups, for voltages that turn forwards; those that turn backwards lead.

#include "engine/devices/transformer_phases.hpp"

#include <cmath>
#include <numbers>

#include "engine/core/logger.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;
using Pattern = std::array<std::array<double, 3>, 3>;

constexpr Pattern star{{{1.0, 0.0, 0.0}, {0.0, 1.0, 0.0}, {0.0, 0.0, 1.0}}};
constexpr double third = 1.0 / 3.0;
constexpr Pattern delta{{{2 * third, -third, -third}, {-third, 2 * third, -third}, {-third, -third, 2 * third}}};
constexpr double root = std::numbers::inv_sqrt3;
constexpr Pattern coupling{{{root, -root, 0.0}, {0.0, root, -root}, {-root, 0.0, root}}};
constexpr Pattern transposed_coupling{{{root, 0.0, -root}, {-root, root, 0.0}, {0.0, -root, root}}};

ConductorMatrix spread(const Pattern& pattern, Complex y) {
  ConductorMatrix matrix{};
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) matrix[i + 1][k + 1] = pattern[i][k] * y;
  }
  return matrix;
}

std::string connection_text(const Transformer2W& transformer) {
  return winding_type_to_text(transformer.conn_f) + "-" + winding_type_to_text(transformer.conn_t);
}

bool has_zigzag(const Transformer2W& transformer) {
  return transformer.conn_f == WindingType::ZigZag || transformer.conn_t == WindingType::ZigZag;
}

}  // namespace

TransformerPhaseAdmittance transformer_abc_admittances(const Transformer2W& transformer, Logger& logger, double tap_f,
                                                       double tap_t, std::size_t t_idx,
                                                       std::optional<double> resistance) {
  bool delta_f = transformer.conn_f == WindingType::Delta;
  bool delta_t = transformer.conn_t == WindingType::Delta;
  if (has_zigzag(transformer)) {
    logger.add_warning("Unsupported 3-phase transformer connection; falling back to grounded-star equivalent",
                       transformer.name, connection_text(transformer), "Yy/Yd/Dy/Dd", "Transformer2W");
    delta_f = delta_t = false;
  }

  constexpr double tiny = 1e-20;  // keeps the admittance of an impedance of 0 finite
  const Complex y = 1.0 / Complex(resistance.value_or(transformer.R), transformer.X + tiny);
  const Complex half_shunt = Complex(transformer.G, transformer.B) / 2.0;
  const double m = transformer.tap_module.get(t_idx);
  const double angle = transformer.tap_phase.get(t_idx);
  const double ratio = m * tap_f * tap_t;

  const Pattern& from = delta_f ? delta : star;
  const Pattern& to = delta_t ? delta : star;
  const Pattern& from_to = delta_f == delta_t ? from : coupling;
  const Pattern& to_from = delta_f == delta_t ? from : transposed_coupling;
  return {.Yff = spread(from, (y + half_shunt) / (m * tap_f * m * tap_f)),
          .Yft = spread(from_to, -y / ratio * std::polar(1.0, angle)),
          .Ytf = spread(to_from, -y / ratio * std::polar(1.0, -angle)),
          .Ytt = spread(to, (y + half_shunt) / (tap_t * tap_t))};
}

std::array<std::int32_t, 4> transformer_abc_phases(const Transformer2W& transformer, Logger& logger) {
  if (has_zigzag(transformer)) {
    logger.add_warning("ZigZag transformer phases are approximated as three phase conductors", transformer.name,
                       connection_text(transformer), "Detailed ZigZag phase model", "Transformer2W");
  }
  return {0, 1, 1, 1};
}

}  // namespace zelk
