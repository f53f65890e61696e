/*
 * Turns the compiled data of one island into the plain tables that describe its optimal power flow
 * to a solver. One builder holds the growing model, and `build` runs its steps in a fixed order,
 * because later steps look up variables and start values that earlier ones set. The steps share
 * one pattern: `choose` decides whether a quantity becomes a variable or stays given, and `feed`
 * then enters it into the balance of its bus, either as an injection or as a part of the constant
 * power there. Excesses of limits are further variables with a price, created along with the
 * limits that they loosen.
 */
#include "engine/simulations/opf/nonlinear/opf_model.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/two_ports.hpp"
#include "engine/devices/branch.hpp"
#include "engine/simulations/opf/nonlinear/capability_curve.hpp"
#include "engine/simulations/opf/nonlinear/even_voltages.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"

namespace zelk {

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

// The defaults leave a quantity unlimited. The unit is the caller's: `choose` takes these numbers
// as they are, so whoever has MW or MVAr divides by `Sbase_` first.
struct Limits {
  double lower = -infinity;
  double upper = infinity;
  double excess_cost = 0.0;  // 0: they hold
};

// For a single use: `build` moves the model out. The members `variable` and `start` of the model
// answer together where a quantity stands: an index of -1 means that its entry in `start` is its
// given value, otherwise that entry is where the solver begins.
class ModelBuilder {
 public:
  ModelBuilder(const NumericalCircuit& island, const OptimalPowerFlowOptions& options, bool within_limits)
      : island_(island),
        Sbase_(island.Sbase),
        has_prices_(options.acopf_mode == AcOpfMode::ACOPFslacks),
        may_exceed_(has_prices_ && !within_limits),
        limits_apparent_power_(options.ips_control_q_limits) {
    model_.island = &island;
    const std::size_t buses = island.bus_data.nbus;
    const std::size_t generators = island.generator_data.nelm;
    const std::size_t batteries = island.battery_data.nelm;
    const std::size_t shunts = island.shunt_data.nelm;
    const std::size_t branches = island.passive_branch_data.nelm;
    const std::size_t lines = island.hvdc_data.nelm;
    const std::size_t converters = island.vsc_data.nelm;
    // One size for each column, in the same order as `OpfQuantities::columns()`, since the loop
    // pairs them by position. A new column needs its size at the same place here.
    const std::array sizes{buses, buses, generators, generators, batteries,  shunts,     branches,  branches,
                           lines, lines, lines,      converters, converters, converters, converters};
    // Zeros and -1 make what later steps skip, such as a generator out of service, a given
    // quantity of zero.
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      (model_.start.*OpfPoint::columns()[i]).zeros(sizes[i]);
      (model_.variable.*OpfPlaces::columns()[i]).assign(sizes[i], -1);
    }
  }

  // Branches come first, as taps and flow limits are written into them. Buses come before the
  // taps, which copy the indices of the voltages. The given devices assign S and Y as a whole, so
  // they must precede the units and links, which subtract from them. The costs grow with each
  // variable and become vectors only at the end.
  OpfModel build() && {
    add_branches();
    add_buses();
    even_out_voltages(model_);
    add_given_devices();
    add_generators();
    add_batteries();
    add_neighbouring_grids();
    add_shunts();
    add_taps();
    add_flow_limits();
    add_hvdc_lines();
    add_converters();
    model_.cost_1 = arma::vec(cost_1_);
    model_.cost_2 = arma::vec(cost_2_);
    return std::move(model_);
  }

 private:
  // Variables

  OpfIndex add_variable(const OpfSubject& subject, double cost_1 = 0.0) {
    // The three lists grow together, so that one index serves the subject and both costs. The
    // order in which the steps ask for variables is therefore their order in x.
    model_.variables.push_back(subject);
    cost_1_.push_back(cost_1);
    cost_2_.push_back(0.0);
    return static_cast<OpfIndex>(model_.variables.size() - 1);
  }

  /// What goes beyond a limit, at a price; -1 where nothing may.
  OpfIndex add_excess(const OpfSubject& subject, double cost) {
    // Without an excess, the limit holds. A price of zero counts as none, because an excess that
    // costs nothing would make the limit meaningless.
    if (!may_exceed_ || !(cost > 0.0)) return -1;
    model_.dearest_excess = std::max(model_.dearest_excess, cost);
    const OpfIndex excess = add_variable(subject, cost);
    // With the sign -1 and the value 0 this reads -x <= 0: an excess can't be negative, or it
    // would tighten its limit and earn money.
    model_.bounds.push_back({.variable = excess, .sign = -1.0, .value = 0.0});
    return excess;
  }

