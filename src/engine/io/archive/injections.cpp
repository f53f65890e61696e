// What sits on one bus.

#include "engine/io/archive/read_device.hpp"

namespace zelk {

namespace {

/// Replaces the associations by those listed below the key; without a list there are none.
template <typename Record>
void read_associations(const Element& element, const char* key, Associations& target, const char* refusal,
                       const std::string& refused) {
  // The new list is built apart and takes over the target's dtype. An exception on the way
  // therefore leaves the old associations in place.
  Associations associations(target.dtype());
  const JsonValue* list = element.json.find(key);
  if (list && list->IsArray()) {
    for (const JsonValue& entry : list->GetArray()) {
      const JsonValue* idtag = find_member(entry, "elm");
      // One bad entry costs a warning and is left out; the entries after it are still read.
      if (!idtag || !idtag->IsString()) {
        element.logger.add_warning(refusal, refused);
        continue;
      }
      const JsonValue* value = find_member(entry, "value");
      // An idtag that is not found is logged by `find` and dropped, while "None" is dropped
      // silently.
      if (auto record = element.lookup.find<Record>(idtag->GetString(), element.logger)) {
        // A weight that is absent or not a JSON number counts as 1.0: a "value" of 0.4 is kept,
        // but the text "0.4" gives 1.0.
        associations.add_object(std::move(record), value && value->IsNumber() ? value->GetDouble() : 1.0);
      }
    }
  }
  // The target is replaced even when the key is absent, unlike most fields, which then keep what
  // they hold.
  target = std::move(associations);
}

// A DeviceField holds a plain function pointer, which can capture nothing, so the kind of record
// and the member to fill come in as template arguments.
template <typename Record, auto member, typename Device>
void read_list(const Element& element, const char* key, Device& device) {
  read_associations<Record>(element, key, device.*member, "Skipping invalid association", device.name);
}

}  // namespace

// The bus is a reference, so buses have to be registered before anything that sits on them.
void read_device(const Element& element, InjectionParent& device) {
  read_fields_after<PhysicalDevice>(element, device, FIELD(bus), FIELD(active), FIELD(mttf), FIELD(mttr), FIELD(capex),
                                    FIELD(opex), FIELD(build_status), FIELD_AS("Cost", cost), FIELD(facility),
                                    FIELD(use_kw), FIELD(shift_key),
                                    FIELD_BY("technologies", read_list<Technology, &InjectionParent::technologies>));
}

void read_device(const Element& element, LoadParent& device) {
  read_fields_after<InjectionParent>(element, device, FIELD(P), FIELD(Q));
}

void read_device(const Element& element, ShuntParent& device) {
  read_fields_after<InjectionParent>(element, device, FIELD(G), FIELD(G0), FIELD(B), FIELD(B0));
}

void read_device(const Element& element, Load& device) {
  read_fields_after<LoadParent>(element, device, FIELD(G), FIELD(B), FIELD(Ir), FIELD(Ii));
}

void read_device(const Element& element, ExternalGrid& device) {
  read_fields_after<LoadParent>(element, device, FIELD(mode), FIELD(substituted_device_id), FIELD(Vm), FIELD(Va));
}

void read_device(const Element& element, CurrentInjection& device) {
  read_fields_after<InjectionParent>(element, device, FIELD(Ir), FIELD(Ii));
}

namespace {

/// Older archives say only whether the bank holds a voltage; "control_mode", read later, says more.
void read_is_controlled(const Element& element, const char* key, ControllableShunt& shunt) {
  // True gives Continuous and false gives Locked; without the key the mode stays as it was.
  if (const JsonValue* is_controlled = element.json.find(key)) {
    shunt.control_mode = json_to<bool>(*is_controlled, key) ? ShuntControlMode::Continuous : ShuntControlMode::Locked;
  }
}

}  // namespace

// "is_controlled" must stay ahead of `control_mode`, which overwrites it when the archive has
// both.
void read_device(const Element& element, ControllableShunt& device) {
  read_fields_after<ShuntParent>(element, device, FIELD_BY("is_controlled", read_is_controlled), FIELD(g_steps),
                                 FIELD(b_steps), FIELD(step), FIELD(Vset), FIELD(Vmin), FIELD(Vmax),
                                 FIELD(control_mode), FIELD(control_bus));
}

namespace {

// Here the choice between the two keys is made by a test and not by the order of fields:
// "is_controlled" is not even looked at when the mode is given. It goes through the setter, which
// leaves the translation into a mode to the generator.
void read_control_mode(const Element& element, const char* key, Generator& generator) {
  if (element.json.find(key)) {
    element.read(key, generator.control_mode);
  } else if (const JsonValue* is_controlled = element.json.find("is_controlled")) {
    generator.set_is_controlled(json_to<bool>(*is_controlled, "is_controlled"));
  }
}

/// The reactive power follows from the factor, unless the archive gives it.
void read_power_factor(const Element& element, const char* key, Generator& generator) {
  // With "Q" in the archive the factor is merely stored, and nothing is derived that the later
  // reading of Q would have to undo.
  if (element.json.find("Q")) return element.read(key, generator.power_factor);
  // The generic lambda serves as both callbacks, once for a series and once for a single number.
  const auto apply = [&](auto factor) { generator.apply_power_factor(std::move(factor)); };
  parseJsonProfile<double>(key, element.json, apply, apply, element.nt);
}

/// The list once more, for what is wrong with it is told in two ways.
void read_technologies(const Element& element, const char* key, Generator& generator) {
  // The warning carries the key here, where `read_list` gives the name of the device.
  read_associations<Technology>(element, key, generator.technologies, "Skipping malformed technology association", key);
}

}  // namespace

// The order of the fields matters. P precedes "Pf", since a reactive power derived from a factor
// needs the active power, and Q follows it, so that a missing "Q" leaves the derived value
// standing. The curve comes last because it needs Snom and both limits, of which it takes the
// first step.
void read_device(const Element& element, Generator& device) {
  read_fields_after<InjectionParent>(
      element, device, FIELD(control_bus), FIELD(P), FIELD(Pmin), FIELD(Pmax), FIELD(srap_enabled),
      FIELD_BY("fuels", read_list<Fuel, &Generator::fuels>),
      FIELD_BY("emissions", read_list<EmissionGas, &Generator::emissions>), FIELD_BY("technologies", read_technologies),
      FIELD_BY("control_mode", read_control_mode), FIELD_BY("Pf", read_power_factor), FIELD(Q), FIELD(Vset),
      FIELD(k_droop), FIELD(dead_band), FIELD(Snom), FIELD_AS("Qmin", qmin_set), FIELD_AS("Qmax", qmax_set),
      FIELD(use_reactive_power_curve), FIELD(R1), FIELD(X1), FIELD(R0), FIELD(X0), FIELD(R2), FIELD(X2), FIELD(Cost0),
      FIELD(Cost2), FIELD_AS("StartupCost", startup_cost), FIELD_AS("ShutdownCost", shutdown_cost),
      FIELD_AS("MinTimeUp", min_time_up), FIELD_AS("MinTimeDown", min_time_down), FIELD_AS("RampUp", ramp_up),
      FIELD_AS("RampDown", ramp_down));
  // Archives hold no capability curve: it follows from the limits, as that of a new machine.
  device.q_curve.make_default_q_curve(device.Snom, device.qmin_set.get(0), device.qmax_set.get(0), 1);
}

// The Generator overload runs to its end first, capability curve included, before the storage
// fields are read.
void read_device(const Element& element, Battery& device) {
  read_fields_after<Generator>(element, device, FIELD(Enom), FIELD(max_soc), FIELD(min_soc), FIELD(soc_0),
                               FIELD(charge_efficiency), FIELD(discharge_efficiency), FIELD(discharge_per_cycle));
  // What the constructor derives from these.
  device.soc = device.soc_0;
  // Halfway between the limits: 0.2 and 0.8 give 0.5.
  device.min_soc_charge = (device.min_soc + device.max_soc) * 0.5;
  // With `min_soc` 0.2 and `Enom` 100 this is 20. The fields must be read by now, or the values
  // would follow from the constructor's defaults.
  device.min_energy = device.min_soc * device.Enom;
  // Uses the `soc` just reset to `soc_0`: 0.5 of an `Enom` of 100 gives 50.
  device.energy = device.soc * device.Enom;
}

}  // namespace zelk
