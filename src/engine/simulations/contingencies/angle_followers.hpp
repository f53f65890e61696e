#pragma once

// Devices that answer to the voltage angles across them while their range lets them: HVDC lines with an angle droop,
// and phase shifters that hold the flow on their branch. Beside the branches of the linear network each of them carries
//
//     p = clamp(p0 + c (θ_F - θ_T), lowest, highest)
//
// from F to T. Of a line c is the droop. A phase shifter with the susceptance b adds p = -b τ to its branch and holds
// the flow there with c = -b.
//
// With the powers P that an outage amounts to, a column of A for the ends of each device, and X for the network that
// the outage leaves:
//
//     Δθ = X (P - A Δp)   and   Δp = c Aᵀ Δθ   give   (1 + c Aᵀ X A) Δp = c Aᵀ X P
//
// What lines lose more then leaves P, and Δp is found again until it stays. Sensitivities go without: a little power
// changes the losses of lines as little as those of the branches.
//
// Usual terms: AC line emulation, phase-shifting transformers.

#include <functional>
#include <optional>

#include "engine/simulations/contingencies/network_outage.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// The angle across an HVDC line that its power follows at a solution. Nothing where it stands still.
std::optional<double> followed_angle(const HvdcData& lines, std::size_t k, const NumericPowerFlowResults& results);

class AngleFollowers {
 public:
  /// `results` is the power flow of the circuit with these options.
  AngleFollowers(const NumericalCircuit& nc, const NumericPowerFlowResults& results, const LinearNetwork& network,
                 const PowerFlowOptions& options);

  struct Device {
    DevicePosition element;
    arma::uword F;
    arma::uword T;
    double slope;   // MW per unit of the network's angles
    double wanted;  // MW that it would carry without limits
    double lowest;
    double highest;
    HvdcPassage line = {};  // a phase shifter loses nothing

    double power(double change) const { return std::min(std::max(wanted + change, lowest), highest); }
  };
  const std::vector<Device>& devices() const { return devices_; }

  /// What they add to an outage.
  struct Effect {
    arma::vec flows;   // MW on each branch
    arma::vec losses;  // MW that lines lose at each bus; their way there is not in `flows`
  };
  /// `powers` tells what the outage amounts to when lines lose so much more at each bus. Nothing where a device reaches
  /// or leaves a limit.
  std::optional<Effect> after(const NetworkOutage& rest, const Outage& outage,
                              const std::function<arma::vec(const arma::vec&)>& powers) const;

  /// `NetworkOutage::sensitivity` with their answer.
  arma::mat sensitivity(const NetworkOutage& rest, const Outage& outage, const arma::uvec& branches) const;

 private:
  /// How they answer after an outage.
  struct Answer {
    arma::mat XA;
    arma::mat AXA;
    arma::vec slopes;  // 0 of those that stand at a limit or fail

    /// Δp for the angles Aᵀ X P across them. Nothing where these would have to be endless.
    std::optional<arma::mat> to(const arma::mat& across) const;
  };
  void add_lines(const NumericalCircuit& nc, const NumericPowerFlowResults& results);
  void add_phase_shifters(const NumericalCircuit& nc, const NumericPowerFlowResults& results);
  Answer answer_after(const NetworkOutage& rest, const Outage& outage) const;
  arma::mat across(const arma::mat& angles) const;
  arma::vec more_losses(const arma::vec& change) const;

  const LinearNetwork* network_;
  std::vector<Device> devices_;
  arma::mat angles_;  // in the intact network, for a unit through each device
};

}  // namespace zelk
