#include <algorithm>
#include <cctype>
#include <cmath>
#include <functional>
#include <limits>
#include <span>
#include <stdexcept>
#include <utility>

#include "engine/core/notes.hpp"
#include "engine/io/matpower/case_program.hpp"

// A case file is a program that fills the struct "mpc" with a number, tables and lists of names. Some go on to compute
// with them.

namespace zelk {

namespace {

/// Tells texts in quotes of either kind from what is around them. None goes on in the next line. A single quote right
/// behind an operand begins none: it transposes.
class Quotes {
 public:
  /// Whether the next character belongs to such a text. The quote that ends it doesn't.
  bool hold(char c) {
    if (open_ != 0) {
      if (c == open_ || c == '\n') open_ = 0;
    } else if (c == '"' || (c == '\'' && !is_behind_operand_)) {
      open_ = c;
      is_behind_operand_ = false;  // behind the text neither: a doubled quote goes on with it
    } else {
      is_behind_operand_ = std::isalnum(static_cast<unsigned char>(c)) || std::string_view("_.)]}'").contains(c);
    }
    return open_ != 0;
  }

 private:
  char open_ = 0;  // the quote that has begun the text
  bool is_behind_operand_ = false;
};

/// The text without comments, and with continued lines joined.
std::string strip_comments(std::string_view text, Logger& logger) {
  std::string code;
  code.reserve(text.size());
  std::size_t depth = 0;  // of the comments between lines "%{" and "%}"
  while (!text.empty()) {
    const std::string_view line = take_until(text, "\n");
    const std::string_view content = trim(line);
    if (content == "%{") ++depth;
    if (depth > 0) {
      if (content == "%}") --depth;
      continue;
    }
    Quotes quotes;
    bool continued = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
      if (quotes.hold(line[i])) {
        code += line[i];
        continue;
      }
      continued = line.substr(i).starts_with("...");
      if (continued || line[i] == '%') break;
      code += line[i];
    }
    code += continued ? ' ' : '\n';
  }
  if (depth > 0) logger.add_error("A block comment has no end: the text behind it is not read");
  return code;
}

/// The text between two brackets, those in quotes apart.
std::string_view text_in_brackets(std::string_view text, char open, char close, const std::string& key,
                                  Logger& logger) {
  const std::size_t begin = text.find(open);
  if (begin == std::string_view::npos) {
    logger.add_warning("The value is no table and is not read", key);
    return {};
  }
  Quotes quotes;
  for (std::size_t i = begin + 1; i < text.size(); ++i) {
    if (quotes.hold(text[i]) || text[i] != close) continue;
    const std::string_view rest = trim(text.substr(i + 1));
    if (open == '[' && !rest.empty())
      logger.add_error("What follows the table is not carried out", key, clean_text(rest));
    return text.substr(begin + 1, i - begin - 1);
  }
  logger.add_error("The table has no end and is not read", key);
  return {};
}

/// One row of a table. It is used again for the next one.
struct Row {
  std::string_view table;
  std::size_t number = 1;
  std::vector<double> cells;

