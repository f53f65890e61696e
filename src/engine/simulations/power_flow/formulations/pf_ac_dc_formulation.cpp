// AC areas, DC grids, and between them converters, tap changers and HVDC lines that follow the voltage angles.
//
// Unknowns are the voltage angles and magnitudes that no machine holds and the variables u of the devices. At a DC bus
// the angle is given: 0, or pi on a negative pole. Powers flow from the buses into the devices. At each bus
//
//     V conj(Ybus V) + D = S + conj(I + Y Vm) Vm
//
// where Ybus follows the taps and D is what converters and lines draw. The active powers balance at every bus but the
// slack buses, the reactive ones at the AC buses whose reactive power is given. A converter with P_dc and P_dcn at the
// poles of its DC side and P + jQ at its AC side obeys
//
//     alpha1 + alpha2 I + alpha3 I² = P_dc + P_dcn + P,   I = |P + jQ| / Vm        its losses
//     P_dc / V_dc + P_dcn / V_dcn = 0                                              its poles carry opposite currents
//
// A line that sends P loses r P²: the other end gets the rest. What is left to choose, the controls hold: two equations
// of each converter, one of each tap and line. So there are as many equations as unknowns, whatever is controlled.
// Usual term: unified AC/DC power flow.

#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;
// Its root, 1e-10, stands in for S at P = Q = 0, where P / S would be 0 / 0. The slopes by P and Q
// come out as 0 there.
constexpr double nearly_nothing = 1e-20;  // keeps the slope of a current finite where there is none

/// A function of what a converter does at its AC side, with its slopes.
struct ConverterValue {
  double value;
  double by_P;
  double by_Q;
  double by_Vm;
};

// P = 0.3 and Q = 0.4 at Vm = 1 give the value 0.5 and the slopes 0.6, 0.8 and -0.5. Vm must not
// be 0.
ConverterValue current(double P, double Q, double Vm) {
  const double S = std::sqrt(P * P + Q * Q + nearly_nothing);
  return {S / Vm, P / (S * Vm), Q / (S * Vm), -S / (Vm * Vm)};
}

ConverterValue losses(const AcDcConverter& c, double P, double Q, double Vm) {
  const ConverterValue I = current(P, Q, Vm);
  // The chain rule: the slope of the losses by the current times the slopes of the current.
  const double slope = c.alpha2 + 2.0 * c.alpha3 * I.value;
  return {c.alpha1 + (c.alpha2 + c.alpha3 * I.value) * I.value, slope * I.by_P, slope * I.by_Q, slope * I.by_Vm};
}

/// What the rating r leaves for one power beside the other one. A little always stays, so that a converter whose other
/// power fills the rating has a solution.
ConverterValue room(double r, double P, double Q, double Vm, bool for_Q) {
  const double other = for_Q ? P : Q;
  // The rating limits the current, so the apparent power it allows shrinks with the voltage.
  const double full = r * Vm;
  const double least = least_room * full;
  // This also catches another power beyond the rating, so the root below never sees a negative
  // number. The value joins on without a jump, since left equals least at the border; the slopes
  // do jump, and only the one by Vm remains.
  if (full * full - other * other <= least * least) return {least, 0.0, 0.0, least_room * r};
  const double left = std::sqrt(full * full - other * other);
  // With r = 1, Vm = 1 and P = 0.6 the room for Q is 0.8, with slopes -0.75 by P and 1.25 by Vm.
  return {left, for_Q ? -P / left : 0.0, for_Q ? 0.0 : -Q / left, r * full / left};
}

// Whatever is neither Current nor RoomForQ counts as RoomForP, so callers must sort out other
// measures first, as value and for_each_derivative do with their switches.
ConverterValue converter_value(Measure measure, const AcDcConverter& c, const arma::vec& u, double Vm) {
  const double P = u(c.P_ac);
  const double Q = u(c.Q_ac);
  return measure == Measure::Current ? current(P, Q, Vm) : room(c.rating, P, Q, Vm, measure == Measure::RoomForQ);
}

bool is_reactive(Measure flow) { return flow == Measure::Qf || flow == Measure::Qt; }

BranchEnd end_of(Measure flow) { return flow == Measure::Pf || flow == Measure::Qf ? BranchEnd::from : BranchEnd::to; }

// Taking a part is linear, so this serves for a power and for its derivatives alike.
double part_of(Measure flow, Complex S) { return is_reactive(flow) ? S.imag() : S.real(); }

