#include "engine/io/psse/sections.hpp"

#include <algorithm>
#include <utility>

#include "engine/core/text.hpp"
#include "engine/io/text.hpp"

namespace zelk {

namespace {

struct Group {
  std::string_view name;
  int first_version = 29;
  int last_version = 36;
};

/// In the order of the file.
constexpr Group groups[] = {{"system-wide"},
                            {"bus"},
                            {"load"},
                            {"fixed shunt", 31},
                            {"voltage droop control", 36},
                            {"generator"},
                            {"switching device rating set", 36},
                            {"branch"},
                            {"system switching device", 34},
                            {"transformer"},
                            {"area"},
                            {"two-terminal dc line"},
                            {"vsc dc line"},
                            {"switched shunt", 29, 30},
                            {"impedance correction table"},
                            {"multi-terminal dc line"},
                            {"multi-section line"},
                            {"zone"},
                            {"inter-area transfer"},
                            {"owner"},
                            {"facts device"},
                            {"switched shunt", 31},
                            {"gne device", 32},
                            {"induction machine", 33},
                            {"substation", 34}};

/// Programs that write these files have titles of their own: (essence of the title, group).
constexpr std::pair<std::string_view, std::string_view> other_titles[] = {
    {"fixed bus shunt", "fixed shunt"},
    {"unit", "generator"},
    {"nontransformer branch", "branch"},
    {"non transformer branch", "branch"},
    {"transformer adjustment", "impedance correction table"},
    {"transformer impedance correction", "impedance correction table"},
    {"area interchange", "area"},
    {"2 terminal dc", "two-terminal dc line"},
    {"voltage source converter", "vsc dc line"},
    {"vsc", "vsc dc line"},
    {"interarea transfer", "inter-area transfer"},
    {"facts control", "facts device"}};

/// The words of a title without those that some programs add and others leave out.
std::string essence(std::string_view title) {
  constexpr std::string_view fillers[] = {"cards", "line",     "lines", "device", "devices",
                                          "group", "grouping", "table", "tables"};
  std::string words;
  while (!title.empty()) {
    const std::size_t end = std::min(title.find_first_of(" \t-"), title.size());
    const std::string_view word = title.substr(0, end);
    title.remove_prefix(std::min(end + 1, title.size()));
    if (word.empty() || std::ranges::contains(fillers, word)) continue;
    words.append(words.empty() ? "" : " ").append(word);
  }
  return words;
}

/// The title that follows a word of a closing line: "load" follows "begin" in "end of bus data, begin load data".
std::string title_behind(std::string_view comment, std::string_view word) {
  const std::size_t at = comment.find(word);
  if (at == std::string_view::npos) return "";
  comment.remove_prefix(at + word.size());
  const std::size_t end = std::min({comment.find(','), comment.find(" begin"), comment.find(" data")});
  return clean_text(trim(comment.substr(0, end)));
}

/// Position of the quote that ends the field which another one begins, else the length of the text. Names may hold
/// quotes of their own: 'ST JOHN'S'.
std::size_t find_closing_quote(std::string_view text, std::size_t begin) {
  for (std::size_t i = begin + 1; i < text.size(); ++i) {
    if (text[i] != text[begin]) continue;
    const std::string_view rest = trim_front(text.substr(i + 1));
    if (rest.empty() || rest.front() == ',' || rest.front() == '/') return i;
  }
  return text.size();
}

/// Position of the first such character outside quotes, else the length of the text.
std::size_t find_unquoted(std::string_view text, char wanted) {
  bool begins = true;  // a field
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == wanted) return i;
    if (begins && (c == '\'' || c == '"')) i = find_closing_quote(text, i);
    begins = c == ',' || (begins && is_space(c));
  }
  return text.size();
}

/// Cuts a file into its groups, line by line.
class Splitter {
 public:
  Splitter(int version, Logger& logger) : version_(version), logger_(logger) {
    for (const Group& group : groups) {
      if (version >= group.first_version && version <= group.last_version) order_.push_back(group.name);
    }
  }

  RawSections split(std::string_view text) {
    while (!text.empty()) {
      const std::string_view line = take_until(text, "\n");
      if (!line.starts_with('@')) add_line(trim(line));  // else column titles
    }
    if (!ended_ && !lines_.empty()) {
      logger_.add_warning("The file ends within a record group", group_.empty() ? title_ : std::string(group_));
    } else if (!quits_ && lines_.empty() && !title_.empty()) {
      logger_.add_warning("The file ends where it announces a record group", title_);
    }
    close_group();
    place_unnamed_groups();
    return std::move(sections_);
  }

