// The cheapest operation of an island, where V = Vm e^(j Va) and the buses of a branch, line or converter are F and T:
//
//     min   1e-4 sum(c0 + c1 P + c2 P²) + sum(cost · excess)         P of each generator, in MW
//
// subject to g = 0, at every bus and for every converter
//
//     sum(Sf + St of the branches there)                             reactive power: AC buses only
//       + S + conj(I) Vm + conj(Y) Vm²                               loads and all else that is given
//       - j Bsh Vm²                                                  shunts
//       - (Pg + j Qg) - j Qb - j Q                                   generators, batteries, neighbouring grids
//       + P_hvdc - j Q_hvdc_f at F, - P_hvdc - j Q_hvdc_t at T       HVDC lines
//       + Pdc at F, + Pac + j Qac at T                               converters
//     alpha1 + alpha2 I_vsc + alpha3 I_vsc² - Pac - Pdc
//
// and h <= 0
//
//     |Sf|² - rating² - excess,   |St|² - rating² - excess           monitored branches with a rating
//     Pg² + Qg² - (rating Vm)²                                       generators with a rating
//     √(Pac² + Qac²) / Vm - I_vsc                                    converters, in the form of converter_current.cpp
//     ± (x - limit) - excess                                         limits of single variables
//     ± (Qg - slope Pg - limit)                                      generators with a capability curve
//
// Quantities without a choice are no variables: the angles of references and DC buses, and all with equal limits.
// Usual term: AC optimal power flow in polar coordinates.

#include "engine/simulations/opf/nonlinear/nonlinear_opf_problem.hpp"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "engine/core/format.hpp"
#include "engine/simulations/opf/nonlinear/converter_current.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

/// Re(conj(a) b)
double inner_product(std::complex<double> a, std::complex<double> b) {
  return a.real() * b.real() + a.imag() * b.imag();
}

}  // namespace

// The moved model leaves its parameter empty, so the costs are copied from the member `model_`.
// That copy is what charge_currents changes, while `model_.cost_1` keeps the real prices. The call
// of start_at has to stay last: it evaluates the problem and needs all the row numbers set before
// it.
NonlinearOpfProblem::NonlinearOpfProblem(OpfModel model) : model_(std::move(model)), cost_1_(model_.cost_1) {
  const arma::uword n_variables = model_.variables.size();
  // The rows of h stand in the order flows, capabilities, currents, bounds. With 3 flow limits, 2
  // capabilities and 1 current they begin at 0, 6, 8 and 9. With exact currents, the current moves
  // to the end of g, its block in h is empty and the bounds begin at 8. evaluate, the derivatives
  // and the names all count on this order.
  first_capability_ = 2 * model_.n_flow_limits;
  first_current_ = first_capability_ + model_.capabilities.size();
  first_bound_ = first_current_ + (model_.has_exact_currents ? 0 : model_.n_currents);
  first_exact_current_ = model_.n_balances + model_.converters.size();
  n_equalities_ = first_exact_current_ + (model_.has_exact_currents ? model_.n_currents : 0);
  Jg_.restart(n_equalities_, n_variables);
  Jh_.restart(first_bound_ + model_.bounds.size(), n_variables);
  H_.restart(n_variables, n_variables);
  start_at(model_.start);
}

// Points

namespace {

/// Calls `visit` with each quantity and its place among the variables.
template <typename Point, typename Visit>
void for_each_variable(const OpfPlaces& places, Point& point, Visit&& visit) {
  // The two lists of columns are read in step, so they must hold the same quantities in the same
  // order.
  for (std::size_t i = 0; i < OpfPoint::columns().size(); ++i) {
    const std::vector<OpfIndex>& place = places.*OpfPlaces::columns()[i];
    auto& values = point.*OpfPoint::columns()[i];
    for (std::size_t k = 0; k < place.size(); ++k) {
      // A negative place marks a quantity that is no variable. It is passed over and keeps the
      // value it has in the point.
      if (place[k] >= 0) visit(values[k], static_cast<arma::uword>(place[k]));
    }
  }
}

}  // namespace

