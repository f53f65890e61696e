/*
 * Checks that an interrupt reaches running loops, however deeply they are nested, and only those
 * of the thread whose user asked for it. The source set by Users answers from a variable that each
 * thread has for itself. Work has to call check_interrupt to notice the stop, which then leaves
 * ParallelFor as Interrupted.
 */
#include "engine/core/interrupt.hpp"

#include <doctest/doctest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "engine/core/parallel.hpp"

using namespace zelk;

namespace {

// Starts as false in every new thread. A worker therefore never sees the stop in its own copy, and
// has to learn of it from the thread that started the loop.
thread_local bool user_stops_this_thread = false;

/// Lets the user of each thread stop it by a variable of its own.
class Users {
 public:
  Users() {
    set_interrupt_source([] { return user_stops_this_thread; });
  }
  // Later cases run on the same thread, so both the source and the flag are put back, even when a
  // case ends early.
  ~Users() {
    set_interrupt_source(nullptr);
    user_stops_this_thread = false;
  }
};

/// A step that only its user can end.
void endless_step() {
  while (true) {
    check_interrupt();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace

TEST_CASE("a user stops a study, its workers and theirs") {
  const Users users;
  user_stops_this_thread = true;
  for (const unsigned threads : {1U, 3U}) {
    CHECK_THROWS_AS(ParallelFor(0, 4, [](int) { endless_step(); }, threads), Interrupted);
    // Here the endless steps run in loops started by the workers, so the stop has to pass through
    // two levels.
    CHECK_THROWS_AS(
        ParallelFor(0, 2, [](int) { ParallelFor(0, 2, [](int) { endless_step(); }, 2); }, threads), Interrupted);
  }
}

TEST_CASE("a stopped study leaves the others alone") {
  const Users users;
  std::atomic<int> done = 0;
  std::jthread other([&] {
    ParallelFor(
        0, 200,
        [&](int) {
          std::this_thread::sleep_for(std::chrono::milliseconds(1));
          ++done;
        },
        2);
  });
  // Sets the copy of this thread only. The copy in the other one stays false, so its loop must
  // finish all 200 indices.
  user_stops_this_thread = true;
  CHECK_THROWS_AS(ParallelFor(0, 2, [](int) { endless_step(); }, 2), Interrupted);
  // The count is final only after the other thread has ended.
  other.join();
  CHECK(done == 200);
}
