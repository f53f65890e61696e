// From the records of an island to nodes, admittances and loads.
//
// What an island's records hold for three phases enters as it is, everything else with a third on each phase. A neutral
// that no branch carries on counts as earthed: the matrices of the lines hold the way back already.
//
// A star that nothing earths draws currents that sum to zero. For each phase to take its constant power S at the star
// point, the voltage there has to be a root of a quadratic equation. Both roots meet where powers are equal and
// voltages balanced: the least difference moves them far apart, and often neither is better than the other. Such a star
// counts as a delta, therefore, in which the power of a phase flows through the other two as the squares of what these
// take:
//
//     S_ab = Sa |Sb|² / (|Sb|² + |Sc|²) + Sb |Sa|² / (|Sa|² + |Sc|²)
//
// All of it takes the power of the star, equal phases a third each, and a phase without load draws no current. Where
// phases are nearly equal, their currents are those of an earthed star. Constant currents alone need none of this: they
// hold, and their star point is a node.
//
// Behind a delta winding a part of the grid may have no way to earth at all, so that its voltages to earth are open. It
// is earthed at that winding, by an admittance that only equal currents in all phases take. Where the loads need no way
// back through the earth, it carries nothing.
// Usual term: unbalanced three-phase power flow.

#include "engine/simulations/power_flow/formulations/phase_circuit.hpp"

#include <algorithm>
#include <numbers>

#include "engine/simulations/power_flow/differences.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;
enum : arma::uword { N, A, B, C };

constexpr double negligible = 1e-9;  // beside the values of the same device

/// Whether current flows when all phases have the same voltage, as it does not through a delta winding.
bool passes_zero_sequence(const PhaseMatrix& block) {
  const auto phases = block.submat(A, A, C, C);
  return std::abs(arma::accu(phases)) > negligible * arma::accu(arma::abs(phases));
}

/// Balanced voltages of the phases, A at 1.
const PhaseVector phase_turns{0.0, 1.0, std::polar(1.0, -2.0 * std::numbers::pi / 3.0),
                              std::polar(1.0, 2.0 * std::numbers::pi / 3.0)};

/// The admittance that a block has for balanced voltages.
Complex of_balanced(const PhaseMatrix& block) { return arma::cdot(phase_turns, block * phase_turns) / 3.0; }

/// The delta of an unearthed star whose phases count by these squares of what they take.
PhaseVector between_phases(const PhaseVector& star, const arma::vec::fixed<4>& squares) {
  const auto through = [&](arma::uword k, arma::uword way, arma::uword other) {
    return star(k) * squares(way) / (squares(way) + squares(other));
  };
  return {0.0, through(A, B, C) + through(B, A, C), through(B, C, A) + through(C, B, A),
          through(C, A, B) + through(A, C, B)};
}

class Builder {
 public:
  Builder(const NumericalCircuit& island, const arma::uvec& slack_buses)
      : island_(island),
        balanced_(island.get_admittance_matrices()),
        base_(island.Sbase / 3.0),
        is_slack_(island.bus_data.nbus),
        is_earthed_(island.bus_data.nbus),
        has_neutral_(island.bus_data.nbus) {
    for (const auto bus : slack_buses) is_slack_[bus] = is_earthed_[bus] = true;
    circuit_.n_bus_nodes = conductors * island.bus_data.nbus;
  }

  PhaseCircuit build() {
    add_branches();
    add_shunts();
    add_loads();
    add_machines(island_.generator_data);
    add_machines(island_.battery_data);
    earth_floating_parts();
    const arma::uword n = circuit_.n_bus_nodes + n_star_points_;
    circuit_.Y = arma::sp_cx_mat(true, arma::umat(places_.data(), 2, values_.size()), arma::cx_vec(values_), n, n);
    choose_free_nodes();
    find_turns();
    return std::move(circuit_);
  }

 private:
  void add_block(arma::uword row_bus, arma::uword column_bus, const PhaseMatrix& block) {
    for (arma::uword k = 0; k < conductors; ++k) {
      for (arma::uword i = 0; i < conductors; ++i) {
        if (block(i, k) == 0.0) continue;
        places_.insert(places_.end(), {conductors * row_bus + i, conductors * column_bus + k});
        values_.push_back(block(i, k));
      }
    }
  }

