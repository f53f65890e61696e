/*
 * Models transformers with several windings as a star: each winding is a two-winding branch from
 * its own bus to a shared star bus of 1 kV. The three-winding kind holds impedances and ratings
 * between pairs of windings, and its setters convert them and pass them on. The other kind leaves
 * the nameplate on each winding and computes the impedances there. Both connect a winding to its
 * buses before they complete its voltages, since missing ones are filled in from the buses.
 */
#include "engine/devices/transformer_multi.hpp"

#include <algorithm>

#include "engine/devices/catalogue.hpp"

namespace zelk {

namespace {

constexpr double star_voltage = 1.0;  // kV, made up: per unit voltages of a star mean nothing in kV

std::string winding_name(const std::string& transformer, std::size_t index) {
  return transformer + "_W" + std::to_string(index + 1);
}

bool has_short_circuit_test(double copper_losses, double short_circuit_voltage) {
  return copper_losses != 0.0 || short_circuit_voltage != 0.0;
}

}  // namespace

// Three windings

Transformer3W::Transformer3W(Transformer3WArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::Transformer3WDevice),
      nt(a.nt),
      active(a.active),
      x(a.x),
      y(a.y),
      buses_{std::move(a.bus0), std::move(a.bus1), std::move(a.bus2), std::move(a.bus3)},
      V_{a.V1, a.V2, a.V3},
      r_{a.r12, a.r23, a.r31},
      x_{a.x12, a.x23, a.x31},
      rate_{a.rate12, a.rate23, a.rate31} {
  if (!buses_[0]) buses_[0] = std::make_shared<Bus>(BusArgs{.nt = nt, .name = name + "_bus"});
  buses_[0]->Vnom = star_voltage;
  const std::array idtags{a.w1_idtag, a.w2_idtag, a.w3_idtag};
  for (std::size_t i = 0; i < windings_.size(); ++i) {
    windings_[i] = std::make_shared<Winding>(WindingArgs{.nt = nt,
                                                         .name = winding_name(name, i),
                                                         .idtag = idtags[i],
                                                         .bus_from = buses_[i + 1],
                                                         .bus_to = buses_[0],
                                                         .HV = V_[i],
                                                         .LV = star_voltage});
  }
  // Runs even when all pair values are 0, a case `delta_to_star` skips, so that the new windings
  // start with R, X, G and B at 0.
  compute_winding_impedances();
  delta_to_star();
}

void Transformer3W::set_bus(std::size_t i, std::shared_ptr<Bus> bus) {
  buses_[i] = std::move(bus);
  if (i == 0 && buses_[0]) buses_[0]->Vnom = star_voltage;
  connect_windings();
}

void Transformer3W::set_winding(std::size_t i, std::shared_ptr<Winding> winding) {
  windings_[i] = std::move(winding);
  connect_windings();
  delta_to_star();
}

void Transformer3W::set_voltage(std::size_t i, double kv) {
  // A 0 stays in `V_` while the winding gets a nominal voltage in its place, so a later change of
  // bus can fill it in anew.
  V_[i] = kv;
  apply_winding_voltages();
}

void Transformer3W::set_impedance(double& pair, double pu) {
  // Read before the write, because `pair` refers into `r_` or `x_`. Setting the last impedance
  // back to 0 must still reach the windings: x12 = 0.1 alone gives them X of 0.05, 0.05 and -0.05,
  // which would otherwise stay.
  const bool counted_before = has_pair_impedances();
  pair = pu;
  if (counted_before || has_pair_impedances()) compute_winding_impedances();
}

void Transformer3W::set_rating(double& pair, double mva) {
  pair = mva;
  delta_to_star();
}

void Transformer3W::connect_windings() {
  for (std::size_t i = 0; i < windings_.size(); ++i) {
    if (!windings_[i]) continue;
    windings_[i]->bus_from = buses_[i + 1];
    windings_[i]->bus_to = buses_[0];
  }
  apply_winding_voltages();
}

void Transformer3W::apply_winding_voltages() {
  for (std::size_t i = 0; i < windings_.size(); ++i) {
    if (windings_[i]) windings_[i]->set_hv_and_lv(V_[i], star_voltage);
  }
}

bool Transformer3W::has_pair_impedances() const {
  const auto is_set = [](double pu) { return pu != 0.0; };
  return std::ranges::any_of(r_, is_set) || std::ranges::any_of(x_, is_set);
}

void Transformer3W::delta_to_star() {
  if (has_pair_impedances()) compute_winding_impedances();
  for (std::size_t i = 0; i < windings_.size(); ++i) {
    // The rating of pair i goes to winding i, so rate23 lands on the second. One of 0 leaves the
    // winding's rating and power as they were; clearing a pair's rating doesn't clear the
    // winding's.
    if (!windings_[i] || rate_[i] <= 0.0) continue;
    windings_[i]->rate().fill(rate_[i]);
    windings_[i]->nominal_power = rate_[i];
  }
}

void Transformer3W::compute_winding_impedances() {
  // Winding i stands between the pairs i and i - 1: z_1 = (z_12 + z_31 - z_23) / 2
  const auto star = [](const std::array<double, 3>& z, std::size_t i) {
    // i + 2 stands for i - 1, as an unsigned index can't go below 0. With x12 = 0.10, x23 = 0.06
    // and x31 = 0.12 the windings get 0.08, 0.02 and 0.04, and any two add up to their pair again.
    // A negative result is kept.
    return (z[i] + z[(i + 2) % 3] - z[(i + 1) % 3]) / 2.0;
  };
  for (std::size_t i = 0; i < windings_.size(); ++i) {
    if (!windings_[i]) continue;
    Winding& winding = *windings_[i];
    winding.R = star(r_, i);
    winding.X = star(x_, i);
    winding.G = 0.0;
    winding.B = 0.0;
  }
}

void Transformer3W::recompute(double Sbase) {
  const std::array copper_losses{Pcu12, Pcu23, Pcu31};
  const std::array short_circuit_voltages{Vsc12, Vsc23, Vsc31};
  for (std::size_t i = 0; i < rate_.size(); ++i) {
    if (rate_[i] <= 0.0 || !has_short_circuit_test(copper_losses[i], short_circuit_voltages[i])) continue;
    const BranchImpedance pair =
        nameplate_to_impedance(rate_[i], copper_losses[i], Pfe, I0, short_circuit_voltages[i], Sbase);
    r_[i] = six_decimals(pair.R);
    x_[i] = six_decimals(pair.X);
  }
  // Once and after the loop, because each winding depends on all three pairs.
  delta_to_star();
}

// Any number of windings

namespace {

/// A missing rated power or rating takes the value of the other.
void match_power_and_rating(Winding& winding) {
  // Only entry 0 of the rating decides. Two positive values stay even if they differ, and so do
  // two missing ones.
  const double rating = winding.rate().get(0);
  if (winding.nominal_power <= 0.0 && rating > 0.0) {
    winding.nominal_power = rating;
  } else if (winding.nominal_power > 0.0 && rating <= 0.0) {
    winding.rate().fill(winding.nominal_power);
  }
}

void complete_voltages(Winding& winding) {
  const double bus_voltage = winding.bus_from ? winding.bus_from->Vnom : 1.0;
  // HV is taken as the bus end and LV as the star end. Negative values are replaced here because
  // `set_hv_and_lv` replaces only 0.
  winding.set_hv_and_lv(winding.HV > 0.0 ? winding.HV : bus_voltage, winding.LV > 0.0 ? winding.LV : star_voltage);
}

}  // namespace

TransformerNW::TransformerNW(TransformerNWArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::TransformerNWDevice),
      nt(a.nt),
      x(a.x),
      y(a.y),
      active_(a.active),
      Pfe_(a.Pfe),
      I0_(a.I0) {
  // The star bus must exist before `add_winding` attaches anything to it.
  set_bus0(std::move(a.bus0));
  // The larger of the count and the list of buses wins: two buses with a count of 3 give three
  // windings, the last without a bus, and four buses give four.
  const std::size_t fewest = a.winding_count == 0 && a.buses.empty() ? 3 : a.winding_count;
  for (auto& bus : a.buses) add_winding(std::move(bus));
  if (winding_count() < fewest) set_winding_count(fewest);
}

void TransformerNW::set_bus0(std::shared_ptr<Bus> bus) {
  bus0_ = bus ? std::move(bus) : std::make_shared<Bus>(BusArgs{.nt = nt, .name = name + "_bus", .xpos = x, .ypos = y});
  bus0_->is_internal = true;
  bus0_->Vnom = star_voltage;
  for (const auto& winding : windings_) winding->bus_to = bus0_;
}

void TransformerNW::set_active(bool active) {
  active_ = active;
  for (const auto& winding : windings_) winding->active.fill(active);
}

void TransformerNW::fill_from_design_values(double Pfe, double I0, double Sbase) {
  // Looks at the former values, so it must come before they are overwritten. If the new ones make
  // no complete test, the recalculation leaves G and B alone and the old core losses would remain.
  if (has_open_circuit_test()) {
    // What the former test gave goes with it.
    for (const auto& winding : windings_) winding->G = winding->B = 0.0;
  }
  Pfe_ = Pfe;
  I0_ = I0;
  recalculate_windings_from_definition(Sbase);
}

void TransformerNW::recalculate_windings_from_definition(double Sbase) {
  for (const auto& winding : windings_) {
    Winding& w = *winding;
    match_power_and_rating(w);
    if (w.nominal_power <= 0.0) {
      w.nominal_power = 1.0;
      match_power_and_rating(w);
    }
    complete_voltages(w);
    // The core counts once, so with an open-circuit test the other windings get G = B = 0. I0
    // refers to the first winding's power: 0.5 % of 50 MVA on a base of 100 MVA gives y = 0.0025.
    const bool carries_core = winding == windings_.front();
    const BranchImpedance impedance =
        nameplate_to_impedance(w.nominal_power, w.copper_losses, carries_core ? Pfe_ : 0.0, carries_core ? I0_ : 0.0,
                               w.short_circuit_voltage, Sbase);
    if (has_short_circuit_test(w.copper_losses, w.short_circuit_voltage)) {
      w.R = six_decimals(impedance.R);
      w.X = six_decimals(impedance.X);
    }
    if (has_open_circuit_test()) {
      w.G = six_decimals(impedance.G);
      w.B = six_decimals(impedance.B);
    }
  }
}

void TransformerNW::set_winding_count(std::size_t count) {
  constexpr std::size_t most_windings = 1000;  // a wrong number must not use up the memory
  // A transformer that grew past the limit through `add_winding` may keep its count or shrink, but
  // not grow further here.
  if (count > std::max(winding_count(), most_windings)) {
    throw std::invalid_argument("No transformer has " + std::to_string(count) + " windings");
  }
  if (count < winding_count()) {
    windings_.resize(count);
    buses_.resize(count);
  }
  while (winding_count() < count) add_winding();
}

std::shared_ptr<Winding> TransformerNW::add_winding(std::shared_ptr<Bus> bus, std::shared_ptr<Winding> winding,
                                                    const std::string& w_idtag, double nominal_voltage,
                                                    double nominal_power) {
  if (!winding) {
    const double bus_voltage = bus ? bus->Vnom : 1.0;
    winding = std::make_shared<Winding>(WindingArgs{.nt = nt,
                                                    .name = winding_name(name, winding_count()),
                                                    .idtag = w_idtag,
                                                    .HV = nominal_voltage > 0.0 ? nominal_voltage : bus_voltage,
                                                    .LV = star_voltage,
                                                    .nominal_power = std::max(nominal_power, 0.0)});
    winding->set_rate_val(winding->nominal_power);
  }
  // A given winding may bring its own bus, which `attach_winding` would otherwise overwrite with
  // an empty one.
  if (!bus) bus = winding->bus_from;
  attach_winding(*winding, bus, winding_count());
  windings_.push_back(winding);
  buses_.push_back(std::move(bus));
  return winding;
}

std::shared_ptr<Winding> TransformerNW::delete_winding(std::size_t index) {
  if (index >= winding_count()) throw std::out_of_range("Index out of range for transformer windings.");
  const auto position = static_cast<std::ptrdiff_t>(index);
  // A copy, because erasing destroys the entry or moves the next one into it. Nothing is read
  // through the pointer, so `relink` can drop empty entries this way.
  const std::shared_ptr<Winding> winding = windings_[index];
  windings_.erase(windings_.begin() + position);
  buses_.erase(buses_.begin() + position);
  return winding;
}

void TransformerNW::set_bus(std::size_t index, std::shared_ptr<Bus> bus) {
  // `at` throws before anything changes, and its check covers `buses_` too, as both lists have the
  // same length. A positive HV stays: a 110 kV winding moved to a 132 kV bus is still rated 110.
  attach_winding(*windings_.at(index), bus, index);
  buses_[index] = std::move(bus);
}

void TransformerNW::set_winding(std::size_t index, std::shared_ptr<Winding> winding, std::shared_ptr<Bus> bus) {
  // Looked up first, so that a wrong index throws before the winding is altered. The winding must
  // not be empty, since it is dereferenced below.
  std::shared_ptr<Winding>& place = windings_.at(index);
  if (!bus) bus = winding->bus_from;
  attach_winding(*winding, bus, index);
  place = std::move(winding);
  buses_[index] = std::move(bus);
}

void TransformerNW::attach_winding(Winding& winding, const std::shared_ptr<Bus>& bus, std::size_t index) const {
  match_power_and_rating(winding);
  // Must precede `complete_voltages`, which reads the voltage of this bus when HV is missing.
  winding.bus_from = bus;
  winding.bus_to = bus0_;
  if (winding.name == WindingArgs{}.name) winding.name = winding_name(name, index);
  complete_voltages(winding);
  winding.active.fill(active_);
}

bool TransformerNW::all_connected() const {
  // `all_of` is true for an empty list, so a transformer without windings needs the extra test to
  // count as not connected.
  return !buses_.empty() && std::ranges::all_of(buses_, [](const auto& bus) { return bus != nullptr; });
}

}  // namespace zelk
