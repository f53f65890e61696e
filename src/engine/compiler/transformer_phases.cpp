// The winding connection of a transformer spreads its two-port over the phases: a star winding S = 1 joins a phase to
// earth, a delta winding D two phases with each other, and between star and delta stands the coupling C, with C Cᵀ = D:
//
//       |  2 -1 -1 |              |  1 -1  0 |
//   D = | -1  2 -1 | / 3      C = |  0  1 -1 | / √3
//       | -1 -1  2 |              | -1  0  1 |
//
// The from side sees the to side through C and the to side sees the from side through Cᵀ, whichever of them is the
// star. So the to side lags by 30° in both groups, for voltages that turn forwards; those that turn backwards lead.

#include "engine/compiler/transformer_phases.hpp"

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

PhaseMatrix spread(const Pattern& pattern, Complex y) {
  PhaseMatrix matrix(arma::fill::zeros);
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) matrix(i + 1, k + 1) = pattern[i][k] * y;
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

TransformerPhaseAdmittance transformer_abc_admittances(const Transformer2W& transformer, const TwoPort& y,
                                                       Logger& logger) {
  bool delta_f = transformer.conn_f == WindingType::Delta;
  bool delta_t = transformer.conn_t == WindingType::Delta;
  if (has_zigzag(transformer)) {
    logger.add_warning("Unsupported 3-phase transformer connection; falling back to grounded-star equivalent",
                       transformer.name, connection_text(transformer), "Yy/Yd/Dy/Dd", "Transformer2W");
    delta_f = delta_t = false;
  }

  const Pattern& from = delta_f ? delta : star;
  const Pattern& to = delta_t ? delta : star;
  const Pattern& from_to = delta_f == delta_t ? from : coupling;
  const Pattern& to_from = delta_f == delta_t ? from : transposed_coupling;
  return {
      .Yff = spread(from, y.ff), .Yft = spread(from_to, y.ft), .Ytf = spread(to_from, y.tf), .Ytt = spread(to, y.tt)};
}

std::array<std::int32_t, 4> transformer_abc_phases(const Transformer2W& transformer, Logger& logger) {
  if (has_zigzag(transformer)) {
    logger.add_warning("ZigZag transformer phases are approximated as three phase conductors", transformer.name,
                       connection_text(transformer), "Detailed ZigZag phase model", "Transformer2W");
  }
  return {0, 1, 1, 1};
}

}  // namespace zelk