  // The sign 1 makes an upper limit and -1 a lower one: for a lower limit of 0.9, -(x - 0.9) <=
  // excess. An infinite limit adds no row. The price is stored even if no excess is allowed, so
  // that the multiplier of the limit can still be compared with it.
  void add_bound(const OpfSubject& subject, OpfIndex variable, double sign, double value, double excess_cost) {
    if (!std::isfinite(value)) return;
    model_.bounds.push_back({variable, sign, value, excess_cost, add_excess(subject, excess_cost)});
  }

  /// Leaves the quantity to the solver, unless its limits leave no choice.
  void choose(double& start, OpfIndex& variable, const Limits& limits, const OpfSubject& subject) {
    constexpr double least_choice = 1e-9;  // per unit: between nearer limits no solver finds room
    if (!(std::abs(limits.upper - limits.lower) >= least_choice)) {
      start = limits.upper;
      return;
    }
    // The start is moved between the limits before the variable exists. For example, 0.1 with an
    // upper limit of 0.05 starts at 0.05.
    start = std::max(std::min(start, limits.upper), limits.lower);
    variable = add_variable(subject);
    add_bound(subject, variable, 1.0, limits.upper, limits.excess_cost);
    add_bound(subject, variable, -1.0, limits.lower, limits.excess_cost);
  }

  // Branches and buses

  void add_branches() {
    const PassiveBranchData& data = island_.passive_branch_data;
    const Flags conducting = island_.get_conducting_branches();
    for (std::size_t k = 0; k < data.nelm; ++k) {
      // A branch that doesn't conduct has no entry, so a place in `branches` is not the number of
      // the element; `element` keeps that.
      if (!conducting[k]) continue;
      model_.branches.push_back({.element = k,
                                 .F = static_cast<arma::uword>(data.F[k]),
                                 .T = static_cast<arma::uword>(data.T[k]),
                                 .model = pi_model(data, island_.active_branch_data, k),
                                 .y = {}});
    }
  }

  /// The angles of each AC area refer to its first slack bus, else to its strongest source.
  void refer_angles() {
    const BusData& buses = island_.bus_data;
    const Bits sources = find_sources(island_);
    const arma::vec P = arma::real(island_.get_power_injections());
    const auto is_slack = [&](arma::uword bus) { return buses.bus_types[bus] == BusMode::Slack; };
    // At first each bus refers to itself, and the areas below overwrite this for their own buses.
    model_.reference = arma::regspace<arma::uvec>(0, buses.nbus - 1);
    for (const arma::uvec& area : island_.get_areas()) {
      const auto slack = std::ranges::find_if(area, is_slack);
      const arma::uword reference = slack == area.end() ? strongest_source(area, sources, P).value_or(area[0]) : *slack;
      // The reference gets no variable for its angle, since turning a whole area by one angle
      // changes no flow in it. DC buses have no angle to decide on either, though they are given a
      // reference.
      for (const auto bus : area) {
        model_.reference[bus] = reference;
        if (!buses.is_dc[bus] && bus != reference)
          model_.variable.Va[bus] = add_variable({"angle of bus", &buses.names, bus});
      }
    }
  }