// Turns a list of buses into a lookup by bus. The selection {2, 5} with n = 6 and first = 3 gives
// 3 at bus 2, 4 at bus 5 and -1 elsewhere.
arma::ivec places(const arma::uvec& selection, std::size_t n, std::size_t first) {
  arma::ivec place(n, arma::fill::value(-1));
  for (std::size_t i = 0; i < selection.n_elem; ++i) place[selection[i]] = static_cast<arma::sword>(first + i);
  return place;
}

}  // namespace

// The matrices are copied before the problem is pointed to the copy, so that moving taps changes
// this copy and not the matrices the problem came with.
PfAcDcWithNegativePoles::PfAcDcWithNegativePoles(IslandProblem& problem, const arma::cx_vec& V0, bool by_differences)
    : problem_(problem),
      admittances_(std::make_shared<AdmittanceMatrices>(*problem.admittances)),
      tap_module_(problem.circuit.active_branch_data.tap_module),
      tap_angle_(problem.circuit.active_branch_data.tap_angle),
      by_differences_(by_differences) {
  problem.admittances = admittances_;
  restart(V0);
}

// The state comes first, because the taps are read from its u, and the unknowns come before the
// equations, because these ask which voltages have a column. Equations are compared by address: a
// new set point within the same equation keeps the pattern of J.
void PfAcDcWithNegativePoles::restart(const arma::cx_vec& V0) {
  at_ = {arma::arg(V0), arma::abs(V0), V0, devices().u};
  apply_taps();
  const std::vector<const Equation*> last_equations = std::move(equations_);
  const bool has_new_types = types_ != problem_.indices.types;
  if (has_new_types) choose_unknowns();
  choose_equations();
  if (has_new_types || equations_ != last_equations) {
    J_.restart(first_control_row_ + equations_.size(), first_variable_ + at_.u.n_elem);
  }
}

void PfAcDcWithNegativePoles::store() {
  arma::cx_vec injected(at_.V.n_elem, arma::fill::zeros);
  for_each_draw(devices(), at_.u, [&](arma::uword bus, std::size_t, Complex S, Complex) { injected[bus] -= S; });
  // S already contains what the last store put there, so only the difference is added and repeated
  // calls do not pile up. This has to happen before injected is overwritten. The difference S -
  // injected, which balance uses, stays the same.
  problem_.S += injected - devices().injected;
  problem_.devices.injected = std::move(injected);
  problem_.devices.u = at_.u;
}

// Unknowns and equations ---------------------------------------------------------------------------------------------

/// Each balance stands in the row of the unknown that moves it most, so that a solver finds its pivots on the diagonal.
void PfAcDcWithNegativePoles::choose_unknowns() {
  // Kept as a copy, against which restart and have_machines_moved compare the problem's types
  // later.
  types_ = problem_.indices.types;
  std::vector<arma::uword> Va;
  std::vector<arma::uword> Vm;
  balances_.clear();
  const auto for_buses = [&](BusMode type, bool dc, auto&& visit) {
    for (arma::uword bus = 0; bus < types_.size(); ++bus) {
      if (types_[bus] == type && is_dc(bus) == dc) visit(bus);
    }
  };
  // Angles and active balances of the AC buses are pushed in pairs, so both get the same position.
  // The two loops after this one go on in the same way, which keeps row and column numbers equal
  // up to the last PQ bus.
  for (arma::uword bus = 0; bus < types_.size(); ++bus) {
    if (types_[bus] == BusMode::Slack || is_dc(bus)) continue;
    Va.push_back(bus);
    balances_.push_back({bus, false});
  }
  for_buses(BusMode::PQ, false, [&](arma::uword bus) {
    Vm.push_back(bus);
    balances_.push_back({bus, true});
  });
  // A DC bus has no unknown angle, so its active balance is paired with its magnitude.
  for_buses(BusMode::PQ, true, [&](arma::uword bus) {
    Vm.push_back(bus);
    balances_.push_back({bus, false});
  });
  // Here the pairs end: a P bus brings an unknown magnitude without a reactive balance, a PQV bus
  // the reverse. Equations of controls make up for a difference in their numbers.
  for_buses(BusMode::P, false, [&](arma::uword bus) { Vm.push_back(bus); });
  for_buses(BusMode::PQV, false, [&](arma::uword bus) { balances_.push_back({bus, true}); });

  idx_dVa_ = Va;
  idx_dVm_ = Vm;
  Va_column_ = places(idx_dVa_, types_.size(), 0);
  Vm_column_ = places(idx_dVm_, types_.size(), Va.size());
  P_row_ = Q_row_ = arma::ivec(types_.size(), arma::fill::value(-1));
  for (std::size_t row = 0; row < balances_.size(); ++row) {
    (balances_[row].is_reactive ? Q_row_ : P_row_)[balances_[row].bus] = static_cast<arma::sword>(row);
  }
  // The variables u follow the angles and magnitudes in x. With 8 angles and 4 magnitudes, u(0)
  // stands in column 12.
  first_variable_ = Va.size() + Vm.size();
  first_control_row_ = balances_.size();
  // Each converter takes a row for its losses, and one more for its pole currents if it has a
  // negative pole. compute_fx, add_device_derivatives and fx_names step through the rows by the
  // same rule and must change together with this.
  for (const AcDcConverter& c : devices().converters) first_control_row_ += c.has_negative_pole ? 2 : 1;
}

