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
#include <limits>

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

constexpr double power_noise = 1e-3;  // MVA

std::vector<SlackFeed> find_slack_feeds(const NumericalCircuit& circuit, const Buses& buses, Logger& logger) {
  constexpr double endless = std::numeric_limits<double>::infinity();
  Bits has_source(buses.Vm.n_elem);
  arma::vec available(buses.Vm.n_elem, arma::fill::zeros);
  const auto add = [&](arma::sword bus, double power) {
    if (!buses.are_live(bus)) return;
    has_source[bus] = true;
    available[bus] += power;
  };
  for (const GeneratorData* units :
       {&circuit.generator_data, static_cast<const GeneratorData*>(&circuit.battery_data)}) {
    for (std::size_t i = 0; i < units->nelm; ++i) {
      if (units->active[i]) add(units->bus_idx[i], buses.options.distributed_slack ? endless : units->pmax[i]);
    }
  }
  const LoadData& grids = circuit.load_data;
  for (std::size_t i = 0; i < grids.nelm; ++i) {
    if (grids.active[i] && grids.is_slack[i]) add(grids.bus_idx[i], endless);
  }

  std::vector<SlackFeed> feeds;
  for (arma::uword bus = 0; bus < has_source.size(); ++bus) {
    if (!buses.are_live(bus) || !buses.is_slack(bus)) continue;
    feeds.push_back({bus, buses.missing[bus].real(), available[bus]});
    if (has_source[bus] || std::abs(feeds.back().power) < power_noise) continue;
    logger.add_info("The slack bus balances the grid without a unit in service",
                    zelk::format("{}@t={}", circuit.bus_data.names[bus], circuit.t_idx),
                    zelk::format("{:.1f} MW", feeds.back().power), "", "Bus");
  }
  return feeds;
}

/// A slack bus balances the grid, whatever its units have. Where one is marked, the grid may go on and take power back.
void report_slack_units(const GeneratorData& machines, int t, const char* kind, const Buses& buses, const arma::vec& p,
                        const arma::vec& q, Logger& logger) {
  const bool has_reactive_power = buses.options.solver_type != SolverType::DC;
  for (std::size_t i = 0; i < machines.nelm; ++i) {
    const arma::sword bus = machines.bus_idx[i];
    if (!machines.active[i] || !buses.are_live(bus) || !buses.is_slack(static_cast<arma::uword>(bus))) continue;
    const auto name = [&] { return zelk::format("{}@t={}", machines.names[i], t); };
    if (buses.given[static_cast<std::size_t>(bus)] != BusMode::Slack) {
      if (!buses.options.distributed_slack) check_chosen_slack(machines, i, p[i], t, kind, logger);
    } else if (p[i] > machines.pmax[i] + power_noise && !buses.options.distributed_slack) {
      logger.add_warning("The slack unit delivers more than it has: distributed_slack shares it among all units",
                         name(), zelk::format("{:.1f} MW", p[i]), zelk::format("{:.1f} MW", machines.pmax[i]), kind);
    }
    const bool is_within = q[i] <= machines.qmax[i] + power_noise && q[i] >= machines.qmin[i] - power_noise;
    if (is_within || !buses.options.control_q || !has_reactive_power) continue;
    logger.add_warning("The slack unit leaves its reactive limits: nobody else holds the voltage of its bus", name(),
                       zelk::format("{:.1f} MVAr", q[i]),
                       zelk::format("{:.1f} to {:.1f} MVAr", machines.qmin[i], machines.qmax[i]), kind);
  }
}

}  // namespace

void check_chosen_slack(const GeneratorData& machines, std::size_t i, double P, int t, const char* kind, Logger& logger,
                        const std::string& outage) {
  const double limit = Range{machines.pmin[i], machines.pmax[i]}.nearest(P);
  if (std::abs(P) <= power_noise || !(std::abs(P - limit) > power_noise)) return;
  logger.add_warning(unfit_slack, zelk::format("{}@t={}", machines.names[i], t), zelk::format("{:.1f} MW", P),
                     zelk::format("{:.1f} MW", limit), kind, "", outage);
}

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
  if (results.converged) {
    results.slack_feeds = find_slack_feeds(circuit, buses, logger);
    report_slack_units(circuit.generator_data, circuit.t_idx, "Generator", buses, results.gen_p, results.gen_q, logger);
    report_slack_units(circuit.battery_data, circuit.t_idx, "Battery", buses, results.battery_p, results.battery_q,
                       logger);
  }
  results.shunt_q = -shunt_q;
  results.Sf_hvdc.set_imag(-q_from);
  results.St_hvdc.set_imag(-q_to);
  results.losses_hvdc = results.Sf_hvdc + results.St_hvdc;
}

}  // namespace zelk
