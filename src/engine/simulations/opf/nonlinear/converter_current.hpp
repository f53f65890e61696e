#pragma once

#include <armadillo>

namespace zelk {

/// √(S²/Vm² + ε²), S² = P² + Q²: the current of a converter, rounded off at rest, where a plain one has no slope.
/// The derivatives are by P, Q and Vm.
struct ConverterCurrent {
  double value;
  arma::vec3 slope;
  arma::mat33 curvature;

  ConverterCurrent(double P, double Q, double Vm, double rest);
};

}  // namespace zelk