/// One device holds a voltage: a machine, else the first one that wants to.
void PfAcDcWithNegativePoles::choose_equations() {
  magnitude_is_held_.resize(at_.V.n_elem);
  std::vector<bool> angle_is_held(at_.V.n_elem);
  for (arma::uword bus = 0; bus < at_.V.n_elem; ++bus) {
    // What has no column is given, by a machine or as the angle of a slack or DC bus, and so
    // counts as held before any device is asked.
    magnitude_is_held_[bus] = Vm_column_[bus] < 0;
    angle_is_held[bus] = Va_column_[bus] < 0;
  }
  equations_.clear();
  // The order of the controls decides who gets a voltage. The pointers lead into the controls of
  // the problem, so these must not move in memory while the equations are in use.
  for (const DeviceControl& control : devices().controls) {
    const Equation* equation = &control.wanted;
    // A state that is neither resting nor following is the index of the limit at which the control
    // stands.
    if (control.state == DeviceControl::resting) {
      equation = &control.otherwise;
    } else if (control.state != DeviceControl::following) {
      // Only an equation with a single term can be a plain set point for a voltage; sums of
      // several terms are taken as they are.
      equation = &control.limits[control.state];
    } else if (const Term& first = control.wanted.terms.front(); control.wanted.terms.size() == 1) {
      const bool is_angle = first.measure == Measure::Va;
      if (is_angle || first.measure == Measure::Vm) {
        // This auto is a proxy for the bit in the vector, so the assignment below marks the bus
        // itself. With bool the mark would be lost, and later devices would claim the voltage
        // again.
        auto is_held = is_angle ? angle_is_held[first.of] : magnitude_is_held_[first.of];
        // If two converters want the magnitude of bus 4, the first keeps its equation and the
        // second falls back. Two rows with nothing but the same column would make J singular, and
        // so would an empty row where a machine holds the voltage.
        if (is_held) equation = &control.otherwise;
        is_held = true;
      }
    }
    equations_.push_back(equation);
  }
}

PfAcDcWithNegativePoles::State PfAcDcWithNegativePoles::state_at(const arma::vec& x) const {
  // Starts from the present state, since x lacks the given angles and magnitudes. Nothing of the
  // object changes, so a solver can try an x without taking the step.
  State s{at_.Va, at_.Vm, {}, x.tail(at_.u.n_elem)};
  s.Va(idx_dVa_) = x.head(idx_dVa_.n_elem);
  if (!idx_dVm_.is_empty()) s.Vm(idx_dVm_) = x.subvec(idx_dVa_.n_elem, arma::size(idx_dVm_));
  s.V = polar_voltage(s.Vm, s.Va);
  return s;
}

// The order is that which state_at takes apart and which Va_column_, Vm_column_ and
// first_variable_ describe.
arma::vec PfAcDcWithNegativePoles::get_x() const { return arma::join_cols(at_.Va(idx_dVa_), at_.Vm(idx_dVm_), at_.u); }

void PfAcDcWithNegativePoles::set_x(const arma::vec& x) {
  at_ = state_at(x);
  // Ybus must follow the state at once: the derivatives are read from it, and balance corrects
  // only for the distance from the taps of at_.
  apply_taps();
}

