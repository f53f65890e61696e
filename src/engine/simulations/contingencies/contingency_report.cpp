/*
 * Turns the rows of a contingency report into headers and a text table. Both walk the columns that
 * the entry type declares and pass over those without a header, so a new column reaches them
 * without changes here.
 */
#include "engine/simulations/contingencies/contingency_report.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/core/format.hpp"

namespace zelk {

void ContingencyResultsReport::merge(const ContingencyResultsReport& other) {
  // The count is fixed beforehand, since the list grows during the loop when a report is merged
  // with itself. Access by position also survives the moves of a growing vector.
  const std::size_t count = other.entries.size();
  for (std::size_t i = 0; i < count; ++i) entries.push_back(other.entries[i]);
}

std::vector<std::int32_t> ContingencyResultsReport::get_index() const {
  std::vector<std::int32_t> index(size());
  std::iota(index.begin(), index.end(), 0);
  return index;
}

namespace {

/// Calls f with every column that tables show.
template <typename F>
void for_each_shown(F&& f) {
  const auto show = [&](const auto& column) {
    if (column.header) f(column);
  };
  std::apply([&](const auto&... columns) { (show(columns), ...); }, ContingencyTableEntry::columns());
}

}  // namespace

const std::vector<std::string>& ContingencyResultsReport::get_headers() {
  static const std::vector<std::string> headers = [] {
    std::vector<std::string> headers;
    for_each_shown([&](const auto& column) { headers.push_back(column.header); });
    // The time stamp is no field of an entry, so its header is put in second place by hand. The
    // text table has no such column.
    headers.insert(headers.begin() + 1, "Time");
    return headers;
  }();
  return headers;
}

// The text table

namespace {

using Row = std::vector<std::string>;

// The type of a field picks the overload, and the precision matters to real numbers alone.
std::string to_cell(std::uint64_t value, int) { return std::to_string(value); }
std::string to_cell(double value, int precision) { return zelk::format("{:.{}f}", value, precision); }
std::string to_cell(bool value, int) { return value ? "true" : "false"; }
std::string to_cell(const std::complex<double>& x, int) {
  // The sign is written apart from the size: 3 - 4i becomes "3.000000 - 4.000000j".
  return zelk::format("{:.6f} {} {:.6f}j", x.real(), x.imag() >= 0.0 ? '+' : '-', std::abs(x.imag()));
}
std::string to_cell(std::string text, int) {
  // A line break within a cell would tear the row of the table apart.
  std::ranges::replace_if(text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  return text;
}

/// Characters of a UTF-8 text.
std::size_t length(const std::string& text) {
  // Bytes of the form 10xxxxxx continue a character and are not counted, so "é" with its two bytes
  // has length 1.
  return static_cast<std::size_t>(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

}  // namespace

std::string ContingencyResultsReport::to_string(int precision) const {
  precision = std::max(precision, 0);
  std::vector<Row> rows(1);
  for_each_shown([&](const auto& column) { rows[0].push_back(column.name); });
  for (const ContingencyTableEntry& entry : entries) {
    Row& row = rows.emplace_back();
    for_each_shown([&](const auto& column) { row.push_back(to_cell(entry.*column.value, precision)); });
  }

  std::vector<std::size_t> widths(rows[0].size());
  for (const Row& row : rows) {
    for (std::size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], length(row[i]));
  }
  std::string rule = "+";
  for (const std::size_t width : widths) rule += std::string(width + 2, '-') + "+";
  rule += "\n";
  std::string table;
  for (const Row& row : rows) {
    table += rule + "|";
    for (std::size_t i = 0; i < row.size(); ++i) {
      // With a width of 5, a text of 3 characters gets one space before and three after it: 7 in
      // all, as many as the dashes of the rule.
      table += " " + row[i] + std::string(widths[i] - length(row[i]) + 1, ' ') + "|";
    }
    table += "\n";
  }
  return table + rule;
}

}  // namespace zelk
