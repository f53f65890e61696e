/*
 * Translates C++ exceptions of the type Notes into Python exceptions that carry their notes; other
 * exceptions leave the translator again, and pybind11 tries the next one.
 */
#include "engine/core/notes.hpp"
#include "python/bind.hpp"

namespace zelk {

void bind_exceptions(py::module_&) {
  py::register_local_exception_translator([](std::exception_ptr exception) {
    try {
      std::rethrow_exception(exception);
    } catch (const Notes& error) {
      py::detail::translate_exception(exception);  // as without notes
      // Takes over the pending Python error, so that `add_note` can be called on its exception
      // object before `restore` makes it pending again.
      py::error_already_set raised;
      for (const std::string& note : error.notes) raised.value().attr("add_note")(note);
      raised.restore();
    }
  });
}

}  // namespace zelk
