// The voltage of a bus is held or floats, and its reactive power is given or follows:
//
//                     Q given   Q follows
//    voltage floats     PQ         P
//    voltage is held    PQV        PV
//
// Reactive power that follows serves one voltage: that of its own bus (PV), or that of another (P here, PQV there). So
// there are as many of the one as of the other, and the equations are as many as the unknowns. Where several buses
// serve one voltage, that bus itself or else the one with the widest reactive range leads: the power of the others is
// given (PQ), and the power flow moves it until all of them do their part. The first device that asks for a voltage
// sets it.
// Usual term: remote voltage control.

#include "engine/compiler/bus_types.hpp"

#include <algorithm>
#include <numeric>

#include "engine/core/logger.hpp"
#include "engine/core/units.hpp"

namespace zelk {

namespace {

class VoltageHolders {
 public:
  VoltageHolders(const NumericalCircuit& circuit, const std::vector<BusMode>& given, Logger* logger,
                 const CanRegulate& can_regulate)
      : buses_(circuit.bus_data),
        given_(given),
        logger_(logger),
        can_regulate_(can_regulate),
        is_held_(circuit.bus_data.nbus),
        reactive_range_(circuit.bus_data.nbus, arma::fill::zeros) {
    control_.types = given;
    std::ranges::replace(control_.types, BusMode{}, BusMode::PQ);
    control_.regulated_bus.set_size(buses_.nbus);
    control_.regulated_bus.fill(-1);
    control_.set_points.zeros(buses_.nbus);
    feed(circuit.load_data);
    regulate(circuit.load_data, [](const LoadData& grids, std::size_t k) { return grids.vm[k]; });
    regulate(circuit.shunt_data, [](const ShuntData& shunts, std::size_t k) { return shunts.vset[k]; });
    const auto set_point = [](const GeneratorData& units, std::size_t k) { return units.v[k]; };
    regulate(circuit.generator_data, set_point);
    regulate(circuit.battery_data, set_point);
    regulate(circuit.vsc_data);
    regulate(circuit.hvdc_data);
    choose_leaders();
  }

  BusControl control() && { return std::move(control_); }

 private:
  bool is_slack(std::size_t bus) const { return control_.types[bus] == BusMode::Slack; }

  /// External grids that are voltage sources make slack buses.
  void feed(const LoadData& grids) {
    for (std::size_t k = 0; k < grids.nelm; ++k) {
      if (!grids.is_slack[k] || !grids.active[k] || grids.bus_idx[k] < 0) continue;
      const auto bus = static_cast<std::size_t>(grids.bus_idx[k]);
      if (given_[bus] == BusMode{}) control_.types[bus] = BusMode::Slack;
      hold_magnitude({bus, buses_.names[bus], grids.vm[k]});
      control_.angles.push_back({bus, buses_.names[bus], grids.va[k]});
    }
  }

  template <typename Units, typename SetPoint>
  void regulate(const Units& units, SetPoint&& set_point) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      if (!units.active[k] || !units.controllable[k] || units.bus_idx[k] < 0) continue;
      arma::sword target = -1;
      if constexpr (requires { units.controllable_bus_idx; }) target = units.controllable_bus_idx[k];
      if constexpr (requires { units.qmax; }) reactive_range_[units.bus_idx[k]] += units.qmax[k] - units.qmin[k];
      hold(units.bus_idx[k], target, set_point(units, k));
    }
  }

  /// HVDC lines hold the voltage at both ends, or at none.
  void regulate(const HvdcData& lines) {
    for (std::size_t k = 0; k < lines.nelm; ++k) {
      if (!lines.active[k] || lines.F[k] < 0 || lines.T[k] < 0) continue;
      if (!buses_.active[lines.F[k]] || !buses_.active[lines.T[k]]) continue;
      hold(lines.F[k], -1, lines.Vset_f[k]);
      hold(lines.T[k], -1, lines.Vset_t[k]);
    }
  }

