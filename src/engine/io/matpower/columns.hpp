/*
 * Ties the record types of a case to their tables. A specialization of Columns lists member
 * pointers in column order, so a pointer's place in the list is the index of its cell in a row,
 * and the widths ascend up to the full number of fields. use_table goes the other way: it picks
 * the record vector by the name of a table and hands it to a callable, which learns the record
 * type from its argument. A new table needs both a specialization and a branch in use_table.
 */
#pragma once

#include "engine/io/matpower/case.hpp"
#include "engine/io/text.hpp"

namespace zelk {

/// The columns of a table in their order, and the row widths that the format knows: of a row, as many columns are read
/// as the widest of them that fits.
template <typename Record>
struct Columns;

template <>
struct Columns<MatpowerArea> {
  using R = MatpowerArea;
  static constexpr Entry<R> fields[] = {&R::area, &R::price_ref_bus};
  // A row with a single cell is still an area; price_ref_bus then stays as the record was made.
  static constexpr std::size_t widths[] = {1, 2};
};

template <>
struct Columns<MatpowerBus> {
  using R = MatpowerBus;
  // An ext name carries its column index counted from 0: ext19 is the 20th entry. Dropping or
  // moving an entry shifts all columns behind it, so fields that the conversion has no use for
  // must keep their place too.
  static constexpr Entry<R> fields[] = {&R::bus_i, &R::type,  &R::Pd,    &R::Qd,      &R::Gs,      &R::Bs,
                                        &R::area,  &R::Vm,    &R::Va,    &R::baseKV,  &R::zone,    &R::Vmax,
                                        &R::Vmin,  &R::lam_p, &R::lam_q, &R::mu_vmax, &R::mu_vmin, &R::xpos,
                                        &R::ypos,  &R::ext19, &R::ext20, &R::ext21};
  // 13 ends at Vmin, 17 at mu_vmin, 19 at ypos. A row of 18 cells is read as 17, so its xpos
  // without a ypos is dropped.
  static constexpr std::size_t widths[] = {13, 17, 19, 22};
};

template <>
struct Columns<MatpowerGenerator> {
  using R = MatpowerGenerator;
  static constexpr Entry<R> fields[] = {
      &R::bus,     &R::Pg,     &R::Qg,  &R::Qmax,    &R::Qmin,    &R::Vg,      &R::mBase,   &R::status,   &R::Pmax,
      &R::Pmin,    &R::Pc1,    &R::Pc2, &R::Qc1min,  &R::Qc1max,  &R::Qc2min,  &R::Qc2max,  &R::ramp_agc, &R::ramp_10,
      &R::ramp_30, &R::ramp_q, &R::apf, &R::mu_pmax, &R::mu_pmin, &R::mu_qmax, &R::mu_qmin, &R::ext25,    &R::ext26};
  // 10 ends at Pmin, 21 at apf, 25 at mu_qmin. A row of 24 cells is read up to apf, without its
  // three mu values.
  static constexpr std::size_t widths[] = {10, 21, 25, 27};
};

template <>
struct Columns<MatpowerBranch> {
  using R = MatpowerBranch;
  static constexpr Entry<R> fields[] = {&R::f_bus,
                                        &R::t_bus,
                                        &R::r,
                                        &R::x,
                                        &R::b,
                                        &R::rateA,
                                        &R::rateB,
                                        &R::rateC,
                                        &R::ratio,
                                        &R::angle,
                                        &R::status,
                                        &R::angmin,
                                        &R::angmax,
                                        &R::PF,
                                        &R::QF,
                                        &R::PT,
                                        &R::QT,
                                        &R::mu_sf,
                                        &R::mu_st,
                                        &R::mu_angmin,
                                        &R::mu_angmax,
                                        &R::vset_from,
                                        &R::vset_to,
                                        &R::tap_module_max,
                                        &R::tap_module_min,
                                        &R::converter,
                                        &R::ext26,
                                        &R::ext27,
                                        &R::ext28,
                                        &R::ext29,
                                        &R::tap_phase_min,
                                        &R::tap_phase_max,
                                        &R::ext32,
                                        &R::alpha1,
                                        &R::alpha2,
                                        &R::alpha3,
                                        &R::kdp};
  // 21 has to stay second: append_record reads a branch row of more than 37 cells as widths[1].
  // Only a row of exactly 37 cells is marked as extended.
  static constexpr std::size_t widths[] = {13, 21, 37};
};

template <>
struct Columns<MatpowerDcBus> {
  using R = MatpowerDcBus;
  static constexpr Entry<R> fields[] = {&R::busdc_i,  &R::grid,   &R::Pdc,    &R::Vdc,
                                        &R::basekVdc, &R::Vdcmax, &R::Vdcmin, &R::Cdc};
  static constexpr std::size_t widths[] = {8};
};

template <>
struct Columns<MatpowerConverter> {
  using R = MatpowerConverter;
  static constexpr Entry<R> fields[] = {
      &R::busdc_i, &R::busac_i, &R::type_dc, &R::type_ac,     &R::P_g,      &R::Q_g,   &R::islcc,
      &R::Vtar,    &R::rtf,     &R::xtf,     &R::transformer, &R::tm,       &R::bf,    &R::filter,
      &R::rc,      &R::xc,      &R::reactor, &R::basekVac,    &R::Vmmax,    &R::Vmmin, &R::Imax,
      &R::status,  &R::LossA,   &R::LossB,   &R::LossCrec,    &R::LossCinv, &R::droop, &R::Pdcset,
      &R::Vdcset,  &R::dVdcset, &R::Pacmax,  &R::Pacmin,      &R::Qacmax,   &R::Qacmin};
  // With a single width a row of 33 cells fits none and is reported as too short.
  static constexpr std::size_t widths[] = {34};
};

template <>
struct Columns<MatpowerDcBranch> {
  using R = MatpowerDcBranch;
  static constexpr Entry<R> fields[] = {&R::fbusdc, &R::tbusdc, &R::r,     &R::l,     &R::c,
                                        &R::rateA,  &R::rateB,  &R::rateC, &R::status};
  static constexpr std::size_t widths[] = {9};
};

/// Hands the records of a table to a function. False when nothing is read from a table of that name.
template <typename Use>
bool use_table(MatpowerCase& data, std::string_view name, Use use) {
  // The callable has to compile for all seven record types, as each branch passes another vector
  // type. Both spellings of a DC table lead to the same vector, so a case that fills dcbus and
  // busdc appends to one list.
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
    // read_value relies on this to go on with keys such as baseMVA, gencost and bus_name.
    return false;
  }
  return true;
}

}  // namespace zelk
