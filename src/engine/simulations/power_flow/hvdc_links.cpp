/*
 * Turns HVDC lines into fixed powers and reactive ranges at buses, and later adds the power they
 * carry to the results. The constructor strikes lines from a working copy in steps, so their order
 * matters: the station flags are settled first and outlive the later removals. Lines left to the
 * islands are flagged and kept out of the powers here.
 */
#include "engine/simulations/power_flow/hvdc_links.hpp"

#include "engine/compiler/bus_types.hpp"

namespace zelk {

Bits find_fed_buses(const NumericalCircuit& circuit) {
  const Bits sources = find_sources(circuit);
  Bits fed(sources.size());
  for (const arma::uvec& area : find_islands(circuit.get_adjacency(false), circuit.bus_data.active)) {
    const bool has_source = std::ranges::any_of(area, [&](arma::uword bus) { return sources[bus]; });
    for (const auto bus : area) fed[bus] = has_source;
  }
  return fed;
}

HvdcLinks::HvdcLinks(const NumericalCircuit& circuit, bool follow_angles, Logger& logger)
    : has_stations(circuit.hvdc_data.nelm), joining(circuit.hvdc_data.nelm) {
  const arma::uword nbus = circuit.bus_data.nbus;
  HvdcData lines = circuit.hvdc_data;
  const auto is_live = [&](arma::sword bus) { return bus >= 0 && circuit.bus_data.active(bus) != 0; };
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    has_stations[k] = lines.active[k] && is_live(lines.F[k]) && is_live(lines.T[k]);
  }
  lines.active = has_stations;
  if (lines.nelm > 0) {
    const Bits fed = find_fed_buses(circuit);
    for (std::size_t k = 0; k < lines.nelm; ++k) {
      // The active test comes first because a line out of service may have a negative bus, which
      // cannot index `fed`.
      if (!lines.active[k] || (fed[lines.F[k]] && fed[lines.T[k]])) continue;
      lines.active[k] = 0;
      logger.add_warning("An HVDC line carries no power: one of its ends has no voltage source", lines.names[k]);
    }
  }
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    // Between two ends of one bus there is no angle to follow.
    if (!follow_angles || !follows_angles(lines, k) || lines.F[k] == lines.T[k]) continue;
    joining[k] = 1;
    lines.active[k] = 0;
  }
  injections = compute_hvdc_injections(lines, arma::zeros(nbus), circuit.Sbase);
  ends = {injections.Pbus, arma::zeros(nbus), arma::zeros(nbus)};

  for (std::size_t k = 0; k < lines.nelm; ++k) {
    if (!has_stations[k]) continue;
    // Ranges add up where several ends share a bus: 50 and 30 at an Sbase of 100 give 0.8.
    ends.Qmin(lines.F[k]) += lines.Qmin_f[k] / circuit.Sbase;
    ends.Qmax(lines.F[k]) += lines.Qmax_f[k] / circuit.Sbase;
    ends.Qmin(lines.T[k]) += lines.Qmin_t[k] / circuit.Sbase;
    ends.Qmax(lines.T[k]) += lines.Qmax_t[k] / circuit.Sbase;
  }
}

void HvdcLinks::write_to(NumericPowerFlowResults& results, const NumericalCircuit& circuit) const {
  // Injections count into the bus, results out of it: 0.5 at an Sbase of 100 adds -50.
  results.Sf_hvdc += arma::conv_to<arma::cx_vec>::from(-injections.Pf * circuit.Sbase);
  results.St_hvdc += arma::conv_to<arma::cx_vec>::from(-injections.Pt * circuit.Sbase);
  // Taken from the sums, so flows from the islands must already be in the results.
  results.loading_hvdc = arma::real(results.Sf_hvdc) / (circuit.hvdc_data.rates + no_rating);
}

}  // namespace zelk