void PfAcDcWithNegativePoles::apply_taps() {
  if (devices().taps.empty()) return;
  arma::uvec branches(devices().taps.size());
  for (std::size_t i = 0; i < branches.n_elem; ++i) {
    const RegulatingTap& tap = devices().taps[i];
    branches[i] = tap.branch;
    // A negative index means that this side of the tap is not controlled; the given value then
    // stays in place.
    if (tap.module >= 0) tap_module_[tap.branch] = at_.u(tap.module);
    if (tap.angle >= 0) tap_angle_[tap.branch] = at_.u(tap.angle);
  }
  admittances_->modify_taps(branches, tap_module_(branches), tap_angle_(branches));
  // A solver may try taps near 0. What their huge admittances would leave behind in the sums is put right here.
  std::complex<double>* Ybus = arma::access::rwp(admittances_->Ybus.values);
  // The entries of the regulated branches are first set back and then summed anew, in two passes.
  // Branches that meet at a bus share its diagonal entry, and a single pass would wipe out what
  // the first of them had added. The places must mean the same in devices().Ybus, which therefore
  // needs the same pattern.
  for (const arma::uword k : branches) {
    for (const auto& [place, y] : entries_of_branch(*admittances_, k)) Ybus[place] = devices().Ybus[place];
  }
  for (const arma::uword k : branches) {
    for (const auto& [place, y] : entries_of_branch(*admittances_, k)) Ybus[place] += y;
  }
}

// Residual -----------------------------------------------------------------------------------------------------------

TwoPort PfAcDcWithNegativePoles::two_port(const RegulatingTap& tap, const State& s) const {
  // The taps come from the state asked for, which may be a trial, and not from the matrices, which
  // stay at at_.
  return admittances_->branches[tap.branch].two_port(tap.module >= 0 ? s.u(tap.module) : tap_module_[tap.branch],
                                                     tap.angle >= 0 ? s.u(tap.angle) : tap_angle_[tap.branch]);
}

/// What each bus feeds into the grid and its devices beyond what it has.
arma::cx_vec PfAcDcWithNegativePoles::balance(const State& s) const {
  const AdmittanceMatrices& y = *admittances_;
  arma::cx_vec I = y.Ybus * s.V;
  // Instead of rebuilding Ybus for a trial, the currents at both ends are corrected by the change
  // of the branch's two port. At the present state the corrections vanish.
  for (const RegulatingTap& tap : devices().taps) {  // Ybus holds the taps of the state
    const arma::uword k = tap.branch;
    const TwoPort trial = two_port(tap, s);
    const Complex Vf = s.V(y.F(k));
    const Complex Vt = s.V(y.T(k));
    I(y.F(k)) += (trial.ff - y.yff[k]) * Vf + (trial.ft - y.yft[k]) * Vt;
    I(y.T(k)) += (trial.tf - y.ytf[k]) * Vf + (trial.tt - y.ytt[k]) * Vt;
  }
  // The device powers that store left in S are taken out again, because the next line adds the
  // draws that belong to the u of this state. Without that they would count twice.
  arma::cx_vec S = s.V % arma::conj(I) - injections_at(problem_.S - devices().injected, problem_.I, problem_.Y, s.Vm);
  for_each_draw(devices(), s.u, [&](arma::uword bus, std::size_t, Complex drawn, Complex) { S[bus] += drawn; });
  return S;
}

double PfAcDcWithNegativePoles::value(const Term& term, const State& s) const {
  switch (term.measure) {
    case Measure::Vm:
      return s.Vm(term.of);
    case Measure::Vm2:
      return s.Vm(term.of) * s.Vm(term.of);
    case Measure::Va:
      return s.Va(term.of);
    case Measure::Variable:
      return s.u(term.of);
    case Measure::Current:
    case Measure::RoomForQ:
    case Measure::RoomForP: {
      const AcDcConverter& converter = devices().converters.at(term.of);
      return converter_value(term.measure, converter, s.u, s.Vm(converter.T)).value;
    }
    default:
      break;
  }
  // What is left are powers at a branch end. Here term.of is the number of a regulating tap, not
  // that of a branch.
  const RegulatingTap& tap = devices().taps.at(term.of);
  const TwoPort y = two_port(tap, s);
  const Complex Vf = s.V(admittances_->F(tap.branch));
  const Complex Vt = s.V(admittances_->T(tap.branch));
  const bool is_from = end_of(term.measure) == BranchEnd::from;
  return part_of(term.measure, is_from ? Vf * std::conj(y.ff * Vf + y.ft * Vt) : Vt * std::conj(y.tf * Vf + y.tt * Vt));
}

