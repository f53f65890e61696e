#pragma once

#include <armadillo>
#include <optional>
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

/// How far the generators of a time step may move, and at what cost. Powers are in MW.
struct Fleet {
  arma::vec initial;
  arma::vec lowest;
  arma::vec highest;
  arma::vec least;       // of those that run
  arma::vec cost;        // of lowering them, per MW: raising one costs 1
  double overload_cost;  // per MVA after an outage
  Flags is_in_service;

  /// `shift` is added to set points and minimum powers first. Refuses another number of generators.
  Fleet(const GeneratorData& generators, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
        const std::optional<arma::vec>& shift = {});
};

}  // namespace zelk
