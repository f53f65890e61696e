/*
 * Finds, adds and removes terms, which stand without gaps in either store, so that pointers into
 * begin() to end() serve for both. A seventh term moves all of them to many_, whose index must
 * change along with its terms.
 */
#include "engine/lp/coefficient_map.hpp"

#include <algorithm>

namespace zelk {

const CoefficientMap::Term* CoefficientMap::find(std::uint64_t column) const {
  if (!many_) return std::ranges::find(begin(), end(), column, &Term::first);
  const auto position = many_->positions.find(column);
  return position == many_->positions.end() ? end() : begin() + position->second;
}

std::pair<CoefficientMap::Term*, bool> CoefficientMap::try_emplace(std::uint64_t column, double coefficient) {
  if (!many_) {
    Term* const known = std::ranges::find(begin(), end(), column, &Term::first);
    if (known != end()) return {known, false};
    // end() is the next free place here, so known can be written to.
    if (n_few_ < few_.size()) {
      *known = {column, coefficient};
      ++n_few_;
      return {known, true};
    }
    many_ = std::make_unique<Many>();
    many_->terms.assign(few_.begin(), few_.end());
    for (const Term& term : few_) many_->positions.emplace(term.first, many_->positions.size());
  }
  const auto [position, is_new] = many_->positions.try_emplace(column, many_->terms.size());
  if (is_new) many_->terms.emplace_back(column, coefficient);
  // Taken after emplace_back, which may move the terms.
  return {begin() + position->second, is_new};
}

void CoefficientMap::erase(Term* term) {
  const Term last = *(end() - 1);
  if (many_) {
    // Before the erase: if the term is itself the last, its entry must be gone in the end.
    many_->positions[last.first] = term - begin();
    many_->positions.erase(term->first);
    many_->terms.pop_back();
  } else {
    --n_few_;
  }
  // The last term is now at end() and needs no move. Erasing 4 from the columns 4, 7, 9 leaves 9,
  // 7.
  if (term != end()) *term = last;
}

}  // namespace zelk
