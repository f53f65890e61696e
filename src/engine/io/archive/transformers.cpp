// Transformers with two, three and N windings.

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "engine/grid/multi_circuit.hpp"
#include "engine/io/archive/read_device.hpp"

namespace zelk {

namespace {

// Without the key the transformer keeps the connection it was made with.
void read_connection(const Element& element, const char* key, Transformer2W& transformer) {
  if (const JsonValue* value = element.json.find(key)) transformer.set_conn(json_to<WindingsConnection>(*value, key));
}

}  // namespace

void read_device(const Element& element, Transformer2W& device) {
  // FIELD_AS ties a key to a member of another name, as "Sn" to nominal_power, and FIELD_BY hands
  // the key to a function, as "conn" to read_connection.
  read_fields_after<BranchParent>(
      element, device, FIELD(tolerance), FIELD(R), FIELD(X), FIELD(G), FIELD(B), FIELD(R0), FIELD(X0), FIELD(G0),
      FIELD(B0), FIELD(R2), FIELD(X2), FIELD(G2), FIELD(B2), FIELD(temp_base), FIELD(alpha), FIELD(tap_module_max),
      FIELD(tap_module_min), FIELD(tap_phase_max), FIELD(tap_phase_min), FIELD(temp_oper), FIELD(tap_module),
      FIELD(tap_phase_control_mode), FIELD(Pset), FIELD(Qset), FIELD_AS("Vset", vset), FIELD(tap_phase),
      FIELD(tap_module_control_mode), FIELD(regulation_bus), FIELD(regulation_branch), FIELD(HV), FIELD(LV),
      FIELD_AS("Sn", nominal_power), FIELD_AS("Pcu", copper_losses), FIELD_AS("Pfe", iron_losses),
      FIELD_AS("I0", no_load_current), FIELD_AS("Vsc", short_circuit_voltage), FIELD_BY("conn", read_connection),
      FIELD_AS("template", template_));
}

namespace {

// The two overloads let switch_as_a_whole treat both classes alike, though one has a plain member
// and the other a setter.
void switch_transformer(Transformer3W& transformer, bool active) { transformer.active = active; }
void switch_transformer(TransformerNW& transformer, bool active) { transformer.set_active(active); }

/// Transformers of several windings are switched as a whole, for all steps as for the first.
template <typename Transformer>
void switch_as_a_whole(const Element& element, const char* key, Transformer& transformer) {
  // With neither the plain key nor its series the transformer keeps its state.
  if (!element.json.find(key) && !element.json.find(std::string(key) + "_prof")) return;
  Profile<bool> series(element.nt, true);
  element.read(key, series);
  const bool first = series.get(0);
  switch_transformer(transformer, first);
  // Only the value of step 0 takes effect. A series of on, on, off switches the transformer on for
  // all steps, and the off that differs from the first causes the warning.
  if (std::ranges::contains(series.to_list(), !first)) {
    element.logger.add_warning("A transformer of several windings is on, or off, at every step as at the first",
                               transformer.name, "", "", device_type_to_text(transformer.device_type), "", key);
  }
}

template <auto set, typename Device>
void set_number(const Element& element, const char* key, Device& device) {
  if (const JsonValue* value = element.json.find(key)) (device.*set)(json_get_double(*value, key));
}

/// Sets a bus or a winding, or takes it away when the key names none.
template <typename Part, auto set>
void set_part(const Element& element, const char* key, Transformer3W& transformer) {
  // A missing key keeps the part that the transformer has, while a key with null or "None" takes
  // it away.
  if (!element.json.find(key)) return;
  const auto idtag = json_get_string_member(element.json, key, element.logger);
  (transformer.*set)(idtag ? element.lookup.find<Part>(*idtag, element.logger) : nullptr);
}

}  // namespace

// The name serves as both the key and the end of the setter's name: BUS(bus1) reads "bus1" through
// set_bus1.
#define BUS(name) FIELD_BY(#name, set_part<Bus, &Transformer3W::set_##name>)
#define WINDING(name) FIELD_BY(#name, set_part<Winding, &Transformer3W::set_##name>)
#define PAIR(name) FIELD_BY(#name, set_number<&Transformer3W::set_##name>)

void read_device(const Element& element, Transformer3W& device) {
  read_fields_after<PhysicalDevice>(
      element, device, FIELD_BY("active", switch_as_a_whole), BUS(bus0), BUS(bus1), BUS(bus2), BUS(bus3),
      WINDING(winding1), WINDING(winding2), WINDING(winding3), PAIR(V1), PAIR(V2), PAIR(V3), PAIR(r12), PAIR(r23),
      PAIR(r31), PAIR(x12), PAIR(x23), PAIR(x31), PAIR(rate12), PAIR(rate23), PAIR(rate31),
      // The ratings under their newer keys.
      FIELD_BY("rate1", set_number<&Transformer3W::set_rate12>),
      FIELD_BY("rate2", set_number<&Transformer3W::set_rate23>),
      FIELD_BY("rate3", set_number<&Transformer3W::set_rate31>), NUMBER_OR_TEXT(Pcu12), NUMBER_OR_TEXT(Pcu23),
      NUMBER_OR_TEXT(Pcu31), NUMBER_OR_TEXT(Vsc12), NUMBER_OR_TEXT(Vsc23), NUMBER_OR_TEXT(Vsc31), NUMBER_OR_TEXT(Pfe),
      NUMBER_OR_TEXT(I0), NUMBER_OR_TEXT(x), NUMBER_OR_TEXT(y));
  // With all six test values at zero there is nothing to derive from, so the impedances read
  // above, such as r12, stand. One value other than zero is enough to recompute.
  const auto tests = {device.Pcu12, device.Pcu23, device.Pcu31, device.Vsc12, device.Vsc23, device.Vsc31};
  if (std::ranges::any_of(tests, [](double value) { return value != 0.0; })) device.recompute(element.Sbase);
}

namespace {

void read_star_bus(const Element& element, const char* key, TransformerNW& transformer) {
  const auto idtag = json_get_string_member(element.json, key, element.logger);
  // Unlike in set_part, a key with null or "None" leaves the star that the transformer already
  // has.
  if (idtag) transformer.set_bus0(element.lookup.find<Bus>(*idtag, element.logger));
}

void read_winding_count(const Element& element, const char* key, TransformerNW& transformer) {
  const JsonValue* value = element.json.find(key);
  if (!value) return;
  // A negative count is raised to 0 before the cast, which would turn -1 into a huge unsigned
  // number.
  transformer.set_winding_count(
      static_cast<std::size_t>(std::max<std::int64_t>(json_to<std::int64_t>(*value, key), 0)));
}

}  // namespace

void read_device(const Element& element, TransformerNW& device) {
  read_fields_after<PhysicalDevice>(
      element, device, FIELD_BY("active", switch_as_a_whole), FIELD_BY("bus0", read_star_bus),
      FIELD_BY("winding_count", read_winding_count), FIELD_BY("Pfe", set_number<&TransformerNW::set_Pfe>),
      FIELD_BY("I0", set_number<&TransformerNW::set_I0>), NUMBER_OR_TEXT(x), NUMBER_OR_TEXT(y));
}

namespace {

bool has_nameplate(const Winding& winding) {
  return winding.copper_losses != 0.0 || winding.short_circuit_voltage != 0.0;
}

}  // namespace

void attach_windings(MultiCircuit& grid) {
  // Groups the windings by the bus at their `bus_to` end. The key is the pointer, so a winding and
  // its transformer must share the same Bus object, not just an equal idtag.
  std::unordered_map<std::shared_ptr<Bus>, std::vector<std::shared_ptr<Winding>>> windings_at;
  for (const auto& winding : grid.windings) windings_at[winding->bus_to].push_back(winding);

  for (const auto& transformer : grid.transformers_nw) {
    // A second transformer at the same star finds none: a winding belongs to one.
    const auto windings = std::exchange(windings_at[transformer->bus0()], {});
    // Kept because the next line clears the count, so that the windings are added from the first
    // place on.
    const std::size_t count = transformer->winding_count();
    transformer->set_winding_count(0);
    for (const auto& winding : windings) {
      // add_winding overwrites the winding's own switching, so it is copied first. It is put back
      // only under a transformer that is on; under one that is off, the winding stays as
      // add_winding left it.
      const Profile<bool> active = winding->active;
      transformer->add_winding(winding->bus_from, winding);  // switches it as the transformer is
      if (transformer->active()) winding->active = active;
    }
    // Neither number may cut the other short: a stated 3 with two windings found gives 3, a stated
    // 2 with four found gives 4.
    transformer->set_winding_count(std::max(count, windings.size()));
    // Without a nameplate the windings keep the impedances that they were read with.
    if (transformer->Pfe() != 0.0 || transformer->I0() != 0.0 ||
        std::ranges::any_of(windings, [](const auto& winding) { return has_nameplate(*winding); })) {
      transformer->recalculate_windings_from_definition(grid.Sbase);
    }
  }
}

}  // namespace zelk
