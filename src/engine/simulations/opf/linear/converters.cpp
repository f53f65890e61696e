// HVDC lines and converters. A line carries a power that is given or free within its rating, or one that follows the
// angles between its ends until it reaches the rating:
//
//     P = P0 + k (va_f - va_t)   within ± Pmax
//
// One of three binaries says on which of the pieces the line is: at -Pmax, on the slope, or at Pmax.

#include <algorithm>
#include <cmath>

#include "engine/core/format.hpp"
#include "engine/core/units.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

// Gives HVDC lines and converters in service a power variable in per unit and passes it to
// add_transfer with their two buses. The control mode of a line picks fixed bounds, free bounds or
// add_hvdc_droop, which ties the power to the bus angles and so needs their variables to exist
// already. Converters get a variable within their rating and no rows of their own here. Flows are
// stored under the device's index, by which the contingency limits find them again.
const Meanings of_links{
    {"hvdc_", "the limits of an HVDC line", name_in(&Assets::hvdc_lines), RowUnit::Other, 1.0, 100.0}};

// Builds the three pieces from big-M rows: a binary at 1 makes the rows of its piece bind, at 0 it
// leaves them slack. Where two pieces meet, both give the same power, so it doesn't matter which
// one is chosen.
LpVarPtr add_hvdc_droop(OpfStep& step, std::size_t i) {
  const HvdcData& links = step.nc.hvdc_data;
  const arma::ivec& is_dc = step.nc.bus_data.is_dc;
  if (is_dc[links.F[i]] || is_dc[links.T[i]]) {
    throw std::invalid_argument(
        zelk::format("HVDC line {} follows the angles of its buses, but a DC bus has none", links.names[i]));
  }
  const LpVarPtr& from = step.vars.bus_vars.va[links.F[i]].asVar();
  const LpVarPtr& to = step.vars.bus_vars.va[links.T[i]].asVar();
  const double Pmax = step.per_unit(links.rates[i]);
  const double P0 = step.per_unit(links.Pset[i]);
  // From a droop per degree to one per radian: 0.1 per unit per degree is about 5.73.
  double k = step.per_unit(links.angle_droop[i]) / degree;
  if (std::abs(k) < 1e-5) {  // Promise: this limit, and the droop of 1
    step.log.add_warning("droop below threshold set to 1", zelk::format("HVDC line {}", i), zelk::format("{:f}", k),
                         "abs(droop) < 1e-5");
    // The ends of the slope are found by dividing by k, so it can't stay near 0.
    k = 1.0;
  }

  const LpVarPtr P = step.add_var("hvdc_flow_", i, -Pmax, Pmax);
  const LpVarPtr z1 = step.add_bin("hvdc_z1_", i);
  const LpVarPtr z2 = step.add_bin("hvdc_z2_", i);
  const LpVarPtr z3 = step.add_bin("hvdc_z3_", i);
  step.add_cst("hvdc_one_region_", i, z1 + z2 + z3 == 1.0);

  // The slope ends at these angles. One that the buses can't reach has no piece beyond it.
  const double widest = std::max(from->ub - to->lb, to->ub - from->lb);
  // copysign keeps low <= high on a falling slope too. With Pmax = 0.5 and P0 = 0.1, k = 5 gives
  // -0.12 and 0.08, and k = -5 gives -0.08 and 0.12.
  const double low = (std::copysign(Pmax, -k) - P0) / k;
  const double high = (std::copysign(Pmax, k) - P0) / k;
  // The clamp alone is not enough: with low cut to -widest, z1 could put the line at its rating at
  // that angle, though the slope isn't there yet.
  if (low < -widest) step.model.set_var_bounds(*z1, 0.0, 0.0);
  if (high > widest) step.model.set_var_bounds(*z3, 0.0, 0.0);
  const LpExp theta = from - to;
  const double first = std::clamp(low, -widest, widest);
  const double last = std::clamp(high, -widest, widest);
  // With widest = 1 and first = -0.12 this is theta + 1.12 z1 <= 1: theta <= -0.12 on the piece,
  // and no more than the bounds say off it.
  step.add_cst("hvdc_region1_le_", i, theta + (widest - first) * z1 <= widest);
  step.add_cst("hvdc_region2_ge_", i, theta - (widest + first) * z2 >= -widest);
  step.add_cst("hvdc_region2_le_", i, theta + (widest - last) * z2 <= widest);
  step.add_cst("hvdc_region3_ge_", i, theta - (widest + last) * z3 >= -widest);

  // The slope rows are off by at most this sum. The outer rows may need 2 Pmax; where M is
  // smaller, both outer pieces are ruled out and the power stays within |k| widest + |P0|, so M
  // still suffices.
  const double M = std::abs(k) * widest + std::abs(P0) + Pmax;
  // With a negative k the piece at low angles is the one at +Pmax. z3 takes the opposite sign.
  const double at_low = std::copysign(Pmax, -k);
  step.add_cst("hvdc_power1_ge_", i, P - at_low - M * z1 >= -M);
  step.add_cst("hvdc_power1_le_", i, P - at_low + M * z1 <= M);
  step.add_cst("hvdc_power2_ge_", i, P - k * theta - P0 - M * z2 >= -M);
  step.add_cst("hvdc_power2_le_", i, P - k * theta - P0 + M * z2 <= M);
  step.add_cst("hvdc_power3_ge_", i, P + at_low - M * z3 >= -M);
  step.add_cst("hvdc_power3_le_", i, P + at_low + M * z3 <= M);
  return P;
}

