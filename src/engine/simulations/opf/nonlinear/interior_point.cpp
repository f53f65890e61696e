// A primal-dual interior-point method for
//
//     min f(x)   subject to   g(x) = 0,   h(x) + z = 0,   z >= 0
//
// It solves these conditions for a gamma that falls to zero:
//
//     Lx = df + Jgᵀ lam + Jhᵀ mu = 0,   g = 0,   h + z = 0,   mu z = gamma
//
// A Newton step towards mu z = c is
//
//     [ H + Jhᵀ W Jh   Jgᵀ ] [ dx   ]     [ Lx + Jhᵀ (c + mu h) / z ]
//     [ Jg             0   ] [ dlam ] = - [ g                       ],   W = mu / z
//
//     dz = -h - z - Jh dx,   dmu = (c - mu dz) / z - mu
//
// An iteration factorises once and solves twice. A first step, towards c = 0, shows how far gamma can fall and which
// product dz dmu the second one, towards c = gamma - dz dmu, has to make up for.
//
// Where gamma falls faster than the equations are met, z shrinks with it, and each step ends at once at a bound. A
// steady run holds gamma until the conditions are met to within ten times of it, and then takes a tenth.
//
// Where x can move without changing anything, such as along the taps of transformers in a ring, H has next to nothing
// to say and the steps lead far away. A steady run adds a little to its diagonal.
//
// Where H bends down along a step, the step leads to a saddle or uphill. More and more on the diagonal turns it round,
// and holds x where next to nothing depends on it and the equations are singular.
// See S. Mehrotra, "On the Implementation of a Primal-Dual Interior Point Method", 1992, and for steady runs
// A. V. Fiacco and G. P. McCormick, "Nonlinear Programming: Sequential Unconstrained Minimization Techniques", 1968.

#include "engine/simulations/opf/nonlinear/interior_point.hpp"

#include <cmath>
#include <iostream>
#include <optional>

#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"
#include "engine/simulations/opf/nonlinear/newton_system.hpp"

namespace zelk {

namespace {

constexpr double step_fraction = 0.99995;  // of the way to the nearest bound
constexpr double steady_step_fraction = 0.99;
constexpr int patience = 20;  // iterations without progress
constexpr int patience_when_slow = 40;
constexpr double steadying_curvature = 1e-3;  // on the diagonal of H

double max_abs(const arma::vec& v) { return v.empty() ? 0.0 : arma::abs(v).max(); }

double mean_product(const arma::vec& a, const arma::vec& b) {
  return a.empty() ? 0.0 : arma::dot(a, b) / static_cast<double>(a.n_elem);
}

/// The longest step, up to 1, that leaves all of v positive.
double step_to_boundary(const arma::vec& v, const arma::vec& dv, double fraction = step_fraction) {
  double step = 1.0;
  for (arma::uword i = 0; i < v.n_elem; ++i) {
    if (dv(i) < 0.0) step = std::min(step, -fraction * v(i) / dv(i));
  }
  return step;
}

struct Step {
  arma::vec x;
  arma::vec lam;
  arma::vec z;
  arma::vec mu;
};

struct Measures {
  double feasibility;
  double gradient;
  double complementarity;

  double error() const { return std::max({feasibility, gradient, complementarity}); }
};

class InteriorPoint {
 public:
  InteriorPoint(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start);
  IpsResult run();

 private:
  void estimate_lam();
  arma::vec Lx(const NlpDerivatives& slopes) const;
  Measures measure(const arma::vec& x, const NlpFunctionValues& values, const arma::vec& Lx) const;
  double tolerance() const;
  double least_gamma() const;
  bool is_solved(const Measures& measures, double cost_tolerance) const;
  std::string iterate();
  bool bends_up(const arma::vec& dx, const arma::vec& W, double curvature) const;
  Step step_towards(const arma::vec& c);
  std::optional<Step> find_step(const arma::vec& W, double curvature);
  Step next_step();
  void shorten(Step& step);
  void print(const Measures& measures, double cost_change) const;

