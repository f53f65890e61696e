#pragma once

#include <armadillo>

namespace zelk {

/// How far the power of a converter goes beyond the current I that its losses and its rating reckon with. At rest I is
/// a little more than nothing. The derivatives are by P, Q, Vm and I.
struct ConverterCurrent {
  double excess;
  arma::vec4 slope;
  arma::mat44 curvature;

  ConverterCurrent(double P, double Q, double Vm, double I, double least);
};

}  // namespace zelk
