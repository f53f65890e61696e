/*
 * Lets Python clear a day-ahead market, either one candidate at a time or with a search over many.
 * NumPy arrays are checked and copied into a `ClearingInput`, the solver runs on that copy with
 * the interpreter lock released, and the result goes back as dictionaries of new arrays. The
 * tuples `order_book` and `settings` tie members to argument names; the signatures, the reading of
 * the values and the names in error messages all follow from them. `ClearingModel` keeps its
 * program between calls, so a mutex lets one thread in at a time, while `run_heuristic` starts
 * from the order book at each call.
 */
#include <pybind11/numpy.h>

#include <cmath>
#include <limits>
#include <mutex>
#include <span>
#include <stdexcept>
#include <tuple>
#include <type_traits>

#include "engine/core/format.hpp"
#include "engine/simulations/clearing/clearing_model.hpp"
#include "engine/simulations/clearing/heuristic.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

using namespace clearing;

/// What NumPy makes an array of numbers of. Every index is one of them too, and keeps its value until it is checked.
using Numbers = py::array_t<double, py::array::c_style | py::array::forcecast>;

/// The type in which a member of a record comes from Python.
template <typename Member>
using FromPython = std::conditional_t<std::is_arithmetic_v<Member>, Member, const Numbers&>;

// Copies an array into a vector of the member's type. The `c_style` flag of `Numbers` makes the
// memory contiguous, which the span below relies on: NumPy first copies a slice such as `x[::2]`.
// An array of several dimensions is read row by row, and an empty one gives an empty vector.
template <typename T>
std::vector<T> read(const Numbers& numbers, const char* name) {
  std::vector<T> values;
  values.reserve(static_cast<std::size_t>(numbers.size()));
  for (const double number : std::span(numbers.data(), static_cast<std::size_t>(numbers.size()))) {
    if constexpr (std::is_integral_v<T>) {
      using Limits = std::numeric_limits<T>;
      // Whole numbers must arrive unchanged, so this comes before the cast, which is undefined in
      // C++ for values out of range. For an 8-bit unsigned member 1.0 and 255 pass, while 0.5, -1
      // and 256 are refused. NaN fails the first comparison, as it differs from itself, and
      // infinity fails the limits. `values.size()` is the index of the present number: the message
      // may read "zone[2] is 0.5".
      if (number != std::floor(number) || number < Limits::min() || number > Limits::max()) {
        throw std::invalid_argument(zelk::format("{}[{}] is {}", name, values.size(), number));
      }
    }
    values.push_back(static_cast<T>(number));
  }
  return values;
}

// For a vector member the array is the value, and the two types differ, so the overload below
// cannot match. That one takes single numbers, where member and value have the same type.
template <typename T>
void assign(std::vector<T>& member, const Numbers& numbers, const char* name) {
  member = read<T>(numbers, name);
}

// The name is accepted without being used so that `make_record` can call both overloads in the
// same way.
template <typename T>
void assign(T& member, T value, const char* /*name*/) {
  member = value;
}

/// A record, one argument of Python for each member that is named.
template <typename Record, typename... Members, bool... is_required>
Record make_record(const std::tuple<Argument<Record, Members, is_required>...>& members,
                   const FromPython<Members>&... values) {
  // `Members` follows from the tuple alone, and the tuple and the values are unpacked in step: the
  // first value goes to the first member named. Members that the tuple doesn't name keep what the
  // record starts with. The assignments run from left to right, so with several bad arrays the
  // error is about the first.
  Record record;
  std::apply([&](const auto&... member) { (assign(record.*member.member, values, member.name), ...); }, members);
  return record;
}

// An example of the income figures: a block sells 10 MW for an hour at a limit of 50, and the
// price is 40. It earns 400 against costs of 500, so `paradox_net` is -100, `paradox_energy` 10
// and `paradox_ratio` -10. That is a loss of more than 1, so the block counts in `n_losers` and
// `income_ok` is false.
constexpr const char* model_doc =
    R"(A day-ahead market of two bidding zones that one exchange links, cleared with this or that of its blocks and complex
orders allowed. Powers are in MW, periods of length `dt` in hours, prices per MWh.

