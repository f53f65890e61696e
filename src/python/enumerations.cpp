/*
 * Exposes the model's enumerations as Python classes. `bind_enums` expands the definition list
 * into one `bind_enum` call per enumeration; this registers the class, and the untemplated
 * `add_members` gives it constructor, comparison, conversion and members. That works because the
 * values are read and written as plain ints, whatever the enumeration.
 */
#include "engine/core/enumerations.hpp"

#include "python/bind.hpp"
#include "python/enumeration_texts.hpp"

namespace zelk {

namespace {

/// The integer behind a member. Python can call a method of the class on any object.
int value_of(py::handle member, py::handle cls) {
  if (py::isinstance(member, cls)) {
    // Reads the stored pointer without a typed cast. It is null for an object whose `__init__`
    // hasn't run, as after `cls.__new__(cls)`; that ends in the TypeError, too.
    const auto object = reinterpret_cast<py::detail::instance*>(member.ptr())->get_value_and_holder();
    if (const void* value = object.value_ptr()) return *static_cast<const int*>(value);
  }
  throw py::type_error("This is no member of the enumeration");
}

/// Gives the class what py::enum_ would: that compiles ten functions for each of the forty enumerations, while all of
/// them are an int to C++.
void add_members(py::module_& m, py::handle cls, const char* name, std::span<const EnumMember> members) {
  // Assigns without passing a sibling, so a function replaces one of the same name and doesn't
  // become its overload. The `__eq__` and `__ne__` from `base.init` are replaced this way.
  const auto def = [cls](const char* name, auto function, const auto&... extra) {
    cls.attr(name) = py::cpp_function(function, py::name(name), py::is_method(cls), extra...);
  };
  const auto construct = [](py::detail::value_and_holder& object, int value) { object.value_ptr() = new int(value); };
  const auto to_int = [cls](py::handle self) { return value_of(self, cls); };
  const auto equal = [cls](py::handle self, py::handle other) {
    return py::isinstance(other, cls) && value_of(self, cls) == value_of(other, cls);
  };

  py::detail::enum_base base(cls, m);
  base.init(/*is_arithmetic=*/false, /*is_convertible=*/false);
  def("__init__", construct, py::detail::is_new_style_constructor(), py::arg("value"), "Get the member by its value.");
  def("__setstate__", construct, py::detail::is_new_style_constructor(), py::arg("state"));
  def("__int__", to_int);
  def("__index__", to_int);
  def("__eq__", equal, py::arg("other"));
  def("__ne__", [equal](py::handle self, py::handle other) { return !equal(self, other); }, py::arg("other"));
  const py::handle property(reinterpret_cast<PyObject*>(&PyProperty_Type));
  cls.attr("value") = property(py::cpp_function(to_int, py::name("value"), py::is_method(cls)));

  // `cls(...)` runs the `__init__` defined above, so the loop has to come last.
  for (const EnumMember& member : members) base.value(member.name, cls(member.value), text_of(name, member));
}

template <typename E>
void bind_enum(py::module_& m, const char* name) {
  // An enumeration of another width would be read wrongly through the `int` pointer.
  static_assert(std::is_same_v<std::underlying_type_t<E>, int>);
  add_members(m, py::class_<E>(m, name, py::module_local(), summary_of(name)), name, enum_members<E>());
}

}  // namespace

void bind_enums(py::module_& m) {
#define MODEL_ENUMERATIONS_ONLY
// Member lists expand to nothing here: the members come from `enum_members`.
#define MEMBER(name, value)
#define TEXT_MEMBER(name, value, text)
#define ENUMERATION(name, members) bind_enum<name>(m, #name);
#include "engine/core/enumerations.def"
}

}  // namespace zelk
