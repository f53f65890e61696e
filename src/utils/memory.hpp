#pragma once

#include <cstddef>

namespace zelk {

/// Lets the process keep the memory that it frees. A study frees and needs the same vectors thousands of times; handing
/// their pages back to the system each time costs as much as the mathematics. Called once, by the program or by the
/// module when Python loads it.
void keep_freed_memory();

/// Sets a block of memory to zero. The system lends pages of zeros when they are first touched: whatever stays
/// untouched of a large block costs neither time nor memory.
void clear_memory(void* block, std::size_t bytes);

/// Throws a `std::bad_alloc` that names both if results need more than the machine has, swap space included. Without it
/// the system would end the process in the midst of the study.
void require_memory(double bytes);

}  // namespace zelk