double PfAcDcWithNegativePoles::current(const AcDcConverter& c) const {
  // The qualified name is needed, because inside the class the member hides the free function.
  return zelk::current(at_.u(c.P_ac), at_.u(c.Q_ac), at_.Vm(c.T)).value;
}

double PfAcDcWithNegativePoles::miss(const Equation& equation, const State& s) const {
  // Positive when the left side is too large: a wanted magnitude of 1.02 at a bus with 1.05 misses
  // by 0.03.
  double sum = -equation.value;
  for (const Term& term : equation.terms) sum += term.factor * value(term, s);
  return sum;
}

// The rows are the balances, then those of the converters, then one for each control. The Jacobian
// and fx_names keep the same order.
arma::vec PfAcDcWithNegativePoles::compute_fx(const arma::vec& x) const {
  const State s = state_at(x);
  const arma::cx_vec S = balance(s);
  arma::vec f(first_control_row_ + equations_.size());
  std::size_t row = 0;
  for (const Balance& at : balances_) f[row++] = at.is_reactive ? S[at.bus].imag() : S[at.bus].real();
  for (const AcDcConverter& c : devices().converters) {
    // Zero when the powers drawn from both sides add up to the losses. The negative pole, where
    // there is one, joins the sum below before the row is left.
    f[row] = losses(c, s.u[c.P_ac], s.u[c.Q_ac], s.Vm[c.T]).value - s.u[c.P_dc] - s.u[c.P_ac];
    if (c.has_negative_pole) {
      f[row++] -= s.u[c.P_dcn];
      // DC voltages are real, and that of a negative pole is below zero. With 0.5 drawn at V = 1
      // and 0.5 at V = -1 the sum is 0.5 - 0.5 = 0.
      f[row] = s.u[c.P_dc] / s.V[c.F].real() + s.u[c.P_dcn] / s.V[c.F_dcn].real();
    }
    ++row;
  }
  for (const Equation* equation : equations_) f[row++] = miss(*equation, s);
  return f;
}

// Jacobian -----------------------------------------------------------------------------------------------------------

BranchPowerState PfAcDcWithNegativePoles::branch_state() const {
  // Bound to the present state: derivatives hold there and not at a trial, so set_x has to come
  // before compute_J.
  const AdmittanceMatrices& y = *admittances_;
  return {y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, tap_module_, at_.V};
}

/// Calls `visit(column, derivative)`; the column is negative where the quantity is no unknown.
template <typename Visit>
void PfAcDcWithNegativePoles::for_each_derivative(const Term& term, Visit&& visit) const {
  switch (term.measure) {
    case Measure::Vm:
      return visit(Vm_column_(term.of), 1.0);
    case Measure::Vm2:
      // The column is that of Vm itself, as its square is no unknown of its own.
      return visit(Vm_column_(term.of), 2.0 * at_.Vm(term.of));
    case Measure::Va:
      return visit(Va_column_(term.of), 1.0);
    case Measure::Variable:
      return visit(column_of_variable(term.of), 1.0);
    case Measure::Current:
    case Measure::RoomForQ:
    case Measure::RoomForP: {
      const AcDcConverter& c = devices().converters.at(term.of);
      const ConverterValue slopes = converter_value(term.measure, c, at_.u, at_.Vm(c.T));
      // Slopes of 0, as at a filled rating, are passed on too, so the columns visited do not
      // depend on the state.
      visit(column_of_variable(c.P_ac), slopes.by_P);
      visit(column_of_variable(c.Q_ac), slopes.by_Q);
      return visit(Vm_column_(c.T), slopes.by_Vm);
    }
    default:
      break;
  }
  const RegulatingTap& tap = devices().taps.at(term.of);
  const BranchEndPower power = branch_end_power(branch_state(), tap.branch, end_of(term.measure));
  const auto part = [&](Complex slope) { return part_of(term.measure, slope); };
  visit(Va_column_(power.here), part(power.by_angle_here));
  // The power depends on the difference of the two angles alone, so the slope by the far angle is
  // the negative of the near one.
  visit(Va_column_(power.there), -part(power.by_angle_here));
  visit(Vm_column_(power.here), part(power.by_magnitude_here));
  visit(Vm_column_(power.there), part(power.by_magnitude_there));
  if (tap.module >= 0) visit(column_of_variable(tap.module), part(power.by_tap_module));
  if (tap.angle >= 0) visit(column_of_variable(tap.angle), part(power.by_tap_angle));
}