// Turns a point into the vector x from which the solver starts. Quantities without a place are
// dropped, so the point's own values for them have no effect: move_to takes those from the start
// of the model.
void NonlinearOpfProblem::start_at(const OpfPoint& point) {
  constexpr double least_excess = 1.0;
  constexpr double to_spare = 1e-3;
  OpfPoint turned = point;
  // Each angle is counted from that of its reference bus, as a given point may have turned the
  // whole island by some angle. The right side reads `point` and not `turned`, so that no angle is
  // changed before it has been subtracted elsewhere.
  turned.Va -= point.Va.elem(model_.reference);
  start_.zeros(model_.variables.size());
  for_each_variable(model_.variable, turned, [&](double value, arma::uword i) { start_[i] = value; });

  // An excess begins where its limit holds, and well above 0.
  NlpFunctionValues values;
  // All excesses are still 0 here, so h shows the full violation of each limit. That is why this
  // comes before the first call of `cover`.
  evaluate(start_, values);
  // With a violation of 0.4 the excess starts at 1, which leaves h at -0.6. With 2.5 it starts at
  // 2.501, which leaves h at -0.001. Limits without an excess are left as they are, even where the
  // start violates them.
  const auto cover = [&](OpfIndex excess, double violation) {
    if (excess >= 0) start_[excess] = std::max(least_excess, violation + to_spare);
  };
  for (const OpfBranch& branch : model_.branches) {
    if (branch.limit < 0) continue;
    cover(branch.excess_f, values.h[2 * branch.limit]);
    cover(branch.excess_t, values.h[2 * branch.limit + 1]);
  }
  for (std::size_t i = 0; i < model_.bounds.size(); ++i) cover(model_.bounds[i].excess, values.h[first_bound_ + i]);
}

// An excess pays off only where keeping the limit costs more than its price, and the multiplier mu
// tells what keeping it costs. Where no multiplier lies above its price, the solution with hard
// limits is also good enough with soft ones, and optimise_island saves the second solve.
bool NonlinearOpfProblem::suits_prices(const arma::vec& mu) const {
  const auto suits = [&](double price, arma::uword limit) {
    constexpr double nearly = 1.001;  // a solver comes near the price, from either side
    // A limit without a positive price passes whatever its multiplier. With a price of 100, a
    // multiplier of 100.05 still passes and 101 does not.
    return !(price > 0.0) || mu(limit) <= nearly * price;
  };
  for (const OpfBranch& branch : model_.branches) {
    const OpfIndex limit = 2 * branch.limit;
    // The test for a limit must come first: without one, `limit` is negative and no place in mu.
    if (branch.limit >= 0 && !(suits(branch.price, limit) && suits(branch.price, limit + 1))) return false;
  }
  for (std::size_t i = 0; i < model_.bounds.size(); ++i) {
    if (!suits(model_.bounds[i].price, first_bound_ + i)) return false;
  }
  return true;
}

// The value is that of the objective, so it contains the price of excesses and any charge on
// currents, and still has the scale of the solver.
double NonlinearOpfProblem::cost_at(const arma::vec& x) {
  NlpFunctionValues values;
  evaluate(x, values);
  return values.f;
}

// Makes current cost something for its own sake, so that the solver has a reason to pull I_vsc
// down to what the powers need. The charge stays for all later solves of this problem. It has no
// effect on voltages or powers, so what move_to has stored remains valid.
void NonlinearOpfProblem::charge_currents(double price) {
  for (const OpfIndex I : model_.variable.I_vsc) {
    if (I >= 0) cost_1_[I] = price;
  }
}

// Brings the stored state (at_, V_ and powers_) to x. Each public method that reads this state has
// to call it first, directly or through another one.
void NonlinearOpfProblem::move_to(const arma::vec& x) {
  // The solver asks for values and derivatives at the same x in turn, and the branch powers are
  // then worked out once. The comparison is exact, as even a tiny step must count.
  if (x_.n_elem == x.n_elem && std::ranges::equal(x_, x)) return;
  // Fixed quantities get their values here, once. Later moves overwrite the variables alone.
  if (x_.is_empty()) at_ = model_.start;
  x_ = x;
  for_each_variable(model_.variable, at_, [&](double& value, arma::uword i) { value = x[i]; });
  V_ = polar_voltage(at_.Vm, at_.Va);
  powers_.resize(model_.branches.size());
  for (std::size_t i = 0; i < powers_.size(); ++i) {
    const OpfBranch& b = model_.branches[i];
    const std::size_t k = b.element;
    const double gain = at_.tap_gain[k];
    // The variable is the gain, while the two-port takes its inverse: a gain of 1.25 goes in as
    // 0.8. Branches whose taps are fixed use the admittances that are ready in `b.y`.
    const TwoPort y = b.has_taps ? b.model.two_port(1.0 / gain, at_.tap_angle[k]) : b.y;
    powers_[i] = BranchPower(y, V_[b.F], V_[b.T], at_.Vm[b.F], at_.Vm[b.T], gain);
  }
}

