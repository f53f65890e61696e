// References can run in a circle: a transformer regulates its own flow, two converters watch each other. Such devices
// would keep one another alive for ever. So a grid that ends looks who still holds them from outside, and cuts the
// references of those that nobody reaches any more. Only references from branch to branch can close a circle: all
// others lead from branches and injections down to buses, groups and catalogues.
// Usual term: cycle collection.

#include "engine/grid/circles.hpp"

#include <unordered_map>

#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

using Branch = std::shared_ptr<BranchParent>;

/// Gives each reference to another device, as often as it is held, and stores what `f` returns.
template <typename F>
void replace_references(BranchParent& branch, F&& f) {
  if (auto* regulating = dynamic_cast<ControllableBranchParent*>(&branch)) {
    regulating->regulation_branch = f(regulating->regulation_branch);
  } else if (auto* converter = dynamic_cast<Vsc*>(&branch)) {
    converter->control1_dev.transform(f);
    converter->control2_dev.transform(f);
  }
}

template <typename F>
void for_each_reference(BranchParent& branch, F&& f) {
  replace_references(branch, [&]<typename T>(const std::shared_ptr<T>& device) {
    f(static_cast<const EditableDevice*>(device.get()));
    return device;
  });
}

bool refers_to_branch(BranchParent& branch) {
  bool found = false;
  for_each_reference(branch, [&](const EditableDevice* device) {
    found = found || dynamic_cast<const BranchParent*>(device) != nullptr;
  });
  return found;
}

/// The branches that may stand in a circle, each once.
class Circle {
 public:
  template <typename T>
  void add(const DeviceList<T>& list) {
    for (const auto& device : list) {
      if (device && refers_to_branch(*device)) members_.try_emplace(device.get(), Member{device});
    }
  }

  /// To be called when the lists hold the devices no more.
  void cut() {
    for (auto& [_, member] : members_) {
      for_each_reference(*member.branch, [&](const EditableDevice* device) {
        if (Member* other = find(device)) ++other->references;
      });
    }
    for (auto& [_, member] : members_) {
      if (member.branch.use_count() > 1 + member.references) keep(member);
    }
    for (auto& [_, member] : members_) {
      if (member.is_held) continue;
      replace_references(*member.branch, []<typename T>(const std::shared_ptr<T>&) { return std::shared_ptr<T>(); });
    }
  }

 private:
  struct Member {
    Branch branch;
    long references = 0;   // from other members
    bool is_held = false;  // from outside, perhaps through other members
  };

  Member* find(const EditableDevice* device) {
    const auto member = members_.find(device);
    return member == members_.end() ? nullptr : &member->second;
  }

  void keep(Member& first) {
    std::vector<Member*> open{&first};
    while (!open.empty()) {
      Member& member = *open.back();
      open.pop_back();
      if (std::exchange(member.is_held, true)) continue;
      for_each_reference(*member.branch, [&](const EditableDevice* device) {
        if (Member* other = find(device)) open.push_back(other);
      });
    }
  }

  std::unordered_map<const EditableDevice*, Member> members_;
};

}  // namespace

void release_devices(Assets& assets) {
  Circle circle;
  circle.add(assets.transformers);
  circle.add(assets.windings);
  circle.add(assets.vscs);
#define KIND(list, Class, singular, words) assets.list.clear();
#include "engine/grid/device_kinds.def"
  circle.cut();
}

}  // namespace zelk
