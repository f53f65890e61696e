/*
 * Turns the loads, generators and shunts of a raw case into grid devices at buses that are already
 * converted. A record whose own bus is unknown is logged and skipped, and the rest goes on. The
 * bus type decides whether a generator holds voltage or reactive power. External grids are not in
 * the file: they are derived from the slack buses and the generators already in the grid, so the
 * generators have to be converted before them.
 */
#include <cmath>
#include <tuple>
#include <unordered_set>

#include "engine/core/format.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/io/psse/convert.hpp"

namespace zelk {

namespace {

void convert_loads(RawConversion& raw) {
  for (const PsseLoad& record : raw.data.loads) {
    const std::string code = zelk::format("{}_{}", record.I, record.ID);
    const auto bus = raw.find_bus(record.I, "Load bus is missing! ", code);
    if (!bus) continue;
    // The load keeps its three parts: constant power (PL, QL), constant current (IP, IQ) and
    // constant admittance (YP, YQ). Only IQ changes its sign on the way.
    raw.grid.add_load(std::make_shared<Load>(LoadArgs{.nt = raw.grid.nt,
                                                      .bus = bus,
                                                      .name = code,
                                                      .code = code,
                                                      .G = record.YP,
                                                      .B = record.YQ,
                                                      .Ir = record.IP,
                                                      .Ii = -record.IQ,
                                                      .P = record.PL,
                                                      .Q = record.QL,
                                                      .active = record.STATUS > 0}));
  }
}

/// A wind or solar plant may hold its power factor, which is negative where P and Q have different signs.
bool holds_power_factor(const PsseGenerator& record) {
  constexpr std::int32_t fixed_factor = 3;
  const double factor = std::abs(record.WPF);
  // These bounds protect reactive_power, which divides by the factor and takes the root of 1 minus
  // its square.
  return record.WMOD == fixed_factor && factor > 0.0 && factor <= 1.0;
}

double reactive_power(const PsseGenerator& record) {
  if (!holds_power_factor(record)) return record.QG;
  // Q = P √(1 - f²) / f, so the sign of the factor passes to Q: 80 MW at 0.8 give 80 * 0.6 / 0.8 =
  // 60 MVAr, and at -0.8 they give -60.
  return record.PG * std::sqrt(1.0 - record.WPF * record.WPF) / record.WPF;
}

void convert_generators(RawConversion& raw) {
  for (const PsseGenerator& record : raw.data.generators) {
    const std::string code = zelk::format("{}_{}", record.I, record.ID);
    const auto bus = raw.find_bus(record.I, "Generator bus is missing! ", code);
    if (!bus) continue;
    const double Q = reactive_power(record);
    // The power factor below is P / S, so 80 MW and 60 MVAr give 80 / 100 = 0.8. A machine with
    // neither P nor Q would divide by zero and gets 0.8 instead.
    const double S = std::hypot(record.PG, Q);
    // The others hold their reactive power.
    const bool holds_voltage = bus->type == BusMode::Slack || (bus->type != BusMode::PQ && !holds_power_factor(record));
    // At a slack bus a machine holds voltage even if its power factor is fixed, at a PQ bus none
    // does, and at other buses only those without a fixed factor.
    const auto generator = std::make_shared<Generator>(
        GeneratorArgs{.nt = raw.grid.nt,
                      .bus = bus,
                      .name = code,
                      .code = code,
                      .P = record.PG,
                      .Q = Q,
                      .vset = record.VS,
                      .Qmin = record.QB,
                      .Qmax = record.QT,
                      .Snom = record.MBASE,
                      .active = record.STAT > 0,
                      .Pmin = record.PB,
                      .Pmax = record.PT,
                      .control_mode = holds_voltage ? GeneratorControlMode::V : GeneratorControlMode::Q,
                      .power_factor = S > 0.0 ? record.PG / S : 0.8});
    // Zero or the machine's own bus means that there is no remote control. A remote bus that isn't
    // found leaves control_bus as it was, without an entry in the log.
    if (record.IREG > 0 && record.IREG != record.I) {
      if (const auto controlled = raw.find_bus(record.IREG)) generator->control_bus.fill(controlled);
    }
    raw.grid.add_generator(generator);
  }
}

/// A swing bus keeps the voltage of the file, also when no machine there holds it.
void convert_sources(RawConversion& raw) {
  std::unordered_set<const Bus*> with_machine;
  for (const auto& generator : raw.grid.generators) {
    // A machine that is switched off doesn't count, so a swing bus where all are off still gets an
    // external grid. Only the first entry of the profile is looked at.
    if (generator->active.get(0)) with_machine.insert(generator->bus.get());
  }
  for (const auto& bus : raw.grid.buses) {
    if (bus->type != BusMode::Slack || with_machine.contains(bus.get())) continue;
    // Voltage and angle come from the converted bus, not from the record, so Va0 has to be divided
    // by degree again.
    raw.grid.add_external_grid(std::make_shared<ExternalGrid>(ExternalGridArgs{.nt = raw.grid.nt,
                                                                               .bus = bus,
                                                                               .name = "ExternalGrid_" + bus->code,
                                                                               .code = bus->code + "_1",
                                                                               .Vm = bus->Vm0.get(0),
                                                                               .Va = bus->Va0.get(0) / degree,
                                                                               .mode = ExternalGridMode::VD}));
  }
}

void convert_fixed_shunts(RawConversion& raw) {
  for (const PsseFixedShunt& record : raw.data.fixed_shunts) {
    const auto bus = raw.find_bus(record.I, "Shunt bus is missing! ", zelk::format("Load{}_{}", record.I, record.ID));
    if (!bus) continue;
    const std::string code = zelk::format("{}_1", record.I);
    // A shunt out of service is added too, as an inactive device. Here a STATUS above 0 means in
    // service, while a switched shunt is in service at any STAT but 0.
    raw.grid.add_shunt(std::make_shared<Shunt>(ShuntArgs{.nt = raw.grid.nt,
                                                         .bus = bus,
                                                         .name = code,
                                                         .code = code,
                                                         .G = record.GL,
                                                         .B = record.BL,
                                                         .active = record.STATUS > 0}));
  }
}

/// MVAr that the blocks in service can give in all: (lowest, highest).
std::pair<double, double> susceptance_range(const PsseSwitchedShunt& r) {
  // Both sums start at 0 because all blocks may be off, so 0 is part of any range. Two steps of 25
  // MVAr and one of -40 give (-40, 50).
  double lowest = 0.0;
  double highest = 0.0;
  using Block = std::tuple<std::int32_t, std::int32_t, double>;
  for (const auto& [S, N, B] :
       {Block{r.S1, r.N1, r.B1}, Block{r.S2, r.N2, r.B2}, Block{r.S3, r.N3, r.B3}, Block{r.S4, r.N4, r.B4},
        Block{r.S5, r.N5, r.B5}, Block{r.S6, r.N6, r.B6}, Block{r.S7, r.N7, r.B7}, Block{r.S8, r.N8, r.B8}}) {
    // A block with status 0 adds nothing, however many steps it has.
    const double block = S != 0 ? N * B : 0.0;
    (block < 0.0 ? lowest : highest) += block;
  }
  return {lowest, highest};
}

/// Only a bank that adjusts continuously holds its voltage in a power flow; any other stays as the file left it.
void convert_switched_shunts(RawConversion& raw) {
  enum Mode { locked, discrete, continuous };
  for (const PsseSwitchedShunt& record : raw.data.switched_shunts) {
    const std::string name = zelk::format("CtrlShunt_{}", record.I);
    const auto bus = raw.find_bus(record.I, "Switched shunt bus is missing! ", name);
    if (!bus) continue;
    // In these two modes only the share RMPCT, in percent, of the initial value counts: a BINIT of
    // 50 at 80 % gives 40. Any other mode takes BINIT whole.
    const bool shares_control = record.MODSW == discrete || record.MODSW == continuous;
    ControllableShuntArgs args{.nt = raw.grid.nt,
                               .bus = bus,
                               .name = name,
                               .code = zelk::format("{}_1", record.I),
                               .active = record.STAT != 0,
                               .B = shares_control ? record.BINIT * record.RMPCT / 100.0 : record.BINIT,
                               .control_mode = ShuntControlMode::Discrete};
    // Modes other than locked and continuous keep the Discrete set above, also those the enum
    // doesn't name.
    if (record.MODSW == locked) args.control_mode = ShuntControlMode::Locked;
    if (record.MODSW == continuous) args.control_mode = ShuntControlMode::Continuous;
    // The target is the middle of the band, so 0.98 to 1.04 gives 1.01. Without a lower limit
    // above 0, or with the limits the wrong way round, the three fields keep their defaults.
    if (record.VSWLO > 0.0 && record.VSWHI >= record.VSWLO) {
      args.vset = (record.VSWLO + record.VSWHI) / 2.0;
      args.vmin = record.VSWLO;
      args.vmax = record.VSWHI;
    }
    // A remote bus that isn't found gives a null control bus, and nothing is logged.
    if (record.SWREM > 0 && record.SWREM != record.I) args.control_bus = raw.find_bus(record.SWREM);
    std::tie(args.bmin, args.bmax) = susceptance_range(record);
    raw.grid.add_controllable_shunt(std::make_shared<ControllableShunt>(args));
  }
}

}  // namespace

void convert_raw_injections(RawConversion& raw) {
  convert_loads(raw);
  convert_generators(raw);
  convert_sources(raw);
  convert_fixed_shunts(raw);
  convert_switched_shunts(raw);
}

}  // namespace zelk