One entry an order:

:param period_idx: Period of the order.
:param zone: Bidding zone: 0 or 1.
:param is_sell: 1 for a sell order, 0 for a buy order.
:param price: Limit price.
:param power: Power when fully accepted.
:param mav: Least power that the order's complex order must sell in this period once it is accepted.
:param block_idx: Block of the order, -1 for none. The orders of a block are all accepted to the same share.
:param sco_idx: Complex order of the order, -1 for none.

One entry a block:

:param block_mar: Least share of the block once it is accepted (0-1).
:param block_excl_group: Exclusive group of the block, -1 for none. The shares of a group sum to 1 at most.

One entry a complex order:

:param sco_mic: Fixed term that the income must cover beside the orders' costs; none from 0 down.

One entry a period:

:param periods: Anything: their number counts.
:param import_cap: Least flow from zone 0 to zone 1: zero or negative.
:param export_cap: Largest flow from zone 0 to zone 1.
:param france_fixed: Power that zone 0 exports to an area beyond the market.

And for all:

:param dt: Length of a period.
:param n_excl_groups: Number of exclusive groups.
:param mip_rel_gap: Relative gap at which the solver stops; its own when negative.
:param time_limit_s: Seconds that one program may take; no limit from 0 down.
:param verbose: Print the solver's log.

A clearing is a dictionary: whether it is `optimal` and the solver's `status`; `welfare`, the value of what is bought
less the cost of what is sold and the fixed terms (money per hour, the sum of all periods); `prices_es` of zone 0,
`prices_pt` of zone 1 (NaN where the zone has no orders) and `flow` in each period; the accepted share `ratio` of each
order; and for each complex order, then for each block, what its sell orders earn beyond its costs `paradox_net`, the
same per MWh `paradox_ratio`, the energy that they sell `paradox_energy`, and whether any of them is accepted,
`paradox_cleared`. `n_losers` of them lose, and `income_ok` says whether none loses more than 1. Buy orders don't count
there: a block of them may be accepted although it pays more than its limit. Nor do complex orders without a fixed term:
they have 0 in all four. The clearing took `t_milp_s` seconds to choose among the orders, and `t_lp_s` to find the prices.)";

constexpr const char* heuristic_doc =
    R"(Run the paradoxical-order heuristic and return the best clearing

The order book is that of `ClearingModel`.

:param max_iter: Most candidates that are cleared.
:param batch: Most candidates that are cleared side by side.
:param patience: Batches without improvement that end the search.
:param depth: How many of the accepted orders with the least income are tried forbidden, and of the forbidden ones that
    would earn allowed.
:param max_combo: Most changes between a candidate and the one that it stems from.
:param n_threads: Worker threads.
:param use_hints: Start each clearing from the best solution so far.
:param mip_rel_gap: Relative gap at which the solver stops; its own when negative.
:param search_mip_rel_gap: The same for the search alone: the best candidate is then cleared again with `mip_rel_gap`.
:param time_limit_s: Seconds that one program may take; no limit from 0 down.
:param verbose: Print a line for each candidate.
:return: A dictionary: the `iterations`, which of them is the `best`, the clearing `best_result`, and the seconds
    `t_total_s`.)";

// The order of the entries is the order of the arguments in Python, so moving one breaks calls by
// position. Both bind functions accept a tuple of required entries only: an `optional` one here
// would not compile.
const auto order_book = std::tuple(
    required(&ClearingInput::period_idx, "period_idx"), required(&ClearingInput::zone, "zone"),
    required(&ClearingInput::is_sell, "is_sell"), required(&ClearingInput::price, "price"),
    required(&ClearingInput::power, "power"), required(&ClearingInput::mav, "mav"),
    required(&ClearingInput::block_idx, "block_idx"), required(&ClearingInput::sco_idx, "sco_idx"),
    required(&ClearingInput::block_mar, "block_mar"), required(&ClearingInput::block_excl_group, "block_excl_group"),
    required(&ClearingInput::sco_mic, "sco_mic"), required(&ClearingInput::periods, "periods"),
    required(&ClearingInput::import_cap, "import_cap"), required(&ClearingInput::export_cap, "export_cap"),
    required(&ClearingInput::france_fixed, "france_fixed"), required(&ClearingInput::dt, "dt"),
    required(&ClearingInput::n_excl_groups, "n_excl_groups"));

