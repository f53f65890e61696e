#include "engine/core/parallel.hpp"

#include <format>
#include <iostream>

// OpenBLAS declares them in a header that redefines half of LAPACK.
extern "C" {
void openblas_set_num_threads(int count);
int openblas_get_num_threads();
}

namespace zelk {

unsigned default_thread_count() {
  static const unsigned count = std::thread::hardware_concurrency() > 0 ? std::thread::hardware_concurrency() : 8;
  return count;
}

SingleThreadedBlas::SingleThreadedBlas() : threads_before_(openblas_get_num_threads()) { openblas_set_num_threads(1); }
SingleThreadedBlas::~SingleThreadedBlas() { openblas_set_num_threads(threads_before_); }

std::deque<std::vector<std::uint64_t>> split_into_batches(const std::vector<std::uint64_t>& indices, unsigned n) {
  if (n == 0) n = default_thread_count();
  if (n == 1) return {indices};
  const std::size_t batches = std::min<std::size_t>(n, indices.size());
  const std::size_t length = batches == 0 ? 0 : indices.size() / batches;
  std::deque<std::vector<std::uint64_t>> result;
  for (std::size_t i = 0; i < batches; ++i) {
    const auto first = indices.begin() + static_cast<std::ptrdiff_t>(i * length);
    result.emplace_back(first, i + 1 == batches ? indices.end() : first + static_cast<std::ptrdiff_t>(length));
  }
  return result;
}

ProgressBar::ProgressBar(std::uint64_t total, std::string label, bool quiet)
    : total_(total), label_(std::move(label)), quiet_(quiet) {}

void ProgressBar::tick() {
  {
    const std::lock_guard lock(mutex_);
    ++count_;
  }
  redraw();
}

void ProgressBar::redraw() {
  if (quiet_) return;
  constexpr std::size_t width = 50;
  const std::lock_guard lock(mutex_);
  // A bar of nothing is full; more ticks than promised do not draw beyond the bar.
  const float done = total_ == 0 ? 1.0F : std::min(1.0F, static_cast<float>(count_) / static_cast<float>(total_));
  const auto filled = static_cast<std::size_t>(done * width);
  std::cout << std::format("\r{:3}% [{}{}] {}", static_cast<int>(100 * done), std::string(filled, '.'),
                           std::string(width - filled, ' '), label_)
            << std::flush;
}

}  // namespace zelk
