#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>

namespace zelk {

/// The hardware's threads, or 8 where the platform does not tell.
unsigned default_thread_count();

/// The worker count that a study was asked for; below 1 means the default. Each worker takes memory, so that there are
/// never many more of them than the machine can run.
unsigned requested_threads(int n_threads);

/// While one lives, BLAS works on the thread that calls it: the threads of a study must not start threads of their own.
class SingleThreadedBlas {
 public:
  SingleThreadedBlas();
  ~SingleThreadedBlas();
  SingleThreadedBlas(const SingleThreadedBlas&) = delete;
  SingleThreadedBlas& operator=(const SingleThreadedBlas&) = delete;
};

/// Calls f with every number below `count`, as `ParallelFor` does.
void run_in_parallel(std::uint64_t count, const std::function<void(std::uint64_t)>& f, unsigned n_threads);

/// Calls f once for every index in [begin, end) from `n_threads` threads (0: the default), and returns when all have
/// ended. The threads take the next index as they become free; a single one is the caller's own. An exception stops the
/// dealing, and that of the lowest index is thrown here. A study that its user stops ends with `Interrupted`.
template <typename Index, typename F>
void ParallelFor(Index begin, Index end, F&& f, unsigned n_threads = 0) {
  if (begin >= end) return;
  run_in_parallel(
      static_cast<std::uint64_t>(end - begin),
      [&](std::uint64_t i) { f(static_cast<Index>(begin + static_cast<Index>(i))); }, n_threads);
}

/// One console line that is drawn over itself whenever it changes: "\r 33% [................       ] label".
class ProgressBar {
 public:
  explicit ProgressBar(std::uint64_t total, std::string label = "", bool quiet = false);

  void tick();

  std::uint64_t count() const { return count_; }

 private:
  std::string text() const;

  std::uint64_t total_;
  std::uint64_t count_ = 0;
  std::string label_;
  bool quiet_;
  std::string drawn_;
  std::mutex mutex_;
};

}  // namespace zelk
