#pragma once

#include <Highs.h>

#include <cstdint>
#include <vector>

#include "engine/simulations/clearing/clearing_input.hpp"
#include "engine/simulations/clearing/clearing_program.hpp"
#include "engine/simulations/clearing/clearing_result.hpp"

namespace zelk::clearing {

/// Clears one market again and again, each time with other paradoxical orders allowed. One thread uses it at a time.
class ClearingModel {
 public:
  /// Throws as `check` does, and when the solver refuses the market. A negative gap leaves the solver's own; without a
  /// positive time limit there is none.
  explicit ClearingModel(ClearingInput input, bool verbose = false, double mip_rel_gap = -1.0,
                         double time_limit_s = -1.0);
  ClearingModel(const ClearingModel&) = delete;
  ClearingModel& operator=(const ClearingModel&) = delete;

  /// Clears the market with the complex orders and blocks whose entry is not 0. Complex orders without an income
  /// condition are always allowed. `hint`, the columns of another solution, is where the solver starts.
  ClearingResult solveCandidate(const std::vector<std::uint8_t>& sco_allowed,
                                const std::vector<std::uint8_t>& block_allowed,
                                const std::vector<double>* hint = nullptr);

  /// A negative gap brings back the one that the model began with.
  void setMipRelGap(double gap);

  std::int32_t n_cols() const { return program_.n_cols; }
  /// The columns of the last solution; empty before the first.
  const std::vector<double>& last_solution() const { return last_solution_; }

 private:
  HighsLp allowed_program(const std::vector<std::uint8_t>& sco_allowed,
                          const std::vector<std::uint8_t>& block_allowed) const;
  void pass(HighsLp lp);
  void read_shares(ClearingResult& result) const;
  void read_prices(ClearingResult& result) const;
  bool nobody_buys_back(ClearingResult& result);

  ClearingInput input_;
  ClearingProgram program_;
  Highs solver_;
  std::vector<double> last_solution_;
  double default_mip_rel_gap_ = -1.0;
};

}  // namespace zelk::clearing
