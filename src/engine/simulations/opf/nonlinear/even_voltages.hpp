#pragma once

#include "engine/simulations/opf/nonlinear/opf_model.hpp"

namespace zelk {

/// Lets the magnitudes that the model starts from agree along its branches, as far as their limits allow.
void even_out_voltages(OpfModel& model);

}  // namespace zelk
