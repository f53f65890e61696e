/*
 * Parses the text of a PSS/E raw file into a PSSeCircuit. The first line gives the version, which
 * picks the column layout, and the rest is split into named groups of lines. Each parser takes its
 * group out of a shared Input, so what is left there at the end can be reported as unread. Lines
 * are stored field by field from column tables; Input remembers the current group and record for
 * the messages and gathers left-out fields, which are reported once all groups are read. Bad
 * numbers are logged and reading goes on, while several kinds of broken structure throw.
 */
#include "engine/io/psse/parse_case.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <stdexcept>
#include <utility>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/io/psse/sections.hpp"

namespace zelk {

namespace {

using Lines = std::vector<std::string_view>;

/// Records of a group that leave out the same field.
struct Gap {
  // A view of the name that the parser asked for, which has to outlive the gaps; the parsers pass
  // literals.
  std::string_view group;
  std::string message;
  std::string first_record;
  // Only compared as an address, to see whether another line of the same record has the gap. It is
  // not read as text.
  const char* last_record = nullptr;
  std::size_t records = 0;
};

/// What is left of a file to read, and where its problems go.
struct Input {
  RawSections sections;
  Logger& logger;
  // The layout to read by, not always the version that the file states. The case identification
  // line is read with this default, as its version isn't known yet.
  int version = 33;
  std::string_view group;   // that is being read
  // Parsers set it before they call parse_line: messages take their name from it, and add_gap
  // tells records apart by its address.
  std::string_view record;  // its first line
  std::vector<Gap> gaps;

  /// Takes the lines of a group.
  Lines take(std::string_view name) {
    group = name;
    const auto section = sections.find(name);
    // The group leaves the map, so a second take of the same name returns no lines and
    // report_the_rest doesn't see it.
    return section == sections.end() ? Lines{} : std::move(sections.extract(section).mapped());
  }

  /// The group and the fields that come first, which tell a record from others.
  std::string record_name() const {
    std::string name(group);
    std::string_view rest = strip_comment(record);
    for (int i = 0; i < 3 && !rest.empty(); ++i) name.append(i == 0 ? " " : ",").append(trim(take_token(rest)));
    return clean_text(name);
  }

