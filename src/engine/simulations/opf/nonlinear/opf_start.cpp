/*
 * Builds points for the solver to start from. Each function copies the model's flat start and
 * overwrites the parts it can tell, so what it leaves alone keeps its flat value. A point is per
 * unit, so unit limits and power flow results are divided by Sbase on the way in. Voltages have to
 * be taken over first, since the power left for the units and the shunt susceptances are worked
 * out from point.Vm.
 */
#include "engine/simulations/opf/nonlinear/opf_start.hpp"

#include <cmath>

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

/// A dead bus starts from the middle of its limits.
void take_voltages(OpfPoint& point, const arma::cx_vec& V) {
  constexpr double dead = 1e-6;  // per unit
  for (std::size_t bus = 0; bus < point.Vm.n_elem; ++bus) {
    const double Vm = std::abs(V(bus));
    // NaN < dead is false, so the comparison alone would let a NaN voltage into the start.
    if (!std::isfinite(Vm) || Vm < dead) continue;
    point.Vm[bus] = Vm;
    point.Va[bus] = std::arg(V[bus]);
  }
}

/// What generation is left at each bus for the units whose power is free there, evenly.
void share_out(const arma::vec& left, const arma::ivec& buses, const std::vector<OpfIndex>& places, arma::vec& power) {
  arma::vec sharing(left.n_elem, arma::fill::zeros);
  for (std::size_t k = 0; k < places.size(); ++k) {
    // A negative place means that the unit's power is no variable: it isn't counted and keeps its
    // power.
    if (places[k] >= 0) sharing[buses[k]] += 1.0;
  }
  for (std::size_t k = 0; k < places.size(); ++k) {
    // The divisor is at least 1, because this unit was itself counted above. With 0.9 left at a
    // bus and three free units, each gets 0.3, whatever its limits.
    if (places[k] >= 0) power[k] = left[buses[k]] / sharing[buses[k]];
  }
}

}  // namespace

OpfPoint opf_point_of(const OpfModel& model, const arma::cx_vec& V, const arma::cx_vec& S) {
  OpfPoint point = model.start;
  take_voltages(point, V);
  const arma::cx_vec left = S - injections_at(-model.S, -model.I, -model.Y, point.Vm);
  const arma::ivec& buses = model.island->generator_data.bus_idx;
  share_out(arma::real(left), buses, model.variable.Pg, point.Pg);
  share_out(arma::imag(left), buses, model.variable.Qg, point.Qg);
  return point;
}

OpfPoint balanced_point(const OpfModel& model) {
  const GeneratorData& units = model.island->generator_data;
  const arma::uvec chosen = arma::find(arma::ivec(model.variable.Pg) >= 0);
  const double load = arma::accu(arma::real(model.S + model.I + model.Y));
  const double limit = std::abs(load);  // no unit has to do more, and not all have limits
  const arma::vec least = arma::clamp(units.pmin.elem(chosen) / model.island->Sbase, -limit, limit);
  const arma::vec range = arma::clamp(units.pmax.elem(chosen) / model.island->Sbase, -limit, limit) - least;
  // For a load of 1.0 and units that can do 0.1 to 0.5 and 0.1 to 0.9, the share is (1.0 - 0.2) /
  // 1.2 = 0.667, which gives 0.367 and 0.633.
  const double share = (load - arma::accu(least)) / std::max(arma::accu(range), 1e-9);  // nobody may have any
  OpfPoint point = model.start;
  // Where the load is out of the units' reach, the clamp puts all of them at their least or at
  // their most, and the point doesn't balance.
  point.Pg.elem(chosen) = least + std::clamp(share, 0.0, 1.0) * range;
  return point;
}

OpfPoint opf_point_of(const OpfModel& model, const NumericPowerFlowResults& solution) {
  const double Sbase = model.island->Sbase;
  OpfPoint point = model.start;
  take_voltages(point, solution.V);
  point.Pg = solution.gen_p / Sbase;
  point.Qg = solution.gen_q / Sbase;
  point.Qb = solution.battery_q / Sbase;
  for (std::size_t k = 0; k < point.Bsh.n_elem; ++k) {
    if (model.variable.Bsh[k] < 0) continue;
    const double Vm = point.Vm[model.island->shunt_data.bus_idx[k]];
    // Reactive power goes with the square of the voltage, and the sign turns: -20 at an Sbase of
    // 100 and a voltage of 1 gives 0.2.
    point.Bsh[k] = -solution.shunt_q[k] / (Sbase * Vm * Vm);
  }
  // The gain is the reciprocal of the tap module.
  point.tap_gain = 1.0 / solution.tap_module;
  point.tap_angle = solution.tap_angle;
  point.P_hvdc = arma::real(solution.Sf_hvdc) / Sbase;
  point.Q_hvdc_f = -arma::imag(solution.Sf_hvdc) / Sbase;
  point.Q_hvdc_t = -arma::imag(solution.St_hvdc) / Sbase;
  point.Pac = arma::real(solution.St_vsc) / Sbase;
  point.Qac = arma::imag(solution.St_vsc) / Sbase;
  point.Pdc = solution.Pf_vsc / Sbase;
  for (const OpfConverter& converter : model.converters) {
    point.I_vsc[converter.element] = std::max(std::abs(solution.It_vsc[converter.element]), converter.rest);
  }
  return point;
}

}  // namespace zelk