LpVarPtr add_hvdc_flow(OpfStep& step, std::size_t i) {
  const HvdcData& links = step.nc.hvdc_data;
  const double rate = links.rates[i];
  switch (links.control_mode[i]) {
    case HvdcControlType::type_0_free:
      return add_hvdc_droop(step, i);
    case HvdcControlType::type_1_Pset: {
      // A set power of 120 at a rate of 100 becomes 100. Equal bounds then fix the variable, while
      // a free line ignores the set power. The clamp needs a rate that isn't negative.
      const double P = step.per_unit(std::clamp(links.Pset[i], -rate, rate));
      const bool is_free = links.dispatchable[i];
      return step.add_var("hvdc_flow_", i, is_free ? -step.per_unit(rate) : P, is_free ? step.per_unit(rate) : P);
    }
  }
  throw std::runtime_error(zelk::format("OPF: Unknown HVDC control mode {}", static_cast<int>(links.control_mode[i])));
}

}  // namespace

void add_hvdc_links(OpfStep& step) {
  const HvdcData& links = step.nc.hvdc_data;
  for (std::size_t i = 0; i < links.nelm; ++i) {
    // Stored before the check, so a line out of service keeps its rating in the results.
    step.vars.hvdc_vars.rates[i] = links.rates[i];
    if (!links.active[i]) continue;
    const LpVarPtr P = add_hvdc_flow(step, i);
    step.vars.hvdc_vars.flows[i] = P;
    step.add_transfer(links.F[i], links.T[i], P);
  }
}

void add_vsc_converters(OpfStep& step) {
  const VscData& converters = step.nc.vsc_data;
  // Starts true without converters, so that a grid with none gets no warning.
  bool holds_voltage = converters.nelm == 0;
  for (std::size_t i = 0; i < converters.nelm; ++i) {
    step.vars.vsc_vars.rates[i] = converters.rates[i];
    if (!converters.active[i]) continue;
    const double rate = step.per_unit(converters.rates[i]);
    const LpVarPtr P = step.add_var("vsc_flow_", i, -rate, rate);
    step.vars.vsc_vars.flows[i] = P;
    step.add_transfer(converters.F[i], converters.T[i], P);
    // Converters out of service never get here, so their Vm_dc control doesn't count.
    holds_voltage = holds_voltage || converters.control1[i] == ConverterControlType::Vm_dc ||
                    converters.control2[i] == ConverterControlType::Vm_dc;
  }
  if (!holds_voltage) step.log.add_warning("No DC Slack! set Vm_dc in any of the converters");
}

}  // namespace zelk
