/*
 * Turns a grid at one time step into a circuit in two stages. `fill_records` writes the devices
 * into a circuit that is kept from step to step, so that later steps touch only what may change. A
 * copy of it then goes through `complete`, which works out what depends on all devices together:
 * bare stars, merged buses, sums per bus, bus control and start voltages. The kept circuit stays
 * unmerged, since it is filled by positions in the grid's lists. `redispatch` changes it until the
 * next step, while `compile_without` changes only its own copy.
 */
#include "engine/compiler/compile.hpp"

#include <algorithm>

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/events.hpp"
#include "engine/compiler/start_voltages.hpp"
#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

/// Fills one of the text columns that each record with names has.
template <typename Column>
void fill_texts(const MultiCircuit& grid, NumericalCircuit& circuit, std::string EditableDevice::* text,
                Column&& column_of) {
  for_each_record([&](const auto& record) {
    auto& data = circuit.*record.data;
    if constexpr (requires { data.names; }) {
      if (data.names.empty()) return;
      std::vector<std::string> texts;
      texts.reserve(data.names.size());
      const auto add = [&](const auto& devices) {
        for (const auto& device : devices) texts.push_back((*device).*text);
      };
      // The lists are joined end to end: after a list of 3 devices, the first of the next has
      // index 3. The record must have been filled in the same order.
      std::apply([&](const auto&... lists) { (add(lists), ...); }, device_lists(grid, record));
      column_of(data) = std::move(texts);
    }
  });
}

// Counts converters and tap modes even where the element is out of service: `active` is not looked
// at.
bool controls_power_flow(const NumericalCircuit& circuit) {
  const ActiveBranchData& taps = circuit.active_branch_data;
  const auto moves = [](auto mode) { return mode != decltype(mode)::fixed; };
  return circuit.vsc_data.nelm > 0 || std::ranges::any_of(taps.tap_phase_control_mode, moves) ||
         std::ranges::any_of(taps.tap_module_control_mode, moves);
}

/// What the devices in service do together at each bus.
void add_up_at_buses(NumericalCircuit& circuit) {
  // The sums add to what the buses already hold, so this may run only once on each copy. Bus
  // indices are used unchecked: a device in service must have a bus.
  BusData& buses = circuit.bus_data;
  const LoadData& loads = circuit.load_data;
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (!loads.active[i]) continue;
    buses.q_fixed[loads.bus_idx[i]] -= loads.S[i].imag();
    buses.ii_fixed[loads.bus_idx[i]] -= loads.I[i].imag();
    buses.b_fixed[loads.bus_idx[i]] -= loads.Y[i].imag();
  }
  ShuntData& shunts = circuit.shunt_data;
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (!shunts.active[i]) continue;
    const double B = shunts.Y[i].imag();
    // The susceptance of a controllable shunt is its share in the reactive power of the bus, next
    // to the shares of generators and batteries, and is kept out of the fixed susceptance.
    if (shunts.controllable[i]) shunts.q_share[i] = B;
    (shunts.controllable[i] ? buses.q_shared_total : buses.b_fixed)[shunts.bus_idx[i]] += B;
  }
  for (const GeneratorData* units : {&circuit.generator_data, static_cast<GeneratorData*>(&circuit.battery_data)}) {
    for (std::size_t i = 0; i < units->nelm; ++i) {
      if (!units->active[i]) continue;
      const arma::sword bus = units->bus_idx[i];
      buses.installed_power[bus] += units->installed_p[i];  // shares the slack power out
      buses.srap_available_power[bus] += units->srap_p[i];
      buses.q_shared_total[bus] += units->q_share[i];
      if (units->has_given_q(i)) buses.q_fixed[bus] += units->q[i];
    }
  }
}

/// The star of a transformer is there as long as something in service ends at it. Else it is no dead bus: nobody misses
/// its voltage.
void leave_out_bare_stars(NumericalCircuit& circuit, const Compilation& c) {
  // These are positions in the grid's bus list, so they fit the circuit only before its buses are
  // merged.
  std::vector<std::int64_t> stars;
  for (const auto& transformer : c.grid.transformer_3ws) stars.push_back(c.position_of(transformer->bus0()));
  for (const auto& transformer : c.grid.transformers_nw) stars.push_back(c.position_of(transformer->bus0()));
  if (stars.empty()) return;
  Bits is_reached(circuit.bus_data.nbus);
  const auto reach = [&](const Flags& active, const arma::ivec& buses) {
    for (std::size_t k = 0; k < active.n_elem; ++k) {
      if (active[k] && buses[k] >= 0) is_reached[buses[k]] = true;
    }
  };
  for_each_record([&](const auto& record) {
    const auto& data = circuit.*record.data;
    // The shape of a record decides: one with `bus_idx` reaches one bus, one with `F` and `T` both
    // ends. Records with neither are passed over.
    if constexpr (requires { reach(data.active, data.bus_idx); }) reach(data.active, data.bus_idx);
    if constexpr (requires { reach(data.active, data.F); }) reach(data.active, data.F), reach(data.active, data.T);
  });
  for (const std::int64_t star : stars) {
    if (star >= 0 && !is_reached[star]) circuit.bus_data.active[star] = 0;
  }
}

