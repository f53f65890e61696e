/*
 * Throws the error for a step beyond a series' end, and instantiates Profile once for each type
 * that the header declares extern.
 */
#include "engine/core/profile.hpp"

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"

namespace zelk {

void refuse_step(std::size_t step, std::size_t size) {
  const std::string message =
      zelk::format("vector::_M_range_check: __n (which is {}) >= this->size() (which is {})", step, size);
  throw Noted(std::out_of_range(message), zelk::format("Step {} is beyond the {} steps of the series", step, size));
}

// Each line needs its extern twin in the header. Every member has to compile for each type listed,
// except init_from_values, whose constraint admits double alone.
template class Profile<double>;
template class Profile<bool>;
template class Profile<std::int64_t>;
template class Profile<std::uint64_t>;
template class Profile<TapModuleControl>;
template class Profile<TapPhaseControl>;
template class Profile<ConverterControlType>;
template class Profile<std::shared_ptr<Bus>>;
template class Profile<std::shared_ptr<PhysicalDevice>>;

}  // namespace zelk
