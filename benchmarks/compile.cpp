// From a grid of 10,000 buses and 15,000 branches to its Ybus, against one factorisation and solve of a matrix with the
// size and pattern of its power-flow Jacobian. The second run adds 5,000 buses that nothing connects.

#include <chrono>
#include <iostream>

#include "../tests/grids.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "utils/memory.hpp"
#include "utils/sparse_lu.hpp"

namespace {

using namespace zelk;

constexpr int live_buses = 10'000;

/// A ring in which every other bus has a second line to a bus near by, with a load at each bus and a generator at every
/// tenth. Its Jacobian fills in as little as that of a real grid.
MultiCircuit meshed_grid(int dead_buses) {
  MultiCircuit grid = test::empty_grid();
  for (int i = 0; i < live_buses + dead_buses; ++i) {
    test::add_bus(grid, {.name = zelk::format("Bus {}", i), .Vnom = 220.0, .is_slack = i == 0});
  }
  const auto join = [&](int from, int to) {
    test::add_line(grid, {.name = zelk::format("Line {} {}", from, to),
                          .bus_from = grid.buses[from],
                          .bus_to = grid.buses[to],
                          .r = 0.001,
                          .x = 0.01,
                          .b = 0.001});
  };
  for (int i = 0; i < live_buses; ++i) {
    join(i, (i + 1) % live_buses);
    if (i % 2 == 0) join(i, (i + 2 + i * 7 % 19) % live_buses);
    test::add_load(grid, {.bus = grid.buses[i], .name = zelk::format("Load {}", i), .P = 1.0, .Q = 0.2});
    if (i % 10 == 0) test::add_generator(grid, {.bus = grid.buses[i], .name = zelk::format("Unit {}", i), .P = 10.0});
  }
  return grid;
}

/// A regular matrix with the pattern of the Jacobian: [dP/dVa dP/dVm; dQ/dVa dQ/dVm], without the rows and columns of
/// voltages that are held.
arma::sp_mat jacobian_pattern(const arma::sp_cx_mat& Ybus, const BusData& buses) {
  std::vector<std::array<arma::sword, 2>> position(buses.nbus, {-1, -1});
  arma::uword n = 0;
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    if (!buses.is_va_controlled[i]) position[i][0] = n++;
  }
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    if (!buses.is_vm_controlled[i]) position[i][1] = n++;
  }
  std::vector<arma::uword> places;
  std::vector<double> values;
  for (auto y = Ybus.begin(); y != Ybus.end(); ++y) {
    for (const int i : {0, 1}) {
      for (const int j : {0, 1}) {
        const auto row = position[y.row()][i];
        const auto column = position[y.col()][j];
        if (row < 0 || column < 0) continue;
        places.push_back(row);
        places.push_back(column);
        values.push_back(i == j ? -(*y).imag() : (i < j ? 1.0 : -1.0) * (*y).real());
        if (row == column) values.back() += 1.0;
      }
    }
  }
  return {arma::umat(places.data(), 2, values.size()), arma::vec(values), n, n};
}

using Clock = std::chrono::steady_clock;

double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

/// Milliseconds of each step towards the power flow, and of one solve.
struct Times {
  double compilation = 0.0;
  double islands = 0.0;
  double admittances = 0.0;
  double solve = 0.0;

  double before_solve() const { return compilation + islands + admittances; }
};

Times measure_once(StepCompiler& compiler) {
  Logger logger;
  Times times;
  auto start = Clock::now();
  const NumericalCircuit circuit = compiler.compile(logger, 0);
  times.compilation = milliseconds_since(start);

  arma::sp_mat J;
  start = Clock::now();
  for (const NumericalCircuit& island : circuit.islands(logger, false, false)) {
    times.islands += milliseconds_since(start);
    start = Clock::now();
    const AdmittanceMatrices matrices = island.get_admittance_matrices();
    times.admittances += milliseconds_since(start);
    if (J.empty()) J = jacobian_pattern(matrices.Ybus, island.bus_data);
    start = Clock::now();
  }

  const arma::vec f(J.n_rows, arma::fill::ones);
  start = Clock::now();
  SparseLu<double> lu;
  if (!lu.factorise(J)) throw std::runtime_error("The matrix is singular");
  lu.solve(f);
  times.solve = milliseconds_since(start);
  return times;
}

void measure(int dead_buses) {
  const MultiCircuit grid = meshed_grid(dead_buses);
  StepCompiler compiler(grid);
  Times best = measure_once(compiler);
  for (int run = 0; run < 20; ++run) {
    const Times times = measure_once(compiler);
    if (times.before_solve() < best.before_solve())
      best = {times.compilation, times.islands, times.admittances, best.solve};
    best.solve = std::min(best.solve, times.solve);
  }
  std::cout << zelk::format(
      "{} buses, {} branches: compile {:.1f} ms, islands {:.1f} ms, Ybus {:.1f} ms, together {:.1f} times one solve of "
      "{:.1f} ms\n",
      grid.buses.size(), grid.lines.size(), best.compilation, best.islands, best.admittances,
      best.before_solve() / best.solve, best.solve);
}

}  // namespace

int main() {
  keep_freed_memory();
  measure(0);
  measure(5'000);
}
