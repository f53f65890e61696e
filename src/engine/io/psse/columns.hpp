/*
 * Constant tables tie the places in a line of a PSS/E file to members of the records that the
 * conversion steps read. No table stores a place: it follows from counting the entries that a
 * file's version has, so the order of the entries is itself data. Some tables have a list of
 * defaults for the same record, tied to its members by the same kind of pointer. A misplaced entry
 * still compiles and can yield a plausible grid with wrong values, since codes such as CW, CZ and
 * STAT later decide how other fields are taken.
 */
#pragma once

#include "engine/io/psse/case.hpp"
#include "engine/io/text.hpp"

// The columns of each kind of line, in their order. A column that not all versions have names the first and the last
// one that does.
//
// The defaults of case.hpp are not always those of the format. Where the grid becomes another one for that, the
// format's stand behind the columns; parse_case.cpp has those that depend on other fields.

namespace zelk {

// One place in a line. As an aggregate it is filled from the left: {&PsseBus::OWNER, 31} sets only
// the first version and leaves the last at 36, while a column that was dropped has to state both,
// as in {&PsseBus::GL, 29, 30}. Both bounds are inclusive. Support for a version after 36 has to
// raise the default of last_version, or no column here would cover it.
template <typename Record>
struct Column {
  // Points to a member, not to a value, so one table serves all records of its type. It accepts
  // members of different types, such as the text of NAME and the number of RATE1.
  Entry<Record> field;
  int first_version = 29;
  int last_version = 36;
};

/// What the format puts into a field that is left out.
template <typename Record>
struct FormatDefault {
  // Names the member directly, so a list can cover a few columns only and does not change when a
  // version moves them. The name beside it is written by hand, as a pointer to a member cannot
  // give its own, and has to follow when a member is renamed.
  Entry<Record> field;
  std::string_view name;
  std::string_view value;
};

// An initializer_list only refers to its elements and does not own them. The lists below are
// variables at namespace scope, so their elements live as long as the program; one returned from a
// function would be left dangling.
template <typename Record>
using FormatDefaults = std::initializer_list<FormatDefault<Record>>;

// Stands in the value of a FormatDefault where a text to read would be otherwise. It is an
// ordinary text itself, so no real default may be spelled like it.
inline constexpr std::string_view no_default = "no default";  // every record has to state the field

// SBASE is the power that the conversion refers impedances to and that turns the per-unit shunts
// of lines into MW and MVAr, so an error in its place would scale the whole grid.
inline constexpr Column<PSSeCircuit> case_columns[] = {{&PSSeCircuit::IC},     {&PSSeCircuit::SBASE},
                                                       {&PSSeCircuit::REV},    {&PSSeCircuit::XFRRAT},
                                                       {&PSSeCircuit::NXFRAT}, {&PSSeCircuit::BASFRQ}};

// GL, BL and OWNER stand here twice because version 31 moved them. Version 30 reads I, NAME,
// BASKV, IDE, GL, BL, AREA, ZONE, VM, VA, OWNER, which is 11 columns; version 31 has OWNER before
// VM and puts GL and BL last, which is 15. The ranges of two entries for one member must not
// overlap, or a single version would have the field twice and all later columns would shift.
inline constexpr Column<PsseBus> bus_columns[] = {
    {&PsseBus::I},          {&PsseBus::NAME},       {&PsseBus::BASKV},    {&PsseBus::IDE},
    {&PsseBus::GL, 29, 30}, {&PsseBus::BL, 29, 30}, {&PsseBus::AREA},     {&PsseBus::ZONE},
    {&PsseBus::OWNER, 31},  {&PsseBus::VM},         {&PsseBus::VA},       {&PsseBus::OWNER, 29, 30},
    {&PsseBus::NVHI, 31},   {&PsseBus::NVLO, 31},   {&PsseBus::EVHI, 31}, {&PsseBus::EVLO, 31},
    {&PsseBus::GL, 31},     {&PsseBus::BL, 31}};

inline constexpr Column<PsseArea> area_columns[] = {
    {&PsseArea::I}, {&PsseArea::ISW}, {&PsseArea::PDES}, {&PsseArea::PTOL}, {&PsseArea::ARNAME}};

inline constexpr Column<PsseInterAreaTransfer> inter_area_transfer_columns[] = {{&PsseInterAreaTransfer::ARFROM},
                                                                                {&PsseInterAreaTransfer::ARTO},
                                                                                {&PsseInterAreaTransfer::TRID},
                                                                                {&PsseInterAreaTransfer::PTRAN}};

inline constexpr Column<PsseZone> zone_columns[] = {{&PsseZone::I}, {&PsseZone::ZONAME}};

inline constexpr Column<PsseOwner> owner_columns[] = {{&PsseOwner::I}, {&PsseOwner::OWNAME}};

// None of the 18 columns has a version of its own, so the table gives the same places for 29 as
// for 36.
inline constexpr Column<PsseLoad> load_columns[] = {
    {&PsseLoad::I},     {&PsseLoad::ID},    {&PsseLoad::STATUS},  {&PsseLoad::AREA},   {&PsseLoad::ZONE},
    {&PsseLoad::PL},    {&PsseLoad::QL},    {&PsseLoad::IP},      {&PsseLoad::IQ},     {&PsseLoad::YP},
    {&PsseLoad::YQ},    {&PsseLoad::OWNER}, {&PsseLoad::SCALE},   {&PsseLoad::INTRPT}, {&PsseLoad::DGENP},
    {&PsseLoad::DGENQ}, {&PsseLoad::DGENM}, {&PsseLoad::LOADTYPE}};

// The value is text, in the form that a file would have it, and not a number.
inline constexpr FormatDefaults<PsseLoad> load_defaults = {{&PsseLoad::STATUS, "STATUS", "1"}};

inline constexpr Column<PsseFixedShunt> fixed_shunt_columns[] = {{&PsseFixedShunt::I},
                                                                 {&PsseFixedShunt::ID},
                                                                 {&PsseFixedShunt::STATUS},
                                                                 {&PsseFixedShunt::GL},
                                                                 {&PsseFixedShunt::BL}};

inline constexpr FormatDefaults<PsseFixedShunt> fixed_shunt_defaults = {{&PsseFixedShunt::STATUS, "STATUS", "1"}};

// The count grows with the version: 24 columns in 29 and 30, 26 from 31 with ADJM and STAT, 36
// from 35 with ID, NREG and S1 to S8. Each S stands before its N and B, so from 35 the blocks are
// groups of three instead of pairs.
inline constexpr Column<PsseSwitchedShunt> switched_shunt_columns[] = {
    {&PsseSwitchedShunt::I},        {&PsseSwitchedShunt::ID, 35},   {&PsseSwitchedShunt::MODSW},
    {&PsseSwitchedShunt::ADJM, 31}, {&PsseSwitchedShunt::STAT, 31}, {&PsseSwitchedShunt::VSWHI},
    {&PsseSwitchedShunt::VSWLO},    {&PsseSwitchedShunt::SWREM},    {&PsseSwitchedShunt::NREG, 35},
    {&PsseSwitchedShunt::RMPCT},    {&PsseSwitchedShunt::RMIDNT},   {&PsseSwitchedShunt::BINIT},
    {&PsseSwitchedShunt::S1, 35},   {&PsseSwitchedShunt::N1},       {&PsseSwitchedShunt::B1},
    {&PsseSwitchedShunt::S2, 35},   {&PsseSwitchedShunt::N2},       {&PsseSwitchedShunt::B2},
    {&PsseSwitchedShunt::S3, 35},   {&PsseSwitchedShunt::N3},       {&PsseSwitchedShunt::B3},
    {&PsseSwitchedShunt::S4, 35},   {&PsseSwitchedShunt::N4},       {&PsseSwitchedShunt::B4},
    {&PsseSwitchedShunt::S5, 35},   {&PsseSwitchedShunt::N5},       {&PsseSwitchedShunt::B5},
    {&PsseSwitchedShunt::S6, 35},   {&PsseSwitchedShunt::N6},       {&PsseSwitchedShunt::B6},
    {&PsseSwitchedShunt::S7, 35},   {&PsseSwitchedShunt::N7},       {&PsseSwitchedShunt::B7},
    {&PsseSwitchedShunt::S8, 35},   {&PsseSwitchedShunt::N8},       {&PsseSwitchedShunt::B8}};

// MODSW is the second column up to version 34 and the third from 35, once ID stands before it. The
// default holds for both, as it goes by the member.
inline constexpr FormatDefaults<PsseSwitchedShunt> switched_shunt_defaults = {
    {&PsseSwitchedShunt::MODSW, "MODSW", "1"},
    {&PsseSwitchedShunt::VSWHI, "VSWHI", "1"},
    {&PsseSwitchedShunt::VSWLO, "VSWLO", "1"}};

// There are 28 columns up to version 34 and 30 from 35. NREG comes in the middle, so MBASE moves
// from the ninth place to the tenth, and BASLOD then moves O1 and all that follows by one more.
inline constexpr Column<PsseGenerator> generator_columns[] = {
    {&PsseGenerator::I},        {&PsseGenerator::ID},    {&PsseGenerator::PG},   {&PsseGenerator::QG},
    {&PsseGenerator::QT},       {&PsseGenerator::QB},    {&PsseGenerator::VS},   {&PsseGenerator::IREG},
    {&PsseGenerator::NREG, 35}, {&PsseGenerator::MBASE}, {&PsseGenerator::ZR},   {&PsseGenerator::ZX},
    {&PsseGenerator::RT},       {&PsseGenerator::XT},    {&PsseGenerator::GTAP}, {&PsseGenerator::STAT},
    {&PsseGenerator::RMPCT},    {&PsseGenerator::PT},    {&PsseGenerator::PB},   {&PsseGenerator::BASLOD, 35},
    {&PsseGenerator::O1},       {&PsseGenerator::F1},    {&PsseGenerator::O2},   {&PsseGenerator::F2},
    {&PsseGenerator::O3},       {&PsseGenerator::F3},    {&PsseGenerator::O4},   {&PsseGenerator::F4},
    {&PsseGenerator::WMOD},     {&PsseGenerator::WPF}};

// This table and the next two fill the same type of record, with 12, 21 and 1 columns. Places are
// counted from the start of each table, so PCODE is the first of its own and not the thirteenth.
inline constexpr Column<PsseInductionMachine> induction_machine_columns[] = {
    {&PsseInductionMachine::I},     {&PsseInductionMachine::ID},    {&PsseInductionMachine::STAT},
    {&PsseInductionMachine::SCODE}, {&PsseInductionMachine::DCODE}, {&PsseInductionMachine::AREA},
    {&PsseInductionMachine::ZONE},  {&PsseInductionMachine::OWNER}, {&PsseInductionMachine::TCODE},
    {&PsseInductionMachine::BCODE}, {&PsseInductionMachine::MBASE}, {&PsseInductionMachine::RATEKV}};

inline constexpr Column<PsseInductionMachine> induction_machine_model_columns[] = {
    {&PsseInductionMachine::PCODE}, {&PsseInductionMachine::PSET}, {&PsseInductionMachine::H},
    {&PsseInductionMachine::A},     {&PsseInductionMachine::B},    {&PsseInductionMachine::D},
    {&PsseInductionMachine::E},     {&PsseInductionMachine::RA},   {&PsseInductionMachine::XA},
    {&PsseInductionMachine::XM},    {&PsseInductionMachine::R1},   {&PsseInductionMachine::X1},
    {&PsseInductionMachine::R2},    {&PsseInductionMachine::X2},   {&PsseInductionMachine::X3},
    {&PsseInductionMachine::E1},    {&PsseInductionMachine::SE1},  {&PsseInductionMachine::E2},
    {&PsseInductionMachine::SE2},   {&PsseInductionMachine::IA1},  {&PsseInductionMachine::IA2}};

inline constexpr Column<PsseInductionMachine> induction_machine_end_columns[] = {{&PsseInductionMachine::XAMULT}};

// Versions 29 and 30 have 23 columns, 31 to 33 have 24 with MET, and from 34 there are 34 with
// NAME and RATE4 to RATE12. GI thus moves from the tenth place to the twentieth. The conversion
// uses only the first three ratings, but the others have to be listed to keep the columns behind
// them in place.
inline constexpr Column<PsseBranch> branch_columns[] = {
    {&PsseBranch::I},          {&PsseBranch::J},          {&PsseBranch::CKT},        {&PsseBranch::R},
    {&PsseBranch::X},          {&PsseBranch::B},          {&PsseBranch::NAME, 34},   {&PsseBranch::RATE1},
    {&PsseBranch::RATE2},      {&PsseBranch::RATE3},      {&PsseBranch::RATE4, 34},  {&PsseBranch::RATE5, 34},
    {&PsseBranch::RATE6, 34},  {&PsseBranch::RATE7, 34},  {&PsseBranch::RATE8, 34},  {&PsseBranch::RATE9, 34},
    {&PsseBranch::RATE10, 34}, {&PsseBranch::RATE11, 34}, {&PsseBranch::RATE12, 34}, {&PsseBranch::GI},
    {&PsseBranch::BI},         {&PsseBranch::GJ},         {&PsseBranch::BJ},         {&PsseBranch::ST},
    {&PsseBranch::MET, 31},    {&PsseBranch::LEN},        {&PsseBranch::O1},         {&PsseBranch::F1},
    {&PsseBranch::O2},         {&PsseBranch::F2},         {&PsseBranch::O3},         {&PsseBranch::F3},
    {&PsseBranch::O4},         {&PsseBranch::F4}};

// X is the fifth column in all versions, so a line that ends before it lacks a required field. The
// conversion takes a branch as active when ST is not 0; with a default of 0, leaving the field out
// would switch the branch off.
inline constexpr FormatDefaults<PsseBranch> branch_defaults = {{&PsseBranch::X, "X", no_default},
                                                               {&PsseBranch::ST, "ST", "1"}};

inline constexpr Column<PsseSubstation> substation_columns[] = {{&PsseSubstation::IS},
                                                                {&PsseSubstation::NAME},
                                                                {&PsseSubstation::LATI},
                                                                {&PsseSubstation::LONG},
                                                                {&PsseSubstation::SGR}};

// The long form, with 21 columns, all twelve ratings and NAME at the end.
inline constexpr Column<PsseSwitchingDevice> switching_device_columns[] = {
    {&PsseSwitchingDevice::I},       {&PsseSwitchingDevice::J},      {&PsseSwitchingDevice::CKT},
    {&PsseSwitchingDevice::X},       {&PsseSwitchingDevice::RATE1},  {&PsseSwitchingDevice::RATE2},
    {&PsseSwitchingDevice::RATE3},   {&PsseSwitchingDevice::RATE4},  {&PsseSwitchingDevice::RATE5},
    {&PsseSwitchingDevice::RATE6},   {&PsseSwitchingDevice::RATE7},  {&PsseSwitchingDevice::RATE8},
    {&PsseSwitchingDevice::RATE9},   {&PsseSwitchingDevice::RATE10}, {&PsseSwitchingDevice::RATE11},
    {&PsseSwitchingDevice::RATE12},  {&PsseSwitchingDevice::STAT},   {&PsseSwitchingDevice::NSTAT},
    {&PsseSwitchingDevice::METERED}, {&PsseSwitchingDevice::STYPE},  {&PsseSwitchingDevice::NAME}};

// The same record with 11 columns in another order: NAME is the fourth here and X the eighth,
// against the last and the fourth above. Neither table has version limits, so the entries do not
// tell which one applies; whoever reads the line has to choose. Members without a column here,
// such as METERED and RATE4, keep what the record starts with. The conversion needs no rating
// beyond RATE3, which both forms have.
inline constexpr Column<PsseSwitchingDevice> short_switching_device_columns[] = {
    {&PsseSwitchingDevice::I},     {&PsseSwitchingDevice::J},     {&PsseSwitchingDevice::CKT},
    {&PsseSwitchingDevice::NAME},  {&PsseSwitchingDevice::STYPE}, {&PsseSwitchingDevice::STAT},
    {&PsseSwitchingDevice::NSTAT}, {&PsseSwitchingDevice::X},     {&PsseSwitchingDevice::RATE1},
    {&PsseSwitchingDevice::RATE2}, {&PsseSwitchingDevice::RATE3}};

// CW, CZ and CM are codes for the units of the lines that follow, so the values of the impedances
// and windings mean nothing without this part of the record.
inline constexpr Column<PsseTransformer> transformer_columns[] = {
    {&PsseTransformer::I},      {&PsseTransformer::J},     {&PsseTransformer::K},    {&PsseTransformer::CKT},
    {&PsseTransformer::CW},     {&PsseTransformer::CZ},    {&PsseTransformer::CM},   {&PsseTransformer::MAG1},
    {&PsseTransformer::MAG2},   {&PsseTransformer::NMETR}, {&PsseTransformer::NAME}, {&PsseTransformer::STAT},
    {&PsseTransformer::O1},     {&PsseTransformer::F1},    {&PsseTransformer::O2},   {&PsseTransformer::F2},
    {&PsseTransformer::O3},     {&PsseTransformer::F3},    {&PsseTransformer::O4},   {&PsseTransformer::F4},
    {&PsseTransformer::VECGRP}, {&PsseTransformer::ZCOD}};

// With 1 the transformer is on and so are all three windings, since is_winding_active only takes
// 2, 3 and 4 as the name of one that is off. A 0 would switch off the whole device.
inline constexpr FormatDefaults<PsseTransformer> transformer_defaults = {{&PsseTransformer::STAT, "STAT", "1"}};

// Resistance, reactance and base power for each pair of windings. The conversion of two windings
// reads only the first three columns; that of three needs all eleven and gives VMSTAR and ANSTAR,
// the latter in degrees, to the bus in the middle.
inline constexpr Column<PsseTransformerImpedances> transformer_impedance_columns[] = {
    {&PsseTransformerImpedances::R1_2},   {&PsseTransformerImpedances::X1_2},  {&PsseTransformerImpedances::SBASE1_2},
    {&PsseTransformerImpedances::R2_3},   {&PsseTransformerImpedances::X2_3},  {&PsseTransformerImpedances::SBASE2_3},
    {&PsseTransformerImpedances::R3_1},   {&PsseTransformerImpedances::X3_1},  {&PsseTransformerImpedances::SBASE3_1},
    {&PsseTransformerImpedances::VMSTAR}, {&PsseTransformerImpedances::ANSTAR}};

// One table for each of the three windings. Up to version 33 it has 17 columns and COD is the
// seventh; from 34, RATE4 to RATE12 and NODE make it 27 and COD the sixteenth. For two windings
// the conversion takes only WINDV and NOMV from the second, while the phase shift and the ratings
// come from the first.
inline constexpr Column<PsseTransformerWinding> transformer_winding_columns[] = {
    {&PsseTransformerWinding::WINDV},      {&PsseTransformerWinding::NOMV},       {&PsseTransformerWinding::ANG},
    {&PsseTransformerWinding::RATE1},      {&PsseTransformerWinding::RATE2},      {&PsseTransformerWinding::RATE3},
    {&PsseTransformerWinding::RATE4, 34},  {&PsseTransformerWinding::RATE5, 34},  {&PsseTransformerWinding::RATE6, 34},
    {&PsseTransformerWinding::RATE7, 34},  {&PsseTransformerWinding::RATE8, 34},  {&PsseTransformerWinding::RATE9, 34},
    {&PsseTransformerWinding::RATE10, 34}, {&PsseTransformerWinding::RATE11, 34}, {&PsseTransformerWinding::RATE12, 34},
    {&PsseTransformerWinding::COD},        {&PsseTransformerWinding::CONT},       {&PsseTransformerWinding::NODE, 34},
    {&PsseTransformerWinding::RMA},        {&PsseTransformerWinding::RMI},        {&PsseTransformerWinding::VMA},
    {&PsseTransformerWinding::VMI},        {&PsseTransformerWinding::NTP},        {&PsseTransformerWinding::TAB},
    {&PsseTransformerWinding::CR},         {&PsseTransformerWinding::CX},         {&PsseTransformerWinding::CNXA}};

inline constexpr Column<PsseImpedanceCorrectionTable> impedance_correction_columns[] = {
    {&PsseImpedanceCorrectionTable::I},   {&PsseImpedanceCorrectionTable::T1},  {&PsseImpedanceCorrectionTable::F1},
    {&PsseImpedanceCorrectionTable::T2},  {&PsseImpedanceCorrectionTable::F2},  {&PsseImpedanceCorrectionTable::T3},
    {&PsseImpedanceCorrectionTable::F3},  {&PsseImpedanceCorrectionTable::T4},  {&PsseImpedanceCorrectionTable::F4},
    {&PsseImpedanceCorrectionTable::T5},  {&PsseImpedanceCorrectionTable::F5},  {&PsseImpedanceCorrectionTable::T6},
    {&PsseImpedanceCorrectionTable::F6},  {&PsseImpedanceCorrectionTable::T7},  {&PsseImpedanceCorrectionTable::F7},
    {&PsseImpedanceCorrectionTable::T8},  {&PsseImpedanceCorrectionTable::F8},  {&PsseImpedanceCorrectionTable::T9},
    {&PsseImpedanceCorrectionTable::F9},  {&PsseImpedanceCorrectionTable::T10}, {&PsseImpedanceCorrectionTable::F10},
    {&PsseImpedanceCorrectionTable::T11}, {&PsseImpedanceCorrectionTable::F11}};

inline constexpr Column<PsseTwoTerminalDcLine> two_terminal_dc_columns[] = {
    {&PsseTwoTerminalDcLine::NAME},   {&PsseTwoTerminalDcLine::MDC},     {&PsseTwoTerminalDcLine::RDC},
    {&PsseTwoTerminalDcLine::SETVL},  {&PsseTwoTerminalDcLine::VSCHD},   {&PsseTwoTerminalDcLine::VCMOD},
    {&PsseTwoTerminalDcLine::RCOMP},  {&PsseTwoTerminalDcLine::DELTI},   {&PsseTwoTerminalDcLine::METER},
    {&PsseTwoTerminalDcLine::DCVMIN}, {&PsseTwoTerminalDcLine::CCCITMX}, {&PsseTwoTerminalDcLine::CCCACC}};

// These are the third to the fifth column, so a line has to reach at least VSCHD to be complete.
inline constexpr FormatDefaults<PsseTwoTerminalDcLine> two_terminal_dc_defaults = {
    {&PsseTwoTerminalDcLine::RDC, "RDC", no_default},
    {&PsseTwoTerminalDcLine::SETVL, "SETVL", no_default},
    {&PsseTwoTerminalDcLine::VSCHD, "VSCHD", no_default}};

// ND pushes IF from the fourteenth place to the fifteenth from version 35 on, and the three
// columns after it likewise.
inline constexpr Column<PsseDcConverter> dc_converter_columns[] = {
    {&PsseDcConverter::IP},  {&PsseDcConverter::NB},     {&PsseDcConverter::ANMX}, {&PsseDcConverter::ANMN},
    {&PsseDcConverter::RC},  {&PsseDcConverter::XC},     {&PsseDcConverter::EBAS}, {&PsseDcConverter::TR},
    {&PsseDcConverter::TAP}, {&PsseDcConverter::TMX},    {&PsseDcConverter::TMN},  {&PsseDcConverter::STP},
    {&PsseDcConverter::IC},  {&PsseDcConverter::ND, 35}, {&PsseDcConverter::IF},   {&PsseDcConverter::IT},
    {&PsseDcConverter::ID},  {&PsseDcConverter::XCAP}};

// IP is the first column, so this concerns a line that begins with an empty field.
inline constexpr FormatDefaults<PsseDcConverter> dc_converter_defaults = {{&PsseDcConverter::IP, "IP", no_default}};

inline constexpr Column<PsseVscDcLine> vsc_dc_columns[] = {
    {&PsseVscDcLine::NAME}, {&PsseVscDcLine::MDC}, {&PsseVscDcLine::RDC}, {&PsseVscDcLine::O1},
    {&PsseVscDcLine::F1},   {&PsseVscDcLine::O2},  {&PsseVscDcLine::F2},  {&PsseVscDcLine::O3},
    {&PsseVscDcLine::F3},   {&PsseVscDcLine::O4},  {&PsseVscDcLine::F4}};

// The two stand side by side but differ: an empty MDC is read as 1, an empty RDC is not filled in.
inline constexpr FormatDefaults<PsseVscDcLine> vsc_dc_defaults = {{&PsseVscDcLine::MDC, "MDC", "1"},
                                                                  {&PsseVscDcLine::RDC, "RDC", no_default}};

// Only RMPCT depends on the version: it is the fifteenth column up to 34 and the sixteenth from
// 35, behind NREG.
inline constexpr Column<PsseVscConverter> vsc_converter_columns[] = {
    {&PsseVscConverter::IBUS},  {&PsseVscConverter::TYPE},  {&PsseVscConverter::MODE},     {&PsseVscConverter::DCSET},
    {&PsseVscConverter::ACSET}, {&PsseVscConverter::ALOSS}, {&PsseVscConverter::BLOSS},    {&PsseVscConverter::MINLOSS},
    {&PsseVscConverter::SMAX},  {&PsseVscConverter::IMAX},  {&PsseVscConverter::PWF},      {&PsseVscConverter::MAXQ},
    {&PsseVscConverter::MINQ},  {&PsseVscConverter::REMOT}, {&PsseVscConverter::NREG, 35}, {&PsseVscConverter::RMPCT}};

// DCSET is required although MODE before it and ACSET after it are not. A line may therefore leave
// MODE empty but cannot end before its fourth column.
inline constexpr FormatDefaults<PsseVscConverter> vsc_converter_defaults = {
    {&PsseVscConverter::IBUS, "IBUS", no_default},
    {&PsseVscConverter::TYPE, "TYPE", no_default},
    {&PsseVscConverter::MODE, "MODE", "1"},
    {&PsseVscConverter::DCSET, "DCSET", no_default},
    {&PsseVscConverter::ACSET, "ACSET", "1"}};

// NAME comes before the bus numbers here, unlike in the tables of buses and branches. NREG stands
// before MNAME, which is thus the last column in all versions but the 21st up to 34 and the 22nd
// from 35.
inline constexpr Column<PsseFactsDevice> facts_columns[] = {
    {&PsseFactsDevice::NAME},     {&PsseFactsDevice::I},    {&PsseFactsDevice::J},     {&PsseFactsDevice::MODE},
    {&PsseFactsDevice::PDES},     {&PsseFactsDevice::QDES}, {&PsseFactsDevice::VSET},  {&PsseFactsDevice::SHMX},
    {&PsseFactsDevice::TRMX},     {&PsseFactsDevice::VTMN}, {&PsseFactsDevice::VTMX},  {&PsseFactsDevice::VSMX},
    {&PsseFactsDevice::IMX},      {&PsseFactsDevice::LINX}, {&PsseFactsDevice::RMPCT}, {&PsseFactsDevice::OWNER},
    {&PsseFactsDevice::SET1},     {&PsseFactsDevice::SET2}, {&PsseFactsDevice::VSREF}, {&PsseFactsDevice::REMOT},
    {&PsseFactsDevice::NREG, 35}, {&PsseFactsDevice::MNAME}};

}  // namespace zelk
