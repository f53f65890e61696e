/*
 * Applies contingencies or remedial actions to a compiled circuit in place, or takes them back.
 * For each event the device is looked up, its injection is subtracted, its power is scaled or its
 * active flag is set, and its new injection is added, which leaves the net change at each bus.
 * When a device that holds a voltage was switched, bus control is worked out again once, after the
 * last event.
 */
#include "engine/compiler/events.hpp"

#include <stdexcept>

#include "engine/compiler/bus_types.hpp"
#include "engine/devices/groups.hpp"

namespace zelk {

namespace {

/// The record of a unit, null where another kind of device stands.
GeneratorData* units_of(NumericalCircuit& circuit, DeviceKindCode kind) {
  // The pointers lead into the circuit itself, so writing through them changes it.
  if (kind == DeviceKindCode::Generator) return &circuit.generator_data;
  return kind == DeviceKindCode::Battery ? &circuit.battery_data : nullptr;
}

/// Applies events to a circuit, or takes them back, and keeps account of the power that each bus gains.
class EventApplier {
 public:
  // Holds a reference to the circuit and starts with a change of zero at each bus. An applier
  // serves for one call of apply, which moves the result out.
  EventApplier(NumericalCircuit& circuit, bool revert)
      : circuit_(circuit), revert_(revert), change_(circuit.bus_data.nbus, arma::fill::zeros) {}

  /// Contingencies and remedial actions alike name a device, and say what becomes of it.
  template <typename Event>
  arma::vec apply(const std::vector<std::shared_ptr<Event>>& events) {
    // All events are checked before the first is applied, so a rejected list leaves the circuit
    // untouched. A share of zero is refused only on reverting, where its inverse would be needed.
    for (const auto& event : events) {
      if (!event) throw std::invalid_argument("An event is missing");
      if (revert_ && remaining_share(event->prop, event->value) == 0.0) {
        throw std::invalid_argument("A power that was scaled to nothing cannot be scaled back");
      }
    }
    for (const auto& event : events) {
      const auto [k, kind] = circuit_.find_device_by_idtag(event->device_idtag);
      // An event for a device that is not in this circuit is skipped without an error.
      if (kind == DeviceKindCode::NotFound) continue;
      // Subtracting before and adding after leaves the difference: a running unit of 50 MW scaled
      // to 0.6 contributes -50 + 30 = -20.
      add_injection(k, kind, -1.0);
      if (const auto share = remaining_share(event->prop, event->value)) {
        // Reverting multiplies by the inverse, so 30 MW after a share of 0.6 returns to 50 MW.
        scale_power(circuit_, {k, kind}, revert_ ? 1.0 / *share : *share);
      } else {
        // Without a share, a positive value means on and any other means off, and reverting turns
        // that around. A value of 0 thus switches off when applied and on when reverted.
        switch_device(k, kind, (event->value > 0.0) != revert_);
      }
      add_injection(k, kind, 1.0);
    }
    BusData& buses = circuit_.bus_data;
    if (changes_types_) find_bus_control(circuit_, buses.given_types).apply_to(buses);
    return std::move(change_);
  }

 private:
  void switch_device(std::size_t k, DeviceKindCode kind, bool on) {
    std::int32_t& active = active_flags(circuit_, kind)(k);
    // Returning here when nothing changes keeps the installed power of the bus from being counted
    // twice.
    if ((active != 0) == on) return;
    active = on;
    changes_types_ = changes_types_ || holds_voltage(k, kind);
    const GeneratorData* units = units_of(circuit_, kind);
    // Only generators and batteries with a bus take part in the installed power of buses.
    if (!units || units->bus_idx(k) < 0) return;
    BusData& buses = circuit_.bus_data;
    buses.installed_power(units->bus_idx(k)) += on ? units->installed_p(k) : -units->installed_p(k);
    // Where a script has said that the bus is held, its units hold it, no longer than they run.
    BusMode& given = buses.given_types[units->bus_idx(k)];
    if (units->controllable(k) && given == BusMode::PV) given = BusMode{};
  }

  bool holds_voltage(std::size_t k, DeviceKindCode kind) const {
    // A unit, shunt or load counts only if its record says that it controls, or that it is a
    // slack. Of the remaining kinds, all but plain branches are taken to hold a voltage.
    if (const GeneratorData* units = units_of(circuit_, kind)) return units->controllable(k);
    switch (kind) {
      case DeviceKindCode::Shunt:
        return circuit_.shunt_data.controllable(k);
      case DeviceKindCode::Load:
        return circuit_.load_data.controllable(k) || circuit_.load_data.is_slack(k);
      default:
        return kind != DeviceKindCode::Branch;
    }
  }

