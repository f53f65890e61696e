// What the devices of a bus deliver together:
//
//     S_devices = S into branches, converters and HVDC lines + S of the loads + losses of the shunts
//
// Where nothing is left free they deliver what they are set to, and their part of a shared slack.
// At a slack bus all machines take part: each starts from that active power, and they share the rest by their ranges,
// or by their sizes with `distributed_slack`. The reactive power they share as a whole, all at the same fraction of
// their ranges. So do, at a bus whose devices hold a voltage, the machines, continuous shunts and HVDC lines that hold
// it; the others there keep their set points. Nothing runs at a bus without voltage.

#include "engine/simulations/power_flow/injection_results.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/sharing.hpp"

namespace zelk {

namespace {

/// A device that takes its part of what its bus still has to deliver.
struct Sharer {
  arma::uword bus;
  Range range;
  double* output;
};

void share_out(const arma::vec& total, const std::vector<Sharer>& sharers) {
  std::vector<Sharing> at_bus(total.n_elem);
  for (const Sharer& sharer : sharers) at_bus[sharer.bus].add(sharer.range);
  for (const Sharer& sharer : sharers) *sharer.output = at_bus[sharer.bus].part(sharer.range, total[sharer.bus]);
}

/// The buses while their devices are gone through.
struct Buses {
  const std::vector<SettledBus>& settled;
  const std::vector<BusMode>& given;  // their types before islands without a slack bus got one
  const PowerFlowOptions& options;
  arma::vec Vm;
  arma::cx_vec missing;  // MVA that the devices have to deliver beside those with a fixed output
  std::vector<Sharer> active;
  std::vector<Sharer> reactive;

