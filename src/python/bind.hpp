#pragma once

// What every binding file needs. A device class is bound by naming each constructor argument and each member once, as
// a pointer to it: type and default come from there.

#include <pybind11/complex.h>
#include <pybind11/pybind11.h>
#include <pybind11/stl.h>

#include <algorithm>
#include <array>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/core/profile.hpp"

namespace py = pybind11;

namespace pybind11::detail {

// Numbers are taken from anything that NumPy makes an array of, and given as a list.
template <typename T>
  requires std::is_arithmetic_v<T>
struct type_caster<std::vector<T>> : list_caster<std::vector<T>, T> {
  static constexpr auto name = const_name<std::is_same_v<T, bool>>(
      io_name("numpy.typing.ArrayLike", "list[bool]"),
      io_name<std::is_integral_v<T>>("numpy.typing.ArrayLike", "list[int]", "numpy.typing.ArrayLike", "list[float]"));

  /// A mask of steps is no list of them, though True and False are 1 and 0 to Python.
  bool load(handle source, bool convert) {
    if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
      const bool is_list = isinstance<sequence>(source) && len(source) > 0;
      if (is_list && make_caster<bool>().load(reinterpret_borrow<sequence>(source)[0], false)) return false;
    }
    return list_caster<std::vector<T>, T>::load(source, convert);
  }
};
template <std::size_t n>
struct type_caster<std::vector<std::array<double, n>>>
    : list_caster<std::vector<std::array<double, n>>, std::array<double, n>> {
  static constexpr auto name = io_name("numpy.typing.ArrayLike", "list[list[float]]");
};

/// Whoever assigns numbers to a series is told what to write instead.
template <typename T>
struct type_caster<zelk::Profile<T>> : type_caster_base<zelk::Profile<T>> {
  bool load(handle source, bool convert) {
    if (!source.is_none() && type_caster_base<zelk::Profile<T>>::load(source, convert)) return true;
    throw type_error(
        "A series takes its values by fill(value), the same for all steps, or init_dense(values). Assign it afterwards "
        "where the property gives a copy, as Pmax does");
  }
};

}  // namespace pybind11::detail