// Reports the current that the powers really need, not the variable I_vsc, which may lie above it
// as long as the current is only an inequality. Pac = 0.3, Qac = 0.4 and Vm = 1 give 0.5, whatever
// x says. The stored at_ keeps the variable.
OpfPoint NonlinearOpfProblem::point_at(const arma::vec& x) {
  move_to(x);
  OpfPoint point = at_;
  for (const OpfConverter& c : model_.converters) {
    point.I_vsc[c.element] = std::hypot(at_.Pac[c.element], at_.Qac[c.element]) / at_.Vm[c.T];
  }
  return point;
}

OpfFlows NonlinearOpfProblem::flows_at(const arma::vec& x) {
  move_to(x);
  // The flows are numbered by element, not by place in `model_.branches`. Elements that have no
  // entry there keep a flow of 0.
  const arma::uword n_branches = model_.start.tap_gain.n_elem;
  OpfFlows flows{.V = V_,
                 .Sbus = branch_powers(),
                 .Sf = arma::cx_vec(n_branches, arma::fill::zeros),
                 .St = arma::cx_vec(n_branches, arma::fill::zeros)};
  for (std::size_t i = 0; i < powers_.size(); ++i) {
    flows.Sf[model_.branches[i].element] = powers_[i].Sf();
    flows.St[model_.branches[i].element] = powers_[i].St();
  }
  return flows;
}

// Tells how much power converters burn only on paper. Losses grow with I_vsc, so where power has
// no value or a negative one, the solver may raise the variable above the real current to get rid
// of some. The result is the largest such surplus of one converter, and solve_model turns to exact
// currents when it is too large.
double NonlinearOpfProblem::false_losses_at(const arma::vec& x) {
  const OpfPoint point = point_at(x);
  double most = 0.0;
  for (const OpfConverter& c : model_.converters) {
    const std::size_t k = c.element;
    // at_ holds the current of the solver and `point` the real one. With alpha2 = 0.01, alpha3 = 0
    // and currents of 0.5 and 0.2, the surplus is 0.003.
    most = std::max(most, converter_losses(k, at_.I_vsc[k]) - converter_losses(k, point.I_vsc[k]));
  }
  return most;
}

// Values

arma::cx_vec NonlinearOpfProblem::branch_powers() const {
  arma::cx_vec S(V_.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < powers_.size(); ++i) {
    S[model_.branches[i].F] += powers_[i].Sf();
    S[model_.branches[i].T] += powers_[i].St();
  }
  return S;
}

// What leaves a bus counts as positive, and the result is 0 where the bus is balanced.
// branch_powers and the voltages must already stand at x.
arma::cx_vec NonlinearOpfProblem::power_balance() const {
  const NumericalCircuit& island = *model_.island;
  arma::cx_vec S = branch_powers() - injections_at(-model_.S, -model_.I, -model_.Y, at_.Vm);
  for (std::size_t k = 0; k < at_.Bsh.n_elem; ++k) {
    if (at_.Bsh[k] == 0.0) continue;
    const auto bus = island.shunt_data.bus_idx[k];
    // A positive Bsh delivers reactive power: 0.1 at a voltage of 1.1 lowers the imaginary part by
    // 0.121.
    S[bus] -= j * at_.Bsh[k] * at_.Vm[bus] * at_.Vm[bus];
  }
  // The share is complex, so one list serves active and reactive power: a generator's Qg has an
  // imaginary share. Shares are constant, which is why these terms add slopes but no curvature.
  for (const auto& [bus, variable, share] : model_.injections) S[bus] -= share * x_[variable];
  return S;
}