  bool are_live(arma::sword bus) const { return bus >= 0 && Vm(static_cast<arma::uword>(bus)) > 0.0; }
  bool is_slack(arma::uword bus) const { return settled[bus].type == BusMode::Slack; }
  /// The reactive power of the bus serves a voltage.
  bool supports_voltage(arma::uword bus) const {
    return settled[bus].type == BusMode::PV || settled[bus].type == BusMode::P;
  }
};

template <typename Values>
void add_at(arma::cx_vec& sums, const arma::ivec& buses, const Values& values) {
  for (std::size_t i = 0; i < buses.n_elem; ++i) {
    if (buses[i] >= 0) sums(static_cast<arma::uword>(buses[i])) += values[i];
  }
}

/// Power that leaves each bus through branches, converters, HVDC lines and loads.
arma::cx_vec leaving_power(const NumericalCircuit& circuit, const NumericPowerFlowResults& results,
                           const arma::vec& Vm) {
  arma::cx_vec S(circuit.bus_data.nbus, arma::fill::zeros);
  add_at(S, circuit.passive_branch_data.F, results.Sf);
  add_at(S, circuit.passive_branch_data.T, results.St);
  add_at(S, circuit.hvdc_data.F, results.Sf_hvdc);
  add_at(S, circuit.hvdc_data.T, results.St_hvdc);
  add_at(S, circuit.vsc_data.F, results.Pfp_vsc);
  add_at(S, circuit.vsc_data.F_dcn, results.Pfn_vsc);
  add_at(S, circuit.vsc_data.T, results.St_vsc);
  const LoadData& loads = results.after_controls(circuit.load_data);
  return S + loads.get_injections_per_bus() + Vm % arma::conj(loads.get_current_injections_per_bus()) +
         arma::square(Vm) % arma::conj(loads.get_admittance_injections_per_bus());
}

/// The machines of one family.
void run_machines(const GeneratorData& machines, Buses& buses, arma::vec& p, arma::vec& q) {
  p.zeros(machines.nelm);
  q.zeros(machines.nelm);
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    if (!machines.active[i] || !buses.are_live(machines.bus_idx[i])) continue;
    const auto bus = static_cast<arma::uword>(machines.bus_idx[i]);
    p[i] = machines.p[i] + buses.settled[bus].slack_per_installed_power * machines.installed_p[i];
    if (buses.is_slack(bus)) {
      const double width =
          buses.options.distributed_slack ? machines.installed_p[i] : machines.pmax[i] - machines.pmin[i];
      buses.active.push_back({bus, {p[i], p[i] + width, p[i]}, &p[i]});
      buses.reactive.push_back({bus, {machines.qmin[i], machines.qmax[i]}, &q[i]});
      continue;
    }
    buses.missing[bus] -= p[i];
    if (machines.controllable[i] && buses.supports_voltage(bus)) {
      buses.reactive.push_back({bus, {machines.qmin[i], machines.qmax[i]}, &q[i]});
      continue;
    }
    q[i] = machines.q[i];
    buses.missing[bus] -= std::complex(0.0, q[i]);
  }
}

/// The converter stations of HVDC lines hold voltages like machines: `q` is what each delivers to its bus.
void run_stations(const arma::ivec& ends, const Flags& has_stations, const arma::vec& qmin, const arma::vec& qmax,
                  Buses& buses, arma::vec& q) {
  q.zeros(ends.n_elem);
  for (std::size_t i = 0; i < ends.n_elem; ++i) {
    if (!has_stations[i] || !buses.are_live(ends[i])) continue;
    const auto bus = static_cast<arma::uword>(ends[i]);
    if (buses.supports_voltage(bus)) buses.reactive.push_back({bus, {qmin[i], qmax[i]}, &q[i]});
  }
}

/// The reactive power of each shunt. Continuous shunts never leave their ranges; the others make up for it.
arma::vec run_shunts(const ShuntData& shunts, Buses& buses) {
  const arma::cx_vec& Y = shunts.Y;
  arma::vec q(shunts.nelm, arma::fill::zeros);
  std::vector<Sharer> continuous;
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (!shunts.active[i] || !buses.are_live(shunts.bus_idx[i])) continue;
    const auto bus = static_cast<arma::uword>(shunts.bus_idx[i]);
    const double Vm2 = buses.Vm[bus] * buses.Vm[bus];
    buses.missing[bus] += Vm2 * Y[i].real();
    if (shunts.controllable[i] && buses.supports_voltage(bus)) {
      continuous.push_back({bus, {Vm2 * shunts.qmin[i], Vm2 * shunts.qmax[i]}, &q[i]});
    } else {
      q[i] = Vm2 * Y[i].imag();
      buses.missing[bus] -= std::complex(0.0, q[i]);
    }
  }
  if (continuous.empty()) return q;
  std::vector<Sharer> all = buses.reactive;
  all.insert(all.end(), continuous.begin(), continuous.end());
  share_out(arma::imag(buses.missing), all);
  for (const Sharer& shunt : continuous) {
    *shunt.output = shunt.range.nearest(*shunt.output);
    buses.missing[shunt.bus] -= std::complex(0.0, *shunt.output);
  }
  return q;
}

/// A neighbouring grid that holds a voltage feeds what the machines beside it cannot.
void keep_limits_beside_grids(const LoadData& grids, const Buses& buses) {
  if (!arma::any(grids.controllable)) return;
  Bits has_grid(buses.Vm.n_elem);
  for (std::size_t i = 0; i < grids.nelm; ++i) {
    if (grids.active[i] && grids.controllable[i] && grids.bus_idx[i] >= 0) has_grid[grids.bus_idx[i]] = true;
  }
  for (const Sharer& machine : buses.reactive) {
    if (!has_grid[machine.bus] || buses.is_slack(machine.bus)) continue;
    *machine.output = machine.range.nearest(*machine.output);
  }
}

constexpr double told_power = 1e-3;  // MVA: nobody hears of less

