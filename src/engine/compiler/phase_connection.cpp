#include "engine/compiler/phase_connection.hpp"

namespace zelk {

namespace {

/// Grounded star: y from each phase to ground.
PhaseMatrix grounded_star(const PhaseVector& y) { return arma::diagmat(y); }

/// Star whose centre is the neutral conductor.
PhaseMatrix neutral_star(const PhaseVector& y) {
  PhaseMatrix Y = arma::diagmat(y);
  for (int k = 1; k < 4; ++k) {
    Y(0, 0) += y(k);
    Y(0, k) = Y(k, 0) = -y(k);
  }
  return Y;
}

/// Star whose centre nothing else reaches: its voltage follows from the phases, V0 = sum(y V) / sum(y).
PhaseMatrix floating_star(const PhaseVector& y) {
  if (!arma::any(y)) return PhaseMatrix(arma::fill::zeros);
  return arma::diagmat(y) - y * y.st() / arma::accu(y);
}

/// Delta of the admittances AB, BC and CA.
PhaseMatrix delta(const PhaseVector& y) {
  PhaseMatrix Y(arma::fill::zeros);
  const auto join = [&](int a, int b, std::complex<double> admittance) {
    Y(a, a) += admittance / 3.0;
    Y(b, b) += admittance / 3.0;
    Y(a, b) = Y(b, a) = -admittance / 3.0;
  };
  join(1, 2, y(1));
  join(2, 3, y(2));
  join(3, 1, y(3));
  return Y;
}

}  // namespace

PhaseMatrix connect(ShuntConnectionType connection, const PhaseVector& y) {
  switch (connection) {
    case ShuntConnectionType::GroundedStar:
      return grounded_star(y);
    case ShuntConnectionType::Delta:
      return delta(y);
    case ShuntConnectionType::FloatingStar:
      return floating_star(y);
    default:
      return neutral_star(y);
  }
}

PhaseVector phase_values(std::complex<double> balanced, std::complex<double> a, std::complex<double> b,
                         std::complex<double> c) {
  PhaseVector values{0.0, a, b, c};
  if (!arma::any(values)) values.tail(3).fill(balanced / 3.0);
  return values;
}

}  // namespace zelk
