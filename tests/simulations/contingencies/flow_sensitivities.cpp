// What sensitivities say about a solved grid, its power flow has to confirm. Shown on meshed grids drawn at random,
// whose wind and sun overload lines once others fail.

#include "engine/simulations/contingencies/flow_sensitivities.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/events.hpp"
#include "engine/simulations/contingencies/overloads.hpp"
#include "engine/simulations/contingencies/run_contingencies.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "tests/console.hpp"
#include "tests/simulations/curtailment/windy_grid.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

NumericalCircuit compile_for(const PowerFlowOptions& options, const MultiCircuit& grid) {
  Logger logger;
  // The compile options follow from those of the power flow, so a circuit has to be solved with
  // the options it was compiled for.
  return compile(grid, logger, 0, compile_options_for(options));
}

/// The power flow with so many MW more at each bus.
NumericPowerFlowResults solve_with(const arma::vec& more, const NumericalCircuit& nc, const PowerFlowOptions& options) {
  // Injections are per unit, so the MW are divided by Sbase. The reactive part stays as it was.
  const arma::cx_vec S = nc.get_power_injections_pu();
  return multi_island_pf_nc(nc, options, {}, arma::cx_vec(arma::real(S) + more / nc.Sbase, arma::imag(S)));
}

/// By turns with and without what changes who holds voltages and who balances the grid.
PowerFlowOptions options_for(unsigned seed) {
  // The pattern repeats every 20 seeds. Seed 10, for example, gives DC with control_q and without
  // a distributed slack.
  PowerFlowOptions options;
  if (seed % 5 == 0) options.solver_type = SolverType::DC;
  options.control_q = seed % 2 == 0;
  options.distributed_slack = seed % 4 < 2;
  return options;
}

/// An HVDC line that follows the angles, and a phase shifter that holds 20 MW.
void add_followers(MultiCircuit& grid) {
  const auto& buses = grid.buses;
  // Ends at the bus that is last at this moment. Where a grid gets a weak town too, as with seed
  // 6, the town has to be added afterwards or it would become this end.
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = buses[1],
                   .bus_to = buses.back(),
                   .rate = 1000.0,
                   .control_mode = HvdcControlType::type_0_free,
                   .angle_droop = 5.0});
  const auto shifter = add_transformer(
      grid,
      {.bus_from = buses[0], .bus_to = buses[2], .r = 0.01, .x = 0.1, .tap_phase_max = 1.0, .tap_phase_min = -1.0});
  shifter->tap_phase_control_mode.fill(TapPhaseControl::Pt);
  shifter->Pset.fill(-20.0);
}

/// A town that needs the steps of its bank, and a machine that follows the voltage there.
void add_weak_town(MultiCircuit& grid) {
  const auto town = add_bus(grid, {.name = "town", .Vnom = 220.0});
  add_line(grid, {.name = "weak", .bus_from = grid.buses[1], .bus_to = town, .r = 0.02, .x = 0.2});
  add_load(grid, {.bus = town, .P = 30.0, .Q = 60.0});
  // Four steps of 15 make 60, as much as the reactive load of the town at nominal voltage.
  add(grid, grid.controllable_shunts,
      ControllableShuntArgs{.bus = town,
                            .number_of_steps = 4,
                            .b_per_step = 15.0,
                            .vmin = 0.95,
                            .control_mode = ShuntControlMode::Discrete});
  add_generator(grid, {.bus = town,
                       .name = "follower",
                       .Qmin = -50.0,
                       .Qmax = 50.0,
                       .control_mode = GeneratorControlMode::QVDroop,
                       .k_droop = 2.0});
}

/// A remedial action that is the only one after its outage.
struct Relief {
  // Points to a group that the grid holds, so the grid has to outlive the relief. The address also
  // serves to find the relief of an outage again.
  const ContingencyGroup* outage;
  std::uint64_t branch;
  double rating;
  arma::vec shed;  // MW at each bus
};

std::vector<Relief> find_reliefs(const MultiCircuit& grid, const PowerFlowOptions& power_flow) {
  const Captured progress(std::cout);
  ContingencyAnalysisOptions options;
  options.contingency_method = ContingencyMethod::PowerFlow;
  options.pf_options = power_flow;
  options.use_srap = options.detailed_massive_report = true;
  std::vector<Relief> reliefs;
  for (const auto& group : grid.contingency_groups) {
    // With one outage in each run, column 0 of srap_used_power belongs to this group.
    options.contingency_groups_used = {group};
    const ContingencyAnalysisResults results = run_contingencies(grid, options, 1);
    std::vector<ContingencyTableEntry> solved;
    std::ranges::copy_if(results.report.entries, std::back_inserter(solved), &ContingencyTableEntry::solved_by_srap);
    // With several relieved branches the power in that column could not be put down to one of
    // them, and the test could not expect that branch to end at its rating.
    if (solved.size() != 1) continue;
    reliefs.push_back({group.get(), solved[0].mon_idx, solved[0].contingency_rating, results.srap_used_power.col(0)});
  }
  return reliefs;
}

}  // namespace

