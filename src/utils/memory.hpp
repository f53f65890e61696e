#pragma once

#include <cstddef>
#include <filesystem>

namespace zelk {

/// Lets the process keep the memory that it frees. A study frees and needs the same vectors thousands of times; handing
/// their pages back to the system each time costs as much as the mathematics. Called once, by the program or by the
/// module when Python loads it.
void keep_freed_memory();

/// Sets a block of memory to zero. The system lends pages of zeros when they are first touched: whatever stays
/// untouched of a large block costs neither time nor memory. To touch them takes longer, so that a block below 32 MB is
/// large only where most of it `stays_empty`.
void clear_memory(void* block, std::size_t bytes, bool stays_empty = false);

/// The bytes that the control groups of this process leave to it: a container or a batch system limits them. Their
/// files are looked for below `root`.
double memory_limit(const std::filesystem::path& root = "/");

/// The bytes that this process can have, swap space included.
double usable_memory();

/// Throws a `std::bad_alloc` that names both if results need more than that. Without it the system would end the
/// process in the midst of the study.
void require_memory(double bytes);

}  // namespace zelk
