/*
 * Carries out the assignments of a case file on tables that a MatpowerCase holds. assign works out
 * the right side in full, then keeps it as a variable or writes it through pointers into the
 * records. The parser looks names up through the function that names returns, so later statements
 * see what earlier ones stored. Refusals are exceptions derived from std::logic_error, which
 * assign hands to leave_out. Reads and writes draw on one budget for the whole program.
 */
#include "engine/io/matpower/case_program.hpp"

#include <numeric>
#include <span>
#include <stdexcept>
#include <variant>

namespace zelk {

namespace {

struct ColumnName {
  std::string_view name;
  // Counted from 1, as positions expects its indices.
  int column;
};

/// As the functions idx_bus, idx_gen and idx_brch name them.
constexpr ColumnName column_names[] = {
    {"BUS_I", 1},      {"BUS_TYPE", 2}, {"PD", 3},      {"QD", 4},        {"GS", 5},       {"BS", 6},
    {"BUS_AREA", 7},   {"VM", 8},       {"VA", 9},      {"BASE_KV", 10},  {"ZONE", 11},    {"VMAX", 12},
    {"VMIN", 13},      {"LAM_P", 14},   {"LAM_Q", 15},  {"MU_VMAX", 16},  {"MU_VMIN", 17}, {"GEN_BUS", 1},
    {"PG", 2},         {"QG", 3},       {"QMAX", 4},    {"QMIN", 5},      {"VG", 6},       {"MBASE", 7},
    {"GEN_STATUS", 8}, {"PMAX", 9},     {"PMIN", 10},   {"PC1", 11},      {"PC2", 12},     {"QC1MIN", 13},
    {"QC1MAX", 14},    {"QC2MIN", 15},  {"QC2MAX", 16}, {"RAMP_AGC", 17}, {"RAMP_10", 18}, {"RAMP_30", 19},
    {"RAMP_Q", 20},    {"APF", 21},     {"F_BUS", 1},   {"T_BUS", 2},     {"BR_R", 3},     {"BR_X", 4},
    {"BR_B", 5},       {"RATE_A", 6},   {"RATE_B", 7},  {"RATE_C", 8},    {"TAP", 9},      {"SHIFT", 10},
    {"BR_STATUS", 11}, {"ANGMIN", 12},  {"ANGMAX", 13}, {"PF", 14},       {"QF", 15},      {"PT", 16},
    {"QT", 17}};

arma::mat scalar(double value) { return arma::mat(1, 1, arma::fill::value(value)); }

/// The positions that an index names among n elements. One without elements names them all.
arma::uvec positions(const arma::mat& index, std::size_t n) {
  arma::uvec result(index.is_empty() ? n : index.n_elem);
  if (index.is_empty()) std::iota(result.begin(), result.end(), 0);
  for (arma::uword i = 0; i < index.n_elem; ++i) {
    // Negated so that NaN is refused too. Indices count from 1 and the result from 0: among 3
    // elements, index 3 gives 2 and index 4 throws.
    if (!(index(i) >= 1.0 && index(i) <= static_cast<double>(n))) throw std::out_of_range("no such element");
    result(i) = static_cast<arma::uword>(index(i)) - 1;
  }
  return result;
}

/// Elements of a table, column by column.
struct Elements {
  arma::uword n_rows = 0;
  arma::uword n_columns = 0;
  // Pointers into the records, in Armadillo's order of elements: with 3 rows, number 4 is row 1 of
  // column 1, all counted from 0.
  std::vector<std::variant<double*, std::int32_t*>> fields;
};

// Compares before it subtracts, because the unsigned budget would wrap around below zero.
void spend(CaseProgram& program, std::size_t elements) {
  if (elements > program.budget) throw std::length_error("the file computes too much");
  program.budget -= elements;
}

Elements find_elements(CaseProgram& program, std::string_view table, const std::vector<arma::mat>& indices) {
  if (indices.size() != 2) throw std::invalid_argument("rows and columns are missing");
  Elements elements;
  const bool is_read = use_table(program.data, table, [&]<typename Record>(std::vector<Record>& records) {
    constexpr std::span fields = Record::fields;
    const arma::uvec rows = positions(indices[0], records.size());
    const arma::uvec columns = positions(indices[1], fields.size());
    // Paid before memory is reserved. A statement that reads and writes 2 columns of 1000 branches
    // spends 4000 here.
    spend(program, rows.n_elem * columns.n_elem);
    elements = {.n_rows = rows.n_elem, .n_columns = columns.n_elem};
    elements.fields.reserve(rows.n_elem * columns.n_elem);
    // Columns must be the outer loop, or values_of and set_values would mix up the elements.
    for (const arma::uword column : columns) {
      for (const arma::uword row : rows) {
        // real points to a pointer to member, so one star reads that pointer and ".*" applies it
        // to the record.
        if (const auto* real = std::get_if<double Record::*>(&fields[column])) {
          elements.fields.emplace_back(&(records[row].**real));
        } else if (const auto* integer = std::get_if<std::int32_t Record::*>(&fields[column])) {
          elements.fields.emplace_back(&(records[row].**integer));
        }
      }
    }
  });
  if (!is_read) throw std::invalid_argument("the table is not read");
  return elements;
}

arma::mat values_of(const Elements& elements) {
  arma::mat values(elements.n_rows, elements.n_columns);
  for (arma::uword i = 0; i < values.n_elem; ++i) {
    values(i) = std::visit([](const auto* field) { return static_cast<double>(*field); }, elements.fields[i]);
  }
  return values;
}

void set_values(const Elements& elements, const arma::mat& values) {
  // Checked before the first write, so a wrong size changes no field. A single value goes to all
  // the elements.
  const bool fits = values.n_rows == elements.n_rows && values.n_cols == elements.n_columns;
  if (values.n_elem != 1 && !fits) throw std::invalid_argument("the sizes differ");
  for (std::size_t i = 0; i < elements.fields.size(); ++i) {
    const double value = values(values.n_elem == 1 ? 0 : i);
    if (double* const* real = std::get_if<double*>(&elements.fields[i])) {
      **real = value;
    } else {
      *std::get<std::int32_t*>(elements.fields[i]) = to_integer(value);
    }
  }
}

}  // namespace

NamedValues CaseProgram::names() {
  // Holds this, so the function must not outlive the program it came from.
  return [this](std::string_view name, const std::vector<arma::mat>& indices) {
    // Variables come first, so a file can give a column's name a value of its own.
    if (const auto variable = variables.find(name); variable != variables.end()) {
      const arma::mat& value = variable->second;
      // Paid in full even if the indices pick a single element.
      spend(*this, value.n_elem);
      if (indices.empty()) return value;
      // One index counts through the matrix column by column. The explicit arma::mat is needed as
      // the returns of a lambda must agree in type, and elem gives an expression type.
      if (indices.size() == 1) return arma::mat(value.elem(positions(indices[0], value.n_elem)));
      const arma::uvec rows = positions(indices[0], value.n_rows);
      const arma::uvec columns = positions(indices[1], value.n_cols);
      spend(*this, rows.n_elem * columns.n_elem);
      return arma::mat(value.submat(rows, columns));
    }
    for (const ColumnName& column : column_names) {
      if (column.name == name && indices.empty()) return scalar(column.column);
    }
    if (name == "mpc.baseMVA") return scalar(data.base_mva);
    if (!name.starts_with("mpc.")) throw std::invalid_argument("unknown: " + clean_text(name));
    return values_of(find_elements(*this, name.substr(4), indices));
  };
}

// The target must come without blanks around it, since a difference between name and target is
// taken as a sign of brackets.
void CaseProgram::assign(std::string_view target, std::string_view expression) {
  const std::string_view name = trim(target.substr(0, target.find('(')));
  const bool changes_case = name.starts_with("mpc");
  try {
    const arma::mat value = take_expression(expression, names());
    // Text left over, such as the 2 of "1 2", refuses the statement before anything is stored.
    if (!trim(expression).empty()) throw std::invalid_argument("not understood: " + clean_text(trim(expression)));
    if (name == target && !changes_case) {
      variables.insert_or_assign(std::string(name), value);
      return;
    }
    // Refuses "mpc.baseMVA = 10" for lack of brackets, and "x(2) = 5" because x is no table.
    if (name == target || !name.starts_with("mpc.")) throw std::invalid_argument("no elements of a table");
    std::string_view indices = target.substr(target.find('('));
    // The value is complete by now, so a statement that reads the elements it writes works with
    // the old numbers throughout.
    set_values(find_elements(*this, name.substr(4), take_indices(indices, names())), value);
    // Reached after a successful write, so a refused statement doesn't mark its table.
    changed_tables.emplace(name.substr(4));
    data.logger.add_info("Carried out as the file says", clean_text(target));
  } catch (const std::logic_error& error) {
    leave_out(target, error.what());
  }
}

// For a plain variable nothing is logged here. If "x = foo" is left out, a later "mpc.bus(1, PD) =
// x" fails with "unknown: x" and is logged instead.
void CaseProgram::leave_out(std::string_view target, std::string reason) {
  const std::string_view name = trim(target.substr(0, target.find('(')));
  if (name.starts_with("mpc")) {
    data.logger.add_error("The statement is not carried out", clean_text(target), std::move(reason));
  }
  variables.erase(std::string(name));  // an old value would be wrong; nobody misses one that nothing uses
}

}  // namespace zelk
