/*
 * Reads whole files and offers the small steps from which parsers are built. The trimming and
 * cutting functions return views and copy nothing, so the text must outlive them. Those that take
 * something also move the caller's view past it, so calls in a row walk through a text.
 */
#include "engine/io/text.hpp"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <limits>
#include <sstream>

#include "engine/core/text.hpp"

namespace zelk {

std::optional<std::string> read_text_file(const std::string& file_name) {
  std::ifstream file(file_name, std::ios::binary);
  if (!file) return std::nullopt;
  constexpr std::size_t piece = 1 << 20;
  std::string text;
  std::error_code no_size;
  const std::uintmax_t size = std::filesystem::file_size(file_name, no_size);
  // The extra piece leaves room for the last read, which finds the end, so that the text need not
  // move.
  if (!no_size) text.reserve(size + piece);
  while (file) {
    const std::size_t end = text.size();
    text.resize(end + piece);
    file.read(text.data() + end, piece);
    text.resize(end + static_cast<std::size_t>(file.gcount()));
  }
  if (file.bad()) return std::nullopt;  // a folder, for one
  if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
  return text;
}

std::string clean_text(std::string_view text) {
  const auto continues = [](char c) { return (static_cast<unsigned char>(c) & 0xC0) == 0x80; };
  std::size_t end = std::min<std::size_t>(text.size(), 1000);
  while (end < text.size() && end < 1003 && continues(text[end])) ++end;  // the rest of a character
  return valid_utf8(std::string(text.substr(0, end)));
}

std::string_view trim_front(std::string_view text) {
  while (!text.empty() && is_space(text.front())) text.remove_prefix(1);
  return text;
}

std::string_view trim(std::string_view text) {
  text = trim_front(text);
  while (!text.empty() && is_space(text.back())) text.remove_suffix(1);
  return text;
}

std::string_view take_until(std::string_view& text, std::string_view separator) {
  const std::size_t end = text.find(separator);
  const std::string_view front = text.substr(0, end);
  // Without a separator the front is all the text and nothing remains, which ends loops that run
  // until the text is empty.
  text = end == std::string_view::npos ? std::string_view{} : text.substr(end + separator.size());
  return front;
}

std::optional<double> take_number(std::string_view& text) {
  std::string_view digits = text;
  // from_chars refuses a leading plus. "+5" gives 5, while "+-5" keeps its plus and so is no
  // number.
  if (digits.starts_with('+') && !digits.starts_with("+-")) digits.remove_prefix(1);
  double value = 0.0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error == std::errc::invalid_argument) return std::nullopt;
  if (error == std::errc::result_out_of_range) {
    // The stream tells too large from too small.
    std::istringstream stream{std::string(digits.data(), end)};
    // Keeps the point as decimal sign whatever the global locale is.
    stream.imbue(std::locale::classic());
    stream >> value;
  }
  // Counted from the start of text, not of digits, so a skipped plus goes too.
  text.remove_prefix(static_cast<std::size_t>(end - text.data()));
  return value;
}

std::int32_t to_integer(double value) {
  constexpr auto lowest = std::numeric_limits<std::int32_t>::min();
  constexpr auto highest = std::numeric_limits<std::int32_t>::max();
  // The cast cuts off fractions, so 2147483647.9 still fits and gives 2147483647. From
  // 2147483648.0 on, and for NaN, which fails both comparisons, the result is the lowest integer.
  return value > lowest - 1.0 && value < highest + 1.0 ? static_cast<std::int32_t>(value) : lowest;
}

}  // namespace zelk
