#include <algorithm>
#include <cmath>

#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/io/psse/convert.hpp"

namespace zelk {

namespace {

enum ConverterType { holds_dc_voltage = 1, holds_power };
enum ConverterMode { holds_ac_voltage = 1, fixed_power_factor };

std::string link_code(std::int32_t from, std::int32_t to) { return zelk::format("{}_{}_1", from, to); }

/// V + a I: the DC voltage in kV where a link holds its power, at a current of I kA.
struct DcVoltage {
  double V;  // 0: unknown
  double a;
  bool is_delivered = false;  // the power that is held: the link has to send what it loses, too
};

/// The losses of a link are r I², with the current at the AC voltage that it holds where its power enters. This
/// resistance makes them those of the direct current, where the link holds P and sends Pset,
///
///     (V + a I) I = P     so that     I = 2 P / (V + √(V² + 4 a P)),     r = RDC (I Vac / Pset)²
///
/// Where no current would do, or it would burn more than P, the link is off.
void set_losses(const RawConversion& raw, HvdcLine& link, double RDC, const DcVoltage& at) {
  link.r = RDC;
  if (!(at.V > 0.0)) return;
  const double ac_voltage =
      link.Pset.get(0) < 0.0 ? link.bus_to->Vnom * link.Vset_t.get(0) : link.bus_from->Vnom * link.Vset_f.get(0);
  const double P = std::abs(link.Pset.get(0));
  const double square = at.V * at.V + 4.0 * at.a * P;
  const double I_by_P = 2.0 / (at.V + std::sqrt(std::max(square, 0.0)));
  const double lost_share = RDC * I_by_P * I_by_P * P;
  const bool can_carry = square >= 0.0 && lost_share <= 1.0;
  const double Pset_by_P = at.is_delivered && can_carry ? 1.0 + lost_share : 1.0;
  link.Pset.fill(link.Pset.get(0) * Pset_by_P);
  link.r = RDC * std::pow(ac_voltage * I_by_P / Pset_by_P, 2);
  if (can_carry || !link.active.get(0)) return;
  link.active.fill(false);
  raw.logger.add_warning("The DC voltage of the link is too low for its power: it is switched off", link.name,
                         zelk::format("{:g} MW at {:g} kV", P, at.V));
}

/// A link holds the voltages of its own buses, with as much reactive power as its rating allows.
void report_limits(const RawConversion& raw, const std::string& code, std::string limits) {
  raw.logger.add_warning("The link regulates a voltage without the reactive limits of the file", code,
                         std::move(limits));
}

enum DcLineMode { blocked, holds_dc_power, holds_dc_current };

/// MW from the rectifier to the inverter. The sign of the set-point only tells at which of them it holds.
double scheduled_power(const PsseTwoTerminalDcLine& record) {
  if (record.MDC == holds_dc_current) return record.SETVL * record.VSCHD / 1000.0;
  if (record.MDC == holds_dc_power) return std::abs(record.SETVL);
  return record.MDC == blocked ? record.SETVL : 0.0;
}

/// VSCHD is the voltage at the inverter and RCOMP I more; the rectifier has RDC I more than the inverter. A line with a
/// scheduled current counts its power at VSCHD.
DcVoltage scheduled_voltage(const PsseTwoTerminalDcLine& record) {
  if (record.MDC == holds_dc_current) return {record.VSCHD, 0.0};
  if (record.SETVL < 0.0) return {record.VSCHD, -record.RCOMP, record.MDC == holds_dc_power};
  return {record.VSCHD, record.RDC - record.RCOMP};
}

void convert_two_terminal_lines(RawConversion& raw) {
  for (const PsseTwoTerminalDcLine& record : raw.data.two_terminal_dc_lines) {
    const auto& [rectifier, inverter] = record.converters;
    if (rectifier.IP < 1 || inverter.IP < 1) continue;
    const std::string code = link_code(rectifier.IP, inverter.IP);
    const auto link = std::make_shared<HvdcLine>(HvdcLineArgs{.nt = raw.grid.nt,
                                                              .bus_from = raw.get_bus(rectifier.IP, "DC line", code),
                                                              .bus_to = raw.get_bus(inverter.IP, "DC line", code),
                                                              .name = code,
                                                              .active = record.MDC != 0,
                                                              .code = code,
                                                              .rate = unlimited_rate,
                                                              .pset = scheduled_power(record),
                                                              .min_firing_angle_f = rectifier.ANMN,
                                                              .max_firing_angle_f = rectifier.ANMX,
                                                              .min_firing_angle_t = inverter.ANMN,
                                                              .max_firing_angle_t = inverter.ANMX});
    set_losses(raw, *link, record.RDC, scheduled_voltage(record));
    if (link->active.get(0)) report_limits(raw, code, "none: it is line-commutated");
    raw.grid.add_hvdc_line(link);
  }
}

/// MW from the first converter to the second. The one that holds the power counts what it feeds into its AC bus.
double scheduled_power(const PsseVscConverter& first, const PsseVscConverter& second) {
  if (second.TYPE == holds_power) return second.DCSET;
  return first.TYPE == holds_power ? -first.DCSET : 0.0;
}

double voltage_set_point(const PsseVscConverter& converter) {
  return converter.MODE == holds_ac_voltage ? converter.ACSET : 1.0;
}

/// One converter holds the voltage. The other one has more where it draws its power from the grid, else less.
DcVoltage scheduled_voltage(const PsseVscDcLine& record) {
  const auto& [first, second] = record.converters;
  if (first.TYPE != holds_dc_voltage && second.TYPE != holds_dc_voltage) return {0.0, 0.0};
  const auto& [voltage, power] = first.TYPE == holds_dc_voltage ? std::tie(first, second) : std::tie(second, first);
  if (power.DCSET < 0.0) return {voltage.DCSET, record.RDC};
  return {voltage.DCSET, -record.RDC, true};
}

void check_voltage_control(const RawConversion& raw, const std::string& code, const PsseVscConverter& converter,
                           double rate) {
  if (converter.MODE == fixed_power_factor) {
    report_limits(raw, code, zelk::format("power factor {} at bus {}", converter.ACSET, converter.IBUS));
    return;
  }
  if (converter.MAXQ < rate || converter.MINQ > -rate) {
    report_limits(raw, code, zelk::format("{} to {} MVAr at bus {}", converter.MINQ, converter.MAXQ, converter.IBUS));
  }
  if (converter.REMOT > 0 && converter.REMOT != converter.IBUS) {
    raw.logger.add_warning("The link regulates its own bus, not the remote one of the file", code,
                           std::to_string(converter.REMOT));
  }
}

/// Without one of its converters a link carries nothing.
bool is_in_service(const PsseVscDcLine& record) {
  return record.MDC != 0 && std::ranges::all_of(record.converters, &PsseVscConverter::TYPE);
}

void convert_vsc_lines(RawConversion& raw) {
  for (const PsseVscDcLine& record : raw.data.vsc_dc_lines) {
    const auto& [first, second] = record.converters;
    if (first.IBUS < 1 || second.IBUS < 1) continue;
    const std::string code = link_code(first.IBUS, second.IBUS);
    const double largest = std::max(first.SMAX, second.SMAX);
    const double rate = largest > 0.0 ? largest : unlimited_rate;
    const auto link = std::make_shared<HvdcLine>(HvdcLineArgs{.nt = raw.grid.nt,
                                                              .bus_from = raw.get_bus(first.IBUS, "VSC line", code),
                                                              .bus_to = raw.get_bus(second.IBUS, "VSC line", code),
                                                              .name = code,
                                                              .active = is_in_service(record),
                                                              .code = code,
                                                              .rate = rate,
                                                              .pset = scheduled_power(first, second),
                                                              .Vset_f = voltage_set_point(first),
                                                              .Vset_t = voltage_set_point(second)});
    set_losses(raw, *link, record.RDC, scheduled_voltage(record));
    if (link->active.get(0)) {
      for (const PsseVscConverter& converter : record.converters) check_voltage_control(raw, code, converter, rate);
    }
    raw.grid.add_hvdc_line(link);
  }
}

/// Only series devices of constant impedance have a counterpart.
void convert_facts_devices(RawConversion& raw) {
  constexpr std::int32_t constant_impedance = 3;
  for (const PsseFactsDevice& record : raw.data.facts_devices) {
    const std::string code = link_code(record.I, record.J);
    if (record.I < 1 || record.J < 1) {
      raw.logger.add_error("Invalid upfc ", code);
      continue;
    }
    const auto from = raw.get_bus(record.I, "FACTS device", code);
    const auto to = raw.get_bus(record.J, "FACTS device", code);
    if (record.MODE != constant_impedance) continue;
    raw.grid.add_upfc(std::make_shared<Upfc>(UpfcArgs{.nt = raw.grid.nt,
                                                      .bus_from = from,
                                                      .bus_to = to,
                                                      .name = code,
                                                      .code = code,
                                                      .rs = record.SET1 + 1e-20,
                                                      .xs = record.SET2 + record.LINX + 1e-20}));
  }
}

}  // namespace

void convert_raw_links(RawConversion& raw) {
  convert_two_terminal_lines(raw);
  convert_vsc_lines(raw);
  convert_facts_devices(raw);
}

}  // namespace zelk