 private:
  void add_line(std::string_view line) {
    if (line.empty()) return;
    if (line.front() == '0' && trim(strip_comment(line)) == "0") {
      end_group(lower_case(line.substr(1, 1000)));  // a longer comment is none
      return;
    }
    ended_ = quits_ = line.front() == 'Q' && trim(strip_comment(line)) == "Q";
    if (quits_) return;
    if (sections_.empty() && unnamed_.empty() && lines_.empty() && is_system_wide(line)) name_group("system-wide");
    lines_.push_back(line);
  }

  /// Such lines may stand in front of the buses.
  bool is_system_wide(std::string_view line) const {
    constexpr std::string_view keywords[] = {"general", "gauss",  "newton", "adjust",
                                             "tysl",    "solver", "rating", "vsreg"};
    if (line.front() < 'A') return false;
    return line.starts_with("program") ||
           std::ranges::contains(keywords, lower_case(trim(line.substr(0, line.find(',')))));
  }

  void end_group(const std::string& comment) {
    ended_ = true;
    const std::string next = title_behind(comment, "begin");
    // Some files name a group only when it ends: "0 / end of bus cards".
    if (const std::string_view name = find_group(title_behind(comment, "end of")); !is_named_ && !name.empty()) {
      name_group(name);
    }
    if (group_ == "substation" && (next.empty() || next.starts_with("substation"))) {
      lines_.push_back("0");  // one of the blocks within a substation
      return;
    }
    close_group();
    title_ = next;
    const std::string_view name = find_group(next);
    group_ = name.empty() ? group_behind(group_) : name;
    is_named_ = !name.empty();
  }

  void name_group(std::string_view name) {
    group_ = name;
    is_named_ = true;
  }

  void close_group() {
    if (is_named_) {
      add_records(std::string(group_), lines_);
    } else if (!lines_.empty()) {
      unnamed_.push_back({group_, title_, std::move(lines_)});
    }
    lines_.clear();
  }

  void add_records(const std::string& group, const std::vector<std::string_view>& lines) {
    std::vector<std::string_view>& records = sections_[group];
    records.insert(records.end(), lines.begin(), lines.end());
  }

  /// Empty for a title that nobody knows.
  std::string_view find_group(std::string_view title) const {
    const std::string words = essence(title);
    if (words.empty()) return {};
    if (words == "shunt") return version_ < 31 ? "switched shunt" : "fixed shunt";
    for (const Group& group : groups) {
      if (essence(group.name) == words) return group.name;
    }
    for (const auto& [other, group] : other_titles) {
      if (other == words) return group;
    }
    return {};
  }

  /// Empty behind the last one.
  std::string_view group_behind(std::string_view group) const {
    const auto place = std::ranges::find(order_, group);
    return order_.end() - place > 1 ? *(place + 1) : std::string_view{};
  }

  /// What no title names is the group whose turn it was, unless another part of the file goes by that name.
  void place_unnamed_groups() {
    for (const auto& [place, title, lines] : unnamed_) {
      const std::string group(place);
      if (!group.empty() && !sections_.contains(group)) {
        add_records(group, lines);
        if (!title.empty()) {
          logger_.add_warning("The title of the record group is unknown: read by its place", title, group);
        }
      } else if (!title.empty()) {
        add_records(title, lines);
      } else {
        logger_.add_error("Records follow the end of a group, and nothing names theirs", "",
                          clean_text(lines.front().substr(0, 40)));
      }
    }
  }

  struct Unnamed {
    std::string_view group;
    std::string title;
    std::vector<std::string_view> lines;
  };

  int version_;
  Logger& logger_;
  std::vector<std::string_view> order_;  // of the groups in this version
  RawSections sections_;
  std::vector<Unnamed> unnamed_;

  // The group that is being read. Until something names it, it is the one whose turn it is.
  std::string_view group_ = "bus";
  bool is_named_ = false;
  std::string title_;
  std::vector<std::string_view> lines_;
  bool ended_ = false;
  bool quits_ = false;  // by a Q, which many files leave out
};

}  // namespace

std::string_view take_header(std::string_view& text) {
  std::string_view first;
  for (int lines = 0; lines < 3 && !text.empty();) {
    const std::string_view line = take_until(text, "\n");
    if (line.starts_with('@') || (lines == 0 && trim(line).empty())) continue;
    if (lines++ == 0) first = trim(line);
  }
  return first;
}

RawSections split_raw_text(std::string_view text, int version, Logger& logger) {
  return Splitter(version, logger).split(text);
}

std::string_view strip_comment(std::string_view line) { return line.substr(0, find_unquoted(line, '/')); }

std::string_view take_token(std::string_view& line) {
  const std::size_t end = find_unquoted(line, ',');
  const std::string_view token = line.substr(0, end);
  line.remove_prefix(std::min(end + 1, line.size()));
  return token;
}

}  // namespace zelk
