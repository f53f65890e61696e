// Transformers with two, three and N windings.

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "engine/grid/multi_circuit.hpp"
#include "engine/io/archive/read_device.hpp"

namespace zelk {

namespace {

void read_connection(const Element& element, const char* key, Transformer2W& transformer) {
  if (const JsonValue* value = element.json.find(key)) transformer.set_conn(json_to<WindingsConnection>(*value, key));
}

}  // namespace

void read_device(const Element& element, Transformer2W& device) {
  read_fields_after<BranchParent>(element, device,
                                  {
                                      FIELD(tolerance),
                                      FIELD(R),
                                      FIELD(X),
                                      FIELD(G),
                                      FIELD(B),
                                      FIELD(R0),
                                      FIELD(X0),
                                      FIELD(G0),
                                      FIELD(B0),
                                      FIELD(R2),
                                      FIELD(X2),
                                      FIELD(G2),
                                      FIELD(B2),
                                      FIELD(temp_base),
                                      FIELD(alpha),
                                      FIELD(tap_module_max),
                                      FIELD(tap_module_min),
                                      FIELD(tap_phase_max),
                                      FIELD(tap_phase_min),
                                      FIELD(temp_oper),
                                      FIELD(tap_module),
                                      FIELD(tap_phase_control_mode),
                                      FIELD(Pset),
                                      FIELD(Qset),
                                      {"Vset", read_member<&Transformer2W::vset>},
                                      FIELD(tap_phase),
                                      FIELD(tap_module_control_mode),
                                      FIELD(regulation_bus),
                                      FIELD(regulation_branch),
                                      FIELD(HV),
                                      FIELD(LV),
                                      {"Sn", read_member<&Transformer2W::nominal_power>},
                                      {"Pcu", read_member<&Transformer2W::copper_losses>},
                                      {"Pfe", read_member<&Transformer2W::iron_losses>},
                                      {"I0", read_member<&Transformer2W::no_load_current>},
                                      {"Vsc", read_member<&Transformer2W::short_circuit_voltage>},
                                      {"conn", read_connection},
                                      {"template", read_member<&Transformer2W::template_>},
                                  });
}

namespace {

/// Whether a transformer that is switched as a whole is on: of a series, the first step counts.
bool read_active(const Element& element, bool active) {
  Profile<bool> series(element.nt, active);
  element.read("active", series);
  return series.get(0);
}

template <auto set, typename Device>
void set_number(const Element& element, const char* key, Device& device) {
  if (const JsonValue* value = element.json.find(key)) (device.*set)(json_get_double(*value, key));
}

/// Sets a bus or a winding, or takes it away when the key names none.
template <typename Part, auto set>
void set_part(const Element& element, const char* key, Transformer3W& transformer) {
  if (!element.json.find(key)) return;
  const auto idtag = json_get_string_member(element.json, key, element.logger);
  (transformer.*set)(idtag ? element.lookup.find<Part>(*idtag, element.logger) : nullptr);
}

}  // namespace

#define BUS(name) {#name, set_part<Bus, &Transformer3W::set_##name>}
#define WINDING(name) {#name, set_part<Winding, &Transformer3W::set_##name>}
#define PAIR(name) {#name, set_number<&Transformer3W::set_##name>}

void read_device(const Element& element, Transformer3W& device) {
  read_device(element, static_cast<PhysicalDevice&>(device));
  device.active = read_active(element, device.active);
  read_fields(element, device,
              {BUS(bus0),
               BUS(bus1),
               BUS(bus2),
               BUS(bus3),
               WINDING(winding1),
               WINDING(winding2),
               WINDING(winding3),
               PAIR(V1),
               PAIR(V2),
               PAIR(V3),
               PAIR(r12),
               PAIR(r23),
               PAIR(r31),
               PAIR(x12),
               PAIR(x23),
               PAIR(x31),
               PAIR(rate12),
               PAIR(rate23),
               PAIR(rate31),
               // The ratings under their newer keys.
               {"rate1", set_number<&Transformer3W::set_rate12>},
               {"rate2", set_number<&Transformer3W::set_rate23>},
               {"rate3", set_number<&Transformer3W::set_rate31>},
               NUMBER_OR_TEXT(Pcu12),
               NUMBER_OR_TEXT(Pcu23),
               NUMBER_OR_TEXT(Pcu31),
               NUMBER_OR_TEXT(Vsc12),
               NUMBER_OR_TEXT(Vsc23),
               NUMBER_OR_TEXT(Vsc31),
               NUMBER_OR_TEXT(Pfe),
               NUMBER_OR_TEXT(I0),
               NUMBER_OR_TEXT(x),
               NUMBER_OR_TEXT(y)});
  const auto tests = {device.Pcu12, device.Pcu23, device.Pcu31, device.Vsc12, device.Vsc23, device.Vsc31};
  if (std::ranges::any_of(tests, [](double value) { return value != 0.0; })) device.recompute(element.Sbase);
}

void read_device(const Element& element, TransformerNW& device) {
  read_device(element, static_cast<PhysicalDevice&>(device));
  device.set_active(read_active(element, device.active()));
  if (const auto bus0 = json_get_string_member(element.json, "bus0", element.logger)) {
    device.set_bus0(element.lookup.find<Bus>(*bus0, element.logger));
  }
  if (const JsonValue* value = element.json.find("winding_count")) {
    const auto count = json_to<std::int64_t>(*value, "winding_count");
    device.set_winding_count(static_cast<std::size_t>(std::max<std::int64_t>(count, 0)));
  }
  read_fields(element, device,
              {{"Pfe", set_number<&TransformerNW::set_Pfe>},
               {"I0", set_number<&TransformerNW::set_I0>},
               NUMBER_OR_TEXT(x),
               NUMBER_OR_TEXT(y)});
}

namespace {

bool has_nameplate(const Winding& winding) {
  return winding.copper_losses != 0.0 || winding.short_circuit_voltage != 0.0;
}

}  // namespace

void attach_windings(MultiCircuit& grid) {
  std::unordered_map<std::shared_ptr<Bus>, std::vector<std::shared_ptr<Winding>>> windings_at;
  for (const auto& winding : grid.windings) windings_at[winding->bus_to].push_back(winding);

  for (const auto& transformer : grid.transformers_nw) {
    // A second transformer at the same star finds none: a winding belongs to one.
    const auto windings = std::exchange(windings_at[transformer->bus0()], {});
    const std::size_t count = transformer->winding_count();
    transformer->set_winding_count(0);
    for (const auto& winding : windings) {
      const Profile<bool> active = winding->active;  // attaching it makes that the transformer's
      transformer->add_winding(winding->bus_from, winding);
      winding->active = active;
    }
    transformer->set_winding_count(std::max(count, windings.size()));
    // Without a nameplate the windings keep the impedances that they were read with.
    if (transformer->Pfe() != 0.0 || transformer->I0() != 0.0 ||
        std::ranges::any_of(windings, [](const auto& winding) { return has_nameplate(*winding); })) {
      transformer->recalculate_windings_from_definition(grid.Sbase);
    }
  }
}

}  // namespace zelk