  void regulate(const VscData& converters) {
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      regulate(converters, k, converters.control1[k], converters.control1_bus_idx[k], converters.control1_val[k]);
      regulate(converters, k, converters.control2[k], converters.control2_bus_idx[k], converters.control2_val[k]);
    }
  }

  void regulate(const VscData& converters, std::size_t k, ConverterControlType type, arma::sword bus, double value) {
    if (bus < 0) return;
    const auto target = static_cast<std::size_t>(bus);
    control_.buses_of_converters.push_back(target);
    if (!converters.active[k]) return;
    const auto raise = [&](Bits BusData::* flag) {
      if (!is_slack(target)) control_.raised.push_back({flag, target});
    };
    if (type == ConverterControlType::Va_ac) {
      raise(&BusData::is_q_controlled);
      raise(&BusData::is_va_controlled);
      if (bus != converters.T[k]) raise(&BusData::is_p_controlled);
      if (!is_slack(target)) control_.angles.push_back({target, converters.names[k], value * degree});
    } else if (type == ConverterControlType::Vm_ac || type == ConverterControlType::Vm_dc) {
      raise(&BusData::is_p_controlled);
      raise(&BusData::is_vm_controlled);
      hold_magnitude({target, converters.names[k], value});
    }
  }

  /// The reactive power of bus `own` is to hold the voltage of bus `wanted`, -1: its own.
  void hold(arma::sword own, arma::sword wanted, double vset) {
    const auto bus = static_cast<std::size_t>(own);
    const std::size_t target = wanted >= 0 && can_reach(bus, wanted) ? wanted : own;
    if (can_serve(bus, target)) {
      hold_magnitude({target, buses_.names[bus], vset});
    } else if (logger_) {
      logger_->add_warning("A voltage set point is not used: another unit at this bus came first", buses_.names[bus],
                           buses_.names[target]);
    }
  }

  void hold_magnitude(const VoltageSetPoint& set_point) {
    control_.magnitudes.push_back(set_point);
    double& held = control_.set_points[set_point.bus];
    if (held == 0.0 && is_voltage(set_point.value)) held = set_point.value;
  }

  /// An angle reference cannot give up its voltage, a bus that is out of service has none to regulate, and one whose
  /// reactive power serves another voltage lets its own float.
  bool can_reach(std::size_t own, std::size_t target) const {
    if (is_slack(own) || is_slack(target) || !buses_.active[own] || !buses_.active[target]) return false;
    if (own != target && can_regulate_ && !can_regulate_(own, target)) return false;
    const arma::sword served = control_.regulated_bus[target];
    return given_[own] != BusMode::PV && !is_held_[own] && (served < 0 || served == static_cast<arma::sword>(target));
  }

  bool serves(std::size_t own, std::size_t target) const {
    if (own == target && (is_slack(own) || given_[own] == BusMode::PV)) return true;
    return control_.regulated_bus[own] == static_cast<arma::sword>(target);
  }

  bool can_serve(std::size_t own, std::size_t target) {
    if (serves(own, target)) return true;
    if (control_.regulated_bus[own] >= 0 || given_[own] != BusMode{} || given_[target] != BusMode{}) return false;
    control_.regulated_bus[own] = static_cast<arma::sword>(target);
    is_held_[target] = true;
    return true;
  }

  void choose_leaders() {
    std::vector<BusMode>& types = control_.types;
    arma::ivec widest(buses_.nbus, arma::fill::value(-1));  // of the buses that serve the voltage of each
    for (std::size_t bus = 0; bus < buses_.nbus; ++bus) {
      const arma::sword target = control_.regulated_bus[bus];
      if (target < 0) continue;
      types[target] = serves(target, target) ? BusMode::PV : BusMode::PQV;
      if (types[target] == BusMode::PV) continue;
      arma::sword& leader = widest[target];
      if (leader < 0 || reactive_range_[bus] > reactive_range_[leader]) leader = bus;
    }
    for (const arma::sword leader : widest) {
      if (leader >= 0) types[leader] = BusMode::P;
    }
  }

  const BusData& buses_;
  const std::vector<BusMode>& given_;
  Logger* logger_;
  const CanRegulate& can_regulate_;
  Bits is_held_;              // by the reactive power of some bus
  arma::vec reactive_range_;  // MVAr, of the units that hold a voltage at each bus
  BusControl control_;
};

}  // namespace

