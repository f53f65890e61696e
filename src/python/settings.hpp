#pragma once

#include "python/bind.hpp"

namespace zelk {

/// Binds a record of settings: each is an argument of the constructor and a property. A new one comes last: scripts may
/// give the others by their place.
template <typename Class, typename... Settings>
void def_settings(Class& cls, const std::string& summary, Settings... settings) {
  def_init(cls, summary, settings...);
  (cls.def_readwrite(settings.name, settings.member, settings.text), ...);
}

}  // namespace zelk
