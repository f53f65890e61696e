#include "engine/core/profile.hpp"

namespace zelk {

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