BusControl find_bus_control(const NumericalCircuit& circuit, const std::vector<BusMode>& given, Logger* logger,
                            const CanRegulate& can_regulate) {
  return VoltageHolders(circuit, given, logger, can_regulate).control();
}

void take_new_set_points(const arma::vec& before, const arma::vec& now, arma::cx_vec& V) {
  for (std::size_t i = 0; i < now.n_elem; ++i) {
    if (now[i] != before[i] && now[i] > 0.0) V[i] = std::polar(now[i], std::arg(V[i]));
  }
}

void BusControl::apply_to(BusData& buses) const {
  for (std::size_t i = 0; i < types.size(); ++i) {
    if (buses.bus_types[i] != types[i]) buses.write_type(i, types[i]);
  }
  for (const std::size_t bus : buses_of_converters) buses.write_type(bus, types[bus]);
  for (const auto& [flag, bus] : raised) (buses.*flag)[bus] = true;
  take_new_set_points(buses.set_points, set_points, buses.Vbus);
  buses.set_points = set_points;
}

void keep_voltages_of(const HvdcData& lines, const Flags& some, BusData& buses) {
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    if (!some[k]) continue;
    for (const arma::sword bus : {lines.F[k], lines.T[k]}) {
      if (bus >= 0 && buses.bus_types[bus] == BusMode::PV) buses.given_types[bus] = BusMode::PV;
    }
  }
}

// Sources

namespace {

/// Marks the buses where a machine, a battery or an external grid holds a voltage.
Bits buses_of_units(const NumericalCircuit& circuit) {
  Bits found(circuit.bus_data.nbus);
  const auto mark = [&](const auto& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      if (units.active[k] && units.controllable[k] && units.bus_idx[k] >= 0) found[units.bus_idx[k]] = true;
    }
  };
  mark(circuit.load_data);
  mark(circuit.generator_data);
  mark(circuit.battery_data);
  return found;
}

}  // namespace

Bits find_sources(const NumericalCircuit& circuit) {
  Bits sources = buses_of_units(circuit);
  for (std::size_t i = 0; i < sources.size(); ++i) {
    if (circuit.bus_data.bus_types[i] == BusMode::Slack) sources[i] = true;
  }
  const VscData& converters = circuit.vsc_data;
  for (std::size_t k = 0; k < converters.nelm; ++k) {
    const auto mark = [&](ConverterControlType control, arma::sword bus) {
      if (control == ConverterControlType::Va_ac && converters.active[k] && bus >= 0) sources[bus] = true;
    };
    mark(converters.control1[k], converters.control1_bus_idx[k]);
    mark(converters.control2[k], converters.control2_bus_idx[k]);
  }
  return sources;
}

bool has_source(const NumericalCircuit& island) {
  return std::ranges::contains(island.bus_data.bus_types, BusMode::Slack) ||
         std::ranges::contains(buses_of_units(island), true);
}

std::optional<arma::uword> strongest_source(const arma::uvec& buses, const Bits& sources, const arma::vec& P) {
  std::optional<arma::uword> strongest;
  for (const arma::uword bus : buses) {
    if (sources[bus] && (!strongest || P(bus) > std::max(P(*strongest), 0.0))) strongest = bus;
  }
  return strongest;
}

std::vector<BusMode> types_with_slack(const NumericalCircuit& island, const arma::vec& P) {
  const std::vector<BusMode>& types = island.bus_data.bus_types;
  if (std::ranges::contains(types, BusMode::Slack)) return types;
  arma::uvec buses(types.size());
  std::iota(buses.begin(), buses.end(), arma::uword{0});
  const auto slack = strongest_source(buses, buses_of_units(island), P);
  if (!slack) return types;
  std::vector<BusMode> given = island.bus_data.given_types;
  given[*slack] = BusMode::Slack;
  return find_bus_control(island, given).types;
}

}  // namespace zelk
