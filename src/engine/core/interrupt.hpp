#pragma once

#include <atomic>

namespace zelk {

/// Ends a study that its user has stopped. It is no std::exception: whoever catches a solver's failure lets it pass.
struct Interrupted {};

/// Throws `Interrupted` once the user has stopped the study that this thread works for. Whatever may run for longer
/// than a second calls it: it costs nothing worth counting, in a solver's iterations either.
void check_interrupt();

/// The same as an answer, for those who may not throw. It stays true until `Interrupted` has left the study.
bool is_interrupted();

/// Sets the question whether the user wants to stop what the calling thread does. Once it says yes, it says so until
/// the study has ended.
void set_interrupt_source(bool (*source)());

/// From now on this thread works for a study that ends when `stop` becomes true.
void obey(const std::atomic<bool>& stop);

}  // namespace zelk
