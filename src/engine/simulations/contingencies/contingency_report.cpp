#include "engine/simulations/contingencies/contingency_report.hpp"

#include <algorithm>
#include <cmath>
#include <format>
#include <numeric>

namespace zelk {

void ContingencyResultsReport::merge(const ContingencyResultsReport& other) {
  const std::size_t count = other.entries.size();
  for (std::size_t i = 0; i < count; ++i) entries.push_back(other.entries[i]);
}

std::vector<std::int32_t> ContingencyResultsReport::get_index() const {
  std::vector<std::int32_t> index(size());
  std::iota(index.begin(), index.end(), 0);
  return index;
}

const std::vector<std::string>& ContingencyResultsReport::get_headers() {
  static const std::vector<std::string> headers{"Time idx",
                                                "Time",
                                                "Probability cluster",
                                                "Area 1",
                                                "Area 2",
                                                "Monitored",
                                                "Contingency",
                                                "Base rating (MW)",
                                                "Contingency rating (MW)",
                                                "SRAP rating (MW)",
                                                "Base flow (MW)",
                                                "Post-Contingency flow (MW)",
                                                "Post-SRAP flow (MW)",
                                                "Base loading (pu)",
                                                "Post-Contingency loading (pu)",
                                                "Post-SRAP loading (pu)",
                                                "Overload",
                                                "SRAP availability",
                                                "SRAP Power (MW)",
                                                "Solved with SRAP"};
  return headers;
}

// The text table

namespace {

using Row = std::vector<std::string>;

/// Calls f with the name and the value of every column.
template <typename F>
void for_each_column(const ContingencyTableEntry& e, F&& f) {
  f("time_index", e.time_index);
  f("t_prob", e.t_prob);
  f("area_from", e.area_from);
  f("area_to", e.area_to);
  f("base_name", e.base_name);
  f("contingency_name", e.contingency_name);
  f("base_rating", e.base_rating);
  f("contingency_rating", e.contingency_rating);
  f("srap_rating", e.srap_rating);
  f("base_flow", e.base_flow);
  f("post_contingency_flow", e.post_contingency_flow);
  f("post_srap_flow", e.post_srap_flow);
  f("base_loading", e.base_loading);
  f("post_contingency_loading", e.post_contingency_loading);
  f("post_srap_loading", e.post_srap_loading);
  f("msg_ov", e.msg_ov);
  f("msg_srap", e.msg_srap);
  f("srap_power", e.srap_power);
  f("solved_by_srap", e.solved_by_srap);
}

std::string to_cell(std::uint64_t value, int) { return std::to_string(value); }
std::string to_cell(double value, int precision) { return std::format("{:.{}f}", value, precision); }
std::string to_cell(bool value, int) { return value ? "true" : "false"; }
std::string to_cell(const std::complex<double>& x, int) {
  return std::format("{:.6f} {} {:.6f}j", x.real(), x.imag() >= 0.0 ? '+' : '-', std::abs(x.imag()));
}
std::string to_cell(std::string text, int) {
  std::ranges::replace_if(text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  return text;
}

/// Characters of a UTF-8 text.
std::size_t length(const std::string& text) {
  return static_cast<std::size_t>(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

}  // namespace

std::string ContingencyResultsReport::to_string(int precision) const {
  precision = std::max(precision, 0);
  std::vector<Row> rows(1);
  for_each_column({}, [&](const char* name, const auto&) { rows[0].push_back(name); });
  for (const ContingencyTableEntry& entry : entries) {
    Row& row = rows.emplace_back();
    for_each_column(entry, [&](const char*, const auto& value) { row.push_back(to_cell(value, precision)); });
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
      table += " " + row[i] + std::string(widths[i] - length(row[i]) + 1, ' ') + "|";
    }
    table += "\n";
  }
  return table + rule;
}

}  // namespace zelk
