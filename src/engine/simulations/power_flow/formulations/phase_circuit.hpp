#pragma once

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// The nodes of bus b are 4 b to 4 b + 3: neutral, A, B, C.
inline constexpr arma::uword conductors = 4;

/// A branch between the conductors of two buses.
struct PhaseTwoPort {
  arma::uword F;
  arma::uword T;
  PhaseMatrix ff;
  PhaseMatrix ft;
  PhaseMatrix tf;
  PhaseMatrix tt;
};

/// A load between two nodes, or between a node and earth. A source is a negative load.
struct PhaseLoad {
  arma::uword from;
  arma::uword to;          // `no_position`: earth
  std::complex<double> S;  // constant power
  std::complex<double> I;  // constant current, in phase with the voltage where it is real

  std::complex<double> voltage_across(const arma::cx_vec& V) const {
    return to == no_position ? V[from] : V[from] - V[to];
  }
};

/// One island, conductor by conductor. Behind the nodes of its buses stand the star points of constant currents.
/// Powers, currents and admittances are per unit of what one phase carries, Sbase / 3.
struct PhaseCircuit {
  std::vector<PhaseTwoPort> branches;  // entry by entry those of the island; without admittance where none conducts
  arma::sp_cx_mat Y;                   // of branches, shunts and constant admittances
  std::vector<PhaseLoad> loads;
  arma::cx_vec turns;       // balanced voltages of size 1, turned by the windings on the way from a slack bus
  arma::uvec free;          // nodes whose voltage is to be found, ascending
  arma::uword n_bus_nodes;  // the star points begin here

  /// Delta windings that stand for the earth that their part of the grid lacks.
  struct Earthing {
    arma::uword bus;
    double admittance;  // of each phase, for equal voltages
  };
  std::vector<Earthing> earthings;

  /// Buses with a load in an unearthed star that takes power from one phase alone: its current has no way back.
  std::vector<arma::uword> stranded;

  /// A phase has a voltage to earth at any time, a neutral or a star point only where loads differ.
  bool is_phase(arma::uword node) const { return node < n_bus_nodes && node % conductors != 0; }
};

/// The island needs its three-phase data.
PhaseCircuit build_phase_circuit(const NumericalCircuit& island, const arma::uvec& slack_buses);

}  // namespace zelk