double NonlinearOpfProblem::converter_losses(std::size_t k, double I) const {
  const VscData& data = model_.island->vsc_data;
  return data.alpha1[k] + (data.alpha2[k] + data.alpha3[k] * I) * I;
}

void NonlinearOpfProblem::evaluate(const arma::vec& x, NlpFunctionValues& values) {
  move_to(x);
  // With the element-wise product inside, the sum is c1 x + c2 x² for each variable.
  values.f = model_.fixed_cost + arma::dot(cost_1_ + model_.cost_2 % x, x);

  // set_size leaves the contents undefined, so the loops below have to write every row of g, and
  // likewise of h.
  values.g.set_size(n_equalities_);
  const arma::cx_vec S = power_balance();
  for (std::size_t bus = 0; bus < S.n_elem; ++bus) {
    values.g[bus] = S[bus].real();
    // DC buses have no reactive row, and their imaginary part is dropped.
    if (model_.Q_row[bus] >= 0) values.g[model_.Q_row[bus]] = S[bus].imag();
  }

  values.h.set_size(first_bound_ + model_.bounds.size());
  const auto excess = [&](OpfIndex variable) { return variable < 0 ? 0.0 : x[variable]; };
  for (std::size_t i = 0; i < powers_.size(); ++i) {
    const OpfBranch& branch = model_.branches[i];
    if (branch.limit < 0) continue;
    // Squares are compared, since |S| has no slope at 0. A rating of 1 and a flow of 1.2 give
    // 0.44, and the excess is therefore in squared per unit too.
    values.h[2 * branch.limit] = std::norm(powers_[i].Sf()) - branch.rating2 - excess(branch.excess_f);
    values.h[2 * branch.limit + 1] = std::norm(powers_[i].St()) - branch.rating2 - excess(branch.excess_t);
  }
  for (std::size_t i = 0; i < model_.capabilities.size(); ++i) {
    const auto& [k, bus, rating] = model_.capabilities[i];
    const double most = rating * at_.Vm[bus];
    values.h[first_capability_ + i] = at_.Pg[k] * at_.Pg[k] + at_.Qg[k] * at_.Qg[k] - most * most;
  }
  for (std::size_t i = 0; i < model_.converters.size(); ++i) {
    const OpfConverter& c = model_.converters[i];
    const std::size_t k = c.element;
    // Both powers flow into the converter, so their sum is what it burns: with losses of 0.02 and
    // Pdc = 1, Pac is -0.98.
    values.g[model_.n_balances + i] = converter_losses(k, at_.I_vsc[k]) - at_.Pac[k] - at_.Pdc[k];
    if (c.current < 0) continue;
    // The same expression is either held at 0 or only kept from being positive. In the second case
    // I_vsc may lie above the real current.
    double& row =
        model_.has_exact_currents ? values.g[first_exact_current_ + c.current] : values.h[first_current_ + c.current];
    row = ConverterCurrent(at_.Pac[k], at_.Qac[k], at_.Vm[c.T], at_.I_vsc[k], c.rest).excess;
  }
  for (std::size_t i = 0; i < model_.bounds.size(); ++i) {
    const OpfBound& bound = model_.bounds[i];
    const double limit = bound.other < 0 ? bound.value : bound.value + bound.slope * x[bound.other];
    // The sign is 1 for an upper and -1 for a lower limit. A voltage of 0.92 under a lower limit
    // of 0.95 gives 0.03, a violation, before the excess is taken off.
    values.h[first_bound_ + i] = bound.sign * (x[bound.variable] - limit) - excess(bound.excess);
  }
}

// Derivatives

