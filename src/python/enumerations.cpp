#include "engine/core/enumerations.hpp"

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

template <typename E>
void bind_enum(py::module_& m, const char* name) {
  py::enum_<E> cls(m, name, py::module_local());
  for (const EnumMember& member : enum_members<E>()) cls.value(member.name, static_cast<E>(member.value));
}

}  // namespace

void bind_enums(py::module_& m) {
#define MODEL_ENUMERATIONS_ONLY
#define MEMBER(name, value)
#define TEXT_MEMBER(name, value, text)
#define ENUMERATION(name, members) bind_enum<name>(m, #name);
#include "engine/core/enumerations.def"
}

}  // namespace zelk
