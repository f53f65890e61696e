#include "engine/grid/assets.hpp"

#include "engine/devices/line.hpp"

namespace zelk {

namespace {

template <typename T>
void append(std::deque<std::shared_ptr<T>>& list, const std::shared_ptr<T>& device, std::size_t nt) {
  if constexpr (requires { device->nt; }) check_nt_matches(nt, device->nt);
  list.push_back(device);
}

}  // namespace

Assets::Assets(std::size_t nt) : nt(nt), time_array(nt) {
  constexpr double hour = 3600.0;
  for (std::size_t t = 0; t < nt; ++t) time_array[t] = static_cast<double>(t) * hour;
}

#define KIND(list, Class, singular) \
  void Assets::add_##singular(const std::shared_ptr<Class>& val) { append(list, val, nt); }
#define FLUID_KIND(list, Class, singular)
#include "engine/grid/device_kinds.def"

}  // namespace zelk
