// The DC power flow with converters, DC grids and HVDC lines that follow the angles. A bus has one unknown x: at an AC
// bus its angle, at a DC bus its voltage. A device has the active powers that it draws. Converters lose nothing; the
// losses of HVDC lines alone aren't linear, and take a few steps of Newton's method. With the conductance 1 / R of DC
// branches in Bbus:
//
//     Bbus x + drawn = P + Bfᵀ tau            at every bus whose x is not given
//     P_dc + P_dcn + P_ac = 0                 at each converter
//     P_dc V_dcn + P_dcn V_dc = 0             at one with two poles, with the voltages that it starts from
//     sum(factor · term) = value              one control of each device
//
// Of a converter's two controls the one counts that has most to say about its active power. Where the other one has a
// say too, the solution must obey it as well, or there is none. A converter with neither carries nothing. A device
// beyond a limit of its control goes back to it, and stays there until it would get more than it wants.

#include <algorithm>
#include <optional>

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "utils/sparse_assembly.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

class LinearSystem {
 public:
  LinearSystem(IslandProblem& problem, const arma::cx_vec& V0)
      : problem_(problem),
        devices_(problem.devices),
        V0_(V0),
        x_(arma::arg(V0)),
        column_of_bus_(V0.n_elem, arma::fill::value(-1)),
        column_of_variable_(devices_.u.n_elem, arma::fill::value(-1)),
        u_(devices_.u.n_elem, arma::fill::zeros) {
    for (arma::uword bus = 0; bus < V0.n_elem; ++bus) {
      if (is_dc(bus)) x_[bus] = std::abs(V0[bus]);
      if (problem.indices.types[bus] != BusMode::Slack) column_of_bus_[bus] = n_columns_++;
    }
    const auto add_variable = [&](std::size_t variable) { column_of_variable_[variable] = n_columns_++; };
    for (const AcDcConverter& c : devices_.converters) {
      add_variable(c.P_dc);
      add_variable(c.P_ac);
      if (c.has_negative_pole) add_variable(c.P_dcn);
    }
    for (const AngleLink& link : devices_.links) add_variable(link.variable);
    choose_controls();
  }

  const arma::vec& x() const { return x_; }
  const arma::vec& u() const { return u_; }

  /// False when the system is singular, or the devices find no state that suits all of them.
  bool solve(const arma::sp_mat& Bbus, const arma::vec& P) {
    const std::size_t most_steps = 20 + 4 * controls_.size();
    for (std::size_t step = 0; step < most_steps; ++step) {
      const arma::vec last = u_;
      if (!take_step(Bbus, P)) return false;
      const bool is_settled = has_settled(last);
      if (!keep_limits(is_settled) && is_settled) return true;
    }
    return false;
  }

  /// Names the devices that miss their set points. False when the controls of a converter contradict each other.
  bool report(Logger& logger) const {
    for (const DeviceControl* open : open_) {
      logger.add_warning("The controls of a converter do not set its active power: it carries none", open->device, "",
                         "", open->device_class);
    }
    for (const Control& control : controls_) report_set_point(*control.control, miss(control.control->wanted), logger);
    bool are_met = true;
    for (const DeviceControl* other : others_) {
      const double off = miss(other->wanted);
      if (is_reached(off)) continue;
      logger.add_error("Not solved: the controls of a converter contradict each other", other->device,
                       zelk::format("{:.4f}", other->wanted.value + off), zelk::format("{:.4f}", other->wanted.value),
                       other->device_class);
      are_met = false;
    }
    return are_met;
  }

 private:
  struct Control {
    DeviceControl* control;
    const Equation* equation;
  };

  bool is_dc(arma::uword bus) const { return problem_.circuit.bus_data.is_dc[bus] != 0; }

  /// What the system knows of a term: its unknown, or -1 and its value.
  struct Known {
    arma::sword column;
    double value;
  };
  std::optional<Known> find(const Term& term) const {
    switch (term.measure) {
      case Measure::Variable:
        if (column_of_variable_[term.of] < 0) return std::nullopt;
        return Known{column_of_variable_[term.of], u_[term.of]};
      case Measure::Va:
        return Known{column_of_bus_[term.of], x_[term.of]};
      case Measure::Vm:
        if (is_dc(term.of)) return Known{column_of_bus_[term.of], x_[term.of]};
        return Known{-1, std::abs(V0_[term.of])};
      default:
        return std::nullopt;
    }
  }

