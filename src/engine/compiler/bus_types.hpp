#pragma once

#include <cmath>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

class Logger;

/// A voltage magnitude or angle that a device asks of a bus.
struct VoltageSetPoint {
  std::size_t bus;
  std::string_view device;  // for messages; lives as long as the names of the circuit
  double value;             // per unit or rad
};

/// What the devices in service make of the buses.
struct BusControl {
  std::vector<BusMode> types;
  arma::ivec regulated_bus;  // the bus whose voltage the reactive power of each one holds, -1: none
  arma::vec set_points;      // of the device that holds the voltage of each bus, 0: none
  // In the order in which the devices come: the first one of a bus holds.
  std::vector<VoltageSetPoint> magnitudes;
  std::vector<VoltageSetPoint> angles;

  /// Where converters hold a voltage they raise flags of the bus and leave its type.
  struct RaisedFlag {
    Bits BusData::* flag;
    std::size_t bus;
  };
  std::vector<std::size_t> buses_of_converters;  // in service or not
  std::vector<RaisedFlag> raised;

  /// Writes types, flags and voltages where they differ.
  void apply_to(BusData& buses) const;
};

inline bool is_voltage(double Vm) { return Vm > 0.0 && std::isfinite(Vm); }

/// A bus stands at the set point of the device that holds it: where this is another one than before, the voltage
/// follows.
void take_new_set_points(const arma::vec& before, const arma::vec& now, arma::cx_vec& V);

/// Whether the voltage of the second bus feels what the units of the first one do.
using CanRegulate = std::function<bool(std::size_t own, std::size_t target)>;

/// The types of all buses, as the devices in service and the given types want them. Whoever switches units or merges
/// buses finds them anew. Units that cannot regulate the bus they are asked to hold the voltage of their own. Those
/// that may not hold the voltage they ask for go to the logger, if any.
BusControl find_bus_control(const NumericalCircuit& circuit, const std::vector<BusMode>& given,
                            Logger* logger = nullptr, const CanRegulate& can_regulate = {});

/// Lets the first bus of each group that closed switches join stand for all of it. Gives the number of the switches.
/// What holds the buses then is to be found anew.
int merge_buses(NumericalCircuit& circuit);

/// Gives the voltages that some HVDC lines hold to their buses, for those who solve these without the lines.
void keep_voltages_of(const HvdcData& lines, const Flags& some, BusData& buses);

/// The buses that can hold the angle of the AC area in which they stand: slack buses, those of machines, batteries and
/// external grids that hold a voltage, and those whose angle a converter holds. An area without any has no source,
/// whatever links end there.
Bits find_sources(const NumericalCircuit& circuit);
/// False where no slack bus and no such unit feeds an island: its converters can only pass power on.
bool has_source(const NumericalCircuit& island);

/// The source among the buses that has the most power `P`; the first of several, and also one that has none.
std::optional<arma::uword> strongest_source(const arma::uvec& buses, const Bits& sources, const arma::vec& P);

/// The types of an island's buses with a slack bus: where none is given, the source that has the most power `P` becomes
/// it. Without a machine, battery or external grid that holds a voltage there is none.
std::vector<BusMode> types_with_slack(const NumericalCircuit& island, const arma::vec& P);

}  // namespace zelk
