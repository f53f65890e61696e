#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "engine/core/format.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "engine/io/psse/convert.hpp"

namespace zelk {

namespace {

template <typename Record>
std::string code_of(const Record& record) {
  return zelk::format("{}_{}_{}", record.I, record.J, record.CKT);
}

/// The first rating is the device's own; the others stand for contingencies and for protection, relative to it.
template <typename Record>
void set_ratings(BranchParent& branch, const Record& record) {
  branch.rate().fill(record.RATE1 > 0.0 ? record.RATE1 : unlimited_rate);
  if (record.RATE1 > 0.0 && record.RATE2 > 0.0) branch.set_contingency_factor_val(record.RATE2 / record.RATE1);
  if (record.RATE1 > 0.0 && record.RATE3 > 0.0) branch.protection_rating_factor.fill(record.RATE3 / record.RATE1);
}

// clang-format off
// Transformers. The units of their data are codes of the record:
//
//        1                              2                                 3
//   CW   1 is the bus's base voltage    kV                                1 is the winding's rated voltage
//   CZ   on the system's base power     on the transformer's              losses in W, impedance on the transformer's
//   CM   on the system's base power     core losses in W, exciting current on the transformer's
//
// Each winding k has an ideal ratio t_k to its bus, per unit of the bus's base voltage, and the impedance Z lies between
// them. A device has one tap m, and fixed ratios v_f and v_t that follow from its rated voltages:
//
//   V_1 / t_1 ---- Z ---- V_2 / t_2    is    V_f / (m v_f) ---- Z' ---- V_t / v_t
//
//   with    m = t_1 / t_2 · v_t / v_f    and    Z' = Z (t_2 / v_t)²
// clang-format on

/// Voltage that a winding is made for.
double rated_voltage(const PsseTransformerWinding& winding, const Bus& bus) {
  return winding.NOMV != 0.0 ? winding.NOMV : bus.Vnom;
}

/// The t_k of above.
double winding_ratio(const PsseTransformerWinding& winding, const Bus& bus, std::int32_t CW) {
  if (CW == 2) return bus.Vnom > 0.0 ? winding.WINDV / bus.Vnom : 1.0;
  if (CW == 3 && bus.Vnom > 0.0) return winding.WINDV * rated_voltage(winding, bus) / bus.Vnom;
  return winding.WINDV;
}

/// Sets the tap and scales the impedance. The rated voltages stand already.
void set_ratios(const RawConversion& raw, Transformer2W& transformer, double t_from, double t_to) {
  const auto [v_from, v_to] = transformer.get_virtual_taps();
  const double tap = t_from / t_to * v_to / v_from;
  if (!(tap > 0.0) || !std::isfinite(tap)) {
    raw.logger.add_warning("The tap ratio is not positive: read as 1", transformer.name, std::to_string(tap));
    return;
  }
  transformer.tap_module.fill(tap);
  const double scale = t_to / v_to * (t_to / v_to);
  transformer.R *= scale;
  transformer.X *= scale;
}

using Impedance = std::pair<double, double>;  // R and X

/// Per unit on the system's base power.
Impedance to_system_base(double R, double X, double SBASE, std::int32_t CZ, double system_base) {
  const double base = SBASE > 0.0 ? SBASE : system_base;
  if (CZ == 3) {
    R = R * 1e-6 / base;
    X = std::sqrt(std::max(X * X - R * R, 0.0));
  }
  const double factor = CZ == 2 || CZ == 3 ? system_base / base : 1.0;
  return {R * factor, X * factor};
}

void check_impedance_code(const RawConversion& raw, const PsseTransformer& record) {
  if (record.CZ < 0 || record.CZ > 3) {
    raw.logger.add_warning("Unknown impedance code: read as 1", code_of(record), std::to_string(record.CZ));
  }
}

/// Admittance of the core, per unit of the first bus's base voltage or, where CM is 2, of the winding's rated one. The
/// device has it behind m and v_f, which stand already.
void set_core(Transformer2W& transformer, const PsseTransformer& record, double system_base) {
  double G = record.MAG1;
  double B = record.MAG2;
  double ratio = transformer.tap_module.get(0) * transformer.get_virtual_taps().first;
  if (record.CM == 2) {
    const double base = record.impedances.SBASE1_2 > 0.0 ? record.impedances.SBASE1_2 : system_base;
    const double Y = record.MAG2 * base / system_base;
    G = record.MAG1 * 1e-6 / system_base;
    B = -std::sqrt(std::max(Y * Y - G * G, 0.0));
    ratio = transformer.tap_module.get(0);
  }
  transformer.G = G * ratio * ratio;
  transformer.B = B * ratio * ratio;
}

/// A transformer with the voltages of its buses.
Transformer2WArgs transformer_args(const RawConversion& raw, const std::string& code, const std::shared_ptr<Bus>& from,
                                   const std::shared_ptr<Bus>& to) {
  const auto [LV, HV] = std::minmax({from->Vnom, to->Vnom});
  return {.nt = raw.grid.nt, .name = code, .code = code, .bus_from = from, .bus_to = to, .HV = HV, .LV = LV};
}

std::shared_ptr<Transformer2W> convert_raw_transformer_2w(const RawConversion& raw, const PsseTransformer& record) {
  const std::string code = code_of(record);
  const auto from = raw.get_bus(record.I, "transformer", code);
  const auto to = raw.get_bus(record.J, "transformer", code);
  const auto& [first, second, unused] = record.windings;
  Transformer2WArgs args = transformer_args(raw, code, from, to);
  // Between buses of one voltage nothing would tell which side is rated higher: there the tap holds the whole ratio.
  if (from->Vnom != to->Vnom) {
    std::tie(args.LV, args.HV) = std::minmax({rated_voltage(first, *from), rated_voltage(second, *to)});
  }
  const auto& z = record.impedances;
  std::tie(args.r, args.x) = to_system_base(z.R1_2, z.X1_2, z.SBASE1_2, record.CZ, raw.data.SBASE);
  args.tap_phase = first.ANG * degree;
  args.active = record.STAT > 0;
  const auto transformer = std::make_shared<Transformer2W>(args);
  set_ratios(raw, *transformer, winding_ratio(first, *from, record.CW), winding_ratio(second, *to, record.CW));
  set_core(*transformer, record, raw.data.SBASE);
  set_ratings(*transformer, first);
  return transformer;
}

constexpr double no_impedance = 1e-9;        // rounding errors, per unit
constexpr double smallest_reactance = 1e-5;  // per unit

/// Winding k is off when STAT names it: 2 the second, 3 the third, 4 the first.
bool is_winding_active(std::int32_t STAT, std::size_t k) {
  constexpr std::int32_t off[] = {4, 2, 3};
  return STAT > 0 && STAT != off[k];
}

std::shared_ptr<Transformer3W> convert_raw_transformer_3w(const RawConversion& raw, const PsseTransformer& record) {
  const std::string code = zelk::format("{}_{}_{}_{}", record.I, record.J, record.K, record.CKT);
  const std::array buses{raw.get_bus(record.I, "transformer", code), raw.get_bus(record.J, "transformer", code),
                         raw.get_bus(record.K, "transformer", code)};
  const std::array<PsseTransformerWinding, 3>& windings = record.windings;
  const double S = raw.data.SBASE;
  const auto& z = record.impedances;
  const Impedance z12 = to_system_base(z.R1_2, z.X1_2, z.SBASE1_2, record.CZ, S);
  const Impedance z23 = to_system_base(z.R2_3, z.X2_3, z.SBASE2_3, record.CZ, S);
  const Impedance z31 = to_system_base(z.R3_1, z.X3_1, z.SBASE3_1, record.CZ, S);
  const auto transformer =
      std::make_shared<Transformer3W>(Transformer3WArgs{.nt = raw.grid.nt,
                                                        .code = code,
                                                        .name = record.NAME.empty() ? code : record.NAME,
                                                        .bus1 = buses[0],
                                                        .bus2 = buses[1],
                                                        .bus3 = buses[2],
                                                        .V1 = rated_voltage(windings[0], *buses[0]),
                                                        .V2 = rated_voltage(windings[1], *buses[1]),
                                                        .V3 = rated_voltage(windings[2], *buses[2]),
                                                        .active = record.STAT > 0,
                                                        .r12 = z12.first,
                                                        .r23 = z23.first,
                                                        .r31 = z31.first,
                                                        .x12 = z12.second,
                                                        .x23 = z23.second,
                                                        .x31 = z31.second,
                                                        .rate12 = windings[0].RATE1,
                                                        .rate23 = windings[1].RATE1,
                                                        .rate31 = windings[2].RATE1});
  transformer->bus0()->Vm0.fill(z.VMSTAR);
  transformer->bus0()->Va0.fill(z.ANSTAR * degree);
  for (std::size_t k = 0; k < windings.size(); ++k) {
    Winding& winding = *transformer->windings()[k];
    // The impedances between the windings may cancel out in one of them. It still has its tap and its phase shift.
    if (std::hypot(winding.R, winding.X) < no_impedance) winding.X = smallest_reactance;
    set_ratios(raw, winding, winding_ratio(windings[k], *buses[k], record.CW), 1.0);
    winding.tap_phase.fill(windings[k].ANG * degree);
    winding.active.fill(is_winding_active(record.STAT, k));
    set_ratings(winding, windings[k]);
  }
  set_core(*transformer->winding1(), record, S);
  return transformer;
}

void convert_transformers(RawConversion& raw) {
  for (const PsseTransformer& record : raw.data.transformers) {
    if (record.I < 1 || record.J < 1 || record.K < 0) {
      raw.logger.add_error("Invalid transformer ", code_of(record));
      continue;
    }
    check_impedance_code(raw, record);
    if (!record.has_three_windings()) {
      raw.grid.add_transformer(convert_raw_transformer_2w(raw, record));
      continue;
    }
    const auto transformer = convert_raw_transformer_3w(raw, record);
    raw.grid.add_transformer_3w(transformer);
    raw.grid.add_bus(transformer->bus0());
    for (const auto& winding : transformer->windings()) raw.grid.add_winding(winding);
  }
}

// Lines

void add_line_shunt(RawConversion& raw, const std::string& line, const std::shared_ptr<Bus>& bus, double G, double B) {
  if (G == 0.0 && B == 0.0) return;
  const double S = raw.data.SBASE;  // the record is per unit, a shunt in MW and MVAr
  raw.grid.add_shunt(std::make_shared<Shunt>(
      ShuntArgs{.nt = raw.grid.nt, .bus = bus, .name = line, .code = bus->code + "_1", .G = G * S, .B = B * S}));
}

/// The impedance of such a line is per unit at both ends: only a transformer has no ratio there.
void add_line_between_voltages(RawConversion& raw, const PsseBranch& record, const std::shared_ptr<Bus>& from,
                               const std::shared_ptr<Bus>& to) {
  Transformer2WArgs args = transformer_args(raw, code_of(record), from, to);
  args.r = record.R;
  args.x = record.X;
  args.b = record.B;
  args.active = record.ST != 0;
  const auto transformer = std::make_shared<Transformer2W>(args);
  set_ratings(*transformer, record);
  raw.grid.add_transformer(transformer);
  raw.logger.add_info("Branch as 2w transformer", args.code);
}

void convert_lines(RawConversion& raw) {
  constexpr std::int32_t highest = std::numeric_limits<std::int32_t>::max();
  for (PsseBranch record : raw.data.branches) {
    if (record.J < 0) record.J = -std::max(record.J, -highest);  // a minus marks the end that is metered
    const std::string code = code_of(record);
    if (record.I < 1 || record.J < 1) {
      raw.logger.add_error("Invalid branch ", code);
      continue;
    }
    const auto from = raw.get_bus(record.I, "branch", code);
    const auto to = raw.get_bus(record.J, "branch", code);
    if (from->Vnom != to->Vnom && from->Vnom > 0.0 && to->Vnom > 0.0) {
      add_line_between_voltages(raw, record, from, to);
    } else {
      const auto line = std::make_shared<Line>(LineArgs{.nt = raw.grid.nt,
                                                        .name = code,
                                                        .code = code,
                                                        .bus_from = from,
                                                        .bus_to = to,
                                                        .r = record.R,
                                                        .x = record.X,
                                                        .b = record.B,
                                                        .active = record.ST != 0});
      set_ratings(*line, record);
      line->design_rate = line->rate();
      raw.grid.add_line(line);
    }
    add_line_shunt(raw, code, from, record.GI, record.BI);
    add_line_shunt(raw, code, to, record.GJ, record.BJ);
  }
}

}  // namespace

void convert_raw_branches(RawConversion& raw) {
  convert_transformers(raw);
  convert_lines(raw);
}

void convert_raw_switches(RawConversion& raw) {
  for (const PsseSwitchingDevice& record : raw.data.switching_devices) {
    const std::string code = code_of(record);
    const std::string name = record.NAME.empty() ? code : record.NAME;
    if (record.I < 1 || record.J < 1) {
      raw.logger.add_error("Invalid switch ", name);
      continue;
    }
    const auto from = raw.find_bus(record.I);
    const auto to = raw.find_bus(record.J);
    if (!from || !to) {
      raw.logger.add_error("Switch bus is missing! ", code);
      continue;
    }
    const auto device = std::make_shared<Switch>(SwitchArgs{.nt = raw.grid.nt,
                                                            .bus_from = from,
                                                            .bus_to = to,
                                                            .name = name,
                                                            .code = code,
                                                            .x = record.X,
                                                            .active = record.STAT != 0,
                                                            .normal_open = record.NSTAT != 0});
    if (record.RATE1 > 0.0) set_ratings(*device, record);
    device->design_rate = device->rate();
    raw.grid.add_switch(device);
  }
}

}  // namespace zelk
