#pragma once

// The flows after an outage follow from those before it. With f the flows of the branches that fail, and p the power
// that the buses lose with other devices:
//
//     flow' = flow + b (θ_F - θ_T),   θ = the angles of the remaining network for  A f + p
//
// A part that an outage cuts off goes on by itself when it has a source, which takes up what is missing there. Without
// one it is dead, and all that the rest notices is that it no longer carries what flowed there.

#include <memory>
#include <optional>
#include <unordered_map>

#include "engine/simulations/contingencies/network_outage.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

/// Buses that stay together after an outage.
struct OutagePart {
  arma::uvec buses;
  bool is_live = true;
  arma::uvec balancing;  // buses that take up what is missing; none: the references of the intact network do
  arma::vec shares;

  bool operator==(const OutagePart& other) const;
};

/// What an outage does to the flows of every step with the same network, as far as it is known by now.
struct OutageFactors {
  NetworkOutage outage;
  std::vector<OutagePart> parts = {};  // for which `per_MW` was made
  arma::mat per_MW = {};               // change of each flow per MW that each branch carried

  /// Change of the flow on a branch per MW at each bus of the circuit, after the outage.
  arma::vec sensitivity(const NumericalCircuit& nc, arma::uword branch) const;
};

/// A solved time step, ready for the outages.
class LinearStep {
 public:
  /// `results` is the power flow of the circuit with these options.
  LinearStep(NumericalCircuit nc, NumericPowerFlowResults results, std::shared_ptr<const LinearNetwork> network,
             const PowerFlowOptions& options);

  const NumericalCircuit& circuit() const { return nc_; }
  const LinearNetwork& network() const { return *network_; }
  const arma::vec& flows() const { return flows_; }
  const NumericPowerFlowResults& results() const { return results_; }

  /// MW on each branch after the outage. Nothing where more would change than the flows: when an outage opens a switch
  /// between merged buses, say, or ends the set point of a voltage on which the power of a load depends. Then the
  /// circuit has to be compiled anew. Also nothing when no part of the grid is left alive.
  std::optional<arma::vec> flows_after(const Outage& outage, OutageFactors& factors) const;

 private:
  bool changes_compilation(const Outage& outage) const;
  bool changes_compilation(const Outage::Unit& unit) const;
  bool is_at_set_reference(arma::sword bus) const;
  bool keeps_start_voltage(arma::sword bus, const arma::uvec& failed) const;
  arma::vec lost_power(const Outage& outage, arma::vec& installed) const;
  std::optional<std::vector<OutagePart>> find_parts(const NetworkOutage& outage, const arma::vec& installed) const;
  std::optional<OutagePart> describe(const arma::uvec& buses, const arma::vec& installed) const;
  void add_lost_links(const std::vector<OutagePart>& parts, arma::vec& P) const;

  NumericalCircuit nc_;
  NumericPowerFlowResults results_;
  std::shared_ptr<const LinearNetwork> network_;
  bool distributed_slack_;
  arma::vec flows_;
  arma::vec P_;  // constant power of each bus, MW
  Bits sources_;
  // The start voltage of such a bus is the nominal tap of the last branch there. Where the taps differ: all of them.
  std::unordered_map<arma::uword, std::vector<std::pair<arma::uword, double>>> nominal_taps_;
  Bits follows_voltage_;       // the active power of the bus depends on its voltage
  bool is_intricate_ = false;  // every outage needs a circuit of its own
};

}  // namespace zelk