  std::string name() const { return std::string(table) + " row " + std::to_string(number); }
};

bool is_blank(char c) { return is_space(c) || c == ','; }

/// Takes a number, or an expression that gives one.
std::optional<double> take_cell(std::string_view& text, const NamedValues& names) {
  const auto has_ended = [&] { return text.empty() || is_blank(text.front()); };
  const std::string_view cell = text;
  const std::optional<double> number = take_number(text);
  if (number && has_ended() && !goes_on(text)) return number;
  try {
    const arma::mat value = take_expression(text = cell, names, true);
    if (value.n_elem == 1 && has_ended()) return value(0);
  } catch (const std::logic_error&) {  // no expression
  }
  return std::nullopt;
}

/// Takes the numbers of a text. The row ends at the first thing that is none.
void parse_row(Row& row, std::string_view text, const NamedValues& names, Logger& logger) {
  row.cells.clear();
  while (true) {
    while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
    if (text.empty()) return;
    const std::string_view cell = text;
    const std::optional<double> value = take_cell(text, names);
    if (!value) {
      logger.add_error("Not a number: the row ends here", row.name(),
                       clean_text({cell.begin(), std::ranges::find_if(cell, is_blank)}));
      return;
    }
    row.cells.push_back(*value);
  }
}

/// Hands out the rows of a table. They end at semicolons and at line ends; those without a number are none.
void parse_matrix_block(std::string_view block, const std::string& key, const NamedValues& names, Logger& logger,
                        const std::function<void(const Row&)>& use) {
  Row row{.table = key};
  while (!block.empty()) {
    const std::size_t end = block.find_first_of(";\n");
    parse_row(row, block.substr(0, end), names, logger);
    if (!row.cells.empty()) {
      use(row);
      ++row.number;
    }
    block = end == std::string_view::npos ? std::string_view{} : block.substr(end + 1);
  }
}

/// The texts of a list: quoted ones, which may be empty, and others up to the next separator.
std::vector<std::string> parse_cell_texts(std::string_view block) {
  std::vector<std::string> cells;
  for (std::size_t i = 0; i < block.size();) {
    if (is_space(block[i]) || block[i] == ';' || block[i] == ',') {
      ++i;
      continue;
    }
    std::string cell;
    if (const char quote = block[i]; quote == '\'' || quote == '"') {
      for (++i; i < block.size() && block[i] != '\n'; ++i) {
        if (block[i] == quote && !block.substr(i + 1).starts_with(quote)) break;
        if (block[i] == quote) ++i;  // a doubled quote is one within the text
        cell += block[i];
      }
      ++i;
    } else {
      const std::size_t end = std::min(block.find_first_of(";,\n", i), block.size());
      cell = block.substr(i, end - i);
      i = end;
    }
    std::erase(cell, '\t');
    cells.push_back(clean_text(trim(cell)));
  }
  return cells;
}

template <typename Record>
void append_record(std::vector<Record>& records, const Row& row, Logger& logger) {
  constexpr std::span fields = Record::fields;
  constexpr std::span widths = Record::widths;
  static_assert(widths.back() == fields.size());
  std::size_t width = 0;
  for (const std::size_t candidate : widths) {
    if (row.cells.size() >= candidate) width = candidate;
  }
  if constexpr (std::same_as<Record, MatpowerBranch>) {
    if (row.cells.size() > widths.back()) width = widths[1];  // another extension of the format
  }
  if (width == 0) {
    logger.add_error("The row is too short and is not read", row.name(), std::to_string(row.cells.size()),
                     std::to_string(widths.front()));
  }

  Record& record = records.emplace_back();
  for (std::size_t i = 0; i < width; ++i) {
    if (const auto* real = std::get_if<double Record::*>(&fields[i])) {
      record.** real = row.cells[i];
    } else if (const auto* integer = std::get_if<std::int32_t Record::*>(&fields[i])) {
      record.** integer = to_integer(row.cells[i]);
      if (record.**integer == std::numeric_limits<std::int32_t>::min()) {
        logger.add_error("Not an integer of 32 bits", row.name(), std::to_string(row.cells[i]));
      }
    }
  }
  if constexpr (std::same_as<Record, MatpowerBus>) record.name = width > 0 ? std::to_string(record.bus_i) : "";
  if constexpr (std::same_as<Record, MatpowerBranch>) record.extended = width == widths.back();
}

template <typename Record>
void append_records(std::vector<Record>& records, std::string_view block, const std::string& key,
                    const NamedValues& names, Logger& logger) {
  // No row is shorter than a digit and a blank a column. Room that stays unused costs nothing.
  records.reserve(records.size() + block.size() / (2 * Record::widths[0]) + 1);
  parse_matrix_block(block, key, names, logger, [&](const Row& row) { append_record(records, row, logger); });
}

/// A polynomial lists its coefficients from the highest power down to the constant.
void apply_polynomial_cost(MatpowerGenerator& generator, std::span<const double> coefficients, const Row& row,
                           Logger& logger) {
  const std::size_t n = coefficients.size();
  if (n == 0) {
    logger.add_warning("No curve points declared", generator.name, "", "", "", "", row.name());
    return;
  }
  generator.cost_c0 = coefficients[n - 1];
  if (n > 1) generator.cost_c1 = coefficients[n - 2];
  if (n > 2) generator.cost_c2 = coefficients[n - 3];
  if (n > 3 && std::ranges::any_of(coefficients.first(n - 3), [](double c) { return c != 0.0; })) {
    logger.add_warning("Generator cost terms above the quadratic one are left out", generator.name, "", "", "", "",
                       row.name());
  }
}

void apply_cost(MatpowerGenerator& generator, const Row& row, Logger& logger) {
  const std::span<const double> cells = row.cells;
  if (cells.size() < 4) {
    logger.add_warning("Invalid generator cost row", generator.name, "", "", "", "", row.name());
    return;
  }
  const std::int32_t model = to_integer(cells[0]);
  generator.startup = cells[1];
  generator.shutdown = cells[2];
  if (model == 2) {
    const auto declared = static_cast<std::size_t>(std::max(to_integer(cells[3]), 0));
    apply_polynomial_cost(generator, cells.subspan(4, std::min(declared, cells.size() - 4)), row, logger);
  } else if (model == 1) {
    logger.add_warning("Piecewise linear generator costs are not converted to quadratic form", generator.name, "", "",
                       "", "", row.name());
  } else {
    logger.add_warning("Unsupported curve model", generator.name, std::to_string(model), "", "", "", row.name());
  }
}

double parse_base_mva(std::string_view text, double current, const NamedValues& names, Logger& logger) {
  text = trim(text);
  if (text.empty()) return current;
  const std::string_view whole = text;
  std::optional<double> value = take_cell(text, names);
  if (!value) value = take_number(text = whole);
  if (!value) throw Noted(std::invalid_argument("stod"), "mpc.baseMVA is no number: " + clean_text(whole));
  if (std::abs(*value) == std::numeric_limits<double>::max()) {  // Promise: both texts are "stod"
    throw Noted(std::out_of_range("stod"), "mpc.baseMVA is out of range: " + clean_text(whole));
  }
  if (!text.empty()) logger.add_error("Not a number: read up to here", "baseMVA", clean_text(text));
  return *value;
}

double parse_poles(std::string_view text, const NamedValues& names, Logger& logger) {
  text = trim(text);
  const std::string whole = clean_text(text);
  const std::optional<double> poles = take_cell(text, names);
  if (poles && *poles >= 1.0) return *poles;
  logger.add_error("Not a number of poles: read as 1", "dcpol", whole);
  return 1.0;
}

/// Takes over a table, a list of names, the base power or the number of poles.
void read_value(CaseProgram& program, const std::string& key, std::string_view value) {
  MatpowerCase& data = program.data;
  Logger& logger = data.logger;
  const NamedValues names = program.names();
  const auto table = [&] { return text_in_brackets(value, '[', ']', key, logger); };
  if (use_table(data, key, [&](auto& records) { append_records(records, table(), key, names, logger); })) return;
  if (key == "baseMVA") {
    data.base_mva = parse_base_mva(value, data.base_mva, names, logger);
  } else if (key == "dcpol") {
    data.dc_poles = parse_poles(value, names, logger);
  } else if (key == "bus_name") {
    const std::vector<std::string> texts = parse_cell_texts(text_in_brackets(value, '{', '}', key, logger));
    for (std::size_t i = 0; i < std::min(texts.size(), data.buses.size()); ++i) {
      if (!texts[i].empty()) data.buses[i].name = texts[i];
    }
  } else if (key == "gencost") {
    // Rows beyond the generators hold the costs of reactive power.
    parse_matrix_block(table(), key, names, logger, [&](const Row& row) {
      if (row.number <= data.generators.size()) apply_cost(data.generators[row.number - 1], row, logger);
    });
  } else if (trim(value).starts_with('[') && !trim(table()).empty()) {
    logger.add_warning("The table is not read", key);
  }
}

/// Takes a statement off the front of the text. It ends outside brackets and quotes; one whose bracket never closes
/// ends in front of the next table.
std::string_view take_statement(std::string_view& text) {
  int depth = 0;
  Quotes quotes;
  std::size_t end = 0;
  for (; end < text.size(); ++end) {
    const char c = text[end];
    if (quotes.hold(c)) continue;
    if (c == '(' || c == '[' || c == '{') ++depth;
    if (c == ')' || c == ']' || c == '}') depth = std::max(depth - 1, 0);
    if (depth == 0 ? c == ';' || c == ',' || c == '\n' : text.substr(end).starts_with("\nmpc.")) break;
  }
  const std::string_view statement = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return statement;
}

/// Position of the sign of an assignment; those of comparisons don't count.
std::size_t find_assignment(std::string_view statement) {
  for (std::size_t i = 1; i + 1 < statement.size(); ++i) {
    if (statement[i] != '=') continue;
    if (statement[i + 1] == '=') {
      ++i;
    } else if (!std::string_view("~<>!").contains(statement[i - 1])) {
      return i;
    }
  }
  return std::string_view::npos;
}

bool is_name(std::string_view text) { return text.find_first_of(" \t\r\n([{") == std::string_view::npos; }

/// What becomes of the statements of a block. One that waits runs from its "else" on.
enum class Block { runs, waits, is_skipped, is_unknown };

/// Takes the condition of a block off the front of the text.
Block decide(CaseProgram& program, std::string_view& text) {
  try {
    const arma::mat value = take_expression(text, program.names());
    text = trim_front(text);  // a letter begins a statement; "&&" and the like go on with the condition
    const bool has_ended = text.empty() || std::isalpha(static_cast<unsigned char>(text.front()));
    if (!has_ended || value.has_nan()) return Block::is_unknown;
    return !value.is_empty() && arma::all(arma::vectorise(value)) ? Block::runs : Block::waits;
  } catch (const std::logic_error&) {
    return Block::is_unknown;
  }
}

/// Takes a word that begins, divides or ends a block off the front of the statement, and its condition if that matters.
/// The last of the blocks is the one around the statement.
void take_block_words(CaseProgram& program, std::vector<Block>& blocks, std::string_view& statement) {
  constexpr std::string_view loops[] = {"for", "while", "switch", "try"};
  const std::string_view word = statement.substr(0, statement.find_first_of(" \t(~!["));
  const std::string_view whole = std::exchange(statement, trim_front(statement.substr(word.size())));
  Block& block = blocks.back();
  if (word == "if" || std::ranges::contains(loops, word)) {
    Block inner = Block::is_unknown;
    if (block == Block::waits || block == Block::is_skipped) {
      inner = Block::is_skipped;
    } else if (block == Block::runs && word == "if") {
      inner = decide(program, statement);
    }
    blocks.push_back(inner);
  } else if (blocks.size() > 1 && (word == "else" || word == "elseif")) {
    if (block == Block::waits) {
      block = word == "else" ? Block::runs : decide(program, statement);
    } else if (block == Block::runs) {
      block = Block::is_skipped;
    }
  } else if (word == "end") {
    if (blocks.size() > 1) blocks.pop_back();
  } else {
    statement = whole;
  }
}

/// Runs the statements of a file. True when one of them is the bus table.
bool run_statements(CaseProgram& program, std::string_view code) {
  bool has_buses = false;
  std::vector<std::pair<std::string, std::string_view>> early;  // what describes a table that comes later
  std::vector<Block> blocks{Block::runs};                       // the file itself
  while (!code.empty()) {
    std::string_view statement = trim(take_statement(code));
    take_block_words(program, blocks, statement);
    const std::size_t sign = find_assignment(statement);
    if (blocks.back() == Block::waits || blocks.back() == Block::is_skipped) continue;
    if (sign == std::string_view::npos || statement.starts_with("function")) continue;
    const std::string_view target = trim(statement.substr(0, sign));
    const std::string_view value = statement.substr(sign + 1);
    if (blocks.back() == Block::is_unknown) {
      program.leave_out(target, "it has a condition");
    } else if (target.starts_with("mpc.") && is_name(target)) {
      const std::string key = clean_text(target.substr(4));
      const bool is_early =
          (key == "gencost" && program.data.generators.empty()) || (key == "bus_name" && program.data.buses.empty());
      if (is_early) {
        early.emplace_back(key, value);
      } else {
        read_value(program, key, value);
      }
      has_buses |= target == "mpc.bus";
    } else if (!target.starts_with('[')) {  // such a list takes the names of columns, which are known
      program.assign(target, value);
    }
  }
  for (const auto& [key, value] : early) read_value(program, key, value);
  if (blocks.size() > 1) program.data.logger.add_error("A condition or a loop has no end: text may be missing");
  return has_buses;
}

// Some cases hold ohms and kW. Program lines at their end bring them to the units of the format, or a comment asks for
// it.
constexpr std::string_view converts_ohms = "Ohms to p.u.";
constexpr std::string_view converts_kilowatts = "kW to MW";

/// False when the base voltage or power is unknown.
bool convert_ohms(MatpowerCase& data) {
  if (data.buses.empty()) return false;
  const double S = 1e6 * data.base_mva;
  const double V = 1e3 * data.buses.front().baseKV;
  const double Z = V * V / S;
  if (S == 0.0 || Z == 0.0) return false;
  for (MatpowerBranch& branch : data.branches) {
    branch.r /= Z;
    branch.x /= Z;
  }
  return true;
}

bool convert_kilowatts(MatpowerCase& data) {
  for (MatpowerBus& bus : data.buses) {
    bus.Pd /= 1000.0;
    bus.Qd /= 1000.0;
  }
  return true;
}

/// Where program lines have changed a table, they alone count.
void convert_units(const CaseProgram& program, std::string_view text) {
  MatpowerCase& data = program.data;
  const std::set<std::string, std::less<>>& changed = program.changed_tables;
  if (text.contains(converts_ohms) && (changed.empty() ? convert_ohms(data) : changed.contains("branch"))) {
    data.logger.add_warning("Converted Ohms to p.u.");
  }
  if (text.contains(converts_kilowatts) && (changed.empty() ? convert_kilowatts(data) : changed.contains("bus"))) {
    data.logger.add_warning("Converted kW to MW");
  }
}

}  // namespace

bool parse_matpower_case(MatpowerCase& data, std::string_view text, const std::string& file_name) {
  const std::string code = strip_comments(text, data.logger);
  CaseProgram program{.data = data};
  const bool has_buses = run_statements(program, code);
  convert_units(program, text);
  if (!has_buses) data.logger.add_error("No bus data", file_name);
  return has_buses;
}

bool read_matpower_case(MatpowerCase& data, const std::string& file_name) {
  const std::optional<std::string> text = read_text_file(file_name);
  if (text) return parse_matpower_case(data, *text, file_name);
  data.logger.add_error("Unable to open MATPOWER file", file_name);
  return false;
}

}  // namespace zelk