  void add_buses() {
    constexpr double collapsed = 0.5;  // of the least voltage: no price makes that an operation
    const BusData& buses = island_.bus_data;
    refer_angles();
    auto next_row = static_cast<OpfIndex>(buses.nbus);
    for (std::size_t i = 0; i < buses.nbus; ++i) {
      // The rows of active power come first, one for each bus, and those of reactive power follow
      // for the AC buses. With three buses of which the second is DC, `Q_row` becomes 3, -1, 4 and
      // `n_balances` 5.
      model_.Q_row.push_back(buses.is_dc[i] ? -1 : next_row++);
      // A bus without a sensible limit has none.
      Limits limits{.excess_cost = has_prices_ ? buses.cost_v[i] + 0.1 : 0.0};
      if (buses.Vmin[i] > 0.0) limits.lower = buses.Vmin[i];
      if (buses.Vmax[i] > 0.0) limits.upper = buses.Vmax[i];
      double& Vm = model_.start.Vm[i];
      // Limits of 0.9 and 1.1 start at 1.0. If one of them is missing, the sum is infinite and the
      // start is 1.0, which `choose` still moves within the other.
      Vm = std::isfinite(limits.lower + limits.upper) ? (limits.lower + limits.upper) / 2.0 : 1.0;
      const OpfSubject voltage{"voltage of bus", &buses.names, i};
      choose(Vm, model_.variable.Vm[i], limits, voltage);
      // Where the ordinary limit may be exceeded at a price, this second one holds at any price: a
      // least voltage of 0.9 gives 0.45. Its cost of 0 keeps `add_excess` from loosening it, and
      // `add_bound` drops it if there is no least voltage.
      if (may_exceed_ && model_.variable.Vm[i] >= 0) {
        add_bound(voltage, model_.variable.Vm[i], -1.0, collapsed * limits.lower, 0.0);
      }
    }
    model_.n_balances = next_row;
    find_start_angles();
  }

  /// Those that the buses would have without load: a transformer may turn them by any angle. Given ones are zero.
  void find_start_angles() {
    const auto admittances = std::make_shared<const AdmittanceMatrices>(island_.get_admittance_matrices());
    SimulationIndices given;
    // Buses without a variable for their angle, which are the references and the DC buses. So this
    // has to run after `refer_angles`.
    given.vd = arma::find(arma::ivec(model_.variable.Va) < 0);
    const IslandProblem problem{island_, admittances, given, {}, {}, {}};
    const arma::cx_vec V(island_.bus_data.nbus, arma::fill::ones);
    model_.start.Va = arma::arg(no_load_voltages(problem, V));
  }

  void add_taps() {
    const ActiveBranchData& taps = island_.active_branch_data;
    const TextColumn& names = island_.passive_branch_data.names;
    OpfPoint& start = model_.start;
    start.tap_gain = 1.0 / taps.tap_module;
    start.tap_angle = taps.tap_angle;
    for (OpfBranch& branch : model_.branches) {
      const std::size_t k = branch.element;
      OpfIndex& gain = model_.variable.tap_gain[k];
      OpfIndex& angle = model_.variable.tap_angle[k];
      if (taps.tap_module_control_mode[k] != TapModuleControl::fixed) {
        // Inverting swaps the limits: modules from 0.8 to 1.25 give gains from 0.8 to 1.25 again,
        // but the lower one comes from the largest module. No price is given, so the limits of
        // taps hold.
        choose(start.tap_gain[k], gain, {1.0 / taps.tap_module_max[k], 1.0 / taps.tap_module_min[k]},
               {"inverse tap module of branch", &names, k});
      }
      if (taps.tap_phase_control_mode[k] != TapPhaseControl::fixed) {
        choose(start.tap_angle[k], angle, {taps.tap_angle_min[k], taps.tap_angle_max[k]},
               {"tap angle of branch", &names, k});
      }
      const auto& [Va, Vm] = std::tie(model_.variable.Va, model_.variable.Vm);
      branch.variables = {Va[branch.F], Va[branch.T], Vm[branch.F], Vm[branch.T], gain, angle};
      branch.has_taps = gain >= 0 || angle >= 0;
      // Taken after both choices, because they may have moved the start of a tap into its limits.
      // The two-port wants the module, hence the second inversion.
      branch.y = branch.model.two_port(1.0 / start.tap_gain[k], start.tap_angle[k]);
    }
  }

  void add_flow_limits() {
    const PassiveBranchData& data = island_.passive_branch_data;
    for (OpfBranch& branch : model_.branches) {
      const std::size_t k = branch.element;
      if (!data.monitor_loading[k] || !(data.rates[k] < unlimited_rate)) continue;
      // Numbers the limited branches without gaps, unlike their elements, so that the number can
      // serve as a place among the constraints.
      branch.limit = static_cast<OpfIndex>(model_.n_flow_limits++);
      // The limit is on the square of the power, and so is the excess. A rating of 50 MVA on a
      // base of 100 gives 0.25, and an excess of 0.11 then allows 0.6 per unit, as 0.6² = 0.36.
      branch.rating2 = std::pow(data.rates[k] / Sbase_, 2);
      // The addition keeps the price above zero where the overload cost is zero, as `add_excess`
      // would otherwise take the limit for a firm one.
      if (has_prices_) branch.price = data.overload_cost[k] + 0.1;
      // Each end has its own excess, because losses and charging make the powers at the two ends
      // differ.
      branch.excess_f = add_excess({"overload of branch", &data.names, k}, branch.price);
      branch.excess_t = add_excess({"overload of branch", &data.names, k}, branch.price);
    }
  }

