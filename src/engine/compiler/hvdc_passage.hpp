#pragma once

// How power passes through an HVDC line. It sends P from F to T, or the other way where P is negative:
//
//     P    = Pset + droop (Va_f - Va_t)   within ± reach
//     loss = r I²,   I = P / V            with the V of the end where P enters; the other end gets what is left
//
// Usual term for a power that follows the angles: AC line emulation.

#include <algorithm>

namespace zelk {

/// MW that a line draws from the buses at its ends while it sends P, and how they change with P.
struct HvdcDraw {
  double Pf;
  double Pt;
  double slope_f;
  double slope_t;

  double loss() const { return Pf + Pt; }
};

struct HvdcPassage {
  double Pset = 0.0;   // MW
  double droop = 0.0;  // MW/rad; 0 where the power is given
  double reach = 0.0;  // MW
  double r = 0.0;      // ohm
  double V_f = 0.0;    // kV that the line holds at its ends
  double V_t = 0.0;

  /// P at an angle between the ends.
  double power(double angle) const { return std::clamp(Pset + droop * angle, -reach, reach); }

  HvdcDraw draw(double P) const {
    const double V = P < 0.0 ? V_t : V_f;
    const double lost_share = r * P == 0.0 ? 0.0 : r * P / (V * V);  // a circuit without losses may lack the voltages
    const double loss = lost_share * P;
    if (P < 0.0) return {P + loss, -P, 1.0 + 2.0 * lost_share, -1.0};
    return {P, loss - P, 1.0, 2.0 * lost_share - 1.0};
  }
};

}  // namespace zelk
