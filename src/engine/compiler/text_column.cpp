/*
 * Stores texts once and lets copies and selections refer to them by row, so that a column gets
 * storage of its own only when one of its texts is written.
 */
#include "engine/compiler/text_column.hpp"

#include <stdexcept>

namespace zelk {

TextColumn::TextColumn(std::vector<std::string> texts)
    : size_(texts.size()), texts_(std::make_shared<std::vector<std::string>>(std::move(texts))) {}

void TextColumn::check(std::size_t i) const {
  if (i >= size_) {
    throw std::out_of_range("Position " + std::to_string(i) + " is beyond the " + std::to_string(size_) + " texts");
  }
}

const std::string& TextColumn::operator[](std::size_t i) const {
  static const std::string no_text;
  check(i);
  if (!texts_) return no_text;
  return (*texts_)[rows_.empty() ? i : rows_[i]];
}

void TextColumn::set(std::size_t i, std::string text) {
  check(i);
  // Writing in place needs storage that is present, in order and used by this column alone.
  // Otherwise the texts are first copied out in their visible order.
  if (!texts_ || !rows_.empty() || texts_.use_count() > 1) *this = TextColumn(to_list());
  (*texts_)[i] = std::move(text);
}

TextColumn TextColumn::select(const arma::uvec& positions) const {
  TextColumn selection(positions.n_elem);
  if (texts_ && !positions.empty()) {
    selection.texts_ = texts_;
    selection.rows_.reserve(positions.n_elem);
    for (const auto i : positions) {
      check(i);
      // Selecting from a selection refers straight to the stored texts: position 1 of rows {4, 7}
      // becomes row 7.
      selection.rows_.push_back(rows_.empty() ? i : rows_[i]);
    }
  }
  return selection;
}

std::vector<std::string> TextColumn::to_list() const {
  std::vector<std::string> texts(size_);
  for (std::size_t i = 0; texts_ && i < size_; ++i) texts[i] = (*this)[i];
  return texts;
}

}  // namespace zelk