  void add_branches() {
    const PassiveBranchData& data = island_.passive_branch_data;
    const Flags conducting = island_.get_conducting_branches();
    const auto in_each_phase = [](Complex y) { return PhaseMatrix(arma::diagmat(PhaseVector{0.0, y, y, y})); };
    for (std::size_t k = 0; k < data.nelm; ++k) {
      PhaseTwoPort branch{.F = balanced_.F[k], .T = balanced_.T[k], .ff = {}, .ft = {}, .tf = {}, .tt = {}};
      if (!conducting[k]) {
        for (PhaseMatrix* block : {&branch.ff, &branch.ft, &branch.tf, &branch.tt}) block->zeros();
      } else if (data.phA[k] || data.phB[k] || data.phC[k]) {
        branch.ff = data.Yff_3ph[k];
        branch.ft = data.Yft_3ph[k];
        branch.tf = data.Ytf_3ph[k];
        branch.tt = data.Ytt_3ph[k];
      } else {
        branch.ff = in_each_phase(balanced_.yff[k]);
        branch.ft = in_each_phase(balanced_.yft[k]);
        branch.tf = in_each_phase(balanced_.ytf[k]);
        branch.tt = in_each_phase(balanced_.ytt[k]);
      }
      if (conducting[k]) add_branch(branch);
      circuit_.branches.push_back(branch);
    }
  }

  void add_branch(const PhaseTwoPort& branch) {
    add_block(branch.F, branch.F, branch.ff);
    add_block(branch.F, branch.T, branch.ft);
    add_block(branch.T, branch.F, branch.tf);
    add_block(branch.T, branch.T, branch.tt);
    const bool joins = passes_zero_sequence(branch.ft);
    for (const auto& [bus, own] : {std::pair(branch.F, &branch.ff), std::pair(branch.T, &branch.tt)}) {
      if ((*own)(N, N) != 0.0) has_neutral_[bus] = true;
      if (joins) continue;
      if (passes_zero_sequence(*own)) {
        is_earthed_[bus] = true;
      } else {
        delta_windings_.push_back({bus, std::abs((*own)(A, A))});
      }
    }
    if (joins) {
      joined_F_.push_back(branch.F);
      joined_T_.push_back(branch.T);
    }
  }

  void add_admittance(arma::uword bus, const PhaseMatrix& Y) {
    add_block(bus, bus, Y / base_);
    if (passes_zero_sequence(Y)) is_earthed_[bus] = true;
  }

  void add_shunts() {
    const ShuntData& shunts = island_.shunt_data;
    for (std::size_t i = 0; i < shunts.nelm; ++i) add_admittance(shunts.bus_idx[i], shunts.Y_3ph[i]);
  }

  void add_load(arma::uword from, arma::uword to, Complex S, Complex I) {
    if (S != 0.0 || I != 0.0) circuit_.loads.push_back({from, to, S / base_, I / base_});
  }

  void add_star(arma::uword bus, arma::uword star_point, const PhaseVector& S, const PhaseVector& I) {
    for (const auto k : {A, B, C}) add_load(conductors * bus + k, star_point, S(k), I(k));
  }

  void add_loads() {
    const LoadData& loads = island_.load_data;
    for (std::size_t i = 0; i < loads.nelm; ++i) {
      const arma::uword bus = loads.bus_idx[i];
      const PhaseVector& S_star = loads.S_star_3ph[i];
      const PhaseVector& I_star = loads.I_star_3ph[i];
      add_admittance(bus, loads.Y_3ph[i]);
      if (is_slack_[bus]) continue;  // whatever it takes there changes no voltage
      const bool to_neutral = has_neutral_[bus] && (S_star(N) != 0.0 || I_star(N) != 0.0);
      add_star(bus, to_neutral ? conductors * bus + N : no_position, S_star, I_star);
      add_delta(bus, loads.S_delta_3ph[i], loads.I_delta_3ph[i]);
      add_floating_star(bus, loads.S_floating_3ph[i], loads.I_floating_3ph[i]);
      if (!has_phase_values(i)) add_balanced(bus, loads.S[i], loads.I[i]);
    }
  }

  bool has_phase_values(std::size_t i) const {
    const LoadData& loads = island_.load_data;
    for (const auto* values : {&loads.S_star_3ph, &loads.I_star_3ph, &loads.S_delta_3ph, &loads.I_delta_3ph,
                               &loads.S_floating_3ph, &loads.I_floating_3ph}) {
      if (arma::any((*values)[i])) return true;
    }
    return false;
  }

  void add_balanced(arma::uword bus, Complex S, Complex I) {
    add_star(bus, no_position, PhaseVector{0.0, S, S, S} / 3.0, PhaseVector{0.0, I, I, I} / 3.0);
  }

