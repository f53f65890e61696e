#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/core/enumerations.hpp"

namespace zelk {

/// The positions of a transformer's tap changer, and the tap magnitude and phase shift of each.
class TapChanger {
 public:
  int neutral_position;  // position without deviation, from the next change of the number of positions on

  explicit TapChanger(int total_positions = 5, int neutral_position = 2, int normal_position = 2, double dV = 0.01,
                      double asymmetry_angle = 90.0, TapChangerTypes tc_type = TapChangerTypes::NoRegulation);

  int total_positions() const { return total_positions_; }
  void set_total_positions(int total_positions);
  int normal_position() const { return normal_position_; }
  int tap_position() const { return tap_position_; }
  /// Keeps the position, and says so on standard error, when the new one is beyond the last.
  void set_tap_position(int tap_position);
  double dV() const { return dV_; }                            // per unit and position
  double asymmetry_angle() const { return asymmetry_angle_; }  // degrees between the limbs
  TapChangerTypes tc_type() const { return tc_type_; }
  bool negative_low() const { return negative_low_; }

  std::vector<double> tau_array() const;  // phase shift of each position, rad
  std::vector<double> m_array() const;    // tap magnitude of each position, per unit

  double get_tap_phase_2(int tap_position) const;
  double get_tap_module_2(int tap_position) const;

  /// Promise: one position up gives the position aimed at. At the top this is one beyond the last, and nothing moves.
  int tap_up();
  int tap_down();
  /// Back to the neutral position.
  int reset();

  /// The settings as numbers, all but the type.
  std::map<std::string, double> to_dict() const;
  /// A missing setting is refused with std::out_of_range; those before it are then taken over.
  void from_dict(const std::map<std::string, double>& dict);

  void print_details() const;

 private:
  double deviation(int tap_position) const;

  int total_positions_;
  int reference_position_;  // where the deviation is zero
  int normal_position_;
  int tap_position_;
  double dV_;
  double asymmetry_angle_;
  TapChangerTypes tc_type_;
  bool negative_low_ = false;
};

}  // namespace zelk
