#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <span>
#include <stdexcept>

#include "engine/core/notes.hpp"
#include "engine/io/matpower/case.hpp"
#include "engine/io/text.hpp"

// A case file is a program that fills the struct "mpc". It is not run: the text is cut at every "mpc.", and each piece
// is taken for one assignment of a number, a table or a list of names.

namespace zelk {

namespace {

/// The columns of a table in their order, and the row widths that the format knows: of a row, as many columns are read
/// as the widest of them that fits.
template <typename Record>
struct Columns;

template <>
struct Columns<MatpowerArea> {
  using R = MatpowerArea;
  static constexpr Field<R> fields[] = {&R::area, &R::price_ref_bus};
  static constexpr std::size_t widths[] = {1, 2};
};

template <>
struct Columns<MatpowerBus> {
  using R = MatpowerBus;
  static constexpr Field<R> fields[] = {&R::bus_i, &R::type,  &R::Pd,    &R::Qd,      &R::Gs,      &R::Bs,
                                        &R::area,  &R::Vm,    &R::Va,    &R::baseKV,  &R::zone,    &R::Vmax,
                                        &R::Vmin,  &R::lam_p, &R::lam_q, &R::mu_vmax, &R::mu_vmin, &R::xpos,
                                        &R::ypos,  &R::ext19, &R::ext20, &R::ext21};
  static constexpr std::size_t widths[] = {13, 17, 19, 22};
};

template <>
struct Columns<MatpowerGenerator> {
  using R = MatpowerGenerator;
  static constexpr Field<R> fields[] = {
      &R::bus,     &R::Pg,     &R::Qg,  &R::Qmax,    &R::Qmin,    &R::Vg,      &R::mBase,   &R::status,   &R::Pmax,
      &R::Pmin,    &R::Pc1,    &R::Pc2, &R::Qc1min,  &R::Qc1max,  &R::Qc2min,  &R::Qc2max,  &R::ramp_agc, &R::ramp_10,
      &R::ramp_30, &R::ramp_q, &R::apf, &R::mu_pmax, &R::mu_pmin, &R::mu_qmax, &R::mu_qmin, &R::ext25,    &R::ext26};
  static constexpr std::size_t widths[] = {10, 21, 25, 27};
};

template <>
struct Columns<MatpowerBranch> {
  using R = MatpowerBranch;
  static constexpr Field<R> fields[] = {&R::f_bus,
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
  static constexpr std::size_t widths[] = {13, 21, 37};
};

template <>
struct Columns<MatpowerDcBus> {
  using R = MatpowerDcBus;
  static constexpr Field<R> fields[] = {&R::busdc_i,  &R::grid,   &R::Pdc,    &R::Vdc,
                                        &R::basekVdc, &R::Vdcmax, &R::Vdcmin, &R::Cdc};
  static constexpr std::size_t widths[] = {8};
};

template <>
struct Columns<MatpowerConverter> {
  using R = MatpowerConverter;
  static constexpr Field<R> fields[] = {
      &R::busdc_i, &R::busac_i, &R::type_dc, &R::type_ac,     &R::P_g,      &R::Q_g,   &R::islcc,
      &R::Vtar,    &R::rtf,     &R::xtf,     &R::transformer, &R::tm,       &R::bf,    &R::filter,
      &R::rc,      &R::xc,      &R::reactor, &R::basekVac,    &R::Vmmax,    &R::Vmmin, &R::Imax,
      &R::status,  &R::LossA,   &R::LossB,   &R::LossCrec,    &R::LossCinv, &R::droop, &R::Pdcset,
      &R::Vdcset,  &R::dVdcset, &R::Pacmax,  &R::Pacmin,      &R::Qacmax,   &R::Qacmin};
  static constexpr std::size_t widths[] = {34};
};

template <>
struct Columns<MatpowerDcBranch> {
  using R = MatpowerDcBranch;
  static constexpr Field<R> fields[] = {&R::fbusdc, &R::tbusdc, &R::r,     &R::l,     &R::c,
                                        &R::rateA,  &R::rateB,  &R::rateC, &R::status};
  static constexpr std::size_t widths[] = {9};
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
    bool quoted = false;
    bool continued = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
      if (line[i] == '\'') quoted = !quoted;
      if (quoted) {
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
  bool quoted = false;
  for (std::size_t i = begin + 1; i < text.size(); ++i) {
    if (text[i] == '\'') quoted = !quoted;
    if (text[i] == '\n') quoted = false;
    if (!quoted && text[i] == close) return text.substr(begin + 1, i - begin - 1);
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

/// Takes the numbers of a text. The row ends at the first thing that is none.
void parse_row(Row& row, std::string_view text, Logger& logger) {
  const auto is_blank = [](char c) { return is_space(c) || c == ','; };
  row.cells.clear();
  while (true) {
    while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
    if (text.empty()) return;
    const std::string_view cell = text;
    const std::optional<double> value = take_number(text);
    if (!value || (!text.empty() && !is_blank(text.front()))) {
      logger.add_error("Not a number: the row ends here", row.name(),
                       clean_text({cell.begin(), std::ranges::find_if(cell, is_blank)}));
      return;
    }
    row.cells.push_back(*value);
  }
}

/// Hands out the rows of a table. They end at semicolons and at line ends; those without a number are none.
void parse_matrix_block(std::string_view block, const std::string& key, Logger& logger,
                        const std::function<void(const Row&)>& use) {
  Row row{.table = key};
  while (!block.empty()) {
    const std::size_t end = block.find_first_of(";\n");
    parse_row(row, block.substr(0, end), logger);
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
    if (block[i] == '\'') {
      for (++i; i < block.size() && block[i] != '\n'; ++i) {
        if (block[i] == '\'' && !block.substr(i + 1).starts_with('\'')) break;
        if (block[i] == '\'') ++i;  // a doubled quote is one within the text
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
  constexpr std::span fields = Columns<Record>::fields;
  constexpr std::span widths = Columns<Record>::widths;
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
void append_records(std::vector<Record>& records, std::string_view block, const std::string& key, Logger& logger) {
  // No row is shorter than a digit and a blank a column. Room that stays unused costs nothing.
  records.reserve(records.size() + block.size() / (2 * Columns<Record>::widths[0]) + 1);
  parse_matrix_block(block, key, logger, [&](const Row& row) { append_record(records, row, logger); });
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

double parse_base_mva(std::string_view text, double current, Logger& logger) {
  text = trim(text.substr(0, text.find_first_of(";\n")));
  if (text.empty()) return current;
  const std::optional<double> value = take_number(text);
  if (!value) throw Noted(std::invalid_argument("stod"), "mpc.baseMVA is no number: " + clean_text(text));
  if (std::abs(*value) == std::numeric_limits<double>::max()) throw std::out_of_range("stod");
  if (!text.empty()) logger.add_error("Not a number: read up to here", "baseMVA", clean_text(text));
  return *value;
}

/// Takes over one assignment. True when it held the bus table.
bool read_assignment(MatpowerCase& data, const std::string& key, std::string_view value) {
  Logger& logger = data.logger;
  const auto append = [&](auto& records) {
    append_records(records, text_in_brackets(value, '[', ']', key, logger), key, logger);
  };
  if (key == "baseMVA") {
    data.base_mva = parse_base_mva(value, data.base_mva, logger);
  } else if (key == "areas") {
    append(data.areas);
  } else if (key == "bus") {
    append(data.buses);
    return true;
  } else if (key == "bus_name") {
    const std::vector<std::string> names = parse_cell_texts(text_in_brackets(value, '{', '}', key, logger));
    for (std::size_t i = 0; i < std::min(names.size(), data.buses.size()); ++i) {
      if (!names[i].empty()) data.buses[i].name = names[i];
    }
  } else if (key == "gen") {
    append(data.generators);
  } else if (key == "gencost") {
    // Rows beyond the generators hold the costs of reactive power.
    parse_matrix_block(text_in_brackets(value, '[', ']', key, logger), key, logger, [&](const Row& row) {
      if (row.number <= data.generators.size()) apply_cost(data.generators[row.number - 1], row, logger);
    });
  } else if (key == "branch") {
    append(data.branches);
  } else if (key == "dcbus" || key == "busdc") {
    append(data.dc_buses);
  } else if (key == "dcconv" || key == "convdc") {
    append(data.converters);
  } else if (key == "dcbranch" || key == "branchdc") {
    append(data.dc_branches);
  } else if (key == "dcline") {
    logger.add_warning("The table of DC lines is not read", key);
  }
  return false;
}

// Some cases end in program lines that bring ohms and kW to the units of the format. Their comments tell which.
constexpr std::string_view converts_ohms = "Ohms to p.u.";
constexpr std::string_view converts_kilowatts = "kW to MW";

void convert_units(MatpowerCase& data, std::string_view text) {
  if (text.contains(converts_ohms) && !data.buses.empty()) {
    const double S = 1e6 * data.base_mva;
    const double V = 1e3 * data.buses.front().baseKV;
    const double Z = V * V / S;
    if (S != 0.0 && Z != 0.0) {
      for (MatpowerBranch& branch : data.branches) {
        branch.r /= Z;
        branch.x /= Z;
      }
      data.logger.add_warning("Converted Ohms to p.u.");
    }
  }
  if (text.contains(converts_kilowatts)) {
    for (MatpowerBus& bus : data.buses) {
      bus.Pd /= 1000.0;
      bus.Qd /= 1000.0;
    }
    data.logger.add_warning("Converted kW to MW");
  }
}

}  // namespace

bool parse_matpower_case(MatpowerCase& data, std::string_view text, const std::string& file_name) {
  const std::string code = strip_comments(text, data.logger);
  const bool converts_units = text.contains(converts_ohms) || text.contains(converts_kilowatts);
  bool has_buses = false;
  for (std::string_view rest = code; !rest.empty();) {
    std::string_view value = take_until(rest, "mpc.");
    if (!value.contains('=')) continue;
    const std::string key(trim(take_until(value, "=")));
    has_buses |= read_assignment(data, key, value);
    if (key.contains('(') && !key.contains('\n') && !converts_units) {
      data.logger.add_warning("A change of single values is not carried out", clean_text(key));
    }
  }
  convert_units(data, text);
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
