/*
 * Prepares an island with AC and DC parts for the power flow and completes its results afterwards.
 * Before the solution, `References` splits the island into areas joined by branches and makes sure
 * that something holds the angle of each AC area and the voltage of each DC grid, choosing a slack
 * bus where needed. It changes the start voltages of the caller on the way. After the solution,
 * the unknowns of converters and angle-following HVDC lines are turned into results, and DC poles
 * whose current has no way back are refused.
 */
#include "engine/simulations/power_flow/ac_dc_island.hpp"

#include <algorithm>
#include <cmath>

#include "engine/compiler/bus_types.hpp"
#include "engine/simulations/power_flow/remote_regulation.hpp"

namespace zelk {

// A converter always needs equations of its own, an HVDC line only where its power depends on the
// angles at its ends.
bool needs_device_equations(const NumericalCircuit& island, const PowerFlowOptions& options) {
  if (island.vsc_data.nelm > 0) return true;
  for (std::size_t k = 0; k < island.hvdc_data.nelm; ++k) {
    if (follows_angles(island.hvdc_data, k)) return true;
  }
  return has_regulating_taps(island, options);
}

// A tap that regulates counts only if the option for its kind is on. The lambda takes `fixed` from
// the type of its argument, so it serves both enumerations.
bool has_regulating_taps(const NumericalCircuit& circuit, const PowerFlowOptions& options) {
  const ActiveBranchData& taps = circuit.active_branch_data;
  const auto regulates = [](auto mode) { return mode != decltype(mode)::fixed; };
  return (options.control_taps_modules && std::ranges::any_of(taps.tap_module_control_mode, regulates)) ||
         (options.control_taps_phase && std::ranges::any_of(taps.tap_phase_control_mode, regulates));
}

std::vector<arma::uvec> find_areas(const arma::sp_cx_mat& Ybus) {
  return find_areas(Ybus, Flags(Ybus.n_cols, arma::fill::ones));
}

std::vector<arma::uvec> find_areas(const arma::sp_cx_mat& Ybus, const Flags& some) {
  // Takes over the sparsity pattern of `Ybus` with ones as values: which buses are coupled
  // matters, not how strongly, and a complex or cancelling admittance cannot disturb the search.
  const arma::SpMat<std::int32_t> adjacency(arma::uvec(Ybus.row_indices, Ybus.n_nonzero),
                                            arma::uvec(Ybus.col_ptrs, Ybus.n_cols + 1),
                                            Flags(Ybus.n_nonzero, arma::fill::ones), Ybus.n_rows, Ybus.n_cols);
  return find_islands(adjacency, some);
}

namespace {

/// Finds what holds the angles and the DC voltages of an island.
class References {
 public:
  References(const NumericalCircuit& island, const AdmittanceMatrices& admittances, const arma::vec& P, bool is_linear,
             arma::cx_vec& V0, Logger& logger)
      : island_(island),
        admittances_(admittances),
        P_(P),
        areas_(find_areas(admittances.Ybus)),
        is_linear_(is_linear),
        V0_(V0),
        logger_(logger),
        sources_(find_sources(island)),
        given_(island.bus_data.given_types),
        holds_angle_(island.bus_data.nbus),
        holds_dc_voltage_(island.bus_data.nbus) {
    const VscData& converters = island.vsc_data;
    // Both controls of a converter are looked at, since either may hold an angle or a DC voltage.
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      mark(k, converters.control1[k], converters.control1_bus_idx[k]);
      mark(k, converters.control2[k], converters.control2_bus_idx[k]);
    }
    for (std::size_t bus = 0; bus < given_.size(); ++bus) {
      if (!is_dc(bus)) continue;
      V0_[bus] = std::abs(V0_[bus]);  // whatever angle a guess gives it
      // Machines at a DC bus feed their power in; its voltage is that of its grid.
      if (!is_slack(bus)) given_[bus] = BusMode::PQ;
    }
  }

