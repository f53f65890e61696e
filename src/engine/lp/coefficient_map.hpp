#pragma once

#include <parallel_hashmap/phmap.h>

#include <array>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace zelk {

/// The coefficients of a linear expression by the number of their variable.
///
/// Most expressions have a few terms, which stand in the map itself and are searched one by one. Once there are more,
/// all of them stand in `many_`, with an index.
class CoefficientMap {
 public:
  using Term = std::pair<std::uint64_t, double>;

  CoefficientMap() = default;
  CoefficientMap(const CoefficientMap& other)
      : few_(other.few_), n_few_(other.n_few_), many_(other.many_ ? std::make_unique<Many>(*other.many_) : nullptr) {}
  /// Leaves the other one empty.
  CoefficientMap(CoefficientMap&& other) noexcept
      : few_(other.few_), n_few_(std::exchange(other.n_few_, 0)), many_(std::move(other.many_)) {}
  CoefficientMap& operator=(const CoefficientMap& other) { return *this = CoefficientMap(other); }
  CoefficientMap& operator=(CoefficientMap&& other) noexcept {
    few_ = other.few_;
    n_few_ = std::exchange(other.n_few_, 0);
    many_ = std::move(other.many_);
    return *this;
  }

  std::size_t size() const { return many_ ? many_->terms.size() : n_few_; }
  bool empty() const { return size() == 0; }
  const Term* begin() const { return many_ ? many_->terms.data() : few_.data(); }
  const Term* end() const { return begin() + size(); }
  Term* begin() { return many_ ? many_->terms.data() : few_.data(); }
  Term* end() { return begin() + size(); }

  const Term* find(std::uint64_t column) const;
  /// The term of a column, and whether it is new: then it has this coefficient.
  std::pair<Term*, bool> try_emplace(std::uint64_t column, double coefficient);
  /// The last term takes its place.
  void erase(Term* term);
  void clear() { *this = CoefficientMap(); }

 private:
  struct Many {
    std::vector<Term> terms;
    phmap::flat_hash_map<std::uint64_t, std::size_t> positions;
  };

  std::array<Term, 6> few_;
  std::size_t n_few_ = 0;
  std::unique_ptr<Many> many_;
};

}  // namespace zelk
