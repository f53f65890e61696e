/*
 * Exposes the device container and the grid to Python. The list in `device_kinds.def` is expanded
 * twice, first into a list property for a kind and then into its add and delete methods. Fluid
 * kinds get a list that can be read but not assigned, and no methods here. A getter hands out a
 * copy, so a grid changes through the methods or by assigning a whole list. `bind_grid` binds
 * `Assets` before `MultiCircuit`, which names it as its base: pybind11 refuses a base class that
 * isn't registered yet.
 */
#include <algorithm>

#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

using AssetsClass = py::class_<Assets>;

/// What docstrings call a device of the class.
std::string word_for(const std::string& class_name) {
  // Two class names get another word; the rest come back unchanged, so `TransformerNW` stays
  // `TransformerNW`.
  if (class_name == "Transformer2W") return "Transformer";
  if (class_name == "Transformer3W") return "Transformer3w";
  return class_name;
}

template <typename T>
void def_read_only_list(AssetsClass& cls, const char* name, DeviceList<T> Assets::* list, const std::string& word) {
  // The lambda returns by value, which makes the copy. pybind11 copies the docstring too, so the
  // temporary string may go once the call ends.
  cls.def_property_readonly(
      name, [list](const Assets& assets) { return assets.*list; }, ("Sequence of " + word + " objects.").c_str());
}

template <typename T>
void def_list(AssetsClass& cls, const char* name, DeviceList<T> Assets::* list, const std::string& singular,
              const std::string& word) {
  // A None in the Python list arrives as a null pointer. The check comes before the move, so a
  // refused assignment leaves the old list as it was; an empty list passes and clears it. `name`
  // is captured as a bare pointer, so it has to outlive the binding, as the literals from `#list`
  // do.
  const auto write = [list, name](Assets& assets, DeviceList<T> devices) {
    if (std::ranges::contains(devices, nullptr)) throw py::type_error(std::string(name) + " cannot hold None");
    assets.*list = std::move(devices);
  };
  cls.def_property(
      name, [list](const Assets& assets) { return assets.*list; }, write,
      ("Sequence of " + word + " objects.\n\nThe list is a copy: `add_" + singular + "` adds to the grid.").c_str());
}

template <typename T>
void def_operations(AssetsClass& cls, const std::string& singular, const std::string& word,
                    void (Assets::*add)(const std::shared_ptr<T>&), void (Assets::*remove)(const std::shared_ptr<T>&),
                    void (Assets::*remove_at)(std::size_t)) {
  // Shared middle of two docstrings: it ends the summary sentence and stops at "Object to ", which
  // the callers finish with their verb.
  const std::string parameter = ".\n\nParameters\n----------\nval : " + word + "\n    Object to ";
  const std::string add_name = "add_" + singular;
  const std::string add_doc = "Add a new " + word + " instance to the container" + parameter + "add.";
  // This kind takes a second argument, so its two-argument overload is named here instead of using
  // `add`. Python callers who leave `add_middle_bus` out get true.
  if constexpr (std::is_same_v<T, TransformerNW>) {
    cls.def(add_name.c_str(), py::overload_cast<const std::shared_ptr<T>&, bool>(&Assets::add_transformer_nw),
            py::arg("val").none(false), py::arg("add_middle_bus") = true, add_doc.c_str());
  } else {
    cls.def(add_name.c_str(), add, py::arg("val").none(false), add_doc.c_str());
  }
  // `none(false)` makes pybind11 raise a TypeError for None, so no null pointer reaches the
  // container.
  cls.def(
      ("delete_" + singular).c_str(), remove, py::arg("val").none(false),
      ("Remove an existing " + word + " from the container" + parameter + "remove (it must already exist).").c_str());
  // The index is unsigned: pybind11 rejects -1 with a TypeError instead of counting from the end.
  cls.def(
      ("delete_" + singular + "_at").c_str(), remove_at, py::arg("index"),
      ("Remove a(n) " + word +
       " by its positional index.\n\nParameters\n----------\nindex : int\n    Zero-based position of the element to "
       "delete.")
          .c_str());
}

void bind_assets(py::module_& m) {
  AssetsClass cls(m, "Assets", py::module_local(), R"(The devices of a grid: a list for each kind.

A list that is read is a copy: take it out of loops. Add devices with the methods, or assign a whole list.)");
  cls.def(py::init<std::size_t>(), py::arg("nt") = 1,
          "Create an Assets container.\n\nParameters\n----------\nnt : int, optional\n    Number of time steps to "
          "allocate. Defaults to 1.");
  cls.def_readonly("time_array", &Assets::time_array, R"(1-D NumPy array of time stamps used by the simulation.

In seconds. They can't be set: a grid made in Python has an hour each, from 0 on; one from an archive has the Unix times
of its file.)");
// Both macros are defined again below with other bodies. That compiles only if the included list
// undefines them at its end, as nothing here does.
#define KIND(list, Class, singular, words) def_list(cls, #list, &Assets::list, #singular, word_for(#Class));
#define FLUID_KIND(list, Class, singular, words) def_read_only_list(cls, #list, &Assets::list, word_for(#Class));
#include "engine/grid/device_kinds.def"

#define KIND(list, Class, singular, words)                                                                     \
  def_operations<Class>(cls, #singular, word_for(#Class), &Assets::add_##singular, &Assets::delete_##singular, \
                        &Assets::delete_##singular##_at);
// Empty on purpose: the list names fluid kinds as well, and in this second pass they must expand
// to nothing.
#define FLUID_KIND(list, Class, singular, words)
#include "engine/grid/device_kinds.def"
}

void bind_multi_circuit(py::module_& m) {
  py::class_<MultiCircuit, Assets> cls(m, "MultiCircuit", py::module_local(),
                                       R"(Grid: its devices with their time series, the time steps and the base values.

Its number of steps is that of its making; a grid from a MATPOWER or RAW file has one. They are an hour apart, but for
those from an archive. Make each device with the number of steps of its grid.
`compile(grid).Sbase` tells the base power.)");
  // The Python order differs from that of C++, where `idtag` comes before the two base values.
  // `Sbase` and `fBase` are both doubles, so swapping them would still compile.
  cls.def(
      py::init([](std::size_t nt, std::string name, double Sbase, double fBase, const std::string& idtag) {
        return MultiCircuit(nt, std::move(name), idtag, Sbase, fBase);
      }),
      py::arg("nt") = 1, py::arg("name") = "", py::arg("Sbase") = 100.0, py::arg("fBase") = 50.0, py::arg("idtag") = "",
      "Constructor for MultiCircuit.\n\n:param nt: Number of time steps.\n:param name: Name of the grid.\n:param "
      "Sbase: Base power (MVA).\n:param fBase: Frequency (Hz, only stored).\n:param idtag: Unique identifier. Empty: "
      "it gets a new one.");
  cls.def("__str__", [](const MultiCircuit& grid) { return grid.name; }, "Get the name of the grid.");
  cls.def("__repr__", [](const MultiCircuit& grid) { return grid.name; }, "Get the name of the grid.");
}

}  // namespace

void bind_grid(py::module_& m) {
  bind_assets(m);
  bind_multi_circuit(m);
}

}  // namespace zelk