// These follow the order book in the signature of `run_heuristic`, so that arguments with defaults
// come after those without.
const auto settings = std::tuple(
    optional(&HeuristicOptions::max_iter, "max_iter"), optional(&HeuristicOptions::batch, "batch"),
    optional(&HeuristicOptions::patience, "patience"), optional(&HeuristicOptions::depth, "depth"),
    optional(&HeuristicOptions::max_combo, "max_combo"), optional(&HeuristicOptions::n_threads, "n_threads"),
    optional(&HeuristicOptions::use_hints, "use_hints"), optional(&HeuristicOptions::mip_rel_gap, "mip_rel_gap"),
    optional(&HeuristicOptions::search_mip_rel_gap, "search_mip_rel_gap"),
    optional(&HeuristicOptions::time_limit_s, "time_limit_s"), optional(&HeuristicOptions::verbose, "verbose"));

// The values are copied, as the results they come from are gone when the call returns. The element
// type is kept: flags stay 8-bit numbers.
template <typename T>
py::array to_array(const std::vector<T>& values) {
  return py::array(static_cast<py::ssize_t>(values.size()), values.data());
}

py::dict to_python(const ClearingResult& result) {
  return py::dict(
      py::arg("optimal") = result.optimal, py::arg("status") = result.status, py::arg("welfare") = result.welfare,
      py::arg("prices_es") = to_array(result.prices_es), py::arg("prices_pt") = to_array(result.prices_pt),
      py::arg("flow") = to_array(result.flow), py::arg("ratio") = to_array(result.ratio),
      py::arg("paradox_net") = to_array(result.paradox_net), py::arg("paradox_ratio") = to_array(result.paradox_ratio),
      py::arg("paradox_energy") = to_array(result.paradox_energy),
      py::arg("paradox_cleared") = to_array(result.paradox_cleared), py::arg("income_ok") = result.income_ok,
      py::arg("n_losers") = result.n_losers, py::arg("t_milp_s") = result.t_milp_s, py::arg("t_lp_s") = result.t_lp_s);
}

// A shorter form than a clearing: it adds which orders were allowed, but has no prices, flows or
// accepted shares. Those exist for the best candidate alone, in `best_result`.
py::dict to_python(const HeuristicIteration& iteration) {
  return py::dict(py::arg("sco_allowed") = to_array(iteration.sco_allowed),
                  py::arg("block_allowed") = to_array(iteration.block_allowed), py::arg("optimal") = iteration.optimal,
                  py::arg("welfare") = iteration.welfare, py::arg("income_ok") = iteration.income_ok,
                  py::arg("n_losers") = iteration.n_losers, py::arg("paradox_net") = to_array(iteration.paradox_net),
                  py::arg("paradox_cleared") = to_array(iteration.paradox_cleared),
                  py::arg("t_milp_s") = iteration.t_milp_s, py::arg("t_lp_s") = iteration.t_lp_s);
}

// When the search runs with a gap of its own, `best_result` comes from clearing the best candidate
// again, so its welfare may differ from that of the same entry in `iterations`.
py::dict to_python(const HeuristicResult& result) {
  py::list iterations;
  for (const HeuristicIteration& iteration : result.iterations) iterations.append(to_python(iteration));
  return py::dict(py::arg("best") = result.best, py::arg("best_result") = to_python(result.best_result),
                  py::arg("iterations") = iterations, py::arg("t_total_s") = result.t_total_s);
}

/// A model serves one thread at a time; others wait.
struct SharedModel {
  ClearingModel model;
  std::mutex mutex;