TEST_CASE("Flows follow a little power as their sensitivities say") {
  for (unsigned seed = 0; seed < 25; ++seed) {
    CAPTURE(seed);
    WindyGrid windy(seed);
    if (seed % 3 == 0) add_followers(windy.grid);
    if (seed % 4 == 2) add_weak_town(windy.grid);
    const PowerFlowOptions options = options_for(seed);
    const NumericalCircuit nc = compile_for(options, windy.grid);
    const NumericPowerFlowResults solved = multi_island_pf_nc(nc, options);
    // Without a solution there is no working point around which flows could be compared.
    if (!solved.converged) continue;
    FlowSensitivities sensitivities(nc, solved, options);
    // Where a town was added this is its bus, so the change acts right beside the bank and the
    // machine that follows the voltage.
    const arma::uword bus = nc.bus_data.nbus - 1;
    arma::vec little(nc.bus_data.nbus, arma::fill::zeros);
    little[bus] = 0.1;
    // One step up and one down: in their difference the curvature cancels, which a single step
    // would leave in the slope.
    const NumericPowerFlowResults more = solve_with(little, nc, options);
    const NumericPowerFlowResults less = solve_with(-little, nc, options);
    const double tolerance = options.distributed_slack ? 5e-3 : 1e-6;  // machines share the change of the losses, too
    for (arma::uword k = 0; k < solved.Sf.n_elem; ++k) {
      CAPTURE(k);
      const std::complex<double> flow = flow_at_stronger_end(solved, k);
      // Turns a change so that its real part is the change of the apparent power, signed by the
      // direction of the flow. For 3 + 4i the factor is 0.6 - 0.8i, so 1 MW more adds about 0.6 to
      // 5. For -3 + 4i it is 0.6 + 0.8i, and 1 MW more brings -5 to about -4.4.
      const std::complex<double> turn = std::conj(flow) / std::copysign(std::abs(flow), flow.real());
      const bool is_at_from = flow == solved.Sf[k];
      // The two ends count power in opposite directions, hence less minus more at the to end. The
      // two runs lie 0.2 MW apart.
      const std::complex<double> change = turn * (is_at_from ? more.Sf[k] - less.Sf[k] : less.St[k] - more.St[k]) / 0.2;
      const arma::mat found = sensitivities.of({k});
      // The row is the bus; column 0 holds the real part of the turned change and column 1 the
      // imaginary part.
      CHECK(std::abs(std::complex(found(bus, 0), found(bus, 1)) - change) < tolerance);
    }
  }
}

// Who lets reactive power follow the active one has to tell curtailment and remedial actions: they know a unit by its
// MW.
TEST_CASE("A unit that lowers its power changes flows as foreseen, whatever its mode") {
  const PowerFlowOptions options;
  const auto flow = [](const auto& results) { return directed(flows_at_stronger_ends(results))[0]; };
  for (const EnumMember& mode : enum_members<GeneratorControlMode>()) {
    CAPTURE(mode.value);
    MultiCircuit grid = two_buses();
    add_generator(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 30.0})->control_mode =
        static_cast<GeneratorControlMode>(mode.value);
    Logger logger;
    StepCompiler compiler(grid, compile_options_for(options));
    const NumericalCircuit nc = compiler.compile(logger, 0);
    const NumericPowerFlowResults solved = multi_island_pf_nc(nc, options);
    // Row 1 is the bus of the generator, and column 0 the part that directed flows show.
    const double foreseen = FlowSensitivities(nc, solved, options).of({0})(1, 0);

    NumericalCircuit scaled = nc;
    // The same 0.1 MW is taken away in three ways: by scaling, as 0.998 * 50 = 49.9, by
    // redispatch, and by a new value in the grid. All of them must move the flow alike.
    scale_power(scaled, {0, DeviceKindCode::Generator}, 0.998);
    compiler.redispatch({49.9}, {1}, 1.0);
    const NumericalCircuit redispatched = compiler.compile_without(logger, {});
    // Changed only after redispatched was compiled, so that circuit owes its 49.9 to the
    // redispatch alone.
    grid.generators[0]->P.fill(49.9);
    for (const NumericalCircuit& lowered : {scaled, redispatched, compile_for(options, grid)}) {
      // The flow at higher power comes first, so the quotient below is the effect of one MW more,
      // as foreseen is.
      const double change = flow(solved) - flow(multi_island_pf_nc(lowered, options));
      CHECK(change / 0.1 == doctest::Approx(foreseen).epsilon(0.01));
    }
  }
}

TEST_CASE("A remedial action brings its branch to the rating") {
  int count = 0;
  int off = 0;
  for (unsigned seed = 0; seed < 60; ++seed) {
    const bool has_all_kinds = seed % 3 == 0;
    WindyGrid windy(seed, has_all_kinds);
    if (seed % 4 == 1) {  // cables, whose ends differ
      // Has to happen before the reliefs are sought, so that the analysis and the power flow below
      // see the same cables.
      for (const auto& line : windy.grid.lines) line->B = 1.0;
    }
    const PowerFlowOptions options = options_for(seed);
    const std::vector<Relief> reliefs = find_reliefs(windy.grid, options);
    SafetyCheck::for_each_outage(windy.grid, [&](const ContingencyGroup* outage) {
      const auto relief = std::ranges::find(reliefs, outage, &Relief::outage);
      if (relief == reliefs.end()) return;
      // Compiled inside the callback, to take the grid as it stands for this outage. shed is power
      // given up, hence the minus sign.
      const auto results = solve_with(-relief->shed, compile_for(options, windy.grid), options);
      const double loading = std::abs(flow_at_stronger_end(results, relief->branch)) / relief->rating;
      ++count;
      // A power flow that does not converge counts as off, and so does a loading outside 0.99 to
      // 1.01.
      off += !results.converged || std::abs(loading - 1.0) > 0.01;
    });
  }
  // Makes sure that the share of misses below rests on enough cases.
  CHECK(count > 200);
  // Fewer than one in forty may miss: of 240 cases, 5 at most.
  CHECK(off < count / 40);
}
