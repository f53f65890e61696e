#pragma once

#include <optional>
#include <string>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"

namespace zelk {

/// A point that a solver stands at or tries.
struct Point {
  arma::vec x;
  arma::vec fx;
  double error;  // largest |f|

  Point(const PfFormulationTemplate& formulation, arma::vec x);
};

/// What every solver of a formulation repeats: evaluate, check, step, until the error is small enough.
class SolverLoop {
 public:
  SolverLoop(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger, const char* name)
      : formulation_(formulation), settings_(settings), logger_(logger), name_(name) {}

  /// `next(at, J)` gives the point to go on from, which may be the same one, or nothing when it has to give up.
  template <typename Next>
  SolverOutcome run(Next&& next) {
    Point at(formulation_, formulation_.get_x());
    std::int64_t iterations = 0;
    if (can_begin(at)) {
      while (!is_solved(at) && iterations < settings_.max_iter) {
        check_interrupt();
        ++iterations;
        const arma::sp_mat& J = formulation_.compute_J();
        if (!is_solvable(J, at.fx)) break;
        std::optional<Point> point = next(at, J);
        if (!point) break;
        if (is_verbose()) print(iterations, J, at, *point);
        at = std::move(*point);
        formulation_.set_x(at.x);
      }
    }
    return {at.error, iterations, is_solved(at)};
  }

  Point point_at(arma::vec x) const { return {formulation_, std::move(x)}; }

  /// Says why the solver gives up.
  std::nullopt_t give_up(const std::string& reason) {
    log_error(std::string(name_) + "'s " + reason);
    return std::nullopt;
  }

 private:
  bool is_solved(const Point& at) const { return at.error <= settings_.tolerance; }
  bool is_verbose() const { return settings_.verbose > 1; }
  bool can_begin(const Point& at);
  bool is_solvable(const arma::sp_mat& J, const arma::vec& f);
  void print(std::int64_t iteration, const arma::sp_mat& J, const Point& from, const Point& to) const;
  void log_error(const std::string& msg, const std::string& value = "", const std::string& expected = "") {
    logger_.add_error(msg, name_, value, expected);
  }

  PfFormulationTemplate& formulation_;
  const SolverSettings& settings_;
  Logger& logger_;
  const char* name_;
};

}  // namespace zelk