  // Units

  void add_given_devices() {
    const LoadData& loads = island_.load_data;
    model_.S = loads.get_injections_per_bus() / Sbase_;
    model_.I = loads.get_current_injections_per_bus() / Sbase_;
    // The admittances of loads still need the division, while those of the shunts are already per
    // unit.
    model_.Y = loads.get_admittance_injections_per_bus() / Sbase_ + island_.get_yshunt_bus_pu();
  }

  // DC buses have no row for reactive power, so whatever would feed it there has to be left out.
  bool has_reactive_power(std::size_t bus) const { return model_.Q_row[bus] >= 0; }

  /// The bus gets `share` times a quantity, which is a variable or has a given value.
  void feed(arma::sword bus, double value, OpfIndex variable, std::complex<double> share) {
    const auto at = static_cast<arma::uword>(bus);
    if (variable >= 0) {
      model_.injections.push_back({at, variable, share});
    } else {
      // S counts what is taken from the bus, so a delivery lowers it: a given 0.5 with a share of
      // 1 subtracts 0.5. As the value is used up here, `choose` must have settled it before.
      model_.S[at] -= share * value;
    }
  }

  /// The limits are in MVAr.
  void add_reactive_power(arma::sword bus, double& Q, OpfIndex& variable, const Limits& limits,
                          const OpfSubject& subject) {
    if (!has_reactive_power(bus)) return;
    choose(Q, variable, {limits.lower / Sbase_, limits.upper / Sbase_}, subject);
    feed(bus, Q, variable, j);
  }

  /// Who isn't dispatched still delivers the reactive power that its voltage takes, as in a power flow, unless that is
  /// given as well.
  static Limits reactive_limits(const GeneratorData& units, std::size_t k, bool is_dispatched) {
    const bool is_given = !is_dispatched && units.has_given_q(k);
    // Two equal limits are how a given value is told to `choose`, which then creates no variable.
    return is_given ? Limits{units.q[k], units.q[k]} : Limits{units.qmin[k], units.qmax[k]};
  }

