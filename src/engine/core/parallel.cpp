#include "engine/core/parallel.hpp"

#include <algorithm>
#include <atomic>
#include <exception>
#include <iostream>
#include <semaphore>
#include <system_error>
#include <thread>
#include <vector>

#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"

// OpenBLAS declares them in a header that redefines half of LAPACK.
extern "C" {
void openblas_set_num_threads(int count);
int openblas_get_num_threads();
}

namespace zelk {

namespace {

// Studies of several Python threads may overlap: the last to end gives BLAS its threads back.
std::mutex blas_mutex;
int blas_users = 0;
int blas_threads = 0;

}  // namespace

unsigned default_thread_count() {
  static const unsigned count = std::thread::hardware_concurrency() > 0 ? std::thread::hardware_concurrency() : 8;
  return count;
}

unsigned requested_threads(int n_threads) {
  constexpr unsigned most_per_hardware_thread = 8;
  if (n_threads < 1) return default_thread_count();
  return std::min(static_cast<unsigned>(n_threads), most_per_hardware_thread * default_thread_count());
}

SingleThreadedBlas::SingleThreadedBlas() {
  const std::lock_guard lock(blas_mutex);
  if (blas_users++ > 0) return;
  blas_threads = openblas_get_num_threads();
  openblas_set_num_threads(1);
}

SingleThreadedBlas::~SingleThreadedBlas() {
  const std::lock_guard lock(blas_mutex);
  if (--blas_users == 0) openblas_set_num_threads(blas_threads);
}

void run_in_parallel(std::uint64_t count, const std::function<void(std::uint64_t)>& f, unsigned n_threads) {
  const SingleThreadedBlas blas;
  std::atomic<std::uint64_t> next = 0;
  const auto work = [&](std::uint64_t& i) {
    for (i = next++; i < count; i = next++) {
      check_interrupt();
      f(i);
    }
  };
  const auto workers = std::min<std::uint64_t>(n_threads == 0 ? default_thread_count() : n_threads, count);
  std::uint64_t own = 0;
  if (workers <= 1) return work(own);

  std::atomic<bool> stop = false;
  std::exception_ptr failure;
  std::uint64_t failed = count;
  std::mutex failure_mutex;
  std::counting_semaphore<> ended(0);
  const auto run_worker = [&] {
    obey(stop);
    std::uint64_t i = 0;
    try {
      work(i);
    } catch (...) {
      const std::lock_guard lock(failure_mutex);
      if (i < failed) failure = std::current_exception();
      failed = std::min(i, failed);
      next = count;
    }
    ended.release();
  };

  {
    std::vector<std::jthread> threads;
    threads.reserve(workers);
    try {
      for (std::uint64_t i = 0; i < workers; ++i) threads.emplace_back(run_worker);
    } catch (const std::system_error&) {
      // The system gives no more threads: those that run do all the work, and without any the caller does.
      if (threads.empty()) return work(own);
    }
    // Only the caller can hear the user.
    constexpr std::chrono::milliseconds interval(50);
    for (std::size_t running = threads.size(); running > 0;) {
      if (ended.try_acquire_for(interval)) {
        --running;
      } else if (is_interrupted()) {
        stop = true;
      }
    }
  }
  if (stop) throw Interrupted();
  if (failure) std::rethrow_exception(failure);
}

ProgressBar::ProgressBar(std::uint64_t total, std::string label, bool quiet)
    : total_(total), label_(std::move(label)), quiet_(quiet) {}

void ProgressBar::tick() {
  const std::lock_guard lock(mutex_);
  ++count_;
  if (quiet_) return;
  std::string now = text();
  if (now == drawn_) return;
  std::cout << now << std::flush;
  drawn_ = std::move(now);
}

std::string ProgressBar::text() const {
  constexpr std::size_t width = 50;
  // A bar of nothing is full; more ticks than promised do not draw beyond the bar.
  const float done = total_ == 0 ? 1.0F : std::min(1.0F, static_cast<float>(count_) / static_cast<float>(total_));
  const auto filled = static_cast<std::size_t>(done * width);
  return zelk::format("\r{:3}% [{}{}] {}", static_cast<int>(100 * done), std::string(filled, '.'),
                      std::string(width - filled, ' '), label_);
}

}  // namespace zelk
