/*
 * Fills the records of all branches, where a passive and an active part share the index `k`. Each
 * branch gets its common fields first, then its impedance, whether it carries direct current and
 * whether it may be merged away; transformers add taps, and lines and transformers their phase
 * matrices if asked for. The order matters, because later steps read back from the record what
 * earlier ones wrote: `pi_model` takes impedances and taps from there, not from the device.
 */
#include <cmath>
#include <unordered_set>

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/impedance.hpp"
#include "engine/compiler/transformer_phases.hpp"
#include "engine/core/format.hpp"

namespace zelk {

namespace {

// `bus` must not be null, as the message reads its name. Callers ask for both buses first.
std::int64_t end_of(Compilation& c, const BranchParent& branch, const std::shared_ptr<Bus>& bus) {
  const std::int64_t position = c.position_of(bus);
  if (position < 0) {
    throw std::out_of_range(zelk::format("Branch {} ends at bus {}, which is not in the grid", branch.name, bus->name));
  }
  return position;
}

}  // namespace

void compile_branch_parent(Compilation& c, BranchParentData& data, std::size_t k, const BranchParent& branch) {
  data.monitor_loading[k] = c.at(branch.monitor_loading);
  const double rate = c.at(branch.rate());
  // A rate of 0 or less means no limit, and so does NaN where nobody monitors the loading. On a
  // monitored branch NaN stays NaN, and its two derived rates with it.
  const bool needs_none = std::isnan(rate) && !data.monitor_loading[k];
  data.rates[k] = rate <= 0.0 || needs_none ? unlimited_rate : rate;
  // Factors apply to the rate as settled above: 100 with a factor of 1.3 gives 130.
  data.contingency_rates[k] = data.rates[k] * c.at(branch.contingency_factor);
  data.protection_rates[k] = data.rates[k] * c.at(branch.protection_rating_factor);
  data.overload_cost[k] = c.at(branch.cost);
  data.mttf[k] = branch.mttf;
  data.mttr[k] = branch.mttr;
  data.reducible[k] = branch.reducible;
  data.active[k] = branch.has_bus_from() && branch.has_bus_to() && c.at(branch.active);
  if (branch.has_bus_from() && branch.has_bus_to()) {
    // Does not ask whether the branch is in service: even one that is off raises an exception if
    // its bus is not in the grid.
    data.set_bus_from_to(k, end_of(c, branch, branch.bus_from), end_of(c, branch, branch.bus_to));
  }
}

namespace {

/// At the operating temperature and at the end of the tolerance that the options ask for.
template <typename Branch>
double resistance(Compilation& c, const Branch& branch) {
  double R = c.options.apply_temperature ? resistance_at_step(branch, c.circuit.t_idx) : branch.R;
  // The tolerance is in percent and comes on top of the temperature: 0.02 with a tolerance of 10
  // gives 0.022 at the upper end and 0.018 at the lower. Otherwise the value stays.
  if (c.options.branch_tolerance_mode == BranchImpedanceMode::Upper) R *= 1.0 + branch.tolerance / 100.0;
  if (c.options.branch_tolerance_mode == BranchImpedanceMode::Lower) R *= 1.0 - branch.tolerance / 100.0;
  return R;
}

template <typename Branch>
void compile_impedance(Compilation& c, PassiveBranchData& data, std::size_t k, const Branch& branch) {
  // Types without an operating temperature take their resistance as given, without tolerance.
  // Likewise, columns that a type has no field for are left alone below.
  if constexpr (requires { branch.temp_oper; }) {
    data.R[k] = resistance(c, branch);
  } else {
    data.R[k] = branch.R;
  }
  data.X[k] = branch.X;
  data.R0[k] = branch.R0;
  data.X0[k] = branch.X0;
  data.R2[k] = branch.R2;
  data.X2[k] = branch.X2;
  if constexpr (requires { branch.B; }) {
    data.B[k] = branch.B;
    data.B0[k] = branch.B0;
    data.B2[k] = branch.B2;
  }
  if constexpr (requires { branch.G; }) {
    data.G[k] = branch.G;
    data.G0[k] = branch.G0;
    data.G2[k] = branch.G2;
  }
}

// Overload resolution prefers this to the template, which would ask for a reactance and sequence
// values.
void compile_impedance(Compilation& c, PassiveBranchData& data, std::size_t k, const DcLine& line) {
  data.R[k] = resistance(c, line);
}

/// Closed, it makes one bus of two.
void compile_impedance(Compilation&, PassiveBranchData&, std::size_t, const Switch&) {}

bool is_dc(const std::shared_ptr<Bus>& bus) { return bus && bus->is_dc; }

/// Direct current knows no reactance. Behind one alone, a branch is a wire that has a flow.
void leave_resistance(PassiveBranchData& data, std::size_t k) {
  // Needs `reducible` to be settled. A branch that is not merged away would be left with no
  // impedance at all once its reactance is gone, so it gets a tiny resistance instead. One that is
  // merged away keeps its zero.
  if (!data.reducible[k] && is_none(data.R[k], 0.0)) data.R[k] = reactance_of_a_wire;
  data.X[k] = data.B[k] = 0.0;
}

PhaseMatrix phase_matrix(const ConductorMatrix& values) {
  PhaseMatrix matrix;
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) matrix(i, k) = values[i][k];
  }
  return matrix;
}

