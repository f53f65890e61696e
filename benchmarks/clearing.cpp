// Time to clear a day of 24 periods in two zones: 20,000 simple orders, 300 blocks and 50 complex orders.

#include <algorithm>
#include <cmath>
#include <iostream>
#include <numbers>
#include <random>
#include <utility>

#include "engine/core/format.hpp"
#include "engine/simulations/clearing/heuristic.hpp"

using namespace zelk::clearing;

namespace {

constexpr int periods = 24;

// One seeded generator feeds the draws in the order of the calls, so the book is the same on each
// run, and adding, moving or dropping a draw changes those that follow it.
class Day {
 public:
  ClearingInput book() {
    for (int p = 0; p < periods; ++p) {
      input_.periods.push_back(p);
      input_.import_cap.push_back(-3000.0);
      input_.export_cap.push_back(2500.0);
      input_.france_fixed.push_back(number(-1500.0, 1500.0));
    }
    for (int i = 0; i < 20'000; ++i) add_simple_order();
    for (int b = 0; b < 300; ++b) add_block(b);
    for (int k = 0; k < 50; ++k) add_complex_order(k);
    input_.n_excl_groups = 20;
    // Moving guts the member, so book() is good for one call per Day.
    return std::move(input_);
  }

 private:
  double number(double lowest, double highest) {
    // The top 53 of 64 bits, scaled by 2^-53, give a fraction from 0 to just below 1, so whole(4)
    // yields 0 to 3 with equal chance.
    return lowest + (highest - lowest) * static_cast<double>(random_() >> 11) * 0x1p-53;
  }
  int whole(int n) { return static_cast<int>(number(0.0, n)); }

  // Writes one row across parallel vectors, so each must grow by one entry per call. A block or
  // sco of -1 marks an order that belongs to none.
  void add(bool is_sell, int period, int zone, double price, double power, int block = -1, int sco = -1,
           double mav = 0.0) {
    input_.is_sell.push_back(is_sell);
    input_.period_idx.push_back(period);
    input_.zone.push_back(zone);
    input_.price.push_back(std::round(100.0 * price) / 100.0);
    input_.power.push_back(std::round(10.0 * power) / 10.0);
    input_.block_idx.push_back(block);
    input_.sco_idx.push_back(sco);
    input_.mav.push_back(mav);
  }

  // The curves cross near 60 at night and 90 in the evening.
  void add_simple_order() {
    const int period = whole(periods);
    const int zone = whole(4) == 0 ? 1 : 0;
    // The cosine peaks in period 19 and bottoms in period 7, so buyers bid 30 to 180 in the one
    // and -30 to 120 in the other.
    const double hour = 2.0 * std::numbers::pi * (period - 19) / periods;
    const bool is_sell = whole(2) == 0;
    const double price = is_sell ? number(0.0, 180.0) : number(0.0, 150.0) + 30.0 * std::cos(hour);
    add(is_sell, period, zone, price, number(5.0, 150.0));
  }

  void add_block(int block) {
    const int first = whole(periods - 4);
    // first is at most 19, so the cut at the end of the day still leaves four periods or more: 19
    // + 4 + 11 = 34 becomes 24, a block of five.
    const int last = std::min(periods, first + 4 + whole(12));
    const int zone = whole(4) == 0 ? 1 : 0;
    const double price = number(50.0, 100.0);
    const double power = number(5.0, 60.0);
    for (int p = first; p < last; ++p) add(whole(8) > 0, p, zone, price, power, block);
    input_.block_mar.push_back(whole(3) == 0 ? 0.5 : 1.0);
    // The first 60 blocks fall into 20 groups of three, such as 0, 20 and 40 in group 0. The 20
    // must match n_excl_groups in book().
    input_.block_excl_group.push_back(block < 60 ? block % 20 : -1);
  }

  /// A power plant: in each period its least power, and two dearer steps above.
  void add_complex_order(int sco) {
    const int zone = whole(4) == 0 ? 1 : 0;
    const double price = number(40.0, 80.0);
    const double power = number(50.0, 300.0);
    for (int p = 0; p < periods; ++p) {
      // The three steps add up to power, and the mav is half of the first: 200 gives 100, 50 and
      // 50 with a mav of 50.
      add(true, p, zone, price, power / 2.0, -1, sco, power / 4.0);
      add(true, p, zone, price + 10.0, power / 4.0, -1, sco);
      add(true, p, zone, price + 20.0, power / 4.0, -1, sco);
    }
    input_.sco_mic.push_back(number(0.0, 100.0) * power);
  }

  std::mt19937_64 random_{1};
  ClearingInput input_;
};

}  // namespace

int main() {
  const ClearingInput input = Day().book();
  HeuristicOptions options{.max_iter = 1};
  const HeuristicResult first = runHeuristic(input, options);
  const double solver = first.best_result.t_milp_s + first.best_result.t_lp_s;
  std::cout << zelk::format("one clearing: {:.2f} s, {:.0f} % of it in the solver, {} losers\n", first.t_total_s,
                            100.0 * solver / first.t_total_s, first.best_result.n_losers);

  // Assigning a new list resets max_iter to its default, so the search is not held to the single
  // iteration of the run before.
  options = {.batch = 8, .n_threads = 8};
  const HeuristicResult search = runHeuristic(input, options);
  std::cout << zelk::format("search on 8 threads: {:.2f} s, {} clearings in the time of {:.1f}, {} losers\n",
                            search.t_total_s, search.iterations.size(), search.t_total_s / first.t_total_s,
                            search.best_result.n_losers);
  std::cout << zelk::format("it costs {:.4f} % of the welfare\n",
                            100.0 * (1.0 - search.best_result.welfare / first.best_result.welfare));
}
