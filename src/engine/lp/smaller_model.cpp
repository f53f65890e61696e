// What the columns can make of a row a x lies between its least and greatest value. A row whose bounds lie outside is
// in nobody's way. For one column j, the others leave
//
//     a_j x_j <= upper - least of the others,   a_j x_j >= lower - greatest of the others
//
// which rounds the bounds of an integer, settles a continuous column once it has only one value left, and gives
// bounds to one that lacks them. Where a row binds at one of the two values of an integer alone, its coefficient
// shrinks until the row just holds at the other: a "big M" becomes as small as it can be.
// See M. W. P. Savelsbergh, "Preprocessing and Probing Techniques for Mixed Integer Programming Problems", 1994.

#include "engine/lp/smaller_model.hpp"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "engine/lp/expression.hpp"

namespace zelk {
namespace {

constexpr double row_noise = 1e-9;  // what rounding leaves of a sum

/// A sum of which some terms may be infinite, or so large that the others would drown in its rounding errors.
struct Limit {
  double sum = 0.0;
  int infinite = 0;

  static bool is_infinite(double term) { return std::abs(term) > 1e9; }
  void add(double term) { is_infinite(term) ? ++infinite : sum += term; }
  void remove(double term) { is_infinite(term) ? --infinite : sum -= term; }
  /// Without one of its terms; `otherwise` where another one is infinite.
  double without(double term, double otherwise) const {
    if (infinite > (is_infinite(term) ? 1 : 0)) return otherwise;
    return is_infinite(term) ? sum : sum - term;
  }
};

class Reduction {
 public:
  explicit Reduction(HighsLp model) : lp_(std::move(model)), is_needed_(lp_.num_row_, true) { rows_.ensureRowwise(); }

  std::optional<SmallerModel> run() {
    constexpr int most_passes = 10;
    for (HighsInt j = 0; j < lp_.num_col_; ++j) {
      if (!narrow(j, lp_.col_lower_[j], lp_.col_upper_[j]) || lp_.col_lower_[j] > lp_.col_upper_[j]) return {};
    }
    has_changed_ = true;
    for (int pass = 0; has_changed_ && pass < most_passes; ++pass) {
      has_changed_ = false;
      for (HighsInt row = 0; row < lp_.num_row_; ++row) {
        if (is_needed_[row] && !look_at(row)) return {};
      }
    }
    return rest();
  }

 private:
  double least(HighsInt e) const {
    const HighsInt j = rows_.index_[e];
    return rows_.value_[e] * (rows_.value_[e] > 0.0 ? lp_.col_lower_[j] : lp_.col_upper_[j]);
  }
  double greatest(HighsInt e) const {
    const HighsInt j = rows_.index_[e];
    return rows_.value_[e] * (rows_.value_[e] > 0.0 ? lp_.col_upper_[j] : lp_.col_lower_[j]);
  }
  bool is_settled(HighsInt j) const { return lp_.col_lower_[j] == lp_.col_upper_[j]; }

  /// False where the row can't be met.
  bool look_at(HighsInt row) {
    Limit low;
    Limit high;
    for (HighsInt e = rows_.start_[row]; e < rows_.start_[row + 1]; ++e) {
      low.add(least(e));
      high.add(greatest(e));
    }
    const double from = lp_.row_lower_[row];
    const double to = lp_.row_upper_[row];
    if ((low.infinite == 0 && low.sum > to + lp_tolerance) || (high.infinite == 0 && high.sum < from - lp_tolerance)) {
      return false;
    }
    const bool keeps_lower = std::isinf(from) || (low.infinite == 0 && low.sum >= from - row_noise);
    const bool keeps_upper = std::isinf(to) || (high.infinite == 0 && high.sum <= to + row_noise);
    const bool has_one_value = low.infinite + high.infinite == 0 && low.sum == high.sum;
    if (has_one_value || (keeps_lower && keeps_upper)) {
      is_needed_[row] = false;
      return true;
    }
    for (HighsInt e = rows_.start_[row]; e < rows_.start_[row + 1]; ++e) {
      const HighsInt j = rows_.index_[e];
      if (is_settled(j)) continue;
      const double most = to - low.without(least(e), -kHighsInf);
      const double fewest = from - high.without(greatest(e), kHighsInf);
      const double a = rows_.value_[e];
      if (!narrow(j, (a > 0.0 ? fewest : most) / a, (a > 0.0 ? most : fewest) / a)) return false;
      if (is_settled(j)) return true;  // the limits of the row are others now: the next pass goes on
    }
    if (std::isinf(from) || std::isinf(to)) shrink_terms(row);
    return true;
  }