  bool is_linear(const Equation& equation) const {
    return std::ranges::all_of(equation.terms, [&](const Term& term) { return find(term).has_value(); });
  }

  double miss(const Equation& equation) const {
    double sum = -equation.value;
    for (const Term& term : equation.terms) sum += term.factor * find(term)->value;
    return sum;
  }

  /// How much a control has to say about active power: droops most, then DC voltages, powers and angles.
  int weight(const DeviceControl& control) const {
    const std::vector<Term>& terms = control.wanted.terms;
    if (!is_linear(control.wanted)) return 0;
    if (terms.size() > 1) return 4;
    if (terms[0].measure == Measure::Vm) return is_dc(terms[0].of) ? 3 : 0;
    return terms[0].measure == Measure::Variable ? 2 : 1;
  }

  // The controls stand in the order of the devices: two of each converter, one of each line.
  void choose_controls() {
    std::vector<bool> is_held(V0_.n_elem);
    const auto take = [&](DeviceControl& control) {
      const Term& first = control.wanted.terms[0];
      const Equation* equation = &control.wanted;
      control.state = DeviceControl::following;
      if (control.wanted.terms.size() == 1 && first.measure != Measure::Variable) {
        if (is_held[first.of] || column_of_bus_[first.of] < 0) equation = &control.otherwise;
        is_held[first.of] = true;
      }
      controls_.push_back({&control, equation});
    };
    auto control = devices_.controls.begin();
    idle_.reserve(devices_.converters.size());
    for (const AcDcConverter& c : devices_.converters) {
      const int first = weight(control[0]);
      const int second = weight(control[1]);
      if (first == 0 && second == 0) {
        idle_.push_back({.wanted = {{{Measure::Variable, c.P_ac}}}});
        take(idle_.back());
        open_.push_back(&control[0]);
      } else {
        take(first >= second ? control[0] : control[1]);
        if (first > 0 && second > 0) others_.push_back(first >= second ? &control[1] : &control[0]);
      }
      control += 2;
    }
    for (std::size_t i = 0; i < devices_.links.size(); ++i) take(*control++);
  }

  void add(arma::uword row, arma::sword column, double factor, double value) {
    if (column < 0) {
      rhs_[row] -= factor * value;
    } else {
      A_.add(static_cast<arma::sword>(row), column, factor);
    }
  }

  /// Whether what the lines draw stands where its slopes at the last point lead.
  bool has_settled(const arma::vec& last) const {
    constexpr double rounding = 1e-12;
    return std::ranges::all_of(devices_.links, [&](const AngleLink& link) {
      const double P = u_[link.variable];
      const double step = P - last[link.variable];
      const HvdcDraw before = link.draw(last[link.variable]);
      const HvdcDraw after = link.draw(P);
      const double off = std::abs(after.Pf - before.Pf - before.slope_f * step) +
                         std::abs(after.Pt - before.Pt - before.slope_t * step);
      return off <= rounding * std::max(1.0, std::abs(P));
    });
  }

  bool take_step(const arma::sp_mat& Bbus, const arma::vec& P) {
    rhs_.zeros(n_columns_);
    A_.restart(n_columns_, n_columns_);
    A_.begin();
    for (arma::uword bus = 0; bus < P.n_elem; ++bus) {
      if (column_of_bus_[bus] >= 0) rhs_[column_of_bus_[bus]] = P[bus];
    }
    for (auto entry = Bbus.begin(); entry != Bbus.end(); ++entry) {
      const arma::sword row = column_of_bus_[entry.row()];
      if (row >= 0) add(row, column_of_bus_[entry.col()], *entry, x_[entry.col()]);
    }
    for_each_draw(devices_, u_, [&](arma::uword bus, std::size_t variable, Complex S, Complex slope) {
      const arma::sword row = column_of_bus_[bus];
      if (row < 0) return;
      add(row, column_of_variable_[variable], slope.real(), 0.0);
      rhs_[row] += slope.real() * u_[variable] - S.real();
    });
    add_device_rows();
    const auto solution = zelk::solve(A_.end(), rhs_);
    if (!solution) return false;
    for (arma::uword bus = 0; bus < x_.n_elem; ++bus) {
      if (column_of_bus_[bus] >= 0) x_[bus] = (*solution)(column_of_bus_[bus], 0);
    }
    for (std::size_t k = 0; k < u_.n_elem; ++k) {
      if (column_of_variable_[k] >= 0) u_[k] = (*solution)(column_of_variable_[k], 0);
    }
    return true;
  }