  /// False when an area has none.
  bool find() {
    bool are_complete = true;
    // `find_in` stands first so that it runs even after a failure; the log then names each area
    // without a reference, not just the first.
    for (const arma::uvec& area : areas_) are_complete = find_in(area) && are_complete;
    return are_complete;
  }

  // To be called after `find`, whose slack buses in `given_` it builds on. Although const, it
  // writes new set points into the caller's voltages through the reference `V0_`.
  std::vector<BusMode> types() const {
    BusControl control = find_bus_control(island_, given_);
    take_new_set_points(island_.bus_data.set_points, control.set_points, V0_);
    return std::move(control.types);
  }

 private:
  /// How converters hold the voltage of a DC bus.
  enum Hold { no, by_droop, firmly };

  // An area has to be wholly AC or wholly DC, as the two kinds need different references.
  bool find_in(const arma::uvec& area) {
    const bool has_dc = std::ranges::any_of(area, [&](arma::uword bus) { return is_dc(bus); });
    if (has_dc && !std::ranges::all_of(area, [&](arma::uword bus) { return is_dc(bus); })) {
      return refuse("Not solved: a branch joins AC and DC buses near", area);
    }
    return has_dc ? find_in_dc_grid(area) : find_in_ac_area(area);
  }

  bool is_dc(arma::uword bus) const { return island_.bus_data.is_dc[bus] != 0; }
  bool is_slack(arma::uword bus) const { return island_.bus_data.bus_types[bus] == BusMode::Slack; }

  void mark(std::size_t k, ConverterControlType control, arma::sword bus) {
    // A negative bus index means the converter's own terminal: with -1 and `T` at 7, bus 7 is
    // marked.
    if (control == ConverterControlType::Va_ac) holds_angle_[bus >= 0 ? bus : island_.vsc_data.T[k]] = true;
    // The values of `Hold` rise with firmness, so the maximum keeps the strongest hold, whatever
    // the order of the converters.
    const auto hold = [&](Hold& present, Hold how) { present = std::max(present, how); };
    if (control == ConverterControlType::Vm_dc) hold(holds_dc_voltage_[bus >= 0 ? bus : island_.vsc_data.F[k]], firmly);
    if (control == ConverterControlType::P_dc_droop) hold(holds_dc_voltage_[island_.vsc_data.F[k]], by_droop);
  }

  // Logs the first bus of the area as a landmark and returns false, so that callers can pass the
  // refusal on.
  bool refuse(const char* why, const arma::uvec& area) {
    logger_.add_error(why, island_.bus_data.names[area[0]], "", "", "Bus");
    return false;
  }

  bool find_in_ac_area(const arma::uvec& area) {
    // With a slack bus or an angle-holding converter, nothing is changed; a second reference is
    // not added.
    if (std::ranges::any_of(area, [&](arma::uword bus) { return is_slack(bus) || holds_angle_[bus]; })) return true;
    const auto strongest = strongest_source(area, sources_, P_);
    if (!strongest)
      return refuse("Not solved: neither a slack bus nor a converter sets the voltage angle of the AC area of", area);
    given_[*strongest] = BusMode::Slack;
    hold_reference(island_, *strongest, area, V0_);
    return true;
  }