  NonlinearProgram& problem_;
  const IpsSettings& settings_;
  IpsResult at_;
  NlpFunctionValues values_;
  NlpDerivatives slopes_;
  arma::vec Lx_;
  std::optional<NewtonSystem> newton_;
};

InteriorPoint::InteriorPoint(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start)
    : problem_(problem), settings_(settings) {
  at_.x = start;
  problem.evaluate(at_.x, values_);
  // Where limits have a price, mu has to come near it while they are still some units away.
  at_.gamma = values_.h.empty() ? 0.0 : std::max(3.0 * settings.price, settings.steady ? 0.01 : 1.0);
  at_.z = arma::clamp(-values_.h, settings.warm_start ? 0.01 : 1.0, arma::datum::inf);
  const bool is_centred = settings.warm_start || settings.steady || settings.price > 0.0;
  at_.mu = is_centred ? at_.gamma / at_.z : arma::vec(at_.z.n_elem, arma::fill::ones);
  at_.lam.zeros(values_.g.n_elem);
  problem.differentiate(at_.x, at_.lam, at_.mu, slopes_);
  newton_.emplace(slopes_);
  if (!settings.steady) estimate_lam();
}

/// The lam that brings Lx nearest to zero. Values beyond all measure tell of a start from which nothing can be said.
void InteriorPoint::estimate_lam() {
  constexpr double largest = 1e3;
  if (!newton_->factorise_projection(slopes_)) return;
  const arma::vec lam = newton_->solve(-Lx(slopes_), arma::vec(at_.lam.n_elem, arma::fill::zeros)).lambda;
  if (max_abs(lam) < largest) at_.lam = lam;
}

arma::vec InteriorPoint::Lx(const NlpDerivatives& slopes) const {
  return slopes.df + slopes.Jg.t() * at_.lam + slopes.Jh.t() * at_.mu;
}

Measures InteriorPoint::measure(const arma::vec& x, const NlpFunctionValues& values, const arma::vec& Lx) const {
  const double excess = values.h.empty() ? 0.0 : values.h.max();
  return {std::max(max_abs(values.g), excess) / (1.0 + max_abs(x)),
          max_abs(Lx) / (1.0 + std::max(max_abs(at_.lam), max_abs(at_.mu))), mean_product(at_.mu, at_.z)};
}

/// What a solution may be off. Where there is little to pay, little more than that is much.
double InteriorPoint::tolerance() const { return settings_.tolerance * std::clamp(std::abs(values_.f), 1e-3, 1.0); }

/// A smaller one would stop short of the bounds that it aims at.
double InteriorPoint::least_gamma() const { return tolerance() / 100.0; }

bool InteriorPoint::is_solved(const Measures& measures, double cost_tolerance) const {
  const double gap = settings_.steady ? 2.0 * least_gamma() : cost_tolerance;  // until then gamma still has to fall
  return measures.feasibility < tolerance() && measures.gradient < cost_tolerance && measures.complementarity < gap;
}

IpsResult InteriorPoint::run() {
  std::vector<double> errors;
  double least_error = arma::datum::inf;
  int least_error_at = 0;
  double f_before = values_.f;
  // Counts where rounding errors keep the last digits of the cost from settling.
  std::optional<IpsResult> nearly_solved;
  while (true) {
    check_interrupt();
    problem_.differentiate(at_.x, at_.lam, at_.mu, slopes_);
    Lx_ = Lx(slopes_);
    const Measures measures = measure(at_.x, values_, Lx_);
    at_.error = measures.error();
    at_.converged = is_solved(measures, tolerance());
    if (!nearly_solved && is_solved(measures, settings_.tolerance)) nearly_solved = at_;
    if (at_.iterations > 0) {
      errors.push_back(at_.error);
      if (settings_.verbose > 1) print(measures, std::abs(values_.f - f_before) / (1.0 + std::abs(f_before)));
    }
    if (at_.error < 0.9 * least_error) {
      least_error = at_.error;
      least_error_at = at_.iterations;
    }
    if (at_.converged) break;
    if (at_.iterations >= settings_.max_iterations) at_.failure = "it has reached its limit of iterations";
    const bool is_slow = settings_.steady || settings_.price > 0.0;
    if (at_.iterations >= least_error_at + (is_slow ? patience_when_slow : patience)) {
      at_.failure = "it makes no progress";
    }
    f_before = values_.f;
    if (settings_.steady && at_.error <= 10.0 * at_.gamma) at_.gamma = std::max(0.1 * at_.gamma, least_gamma());
    if (at_.failure.empty()) at_.failure = iterate();
    if (!at_.failure.empty()) break;
    ++at_.iterations;
  }
  if (!at_.converged && nearly_solved) {
    at_ = std::move(*nearly_solved);
    at_.converged = true;
  }
  at_.error_history = errors;
  return std::move(at_);
}

/// Takes a step; says what keeps it from doing so.
std::string InteriorPoint::iterate() {
  constexpr double first_curvature = 1e-4;
  constexpr double most_curvature = 10.0;
  const arma::vec W = at_.mu / at_.z;
  std::optional<Step> found;
  double curvature = settings_.steady ? steadying_curvature : 0.0;
  while (true) {
    found = find_step(W, curvature);
    if (curvature > most_curvature || (found && bends_up(found->x, W, curvature))) break;
    curvature = std::max(first_curvature, 10.0 * curvature);
  }
  if (!found) return "its equations are singular";
  Step& step = *found;
  if (settings_.step_control) shorten(step);
  const double fraction = settings_.steady ? steady_step_fraction : step_fraction;
  const double primal = step_to_boundary(at_.z, step.z, fraction);
  const double dual = step_to_boundary(at_.mu, step.mu, fraction);
  at_.x += primal * step.x;
  at_.z += primal * step.z;
  at_.lam += (settings_.steady ? primal : dual) * step.lam;  // H holds for x and lam together
  at_.mu += dual * step.mu;
  problem_.evaluate(at_.x, values_);
  return {};
}

/// Whether the Lagrangian with its barriers does so along dx.
bool InteriorPoint::bends_up(const arma::vec& dx, const arma::vec& W, double curvature) const {
  const arma::vec dh = slopes_.Jh * dx;
  return arma::dot(dx, slopes_.H * dx) + arma::dot(W % dh, dh) + curvature * arma::dot(dx, dx) >= 0.0;
}

Step InteriorPoint::step_towards(const arma::vec& c) {
  const auto [dx, dlam] = newton_->solve(-Lx_ - slopes_.Jh.t() * ((c + at_.mu % values_.h) / at_.z), -values_.g);
  const arma::vec dz = -values_.h - at_.z - slopes_.Jh * dx;
  return {dx, dlam, dz, (c - at_.mu % dz) / at_.z - at_.mu};
}

/// Nothing where the equations are singular.
std::optional<Step> InteriorPoint::find_step(const arma::vec& W, double curvature) {
  if (!newton_->factorise(slopes_, W, curvature)) return {};
  Step step = next_step();
  if (!step.x.is_finite() || !step.lam.is_finite()) return {};
  return step;
}

Step InteriorPoint::next_step() {
  const arma::uword n = at_.z.n_elem;
  if (n == 0) return step_towards({});
  const double now = mean_product(at_.mu, at_.z);
  if (settings_.step_control) at_.gamma = std::max(0.1 * now, least_gamma());
  if (settings_.step_control || settings_.steady) return step_towards(arma::vec(n).fill(at_.gamma));
  const Step ahead = step_towards(arma::vec(n, arma::fill::zeros));
  const double reached = mean_product(at_.z + step_to_boundary(at_.z, ahead.z) * ahead.z,
                                      at_.mu + step_to_boundary(at_.mu, ahead.mu) * ahead.mu);
  at_.gamma = std::max(std::clamp(std::pow(reached / now, 3), 1e-4, 0.5) * now, least_gamma());
  const double trusted = std::max(10.0 * at_.gamma, now);  // far ahead the product says nothing any more
  return step_towards(at_.gamma - arma::clamp(ahead.z % ahead.mu, -trusted, trusted));
}

/// Where a step makes everything worse, takes the part of it along which the Lagrangian changes as its second
/// derivatives foresee.
void InteriorPoint::shorten(Step& step) {
  const Measures now = measure(at_.x, values_, Lx_);
  NlpFunctionValues values;
  NlpDerivatives slopes;
  arma::vec x = at_.x + step.x;
  problem_.evaluate(x, values);
  problem_.differentiate(x, at_.lam, at_.mu, slopes);
  const Measures ahead = measure(x, values, Lx(slopes));
  if (ahead.feasibility <= now.feasibility || ahead.gradient <= now.gradient) return;

  const auto lagrangian = [&](const NlpFunctionValues& v) {
    return v.f + arma::dot(at_.lam, v.g) + arma::dot(at_.mu, v.h);
  };
  double part = settings_.trust_radius;
  for (int trial = 0; trial < 20; ++trial, part /= 2.0) {
    const arma::vec dx = part * step.x;
    problem_.evaluate(at_.x + dx, values);
    const double foreseen = arma::dot(Lx_, dx) + 0.5 * arma::dot(dx, slopes_.H * dx);
    const double ratio = (lagrangian(values) - lagrangian(values_)) / foreseen;
    if (ratio > 0.95 && ratio < 1.05) {
      for (arma::vec* v : {&step.x, &step.lam, &step.z, &step.mu}) *v *= part;
      return;
    }
  }
}

void InteriorPoint::print(const Measures& measures, double cost_change) const {
  const auto largest = [](const char* name, const arma::vec& sizes, const arma::vec& entries) {
    return sizes.empty() ? "" : zelk::format(" {}@{}={:g}", name, sizes.index_max(), entries(sizes.index_max()));
  };
  const arma::vec gradient = arma::abs(Lx_);
  const arma::vec imbalance = arma::abs(values_.g);
  std::cout << zelk::format("IPS iteration {} gamma={:g} error={:g} feas={:g} grad={:g} cost={:g}", at_.iterations - 1,
                            at_.gamma, at_.error, measures.feasibility, measures.gradient, cost_change)
            << largest("|lx|max", gradient, gradient) << largest("|g|max", imbalance, imbalance)
            << largest("hmax", values_.h, values_.h) << '\n';
}

}  // namespace

IpsResult ips_solve(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start) {
  return InteriorPoint(problem, settings, start).run();
}

}  // namespace zelk
