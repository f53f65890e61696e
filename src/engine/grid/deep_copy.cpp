// A deep copy clones every device, which leaves the clones referring to the originals' buses, groups and so on. Then
// each reference is aimed at the clone that carries the idtag of the device it names; one without a clone is dropped.

#include <parallel_hashmap/phmap.h>

#include <string_view>

#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

namespace {

template <typename T>
DeviceList<T> clone_device_list(const DeviceList<T>& list) {
  DeviceList<T> clones;
  for (const auto& device : list) clones.push_back(device ? std::make_shared<T>(*device) : nullptr);
  return clones;
}

/// The clones by kind and idtag, for each class that devices refer to. Of several with one idtag, the last counts.
class Clones {
 public:
  /// References find the clones of a list by their own class and by its bases.
  template <typename Device>
  void add(const DeviceList<Device>& list) {
    const auto add_as = [&]<typename T>(ByIdtag<T>& clones) {
      if constexpr (std::derived_from<Device, T>) {
        for (const auto& device : list) {
          if (device) clones[{device->device_type, device->idtag}] = device;
        }
      }
    };
    std::apply([&](auto&... clones) { (add_as(clones), ...); }, clones_);
  }

  template <typename... T>
  void relink(std::shared_ptr<T>&... references) const {
    ((references = find(references)), ...);
  }

  template <typename T>
  void relink(Profile<std::shared_ptr<T>>& series) const {
    std::shared_ptr<T> original, clone;  // neighbouring steps mostly name the same device
    series.transform([&](const std::shared_ptr<T>& device) {
      if (device != original) {
        original = device;
        clone = find(device);
      }
      return clone;
    });
  }

 private:
  template <typename T>
  struct ByIdtag : phmap::flat_hash_map<std::pair<DeviceType, std::string_view>, std::shared_ptr<EditableDevice>> {};

  template <typename T>
  std::shared_ptr<T> find(const std::shared_ptr<T>& device) const {
    if (!device) return nullptr;
    const auto& clones = std::get<ByIdtag<T>>(clones_);
    const auto clone = clones.find({device->device_type, device->idtag});
    return clone == clones.end() ? nullptr : std::static_pointer_cast<T>(clone->second);
  }

  std::tuple<ByIdtag<Area>, ByIdtag<Zone>, ByIdtag<Country>, ByIdtag<Substation>, ByIdtag<VoltageLevel>,
             ByIdtag<BranchGroup>, ByIdtag<InvestmentGroup>, ByIdtag<Bus>, ByIdtag<BranchParent>, ByIdtag<Winding>,
             ByIdtag<Generator>, ByIdtag<FluidNode>, ByIdtag<PhysicalDevice>>
      clones_;
};

// What each class refers to; for a class without an overload of its own, that of its nearest base counts.

void relink(const Clones&, EditableDevice&) {}

void relink(const Clones& clones, Investment& investment) { clones.relink(investment.group); }

void relink(const Clones& clones, Bus& bus) {
  clones.relink(bus.area, bus.zone, bus.country, bus.substation, bus.voltage_level);
}

void relink(const Clones& clones, BusBar& bar) { clones.relink(bar.voltage_level, bar.bus); }

void relink(const Clones& clones, BranchParent& branch) {
  clones.relink(branch.bus_from, branch.bus_to);
  clones.relink(branch.group);
}

void relink(const Clones& clones, ControllableBranchParent& branch) {
  relink(clones, static_cast<BranchParent&>(branch));
  clones.relink(branch.regulation_bus);
  clones.relink(branch.regulation_branch);
}

void relink(const Clones& clones, Vsc& vsc) {
  relink(clones, static_cast<BranchParent&>(vsc));
  clones.relink(vsc.bus_dc_n);
  clones.relink(vsc.control1_dev);
  clones.relink(vsc.control2_dev);
}

template <typename Transformer>
  requires requires(Transformer transformer) { transformer.windings(); }
void relink(const Clones& clones, Transformer& transformer) {
  transformer.relink([&](auto& reference) { clones.relink(reference); });
}

void relink(const Clones& clones, InjectionParent& injection) { clones.relink(injection.bus); }

void relink(const Clones& clones, Generator& generator) {
  clones.relink(generator.bus);
  clones.relink(generator.control_bus);
}

void relink(const Clones& clones, ControllableShunt& shunt) {
  clones.relink(shunt.bus);
  clones.relink(shunt.control_bus);
}

void relink(const Clones& clones, FluidNode& node) { clones.relink(node.bus); }

void relink(const Clones& clones, FluidPath& path) { clones.relink(path.source, path.target); }

void relink(const Clones& clones, FluidInjectionTemplate& unit) {
  clones.relink(unit.plant);
  clones.relink(unit.generator);
}

}  // namespace

MultiCircuit MultiCircuit::deep_copy() const {
  MultiCircuit copy(nt, name, idtag, Sbase, fBase);
  for (std::size_t t = 0; t < time_array.n_elem; ++t) copy.set_time_at(t, time_array[t]);
#define KIND(list, Class, singular, words) copy.list = clone_device_list(list);
#include "engine/grid/device_kinds.def"

  Clones clones;
#define KIND(list, Class, singular, words) clones.add(copy.list);
#include "engine/grid/device_kinds.def"
#define KIND(list, Class, singular, words) \
  for (const auto& device : copy.list) {   \
    if (device) relink(clones, *device);   \
  }
#include "engine/grid/device_kinds.def"
  return copy;
}

}  // namespace zelk
