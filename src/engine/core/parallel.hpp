#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <deque>
#include <exception>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

namespace zelk {

/// The hardware's threads, or 8 where the platform does not tell.
unsigned default_thread_count();

/// The worker count that a study was asked for; below 1 means the default.
inline unsigned requested_threads(int n_threads) {
  return n_threads < 1 ? default_thread_count() : static_cast<unsigned>(n_threads);
}

/// Consecutive batches of the indices in their order, the last one taking the remainder. 0 batches means the default.
std::deque<std::vector<std::uint64_t>> split_into_batches(const std::vector<std::uint64_t>& indices, unsigned n);

/// While it lives, BLAS works on the thread that calls it: the threads of a study must not start threads of their own.
class SingleThreadedBlas {
 public:
  SingleThreadedBlas();
  ~SingleThreadedBlas();
  SingleThreadedBlas(const SingleThreadedBlas&) = delete;
  SingleThreadedBlas& operator=(const SingleThreadedBlas&) = delete;

 private:
  int threads_before_;
};

/// Calls f once for every index in [begin, end) from `n_threads` threads (0: the default), and returns when all have
/// ended. The threads take the next index as they become free. The first exception stops the dealing and is thrown
/// here.
template <typename Index, typename F>
void ParallelFor(Index begin, Index end, F&& f, unsigned n_threads = 0) {
  if (begin >= end) return;
  if (n_threads == 0) n_threads = default_thread_count();

  std::atomic<std::uint64_t> next = 0;
  const auto count = static_cast<std::uint64_t>(end - begin);
  std::exception_ptr failure;
  std::mutex failure_mutex;
  const auto work = [&] {
    for (std::uint64_t i = next++; i < count; i = next++) {
      try {
        f(static_cast<Index>(begin + static_cast<Index>(i)));
      } catch (...) {
        const std::lock_guard lock(failure_mutex);
        if (!failure) failure = std::current_exception();
        next = count;
      }
    }
  };

  {
    const SingleThreadedBlas blas;
    std::vector<std::jthread> threads;
    const auto workers = static_cast<std::size_t>(std::min<std::uint64_t>(n_threads, count));
    threads.reserve(workers);
    try {
      for (std::size_t i = 0; i < workers; ++i) threads.emplace_back(work);
    } catch (const std::system_error&) {
      // The system gives no more threads: those that run do all the work, and without any the caller does.
      if (threads.empty()) work();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

/// One console line that is drawn over itself: "\r 33% [................       ] label".
class ProgressBar {
 public:
  explicit ProgressBar(std::uint64_t total, std::string label = "", bool quiet = false);

  void tick();
  void redraw();

  std::uint64_t count() const { return count_; }

 private:
  std::uint64_t total_;
  std::uint64_t count_ = 0;
  std::string label_;
  bool quiet_;
  std::mutex mutex_;
};

}  // namespace zelk