  ClearingResult solve(const std::vector<std::uint8_t>& sco_allowed, const std::vector<std::uint8_t>& block_allowed,
                       bool use_hint) {
    // Taken before the last solution is read, so that the hint and the solve belong together and
    // no other thread solves in between. The hint is thus the solution of whichever thread came
    // last.
    const std::lock_guard lock(mutex);
    // A vector of its own, because the model gets a pointer to it and must not see it change while
    // it finds the next solution.
    const std::vector<double> hint = model.last_solution();
    // Before the first solution there is nothing to start from: the hint is empty, and a null
    // pointer is passed even if the caller asked for one.
    return model.solveCandidate(sco_allowed, block_allowed, use_hint && !hint.empty() ? &hint : nullptr);
  }
};

template <typename... Members>
void bind_model(py::module_& m, const std::tuple<Argument<ClearingInput, Members, true>...>& book) {
  py::class_<SharedModel> cls(m, "ClearingModel", py::module_local(), model_doc);
  // The tuple is captured by copy, as the lambda is called long after this function has returned.
  // The three settings stand behind the order book, and the argument names given to `cls.def` must
  // keep that order.
  const auto make = [book](const FromPython<Members>&... values, double mip_rel_gap, double time_limit_s,
                           bool verbose) {
    // The mutex can be neither copied nor moved, so the object is built in place with `new`;
    // pybind11 takes ownership of the pointer. Note the order: the model takes `verbose` first,
    // Python gives it last. Numbers and flags convert into each other silently, so a swap would
    // compile.
    return new SharedModel{ClearingModel(make_record(book, values...), verbose, mip_rel_gap, time_limit_s), {}};
  };
  std::apply(
      [&](const auto&... member) {
        cls.def(py::init(make), python_argument(member)..., py::arg("mip_rel_gap") = -1.0,
                py::arg("time_limit_s") = -1.0, py::arg("verbose") = false);
      },
      book);
  cls.def(
      "solve_candidate",
      [](SharedModel& self, const Numbers& sco_allowed, const Numbers& block_allowed, bool use_hint) {
        // The flags are copied while the interpreter lock is still held, since reading the arrays
        // needs it. From here on the solver works on C++ vectors.
        const auto sco = read<std::uint8_t>(sco_allowed, "sco_allowed");
        const auto block = read<std::uint8_t>(block_allowed, "block_allowed");
        ClearingResult result;
        {
          // Other Python threads go on during the solve, including those that wait for this model.
          // `solve` gives the mutex back before the interpreter lock is taken again, so no thread
          // holds the one while it waits for the other. The result is declared outside the block
          // because turning it into Python objects needs the lock.
          const py::gil_scoped_release release;
          result = self.solve(sco, block, use_hint);
        }
        return to_python(result);
      },
      py::arg("sco_allowed"), py::arg("block_allowed"), py::arg("use_hint") = false,
      R"(Clear one candidate subset of allowed paradoxical orders

:param sco_allowed: One entry a complex order: 1 where it may be accepted.
:param block_allowed: The same for each block.
:param use_hint: Start from the last solution.
:return: The clearing, as the class describes it.)");
  cls.def_property_readonly(
      "n_cols", [](const SharedModel& self) { return self.model.n_cols(); }, "Columns of the program that is solved.");
}

template <typename... Members, typename... Settings>
void bind_heuristic(py::module_& m, const std::tuple<Argument<ClearingInput, Members, true>...>& book,
                    const std::tuple<Argument<HeuristicOptions, Settings, false>...>& settings) {
  const auto run = [book, settings](const FromPython<Members>&... values, Settings... options) {
    // Read before the interpreter lock is released, because the order book still lies in NumPy
    // arrays.
    const ClearingInput input = make_record(book, values...);
    HeuristicResult result;
    {
      const py::gil_scoped_release release;
      // The settings are plain numbers and flags, so their record can be made without the
      // interpreter lock.
      result = runHeuristic(input, make_record(settings, options...));
    }
    return to_python(result);
  };
  // Joining the tuples gives the argument names in the order of the parameters of `run`: order
  // book, then settings.
  std::apply([&](const auto&... member) { m.def("run_heuristic", run, python_argument(member)..., heuristic_doc); },
             std::tuple_cat(book, settings));
}

}  // namespace

void bind_clearing_model(py::module_& m) {
  bind_model(m, order_book);
  bind_heuristic(m, order_book, settings);
}

}  // namespace zelk
