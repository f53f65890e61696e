#pragma once

namespace zelk {

/// Lets the process keep the memory that it frees. A study frees and needs the same vectors thousands of times; handing
/// their pages back to the system each time costs as much as the mathematics. Called once, by the program or by the
/// module when Python loads it.
void keep_freed_memory();

}  // namespace zelk