// A sum of slopes times steps, so it is exact only for terms that are linear in the unknowns.
// Quantities without a column do not move and add nothing. dx has the order of x.
double PfAcDcWithNegativePoles::slope(const Equation& equation, const arma::vec& dx) const {
  double sum = 0.0;
  for (const Term& term : equation.terms) {
    for_each_derivative(term, [&](arma::sword column, double derivative) {
      if (column >= 0) sum += term.factor * derivative * dx(column);
    });
  }
  return sum;
}

void PfAcDcWithNegativePoles::add_balance_derivatives() {
  const arma::sp_cx_mat& Ybus = admittances_->Ybus;
  // Both results are in the storage order of Ybus, so k numbers an entry of Ybus and its
  // derivatives alike.
  const auto [dS_dVa, dS_dVm] = bus_power_voltage_derivatives(Ybus, at_.V, at_.Vm);
  for (arma::uword column = 0; column < Ybus.n_cols; ++column) {
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) {
      const arma::uword row = Ybus.row_indices[k];
      // Rows and columns can be -1 here, at slack buses for instance; the code counts on add to
      // pass over such places.
      J_.add(P_row_[row], Va_column_[column], dS_dVa[k].real());
      J_.add(Q_row_[row], Va_column_[column], dS_dVa[k].imag());
      J_.add(P_row_[row], Vm_column_[column], dS_dVm[k].real());
      J_.add(Q_row_[row], Vm_column_[column], dS_dVm[k].imag());
    }
  }
  for (arma::uword bus = 0; bus < at_.V.n_elem; ++bus) {
    // The slope of conj(I + Y Vm) Vm. It is subtracted since the injection stands on the other
    // side of the balance, and it goes to the same place as a diagonal entry of Ybus, so
    // contributions must add up. The angle has no influence.
    const Complex slope = std::conj(problem_.I[bus] + 2.0 * problem_.Y[bus] * at_.Vm[bus]);
    J_.add(P_row_[bus], Vm_column_[bus], -slope.real());
    J_.add(Q_row_[bus], Vm_column_[bus], -slope.imag());
  }
}

void PfAcDcWithNegativePoles::add_tap_derivatives() {
  const BranchPowerState branches = branch_state();
  for (const RegulatingTap& tap : devices().taps) {
    // A tap moves the power at both ends of its branch, so its column gets entries in the balances
    // of two buses.
    for (const BranchEnd end : {BranchEnd::from, BranchEnd::to}) {
      const BranchEndPower power = branch_end_power(branches, tap.branch, end);
      const auto add = [&](arma::sword variable, Complex slope) {
        // This check cannot be left to add: -1 plus first_variable_ would be the column of the
        // last voltage, a valid place. With first_variable_ = 12 the slope would land in column
        // 11.
        if (variable < 0) return;
        J_.add(P_row_[power.here], column_of_variable(variable), slope.real());
        J_.add(Q_row_[power.here], column_of_variable(variable), slope.imag());
      };
      add(tap.module, power.by_tap_module);
      add(tap.angle, power.by_tap_angle);
    }
  }
}

void PfAcDcWithNegativePoles::add_device_derivatives() {
  // Each draw hangs on one variable, which gets an entry at the bus where the power leaves.
  for_each_draw(devices(), at_.u, [&](arma::uword bus, std::size_t variable, Complex, Complex slope) {
    J_.add(P_row_[bus], column_of_variable(variable), slope.real());
    J_.add(Q_row_[bus], column_of_variable(variable), slope.imag());
  });
  auto row = static_cast<arma::sword>(balances_.size());
  for (const AcDcConverter& c : devices().converters) {
    const arma::vec& u = at_.u;
    const ConverterValue loss = losses(c, u[c.P_ac], u[c.Q_ac], at_.Vm[c.T]);
    J_.add(row, column_of_variable(c.P_dc), -1.0);
    // P_ac appears twice in the loss equation, inside the current and as a power of its own, hence
    // the -1.
    J_.add(row, column_of_variable(c.P_ac), loss.by_P - 1.0);
    J_.add(row, column_of_variable(c.Q_ac), loss.by_Q);
    J_.add(row, Vm_column_[c.T], loss.by_Vm);
    if (c.has_negative_pole) {
      // Moves on to the row of the pole currents, just as compute_fx does.
      J_.add(row++, column_of_variable(c.P_dcn), -1.0);
      for (const auto& [bus, P] : {std::pair(c.F, c.P_dc), std::pair(c.F_dcn, c.P_dcn)}) {
        const double V = at_.V[bus].real();
        J_.add(row, column_of_variable(P), 1.0 / V);
        // V is Vm with the sign of the pole, so the slope of P / V by Vm is -P / (V Vm). With P =
        // 0.5, V = -1 and Vm = 1 it is +0.5.
        J_.add(row, Vm_column_[bus], -u[P] / (V * at_.Vm[bus]));
      }
    }
    ++row;
  }
  // The row has now reached first_control_row_, where row_of_control expects the first of these
  // equations.
  for (const Equation* equation : equations_) {
    for (const Term& term : equation->terms) {
      // Terms of one equation may share a column; their slopes then add up.
      for_each_derivative(term, [&](arma::sword column, double value) { J_.add(row, column, term.factor * value); });
    }
    ++row;
  }
}

