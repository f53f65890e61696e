#include "engine/core/logger.hpp"

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

void bind_logging(py::module_&) {}

}  // namespace zelk
