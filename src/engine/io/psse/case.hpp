/*
 * Holds a parsed RAW file as plain value records, together with the tables that tell a reader how
 * to fill them. Each record type lists its fields as member pointers in the order of the line, so
 * one generic reader can serve all of them: it keeps the columns of the file's version and matches
 * values to them by position. Later lines of a record go into nested records or have a further
 * table of their own. PSSeCircuit collects the result. Records refer to each other by number or
 * name and not by pointer, so the vectors can grow or be copied freely.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/io/text.hpp"

// The records of a RAW file, with the names and units of its format: MW, MVAr, kV, degrees, per unit. A record that the
// file spreads over several lines holds one record for each kind of line.
//
// `columns` are those of a line, in their order. The defaults of the members are not always those of the format. Where
// the grid becomes another one for that, `defaults` has the format's; parse_case.cpp has those that depend on other
// fields.

namespace zelk {

/// One that not all versions have names the first and the last one that does.
template <typename Record>
struct Column {
  // Values are matched by position alone, so a wrong order or a missing entry in a table shifts
  // every later value of the line into the wrong field.
  Entry<Record> field;
  // Both bounds are inclusive, and a column without bounds belongs to the whole range. A field
  // that changed its place is listed twice with ranges that do not overlap: GL of a bus has 29 to
  // 30 and again 31 onwards, so exactly one of the two entries applies to a version.
  int first_version = 29;
  int last_version = 36;
};

/// What the format puts into a field that is left out.
template <typename Record>
struct FormatDefault {
  Entry<Record> field;
  // A member pointer carries no name at run time, so the name is spelled out beside it. It has to
  // be kept in step with the field by hand.
  std::string_view name;
  // Kept as text, so that one type serves integers, reals and strings alike.
  std::string_view value;
};

// An initializer_list only refers to its elements. The lists below are static members, so their
// elements last for the whole run; a list built inside a function and then returned would be left
// dangling.
template <typename Record>
using FormatDefaults = std::initializer_list<FormatDefault<Record>>;

// This marker has the same type as a real default, so whoever uses `value` has to test for it
// before turning the text into a number.
inline constexpr std::string_view no_default = "no default";  // every record has to state the field

struct PsseBus {
  std::int32_t I = 0;
  std::string NAME;
  double BASKV = 0.0;
  // The initial 0 is none of these codes, so it cannot be mistaken for a stated type.
  std::int32_t IDE = 0;  // 1 load, 2 generator, 3 swing, 4 isolated
  std::int32_t AREA = 0, ZONE = 0, OWNER = 0;
  double VM = 0.0, VA = 0.0;
  double NVHI = 1.1, NVLO = 0.9;  // limits in normal and in emergency operation
  double EVHI = 1.1, EVLO = 0.9;
  double GL = 0.0, BL = 0.0;  // shunt

  using Self = PsseBus;
  // The order differs by version: the fifth value of a line is GL up to version 30 and AREA from
  // 31 on, and OWNER moves from the end to the place before VM. That gives 11 columns for version
  // 30 and 15 for version 31. The table has to stay below the fields, since the initializer of a
  // static member sees only the members declared above it.
  static constexpr Column<Self> columns[] = {
      {&Self::I},          {&Self::NAME},          {&Self::BASKV},    {&Self::IDE},       {&Self::GL, 29, 30},
      {&Self::BL, 29, 30}, {&Self::AREA},          {&Self::ZONE},     {&Self::OWNER, 31}, {&Self::VM},
      {&Self::VA},         {&Self::OWNER, 29, 30}, {&Self::NVHI, 31}, {&Self::NVLO, 31},  {&Self::EVHI, 31},
      {&Self::EVLO, 31},   {&Self::GL, 31},        {&Self::BL, 31}};
};

struct PsseArea {
  std::int32_t I = 0, ISW = 0;
  double PDES = 0.0, PTOL = 0.0;
  std::string ARNAME;

  using Self = PsseArea;
  static constexpr Column<Self> columns[] = {{&Self::I}, {&Self::ISW}, {&Self::PDES}, {&Self::PTOL}, {&Self::ARNAME}};
};

struct PsseInterAreaTransfer {
  std::int32_t ARFROM = 0, ARTO = 0;
  std::string TRID;
  double PTRAN = 0.0;

  using Self = PsseInterAreaTransfer;
  // This record has no number of its own. Two transfers between the same areas differ only in
  // TRID.
  static constexpr Column<Self> columns[] = {{&Self::ARFROM}, {&Self::ARTO}, {&Self::TRID}, {&Self::PTRAN}};
};

struct PsseZone {
  std::int32_t I = 0;
  std::string ZONAME;

  using Self = PsseZone;
  static constexpr Column<Self> columns[] = {{&Self::I}, {&Self::ZONAME}};
};

struct PsseOwner {
  std::int32_t I = 0;
  std::string OWNAME;

  using Self = PsseOwner;
  static constexpr Column<Self> columns[] = {{&Self::I}, {&Self::OWNAME}};
};

/// Power, current and admittance parts, all in MW and MVAr at 1 per unit of voltage.
struct PsseLoad {
  std::int32_t I = 0;
  std::string ID;
  std::int32_t STATUS = 0, AREA = 0, ZONE = 0;
  double PL = 0.0, QL = 0.0;
  double IP = 0.0, IQ = 0.0;
  double YP = 0.0, YQ = 0.0;
  std::int32_t OWNER = 0;
  // The neutral initial value: a record that never gets a SCALE is not to lose its power to a
  // factor of 0.
  double SCALE = 1.0;
  std::int32_t INTRPT = 0;
  double DGENP = 0.0, DGENQ = 0.0, DGENM = 0.0;
  std::string LOADTYPE;

  using Self = PsseLoad;
  static constexpr Column<Self> columns[] = {
      {&Self::I},     {&Self::ID},     {&Self::STATUS}, {&Self::AREA},  {&Self::ZONE},  {&Self::PL},
      {&Self::QL},    {&Self::IP},     {&Self::IQ},     {&Self::YP},    {&Self::YQ},    {&Self::OWNER},
      {&Self::SCALE}, {&Self::INTRPT}, {&Self::DGENP},  {&Self::DGENQ}, {&Self::DGENM}, {&Self::LOADTYPE}};
  // A left-out STATUS means 1, while the member starts at 0. Without this entry a load that relies
  // on the format's default would be taken for one that is out of service.
  static constexpr FormatDefaults<Self> defaults = {{&Self::STATUS, "STATUS", "1"}};
};

struct PsseFixedShunt {
  std::int32_t I = 0;
  std::string ID;
  std::int32_t STATUS = 0;
  double GL = 0.0, BL = 0.0;

  using Self = PsseFixedShunt;
  static constexpr Column<Self> columns[] = {{&Self::I}, {&Self::ID}, {&Self::STATUS}, {&Self::GL}, {&Self::BL}};
  // The same case as for a load: the member starts at 0, but leaving the field out means 1.
  static constexpr FormatDefaults<Self> defaults = {{&Self::STATUS, "STATUS", "1"}};
};

struct PsseSwitchedShunt {
  std::int32_t I = 0;
  std::string ID;
  // Versions before 32 have no column for STAT, so their shunts keep the 1 given here. A start at
  // 0 would switch all of them off.
  std::int32_t MODSW = 0, ADJM = 0, STAT = 1;
  double VSWHI = 0.0, VSWLO = 0.0;
  std::int32_t SWREM = 0, NREG = 0;
  double RMPCT = 100.0;
  std::string RMIDNT;
  double BINIT = 0.0;
  std::string NAME;
  // Blocks: status, number of steps, MVAr of a step
  std::int32_t S1 = 1, S2 = 1, S3 = 1, S4 = 1, S5 = 1, S6 = 1, S7 = 1, S8 = 1;
  // The block statuses above start at 1 because their columns exist only from version 35 on. A
  // block with 0 steps adds nothing, so unused blocks need no other mark.
  std::int32_t N1 = 0, N2 = 0, N3 = 0, N4 = 0, N5 = 0, N6 = 0, N7 = 0, N8 = 0;
  double B1 = 0.0, B2 = 0.0, B3 = 0.0, B4 = 0.0, B5 = 0.0, B6 = 0.0, B7 = 0.0, B8 = 0.0;

  using Self = PsseSwitchedShunt;
  // A block takes two values before version 35 (N1, B1) and three from then on (S1, N1, B1). The
  // start of the blocks moves as well: N1 is the 9th value in version 31 and the 11th in version
  // 33, while S1 is the 13th in version 35 and the 14th in version 36, where NAME comes before it.
  static constexpr Column<Self> columns[] = {
      {&Self::I},        {&Self::ID, 35}, {&Self::MODSW},    {&Self::ADJM, 32}, {&Self::STAT, 32}, {&Self::VSWHI},
      {&Self::VSWLO},    {&Self::SWREM},  {&Self::NREG, 35}, {&Self::RMPCT},    {&Self::RMIDNT},   {&Self::BINIT},
      {&Self::NAME, 36}, {&Self::S1, 35}, {&Self::N1},       {&Self::B1},       {&Self::S2, 35},   {&Self::N2},
      {&Self::B2},       {&Self::S3, 35}, {&Self::N3},       {&Self::B3},       {&Self::S4, 35},   {&Self::N4},
      {&Self::B4},       {&Self::S5, 35}, {&Self::N5},       {&Self::B5},       {&Self::S6, 35},   {&Self::N6},
      {&Self::B6},       {&Self::S7, 35}, {&Self::N7},       {&Self::B7},       {&Self::S8, 35},   {&Self::N8},
      {&Self::B8}};
  // The voltage limits start at 0 in the record, but the format means 1 per unit when they are
  // left out. Without these entries such a shunt would have a voltage band at 0.
  static constexpr FormatDefaults<Self> defaults = {
      {&Self::MODSW, "MODSW", "1"}, {&Self::VSWHI, "VSWHI", "1"}, {&Self::VSWLO, "VSWLO", "1"}};
};

struct PsseGenerator {
  std::int32_t I = 0;
  std::string ID;
  double PG = 0.0, QG = 0.0, QT = 0.0, QB = 0.0;
  double VS = 1.0;
  std::int32_t IREG = 0, NREG = 0;  // controlled bus, when it is not the unit's own
  double MBASE = 100.0;
  double ZR = 0.0, ZX = 0.0, RT = 0.0, XT = 0.0, GTAP = 0.0;
  std::int32_t STAT = 0;
  double RMPCT = 0.0, PT = 0.0, PB = 0.0;
  std::int32_t BASLOD = 0;
  std::int32_t O1 = 0, O2 = 0, O3 = 0, O4 = 0;
  double F1 = 0.0, F2 = 0.0, F3 = 0.0, F4 = 0.0;
  std::int32_t WMOD = 0;  // of a wind or solar plant: 3 holds its power factor
  double WPF = 1.0;

  using Self = PsseGenerator;
  // NREG and BASLOD shift what follows them. The 9th value is MBASE in version 34 but NREG in
  // version 35, and O1 moves from the 19th place to the 21st. The O and F values alternate in the
  // line, although the members are grouped by kind.
  static constexpr Column<Self> columns[] = {
      {&Self::I},  {&Self::ID},         {&Self::PG},       {&Self::QG},    {&Self::QT},    {&Self::QB},
      {&Self::VS}, {&Self::IREG},       {&Self::NREG, 35}, {&Self::MBASE}, {&Self::ZR},    {&Self::ZX},
      {&Self::RT}, {&Self::XT},         {&Self::GTAP},     {&Self::STAT},  {&Self::RMPCT}, {&Self::PT},
      {&Self::PB}, {&Self::BASLOD, 35}, {&Self::O1},       {&Self::F1},    {&Self::O2},    {&Self::F2},
      {&Self::O3}, {&Self::F3},         {&Self::O4},       {&Self::F4},    {&Self::WMOD},  {&Self::WPF}};
};

struct PsseInductionMachine {
  std::int32_t I = 0;
  std::string ID;
  std::int32_t STAT = 1, SCODE = 1, DCODE = 1;
  std::int32_t AREA = 0, ZONE = 0, OWNER = 0;
  std::int32_t TCODE = 1, BCODE = 1;
  double MBASE = 100.0, RATEKV = 0.0;
  std::int32_t PCODE = 1;
  double PSET = 0.0, H = 0.0;
  double A = 1.0, B = 1.0, D = 1.0, E = 1.0;
  double RA = 1.0, XA = 0.0, XM = 0.0, R1 = 0.0, X1 = 0.0;
  double R2 = 999.0, X2 = 999.0, X3 = 0.0;
  double E1 = 1.0, SE1 = 0.0, E2 = 0.0, SE2 = 0.0;
  double IA1 = 0.0, IA2 = 0.0, XAMULT = 0.0;

  using Self = PsseInductionMachine;
  // A machine is spread over three lines, each with its own table: 12 values here, 21 in
  // `model_columns` and a single one in `end_columns`. All of them fill the same record, so a
  // reader has to go through the tables in this order before the record is complete.
  static constexpr Column<Self> columns[] = {{&Self::I},     {&Self::ID},    {&Self::STAT},  {&Self::SCODE},
                                             {&Self::DCODE}, {&Self::AREA},  {&Self::ZONE},  {&Self::OWNER},
                                             {&Self::TCODE}, {&Self::BCODE}, {&Self::MBASE}, {&Self::RATEKV}};
  static constexpr Column<Self> model_columns[] = {
      {&Self::PCODE}, {&Self::PSET}, {&Self::H},   {&Self::A},  {&Self::B},   {&Self::D},   {&Self::E},
      {&Self::RA},    {&Self::XA},   {&Self::XM},  {&Self::R1}, {&Self::X1},  {&Self::R2},  {&Self::X2},
      {&Self::X3},    {&Self::E1},   {&Self::SE1}, {&Self::E2}, {&Self::SE2}, {&Self::IA1}, {&Self::IA2}};
  static constexpr Column<Self> end_columns[] = {{&Self::XAMULT}};
};

struct PsseBranch {
  std::int32_t I = 0, J = 0;
  // Parallel branches share both buses and differ only in CKT, so the bus pair alone is no unique
  // key. It is text, not a number.
  std::string CKT;
  double R = 0.0, X = 0.0, B = 0.0;
  std::string NAME;
  double RATE1 = 0.0, RATE2 = 0.0, RATE3 = 0.0, RATE4 = 0.0, RATE5 = 0.0, RATE6 = 0.0;
  double RATE7 = 0.0, RATE8 = 0.0, RATE9 = 0.0, RATE10 = 0.0, RATE11 = 0.0, RATE12 = 0.0;
  double GI = 0.0, BI = 0.0, GJ = 0.0, BJ = 0.0;  // line shunts at both ends, per unit
  std::int32_t ST = 0, MET = 0;
  double LEN = 0.0;
  std::int32_t O1 = 0, O2 = 0, O3 = 0, O4 = 0;
  double F1 = 0.0, F2 = 0.0, F3 = 0.0, F4 = 0.0;

  using Self = PsseBranch;
  // Version 34 puts NAME before the ratings and raises their number from 3 to 12. GI is therefore
  // the 10th value in version 33 and the 20th in version 34. In older files RATE4 to RATE12 keep
  // their 0, which says nothing about a limit.
  static constexpr Column<Self> columns[] = {
      {&Self::I},         {&Self::J},          {&Self::CKT},        {&Self::R},          {&Self::X},
      {&Self::B},         {&Self::NAME, 34},   {&Self::RATE1},      {&Self::RATE2},      {&Self::RATE3},
      {&Self::RATE4, 34}, {&Self::RATE5, 34},  {&Self::RATE6, 34},  {&Self::RATE7, 34},  {&Self::RATE8, 34},
      {&Self::RATE9, 34}, {&Self::RATE10, 34}, {&Self::RATE11, 34}, {&Self::RATE12, 34}, {&Self::GI},
      {&Self::BI},        {&Self::GJ},         {&Self::BJ},         {&Self::ST},         {&Self::MET, 31},
      {&Self::LEN},       {&Self::O1},         {&Self::F1},         {&Self::O2},         {&Self::F2},
      {&Self::O3},        {&Self::F3},         {&Self::O4},         {&Self::F4}};
  // X has to be stated, because the 0 that the member starts with would look like a value from the
  // file. ST starts at 0 but means 1 when it is left out.
  static constexpr FormatDefaults<Self> defaults = {{&Self::X, "X", no_default}, {&Self::ST, "ST", "1"}};
};

struct PsseSubstation {
  std::int32_t IS = 0;
  std::string NAME;
  // A position that is left out reads as 0, 0, which is also a valid point on the map, so the
  // record alone cannot tell the two apart.
  double LATI = 0.0, LONG = 0.0, SGR = 0.0;

  using Self = PsseSubstation;
  static constexpr Column<Self> columns[] = {{&Self::IS}, {&Self::NAME}, {&Self::LATI}, {&Self::LONG}, {&Self::SGR}};
};

struct PsseSwitchingDevice {
  std::int32_t I = 0, J = 0;
  std::string CKT;
  double X = 0.0;
  double RATE1 = 0.0, RATE2 = 0.0, RATE3 = 0.0, RATE4 = 0.0, RATE5 = 0.0, RATE6 = 0.0;
  double RATE7 = 0.0, RATE8 = 0.0, RATE9 = 0.0, RATE10 = 0.0, RATE11 = 0.0, RATE12 = 0.0;
  std::int32_t STAT = 1, NSTAT = 0, METERED = 0, STYPE = 1;
  std::string NAME;
  std::string RSETNAM;  // in place of the ratings

  using Self = PsseSwitchingDevice;
  // The three tables of this record are alternatives for the same line, not successive lines.
  // Their entries have no version bounds, so the reader has to choose the table itself. This one
  // has 21 columns with all twelve ratings.
  static constexpr Column<Self> columns[] = {
      {&Self::I},       {&Self::J},      {&Self::CKT},    {&Self::X},      {&Self::RATE1}, {&Self::RATE2},
      {&Self::RATE3},   {&Self::RATE4},  {&Self::RATE5},  {&Self::RATE6},  {&Self::RATE7}, {&Self::RATE8},
      {&Self::RATE9},   {&Self::RATE10}, {&Self::RATE11}, {&Self::RATE12}, {&Self::STAT},  {&Self::NSTAT},
      {&Self::METERED}, {&Self::STYPE},  {&Self::NAME}};
  // RSETNAM takes the place of the twelve ratings, which leaves 10 columns. RATE1 to RATE12 stay 0
  // in records read this way, so a limit has to come from the named set.
  static constexpr Column<Self> columns_from_36[] = {{&Self::I},       {&Self::J},    {&Self::CKT},   {&Self::X},
                                                     {&Self::RSETNAM}, {&Self::STAT}, {&Self::NSTAT}, {&Self::METERED},
                                                     {&Self::STYPE},   {&Self::NAME}};
  // Here X is the 8th value instead of the 4th, and only three ratings follow it. METERED and
  // RATE4 to RATE12 are not in the line and keep their initial values.
  static constexpr Column<Self> short_columns[] = {{&Self::I},     {&Self::J},     {&Self::CKT},   {&Self::NAME},
                                                   {&Self::STYPE}, {&Self::STAT},  {&Self::NSTAT}, {&Self::X},
                                                   {&Self::RATE1}, {&Self::RATE2}, {&Self::RATE3}};
};

/// Series impedances between two windings.
struct PsseTransformerImpedances {
  // The unit of these values depends on CZ of the transformer that holds them, so they mean
  // nothing without that record. A transformer with two windings states only this first group; the
  // other two keep their zeros. A base power of 0 must not be divided by.
  double R1_2 = 0.0, X1_2 = 0.0, SBASE1_2 = 0.0;
  double R2_3 = 0.0, X2_3 = 0.0, SBASE2_3 = 0.0;
  double R3_1 = 0.0, X3_1 = 0.0, SBASE3_1 = 0.0;
  double VMSTAR = 1.0, ANSTAR = 0.0;  // voltage of the star point

  using Self = PsseTransformerImpedances;
  static constexpr Column<Self> columns[] = {{&Self::R1_2},     {&Self::X1_2},     {&Self::SBASE1_2}, {&Self::R2_3},
                                             {&Self::X2_3},     {&Self::SBASE2_3}, {&Self::R3_1},     {&Self::X3_1},
                                             {&Self::SBASE3_1}, {&Self::VMSTAR},   {&Self::ANSTAR}};
};

struct PsseTransformerWinding {
  double WINDV = 1.0, NOMV = 0.0, ANG = 0.0;
  double RATE1 = 0.0, RATE2 = 0.0, RATE3 = 0.0, RATE4 = 0.0, RATE5 = 0.0, RATE6 = 0.0;
  double RATE7 = 0.0, RATE8 = 0.0, RATE9 = 0.0, RATE10 = 0.0, RATE11 = 0.0, RATE12 = 0.0;
  std::int32_t COD = 0, CONT = 0, NODE = 0;
  double RMA = 0.0, RMI = 0.0, VMA = 0.0, VMI = 0.0;
  // TAB refers to an impedance correction table by number, with 0 for none.
  std::int32_t NTP = 0, TAB = 0;
  double CR = 0.0, CX = 0.0, CNXA = 0.0;

  using Self = PsseTransformerWinding;
  // One table serves all windings. COD is the 7th value in version 33 and the 16th in version 34,
  // after nine more ratings, and NODE then follows CONT. The second winding of a transformer with
  // two windings states just WINDV and NOMV, which are the first columns here, so a short line
  // still matches.
  static constexpr Column<Self> columns[] = {
      {&Self::WINDV},     {&Self::NOMV},      {&Self::ANG},        {&Self::RATE1},      {&Self::RATE2},
      {&Self::RATE3},     {&Self::RATE4, 34}, {&Self::RATE5, 34},  {&Self::RATE6, 34},  {&Self::RATE7, 34},
      {&Self::RATE8, 34}, {&Self::RATE9, 34}, {&Self::RATE10, 34}, {&Self::RATE11, 34}, {&Self::RATE12, 34},
      {&Self::COD},       {&Self::CONT},      {&Self::NODE, 34},   {&Self::RMA},        {&Self::RMI},
      {&Self::VMA},       {&Self::VMI},       {&Self::NTP},        {&Self::TAB},        {&Self::CR},
      {&Self::CX},        {&Self::CNXA}};
};

struct PsseTransformer {
  std::int32_t I = 0, J = 0, K = 0;  // K is the bus of the third winding, or 0
  std::string CKT;
  std::int32_t CW = 0, CZ = 0, CM = 0;  // units of the voltages, the impedances and the core data
  double MAG1 = 0.0, MAG2 = 0.0;
  std::int32_t NMETR = 0;
  std::string NAME;
  std::int32_t STAT = 0;
  std::int32_t O1 = 0, O2 = 0, O3 = 0, O4 = 0;
  double F1 = 0.0, F2 = 0.0, F3 = 0.0, F4 = 0.0;
  std::string VECGRP;
  std::int32_t ZCOD = 0;
  PsseTransformerImpedances impedances;
  // There are three elements in any case. Without a third winding the last one holds initial
  // values only, among them a WINDV of 1, so has_three_windings() has to be asked before it is
  // used.
  std::array<PsseTransformerWinding, 3> windings;

  // Also decides how many lines belong to the record: this one, the impedances and one for each
  // winding, so 4 lines with two windings and 5 with three. K is on the first line and thus known
  // before the others are read.
  bool has_three_windings() const { return K != 0; }

  using Self = PsseTransformer;
  static constexpr Column<Self> columns[] = {
      {&Self::I},  {&Self::J},    {&Self::K},      {&Self::CKT},   {&Self::CW},   {&Self::CZ},
      {&Self::CM}, {&Self::MAG1}, {&Self::MAG2},   {&Self::NMETR}, {&Self::NAME}, {&Self::STAT},
      {&Self::O1}, {&Self::F1},   {&Self::O2},     {&Self::F2},    {&Self::O3},   {&Self::F3},
      {&Self::O4}, {&Self::F4},   {&Self::VECGRP}, {&Self::ZCOD}};
  static constexpr FormatDefaults<Self> defaults = {{&Self::STAT, "STAT", "1"}};
};

/// The first T is a tap ratio or an angle, F the factor of the impedance there.
struct PsseImpedanceCorrectionTable {
  std::int32_t I = 0;
  double T1 = 0.0, T2 = 0.0, T3 = 0.0, T4 = 0.0, T5 = 0.0, T6 = 0.0;
  double T7 = 0.0, T8 = 0.0, T9 = 0.0, T10 = 0.0, T11 = 0.0;
  double F1 = 0.0, F2 = 0.0, F3 = 0.0, F4 = 0.0, F5 = 0.0, F6 = 0.0;
  double F7 = 0.0, F8 = 0.0, F9 = 0.0, F10 = 0.0, F11 = 0.0;

  using Self = PsseImpedanceCorrectionTable;
  // Up to 11 points, with T and F alternating after the number, which makes 23 values. Points that
  // are not stated keep 0 for both. T alone does not show where the table ends, since an angle of
  // 0 is a valid point.
  static constexpr Column<Self> columns[] = {
      {&Self::I},  {&Self::T1}, {&Self::F1}, {&Self::T2},  {&Self::F2},  {&Self::T3},  {&Self::F3}, {&Self::T4},
      {&Self::F4}, {&Self::T5}, {&Self::F5}, {&Self::T6},  {&Self::F6},  {&Self::T7},  {&Self::F7}, {&Self::T8},
      {&Self::F8}, {&Self::T9}, {&Self::F9}, {&Self::T10}, {&Self::F10}, {&Self::T11}, {&Self::F11}};
};

struct PsseDcConverter {
  std::int32_t IP = 0, NB = 0;
  double ANMX = 0.0, ANMN = 0.0;  // firing angle limits
  double RC = 0.0, XC = 0.0, EBAS = 0.0;
  double TR = 0.0, TAP = 0.0, TMX = 0.0, TMN = 0.0, STP = 0.0;
  std::int32_t IC = 0, ND = 0, IF = 0, IT = 0;
  std::string ID;
  double XCAP = 0.0;

  using Self = PsseDcConverter;
  // ND exists from version 35 on and moves the rest by one: IF is the 14th value in version 34 and
  // the 15th in version 35.
  static constexpr Column<Self> columns[] = {{&Self::IP},  {&Self::NB},   {&Self::ANMX}, {&Self::ANMN},   {&Self::RC},
                                             {&Self::XC},  {&Self::EBAS}, {&Self::TR},   {&Self::TAP},    {&Self::TMX},
                                             {&Self::TMN}, {&Self::STP},  {&Self::IC},   {&Self::ND, 35}, {&Self::IF},
                                             {&Self::IT},  {&Self::ID},   {&Self::XCAP}};
  static constexpr FormatDefaults<Self> defaults = {{&Self::IP, "IP", no_default}};
};

struct PsseTwoTerminalDcLine {
  std::string NAME;
  std::int32_t MDC = 0;  // 0 blocked, 1 power, 2 current
  // MDC decides how SETVL is to be read: as a power at 1 and as a current at 2.
  double RDC = 0.0, SETVL = 0.0, VSCHD = 0.0, VCMOD = 0.0, RCOMP = 0.0, DELTI = 0.0;
  std::string METER;
  double DCVMIN = 0.0, CCCITMX = 20.0, CCCACC = 1.0;
  // One record takes three lines: the line's own values, then one for each converter. The two
  // share a layout, so only the index tells which end is which.
  std::array<PsseDcConverter, 2> converters;  // rectifier and inverter

  using Self = PsseTwoTerminalDcLine;
  static constexpr Column<Self> columns[] = {{&Self::NAME},  {&Self::MDC},    {&Self::RDC},     {&Self::SETVL},
                                             {&Self::VSCHD}, {&Self::VCMOD},  {&Self::RCOMP},   {&Self::DELTI},
                                             {&Self::METER}, {&Self::DCVMIN}, {&Self::CCCITMX}, {&Self::CCCACC}};
  // A 0 in these fields would pass for a real setting, so a record that leaves one of them out
  // cannot be completed.
  static constexpr FormatDefaults<Self> defaults = {
      {&Self::RDC, "RDC", no_default}, {&Self::SETVL, "SETVL", no_default}, {&Self::VSCHD, "VSCHD", no_default}};
};

struct PsseVscConverter {
  std::int32_t IBUS = 0;
  std::int32_t TYPE = 1;  // 0 out of service, 1 holds the DC voltage, 2 holds the power
  std::int32_t MODE = 0;  // 1 holds the AC voltage, 2 the power factor
  // The meaning of both set points depends on the codes above. DCSET is a DC voltage when TYPE is
  // 1 and a power when it is 2; ACSET is a voltage when MODE is 1 and a power factor when it is 2.
  double DCSET = 0.0, ACSET = 0.0;
  double ALOSS = 0.0, BLOSS = 0.0, MINLOSS = 0.0;
  // A 0 in SMAX or IMAX stands for no limit, not for a converter without capacity. The 9999 in
  // both directions leaves the reactive power practically free.
  double SMAX = 0.0, IMAX = 0.0, PWF = 1.0, MAXQ = 9999.0, MINQ = -9999.0;
  std::int32_t REMOT = 0, NREG = 0;
  double RMPCT = 100.0;

  using Self = PsseVscConverter;
  static constexpr Column<Self> columns[] = {{&Self::IBUS},  {&Self::TYPE},  {&Self::MODE},     {&Self::DCSET},
                                             {&Self::ACSET}, {&Self::ALOSS}, {&Self::BLOSS},    {&Self::MINLOSS},
                                             {&Self::SMAX},  {&Self::IMAX},  {&Self::PWF},      {&Self::MAXQ},
                                             {&Self::MINQ},  {&Self::REMOT}, {&Self::NREG, 35}, {&Self::RMPCT}};
  // MODE starts at 0, which is neither of its two codes, and becomes 1 when it is left out. The 1
  // for ACSET suits both modes, as 1 per unit of voltage or as a power factor of 1. TYPE has to be
  // stated although the member starts at a valid code.
  static constexpr FormatDefaults<Self> defaults = {{&Self::IBUS, "IBUS", no_default},
                                                    {&Self::TYPE, "TYPE", no_default},
                                                    {&Self::MODE, "MODE", "1"},
                                                    {&Self::DCSET, "DCSET", no_default},
                                                    {&Self::ACSET, "ACSET", "1"}};
};

struct PsseVscDcLine {
  std::string NAME;
  std::int32_t MDC = 0;  // 0 out of service
  double RDC = 0.0;
  std::int32_t O1 = 0, O2 = 0, O3 = 0, O4 = 0;
  double F1 = 0.0, F2 = 0.0, F3 = 0.0, F4 = 0.0;
  // As with the two-terminal line, each converter has a line of its own after the first one. For
  // the link to work, one end holds the DC voltage and the other sets the power.
  std::array<PsseVscConverter, 2> converters;

  using Self = PsseVscDcLine;
  static constexpr Column<Self> columns[] = {{&Self::NAME}, {&Self::MDC}, {&Self::RDC}, {&Self::O1},
                                             {&Self::F1},   {&Self::O2},  {&Self::F2},  {&Self::O3},
                                             {&Self::F3},   {&Self::O4},  {&Self::F4}};
  // MDC starts at 0, out of service, but a line that leaves it out is in service.
  static constexpr FormatDefaults<Self> defaults = {{&Self::MDC, "MDC", "1"}, {&Self::RDC, "RDC", no_default}};
};

struct PsseFactsDevice {
  std::string NAME;
  std::int32_t I = 0, J = 0, MODE = 0;
  double PDES = 0.0, QDES = 0.0, VSET = 1.0;
  double SHMX = 9999.0, TRMX = 9999.0, VTMN = 0.9, VTMX = 1.1, VSMX = 1.0, IMX = 0.0, LINX = 0.05;
  double RMPCT = 100.0;
  std::int32_t OWNER = 0;
  double SET1 = 0.0, SET2 = 0.0, VSREF = 0.0;
  std::int32_t REMOT = 0, NREG = 0;
  std::string MNAME;

  using Self = PsseFactsDevice;
  // NREG comes before MNAME from version 35 on, so the 21st value is a text in version 34 and an
  // integer in version 35. With the wrong version a name would end up in a number field.
  static constexpr Column<Self> columns[] = {
      {&Self::NAME},  {&Self::I},     {&Self::J},        {&Self::MODE},  {&Self::PDES}, {&Self::QDES},
      {&Self::VSET},  {&Self::SHMX},  {&Self::TRMX},     {&Self::VTMN},  {&Self::VTMX}, {&Self::VSMX},
      {&Self::IMX},   {&Self::LINX},  {&Self::RMPCT},    {&Self::OWNER}, {&Self::SET1}, {&Self::SET2},
      {&Self::VSREF}, {&Self::REMOT}, {&Self::NREG, 35}, {&Self::MNAME}};
};

/// One file as records, in the order of its lines.
struct PSSeCircuit {
  std::int32_t IC = 0;
  double SBASE = 100.0;
  // Selects the columns of all records below, so it has to be known before the first of them is
  // read.
  double REV = 33.0;
  double XFRRAT = 0.0, NXFRAT = 0.0;
  double BASFRQ = 50.0;
  std::vector<PsseArea> areas;
  std::vector<PsseZone> zones;
  std::vector<PsseOwner> owners;
  std::vector<PsseBus> buses;
  std::vector<PsseLoad> loads;
  std::vector<PsseFixedShunt> fixed_shunts;
  std::vector<PsseGenerator> generators;
  std::vector<PsseBranch> branches;
  std::vector<PsseTransformer> transformers;
  std::vector<PsseFactsDevice> facts_devices;
  std::vector<PsseInductionMachine> induction_machines;
  std::vector<PsseInterAreaTransfer> inter_area_transfers;
  std::vector<PsseSubstation> substations;
  std::vector<PsseSwitchedShunt> switched_shunts;
  std::vector<PsseSwitchingDevice> switching_devices;
  std::vector<PsseTwoTerminalDcLine> two_terminal_dc_lines;
  std::vector<PsseVscDcLine> vsc_dc_lines;
  std::vector<PsseImpedanceCorrectionTable> impedance_correction_tables;

  using Self = PSSeCircuit;
  // Only the values of the first line. None has version bounds, as the version itself is among
  // them.
  static constexpr Column<Self> columns[] = {{&Self::IC},     {&Self::SBASE},  {&Self::REV},
                                             {&Self::XFRRAT}, {&Self::NXFRAT}, {&Self::BASFRQ}};
};

}  // namespace zelk