/// What follows from all devices together, once it is known which are in service.
void complete(NumericalCircuit& circuit, const Compilation& c, Logger& logger) {
  leave_out_bare_stars(circuit, c);
  merge_buses(circuit);
  circuit.active_branch_data.any_pf_control = controls_power_flow(circuit);
  add_up_at_buses(circuit);
  // Only now is it known what holds the voltage of each bus.
  BusData& buses = circuit.bus_data;
  const BusControl control = find_bus_control(circuit, buses.given_types, &logger);
  buses.set_points = control.set_points;
  control.apply_to(buses);
  if (!c.options.use_stored_guess) set_start_voltages(circuit, control, c.grid, logger);
}

}  // namespace

// Members are initialized in the order of their declaration, so `bus_position_` is ready when the
// check reads it.
Compilation::Compilation(const MultiCircuit& grid, const CompileOptions& options)
    : grid(grid),
      options(options),
      circuit(sizes_of(grid), grid.Sbase),
      bus_position_(std::make_shared<const Positions<Bus>>(grid.buses)),
      findings_(std::make_shared<const GridFindings>(check_grid(grid, *bus_position_, options.fill_three_phase))) {
  fill_texts(grid, circuit, &EditableDevice::name, [](auto& data) -> auto& { return data.names; });
  circuit.share_structure(std::make_shared<Found<IslandPlan>>());
  if (!options.fill_three_phase) return;
  circuit.passive_branch_data.add_phases();
  circuit.load_data.add_phases();
  circuit.shunt_data.add_phases();
}

void Compilation::fill_records(Logger& logger, std::size_t t) {
  // Comes first, so that a refused step leaves the kept circuit as it was.
  findings_->require_step(t);
  logger.merge(findings_->log);
  this->logger = &logger;
  // Has to precede the fills, because `at` reads the step from here.
  circuit.t_idx = static_cast<int>(t);
  try {
    compile_buses(*this);
    compile_loads(*this);
    compile_shunts(*this);
    compile_generators(*this);
    compile_branches(*this);
    compile_converters(*this);
    compile_hvdc_lines(*this);
    compile_fluid_devices(*this);
  } catch (...) {
    // `for_each` enters a list as known before it fills the first device. After an exception
    // halfway, the next step would pass over the rest of that list; with nothing known, it fills
    // in everything again.
    changing_.clear();  // some devices have not been filled in yet
    throw;
  }
}

StepCompiler::StepCompiler(const MultiCircuit& grid, const CompileOptions& options)
    : compilation_(std::make_unique<Compilation>(grid, options)) {}
// The copy gets its own circuit, but shares the positions and findings, which are const. The list
// addresses that `changing_` has as keys stay valid, as both refer to the same grid.
StepCompiler::StepCompiler(const StepCompiler& other)
    : compilation_(std::make_unique<Compilation>(*other.compilation_)), load_factor_(other.load_factor_) {}
StepCompiler::StepCompiler(StepCompiler&& other) noexcept = default;
// Defined here because `std::unique_ptr` needs the complete `Compilation` to delete it.
StepCompiler::~StepCompiler() = default;

NumericalCircuit StepCompiler::compile(Logger& logger, std::size_t t_idx) {
  NumericalCircuit circuit;
  compile(logger, t_idx, circuit);
  return circuit;
}

void StepCompiler::compile(Logger& logger, std::size_t t_idx, NumericalCircuit& circuit) {
  const MultiCircuit& grid = compilation_->grid;
  // A grid without time steps still has step 0: with `nt` 0 only 0 passes, with `nt` 24 the last
  // is 23.
  if (t_idx >= std::max<std::size_t>(grid.nt, 1)) {
    throw std::out_of_range(zelk::format("Time step {} is beyond the {} steps of the grid", t_idx, grid.nt));
  }
  compilation_->fill_records(logger, t_idx);
  load_factor_ = 1.0;
  circuit = compilation_->circuit;
  complete(circuit, *compilation_, logger);
}

void StepCompiler::redispatch(const arma::vec& P, const Flags& active, double load_factor) {
  const DeviceList<Generator>& generators = compilation_->grid.generators;
  if (P.n_elem != generators.size() || active.n_elem != generators.size()) {
    throw std::invalid_argument("Each generator needs one power and one state");
  }
  redispatch_generators(*compilation_, P, active);
  // Only noted, not applied to the kept loads. A second call therefore replaces the factor: 0.9
  // and then 0.8 gives 0.8, not 0.72.
  load_factor_ = load_factor;
}

NumericalCircuit StepCompiler::compile_without(Logger& logger, const std::vector<DeviceLoss>& losses) const {
  NumericalCircuit circuit = compilation_->circuit;
  if (load_factor_ != 1.0) circuit.load_data.S *= load_factor_;
  // Losses go in before `complete`, so that the sums, the bus control and the bare stars already
  // reckon with them.
  for (const DeviceLoss& loss : losses) {
    if (loss.is_off) {
      active_flags(circuit, loss.device.kind)(loss.device.position) = 0;
    } else {
      scale_power(circuit, loss.device, loss.remaining);
    }
  }
  complete(circuit, *compilation_, logger);
  return circuit;
}

NumericalCircuit compile(const MultiCircuit& grid, Logger& logger, std::size_t t_idx, const CompileOptions& options) {
  return StepCompiler(grid, options).compile(logger, t_idx);
}

void fill_idtags(const MultiCircuit& grid, NumericalCircuit& circuit) {
  fill_texts(grid, circuit, &EditableDevice::idtag, [](auto& data) -> auto& { return data.idtag; });
}

}  // namespace zelk
