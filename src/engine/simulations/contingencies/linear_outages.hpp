#pragma once

// The flows after an outage follow from those before it. With f the flows of the branches that fail, and p the power
// that the buses lose with other devices:
//
//     flow' = flow + b (θ_F - θ_T),   θ = the angles of the remaining network for  A f + p
//
// A part that an outage cuts off goes on by itself when it has a source, which takes up what is missing there. Without
// one it is dead, and all that the rest notices is that it no longer carries what flowed there.
//
// Converters hand on the same power as before while nothing of theirs or of a DC grid fails.

#include <expected>
#include <memory>
#include <optional>

#include "engine/simulations/contingencies/angle_followers.hpp"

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
};

/// The circuit as outages meet it: AC areas and DC grids stand alone, as converters do not answer to what fails.
NumericalCircuit part_at_converters(NumericalCircuit nc);
/// Its network.
std::shared_ptr<const LinearNetwork> make_outage_network(const NumericalCircuit& nc);

/// Why an outage needs a power flow of its own.
using Reason = const char*;

/// A solved time step, ready for the outages.
class LinearStep {
 public:
  /// `results` is the power flow of the circuit with these options.
  LinearStep(const NumericalCircuit& nc, NumericPowerFlowResults results, std::shared_ptr<const LinearNetwork> network,
             const PowerFlowOptions& options);

  const NumericalCircuit& circuit() const { return nc_; }
  const LinearNetwork& network() const { return *network_; }
  /// MW on each branch at the end that carries more.
  const arma::vec& flows() const { return flows_; }
  const NumericPowerFlowResults& results() const { return results_; }

  /// What keeps every outage from being linear, or null.
  Reason why_none_is_linear() const { return for_all_; }

  /// The same after the outage, or why it does not follow from what was before it.
  std::expected<arma::vec, Reason> flows_after(const Outage& outage, OutageFactors& factors) const;

  /// What each bus feeds in, once the flows after the outage have been found.
  std::vector<SlackFeed> slack_feeds_after(const Outage& outage, const OutageFactors& factors,
                                           const arma::vec& flows) const;

  /// Change of the flows on some branches per MW at each bus of the grid, after an outage whose flows have been found:
  /// a column for each.
  arma::mat sensitivity(const Outage& outage, const OutageFactors& factors, const arma::uvec& branches) const;

 private:
  // Null where the flows follow.
  Reason look_at_grid(SolverType solver) const;
  Reason why_not_linear(const Outage& outage) const;
  Reason why_not_linear(const DeviceLoss& unit) const;
  bool is_at_set_reference(arma::sword bus) const;
  arma::vec lost_power(const Outage& outage, arma::vec& installed) const;
  std::expected<std::vector<OutagePart>, Reason> find_parts(const NetworkOutage& outage,
                                                            const arma::vec& installed) const;
  std::expected<OutagePart, Reason> describe(const arma::uvec& buses, const arma::vec& installed) const;
  void add_lost_links(const std::vector<OutagePart>& parts, arma::vec& P) const;

  NumericalCircuit nc_;
  NumericPowerFlowResults results_;
  std::shared_ptr<const LinearNetwork> network_;
  AngleFollowers followers_;
  bool distributed_slack_;
  bool ignores_single_buses_;
  arma::vec flows_;
  arma::vec P_;  // constant power of each bus, MW
  Bits sources_;
  Bits follows_voltage_;     // the active power of the bus depends on its voltage
  Bits joins_areas_;         // a converter or a line that follows the angles ends at the bus
  Bits sets_start_voltage_;  // the branch decides from which voltage such a bus starts, and its outage may change it
  Reason for_all_ = nullptr;
};

}  // namespace zelk