  bool find_in_dc_grid(const arma::uvec& grid) {
    const std::vector<Pole> poles = find_poles(grid);
    // The check for an empty list matters, because `all_of` is true for one. A grid that is also
    // the positive end of some converter stays positive.
    const bool is_negative = !poles.empty() && std::ranges::all_of(poles, &Pole::is_negative);
    // Done before the check for a held voltage, since a negative pole needs its negative start
    // value in either case.
    if (is_negative) V0_.elem(grid) = -arma::conv_to<arma::cx_vec>::from(arma::abs(V0_.elem(grid)));
    if (std::ranges::any_of(grid, [&](arma::uword bus) { return is_slack(bus) || holds_dc_voltage_[bus] != no; })) {
      return true;
    }
    // A pole is as firm as the voltage at the converter's other end, from which its own is
    // derived.
    const auto firmness = [&](const Pole& pole) { return holds_dc_voltage_[pole.other]; };
    const auto firmest = std::ranges::max_element(poles, {}, firmness);
    // A positive grid needs a held voltage at the other end; a negative one is accepted without.
    // The test for `end` comes first, as there may be no poles to look at.
    if (firmest == poles.end() || (!is_negative && firmness(*firmest) == no)) {
      return refuse("Not solved: no converter holds the voltage of the DC grid of", grid);
    }
    // Both poles carry the same current. Where that of the loads changes with the voltage, the voltage follows from
    // them. Elsewhere any voltage is a solution: one bus holds that of the other pole, as if it were earthed. The
    // linear power flow always holds it, by the powers of both poles.
    const double load = load_of_grid(firmest->bus, 1.0);
    // With the same current in both poles, voltages relate as loads do: 0.4 against 0.5 gives 0.8,
    // so a pole opposite 1.0 pu starts at 0.8.
    const double ratio = load / load_of_grid(firmest->other, 1.0);
    // Compares the load currents at 1.0 and 1.1 pu. Constant power of 0.5 draws 0.5 and then
    // 0.455, so the voltage follows; constant current draws the same twice. A zero load at the
    // other end makes the ratio infinite or NaN, which fails the comparisons.
    const bool follows_loads = !is_reached(load - load_of_grid(firmest->bus, 1.1) / 1.1) && ratio > 0.1 && ratio < 10.0;
    for (const Pole& pole : poles) {
      const double Vm = std::abs(V0_[pole.other]) * (follows_loads ? ratio : 1.0);
      // Keeps the sign that the start value already has, so a negative pole stays negative.
      V0_[pole.bus] = std::copysign(Vm, V0_[pole.bus].real());
    }
    if (is_linear_ || !follows_loads) given_[firmest->bus] = BusMode::Slack;
    return true;
  }

  /// What the DC grid around a bus takes at this voltage.
  double load_of_grid(arma::uword bus, double Vm) const {
    const arma::vec I = arma::real(island_.get_current_injections_pu());
    const arma::vec Y = arma::real(island_.get_admittance_injections_pu() - admittances_.Yshunt_bus);
    const arma::vec loads = -(P_ + Vm * (I + Vm * Y));
    // The binary search needs the bus indices of an area in ascending order. Some area is always
    // found, because `areas_` was made from all buses.
    const auto holds_bus = [&](const arma::uvec& area) { return std::ranges::binary_search(area, bus); };
    return arma::accu(loads(*std::ranges::find_if(areas_, holds_bus)));
  }

  /// One end of the DC side of a converter that has two.
  struct Pole {
    arma::uword bus;
    arma::uword other;
    bool is_negative;
  };

  std::vector<Pole> find_poles(const arma::uvec& grid) const {
    const VscData& converters = island_.vsc_data;
    std::vector<Pole> poles;
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      // A negative `F_dcn` marks a converter with a single DC terminal, which has no second pole
      // to take a voltage from.
      if (converters.F_dcn[k] < 0) continue;
      const auto positive = static_cast<arma::uword>(converters.F[k]);
      const auto negative = static_cast<arma::uword>(converters.F_dcn[k]);
      if (std::ranges::binary_search(grid, positive)) poles.push_back({positive, negative, false});
      if (std::ranges::binary_search(grid, negative)) poles.push_back({negative, positive, true});
    }
    return poles;
  }

  const NumericalCircuit& island_;
  const AdmittanceMatrices& admittances_;
  const arma::vec& P_;
  std::vector<arma::uvec> areas_;
  bool is_linear_;
  arma::cx_vec& V0_;
  Logger& logger_;
  Bits sources_;
  std::vector<BusMode> given_;
  Bits holds_angle_;
  std::vector<Hold> holds_dc_voltage_;
};

}  // namespace

