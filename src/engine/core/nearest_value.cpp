/*
 * Snaps a number to the closest entry of an ascending table by a linear walk that checks the order
 * only as far as it gets; numbers beyond an end take that end's entry.
 */
#include "engine/core/nearest_value.hpp"

#include <cmath>
#include <iostream>

namespace zelk {

double nearest_table_value(const arma::vec& table, double x) {
  if (table.empty()) return x;
  if (x <= table.front()) return table.front();
  if (x >= table.back()) return table.back();
  for (arma::uword i = 1; i < table.n_elem; ++i) {
    if (table[i - 1] >= table[i]) {
      std::cerr << "The array must be monotonically increasing\n";
      return x;
    }
    if (x <= table[i]) {
      const double below = x - table[i - 1];
      const double above = table[i] - x;
      // The margin keeps rounding from deciding a tie: 1.5 between 1 and 2 gives 2.
      const bool halfway = std::abs(below - above) < 1e-10;
      return below < above && !halfway ? table[i - 1] : table[i];
    }
  }
  return table.front();  // x is not a number
}

}  // namespace zelk