namespace zelk {

#define AREA(bind) void bind(py::module_& m);
#include "python/areas.def"

/// A class of the device model: held by shared pointer, registered for this module alone.
template <typename Device, typename... Base>
using DeviceClass = py::class_<Device, Base..., std::shared_ptr<Device>>;

template <typename Device, typename... Base>
DeviceClass<Device, Base...> device_class(py::module_& m, const char* name, const char* doc = "") {
  return {m, name, py::module_local(), doc};
}

/// A class that `declare_device_classes` has made, to be given its members.
template <typename Device>
DeviceClass<Device> declared() {
  return py::reinterpret_borrow<DeviceClass<Device>>(py::type::of<Device>());
}

/// The same for a class that devices hold by value.
template <typename Value>
py::class_<Value> declared_value() {
  return py::reinterpret_borrow<py::class_<Value>>(py::type::of<Value>());
}

/// A constructor argument: a member of the class's aggregate of arguments.
template <typename Args, typename Member, bool is_required>
struct Argument {
  Member Args::* member;
  const char* name;
  const char* text;  // as `ArgumentText` has it
};

template <typename Args, typename Member>
Argument<Args, Member, true> required(Member Args::* member, const char* name, const char* text = nullptr) {
  return {member, name, text};
}

/// Its default is the aggregate's.
template <typename Args, typename Member>
Argument<Args, Member, false> optional(Member Args::* member, const char* name, const char* text = nullptr) {
  return {member, name, text};
}

// An argument that has the name of its member: of `Args`, as whoever uses this calls the aggregate.
#define REQUIRED(member, ...) required(&Args::member, #member __VA_OPT__(, ) __VA_ARGS__)
#define OPTIONAL(member, ...) optional(&Args::member, #member __VA_OPT__(, ) __VA_ARGS__)

template <typename Args, typename Member, bool is_required>
auto python_argument(const Argument<Args, Member, is_required>& argument) {
  if constexpr (is_required) {
    return py::arg(argument.name);
  } else if constexpr (requires(Member m) { m.use_count(); }) {
    return py::arg(argument.name) = py::none();  // an empty reference, to a class that may not be registered yet
  } else {
    return py::arg(argument.name) = Args{}.*argument.member;
  }
}

/// The first paragraph of the help of a property.
inline std::string text_of_property(py::handle cls, const char* name) {
  const py::object text = py::getattr(py::getattr(cls, name, py::none()), "__doc__", py::none());
  if (!py::hasattr(cls, name) || text.is_none()) return "";
  const std::string doc = py::str(text);
  return doc.substr(0, doc.find("\n\n"));
}

/// An argument in the help of a constructor. Its text is that of the property with the same name, or of the property
/// that `text` names, or else `text` itself.
struct ArgumentText {
  const char* name;
  const char* text = nullptr;
};

inline std::string text_of_argument(py::handle cls, const ArgumentText& argument) {
  const std::string of_property = text_of_property(cls, argument.text ? argument.text : argument.name);
  if (!of_property.empty()) return of_property;
  if (argument.text) return argument.text;
  if (!py::hasattr(cls, "get_idtag")) return "";
  // What every device is made with, and no property has.
  constexpr std::pair<std::string_view, const char*> identity[] = {
      {"nt", "Number of time steps, the same as the grid's."},
      {"name", "Name, as tables and logs show it."},
      {"idtag", "Unique identifier. Empty: it gets a new one."},
      {"code", "Name in another system."},
      {"device_type", "Kind of the device."},
      {"comment", "Remark (only stored)."},
  };
  const auto* found =
      std::ranges::find(identity, std::string_view(argument.name), [](const auto& e) { return e.first; });
  return found == std::end(identity) ? "" : found->second;
}

/// The help of a constructor: the summary and a line for each argument. The properties have to be bound before.
inline std::string constructor_doc(py::handle cls, const std::string& summary,
                                   std::initializer_list<ArgumentText> arguments) {
  std::string doc = summary.empty() ? "" : summary + "\n";
  for (const ArgumentText& argument : arguments) {
    const std::string text = text_of_argument(cls, argument);
    if (!text.empty()) doc += std::string("\n:param ") + argument.name + ": " + text;
  }
  return doc;
}

/// Binds the constructor that takes the aggregate. It comes after the members, whose help its arguments take.
template <typename Class, typename Args, typename... Members, bool... is_required>
void def_init(Class& cls, const std::string& summary, Argument<Args, Members, is_required>... arguments) {
  using Device = typename Class::type;
  const std::string doc = constructor_doc(cls, summary, {{arguments.name, arguments.text}...});
  cls.def(py::init([... member = arguments.member](Members... values) {
            Args args;
            ((args.*member = std::move(values)), ...);
            return std::make_shared<Device>(std::move(args));
          }),
          python_argument(arguments)..., doc.c_str());
}

/// Binds `set_<x>_val`: the whole series takes one value.
template <typename Class, typename Owner, typename T>
void def_fill(Class& cls, const char* name, Profile<T> Owner::* series,
              const char* doc = "Set every step to one value.") {
  using Device = typename Class::type;
  cls.def(name, [series](Device& device, T val) { (device.*series).fill(std::move(val)); }, py::arg("val"), doc);
}

/// Binds a series and the method `set_<name>_val` that fills it.
template <typename Class, typename Owner, typename T>
void def_series(Class& cls, const std::string& name, Profile<T> Owner::* series, const char* doc = "",
                const char* fill_doc = "Set every step to one value.") {
  cls.def_readwrite(name.c_str(), series, doc);
  def_fill(cls, ("set_" + name + "_val").c_str(), series, fill_doc);
}

/// Binds a series of which Python gets a copy: only assigning it changes the device.
template <typename Class, typename Owner, typename T>
void def_copied(Class& cls, const char* name, Profile<T> Owner::* series, const char* doc = "") {
  using Device = typename Class::type;
  cls.def_property(
      name, [series](const Device& device) { return device.*series; },
      [series](Device& device, const Profile<T>& val) { device.*series = val; },
      (std::string(doc) + "\n\nThis is a copy: assign it to change the device.").c_str());
}

/// Binds `get_<x>_at`: the value of one step.
template <typename Class, typename Owner, typename T>
void def_get_at(Class& cls, const char* name, Profile<T> Owner::* series,
                const char* doc = "Get the value of a step.") {
  using Device = typename Class::type;
  cls.def(
      name, [series](const Device& device, std::size_t t) -> T { return (device.*series).get(t); }, py::arg("t"), doc);
}

}  // namespace zelk
