#pragma once

#include <armadillo>
#include <memory>
#include <string>
#include <vector>

namespace zelk {

/// The texts of a record. Copies and islands share them: names never change after compilation, but a study copies and
/// cuts the records thousands of times.
class TextColumn {
 public:
  TextColumn() = default;
  /// `n` empty texts.
  explicit TextColumn(std::size_t n) : size_(n) {}
  TextColumn(std::vector<std::string> texts);

  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

  /// Refuses a position beyond the end with std::out_of_range.
  const std::string& operator[](std::size_t i) const;
  /// Writes one text; a column whose texts are shared gets its own first.
  void set(std::size_t i, std::string text);

  /// The texts at these positions, not copied.
  TextColumn select(const arma::uvec& positions) const;
  std::vector<std::string> to_list() const;

 private:
  void check(std::size_t i) const;

  std::size_t size_ = 0;
  std::shared_ptr<std::vector<std::string>> texts_;  // null: every text is empty
  std::vector<std::size_t> rows_;                    // where in `texts_` each text stands; empty: in order
};

}  // namespace zelk
