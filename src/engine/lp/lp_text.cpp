/*
 * Writes expressions, rows and whole models as text in the LP format. lp_text first settles the
 * names of all columns and rows, then writes objective, rows, bounds and integers in that order,
 * with terms_text for the sums and add_line for breaking long lines. Numbers are written short
 * where that reads back as the same value, and longer otherwise. An extra column fixed at 1 is
 * declared among the bounds only if the objective or a row has used it.
 */
#include "engine/lp/lp_text.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/lp/lp_names.hpp"
#include "engine/lp/model.hpp"

namespace zelk {
namespace {

constexpr std::size_t longest_line = 500;

bool reads_as(const std::string& text, double value) {
  double read = 0.0;
  std::from_chars(text.data(), text.data() + text.size(), read);
  // The comparison is exact, so that 0.5 passes as 0.500000, but a third does not pass as
  // 0.333333.
  return read == value;
}

/// Six decimals, or as many digits as the number needs.
std::string number_text(double value) {
  std::string text = zelk::format("{:f}", value);
  return reads_as(text, value) ? text : zelk::format("{}", value);
}

/// Six digits, or as many as the number needs.
std::string bound_text(double value) {
  // Unlike six decimals, this keeps large bounds short: 1e20 is written as 1e+20.
  std::string text = zelk::format("{:g}", value);
  return reads_as(text, value) ? text : zelk::format("{}", value);
}

std::string term_text(double coefficient, std::string_view name, bool is_first) {
  const char* const separator = is_first ? " " : " + ";
  if (std::abs(coefficient - 1.0) < 1e-8) return zelk::format("{}{}", separator, name);
  if (std::abs(coefficient + 1.0) < 1e-8) return zelk::format(" - {}", name);
  // A negative number brings its own sign, so it gets no plus: 2 gives " + 2.000000 x" after
  // another term, -2 gives " -2.000000 x". signbit also catches -0.0, which a comparison with 0
  // would not.
  return zelk::format("{}{} {}", std::signbit(coefficient) ? " " : separator, number_text(coefficient), name);
}

/// Breaks at blanks, since readers refuse long lines.
void add_line(std::string& text, std::string_view line) {
  while (line.size() > longest_line) {
    // The blank found is at most at position 500, so the piece before it keeps to the limit. It
    // stays at the front of the rest, which therefore begins with a blank.
    const std::size_t blank = line.rfind(' ', longest_line);
    // A blank at 0 is the one left from the last break: cutting there would remove nothing and
    // loop forever. A word that is too long stays whole.
    if (blank == 0 || blank == line.npos) break;
    text.append(line.substr(0, blank)).append("\n");
    line.remove_prefix(blank);
  }
  text.append(line).append("\n");
}

/// Names for the format, and one more for a column that is always 1: it carries the constant cost, and the rows without
/// terms.
struct Names {
  std::vector<std::string> columns;
  std::vector<std::string> rows;

  explicit Names(const LpModel& model) {
    std::vector<std::string_view> stored = stored_names(model.vars());
    // Must stay last, as lp_text finds it with back(). If one of two columns is already called
    // constant, that one keeps its name and this becomes constant_2.
    stored.push_back("constant");
    columns = sound_lp_names(stored);
    stored.clear();
    for (const LpCstPtr& constraint : model.constraints()) stored.push_back(constraint->name);
    // Rows are named apart from columns, so a row and a column may share a name.
    rows = sound_lp_names(stored);
  }
};

}  // namespace

std::vector<std::string_view> stored_names(const std::vector<LpVarPtr>& vars) {
  std::vector<std::string_view> names;
  names.reserve(vars.size());
  for (const LpVarPtr& var : vars) {
    if (!var) throw std::invalid_argument("LpExp::toString: there is no variable");
    // The views point into the variables, which must outlive them and keep their names meanwhile.
    names.push_back(var->name);
  }
  return names;
}

std::string terms_text(const LpExp& expression, const std::vector<std::string_view>& names, bool sorted) {
  std::vector<std::pair<std::string_view, double>> terms;
  terms.reserve(expression.coefficients.size());
  for (const auto& [column, coefficient] : expression.coefficients) {
    if (column >= names.size()) {
      // Shown as signed, so that a column made from an idx of -1 appears as -1.
      throw std::out_of_range(zelk::format("LpExp::toString: there is no column {}, only {} columns",
                                           static_cast<std::int64_t>(column), names.size()));
    }
    terms.emplace_back(names[column], coefficient);
  }
  // By name, then by coefficient where names are equal, so the text does not depend on the order
  // in the map.
  if (sorted) std::ranges::sort(terms);
  std::string text;
  for (const auto& [name, coefficient] : terms) text += term_text(coefficient, name, text.empty());
  return text;
}

std::string row_text(const LpCst& constraint, std::string_view name, const std::string& terms) {
  const char* const sign = constraint.sense == LpConstraintType::LEQ   ? "<="
                           : constraint.sense == LpConstraintType::GEQ ? ">="
                                                                       : "=";
  return zelk::format("{}{}{} {} {}", name, name.empty() ? "" : ": ", terms, sign, number_text(constraint.val_total()));
}

std::string lp_header(const LpModel& model) {
  std::string name = model.name;
  // A line break or a backslash in the name could end the comment early and leave the rest to be
  // read as part of the model.
  std::ranges::replace_if(name, [](char c) { return c == '\n' || c == '\r' || c == '\\'; }, ' ');
  return zelk::format("\\* {} made with ZELK *\\ \n\n", name);
}

std::string lp_text(const LpModel& model) {
  const Names names(model);
  const std::vector<std::string_view> columns(names.columns.begin(), names.columns.end());
  const std::string_view constant = columns.back();
  bool needs_constant = model.objective().offset != 0.0;

  std::string text = model.sense() == LpSense::MAXIMIZE ? "Maximize\n" : "Minimize\n";
  std::string objective = " obj:" + terms_text(model.objective(), columns, true);
  // An offset of 5 beside a cost of 2 x gives " obj: 2.000000 x + 5.000000 constant".
  if (needs_constant)
    objective += term_text(model.objective().offset, constant, model.objective().coefficients.empty());
  add_line(text, objective);

  text += "Subject To\n";
  for (const LpCstPtr& row : model.constraints()) {
    std::string terms = terms_text(row->expr, columns, true);
    // A row needs at least one term to be written. With 0 times the constant column it keeps its
    // meaning: 0 >= 5 still can't be met.
    if (terms.empty()) {
      terms = term_text(0.0, constant, true);
      needs_constant = true;
    }
    // Takes idx as the position of the row in the model, since the names were made in that order.
    add_line(text, " " + row_text(*row, names.rows[row->idx], terms));
  }

  text += "Bounds\n";
  std::string integers;
  for (std::size_t i = 0; i < model.vars().size(); ++i) {
    const LpVar& var = *model.vars()[i];
    // Written for each column, even where nothing limits it, because the format otherwise assumes
    // a lower bound of 0.
    text += zelk::format(" {} <= {} <= {}\n", bound_text(var.lb), columns[i], bound_text(var.ub));
    if (var.is_int) integers += zelk::format(" {}\n", columns[i]);
  }
  // Has to come after the rows, as one of them may have been the first to need the column.
  if (needs_constant) text += zelk::format(" 1 <= {} <= 1\n", constant);
  if (!integers.empty()) text += "General\n" + integers;
  return text + "End\n";
}

}  // namespace zelk
