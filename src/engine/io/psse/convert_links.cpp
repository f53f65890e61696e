#include <algorithm>
#include <cmath>
#include <format>

#include "engine/devices/dc_line.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/io/psse/convert.hpp"

namespace zelk {

namespace {

std::string link_code(std::int32_t from, std::int32_t to) { return std::format("{}_{}_1", from, to); }

/// MW from the rectifier to the inverter. The sign of the set-point only tells at which of them it holds.
double scheduled_power(const PsseTwoTerminalDcLine& record) {
  enum Mode { blocked, power, current };
  if (record.MDC == current) return record.SETVL * record.VSCHD / 1000.0;
  if (record.MDC == power) return std::abs(record.SETVL);
  return record.MDC == blocked ? record.SETVL : 0.0;
}

void convert_two_terminal_lines(RawConversion& raw) {
  for (const PsseTwoTerminalDcLine& record : raw.data.two_terminal_dc_lines) {
    const auto& [rectifier, inverter] = std::tie(record.rectifier, record.inverter);
    if (rectifier.IP < 1 || inverter.IP < 1) continue;
    const std::string code = link_code(rectifier.IP, inverter.IP);
    raw.grid.add_hvdc_line(
        std::make_shared<HvdcLine>(HvdcLineArgs{.nt = raw.grid.nt,
                                                .bus_from = raw.get_bus(rectifier.IP, "DC line", code),
                                                .bus_to = raw.get_bus(inverter.IP, "DC line", code),
                                                .name = code,
                                                .active = record.MDC != 0,
                                                .code = code,
                                                .rate = unlimited_rate,
                                                .pset = scheduled_power(record),
                                                .r = record.RDC,
                                                .min_firing_angle_f = rectifier.ANMN,
                                                .max_firing_angle_f = rectifier.ANMX,
                                                .min_firing_angle_t = inverter.ANMN,
                                                .max_firing_angle_t = inverter.ANMX}));
  }
}

/// MW from the first converter to the second. The one that holds the power counts what it feeds into its AC bus.
double scheduled_power(const PsseVscConverter& first, const PsseVscConverter& second) {
  constexpr std::int32_t holds_power = 2;
  if (second.TYPE == holds_power) return second.DCSET;
  return first.TYPE == holds_power ? -first.DCSET : 0.0;
}

double voltage_set_point(const PsseVscConverter& converter) {
  constexpr std::int32_t holds_voltage = 1;
  return converter.MODE == holds_voltage ? converter.ACSET : 1.0;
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
    const double rate = std::max(first.SMAX, second.SMAX);
    raw.grid.add_hvdc_line(
        std::make_shared<HvdcLine>(HvdcLineArgs{.nt = raw.grid.nt,
                                                .bus_from = raw.get_bus(first.IBUS, "VSC line", code),
                                                .bus_to = raw.get_bus(second.IBUS, "VSC line", code),
                                                .name = code,
                                                .active = is_in_service(record),
                                                .code = code,
                                                .rate = rate > 0.0 ? rate : unlimited_rate,
                                                .pset = scheduled_power(first, second),
                                                .r = record.RDC,
                                                .Vset_f = voltage_set_point(first),
                                                .Vset_t = voltage_set_point(second)}));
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
