/*
 * Turns the branch, converter and DC branch rows of a case into lines, transformers, converters
 * and DC lines of the grid. A row first passes connect, which finds its two buses and names it,
 * then set_rate, and last the code that builds its device; a row with an unknown bus is logged and
 * skipped. The bus maps must therefore be filled beforehand. Devices share the bus objects with
 * the maps, so a converter that marks its bus as DC is seen by the lines at that bus, which
 * replace_dc_lines uses once all branch rows are done.
 */
#include <algorithm>
#include <numbers>

#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/transformer.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/io/matpower/convert.hpp"

namespace zelk {

namespace {

// A branch without a positive rating keeps this rate. As transformer_args also takes the rate as
// nominal power, an unrated transformer has 10000 there too.
constexpr double rate_of_unrated = 10000.0;  // Promise: MVA

/// What every branch takes from its row, whatever it becomes.
struct Connection {
  std::shared_ptr<Bus> from;
  std::shared_ptr<Bus> to;
  std::string name;
  bool active = true;
  double rate = rate_of_unrated;
  bool monitored = false;  // only where the case gives a rating
};

/// Nothing, and an error, when one of the buses is missing.
std::optional<Connection> connect(std::int32_t from, const BusMap& from_buses, std::int32_t to, const BusMap& to_buses,
                                  const char* missing, Logger& logger) {
  // The two ends have maps of their own because a converter joins a DC bus to an AC bus, and the
  // same number may occur on both sides. For a branch both arguments are the same map.
  const auto f = from_buses.find(from);
  const auto t = to_buses.find(to);
  if (f == from_buses.end() || t == to_buses.end()) {
    logger.add_error(missing, zelk::format("{}->{}", from, to));
    return std::nullopt;
  }
  // Branch 4 to 7 is named "4_7_1". The last part doesn't count up, so parallel branches share
  // their name and it can't serve as a unique key.
  return Connection{.from = f->second, .to = t->second, .name = zelk::format("{}_{}_1", from, to)};
}

/// A rating of 0 is none; so is one below, which is worth a word.
void set_rate(Connection& ends, double rate, Logger& logger) {
  // NaN fails this test and differs from 0, so it ends in the warning like a negative rating. In
  // both cases the default rate stays and the branch is not monitored.
  if (rate > 0.0) {
    ends.rate = rate;
    ends.monitored = true;
  } else if (rate != 0.0) {
    logger.add_warning("The rating is not positive and is left out", ends.name, std::to_string(rate));
  }
}

// A plain series resistance with default tap limits. DC branches between different voltages use it
// as it is; add_transformer overwrites what an AC row knows better.
Transformer2WArgs transformer_args(const MultiCircuit& grid, const Connection& ends, double r) {
  return {.nt = grid.nt,
          .name = ends.name,
          .code = ends.name,
          .bus_from = ends.from,
          .bus_to = ends.to,
          .HV = ends.from->Vnom,
          .LV = ends.to->Vnom,
          .nominal_power = ends.rate,
          .active = ends.active,
          .rate = ends.rate,
          .r = r,
          .x = 0.0,
          .g = 0.0,
          .b = 0.0,
          .tap_module_max = 1.1,
          .tap_module_min = 0.9,
          .tap_phase_max = 0.5,
          .tap_phase_min = -0.5,
          .monitor_loading = ends.monitored};
}

/// The set points of an extended row tell what its transformer holds: those at the to side go first.
void set_tap_controls(Transformer2WArgs& args, const MatpowerBranch& row) {
  // A zero means that no set point is given, here and below, so a target of exactly 0 can't be
  // expressed. For active power PF is asked first: PF = 50 with PT = -49 gives the mode Pf with
  // Pset 50.
  if (row.PF != 0.0) {
    args.tap_phase_control_mode = TapPhaseControl::Pf;
    args.Pset = row.PF;
  } else if (row.PT != 0.0) {
    args.tap_phase_control_mode = TapPhaseControl::Pt;
    args.Pset = row.PT;
  }
  // The tap module can hold one quantity only, so reactive power wins over voltage: QF = 10 with
  // vset_to = 1.02 gives Qf with 10, and the voltage is dropped. The phase control above is chosen
  // independently of this.
  if (row.QT != 0.0) {
    args.tap_module_control_mode = TapModuleControl::Qt;
    args.Qset = row.QT;
  } else if (row.QF != 0.0) {
    args.tap_module_control_mode = TapModuleControl::Qf;
    args.Qset = row.QF;
  } else if (row.vset_to != 0.0 || row.vset_from != 0.0) {
    args.tap_module_control_mode = TapModuleControl::Vm;
    // The value and the bus it applies to are picked by the same test and have to stay in step, or
    // one side's voltage would be held at the other.
    args.vset = row.vset_to != 0.0 ? row.vset_to : row.vset_from;
    args.regulation_bus = row.vset_to != 0.0 ? args.bus_to : args.bus_from;
  }
}

// Rows of 21 cells also fill PF to QT, but there these are the flows of a solved case. Without the
// test for extended, each solved line would become a transformer.
bool has_set_points(const MatpowerBranch& row) {
  return row.extended && (row.PF != 0.0 || row.QF != 0.0 || row.PT != 0.0 || row.QT != 0.0 || row.vset_from != 0.0 ||
                          row.vset_to != 0.0);
}

// A ratio of 0 is the format's mark for a line, and 1 changes nothing. Between two buses of 132 kV
// a ratio of 0.98 or an angle makes a transformer; from 132 to 33 kV the voltages alone do, even
// with a ratio of 0.
bool is_transformer(const MatpowerBranch& row, const Connection& ends) {
  return ends.from->Vnom != ends.to->Vnom || (row.ratio != 0.0 && row.ratio != 1.0) || row.angle != 0.0 ||
         has_set_points(row);
}

void add_transformer(MultiCircuit& grid, const MatpowerBranch& row, const Connection& ends, Logger& logger) {
  Transformer2WArgs args = transformer_args(grid, ends, row.r);
  args.x = row.x;
  args.b = row.b;
  // A transformer recognized by its voltages or its angle may still have the ratio 0, which stands
  // for the nominal tap and must not get into the model as a factor.
  args.tap_module = row.ratio > 0.0 ? row.ratio : 1.0;
  args.tap_phase = row.angle * degree;
  if (row.extended) {
    set_tap_controls(args, row);
    // A module limit of 0 leaves the default of 1.1 or 0.9 in place. The phase limits have no such
    // test: zeros in an extended row replace the default of 0.5 either way.
    if (row.tap_module_max != 0.0) args.tap_module_max = row.tap_module_max;
    if (row.tap_module_min != 0.0) args.tap_module_min = row.tap_module_min;
    args.tap_phase_max = row.tap_phase_max * degree;
    args.tap_phase_min = row.tap_phase_min * degree;
  }
  grid.add_transformer(std::make_shared<Transformer2W>(args));
  logger.add_info("Branch as 2w transformer", ends.name);
}

void add_line(MultiCircuit& grid, const MatpowerBranch& row, const Connection& ends, Logger& logger) {
  grid.add_line(std::make_shared<Line>(LineArgs{.nt = grid.nt,
                                                .name = ends.name,
                                                .code = ends.name,
                                                .bus_from = ends.from,
                                                .bus_to = ends.to,
                                                .r = row.r,
                                                .x = row.x,
                                                .b = row.b,
                                                .rate = ends.rate,
                                                .active = ends.active,
                                                .monitor_loading = ends.monitored}));
  logger.add_info("Branch as line", ends.name);
}

struct ConverterControl {
  ConverterControlType type = ConverterControlType::Q_ac;
  double value = 0.0;
  std::shared_ptr<Bus> device;
};

/// A converter row of the extended format: the from side is the DC side.
void add_converter(MultiCircuit& grid, const MatpowerBranch& row, const Connection& ends, Logger& logger) {
  using enum ConverterControlType;
  ConverterControl power;
  // The set point that is given also decides the side: PF is held at the from bus as DC power, PT
  // at the to bus as AC power.
  if (row.PF != 0.0) {
    power = {P_dc, row.PF, ends.from};
  } else if (row.PT != 0.0) {
    power = {P_ac, row.PT, ends.to};
  }
  ConverterControl voltage;
  if (row.QT != 0.0) {
    voltage = {Q_ac, row.QT, ends.to};
  } else if (row.QF != 0.0) {
    voltage = {Q_ac, 0.0, ends.to};
  } else if (row.vset_to != 0.0) {
    voltage = {Vm_ac, row.vset_to, ends.to};
  } else if (row.vset_from != 0.0) {
    voltage = {Vm_dc, row.vset_from, ends.from};
  }
  // The bus is shared with the grid and the map, so this mark reaches the lines at it, whether
  // they are already built or still to come.
  ends.from->is_dc = true;
  grid.add_vsc(std::make_shared<Vsc>(VscArgs{.nt = grid.nt,
                                             .bus_from = ends.from,
                                             .bus_to = ends.to,
                                             .name = ends.name,
                                             .code = ends.name,
                                             .active = ends.active,
                                             .rate = ends.rate,
                                             .kdp = row.kdp,
                                             .alpha1 = row.alpha1,
                                             .alpha2 = row.alpha2,
                                             .alpha3 = row.alpha3,
                                             .control1 = power.type,
                                             .control2 = voltage.type,
                                             .control1_val = power.value,
                                             .control2_val = voltage.value,
                                             .control1_dev = power.device,
                                             .control2_dev = voltage.device}));
  logger.add_info("Branch as converter", ends.name);
}

/// The parts of a converter station that its case has and the grid has no place for.
void report_stations(const std::vector<MatpowerConverter>& converters, Logger& logger) {
  // One warning per kind of part carries the number of stations concerned, instead of one per row.
  const auto report = [&](const char* message, auto has_part) {
    const auto count = std::ranges::count_if(converters, has_part);
    if (count > 0) logger.add_warning(message, "", std::to_string(count));
  };
  using Row = MatpowerConverter;
  // A part counts only if leaving it out changes something: a transformer that is flagged but has
  // no impedance and a ratio of 0 or 1 is not reported.
  report("Transformers of converters are left out", [](const Row& row) {
    return row.transformer != 0 && (row.rtf != 0.0 || row.xtf != 0.0 || (row.tm != 0.0 && row.tm != 1.0));
  });
  report("Filters of converters are left out", [](const Row& row) { return row.filter != 0 && row.bf != 0.0; });
  report("Reactors of converters are left out",
         [](const Row& row) { return row.reactor != 0 && (row.rc != 0.0 || row.xc != 0.0); });
}

/// Converters have told meanwhile which buses are DC buses.
void replace_dc_lines(MultiCircuit& grid, Logger& logger) {
  // Both ends must be DC. A line row 5 to 6 may stand before the converter rows that start at 5
  // and at 6, so it was built as an AC line and can be recognized only now.
  const auto is_dc = [](const std::shared_ptr<Line>& line) { return line->bus_from->is_dc && line->bus_to->is_dc; };
  for (const std::shared_ptr<Line>& line : grid.lines) {
    if (!is_dc(line)) continue;
    grid.add_dc_line(std::make_shared<DcLine>(DcLineArgs{.nt = grid.nt,
                                                         .name = line->name,
                                                         .code = line->code,
                                                         .bus_from = line->bus_from,
                                                         .bus_to = line->bus_to,
                                                         .r = line->R,
                                                         .rate = line->rate().get(0),
                                                         .active = line->active.get(0),
                                                         .tolerance = line->tolerance}));
    logger.add_info("Converted to DC line", line->name);
  }
  // Erasing waits until the loop is over, since it would invalidate the iterators of the loop. The
  // same test picks the same lines again because the marks on the buses haven't changed.
  std::erase_if(grid.lines, is_dc);
}

}  // namespace

void convert_matpower_branches(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses, Logger& logger) {
  std::size_t unrated = 0;
  for (const MatpowerBranch& row : data.branches) {
    std::optional<Connection> ends = connect(row.f_bus, buses, row.t_bus, buses, "Branch bus is missing", logger);
    if (!ends) continue;
    ends->active = row.status != 0;
    // The largest of the three ratings counts for a converter: 100, 0 and 120 give 120. The jump
    // to the next row keeps converters out of the count of unrated branches.
    if (row.extended && row.converter > 0.0) {
      set_rate(*ends, std::max({row.rateA, row.rateB, row.rateC}), logger);
      add_converter(grid, row, *ends, logger);
      continue;
    }
    set_rate(*ends, row.rateA, logger);
    // Negative ratings are not counted here, as set_rate has already warned about each.
    if (row.rateA == 0.0) ++unrated;
    if (is_transformer(row, *ends)) {
      add_transformer(grid, row, *ends, logger);
    } else {
      add_line(grid, row, *ends, logger);
    }
  }
  if (unrated > 0) {
    logger.add_warning("Branches without a rating are not monitored: beside a rate they need monitor_loading", "",
                       std::to_string(unrated));
  }
  // Both 0 or the full range from -360 to 360 mean no limit. Limits of -30 and 30 count, and so do
  // 0 and 360, since one bound inside the range is enough.
  const auto limits_angle = [](const MatpowerBranch& row) {
    const bool has_limits = row.angmin != 0.0 || row.angmax != 0.0;
    return has_limits && (row.angmin > -360.0 || row.angmax < 360.0);
  };
  if (const auto count = std::ranges::count_if(data.branches, limits_angle); count > 0) {
    logger.add_info("Angle limits of branches are left out", "", std::to_string(count));
  }
  // Has to come after the last row, when all DC marks are set.
  replace_dc_lines(grid, logger);
}

// Losses of a converter in per unit: (LossA + LossB I + LossC I²) / S with the current I in units of the base current
// Ib = S / (√3 V).
void convert_matpower_converters(MultiCircuit& grid, const MatpowerCase& data, const BusMap& buses,
                                 const BusMap& dc_buses, Logger& logger) {
  using enum ConverterControlType;
  report_stations(data.converters, logger);
  const auto limits_power = [](const MatpowerConverter& row) {
    return row.Pacmax != 0.0 || row.Pacmin != 0.0 || row.Qacmax != 0.0 || row.Qacmin != 0.0;
  };
  if (const auto count = std::ranges::count_if(data.converters, limits_power); count > 0) {
    logger.add_info("Power limits of converters are left out: that of the current counts", "", std::to_string(count));
  }
  // The DC bus becomes the from side, as in the converters of extended branch rows.
  for (const MatpowerConverter& row : data.converters) {
    std::optional<Connection> ends =
        connect(row.busdc_i, dc_buses, row.busac_i, buses, "Converter bus is missing", logger);
    if (!ends) continue;
    ends->active = row.status != 0;
    set_rate(*ends, row.Imax * ends->to->Vnom * std::numbers::sqrt3, logger);
    const double S = data.base_mva;
    // With S = 100 and 345 kV, Ib is about 0.167 kA, and a LossB of 0.887 gives alpha2 = 0.887 *
    // 0.167 / 100, about 0.0015. Without a base voltage Ib is 0, which avoids the division and
    // leaves the constant loss alone.
    const double Ib = row.basekVac != 0.0 ? S / (row.basekVac * std::numbers::sqrt3) : 0.0;
    constexpr std::int32_t droop = 3;
    if (row.type_dc == droop) logger.add_warning("A converter's droop is not read: it holds its power", ends->name);
    // Every type_dc but 2 ends up holding power, the droop type included, and every type_ac but 2
    // holds reactive power.
    const bool holds_dc_voltage = row.type_dc == 2;
    const bool holds_ac_voltage = row.type_ac == 2;
    // Powers change their sign on the way into the grid: a P_g of -60 becomes a target of 60. The
    // sign in the row also selects the quadratic loss: LossCrec above 0, LossCinv otherwise, so
    // also at 0.
    grid.add_vsc(std::make_shared<Vsc>(VscArgs{.nt = grid.nt,
                                               .bus_from = ends->from,
                                               .bus_to = ends->to,
                                               .name = ends->name,
                                               .code = ends->name,
                                               .active = ends->active,
                                               .rate = ends->rate,
                                               .kdp = row.droop,
                                               .alpha1 = row.LossA / S,
                                               .alpha2 = row.LossB * Ib / S,
                                               .alpha3 = (row.P_g > 0.0 ? row.LossCrec : row.LossCinv) * Ib * Ib / S,
                                               .control1 = holds_dc_voltage ? Vm_dc : P_ac,
                                               .control2 = holds_ac_voltage ? Vm_ac : Q_ac,
                                               .control1_val = holds_dc_voltage ? row.Vtar : -row.P_g,
                                               .control2_val = holds_ac_voltage ? row.Vtar : -row.Q_g}));
    logger.add_info("Branch as converter", ends->name);
  }
}

void convert_matpower_dc_branches(MultiCircuit& grid, const MatpowerCase& data, const BusMap& dc_buses,
                                  Logger& logger) {
  for (const MatpowerDcBranch& row : data.dc_branches) {
    std::optional<Connection> ends =
        connect(row.fbusdc, dc_buses, row.tbusdc, dc_buses, "DC branch bus is missing", logger);
    if (!ends) continue;
    ends->active = row.status != 0;
    set_rate(*ends, row.rateA, logger);
    // With two poles 0.052 becomes 0.026. parse_poles lets no value below 1 through, so what it
    // has read can't make this a division by 0.
    const double r = row.r / data.dc_poles;  // the poles carry their shares side by side
    // A DC line has no ratio, so a branch between different voltages becomes a transformer with r
    // alone, x and b being 0. These buses are DC from the start, and the lines don't need
    // replace_dc_lines.
    if (ends->from->Vnom == ends->to->Vnom) {
      grid.add_dc_line(std::make_shared<DcLine>(DcLineArgs{.nt = grid.nt,
                                                           .name = ends->name,
                                                           .code = ends->name,
                                                           .bus_from = ends->from,
                                                           .bus_to = ends->to,
                                                           .r = r,
                                                           .rate = ends->rate,
                                                           .active = ends->active,
                                                           .monitor_loading = ends->monitored}));
      logger.add_info("DC branch as line", ends->name);
    } else {
      grid.add_transformer(std::make_shared<Transformer2W>(transformer_args(grid, *ends, r)));
      logger.add_info("DC branch as 2w transformer", ends->name);
    }
  }
}

}  // namespace zelk