  /// Adds `sign` times what the device injects as it stands: generation positive, demand and conductance negative.
  void add_injection(std::size_t k, DeviceKindCode kind, double sign) {
    const auto add = [&](const Flags& active, const arma::ivec& buses, double power) {
      // An inactive device adds nothing, so switching off a unit of 50 MW leaves just the -50
      // taken before the switch.
      if (active(k) && buses(k) >= 0) change_(buses(k)) += sign * power;
    };
    const auto& [loads, shunts, hvdc] = std::tie(circuit_.load_data, circuit_.shunt_data, circuit_.hvdc_data);
    if (const GeneratorData* units = units_of(circuit_, kind)) add(units->active, units->bus_idx, units->p(k));
    if (kind == DeviceKindCode::Load) add(loads.active, loads.bus_idx, -loads.S(k).real());
    // The conductance counts as the power drawn at a voltage of 1.
    if (kind == DeviceKindCode::Shunt) add(shunts.active, shunts.bus_idx, -shunts.Y(k).real());
    if (kind == DeviceKindCode::Hvdc) {
      const HvdcPassage line = hvdc.passage(k);
      const HvdcDraw draw = line.draw(line.power(0.0));
      // Each end is booked at its own bus with the sign reversed: a draw of 100 at one end and -98
      // at the other gives changes of -100 and +98 times sign.
      add(hvdc.active, hvdc.F, -draw.Pf);
      add(hvdc.active, hvdc.T, -draw.Pt);
    }
  }

  NumericalCircuit& circuit_;
  bool revert_;
  arma::vec change_;
  bool changes_types_ = false;  // some device that holds a voltage has been switched
};

}  // namespace

Flags& active_flags(NumericalCircuit& circuit, DeviceKindCode kind) {
  Flags* flags = nullptr;
  for_each_record([&](const auto& record) {
    // Records without an active column are passed over at compile time. The kind asked for must
    // have one, since the pointer starts as null and only a match sets it.
    if constexpr (requires { (circuit.*record.data).active; }) {
      if (record.kind == kind) flags = &(circuit.*record.data).active;
    }
  });
  return *flags;
}

// Multiplies the stored power of one device, and returns false without changing anything for a
// kind that has none to scale.
bool scale_power(NumericalCircuit& circuit, const DevicePosition& device, double factor) {
  const auto k = static_cast<arma::uword>(device.position);
  ShuntData& shunts = circuit.shunt_data;
  const auto scale_phases = [&](auto&... columns) {  // empty where nobody asks for them
    ((columns.empty() ? void() : void(columns[k] *= factor)), ...);
  };
  if (GeneratorData* units = units_of(circuit, device.kind)) {
    units->set_power(k, factor * units->p(k));
    return true;
  }
  switch (device.kind) {
    case DeviceKindCode::Hvdc:
      circuit.hvdc_data.Pset(k) *= factor;
      return true;
    case DeviceKindCode::Load: {
      LoadData& loads = circuit.load_data;
      // Scales the constant power part only; the current and admittance of the load keep their
      // values.
      loads.S(k) *= factor;
      scale_phases(loads.S_star_3ph, loads.S_floating_3ph, loads.S_delta_3ph);
      return true;
    }
    case DeviceKindCode::Shunt:
      shunts.Y(k) *= factor;
      scale_phases(shunts.Y_3ph, shunts.Y_delta_3ph);
      // Limits and steps follow the admittance, so that control keeps working in proportion: with
      // a factor of 0.5, steps of 10 and 20 become 5 and 10.
      shunts.qmin(k) *= factor;
      shunts.qmax(k) *= factor;
      for (double& step : shunts.g_steps[k]) step *= factor;
      for (double& step : shunts.b_steps[k]) step *= factor;
      return true;
    default:
      return false;
  }
}

arma::vec NumericalCircuit::set_contingencies_status(const std::vector<std::shared_ptr<Contingency>>& contingencies,
                                                     bool revert) {
  return EventApplier(*this, revert).apply(contingencies);
}

void NumericalCircuit::set_remedial_actions_status(const std::vector<std::shared_ptr<RemedialAction>>& remedial_actions,
                                                   bool revert) {
  // The circuit is changed just as for contingencies, but the power change at each bus is
  // discarded.
  EventApplier(*this, revert).apply(remedial_actions);
}

}  // namespace zelk