  /// A row may bind only where a column has the one of its two values, `tight`, and not where it has the other,
  /// `loose`. Then the term a and the bound b can be such that nothing changes there and the row just holds here, with
  /// s = 1 for an upper bound, -1 for a lower one, and the greatest value g that the others can give s a x:
  ///
  ///     a' tight - b' = a tight - b,   g + s (a' loose - b') = 0
  void shrink_terms(HighsInt row) {
    const bool is_upper = std::isinf(lp_.row_lower_[row]);
    const double s = is_upper ? 1.0 : -1.0;
    double& bound = is_upper ? lp_.row_upper_[row] : lp_.row_lower_[row];
    const auto most = [&](HighsInt e) { return is_upper ? greatest(e) : -least(e); };
    Limit all;
    for (HighsInt e = rows_.start_[row]; e < rows_.start_[row + 1]; ++e) all.add(most(e));
    for (HighsInt e = rows_.start_[row]; e < rows_.start_[row + 1]; ++e) {
      const HighsInt j = rows_.index_[e];
      if (lp_.integrality_[j] != HighsVarType::kInteger || lp_.col_upper_[j] - lp_.col_lower_[j] != 1.0) continue;
      double& a = rows_.value_[e];
      const double tight = s * a > 0.0 ? lp_.col_upper_[j] : lp_.col_lower_[j];
      const double loose = s * a > 0.0 ? lp_.col_lower_[j] : lp_.col_upper_[j];
      const double others = all.without(most(e), kHighsInf);
      if (others + s * (a * loose - bound) >= -lp_tolerance) continue;
      const double room = bound - a * tight;
      all.remove(most(e));
      a = (s * others - room) / (tight - loose);
      bound = room + a * tight;
      all.add(most(e));
      has_changed_ = true;
    }
  }

  bool narrow(HighsInt j, double from, double to) {
    double& lower = lp_.col_lower_[j];
    double& upper = lp_.col_upper_[j];
    if (from > upper + lp_tolerance || to < lower - lp_tolerance) return false;
    const std::pair before(lower, upper);
    if (lp_.integrality_[j] == HighsVarType::kInteger) {
      lower = std::max(lower, std::ceil(from - lp_tolerance));
      upper = std::min(upper, std::floor(to + lp_tolerance));
      if (lower > upper) return false;
    } else if (to <= lower + row_noise) {
      upper = lower;
    } else if (from >= upper - row_noise) {
      lower = upper;
    } else {
      if (std::isinf(lower)) lower = from;
      if (std::isinf(upper)) upper = to;
    }
    has_changed_ |= std::pair(lower, upper) != before;
    return true;
  }

  /// A column that no row needs stands where it costs least, unless that is without end.
  void settle(HighsInt j) {
    const double cost = lp_.sense_ == ObjSense::kMinimize ? lp_.col_cost_[j] : -lp_.col_cost_[j];
    double& lower = lp_.col_lower_[j];
    double& upper = lp_.col_upper_[j];
    const double best = cost > 0.0 || (cost == 0.0 && !std::isinf(lower)) ? lower : upper;
    if (!std::isinf(best)) lower = upper = best;
  }

  /// What is settled moves to the bounds of its rows.
  SmallerModel rest() {
    SmallerModel smaller;
    std::vector<HighsInt> settled;
    std::vector<HighsInt> needless;
    for (HighsInt row = 0; row < lp_.num_row_; ++row) {
      if (!is_needed_[row]) needless.push_back(row);
    }
    rows_.ensureColwise();
    for (HighsInt j = 0; j < lp_.num_col_; ++j) {
      const auto rows = std::span(rows_.index_).subspan(rows_.start_[j], rows_.start_[j + 1] - rows_.start_[j]);
      if (std::ranges::none_of(rows, [&](HighsInt row) { return is_needed_[row]; })) settle(j);
      if (!is_settled(j)) {
        smaller.columns.push_back(j);
        continue;
      }
      settled.push_back(j);
      lp_.offset_ += lp_.col_cost_[j] * lp_.col_lower_[j];
      for (HighsInt e = rows_.start_[j]; e < rows_.start_[j + 1]; ++e) {
        lp_.row_lower_[rows_.index_[e]] -= rows_.value_[e] * lp_.col_lower_[j];
        lp_.row_upper_[rows_.index_[e]] -= rows_.value_[e] * lp_.col_lower_[j];
      }
    }
    smaller.values = lp_.col_lower_;
    if (!settled.empty()) lp_.deleteCols(collection(settled, lp_.num_col_));
    if (!needless.empty()) lp_.deleteRows(collection(needless, lp_.num_row_));
    smaller.lp = std::move(lp_);
    return smaller;
  }

  static HighsIndexCollection collection(const std::vector<HighsInt>& indices, HighsInt dimension) {
    HighsIndexCollection collection;
    create(collection, static_cast<HighsInt>(indices.size()), indices.data(), dimension);
    return collection;
  }

  HighsLp lp_;
  HighsSparseMatrix& rows_ = lp_.a_matrix_;
  std::vector<bool> is_needed_;
  bool has_changed_ = false;
};

}  // namespace

std::vector<double> SmallerModel::whole(const std::vector<double>& smaller) const {
  std::vector<double> all = values;
  for (std::size_t k = 0; k < columns.size(); ++k) all[columns[k]] = smaller[k];
  return all;
}

std::optional<SmallerModel> make_smaller(HighsLp model) { return Reduction(std::move(model)).run(); }

}  // namespace zelk