// Forward differences, at the price of one residual for each unknown and one for the start. Taps
// in x are handled by the corrections in balance, so Ybus stays untouched.
arma::sp_mat PfAcDcWithNegativePoles::difference_quotients() const {
  const arma::vec x = get_x();
  const arma::vec f = compute_fx(x);
  arma::sp_mat J(f.n_elem, x.n_elem);
  for (std::size_t i = 0; i < x.n_elem; ++i) {
    // The step grows with large unknowns: 1e-7 at x = 0.02, but 2.5e-5 at x = 250, so that it does
    // not drown in rounding.
    const double h = 1e-7 * std::max(1.0, std::abs(x[i]));
    arma::vec ahead = x;
    ahead[i] += h;
    J.col(i) = arma::sp_mat((compute_fx(ahead) - f) / h);
  }
  return J;
}

const arma::sp_mat& PfAcDcWithNegativePoles::compute_J() {
  // Both ways return a reference to a member, whose values the next call replaces.
  if (by_differences_) return differences_ = difference_quotients();
  J_.begin();
  add_balance_derivatives();
  add_tap_derivatives();
  add_device_derivatives();
  return J_.end();
}

// Names --------------------------------------------------------------------------------------------------------------

namespace {

void add_names(std::vector<std::string>& names, const char* prefix, const arma::uvec& buses) {
  for (const auto bus : buses) names.push_back(prefix + std::to_string(bus));
}

}  // namespace

std::vector<std::string> PfAcDcWithNegativePoles::x_names() const {
  std::vector<std::string> names;
  add_names(names, "dVa_", idx_dVa_);
  add_names(names, "dVm_", idx_dVm_);
  // Devices point to their variables by index, so the names are filled in by place and not
  // appended. A variable that belongs to none of the devices below keeps an empty name.
  std::vector<std::string> variables(at_.u.n_elem);
  for (const RegulatingTap& tap : devices().taps) {
    if (tap.module >= 0) variables.at(tap.module) = "dm_" + std::to_string(tap.branch);
    if (tap.angle >= 0) variables.at(tap.angle) = "dtau_" + std::to_string(tap.branch);
  }
  for (const AcDcConverter& c : devices().converters) {
    const std::string number = std::to_string(c.element);
    variables.at(c.P_dc) = "dPfp_vsc_" + number;
    variables.at(c.P_ac) = "dPt_vsc_" + number;
    variables.at(c.Q_ac) = "dQt_vsc_" + number;
    if (c.has_negative_pole) variables.at(c.P_dcn) = "dPfn_vsc_" + number;
  }
  for (const AngleLink& link : devices().links) variables.at(link.variable) = "dP_hvdc_" + std::to_string(link.element);
  names.insert(names.end(), variables.begin(), variables.end());
  return names;
}

std::vector<std::string> PfAcDcWithNegativePoles::fx_names() const {
  std::vector<std::string> names;
  // The names come in the order of compute_fx, with a second one for converters that have a
  // negative pole.
  for (const Balance& at : balances_) names.push_back((at.is_reactive ? "dQ_" : "dP_") + std::to_string(at.bus));
  for (const AcDcConverter& c : devices().converters) {
    names.push_back("dloss_vsc_" + std::to_string(c.element));
    if (c.has_negative_pole) names.push_back("dbalance_vsc_" + std::to_string(c.element));
  }
  for (const DeviceControl& control : devices().controls) names.push_back("dcontrol_" + control.device);
  return names;
}

}  // namespace zelk
