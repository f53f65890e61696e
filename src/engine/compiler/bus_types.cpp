#include "engine/compiler/bus_types.hpp"

#include "engine/compiler/voltage_control.hpp"

namespace zelk {

namespace {

/// A unit that regulates another bus ties the types of the two together.
Bits with_partners(const NumericalCircuit& circuit, Bits stale) {
  bool is_complete = false;
  const auto spread = [&](const auto& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      const arma::sword own = units.bus_idx[k];
      const arma::sword target = units.controllable_bus_idx[k];
      if (!units.active[k] || own < 0 || target < 0 || stale[own] == stale[target]) continue;
      stale[own] = stale[target] = true;
      is_complete = false;
    }
  };
  while (!is_complete) {
    is_complete = true;
    spread(circuit.shunt_data);
    spread(circuit.generator_data);
    spread(circuit.battery_data);
  }
  return stale;
}

/// Applies the rules of compilation to the devices that have to do with a stale bus. Voltages stay as they are.
class TypeRenewal {
 public:
  /// Refers to `stale`.
  TypeRenewal(NumericalCircuit& circuit, const Bits& stale)
      : before_(circuit.bus_data.bus_types), stale_(stale), voltages_(circuit.bus_data, true, logger_) {}

  template <typename Units>
  void regulate_with_units(const Units& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      if (!units.active[k] || !units.controllable[k]) continue;
      const arma::sword own = units.bus_idx[k];
      arma::sword target = -1;
      if constexpr (requires { units.controllable_bus_idx; }) {
        // Remote control may be off: then the unit held the voltage of its own bus.
        if (own >= 0 && before_[own] != BusMode::PV) target = units.controllable_bus_idx[k];
      }
      if (own >= 0 && (is_stale(own) || is_stale(target))) voltages_.regulate_with_injection(own, target, 1.0);
    }
  }

  void regulate_with_lines(const HvdcData& lines) {
    for (std::size_t k = 0; k < lines.nelm; ++k) {
      if (!lines.active[k]) continue;
      for (const arma::sword bus : {lines.F[k], lines.T[k]}) {
        if (is_stale(bus)) voltages_.regulate_with_injection(bus, -1, 1.0);
      }
    }
  }

  void regulate_with_converters(const VscData& converters) {
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      if (!converters.active[k]) continue;
      regulate_with_converter(converters, k, converters.control1[k], converters.control1_bus_idx[k]);
      regulate_with_converter(converters, k, converters.control2[k], converters.control2_bus_idx[k]);
    }
  }

 private:
  bool is_stale(arma::sword bus) const { return bus >= 0 && stale_[bus]; }

  void regulate_with_converter(const VscData& converters, std::size_t k, ConverterControlType control,
                               arma::sword bus) {
    if (!is_stale(bus)) return;
    if (control == ConverterControlType::Va_ac) {
      voltages_.hold_angle_with_converter(bus, 0.0, bus != converters.T[k]);
    } else if (control == ConverterControlType::Vm_ac || control == ConverterControlType::Vm_dc) {
      voltages_.regulate_with_converter(bus, converters.names[k], 1.0);
    }
  }

  Logger logger_;
  const std::vector<BusMode> before_;
  const Bits& stale_;
  VoltageControl voltages_;
};

}  // namespace

void renew_bus_types(NumericalCircuit& circuit, const Bits& buses) {
  const Bits stale = with_partners(circuit, buses);
  TypeRenewal renewal(circuit, stale);
  for (std::size_t i = 0; i < stale.size(); ++i) {
    if (stale[i] && circuit.bus_data.bus_types[i] != BusMode::Slack) circuit.bus_data.set_type(i, BusMode::PQ);
  }
  renewal.regulate_with_units(circuit.load_data);
  renewal.regulate_with_units(circuit.shunt_data);
  renewal.regulate_with_units(circuit.generator_data);
  renewal.regulate_with_units(circuit.battery_data);
  renewal.regulate_with_converters(circuit.vsc_data);
  renewal.regulate_with_lines(circuit.hvdc_data);
}

}  // namespace zelk