void NonlinearOpfProblem::differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu,
                                        NlpDerivatives& derivatives) {
  // Values of the devices are read from at_ from here on. Every term in evaluate needs its
  // counterpart in the calls below, in the same row: a missing one gives the solver wrong steps,
  // not an error.
  move_to(x);
  Jg_.begin();
  Jh_.begin();
  H_.begin();

  // Re(conj(price) S) is what the balance of a bus adds to the Lagrangian.
  arma::cx_vec prices(V_.n_elem);
  for (std::size_t bus = 0; bus < prices.n_elem; ++bus) {
    const OpfIndex Q = model_.Q_row[bus];
    // The multiplier of active power is the real part and that of reactive power the imaginary
    // one. Without a reactive row the price is 0, so curvature in that direction drops out.
    prices[bus] = {lambda[bus], Q < 0 ? 0.0 : lambda[Q]};
  }
  differentiate_branches(prices, mu);
  differentiate_given_devices(prices);
  for (const auto& [bus, variable, share] : model_.injections) add_to_balance(bus, variable, -share);
  differentiate_converters(lambda, mu);
  differentiate_capabilities(mu);
  differentiate_bounds();
  for (std::size_t i = 0; i < x.n_elem; ++i) H_.add(i, i, 2.0 * model_.cost_2[i]);

  derivatives.df = cost_1_ + 2.0 * model_.cost_2 % x;
  derivatives.Jg = Jg_.end();
  derivatives.Jh = Jh_.end();
  derivatives.H = H_.end();
}

// Splits a complex slope into the rows of active and reactive power. The reactive row is negative
// at DC buses, as is the variable of a fixed quantity, and such entries must not reach the matrix.
void NonlinearOpfProblem::add_to_balance(arma::uword bus, OpfIndex variable, Complex slope) {
  Jg_.add(static_cast<OpfIndex>(bus), variable, slope.real());
  Jg_.add(model_.Q_row[bus], variable, slope.imag());
}

// d|S|² = 2 Re(conj(S) dS) and d²|S|² = 2 Re(conj(S) d²S + conj(dS) dS), so that a flow limit adds 2 mu S to the price
// of the power S.
void NonlinearOpfProblem::differentiate_branches(const arma::cx_vec& prices, const arma::vec& mu) {
  for (std::size_t i = 0; i < powers_.size(); ++i) {
    const OpfBranch& branch = model_.branches[i];
    const BranchPower& power = powers_[i];
    // Without free taps, only the first 4 variables of the branch can change, and the slopes by
    // the taps are left out.
    const std::size_t n = branch.has_taps ? n_branch_variables : 4;
    const OpfIndex row = 2 * branch.limit;
    const bool is_limited = branch.limit >= 0;
    const Complex by_Sf = 2.0 * power.Sf();
    const Complex by_St = 2.0 * power.St();
    const double mu_f = is_limited ? mu[row] : 0.0;
    const double mu_t = is_limited ? mu[row + 1] : 0.0;
    const BranchSlopes d = branch_slopes(power);
    const auto curvature = branch_curvature(power, prices[branch.F] + mu_f * by_Sf, prices[branch.T] + mu_t * by_St);
    for (std::size_t u = 0; u < n; ++u) {
      const OpfIndex variable = branch.variables[u];
      if (variable < 0) continue;
      add_to_balance(branch.F, variable, d.Sf[u]);
      add_to_balance(branch.T, variable, d.St[u]);
      if (is_limited) {
        Jh_.add(row, variable, inner_product(by_Sf, d.Sf[u]));
        Jh_.add(row + 1, variable, inner_product(by_St, d.St[u]));
      }
      // The curvature is symmetric, so half of the pairs is worked out and mirrored below. The
      // diagonal must go in once only.
      for (std::size_t v = u; v < n; ++v) {
        // This is the part conj(dS) dS of the limits. The part with d²S is already in `curvature`,
        // through the raised prices.
        const double by_limits =
            2.0 * (mu_f * inner_product(d.Sf[u], d.Sf[v]) + mu_t * inner_product(d.St[u], d.St[v]));
        const double value = curvature[u][v] + by_limits;
        H_.add(variable, branch.variables[v], value);
        if (u != v) H_.add(branch.variables[v], variable, value);
      }
    }
    if (is_limited) {
      Jh_.add(row, branch.excess_f, -1.0);
      Jh_.add(row + 1, branch.excess_t, -1.0);
    }
  }
}

