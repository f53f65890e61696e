#include "engine/io/psse/sections.hpp"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/io/text.hpp"

namespace zelk {

namespace {

/// Position of the first such character outside quotes, else the length of the text.
std::size_t find_unquoted(std::string_view text, char wanted) {
  char quote = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (quote != 0) {
      if (c == quote) quote = 0;
    } else if (c == wanted) {
      return i;
    } else if (c == '\'' || c == '"') {
      quote = c;
    }
  }
  return text.size();
}

std::string lower_case(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return lower;
}

void remove_all(std::string& text, std::string_view part) {
  for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part, at)) text.erase(at, part.size());
}

/// Cuts a file into its groups, line by line.
class Splitter {
 public:
  explicit Splitter(Logger& logger) : logger_(logger) {}

  RawSections split(std::string_view text) {
    while (!text.empty()) add_line(take_until(text, "\n"));
    if (!ended_ && sections_.contains(section_)) {
      logger_.add_warning("The file ends within a record group", section_);
    }
    return std::move(sections_);
  }

 private:
  void add_line(std::string_view line) {
    if (line.starts_with('@')) return;  // column titles
    line = trim(line);
    if (header_lines_ == 0 && line.empty()) return;
    if (header_lines_ < header_names.size()) {
      sections_[header_names[header_lines_++]] = {line};
    } else if (!line.empty()) {
      add_record(line);
    }
  }

  void add_record(std::string_view line) {
    if (line.front() == '0' && trim(strip_comment(line)) == "0") {
      end_group(line);
      return;
    }
    if (line == "Q") {
      ended_ = true;
      return;
    }
    if (line.front() >= 'A' && line.front() <= 'z') {
      const std::string_view keyword = trim(line.substr(0, line.find(',')));
      const std::string key = lower_case(keyword);
      if (key == "vsreg") return;
      if (std::ranges::contains(system_wide_keywords, key)) section_ = "system-wide";
      if (line.starts_with("program")) section_ = "program";
    }
    if (nameless_end_) {
      logger_.add_error("Records follow the end of a group, and nothing names theirs", section_);
      nameless_end_ = false;
    }
    ended_ = false;
    sections_[section_].push_back(line);
  }

  /// The comment of a closing line names the next group: "0 / END OF BUS DATA, BEGIN LOAD DATA". In some files it only
  /// names the one that it closes: "0 / END OF BUS CARDS".
  void end_group(std::string_view line) {
    ended_ = true;
    const std::string comment = lower_case(line.substr(1, 1000));  // each record will look for its group by name
    if (const std::size_t cards = comment.find(" cards"), end = comment.find("end of "); cards < comment.size()) {
      if (end < cards) name_group(comment.substr(end + 7, cards - end - 7));
      return;
    }
    const std::size_t begin = comment.find(", begin");
    std::string next = begin == std::string::npos ? "" : comment.substr(begin + 1);
    remove_all(next, "begin");
    remove_all(next, "data");
    next = clean_text(trim(next));
    if (section_ == "substation" && (next.empty() || next.starts_with("substation"))) {
      sections_[section_].push_back("0");  // one of the blocks within a substation
    } else if (!next.empty()) {
      section_ = next;
      sections_[section_];
      nameless_end_ = false;
    } else {
      nameless_end_ = true;
    }
  }

  /// Gives the records of the current group a name, and those that follow one for the time being.
  void name_group(const std::string& name) {
    const std::vector<std::string_view> records = std::exchange(sections_[section_], {});
    std::vector<std::string_view>& group = sections_[clean_text(name)];
    group.insert(group.end(), records.begin(), records.end());
    section_ = "category_" + std::to_string(++categories_);
  }

  static constexpr std::array<const char*, 3> header_names{"info", "comment", "comment2"};
  static constexpr std::array<std::string_view, 7> system_wide_keywords{"general", "gauss",  "newton", "adjust",
                                                                        "tysl",    "solver", "rating"};

  Logger& logger_;
  RawSections sections_;
  std::string section_ = "bus";
  std::size_t header_lines_ = 0;
  std::size_t categories_ = 0;
  bool ended_ = false;         // the last group is complete
  bool nameless_end_ = false;  // and its end names no other
};

}  // namespace

RawSections split_raw_text(std::string_view text, Logger& logger) { return Splitter(logger).split(text); }

std::string_view strip_comment(std::string_view line) { return line.substr(0, find_unquoted(line, '/')); }

std::string_view take_token(std::string_view& line) {
  const std::size_t end = find_unquoted(line, ',');
  const std::string_view token = line.substr(0, end);
  line.remove_prefix(std::min(end + 1, line.size()));
  return token;
}

}  // namespace zelk
