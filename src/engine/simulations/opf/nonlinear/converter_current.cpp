// With n = S²/Vm² and I = √(n + ε²):
//
//     dI = dn / 2I,   d²I = d²n / 2I - dn dnᵀ / 4I³

#include "engine/simulations/opf/nonlinear/converter_current.hpp"

#include <cmath>

namespace zelk {

ConverterCurrent::ConverterCurrent(double P, double Q, double Vm, double rest) {
  const double S2 = P * P + Q * Q;
  const double V2 = Vm * Vm;
  const arma::vec3 dn{2.0 * P / V2, 2.0 * Q / V2, -2.0 * S2 / (V2 * Vm)};
  const double by_P_and_V = -4.0 * P / (V2 * Vm);
  const double by_Q_and_V = -4.0 * Q / (V2 * Vm);
  const arma::mat33 d2n{{2.0 / V2, 0.0, by_P_and_V},  //
                        {0.0, 2.0 / V2, by_Q_and_V},
                        {by_P_and_V, by_Q_and_V, 6.0 * S2 / (V2 * V2)}};
  value = std::sqrt(S2 / V2 + rest * rest);
  slope = dn / (2.0 * value);
  curvature = d2n / (2.0 * value) - dn * dn.t() / (4.0 * value * value * value);
}

}  // namespace zelk