void NonlinearOpfProblem::differentiate_given_devices(const arma::cx_vec& prices) {
  for (std::size_t bus = 0; bus < prices.n_elem; ++bus) {
    const Complex Y = std::conj(model_.Y[bus]);
    const OpfIndex Vm = model_.variable.Vm[bus];
    add_to_balance(bus, Vm, std::conj(model_.I[bus]) + 2.0 * Y * at_.Vm[bus]);
    H_.add(Vm, Vm, 2.0 * inner_product(prices[bus], Y));
  }
  const ShuntData& shunts = model_.island->shunt_data;
  for (std::size_t k = 0; k < shunts.nelm; ++k) {
    const OpfIndex B = model_.variable.Bsh[k];
    // A fixed shunt of 0 adds nothing. A variable one must stay, even where it is 0 at this x: its
    // slope is not 0, and the pattern of the matrices has to be the same at all points.
    if (B < 0 && at_.Bsh[k] == 0.0) continue;
    const auto bus = static_cast<arma::uword>(shunts.bus_idx[k]);
    const double V = at_.Vm[bus];
    const OpfIndex Vm = model_.variable.Vm[bus];
    add_to_balance(bus, B, -j * V * V);
    add_to_balance(bus, Vm, -2.0 * j * at_.Bsh[k] * V);
    H_.add(Vm, Vm, -2.0 * at_.Bsh[k] * prices[bus].imag());
    // Reactive power depends on the product of B and Vm², so there is a mixed derivative, which
    // goes into both halves of H.
    for (const auto& [row, column] : {std::pair(Vm, B), std::pair(B, Vm)}) {
      H_.add(row, column, -2.0 * V * prices[bus].imag());
    }
  }
}

void NonlinearOpfProblem::differentiate_converters(const arma::vec& lambda, const arma::vec& mu) {
  const VscData& data = model_.island->vsc_data;
  for (std::size_t i = 0; i < model_.converters.size(); ++i) {
    const OpfConverter& c = model_.converters[i];
    const std::size_t k = c.element;
    const OpfPlaces& places = model_.variable;
    // The order has to match that of the slopes and curvatures in ConverterCurrent.
    const std::array<OpfIndex, 4> variables{places.Pac[k], places.Qac[k], places.Vm[c.T], places.I_vsc[k]};
    const auto losses = static_cast<OpfIndex>(model_.n_balances + i);
    const OpfIndex I = places.I_vsc[k];
    Jg_.add(losses, places.Pac[k], -1.0);
    Jg_.add(losses, places.Pdc[k], -1.0);
    Jg_.add(losses, I, data.alpha2[k] + 2.0 * data.alpha3[k] * at_.I_vsc[k]);
    H_.add(I, I, 2.0 * data.alpha3[k] * lambda[losses]);

    if (c.current < 0) continue;
    const bool is_exact = model_.has_exact_currents;
    // The row must be the one that evaluate fills, and the multiplier comes from lambda or mu to
    // match. Mixing them up would weigh the curvature by another constraint.
    const auto row = static_cast<OpfIndex>(is_exact ? first_exact_current_ : first_current_) + c.current;
    const double multiplier = is_exact ? lambda[row] : mu[row];
    const ConverterCurrent current(at_.Pac[k], at_.Qac[k], at_.Vm[c.T], at_.I_vsc[k], c.rest);
    for (std::size_t u = 0; u < 4; ++u) {
      (is_exact ? Jg_ : Jh_).add(row, variables[u], current.slope[u]);
      // Both loops run over all 4 variables, so each mixed term lands in both halves without
      // mirroring.
      for (std::size_t v = 0; v < 4; ++v) H_.add(variables[u], variables[v], multiplier * current.curvature(u, v));
    }
  }
}

void NonlinearOpfProblem::differentiate_capabilities(const arma::vec& mu) {
  for (std::size_t i = 0; i < model_.capabilities.size(); ++i) {
    const auto& [k, bus, rating] = model_.capabilities[i];
    const auto row = static_cast<OpfIndex>(first_capability_ + i);
    // Each capability is a sum of factor · value², so slopes are 2 · factor · value and H gets
    // entries on its diagonal alone.
    const auto add = [&](OpfIndex variable, double value, double factor) {
      Jh_.add(row, variable, 2.0 * factor * value);
      H_.add(variable, variable, 2.0 * factor * mu[row]);
    };
    add(model_.variable.Pg[k], at_.Pg[k], 1.0);
    add(model_.variable.Qg[k], at_.Qg[k], 1.0);
    // The voltage enters as -(rating Vm)²: more voltage widens the limit, and its curvature is
    // negative.
    add(model_.variable.Vm[bus], at_.Vm[bus], -rating * rating);
  }
}

