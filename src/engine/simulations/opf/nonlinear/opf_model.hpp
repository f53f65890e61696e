#pragma once

#include <string>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/opf/nonlinear/branch_power.hpp"
#include "engine/simulations/opf/options.hpp"

// The AC optimal power flow of one island as plain data: its variables, and what limits them.

namespace zelk {

/// What the optimal power flow decides on: a column for each kind of quantity, with an entry for each bus, unit or
/// branch of the island.
template <typename Column>
struct OpfQuantities {
  Column Va;  // of the buses
  Column Vm;
  Column Pg;  // of the generators
  Column Qg;
  Column Qb;        // of the batteries
  Column Bsh;       // of the shunts: what those that are controlled continuously add to their admittance
  Column tap_gain;  // of the branches: 1 / tap module
  Column tap_angle;
  Column P_hvdc;    // of the HVDC lines, sent from F to T
  Column Q_hvdc_f;  // what their ends feed in
  Column Q_hvdc_t;
  Column Pac;  // of the converters: what they take from their AC bus
  Column Qac;
  Column Pdc;    // and from their DC bus
  Column I_vsc;  // at the AC side

  static constexpr auto columns() {
    using Q = OpfQuantities;
    return std::array{&Q::Va,     &Q::Vm,       &Q::Pg,       &Q::Qg,  &Q::Qb,  &Q::Bsh, &Q::tap_gain, &Q::tap_angle,
                      &Q::P_hvdc, &Q::Q_hvdc_f, &Q::Q_hvdc_t, &Q::Pac, &Q::Qac, &Q::Pdc, &Q::I_vsc};
  }
};

/// An operation of the island, per unit and rad.
using OpfPoint = OpfQuantities<arma::vec>;

using OpfIndex = arma::sword;  // of a variable or a row; -1 where there is none
using OpfPlaces = OpfQuantities<std::vector<OpfIndex>>;

/// What a variable or a constraint belongs to.
struct OpfSubject {
  const char* quantity;     // "voltage of bus"
  const TextColumn* names;  // of the devices of that kind
  std::size_t element;

  std::string text() const { return quantity + (" " + (*names)[element]); }
};

/// sign · (x - value - slope · other) <= excess
struct OpfBound {
  OpfIndex variable;
  double sign;
  double value;
  double price = 0.0;  // of an excess; 0: the limit holds
  OpfIndex excess = -1;
  OpfIndex other = -1;  // variable that the limit follows
  double slope = 0.0;
};

/// A bus gets share · x.
struct OpfInjection {
  arma::uword bus;
  OpfIndex variable;
  std::complex<double> share;
};

struct OpfBranch {
  std::size_t element;
  arma::uword F;
  arma::uword T;
  PiModel model;
  TwoPort y;              // where the taps are given
  bool has_taps = false;  // that are variables
  PerBranchVariable<OpfIndex> variables{};

  // |Sf|² <= rating² + excess_f, and the same for St
  OpfIndex limit = -1;  // its place among the limited branches
  double rating2 = 0.0;
  double price = 0.0;  // of an excess, as above
  OpfIndex excess_f = -1;
  OpfIndex excess_t = -1;
};

/// Pg² + Qg² <= (rating Vm)²
struct OpfCapability {
  std::size_t generator;
  arma::uword bus;
  double rating;
};

struct OpfConverter {
  std::size_t element;
  arma::uword F;
  arma::uword T;
  double rest = 1e-4;     // its least current, per unit
  OpfIndex current = -1;  // its place among those whose current matters
};

struct OpfModel {
  const NumericalCircuit* island;

  OpfPlaces variable;  // its place among the variables, -1 for what is given
  std::vector<OpfSubject> variables;
  arma::vec cost_1;  // of each variable x: cost_1 x + cost_2 x²
  arma::vec cost_2;
  double fixed_cost = 0.0;
  double dearest_excess = 0.0;  // the highest price of the excesses; 0: all limits hold

  std::vector<OpfIndex> Q_row;  // of the reactive power balance of each bus
  std::vector<OpfInjection> injections;
  std::vector<OpfBranch> branches;
  std::vector<OpfCapability> capabilities;
  std::vector<OpfConverter> converters;
  std::vector<OpfBound> bounds;
  arma::uword n_balances = 0;
  arma::uword n_flow_limits = 0;
  arma::uword n_currents = 0;
  // Whether I_vsc is what the power of a converter asks for, or at least that much, which is much easier to solve.
  bool has_exact_currents = false;

  // What is taken from each bus without a choice: constant power, current and admittance.
  arma::cx_vec S;
  arma::cx_vec I;
  arma::cx_vec Y;

  OpfPoint start;        // all voltages in the middle of their limits
  arma::uvec reference;  // the bus to whose angle that of each bus refers
};

/// Promise: the objective counts a cost per hour this much.
inline constexpr double opf_cost_scale = 1e-4;

/// Within the limits there are no excesses, but their prices still tell what each limit is worth at most.
OpfModel make_opf_model(const NumericalCircuit& island, const OptimalPowerFlowOptions& options,
                        bool within_limits = false);

}  // namespace zelk
