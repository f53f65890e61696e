// With the voltage deviation dv = (position - reference) dV and the angle theta between the limbs, a position has
//
//                        phase shift tau       magnitude m
//   VoltageRegulation    0                     1 / (1 - dv)
//   Asymmetrical         atan(s / (1 + c))     1 / sqrt(s^2 + (1 + c)^2),   s = dv sin(theta), c = dv cos(theta)
//   Symmetrical          2 atan(dv / 2)        1
//   NoRegulation         0                     1

#include "engine/devices/tap_changer.hpp"

#include <algorithm>
#include <cmath>
#include <complex>
#include <iostream>
#include <limits>
#include <numbers>
#include <stdexcept>

namespace zelk {

namespace {

/// Voltage of an asymmetrical changer: the winding's and the added one's, at the angle between the limbs.
std::complex<double> asymmetrical_voltage(double dv, double asymmetry_angle) {
  // The angle is in degrees. With dv = 0.1 and 90 degrees the voltage is 1 + j0.1, which gives a
  // phase shift of about 0.0997 rad and a magnitude of about 0.995.
  return 1.0 + std::polar(1.0, asymmetry_angle * std::numbers::pi / 180.0) * dv;
}

double phase_shift(TapChangerTypes type, double dv, double asymmetry_angle) {
  switch (type) {
    case TapChangerTypes::Asymmetrical: {
      const std::complex<double> voltage = asymmetrical_voltage(dv, asymmetry_angle);
      // This equals the argument of the voltage as long as the real part is positive, that is,
      // while dv cos(theta) stays above -1.
      return std::atan(voltage.imag() / voltage.real());
    }
    case TapChangerTypes::Symmetrical:
      // The result is in radians: dv = 0.1 gives about 0.0999.
      return 2.0 * std::atan(0.5 * dv);
    default:
      return 0.0;
  }
}

double magnitude(TapChangerTypes type, double dv, double asymmetry_angle) {
  switch (type) {
    case TapChangerTypes::VoltageRegulation:
      // Needs dv below 1, where the denominator reaches zero; dv = 0.05 gives about 1.053.
      return 1.0 / (1.0 - dv);
    case TapChangerTypes::Asymmetrical:
      return 1.0 / std::abs(asymmetrical_voltage(dv, asymmetry_angle));
    default:
      return 1.0;
  }
}

int checked_positions(double count) {
  // The condition is written as a negated range so that NaN, for which every comparison is false,
  // is refused too. The upper bound keeps the cast to int defined.
  if (!(count >= 1.0 && count <= std::numeric_limits<int>::max())) {
    throw std::invalid_argument("A tap changer needs at least one position");
  }
  return static_cast<int>(count);
}

int to_position(double value) {
  // Negated for the same reason as above: NaN must not reach the cast.
  if (!(std::abs(value) <= std::numeric_limits<int>::max())) {
    throw std::invalid_argument("The position of a tap changer must be an integer");
  }
  return static_cast<int>(value);
}

}  // namespace

// The neutral position is cut to the last one: 5 positions and neutral 7 store 4. The reference
// and the tap start from that stored value, hence this->, as the bare name is the uncut parameter.
// A count below 1 throws.
TapChanger::TapChanger(int total_positions, int neutral_position, int normal_position, double dV,
                       double asymmetry_angle, TapChangerTypes tc_type)
    : neutral_position(std::min(neutral_position, checked_positions(total_positions) - 1)),
      total_positions_(total_positions),
      reference_position_(this->neutral_position),
      normal_position_(normal_position),
      tap_position_(this->neutral_position),
      dV_(dV),
      asymmetry_angle_(asymmetry_angle),
      tc_type_(tc_type) {
  // Tests the parameter, since the member has already been cut and could not show the excess.
  if (neutral_position >= total_positions) {  // Promise: this text, and the one below
    std::cerr << "Neutral position exceeding total positions: " << neutral_position << " >= " << total_positions
              << '\n';
  }
}

void TapChanger::set_total_positions(int total_positions) {
  total_positions_ = checked_positions(total_positions);
  // deviation() counts from reference_position_, so a new neutral_position does not affect phase
  // or module until it is copied here.
  reference_position_ = neutral_position;
}

void TapChanger::set_tap_position(int tap_position) {
  // Positions count from 0, so one equal to the total is already too high; the old position is
  // then kept and no exception is thrown.
  if (tap_position < total_positions_) {
    tap_position_ = tap_position;
  } else {
    std::cerr << "Max tap changer value exceeded: " << tap_position << " > " << total_positions_ << '\n';
  }
}

// Entry i belongs to position i, as in m_array, so the two vectors can be read side by side.
std::vector<double> TapChanger::tau_array() const {
  std::vector<double> tau;
  for (int i = 0; i < total_positions_; ++i) tau.push_back(get_tap_phase_2(i));
  return tau;
}

std::vector<double> TapChanger::m_array() const {
  std::vector<double> m;
  for (int i = 0; i < total_positions_; ++i) m.push_back(get_tap_module_2(i));
  return m;
}

double TapChanger::get_tap_phase_2(int tap_position) const {
  return phase_shift(tc_type_, deviation(tap_position), asymmetry_angle_);
}

double TapChanger::get_tap_module_2(int tap_position) const {
  return magnitude(tc_type_, deviation(tap_position), asymmetry_angle_);
}

double TapChanger::deviation(int tap_position) const {
  if (tap_position < 0 || tap_position >= total_positions_) {
    throw std::out_of_range("Tap position " + std::to_string(tap_position) + " is not among the " +
                            std::to_string(total_positions_) + " positions");
  }
  // With reference 2 and dV = 0.01, position 4 gives 0.02 and position 0 gives -0.02. The
  // subtraction is done in double, so it cannot overflow an int.
  return (static_cast<double>(tap_position) - reference_position_) * dV_;
}

int TapChanger::tap_up() {
  const int next = tap_position_ + 1;
  if (next < total_positions_) tap_position_ = next;
  return next;
}

int TapChanger::tap_down() {
  // Position 0 is the lowest; there the call changes nothing and returns 0.
  if (tap_position_ > 0) --tap_position_;
  return tap_position_;
}

// Goes back to neutral_position, not to normal_position_.
int TapChanger::reset() { return tap_position_ = neutral_position; }

std::map<std::string, double> TapChanger::to_dict() const {
  // The reference position is not stored, because from_dict derives it from the neutral one.
  return {{"asymmetry_angle", asymmetry_angle_},
          {"total_positions", total_positions_},
          {"dV", dV_},
          {"neutral_position", neutral_position},
          {"normal_position", normal_position_},
          {"tap_position", tap_position_},
          {"negative_low", negative_low_ ? 1.0 : 0.0}};
}

void TapChanger::from_dict(const std::map<std::string, double>& dict) {
  // Read before anything is changed, so a missing angle, or a missing or refused total, throws
  // with the object still as it was.
  const double asymmetry_angle = dict.at("asymmetry_angle");
  // The total must be in place before set_tap_position below, which checks the position against
  // it.
  set_total_positions(checked_positions(dict.at("total_positions")));
  asymmetry_angle_ = asymmetry_angle;
  dV_ = dict.at("dV");
  neutral_position = to_position(dict.at("neutral_position"));
  normal_position_ = to_position(dict.at("normal_position"));
  set_tap_position(to_position(dict.at("tap_position")));
  negative_low_ = dict.at("negative_low") != 0.0;
  // Called again for its side effect: the first call copied the old neutral position into the
  // reference, and this one copies the position just read.
  set_total_positions(total_positions_);
}

void TapChanger::print_details() const {
  std::cout << "TapChanger Details:\nTotal Positions: " << total_positions_
            << "\nNeutral Position: " << neutral_position << "\nTap Position: " << tap_position_ << "\ndV: " << dV_
            << std::endl;
}

}  // namespace zelk
