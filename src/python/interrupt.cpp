// Python notes a signal at once, but runs its handler only between two instructions of its own. A study is a single
// one, so that the engine asks for the handlers while it computes.

#include "engine/core/interrupt.hpp"

#include <unistd.h>

#include "python/bind.hpp"

namespace zelk {

namespace {

/// Whether a handler raises an exception, as Python's own does at Ctrl-C. It stays set until the study has ended.
bool run_signal_handlers() {
  // Python handles signals in the process's first thread. No other has to wait for the interpreter lock here.
  if (gettid() != getpid()) return false;
  const PyGILState_STATE state = PyGILState_Ensure();
  const bool has_raised = PyErr_Occurred() != nullptr || PyErr_CheckSignals() != 0;
  PyGILState_Release(state);
  return has_raised;
}

void raise_interrupted(std::exception_ptr exception) {
  try {
    std::rethrow_exception(exception);
  } catch (const Interrupted&) {
    if (PyErr_Occurred() == nullptr) PyErr_SetNone(PyExc_KeyboardInterrupt);
  }
}

}  // namespace

void bind_interrupt(py::module_&) {
  set_interrupt_source(run_signal_handlers);
  py::register_local_exception_translator(raise_interrupted);
}

}  // namespace zelk
