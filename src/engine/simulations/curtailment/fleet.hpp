#pragma once

#include <armadillo>
#include <string>
#include <vector>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/curtailment/curtailment_options.hpp"

namespace zelk {

/// In which order the generators of a bus are lowered.
enum class Tier { Conventional, SolarThermal, Renewable, LastResort, Never };

/// What a generator may do for the grid, whatever the time step.
struct GeneratorRole {
  Tier tier = Tier::Never;
  bool assists = false;        // may be raised
  bool sheds = false;          // may be lowered by a remedial action
  bool is_in_country = false;  // no other one is redispatched

  bool may_move() const { return tier != Tier::Never || assists; }
};

std::vector<GeneratorRole> find_roles(const MultiCircuit& grid, const CurtailmentOptions& options);

/// The generators of a time step, and what relief has made of them. Powers are in MW.
struct Fleet {
  arma::vec p;
  arma::vec pmin;
  arma::vec pmax;
  arma::ivec bus;  // -1: none
  Flags is_in_service;
  Bits is_touched;  // has been lowered, so it is not raised
  Bits is_started;  // stood still before it was raised

  explicit Fleet(const GeneratorData& generators);

  /// Raises set points and minimum powers. Refuses another number of generators.
  void shift(const arma::vec& power);

  /// At 0 MW a unit may go out of service, and the grid lose reactive power that it needs: those that are felt by the
  /// voltages are left a little power.
  void keep_running(const GeneratorData& generators);

  double headroom_below(std::size_t i) const { return is_in_service[i] ? std::max(0.0, p[i] - pmin[i]) : 0.0; }
  /// MW up to which a unit may be raised. Large ones are, and those that can also draw power.
  double top(std::size_t i, const GeneratorRole& role, const CurtailmentOptions& options) const;
};

}  // namespace zelk
