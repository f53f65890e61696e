/*
 * Computes the reactive limits of machines and builds generators and batteries from their argument
 * structs. A generator owns a capability curve, which is either given as points or derived from
 * its rating and limits, and which answers queries by interpolation. Applying a power factor
 * rewrites the reactive power from the active power, step by step where the series vary. A battery
 * translates its arguments into those of a generator, lets that constructor run, and then adds its
 * storage state.
 */
#include "engine/devices/generator.hpp"

#include <algorithm>
#include <cmath>

namespace zelk {

// The three columns keep the stored order of the points, so equal positions belong to the same
// point.
std::tuple<std::vector<double>, std::vector<double>, std::vector<double>> GeneratorQCurve::get_data_by_type() const {
  std::vector<double> P, Qmin, Qmax;
  for (const Point& point : points_) {
    P.push_back(point[0]);
    Qmin.push_back(point[1]);
    Qmax.push_back(point[2]);
  }
  return {std::move(P), std::move(Qmin), std::move(Qmax)};
}

// The first point lies at P = 0 with the limits cut to the rating; the others run evenly from the
// P where the circle starts to cut a limit up to `Snom`. With Snom 10, Qmin -6, Qmax 8 and n 3,
// the cut is at P = 6 and the points are (0, -6, 8), (8, -6, 6) and (10, 0, 0). With n = 1 the
// loop does not run, so n - 1 is never a divisor of zero.
void GeneratorQCurve::make_default_q_curve(double Snom, double Qmin, double Qmax, int n) {
  if (n < 1) throw std::invalid_argument("Number of points must be at least 1.");
  const auto on_circle = [Snom](double x) { return std::sqrt(std::max(0.0, Snom * Snom - x * x)); };
  const double lowest = std::min(Snom, std::max(Qmin, -Snom));
  const double highest = std::max(-Snom, std::min(Qmax, Snom));
  const double first_cut = std::min(on_circle(lowest), on_circle(highest));  // where the circle meets the nearer limit

  points_.assign(n, {0.0, lowest, highest});
  for (int j = 1; j < n; ++j) {
    const double P = std::lerp(first_cut, Snom, static_cast<double>(j) / (n - 1));
    const double Q = on_circle(P);
    const double low = std::max(lowest, -Q);
    // The outer maximum keeps Qmax from falling below Qmin when the lower limit is positive: with
    // Snom 10 and Qmin 2, the circle gives 0 at P = 10 and both limits become 2.
    points_[j] = {P, low, std::max(low, std::min(highest, Q))};
  }
}

std::pair<double, double> GeneratorQCurve::get_q_limits(double P) const {
  if (points_.empty()) throw std::invalid_argument("The reactive power curve has no points.");
  const auto active_power = [](const Point& point) { return point[0]; };
  // Interpolation needs ascending P, but the points may be stored in any order. A sorted copy
  // answers instead, so the stored order stays as it was given; the copy is in order and does not
  // come back here.
  if (!std::ranges::is_sorted(points_, {}, active_power)) {
    std::vector<Point> in_order = points_;
    std::ranges::stable_sort(in_order, {}, active_power);
    return GeneratorQCurve(std::move(in_order)).get_q_limits(P);
  }
  // Finds the first point whose P is not below the one asked for. Hence a[0] < P <= b[0] further
  // down, and the divisor is positive even when several points share the same P. Between (0, -6,
  // 8) and (8, -6, 6), a P of 4 has position 0.5 and yields (-6, 7).
  const auto next = std::ranges::lower_bound(points_, P, {}, active_power);
  if (next == points_.begin()) return {points_.front()[1], points_.front()[2]};
  if (next == points_.end()) return {points_.back()[1], points_.back()[2]};
  const Point& a = *(next - 1);
  const Point& b = *next;
  const double position = (P - a[0]) / (b[0] - a[0]);
  return {std::lerp(a[1], b[1], position), std::lerp(a[2], b[2], position)};
}

// Compares position by position, so the same points in another order, or a different number of
// them, make the curves unequal.
bool GeneratorQCurve::operator==(const GeneratorQCurve& other) const {
  constexpr double tolerance = 1e-6;
  return std::ranges::equal(points_, other.points_, [](const Point& a, const Point& b) {
    return std::ranges::none_of(std::array{0, 1, 2}, [&](int i) { return std::abs(a[i] - b[i]) > tolerance; });
  });
}

// The points are moved into `q_curve`, so `custom_q_points` asks the curve and not the emptied
// argument; this relies on the curve being declared before the flag.
Generator::Generator(GeneratorArgs a)
    : InjectionParent(injection_args(a, {.cost = a.Cost, .device_type = DeviceType::GeneratorDevice})),
      control_bus(a.nt, nullptr),
      P(a.nt, a.P, false),
      Pmin(a.nt, a.Pmin),
      Pmax(a.nt, a.Pmax),
      Q(a.nt, a.Q, false),
      power_factor(a.nt, a.power_factor),
      qmin_set(a.nt, a.Qmin),
      qmax_set(a.nt, a.Qmax),
      srap_enabled(a.nt, a.srap_enabled),
      Vset(a.nt, a.vset),
      Cost2(a.nt, a.Cost2),
      Cost0(a.nt, a.Cost0),
      enabled_dispatch(a.nt, a.enabled_dispatch),
      must_run(a.nt, a.must_run),
      R1(a.r1),
      X1(a.x1),
      R0(a.r0),
      X0(a.x0),
      R2(a.r2),
      X2(a.x2),
      rs(a.rs),
      xs(a.xs),
      xm(a.xm),
      rr(a.rr),
      xr(a.xr),
      freq(a.freq),
      tpe(std::move(a.tpe)),
      is_static_generator(a.is_static_generator),
      market_unit(std::move(a.market_unit)),
      market_unit_share(a.nt, a.market_unit_share),
      control_mode(a.control_mode),
      k_droop(a.k_droop),
      dead_band(a.dead_band),
      Snom(a.Snom),
      use_reactive_power_curve(a.use_reactive_power_curve),
      q_curve(std::move(a.q_points)),
      custom_q_points(!q_curve.get_data().empty()),
      startup_cost(a.startup_cost),
      shutdown_cost(a.shutdown_cost),
      min_time_up(a.min_time_up),
      min_time_down(a.min_time_down),
      ramp_up(a.ramp_up),
      ramp_down(a.ramp_down),
      Sbase(a.Sbase) {
  // A single point makes the limits the same for every P, since the curve is constant on both
  // sides of it.
  if (!custom_q_points) q_curve.make_default_q_curve(a.Snom, a.Qmin, a.Qmax, 1);
  // A false flag only turns voltage control into Q control; other modes stay as given, and a true
  // flag does not force voltage control.
  if (!a.is_controlled && is_controlled()) set_is_controlled(false);
}

namespace {

/// Q = P tan(acos(pf)); factors outside [-1, 1] give Q = P, and one of 0 leaves Q.
double reactive_power(double P, double pf, double Q) {
  // A factor of 0.8 gives sqrt(1.5625 - 1) = 0.75, so 100 MW go with 75 MVAr, and -0.8 gives -75.
  // A factor below -1 gives -P, as the sign is applied afterwards.
  const double tangent = std::abs(pf) <= 1.0 ? std::sqrt(1.0 / (pf * pf) - 1.0) : 1.0;
  if (!std::isfinite(tangent)) return Q;
  return P * (pf >= 0.0 ? tangent : -tangent);
}

}  // namespace

void Generator::apply_power_factor(double pf) { apply_power_factor(Profile<double>(power_factor.size(), pf)); }

// The size is checked before anything is assigned, so a rejected series leaves the generator
// unchanged.
void Generator::apply_power_factor(Profile<double> factors) {
  if (factors.size() != Q.size()) throw std::length_error("Trying to set Q profile with a different array size!");
  power_factor = std::move(factors);
  // One value serves all steps only if all three are constant; Q counts too, because a factor of 0
  // keeps its old value.
  if (P.is_constant() && power_factor.is_constant() && Q.is_constant()) {
    Q.fill(reactive_power(P.default_value(), power_factor.default_value(), Q.default_value()));
    return;
  }
  std::vector<double> values = Q.to_list();
  for (std::size_t t = 0; t < values.size(); ++t) values[t] = reactive_power(P.get(t), power_factor.get(t), values[t]);
  Q.init_from_values(values);
}

// Starting below zero lets a share of 0 still name a technology. Of equal shares, the first one
// met is kept.
std::string Generator::technology_name() const {
  std::string name = "Other";
  double largest = -1.0;
  for (const auto& [idtag, association] : technologies.data()) {
    if (association.value <= largest) continue;
    largest = association.value;
    name = std::visit([](const auto& technology) { return technology->name; }, association.api_object());
  }
  return name;
}

namespace {

// Copies, because the battery's constructor still reads its arguments afterwards. Whatever is not
// listed, such as `Cost2`, `must_run` or `q_points`, keeps the generator's default.
GeneratorArgs generator_args(const BatteryArgs& a) {
  return {.nt = a.nt,
          .bus = a.bus,
          .name = a.name,
          .idtag = a.idtag,
          .code = a.code,
          .P = a.P,
          .Q = a.Q,
          .vset = a.vset,
          .is_controlled = a.is_controlled,
          .Qmin = a.Qmin,
          .Qmax = a.Qmax,
          .Snom = a.Snom,
          .active = a.active,
          .Pmin = a.Pmin,
          .Pmax = a.Pmax,
          .Cost = a.Cost,
          .Sbase = a.Sbase,
          .enabled_dispatch = a.enabled_dispatch,
          .mttf = a.mttf,
          .mttr = a.mttr,
          .r1 = a.r1,
          .x1 = a.x1,
          .r0 = a.r0,
          .x0 = a.x0,
          .r2 = a.r2,
          .x2 = a.x2,
          .capex = a.capex,
          .opex = a.opex,
          .srap_enabled = a.srap_enabled,
          .build_status = a.build_status,
          .control_mode = a.control_mode,
          .power_factor = a.power_factor};
}

}  // namespace

// `min_energy` and `energy` are worked out here once: an Enom of 100 with a soc of 0.8 gives 80
// MWh. Assigning `Enom` or `soc` later does not update them.
Battery::Battery(BatteryArgs a)
    : Generator(generator_args(a)),
      charge_efficiency(a.charge_efficiency),
      discharge_efficiency(a.discharge_efficiency),
      max_soc(a.max_soc),
      min_soc(a.min_soc),
      min_soc_charge((a.min_soc + a.max_soc) * 0.5),
      charge_per_cycle(a.charge_per_cycle),
      discharge_per_cycle(a.discharge_per_cycle),
      Enom(a.Enom),
      soc_0(a.soc),
      soc(a.soc),
      min_energy(a.min_soc * a.Enom),
      energy(a.Enom * a.soc) {
  // The generator's constructor has already set its own type, so this must come after it.
  device_type = DeviceType::BatteryDevice;
}

}  // namespace zelk