  /// Counts the records of the group with this gap. Several lines of a record may have it.
  void add_gap(const std::string& message) {
    auto gap = std::ranges::find_if(gaps, [&](const Gap& g) { return g.group == group && g.message == message; });
    if (gap == gaps.end()) gap = gaps.insert(gap, {group, message, record_name()});
    // A new gap starts with a null last_record and 0 records, so its first record counts at once.
    // If both windings of a transformer leave out WINDV, the address stays the same and the record
    // counts once. Two records with equal text have different addresses and count twice.
    if (std::exchange(gap->last_record, record.data()) != record.data()) ++gap->records;
  }
};

/// Without the quotes around it and the white space on both sides of them.
std::string_view unquoted(std::string_view token) {
  // Quotes and spaces go in any mix and number, so a token of two quotes with nothing between them
  // becomes empty and counts as left out.
  const auto is_outer = [](char c) { return is_space(c) || c == '\'' || c == '"'; };
  while (!token.empty() && is_outer(token.front())) token.remove_prefix(1);
  while (!token.empty() && is_outer(token.back())) token.remove_suffix(1);
  return token;
}

void store(std::string_view token, std::string& field, const Input& input) {
  // Unlike a number, a text is overwritten even when its token is empty.
  field = clean_text(unquoted(token));
  const std::string_view text = trim(token);
  // A lone quote both starts and ends the token, so it needs the test of the size.
  if (text.starts_with('\'') && (text.size() == 1 || text.back() != '\'')) {
    input.logger.add_warning("A quote has no end: it takes what follows in its line", input.record_name());
  }
}

/// A field that is left out keeps its default; one that is no number reads as the number in front, or as 0.
void store(std::string_view token, double& field, const Input& input) {
  std::string_view rest = unquoted(token);
  if (rest.empty()) return;
  // Looks behind a sign. A sign that stands alone is its own first character, so it counts as a
  // word and reads as 0.
  const char first = rest[rest.size() > 1 && (rest[0] == '-' || rest[0] == '+') ? 1 : 0];
  const bool is_word = first != '.' && (first < '0' || first > '9');  // "inf" and "nan" among them
  const std::optional<double> value = is_word ? std::nullopt : take_number(rest);
  // Text behind a number leaves the number, so 12abc reads as 12 with a warning. If an exponent is
  // left over, the field becomes 0, because the digits in front of it would be of the wrong size.
  field = rest.starts_with('e') || rest.starts_with('E') ? 0.0 : value.value_or(0.0);
  if (!value || !rest.empty() || std::abs(*value) == std::numeric_limits<double>::max()) {
    input.logger.add_warning("Not a number", input.record_name(), clean_text(trim(token)), std::to_string(field));
  }
}

void store(std::string_view token, std::int32_t& field, const Input& input) {
  // Starts from the present value, so that an empty token leaves the default in place when the
  // result is written back.
  double value = field;
  store(token, value, input);
  constexpr double lowest = std::numeric_limits<std::int32_t>::min();
  constexpr double highest = std::numeric_limits<std::int32_t>::max();
  // Clamps before the cast, which is undefined for a double out of range: 3e9 becomes 2147483647,
  // with a warning. A fraction is cut off, so 2.7 becomes 2.
  field = static_cast<std::int32_t>(std::clamp(value, lowest, highest));
  if (value < lowest || value > highest) {
    input.logger.add_warning("Not an integer of 32 bits", input.record_name(), clean_text(trim(token)),
                             std::to_string(field));
  }
}

/// Tells of a field that is left out and has another value here than in the format.
template <typename Value>
void check_gap(std::string_view name, const Value& value, std::string_view format_default, Input& input) {
  // The values are compared as text, so a default has to be spelled the way format prints it. A
  // phrase such as "the kV of the bus" equals no number, and that gap is reported whatever the
  // field holds.
  const std::string text = zelk::format("{}", value);
  if (text == format_default) return;
  input.add_gap(zelk::format("{} is left out and read as {}: the format has {} there", name, text, format_default));
}

template <typename Record>
constexpr FormatDefaults<Record> format_defaults() {
  // A record type without a list of defaults gets an empty one, and its gaps aren't reported.
  if constexpr (requires { Record::defaults; }) return Record::defaults;
  return {};
}

// Stores the tokens of a line in the order of the columns. The type of the columns is not deduced,
// so callers can pass any of a record's column arrays; the defaults only serve the warnings and
// are never written to a field.
template <typename Record>
void parse_line(std::string_view line, Record& record, Input& input,
                FormatDefaults<Record> defaults = format_defaults<Record>(),
                std::type_identity_t<std::span<const Column<Record>>> columns = Record::columns) {
  std::string_view rest = trim(strip_comment(line));
  for (const Column<Record>& column : columns) {
    // A column that the version doesn't have takes no token; otherwise all later fields would
    // shift by one.
    if (input.version < column.first_version || input.version > column.last_version) continue;
    const std::string_view token = take_token(rest);
    const auto read = [&](auto member) {
      store(token, record.*member, input);
      // The check comes after the store, so the message shows the value that the record really
      // keeps.
      if (!unquoted(token).empty()) return;
      for (const auto& [field, name, value] : defaults) {
        if (field == column.field) check_gap(name, record.*member, value, input);
      }
    };
    std::visit(read, column.field);
  }
}

/// One record a line.
template <typename Record>
std::vector<Record> parse_records(Input& input, std::string_view group,
                                  FormatDefaults<Record> defaults = format_defaults<Record>()) {
  const Lines lines = input.take(group);
  // Each line has its record from the start, filled with the defaults of its type, so fields that
  // are left out need no further step.
  std::vector<Record> records(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    input.record = lines[i];
    parse_line(lines[i], records[i], input, defaults);
  }
  return records;
}

// The number of tokens tells layouts apart where the version can't: for induction machines,
// switching devices and the case identification.
std::size_t count_tokens(std::string_view line) {
  std::string_view rest = trim(strip_comment(line));
  std::size_t count = 0;
  for (; !rest.empty(); ++count) take_token(rest);
  return count;
}

std::vector<PsseBus> parse_buses(Input& input, const std::vector<PsseArea>& areas) {
  // Looks the group up without taking it, because lines have to be erased before parse_records
  // takes it.
  const auto buses = input.sections.find("bus");
  if (buses == input.sections.end()) throw std::runtime_error("No buses in the .raw file! :(");  // Promise: this text
  std::erase_if(buses->second, [&](std::string_view line) {
    if (line.contains(',')) return false;
    input.logger.add_warning("A bus record without a comma is skipped", clean_text(line.substr(0, 40)));
    return true;
  });
  // In a file without area 1 a bus that names none is in none either way.
  const bool has_area = std::ranges::contains(areas, 1, &PsseArea::I);
  // With area 1 in the file, an AREA that is left out and kept at 0 is reported, as the format
  // would put the bus in area 1. Without it the text "0" matches and nothing is said.
  return parse_records<PsseBus>(input, "bus", {{&PsseBus::AREA, "AREA", has_area ? "1" : "0"}});
}

std::vector<PsseGenerator> parse_generators(Input& input, double SBASE) {
  // The format's default is the system base from the first line, so its text is made for each
  // file: with an SBASE of 100 an MBASE left out is compared with "100".
  const std::string MBASE = zelk::format("{}", SBASE);
  return parse_records<PsseGenerator>(input, "generator",
                                      {{&PsseGenerator::QT, "QT", "9999"},
                                       {&PsseGenerator::QB, "QB", "-9999"},
                                       {&PsseGenerator::MBASE, "MBASE", MBASE},
                                       {&PsseGenerator::STAT, "STAT", "1"},
                                       {&PsseGenerator::PT, "PT", "9999"},
                                       {&PsseGenerator::PB, "PB", "-9999"}});
}

std::vector<PsseInductionMachine> parse_induction_machines(Input& input) {
  const Lines lines = input.take("induction machine");
  std::vector<PsseInductionMachine> machines;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    PsseInductionMachine& machine = machines.emplace_back();
    input.record = lines[i];
    parse_line(lines[i], machine, input);
    // A first line with exactly as many tokens as there are columns has two more lines behind it.
    // With any other count it is the whole machine.
    if (count_tokens(lines[i]) != std::size(PsseInductionMachine::columns)) continue;
    if (lines.size() - i < 3) throw std::runtime_error("Raw induction machine data is incomplete");
    // Moves i along with the lines it uses, so that the loop goes on at the next machine.
    parse_line(lines[++i], machine, input, {}, PsseInductionMachine::model_columns);
    parse_line(lines[++i], machine, input, {}, PsseInductionMachine::end_columns);
  }
  return machines;
}

/// Versions from 34 on let three blocks of nodes, switches and terminals follow each substation.
std::vector<PsseSubstation> parse_substations(Input& input) {
  const Lines lines = input.take("substation");
  std::vector<PsseSubstation> substations;
  if (lines.empty()) return substations;
  // Only a group with lines gets here; an empty one is accepted in any version.
  if (input.version < 34) throw std::runtime_error("Unsupported PSSE substation version");
  const auto is_end = [&](std::size_t i) { return trim(strip_comment(lines[i])) == "0"; };
  bool skipped = false;
  for (std::size_t i = 0; i < lines.size() && !is_end(i);) {
    input.record = lines[i];
    parse_line(lines[i++], substations.emplace_back(), input);
    for (int block = 0; block < 3 && i < lines.size(); ++block, ++i) {
      for (; i < lines.size() && !is_end(i); ++i) skipped = true;
    }
  }
  if (skipped) input.logger.add_warning("PSSE 34+ substation node/switch/terminal records were skipped");
  return substations;
}

std::vector<PsseSwitchingDevice> parse_switching_devices(Input& input) {
  const Lines lines = input.take("system switching device");
  if (!lines.empty() && input.version < 34) {
    throw std::runtime_error("Unsupported PSSE system switching device version");
  }
  std::vector<PsseSwitchingDevice> devices(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    input.record = lines[i];
    // The count goes before the version: a line with the short number of tokens is read as short,
    // also from version 36 on.
    if (count_tokens(lines[i]) == std::size(PsseSwitchingDevice::short_columns)) {
      parse_line(lines[i], devices[i], input, {}, PsseSwitchingDevice::short_columns);
    } else if (input.version >= 36) {
      parse_line(lines[i], devices[i], input, {}, PsseSwitchingDevice::columns_from_36);
    } else {
      parse_line(lines[i], devices[i], input);
    }
  }
  return devices;
}

/// Four lines for two windings, five for three.
std::vector<PsseTransformer> parse_transformers(Input& input) {
  const Lines lines = input.take("transformer");
  std::vector<PsseTransformer> transformers;
  for (std::size_t i = 0; i < lines.size();) {
    PsseTransformer transformer;
    input.record = lines[i];
    // This line has to be read first, since it tells how many windings, and so how many more
    // lines, the record has.
    parse_line(lines[i], transformer, input);
    const std::size_t windings = transformer.has_three_windings() ? 3 : 2;
    if (lines.size() - i < 2 + windings) {
      input.logger.add_error("The record is cut off and is not read", input.record_name());
      // Where a next record would start can't be told any more, so reading ends here. The
      // transformers before this one are kept.
      break;
    }
    // Two windings have no use for X2-3 and X3-1, so leaving them out is no gap as long as they
    // read as 0.
    const std::string_view third_reactance = windings == 3 ? no_default : "0";
    parse_line(lines[i + 1], transformer.impedances, input,
               {{&PsseTransformerImpedances::X1_2, "X1-2", no_default},
                {&PsseTransformerImpedances::X2_3, "X2-3", third_reactance},
                {&PsseTransformerImpedances::X3_1, "X3-1", third_reactance}});
    // With CW 2 the winding voltage is in kV, so the format's default is the base voltage of the
    // bus and not 1.
    const std::string_view voltage = transformer.CW == 2 ? "the kV of the bus" : "1";
    for (std::size_t k = 0; k < windings; ++k) {
      parse_line(lines[i + 2 + k], transformer.windings[k], input,
                 {{&PsseTransformerWinding::WINDV, "WINDV", voltage}});
    }
    transformers.push_back(std::move(transformer));
    i += 2 + windings;
  }
  return transformers;
}

/// Three zeros end a table that may go on over several lines.
bool ends_table(std::string_view line) {
  std::vector<std::string_view> tokens;
  for (std::string_view rest = trim(strip_comment(line)); !rest.empty();) tokens.push_back(unquoted(take_token(rest)));
  const auto is_zero = [](std::string_view token) {
    // Takes 0, 0.0 and 0.00 alike, but not an empty token, so trailing commas don't end a table.
    return !token.empty() && token.find_first_not_of("0.") == token.npos;
  };
  // The test of the size comes first, as end() - 3 would lie before the start of a shorter list.
  return tokens.size() >= 3 && std::all_of(tokens.end() - 3, tokens.end(), is_zero);
}

/// From version 35 on tables may go on; some programs still write one a line.
std::vector<PsseImpedanceCorrectionTable> parse_impedance_corrections(Input& input) {
  const Lines lines = input.take("impedance correction table");
  // One line that ends in three zeros shows that the file uses the long form, and then each table
  // needs such an end. Otherwise each line is a table.
  const bool may_go_on = input.version >= 35 && std::ranges::any_of(lines, ends_table);
  std::vector<PsseImpedanceCorrectionTable> tables;
  std::string table;
  for (const std::string_view line : lines) {
    // The lines of a table are joined with commas and parsed as a single record, without their
    // comments.
    table.append(table.empty() ? "" : ",").append(trim(strip_comment(line)));
    if (may_go_on && !ends_table(line)) continue;
    input.record = table;
    parse_line(table, tables.emplace_back(), input);
    table.clear();
  }
  // Text is left over only if the last table never came to its three zeros.
  if (!table.empty()) throw std::runtime_error("Impedance correction table termination not found");
  return tables;
}

/// Links, each on a line of its own and on one for each converter.
template <typename Link>
std::vector<Link> parse_links(Input& input, std::string_view group) {
  const Lines lines = input.take(group);
  // With a line too few or too many, all links behind it would be read from the wrong lines, so
  // nothing is read at all.
  if (lines.size() % 3 != 0) {
    throw std::runtime_error("Raw files must contain exactly 3 rows per " + std::string(group) +
                             " object, the file contains " + std::to_string(lines.size()));
  }
  std::vector<Link> links(lines.size() / 3);
  for (std::size_t i = 0; i < links.size(); ++i) {
    input.record = lines[3 * i];
    parse_line(lines[3 * i], links[i], input);
    parse_line(lines[3 * i + 1], links[i].converters[0], input);
    parse_line(lines[3 * i + 2], links[i].converters[1], input);
  }
  return links;
}

void report_gaps(const Input& input) {
  for (const Gap& gap : input.gaps) {
    // The first record is named in full and the others are counted: 5 records give the first one
    // "and 4 more".
    const std::string others = gap.records > 1 ? zelk::format(" and {} more", gap.records - 1) : "";
    input.logger.add_warning(gap.message, gap.first_record + others);
  }
}

/// Groups that no grid is made from, and those that nobody knows.
void report_the_rest(Input& input, const PSSeCircuit& data) {
  const auto report = [&](const char* message, std::size_t records) {
    if (records > 0) input.logger.add_warning(message, "", std::to_string(records));
  };
  // Counts a load only if its generation is switched on and gives some P or Q.
  const auto generates = [](const PsseLoad& load) {
    return load.DGENM != 0.0 && (load.DGENP != 0.0 || load.DGENQ != 0.0);
  };
  report("Generation at loads is not converted", std::ranges::count_if(data.loads, generates));
  report("Induction machines are not converted", data.induction_machines.size());
  report("Impedance correction tables are not applied", data.impedance_correction_tables.size());
  // Taking the group also keeps it out of the loop below, which would report it a second time. The
  // system-wide group is taken for that reason alone and dropped without a message.
  report("Multi-section line groups are not applied", input.take("multi-section line").size());
  if (!input.take("gne device").empty()) input.logger.add_warning("GNE data is parsed but not converted");
  input.take("system-wide");
  for (const auto& [name, lines] : input.sections) {
    if (!lines.empty()) input.logger.add_warning("The record group is not read", name, std::to_string(lines.size()));
  }
}

/// Files before version 30 tell their version only in the comment of the first line: "0, 100.00 / PSS/E-29.3 ...".
std::optional<double> version_in_comment(std::string_view line) {
  std::string_view comment = line.substr(strip_comment(line).size());
  for (const std::string_view program : {"PSS/E", "PSS(R)E"}) {
    const std::size_t at = comment.find(program);
    if (at == std::string_view::npos) continue;
    // Skips the program's name and the one character behind it: "PSS/E-29.3" leaves "29.3". The
    // min covers a name at the very end of the line, where there is no such character.
    comment.remove_prefix(std::min(at + program.size() + 1, comment.size()));
    return take_number(comment);
  }
  return std::nullopt;
}

PSSeCircuit parse_case_identification(std::string_view line, Logger& logger) {
  // Promise: "map::at"
  if (line.empty()) throw Noted(std::out_of_range("map::at"), "The file is empty or cannot be read");
  PSSeCircuit data;
  Input input{.logger = logger, .group = "case identification", .record = line};
  parse_line(line, data, input);
  // With fewer than three tokens the line has no REV, so the comment is searched for it. If that
  // has none either, the default stays.
  if (count_tokens(line) < 3) data.REV = version_in_comment(line).value_or(data.REV);
  return data;
}

}  // namespace