  // A constant current is given by its power at nominal voltage, which is √3 between two phases.
  void add_delta(arma::uword bus, const PhaseVector& S, const PhaseVector& I) {
    const arma::uword first = conductors * bus;
    add_load(first + A, first + B, S(A), I(A) * std::numbers::inv_sqrt3);
    add_load(first + B, first + C, S(B), I(B) * std::numbers::inv_sqrt3);
    add_load(first + C, first + A, S(C), I(C) * std::numbers::inv_sqrt3);
  }

  void add_floating_star(arma::uword bus, const PhaseVector& S, const PhaseVector& I) {
    const arma::vec::fixed<4> squares = arma::square(arma::abs(S)) + arma::square(arma::abs(I));
    const arma::uword loaded_phases = arma::accu(squares != 0.0);
    if (loaded_phases == 0) return;
    if (loaded_phases == 1) {
      circuit_.stranded.push_back(bus);
    } else if (arma::any(S)) {
      add_delta(bus, between_phases(S, squares), between_phases(I, squares));
    } else {
      add_star(bus, circuit_.n_bus_nodes + n_star_points_++, S, I);
    }
  }

  void add_machines(const GeneratorData& machines) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      if (!is_slack_[machines.bus_idx[i]]) add_balanced(machines.bus_idx[i], {-machines.p[i], -machines.q[i]}, 0.0);
    }
  }

  void earth_floating_parts() {
    const Flags one(joined_F_.size(), arma::fill::ones);
    const arma::SpMat<std::int32_t> joined =
        build_bus_matrix<std::int32_t>(island_.bus_data.nbus, {.F = joined_F_, .T = joined_T_}, one, one, one, one);
    for (const arma::uvec& part : find_islands(joined, island_.bus_data.active)) {
      if (std::ranges::any_of(part, [&](arma::uword bus) { return is_earthed_[bus]; })) continue;
      for (const arma::uword bus : part) is_earthed_[bus] = true;
      const auto winding = std::ranges::find_if(
          delta_windings_, [&](const auto& end) { return std::ranges::binary_search(part, end.bus); });
      if (winding == delta_windings_.end()) continue;
      PhaseMatrix earthing(arma::fill::zeros);
      earthing.submat(A, A, C, C).fill(winding->admittance / 3.0);
      add_block(winding->bus, winding->bus, earthing);
      circuit_.earthings.push_back({winding->bus, winding->admittance});
    }
  }

  void choose_free_nodes() {
    std::vector<arma::uword> free;
    for (arma::uword bus = 0; bus < island_.bus_data.nbus; ++bus) {
      if (is_slack_[bus]) continue;
      for (arma::uword k = has_neutral_[bus] ? N : A; k <= C; ++k) free.push_back(conductors * bus + k);
    }
    for (std::size_t i = 0; i < n_star_points_; ++i) free.push_back(circuit_.n_bus_nodes + i);
    circuit_.free = free;
  }

  /// The ordinary power flow knows the taps of a transformer, but not how its windings turn the voltages.
  void find_turns() {
    Differences angles(is_slack_.size());
    for (arma::uword bus = 0; bus < is_slack_.size(); ++bus) {
      if (is_slack_[bus]) angles.give(bus, 0.0);
    }
    for (std::size_t k = 0; k < circuit_.branches.size(); ++k) {
      const PhaseTwoPort& branch = circuit_.branches[k];
      if (branch.tt(A, A) == 0.0) continue;
      angles.join(branch.F, branch.T, std::arg(of_balanced(branch.tf) / balanced_.ytf[k]));
    }
    circuit_.turns.zeros(circuit_.Y.n_rows);
    for (arma::uword bus = 0; bus < is_slack_.size(); ++bus) {
      const auto first = conductors * bus;
      circuit_.turns.subvec(first, first + C) = std::polar(1.0, angles.value(bus)) * phase_turns;
    }
  }

  struct DeltaWinding {
    arma::uword bus;
    double admittance;
  };

  const NumericalCircuit& island_;
  const AdmittanceMatrices balanced_;  // of the ordinary power flow
  double base_;
  std::vector<bool> is_slack_;
  std::vector<bool> is_earthed_;
  std::vector<bool> has_neutral_;
  std::vector<DeltaWinding> delta_windings_;
  std::vector<arma::uword> joined_F_;  // ends of the branches that pass the zero sequence
  std::vector<arma::uword> joined_T_;
  arma::uword n_star_points_ = 0;
  std::vector<arma::uword> places_;  // row and column of each entry of Y
  std::vector<Complex> values_;
  PhaseCircuit circuit_;
};

}  // namespace

PhaseCircuit build_phase_circuit(const NumericalCircuit& island, const arma::uvec& slack_buses) {
  return Builder(island, slack_buses).build();
}

}  // namespace zelk
