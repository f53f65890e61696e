// √(P² + Q²) / Vm <= I has no derivative at rest, and P² + Q² <= (I Vm)² has one that vanishes there. For I > 0 both
// are the same as
//
//     n / I - I <= 0,   n = (P² + Q²) / Vm² + least²
//
// which is convex in P, Q and I, and has a slope everywhere. Newton's method then finds the way also past converters
// that carry next to nothing.

#include "engine/simulations/opf/nonlinear/converter_current.hpp"

namespace zelk {

ConverterCurrent::ConverterCurrent(double P, double Q, double Vm, double I, double least) {
  const double S2 = P * P + Q * Q;
  const double V2 = Vm * Vm;
  const double n = S2 / V2 + least * least;
  const double by_P = 2.0 * P / V2;
  const double by_Q = 2.0 * Q / V2;
  const double by_V = -2.0 * S2 / (V2 * Vm);
  excess = n / I - I;
  slope = {by_P / I, by_Q / I, by_V / I, -n / (I * I) - 1.0};
  curvature = arma::mat44{{2.0 / V2, 0.0, -2.0 * by_P / Vm, -by_P / I},
                          {0.0, 2.0 / V2, -2.0 * by_Q / Vm, -by_Q / I},
                          {-2.0 * by_P / Vm, -2.0 * by_Q / Vm, -3.0 * by_V / Vm, -by_V / I},
                          {-by_P / I, -by_Q / I, -by_V / I, 2.0 * n / (I * I)}} /
              I;
}

}  // namespace zelk