// Bounds are linear, so they add nothing to H and need no multipliers.
void NonlinearOpfProblem::differentiate_bounds() {
  for (std::size_t i = 0; i < model_.bounds.size(); ++i) {
    const OpfBound& bound = model_.bounds[i];
    const auto row = static_cast<OpfIndex>(first_bound_ + i);
    Jh_.add(row, bound.variable, bound.sign);
    Jh_.add(row, bound.other, -bound.sign * bound.slope);
    Jh_.add(row, bound.excess, -1.0);
  }
}

// Names

std::string NonlinearOpfProblem::equality_name(std::size_t k) const {
  const TextColumn& buses = model_.island->bus_data.names;
  if (k < buses.size()) return "the active power of bus " + buses[k];
  if (k >= model_.n_balances) {
    return "the losses of converter " + model_.island->vsc_data.names[model_.converters[k - model_.n_balances].element];
  }
  // Reactive rows exist for AC buses alone, so the bus can't be computed from k and is looked up.
  const auto bus = std::ranges::find(model_.Q_row, static_cast<OpfIndex>(k));
  return "the reactive power of bus " + buses[bus - model_.Q_row.begin()];
}

namespace {

/// The bus says which one is meant: units of MATPOWER files share one name.
std::string place_of_generator(const NumericalCircuit& island, std::size_t k) {
  return " at bus " + island.bus_data.names[island.generator_data.bus_idx[k]];
}

}  // namespace

// Undoes the numbering of the constructor, so the blocks must be tested in the same order. With
// exact currents the block of currents is empty and no k falls into it.
std::string NonlinearOpfProblem::inequality_name(std::size_t k) const {
  const NumericalCircuit& island = *model_.island;
  if (k < first_capability_) {
    // Rows 6 and 7 are the two ends of the branch with limit 3, and both get the same name.
    const auto branch = std::ranges::find(model_.branches, static_cast<OpfIndex>(k / 2), &OpfBranch::limit);
    return "the rating of branch " + island.passive_branch_data.names[branch->element];
  }
  if (k < first_current_) {
    const auto generator = model_.capabilities[k - first_capability_].generator;
    return "the rating of generator " + island.generator_data.names[generator] + place_of_generator(island, generator);
  }
  if (k < first_bound_) {
    const auto converter =
        std::ranges::find(model_.converters, static_cast<OpfIndex>(k - first_current_), &OpfConverter::current);
    return "the current of converter " + island.vsc_data.names[converter->element];
  }
  const OpfBound& bound = model_.bounds[k - first_bound_];
  const OpfSubject& subject = model_.variables[bound.variable];
  return (bound.sign > 0.0 ? "the upper limit of the " : "the lower limit of the ") + subject.text() +
         (subject.names == &island.generator_data.names ? place_of_generator(island, subject.element) : "");
}

std::string NonlinearOpfProblem::excess_text(std::size_t k, double h) const {
  const auto text = [](double value, const char* unit) { return zelk::format("{:.4g} {}", value, unit); };
  const double Sbase = model_.island->Sbase;
  const auto beyond = [&](double rating2) {
    // Undoes the squares: with a rating of 1, h = 0.44 and a base of 100 MVA, the flow is 20 MVA
    // too large.
    return text(Sbase * (std::sqrt(rating2 + h) - std::sqrt(rating2)), "MVA");
  };
  if (k < first_capability_) {
    return beyond(std::ranges::find(model_.branches, static_cast<OpfIndex>(k / 2), &OpfBranch::limit)->rating2);
  }
  if (k < first_current_) return beyond(std::pow(model_.capabilities[k - first_capability_].rating, 2));
  // Only bounds have a quantity to ask, and the test of k comes first because the subtraction
  // would wrap around for smaller rows. Angles, voltages and currents are not scaled by Sbase.
  const bool is_power =
      k >= first_bound_ &&
      std::string_view(model_.variables[model_.bounds[k - first_bound_].variable].quantity).contains("power");
  return is_power ? text(Sbase * h, "MVA") : text(h, "pu");
}

}  // namespace zelk