/// A slack bus balances the grid, whatever its units have. Where one is marked, the grid may go on and take power back;
/// with a distributed slack, other units help.
void report_units(const GeneratorData& machines, int t, const char* kind, const Buses& buses, const arma::vec& p,
                  const arma::vec& q, std::vector<SlackFeed>& feeds, Logger& logger) {
  const bool is_shared = buses.options.distributed_slack;
  const bool has_reactive_power = buses.options.solver_type != SolverType::DC;
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    if (!machines.active[i] || !buses.are_live(machines.bus_idx[i])) continue;
    const auto bus = static_cast<arma::uword>(machines.bus_idx[i]);
    const bool takes_back = is_shared || buses.given[bus] == BusMode::Slack;
    const SlackFeed unit{buses.is_slack(bus), p[i], takes_back ? -unlimited_power : machines.pmin[i],
                         is_shared ? unlimited_power : machines.pmax[i]};
    SlackFeed& all = feeds[bus];
    all = {unit.is_slack, all.power + unit.power, all.least + unit.least, all.most + unit.most};
    if (!unit.is_slack) continue;
    const auto name = [&] { return zelk::format("{}@t={}", machines.names[i], t); };
    if (unit.beyond_units() > told_power) {
      logger.add_warning("The slack unit leaves its limits: distributed_slack shares the rest among all units", name(),
                         zelk::format("{:.1f} MW", unit.power), zelk::format("{:.1f} MW", unit.within_limits()), kind);
    }
    const bool is_within = q[i] <= machines.qmax[i] + told_power && q[i] >= machines.qmin[i] - told_power;
    if (is_within || !buses.options.control_q || !has_reactive_power) continue;
    logger.add_warning("The slack unit leaves its reactive limits: nobody else holds the voltage of its bus", name(),
                       zelk::format("{:.1f} MVAr", q[i]),
                       zelk::format("{:.1f} to {:.1f} MVAr", machines.qmin[i], machines.qmax[i]), kind);
  }
}

/// Slack buses without a unit stand for a grid, as external grids do.
void report_grids(const NumericalCircuit& circuit, const Buses& buses, std::vector<SlackFeed>& feeds, Logger& logger) {
  const LoadData& grids = circuit.load_data;
  for (std::size_t i = 0; i < grids.nelm; ++i) {
    const bool is_there = grids.active[i] && grids.is_slack[i] && buses.are_live(grids.bus_idx[i]);
    if (is_there) feeds[grids.bus_idx[i]] = {true, 0.0, -unlimited_power, unlimited_power};
  }
  for (arma::uword bus = 0; bus < feeds.size(); ++bus) {
    if (feeds[bus].is_slack || !buses.are_live(bus) || !buses.is_slack(bus)) continue;
    feeds[bus] = {true, buses.missing[bus].real(), -unlimited_power, 0.0};
    if (std::abs(feeds[bus].power) < told_power) continue;
    // Without step and power: many feeders do so at each hour of the year, which is told once.
    logger.add_info("The slack bus balances the grid without a unit in service", circuit.bus_data.names[bus], "", "",
                    "Bus");
  }
}

}  // namespace

void compute_injection_results(const NumericalCircuit& circuit, const PowerFlowOptions& options,
                               NumericPowerFlowResults& results, Logger& logger) {
  const HvdcData& lines = circuit.hvdc_data;
  const arma::vec Vm = arma::abs(results.V);
  Buses buses{.settled = results.settled,
              .given = circuit.bus_data.bus_types,
              .options = options,
              .Vm = Vm,
              .missing = leaving_power(circuit, results, Vm)};
  run_machines(results.after_controls(circuit.generator_data), buses, results.gen_p, results.gen_q);
  run_machines(results.after_controls(circuit.battery_data), buses, results.battery_p, results.battery_q);
  arma::vec q_from;
  arma::vec q_to;
  run_stations(lines.F, results.has_stations, lines.Qmin_f, lines.Qmax_f, buses, q_from);
  run_stations(lines.T, results.has_stations, lines.Qmin_t, lines.Qmax_t, buses, q_to);
  const arma::vec shunt_q = run_shunts(results.after_controls(circuit.shunt_data), buses);

  share_out(arma::real(buses.missing), buses.active);
  share_out(arma::imag(buses.missing), buses.reactive);
  keep_limits_beside_grids(circuit.load_data, buses);
  results.slack_feeds.resize(Vm.n_elem);
  if (results.converged) {
    report_units(circuit.generator_data, circuit.t_idx, "Generator", buses, results.gen_p, results.gen_q,
                 results.slack_feeds, logger);
    report_units(circuit.battery_data, circuit.t_idx, "Battery", buses, results.battery_p, results.battery_q,
                 results.slack_feeds, logger);
    report_grids(circuit, buses, results.slack_feeds, logger);
  }
  results.shunt_q = -shunt_q;
  results.Sf_hvdc.set_imag(-q_from);
  results.St_hvdc.set_imag(-q_to);
  results.losses_hvdc = results.Sf_hvdc + results.St_hvdc;
}

}  // namespace zelk