  void add_generators() {
    const GeneratorData& data = island_.generator_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!data.active[k] || data.bus_idx[k] < 0) continue;
      const auto bus = static_cast<std::size_t>(data.bus_idx[k]);
      double& P = model_.start.Pg[k];
      P = data.p[k] / Sbase_;
      if (data.dispatchable[k]) {
        choose(P, model_.variable.Pg[k], {data.pmin[k] / Sbase_, data.pmax[k] / Sbase_},
               {"active power of generator", &data.names, k});
        add_generator_cost(k);
      }
      feed(bus, P, model_.variable.Pg[k], 1.0);
      if (has_reactive_power(bus)) model_.start.Qg[k] = data.q[k] / Sbase_;
      add_reactive_power_of_generator(k);
      // The rating becomes a constraint only if the solver can move P or Q. With both given it
      // would be a constant that no step could improve.
      const bool can_choose = model_.variable.Pg[k] >= 0 || model_.variable.Qg[k] >= 0;
      const bool is_rated = data.snom[k] > 0.0 && data.snom[k] < unlimited_rate;
      if (limits_apparent_power_ && is_rated && can_choose)
        model_.capabilities.push_back({k, bus, data.snom[k] / Sbase_});
    }
  }

  /// Where it follows a capability curve, lines along the curve limit it besides.
  void add_reactive_power_of_generator(std::size_t k) {
    const GeneratorData& data = island_.generator_data;
    const OpfIndex P = model_.variable.Pg[k];
    OpfIndex& Q = model_.variable.Qg[k];
    Limits limits = reactive_limits(data, k, data.dispatchable[k]);
    CapabilityLines lines;
    if (data.dispatchable[k] && !data.q_curve[k].get_data().empty()) {
      lines = capability_lines(data.q_curve[k], data.pmin[k], data.pmax[k]);
      // The extremes of the curve replace the plain limits of Q, and the sloping lines then cut
      // off corners that depend on P.
      limits = {lines.lowest, lines.highest};
    }
    add_reactive_power(data.bus_idx[k], model_.start.Qg[k], Q, limits, {"reactive power of generator", &data.names, k});
    // A sloping line ties two variables together, so it needs both. `Pg` must have been chosen
    // before this method is called.
    if (P < 0 || Q < 0) return;
    for (const auto& [sign, value, slope] : lines.sloping) {
      // The value is a power and is scaled, but the slope is a ratio of two powers and the same in
      // any base.
      model_.bounds.push_back({.variable = Q, .sign = sign, .value = value / Sbase_, .other = P, .slope = slope});
    }
  }

  // Has to follow the choice of P, as it asks whether there is a variable. The costs are per MW
  // and per MW², so a base of 100 multiplies them by 100 and 10000. For costs of 20 and 0.01 this
  // gives 0.2 and 0.01, and at P = 0.5 they add up to 0.1025, which is the scaled cost of 1025 for
  // 50 MW.
  void add_generator_cost(std::size_t k) {
    const GeneratorData& data = island_.generator_data;
    const double by_P = opf_cost_scale * Sbase_ * data.cost_1[k];
    const double by_P2 = opf_cost_scale * Sbase_ * Sbase_ * data.cost_2[k];
    model_.fixed_cost += opf_cost_scale * data.cost_0[k];
    if (const OpfIndex variable = model_.variable.Pg[k]; variable >= 0) {
      cost_1_[variable] = by_P;
      cost_2_[variable] = by_P2;
    } else {
      // A given P still costs something. It goes into the fixed part, so that the objective
      // remains the full cost.
      const double P = model_.start.Pg[k];
      model_.fixed_cost += (by_P + by_P2 * P) * P;
    }
  }

  void add_batteries() {
    const BatteryData& data = island_.battery_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!data.active[k] || data.bus_idx[k] < 0) continue;
      // The index -1 makes the active power of a battery a given one, so only its reactive power
      // may be left to the solver.
      feed(data.bus_idx[k], data.p[k] / Sbase_, -1, 1.0);
      add_reactive_power(data.bus_idx[k], model_.start.Qb[k], model_.variable.Qb[k], reactive_limits(data, k, false),
                         {"reactive power of battery", &data.names, k});
    }
  }

  /// Those that hold a voltage deliver whatever reactive power that takes.
  void add_neighbouring_grids() {
    const LoadData& data = island_.load_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!data.active[k] || data.bus_idx[k] < 0 || !has_reactive_power(data.bus_idx[k])) continue;
      if (!data.controllable[k] && !data.is_slack[k]) continue;
      // The variable has no bounds and no place in `OpfPlaces`; just its injection refers to it.
      // The value 0.0 is ignored, since `feed` sees a variable.
      feed(data.bus_idx[k], 0.0, add_variable({"reactive power of grid", &data.names, k}), j);
    }
  }

  void add_shunts() {
    const ShuntData& data = island_.shunt_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!data.active[k] || !data.controllable[k] || data.bus_idx[k] < 0) continue;
      const auto bus = static_cast<std::size_t>(data.bus_idx[k]);
      if (!has_reactive_power(bus)) continue;
      double& B = model_.start.Bsh[k];
      B = data.Y[k].imag() / Sbase_;
      // The susceptance is moved out of the constant admittance, or it would count twice. This
      // uses the present value and must come before `choose`, which may change B: if 0.3 is cut to
      // 0.2, it is still 0.3 that has to leave Y.
      model_.Y[bus] -= std::complex(0.0, B);
      choose(B, model_.variable.Bsh[k], {data.qmin[k] / Sbase_, data.qmax[k] / Sbase_},
             {"susceptance of shunt", &data.names, k});
    }
  }

  // Links

  void add_hvdc_lines() {
    const HvdcData& data = island_.hvdc_data;
    const Flags joining = island_.get_joining_elements(data);
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!joining[k]) continue;
      double& P = model_.start.P_hvdc[k];
      OpfIndex& variable = model_.variable.P_hvdc[k];
      const double Pset = data.Pset[k] / Sbase_;
      const double rating = data.rates[k] / Sbase_;
      // A line that isn't dispatched gets its set power as both limits and thus no variable.
      // `feed` then books it as constant power at both ends.
      choose(P, variable, data.dispatchable[k] ? Limits{-rating, rating} : Limits{Pset, Pset},
             {"power of HVDC line", &data.names, k});
      // What leaves F arrives at T in full: the line is modelled without losses.
      feed(data.F[k], P, variable, -1.0);
      feed(data.T[k], P, variable, 1.0);
      const OpfSubject stations{"reactive power of HVDC line", &data.names, k};
      add_reactive_power(data.F[k], model_.start.Q_hvdc_f[k], model_.variable.Q_hvdc_f[k],
                         {data.Qmin_f[k], data.Qmax_f[k]}, stations);
      add_reactive_power(data.T[k], model_.start.Q_hvdc_t[k], model_.variable.Q_hvdc_t[k],
                         {data.Qmin_t[k], data.Qmax_t[k]}, stations);
    }
  }

  void add_converters() {
    constexpr double excess_cost = 100.0;  // per hour, for a current of 1 per unit
    const VscData& data = island_.vsc_data;
    const Flags joining = island_.get_joining_elements(data);
    OpfPlaces& variable = model_.variable;
    OpfPoint& start = model_.start;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!joining[k]) continue;
      const auto F = static_cast<arma::uword>(data.F[k]);
      const auto T = static_cast<arma::uword>(data.T[k]);
      const double rating = data.rates[k] / Sbase_;
      const bool is_rated = data.rates[k] > 0.0 && data.rates[k] < unlimited_rate;
      // Empty limits make the three powers free variables in any case. What restrains them is the
      // current and the balance of the converter itself.
      choose(start.Pac[k], variable.Pac[k], {}, {"AC power of converter", &data.names, k});
      choose(start.Qac[k], variable.Qac[k], {}, {"reactive power of converter", &data.names, k});
      choose(start.Pdc[k], variable.Pdc[k], {}, {"DC power of converter", &data.names, k});
      feed(data.F[k], start.Pdc[k], variable.Pdc[k], -1.0);
      feed(data.T[k], start.Pac[k], variable.Pac[k], -1.0);
      feed(data.T[k], start.Qac[k], variable.Qac[k], -j);
      OpfConverter converter{.element = k, .F = F, .T = T};
      // The current matters only if it is limited or if losses depend on it. Otherwise it gets no
      // variable and stays zero, which leaves `alpha1` as the whole loss.
      if (is_rated || data.alpha2[k] != 0.0 || data.alpha3[k] != 0.0) {
        const OpfSubject current{"current of converter", &data.names, k};
        Limits limits;
        if (is_rated) {
          limits = {.upper = rating, .excess_cost = has_prices_ ? opf_cost_scale * excess_cost : 0.0};
          // Keeps the least current well below a very small rating: for a rating of 0.005 it falls
          // from 1e-4 to 5e-5.
          converter.rest = std::min(converter.rest, rating / 100.0);
        }
        start.I_vsc[k] = 0.1;
        choose(start.I_vsc[k], variable.I_vsc[k], limits, current);
        // A separate bound, because the price in `limits` would apply to both sides, while the
        // least current has to hold.
        add_bound(current, variable.I_vsc[k], -1.0, converter.rest, 0.0);
        converter.current = static_cast<OpfIndex>(model_.n_currents++);
      }
      const double I = start.I_vsc[k];
      // Both AC powers start at zero, so the DC side begins by covering just the losses. With
      // coefficients of 0.001, 0.01 and 0.1 and a current of 0.1 that is 0.003.
      start.Pdc[k] = data.alpha1[k] + (data.alpha2[k] + data.alpha3[k] * I) * I;
      model_.converters.push_back(converter);
    }
  }

  // The constructor initializes in this order, and `may_exceed_` reads `has_prices_`, which
  // therefore has to stay before it.
  const NumericalCircuit& island_;
  const double Sbase_;
  const bool has_prices_;
  const bool may_exceed_;
  const bool limits_apparent_power_;
  OpfModel model_;
  std::vector<double> cost_1_;
  std::vector<double> cost_2_;
};

}  // namespace

// The model keeps a pointer to the island, and its subjects point to the names in there, so the
// island must outlive it.
OpfModel make_opf_model(const NumericalCircuit& island, const OptimalPowerFlowOptions& options, bool within_limits) {
  return ModelBuilder(island, options, within_limits).build();
}

}  // namespace zelk
