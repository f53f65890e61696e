/*
 * Holds a MATPOWER case as typed records, one struct for each kind of table row, gathered in
 * MatpowerCase. Each record type describes itself: fields maps column positions to members and
 * widths gives the row lengths it knows, so generic code can fill or address a record without
 * knowing its type. use_table leads from a table's name in the file to the matching vector, and
 * code that works on tables by name goes through it. The reading functions fill the whole case and
 * put their messages into its logger.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/logger.hpp"
#include "engine/io/text.hpp"

namespace zelk {

// The rows of a case file's tables, in the units of the file: MW, MVAr, kV, degrees, per unit on the base power.
// Members keep the names of the file format's columns, which `fields` has in their order. Of a row, as many are read as
// the widest of the `widths` that fits.

struct MatpowerArea {
  std::int32_t area = 0;
  std::int32_t price_ref_bus = 0;

  using Self = MatpowerArea;
  // The place in this list is the column: column 2 of the file is fields[1]. The list must follow
  // the members, because the initializer of a static member sees just what is declared above it.
  static constexpr Entry<Self> fields[] = {&Self::area, &Self::price_ref_bus};
  static constexpr std::size_t widths[] = {1, 2};
};

// Members keep their defaults where a row ends early. With 15 numbers the widest fit is 13, so
// lam_p and what follows it stay as set here.
struct MatpowerBus {
  // The number by which generators and branches refer to the bus, not its position in the vector.
  std::int32_t bus_i = 0;
  // In the MATPOWER format 1 is PQ, 2 is PV, 3 is the reference and 4 is isolated.
  std::int32_t type = 0;
  double Pd = 0.0;
  double Qd = 0.0;
  double Gs = 0.0;  // MW at 1 per unit of voltage
  double Bs = 0.0;  // MVAr at 1 per unit of voltage
  std::int32_t area = 1;
  // Per unit of baseKV; the angle Va is in degrees.
  double Vm = 1.0;
  double Va = 0.0;
  double baseKV = 0.0;
  std::int32_t zone = 1;
  double Vmax = 1.1;
  double Vmin = 0.9;
  // From here to mu_vmin stand results of an optimal power flow: prices of active and reactive
  // power, then multipliers of the voltage limits.
  double lam_p = 0.0;
  double lam_q = 0.0;
  double mu_vmax = 0.0;
  double mu_vmin = 0.0;
  double xpos = 0.0;  // drawing position
  double ypos = 0.0;
  // The number in the name counts columns from 0, so this is column 20 of a row.
  std::int32_t ext19 = 0;
  std::int32_t ext20 = 0;
  std::int32_t ext21 = 0;
  // Not in fields, so no column number reaches it.
  std::string name;  // the number, unless the case names its buses

  using Self = MatpowerBus;
  // The order must agree with the column numbers that CaseProgram knows by name: BASE_KV is 10
  // there, and baseKV stands tenth here.
  static constexpr Entry<Self> fields[] = {&Self::bus_i,   &Self::type,    &Self::Pd,   &Self::Qd,    &Self::Gs,
                                           &Self::Bs,      &Self::area,    &Self::Vm,   &Self::Va,    &Self::baseKV,
                                           &Self::zone,    &Self::Vmax,    &Self::Vmin, &Self::lam_p, &Self::lam_q,
                                           &Self::mu_vmax, &Self::mu_vmin, &Self::xpos, &Self::ypos,  &Self::ext19,
                                           &Self::ext20,   &Self::ext21};
  // 13 ends with Vmin, 17 with mu_vmin, 19 with ypos and 22 with ext21. The last width is the
  // length of fields, as in the other records.
  static constexpr std::size_t widths[] = {13, 17, 19, 22};
};

// Joins the columns of the generator table with a name and cost data that lie outside them.
struct MatpowerGenerator {
  std::int32_t bus = 0;
  double Pg = 0.0;
  double Qg = 0.0;
  double Qmax = 0.0;
  double Qmin = 0.0;
  double Vg = 1.0;
  // The machine's own base in MVA, apart from the base_mva of the case.
  double mBase = 100.0;
  std::int32_t status = 1;
  double Pmax = 0.0;
  double Pmin = 0.0;
  // Pc1 and Pc2 are two active outputs on the capability curve; the next four members are the
  // reactive limits at each of them.
  double Pc1 = 0.0;
  double Pc2 = 0.0;
  double Qc1min = 0.0;
  double Qc1max = 0.0;
  double Qc2min = 0.0;
  double Qc2max = 0.0;
  double ramp_agc = 0.0;
  double ramp_10 = 0.0;
  double ramp_30 = 0.0;
  double ramp_q = 0.0;
  double apf = 0.0;
  double mu_pmax = 0.0;
  double mu_pmin = 0.0;
  double mu_qmax = 0.0;
  double mu_qmin = 0.0;
  // Columns 26 and 27 of a row, as the names count from 0.
  std::int32_t ext25 = 0;
  std::int32_t ext26 = 0;
  std::string name;
  // From here on the members are not in fields, so assignments to columns of this table don't
  // reach them.
  double startup = 0.0;
  double shutdown = 0.0;
  // With c0 = 100, c1 = 20 and c2 = 0.1, an output of 50 MW costs 100 + 1000 + 250 = 1350.
  double cost_c0 = 0.0;  // cost = c0 + c1 P + c2 P²
  double cost_c1 = 0.0;
  double cost_c2 = 0.0;

  using Self = MatpowerGenerator;
  static constexpr Entry<Self> fields[] = {
      &Self::bus,     &Self::Pg,      &Self::Qg,       &Self::Qmax,    &Self::Qmin,    &Self::Vg,     &Self::mBase,
      &Self::status,  &Self::Pmax,    &Self::Pmin,     &Self::Pc1,     &Self::Pc2,     &Self::Qc1min, &Self::Qc1max,
      &Self::Qc2min,  &Self::Qc2max,  &Self::ramp_agc, &Self::ramp_10, &Self::ramp_30, &Self::ramp_q, &Self::apf,
      &Self::mu_pmax, &Self::mu_pmin, &Self::mu_qmax,  &Self::mu_qmin, &Self::ext25,   &Self::ext26};
  // 10 ends with Pmin, 21 with apf, 25 with mu_qmin and 27 with ext26.
  static constexpr std::size_t widths[] = {10, 21, 25, 27};
};

struct MatpowerBranch {
  std::int32_t f_bus = 0;
  std::int32_t t_bus = 0;
  // A file that holds ohms has to divide r and x by Vbase^2 / Sbase. At 20 kV and 100 MVA that is
  // 4 ohm, so 2 ohm become 0.5 per unit.
  double r = 0.0;
  double x = 0.0;
  double b = 0.0;
  double rateA = 0.0;
  double rateB = 0.0;
  double rateC = 0.0;
  // The turns ratio of a transformer, with its phase shift in degrees in the next member.
  double ratio = 1.0;
  double angle = 0.0;
  std::int32_t status = 1;
  double angmin = -360.0;
  double angmax = 360.0;
  // The power entering the branch at the from end, then at the to end, as a solved case has it.
  double PF = 0.0;
  double QF = 0.0;
  double PT = 0.0;
  double QT = 0.0;
  double mu_sf = 0.0;
  double mu_st = 0.0;
  double mu_angmin = 0.0;
  double mu_angmax = 0.0;
  // Not in fields, so no column fills it. While it is false, the zeros below are defaults and not
  // data.
  bool extended = false;  // the row has the control columns below
  double vset_from = 0.0;
  double vset_to = 0.0;
  double tap_module_max = 0.0;
  double tap_module_min = 0.0;
  double converter = 0.0;
  double ext26 = 0.0;
  double ext27 = 0.0;
  double ext28 = 0.0;
  double ext29 = 0.0;
  double tap_phase_min = 0.0;
  double tap_phase_max = 0.0;
  double ext32 = 0.0;
  double alpha1 = 0.0;
  double alpha2 = 0.0;
  double alpha3 = 0.0;
  double kdp = 0.0;

  using Self = MatpowerBranch;
  // extended lies between mu_angmax and vset_from in the struct but has no column, so those two
  // are neighbours here, as columns 21 and 22.
  static constexpr Entry<Self> fields[] = {&Self::f_bus,
                                           &Self::t_bus,
                                           &Self::r,
                                           &Self::x,
                                           &Self::b,
                                           &Self::rateA,
                                           &Self::rateB,
                                           &Self::rateC,
                                           &Self::ratio,
                                           &Self::angle,
                                           &Self::status,
                                           &Self::angmin,
                                           &Self::angmax,
                                           &Self::PF,
                                           &Self::QF,
                                           &Self::PT,
                                           &Self::QT,
                                           &Self::mu_sf,
                                           &Self::mu_st,
                                           &Self::mu_angmin,
                                           &Self::mu_angmax,
                                           &Self::vset_from,
                                           &Self::vset_to,
                                           &Self::tap_module_max,
                                           &Self::tap_module_min,
                                           &Self::converter,
                                           &Self::ext26,
                                           &Self::ext27,
                                           &Self::ext28,
                                           &Self::ext29,
                                           &Self::tap_phase_min,
                                           &Self::tap_phase_max,
                                           &Self::ext32,
                                           &Self::alpha1,
                                           &Self::alpha2,
                                           &Self::alpha3,
                                           &Self::kdp};
  // 13 ends with angmax, 21 with mu_angmax and 37 with kdp.
  static constexpr std::size_t widths[] = {13, 21, 37};
};

struct MatpowerDcBus {
  std::int32_t busdc_i = 0;
  std::int32_t grid = 0;
  double Pdc = 0.0;
  double Vdc = 1.0;
  double basekVdc = 0.0;
  double Vdcmax = 1.1;
  double Vdcmin = 0.9;
  double Cdc = 0.0;

  using Self = MatpowerDcBus;
  static constexpr Entry<Self> fields[] = {&Self::busdc_i,  &Self::grid,   &Self::Pdc,    &Self::Vdc,
                                           &Self::basekVdc, &Self::Vdcmax, &Self::Vdcmin, &Self::Cdc};
  static constexpr std::size_t widths[] = {8};
};

// Ties the DC bus busdc_i to the AC bus busac_i. The two type members choose what is controlled on
// either side.
struct MatpowerConverter {
  std::int32_t busdc_i = 0;
  std::int32_t busac_i = 0;
  std::int32_t type_dc = 0;  // 1 active power, 2 DC voltage, 3 one by the other
  std::int32_t type_ac = 0;  // 1 reactive power, 2 AC voltage
  double P_g = 0.0;
  double Q_g = 0.0;
  std::int32_t islcc = 0;
  double Vtar = 1.0;
  double rtf = 0.0;
  double xtf = 0.0;
  std::int32_t transformer = 0;
  double tm = 0.0;
  double bf = 0.0;
  std::int32_t filter = 0;
  double rc = 0.0;
  double xc = 0.0;
  std::int32_t reactor = 0;
  double basekVac = 0.0;
  double Vmmax = 1.1;
  double Vmmin = 0.9;
  double Imax = 0.0;  // kA
  std::int32_t status = 1;
  double LossA = 0.0;     // MW
  double LossB = 0.0;     // kV
  double LossCrec = 0.0;  // ohm
  double LossCinv = 0.0;
  double droop = 0.0;
  double Pdcset = 0.0;
  double Vdcset = 1.0;
  double dVdcset = 0.0;
  double Pacmax = 0.0;
  double Pacmin = 0.0;
  double Qacmax = 0.0;
  double Qacmin = 0.0;

  using Self = MatpowerConverter;
  static constexpr Entry<Self> fields[] = {
      &Self::busdc_i, &Self::busac_i, &Self::type_dc, &Self::type_ac,     &Self::P_g,      &Self::Q_g,   &Self::islcc,
      &Self::Vtar,    &Self::rtf,     &Self::xtf,     &Self::transformer, &Self::tm,       &Self::bf,    &Self::filter,
      &Self::rc,      &Self::xc,      &Self::reactor, &Self::basekVac,    &Self::Vmmax,    &Self::Vmmin, &Self::Imax,
      &Self::status,  &Self::LossA,   &Self::LossB,   &Self::LossCrec,    &Self::LossCinv, &Self::droop, &Self::Pdcset,
      &Self::Vdcset,  &Self::dVdcset, &Self::Pacmax,  &Self::Pacmin,      &Self::Qacmax,   &Self::Qacmin};
  // With a single width, there is no shorter form of a row to fall back on.
  static constexpr std::size_t widths[] = {34};
};

struct MatpowerDcBranch {
  std::int32_t fbusdc = 0;
  std::int32_t tbusdc = 0;
  double r = 0.0;
  double l = 0.0;
  double c = 0.0;
  double rateA = 0.0;
  double rateB = 0.0;
  double rateC = 0.0;
  std::int32_t status = 1;

  using Self = MatpowerDcBranch;
  static constexpr Entry<Self> fields[] = {&Self::fbusdc, &Self::tbusdc, &Self::r,     &Self::l,     &Self::c,
                                           &Self::rateA,  &Self::rateB,  &Self::rateC, &Self::status};
  static constexpr std::size_t widths[] = {9};
};

/// One case file as tables, with the problems met while reading it.
struct MatpowerCase {
  // The vectors own the records. CaseProgram points into them while it carries out a statement, so
  // they must not change size meanwhile.
  std::vector<MatpowerArea> areas;
  std::vector<MatpowerBus> buses;
  std::vector<MatpowerGenerator> generators;
  std::vector<MatpowerBranch> branches;
  std::vector<MatpowerDcBus> dc_buses;
  std::vector<MatpowerConverter> converters;
  std::vector<MatpowerDcBranch> dc_branches;
  // Expressions read it as mpc.baseMVA.
  double base_mva = 100.0;
  double dc_poles = 1.0;  // that share the power of each DC branch
  Logger logger;
};

/// Hands the records of a table to a function. False when nothing is read from a table of that name.
template <typename Use>
bool use_table(MatpowerCase& data, std::string_view name, Use use) {
  // The name comes without "mpc." in front. The function gets the vector itself and can change it.
  // Since the vectors differ in type, it must accept each of the seven, as a generic lambda does.
  if (name == "areas") {
    use(data.areas);
  } else if (name == "bus") {
    use(data.buses);
  } else if (name == "gen") {
    use(data.generators);
  } else if (name == "branch") {
    use(data.branches);
  } else if (name == "dcbus" || name == "busdc") {
    use(data.dc_buses);
  } else if (name == "dcconv" || name == "convdc") {
    use(data.converters);
  } else if (name == "dcbranch" || name == "branchdc") {
    use(data.dc_branches);
  } else {
    // "gencost", for one, ends here without the function being called.
    return false;
  }
  return true;
}

/// Fills a new case from a file. False when the file cannot be read or has no bus table.
bool read_matpower_case(MatpowerCase& data, const std::string& file_name);

/// The same from the text of a file, whose name serves for messages.
bool parse_matpower_case(MatpowerCase& data, std::string_view text, const std::string& file_name);

}  // namespace zelk