  void add_device_rows() {
    arma::uword row = arma::max(column_of_bus_) + 1;
    for (const AcDcConverter& c : devices_.converters) {
      add(row, column_of_variable_[c.P_dc], 1.0, 0.0);
      add(row, column_of_variable_[c.P_ac], 1.0, 0.0);
      if (c.has_negative_pole) {
        add(row++, column_of_variable_[c.P_dcn], 1.0, 0.0);
        add(row, column_of_variable_[c.P_dc], V0_[c.F_dcn].real(), 0.0);
        add(row, column_of_variable_[c.P_dcn], V0_[c.F].real(), 0.0);
      }
      ++row;
    }
    for (const Control& control : controls_) {
      rhs_[row] += control.equation->value;
      for (const Term& term : control.equation->terms) {
        const Known known = *find(term);
        add(row, known.column, term.factor, known.value);
      }
      ++row;
    }
  }

  /// Devices go back to a limit that they exceed: beyond it, a line may lose more than it brings. They leave one at
  /// which they would get more than they want, once losses are settled. True when one has.
  bool keep_limits(bool is_settled) {
    constexpr double noise = 1e-8;  // per unit
    bool has_changed = false;
    for (Control& control : controls_) {
      const Equation& wanted = control.control->wanted;
      const std::vector<Limit>& limits = control.control->limits;
      int& state = control.control->state;
      if (state >= 0) {
        if (!is_settled || -limits[state].side * miss(wanted) <= noise) continue;
        state = DeviceControl::following;
        control.equation = &wanted;
      } else {
        const auto limit = std::ranges::find_if(
            limits, [&](const Equation& equation) { return is_linear(equation) && miss(equation) > noise; });
        if (control.equation != &wanted || limit == limits.end()) continue;
        state = static_cast<int>(limit - limits.begin());
        control.equation = &*limit;
      }
      has_changed = true;
    }
    return has_changed;
  }

  using Complex = std::complex<double>;

  const IslandProblem& problem_;
  AcDcDevices& devices_;
  const arma::cx_vec& V0_;
  arma::vec x_;
  arma::ivec column_of_bus_;  // -1: x is given. The balance of a bus stands in the row of the same number
  arma::ivec column_of_variable_;
  arma::vec u_;
  arma::sword n_columns_ = 0;
  std::vector<DeviceControl> idle_;
  std::vector<Control> controls_;
  std::vector<const DeviceControl*> others_;  // the second ones of converters, where they have a say
  std::vector<const DeviceControl*> open_;    // the first ones of converters that carry nothing

  SparseAssembly A_;
  arma::vec rhs_;
};

}  // namespace

std::optional<DcSolution> solve_linear_ac_dc(IslandProblem& problem, const arma::cx_vec& V0, Logger& logger) {
  problem.S -= problem.devices.injected;
  problem.devices.injected.zeros();

  const LinearGrid grid(problem, V0);
  LinearSystem system(problem, V0);
  if (!system.solve(grid.matrices.Bbus, grid.P) || !system.report(logger)) return std::nullopt;

  problem.devices.u = system.u();
  for_each_draw(problem.devices, system.u(),
                [&](arma::uword bus, std::size_t, std::complex<double> S, std::complex<double>) {
                  problem.devices.injected[bus] -= S;
                });
  problem.S += problem.devices.injected;

  const arma::vec& x = system.x();
  arma::cx_vec V = V0;
  for (arma::uword bus = 0; bus < V.n_elem; ++bus) {
    const bool is_dc = problem.circuit.bus_data.is_dc[bus] != 0;
    V[bus] = is_dc ? V0[bus] / std::abs(V0[bus]) * x[bus] : std::polar(std::abs(V0[bus]), x[bus]);
  }
  return DcSolution{std::move(V), grid.flows(x)};
}

}  // namespace zelk
