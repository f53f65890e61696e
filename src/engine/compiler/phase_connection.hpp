#pragma once

#include "engine/compiler/fields.hpp"
#include "engine/core/enumerations.hpp"

namespace zelk {

/// The values of the three phases. Where none is given, each takes a third of the balanced value.
PhaseVector phase_values(std::complex<double> balanced, std::complex<double> a, std::complex<double> b,
                         std::complex<double> c);

/// The admittance between the conductors of a device that has `y` in its phases A, B and C: to ground, to the neutral
/// conductor, to a centre of their own, or between AB, BC and CA.
PhaseMatrix connect(ShuntConnectionType connection, const PhaseVector& y);

}  // namespace zelk
