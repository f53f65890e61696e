#include "engine/simulations/opf/nonlinear/capability_curve.hpp"

#include <algorithm>
#include <array>

#include "engine/core/unlimited.hpp"

namespace zelk {

namespace {

using Place = std::array<double, 2>;  // P, Q

/// Whether b lies on the line from a to c, or on the inner side of it.
bool is_passed(const Place& a, const Place& b, const Place& c, double sign) {
  return sign * ((b[1] - a[1]) * (c[0] - a[0]) - (c[1] - a[1]) * (b[0] - a[0])) <= 0.0;
}

/// The lines around the places, given by rising P, on the side of the sign.
void add_lines(const std::vector<Place>& places, double sign, std::vector<CapabilityLines::Line>& lines) {
  std::vector<Place> corners;
  for (const Place& place : places) {
    while (corners.size() > 1 && is_passed(corners.end()[-2], corners.back(), place, sign)) corners.pop_back();
    corners.push_back(place);
  }
  for (std::size_t i = 1; i < corners.size(); ++i) {
    const auto& [P, Q] = corners[i - 1];
    if (!(corners[i][0] > P) || corners[i][1] == Q) continue;
    const double slope = (corners[i][1] - Q) / (corners[i][0] - P);
    lines.push_back({sign, Q - slope * P, slope});
  }
}

}  // namespace

CapabilityLines capability_lines(const GeneratorQCurve& curve, double pmin, double pmax) {
  pmin = std::max(pmin, -unlimited_power);
  pmax = std::min(pmax, unlimited_power);
  std::vector<double> powers{pmin};
  for (const auto& [P, Qmin, Qmax] : curve.get_data()) {
    if (P > pmin && P < pmax) powers.push_back(P);
  }
  powers.push_back(pmax);
  std::vector<Place> low;
  std::vector<Place> high;
  for (const double P : powers) {
    const auto [Qmin, Qmax] = curve.get_q_limits(P);
    low.push_back({P, Qmin});
    high.push_back({P, Qmax});
  }
  const auto by_Q = [](const Place& a, const Place& b) { return a[1] < b[1]; };
  CapabilityLines lines{.lowest = (*std::ranges::min_element(low, by_Q))[1],
                        .highest = (*std::ranges::max_element(high, by_Q))[1]};
  add_lines(low, -1.0, lines.sloping);
  add_lines(high, 1.0, lines.sloping);
  return lines;
}

}  // namespace zelk
