/*
 * Throws std::invalid_argument at the first setting that fails, numbers before names, and changes
 * nothing.
 */
#include "engine/simulations/curtailment/curtailment_options.hpp"

#include <cmath>
#include <stdexcept>

namespace zelk {

void CurtailmentOptions::check_numbers() const {
  if (srap_top_n <= 0) throw std::invalid_argument("srap_top_n must be positive");
  // Infinity would pass the comparison alone, hence isfinite. Without a factor there is nothing to
  // check.
  if (line_contingency_factor && !(std::isfinite(*line_contingency_factor) && *line_contingency_factor > 0.0)) {
    throw std::invalid_argument("line_contingency_factor must be finite and positive");
  }
}

void CurtailmentOptions::check() const {
  check_numbers();
  if (std::isnan(ptdf_threshold)) throw std::invalid_argument("ptdf_threshold must be a number");
  if (rank_by != "absolute" && rank_by != "relative") {
    throw std::invalid_argument("rank_by must be 'absolute' or 'relative'");
  }
  // The name matters only while buses are bagged; otherwise any text passes, whereas rank_by is
  // checked regardless.
  if (bag_buses && within_band != "proportional" && within_band != "reduce_first" && within_band != "alleviate_first") {
    throw std::invalid_argument("within_band must be 'proportional', 'reduce_first' or 'alleviate_first'");
  }
}

}  // namespace zelk
