#include "engine/core/interrupt.hpp"

#include <chrono>

namespace zelk {

namespace {

std::atomic<bool (*)()> interrupt_source = nullptr;

thread_local const std::atomic<bool>* stop_of_study = nullptr;  // null in the thread that called the study

/// The source may have to wait for a lock: it is asked now and then.
bool ask_source() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds interval(50);
  thread_local Clock::time_point next_time{};
  const auto source = interrupt_source.load(std::memory_order_relaxed);
  if (source == nullptr || Clock::now() < next_time) return false;
  if (source()) return true;
  next_time = Clock::now() + interval;
  return false;
}

}  // namespace

bool is_interrupted() { return stop_of_study ? stop_of_study->load(std::memory_order_relaxed) : ask_source(); }

void check_interrupt() {
  if (is_interrupted()) throw Interrupted();
}

void set_interrupt_source(bool (*source)()) { interrupt_source = source; }

void obey(const std::atomic<bool>& stop) { stop_of_study = &stop; }

}  // namespace zelk