void set_conductors(PassiveBranchData& data, std::size_t k, const std::array<std::int32_t, 4>& present) {
  data.phN[k] = present[0];
  data.phA[k] = present[1];
  data.phB[k] = present[2];
  data.phC[k] = present[3];
}

void compile_phases(Compilation& c, PassiveBranchData& data, std::size_t k, const Line& line) {
  const PiModel model = pi_model(data, c.circuit.active_branch_data, k);
  const PhaseAdmittance series = line.ys_abc(model.ys);
  const PhaseMatrix ys = phase_matrix(series.Y);
  // Each end gets half of the line's zero-sequence susceptance, beside its own shunt from the
  // model.
  const auto shunt = [&](std::complex<double> ysh) {
    return phase_matrix(sequence_to_phase(ysh, {0.0, line.B0 / 2.0}).Y);
  };
  // Own blocks are divided by the square of their end's tap, mutual ones by the product: with `vf`
  // 1.05 and `vt` 1, by 1.1025, 1 and 1.05.
  data.Yff_3ph[k] = (ys + shunt(model.ysh_f)) / (model.vf * model.vf);
  data.Ytt_3ph[k] = (ys + shunt(model.ysh_t)) / (model.vt * model.vt);
  data.Yft_3ph[k] = data.Ytf_3ph[k] = -ys / (model.vf * model.vt);
  data.conn_f[k] = data.conn_t[k] = WindingType::NeutralStar;
  set_conductors(data, k, series.phases);
}

void compile_phases(Compilation& c, PassiveBranchData& data, std::size_t k, const Transformer2W& transformer) {
  const TwoPort y = pi_model(data, c.circuit.active_branch_data, k).two_port();
  const TransformerPhaseAdmittance blocks = transformer_abc_admittances(transformer, y, *c.logger);
  // Unlike those of a line, the two mutual blocks are stored separately: the connections of the
  // ends may differ, and a tap may shift the phase.
  data.Yff_3ph[k] = blocks.Yff;
  data.Yft_3ph[k] = blocks.Yft;
  data.Ytf_3ph[k] = blocks.Ytf;
  data.Ytt_3ph[k] = blocks.Ytt;
  data.conn_f[k] = transformer.conn_f;
  data.conn_t[k] = transformer.conn_t;
  set_conductors(data, k, transformer_abc_phases(transformer, *c.logger));
}

void warn(Compilation& c, const Transformer2W& branch, const char* message) {
  c.logger->add_warning(message, branch.name, "", "", device_type_to_text(branch.device_type));
}

/// Taps of transformers and windings, and what they regulate.
void compile_taps(Compilation& c, std::size_t k, const Transformer2W& branch) {
  ActiveBranchData& data = c.circuit.active_branch_data;
  data.is_controlled[k] = 1;
  data.tap_module[k] = c.at(branch.tap_module);
  // Warns only for a transformer in service, so `active` must be final by now.
  if (data.tap_module[k] == 0.0) {  // as power flows have it for a transformer out of service
    data.tap_module[k] = 1.0;
    if (c.circuit.passive_branch_data.active[k]) warn(c, branch, "A tap ratio of 0 counts as 1");
  }
  data.tap_angle[k] = c.circuit.passive_branch_data.dc[k] ? 0.0 : c.at(branch.tap_phase);
  // Per unit of the grid's base power: 50 on a base of 100 becomes 0.5.
  data.Pset[k] = c.at(branch.Pset) / c.grid.Sbase;
  data.Qset[k] = c.at(branch.Qset) / c.grid.Sbase;
  data.vset[k] = c.at(branch.vset);
  if (c.options.control_taps_phase) data.tap_phase_control_mode[k] = c.at(branch.tap_phase_control_mode);
  if (c.options.control_taps_modules) {
    data.tap_module_control_mode[k] = c.at(branch.tap_module_control_mode);
    // Without a regulation bus the from side stands in, which is worth a warning only if the tap
    // really regulates a voltage.
    data.tap_controlled_buses[k] = c.position_of(branch.regulation_bus ? branch.regulation_bus : branch.bus_from);
    if (!branch.regulation_bus && data.tap_module_control_mode[k] == TapModuleControl::Vm) {
      warn(c, branch, "Unspecified regulation bus");
    }
  }
  // A tap that stands still needs no range.
  const auto range_end = [](double given, bool moves, double tap) { return moves || !std::isnan(given) ? given : tap; };
  // The modes come from the record, not from the branch, so that a control which the options rule
  // out does not count as moving.
  const bool moves_module = data.tap_module_control_mode[k] != TapModuleControl::fixed;
  const bool moves_phase = data.tap_phase_control_mode[k] != TapPhaseControl::fixed;
  // A fixed tap of 1.02 with NaN as its limits gets 1.02 for both. One that moves keeps its NaN,
  // and limits that are given always stay.
  data.tap_module_min[k] = range_end(branch.tap_module_min, moves_module, data.tap_module[k]);
  data.tap_module_max[k] = range_end(branch.tap_module_max, moves_module, data.tap_module[k]);
  data.tap_angle_min[k] = range_end(branch.tap_phase_min, moves_phase, data.tap_angle[k]);
  data.tap_angle_max[k] = range_end(branch.tap_phase_max, moves_phase, data.tap_angle[k]);
}