// Returns the bus types, or nothing if an area has no reference; the reasons are then in the log.
// `V0` may have been changed in both cases.
std::optional<std::vector<BusMode>> types_with_references(const NumericalCircuit& island,
                                                          const AdmittanceMatrices& admittances, const arma::vec& P,
                                                          bool is_linear, arma::cx_vec& V0, Logger& logger) {
  References references(island, admittances, P, is_linear, V0, logger);
  if (!references.find()) return std::nullopt;
  return references.types();
}

// A pole held as if earthed could hide a missing return path, as its fixed voltage lets the bus
// absorb any imbalance. The power found there must therefore match what is fed in at the solved
// voltage. It reads `Scalc`, which `finish_device_results` changes, so the order of the two calls
// matters.
void refuse_open_poles(NumericPowerFlowResults& results, const IslandProblem& problem) {
  for (const arma::uword bus : problem.indices.vd) {
    if (!is_earthed_pole(problem, bus)) continue;
    const double Vm = std::abs(results.V[bus]);
    const std::complex<double> fed = problem.S[bus] - problem.devices.injected[bus] + std::conj(problem.I[bus]) * Vm +
                                     std::conj(problem.Y[bus] - problem.admittances->Yshunt_bus[bus]) * Vm * Vm;
    if (is_reached(results.Scalc[bus].real() / problem.circuit.Sbase - fed.real())) continue;
    results.logger.add_error("Not solved: the current of a negative pole has no return path from",
                             problem.circuit.bus_data.names[bus], "", "", "Bus");
    results.converged = false;
  }
}

// Converts the per-unit unknowns in `u` to the units of the results, with `Sbase` for powers;
// currents stay in per unit.
void finish_device_results(NumericPowerFlowResults& results, const IslandProblem& problem) {
  const double Sbase = problem.circuit.Sbase;
  const arma::vec& u = problem.devices.u;
  for (const AcDcConverter& c : problem.devices.converters) {
    const auto k = c.element;
    const std::complex<double> S(u(c.P_ac), u(c.Q_ac));
    // Without a negative pole `P_dcn` is not read as an index, and the pole counts as zero.
    const double P_dcn = c.has_negative_pole ? u(c.P_dcn) : 0.0;
    const double Vm = std::abs(results.V(c.T));
    results.Pfp_vsc[k] = results.Pf_vsc[k] = u(c.P_dc) * Sbase;
    results.Pfn_vsc[k] = P_dcn * Sbase;
    results.St_vsc[k] = S * Sbase;
    results.If_vsc[k] = u(c.P_dc) / std::abs(results.V(c.F));
    results.It_vsc[k] = S / Vm;
    // The powers all point into the converter, so their sum is what it loses: 0.50 from DC and
    // -0.49 at AC leave 0.01, or 1 MW at an `Sbase` of 100.
    results.losses_vsc[k] = (u(c.P_dc) + P_dcn + S.real()) * Sbase;
    // Measures current, not power: 0.9 pu at a voltage of 0.9 fully loads a rating of 1.
    results.loading_vsc[k] = std::abs(S) / (Vm * c.rating);
    // Added rather than assigned, since several converters may share a bus.
    results.Scalc(c.F) += results.Pfp_vsc[k];
    results.Scalc(c.T) += results.St_vsc[k];
    if (c.has_negative_pole) results.Scalc(c.F_dcn) += results.Pfn_vsc[k];
  }
  for (const AngleLink& link : problem.devices.links) {
    // `draw` gets the power already multiplied by `Sbase`, and its two ends are stored without a
    // further factor.
    const HvdcDraw draw = link.line.draw(u(link.variable) * Sbase);
    results.Sf_hvdc[link.element] = draw.Pf;
    results.St_hvdc[link.element] = draw.Pt;
  }
}

}  // namespace zelk