PSSeCircuit parse_raw_case(std::string_view text, Logger& logger) {
  PSSeCircuit data = parse_case_identification(take_header(text), logger);
  const std::int32_t version = to_integer(data.REV);
  // Versions below 29 are read with the layout of 33 and those above 36 with that of 36: 27 gives
  // 33, 32 stays 32 and 40 gives 36.
  const int layout = version < 29 ? 33 : std::min(version, 36);
  Input input{.sections = split_raw_text(text, layout, logger), .logger = logger, .version = layout};

  // The areas have to come before the buses, whose parser asks whether area 1 exists. Groups are
  // found by name, so their order in the file doesn't matter here.
  data.areas = parse_records<PsseArea>(input, "area");
  data.buses = parse_buses(input, data.areas);
  data.inter_area_transfers = parse_records<PsseInterAreaTransfer>(input, "inter-area transfer");
  data.zones = parse_records<PsseZone>(input, "zone");
  data.owners = parse_records<PsseOwner>(input, "owner");
  data.loads = parse_records<PsseLoad>(input, "load");
  data.fixed_shunts = parse_records<PsseFixedShunt>(input, "fixed shunt");
  data.switched_shunts = parse_records<PsseSwitchedShunt>(input, "switched shunt");
  data.substations = parse_substations(input);
  data.generators = parse_generators(input, data.SBASE);
  data.induction_machines = parse_induction_machines(input);
  data.branches = parse_records<PsseBranch>(input, "branch");
  data.transformers = parse_transformers(input);
  data.impedance_correction_tables = parse_impedance_corrections(input);
  data.two_terminal_dc_lines = parse_links<PsseTwoTerminalDcLine>(input, "two-terminal dc line");
  data.vsc_dc_lines = parse_links<PsseVscDcLine>(input, "vsc dc line");
  data.facts_devices = parse_records<PsseFactsDevice>(input, "facts device");
  data.switching_devices = parse_switching_devices(input);
  // The two reports have to follow all parsers: the gaps are complete only then, and any group not
  // taken by then is reported as unread.
  report_gaps(input);
  report_the_rest(input, data);

  if (version != layout) {
    logger.add_warning("PSSE version normalized to supported range", "", std::to_string(version),
                       std::to_string(layout));
  }
  return data;
}

}  // namespace zelk