/// Whether a transformer changes voltages (pu) or their angles.
bool has_ratio(const PiModel& transformer) {
  // A ratio may come out of a division, so 1.0000000001 still counts as 1. The angle is compared
  // exactly.
  constexpr double rounding = 1e-9;
  return std::abs(transformer.ratio() - 1.0) > rounding || transformer.tau != 0.0;
}

/// The windings of the three-winding transformers that are off as a whole.
std::unordered_set<const BranchParent*> windings_switched_off(const MultiCircuit& grid) {
  // Holds the addresses of the windings as `BranchParent`, by which `compile_branches` looks up
  // the branch at hand.
  std::unordered_set<const BranchParent*> windings;
  for (const auto& transformer : grid.transformer_3ws) {
    if (transformer->active) continue;
    for (const auto& winding : transformer->windings()) windings.insert(winding.get());
  }
  return windings;
}

/// The windings of transformers that make one bus of those that they join. A winding without impedance has the flow,
/// the taps and the rating of any other transformer.
std::unordered_set<const BranchParent*> windings_short_circuited(const MultiCircuit& grid) {
  std::unordered_set<const BranchParent*> windings;
  const auto look_at = [&](const auto& transformers) {
    for (const auto& transformer : transformers) {
      if (!is_short_circuit(*transformer)) continue;
      for (const auto& winding : transformer->windings()) windings.insert(winding.get());
    }
  };
  look_at(grid.transformer_3ws);
  look_at(grid.transformers_nw);
  return windings;
}

}  // namespace

void compile_branches(Compilation& c) {
  PassiveBranchData& data = c.circuit.passive_branch_data;
  // Both sets are built anew at each step, but matter only to the branches that `for_each` visits.
  const auto switched_off = windings_switched_off(c.grid);
  const auto short_circuited = windings_short_circuited(c.grid);
  c.for_each(c.grid.branch_lists(), [&]<typename Branch>(const Branch& branch, std::size_t k) {
    compile_branch_parent(c, data, k, branch);
    std::tie(data.virtual_tap_f[k], data.virtual_tap_t[k]) = branch.get_virtual_taps();
    compile_impedance(c, data, k, branch);
    // Any branch but a DC line needs direct current at both ends; a missing bus counts as none.
    data.dc[k] = std::same_as<Branch, DcLine> || (is_dc(branch.bus_from) && is_dc(branch.bus_to));
    // A winding without impedance must not be merged away unless its whole transformer is a short
    // circuit.
    data.check_reducible(k, std::same_as<Branch, Winding> && !short_circuited.contains(&branch));
    if (data.dc[k]) leave_resistance(data, k);
    if constexpr (std::derived_from<Branch, Transformer2W>) {
      data.conn[k] = branch.conn();
      // After the common fields, which set `active`, and before the taps, whose warning depends on
      // it.
      if (switched_off.contains(&branch)) data.active[k] = 0;
      compile_taps(c, k, branch);
      // Merging the two buses leaves no place for a ratio, hence the warning. Taps must be filled
      // in by now, as the model reads them.
      if (data.reducible[k] && data.active[k] && has_ratio(pi_model(data, c.circuit.active_branch_data, k))) {
        warn(c, branch, "A transformer without impedance is a closed switch: its ratio and phase shift are lost");
      }
    }
    if constexpr (std::is_same_v<Branch, Line> || std::derived_from<Branch, Transformer2W>) {
      // Comes last, since the phase matrices are built from the finished impedances and taps.
      if (c.options.fill_three_phase) compile_phases(c, data, k, branch);
    }
  });
}

}  // namespace zelk
