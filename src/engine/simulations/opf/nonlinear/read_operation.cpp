/*
 * Turns the per unit operation of an island into results for the whole grid, mostly by a factor of
 * Sbase. Positions in the island are mapped to those of the grid by original_idx, so islands can
 * be read one after the other into the same results. Bus power is a sum: the bus flows come first,
 * then links and converters add their ends. Reading an island twice would therefore count its bus
 * power twice.
 */
#include "engine/simulations/opf/nonlinear/read_operation.hpp"

#include <cmath>

#include "engine/simulations/power_flow/branch_flow.hpp"

namespace zelk {

namespace {

class Reader {
 public:
  Reader(const NumericalCircuit& island, const IslandOperation& operation, OptimalPowerFlowResults& results)
      : island_(island), point_(operation.point), operation_(operation), results_(results), Sbase_(island.Sbase) {}

  void read_buses() {
    const BusData& data = island_.bus_data;
    for (std::size_t i = 0; i < data.nbus; ++i) {
      const arma::uword at = data.original_idx[i];
      results_.voltage[at] = operation_.flows.V[i];
      results_.Sbus[at] += Sbase_ * operation_.flows.Sbus[i];
      results_.bus_shadow_prices[at] = operation_.prices[i];
    }
  }

  void read_branches() {
    const PassiveBranchData& data = island_.passive_branch_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      const arma::uword at = data.original_idx[k];
      const std::complex<double> Sf = Sbase_ * operation_.flows.Sf[k];
      const std::complex<double> St = Sbase_ * operation_.flows.St[k];
      // Only what goes beyond the rating counts: 105 at the stronger end with a rating of 100 is
      // an excess of 5, and 95 is none.
      const double excess = std::max(std::abs(flow_at_stronger_end(Sf, St)) - data.rates[k], 0.0);
      results_.Sf[at] = Sf;
      results_.St[at] = St;
      // The rates are in MW here, so no_rating is scaled by Sbase_; the converters below compare
      // per unit currents and add it as it is.
      results_.loading[at] = std::abs(Sf) / (data.rates[k] + no_rating * Sbase_);
      results_.losses[at] = (Sf + St).real();
      // The sign is opposite to the flow at the from end, so readers of the size need the absolute
      // value. Subtracting from 0.0 avoids a negative zero where there is no excess.
      results_.overloads[at] = Sf.real() > 0.0 ? 0.0 - excess : excess;
      if (data.monitor_loading[k]) results_.overloads_cost[at] = data.overload_cost[k] * excess;
      results_.tap_module[at] = 1.0 / point_.tap_gain[k];
      results_.tap_angle[at] = point_.tap_angle[k];
    }
  }

  void read_links() {
    const HvdcData& lines = island_.hvdc_data;
    for (std::size_t k = 0; k < lines.nelm; ++k) {
      const arma::uword at = lines.original_idx[k];
      const double P = Sbase_ * point_.P_hvdc[k];
      results_.hvdc_Pf[at] = P;
      results_.hvdc_loading[at] = P / (lines.rates[k] + no_rating * Sbase_);
      // P leaves the bus at F and enters the one at T, so a line adds no active power in sum. The
      // reactive powers of the point have the opposite sign to those of the buses.
      add_to_bus(lines.F[k], {P, -Sbase_ * point_.Q_hvdc_f[k]});
      add_to_bus(lines.T[k], {-P, -Sbase_ * point_.Q_hvdc_t[k]});
    }
    const VscData& converters = island_.vsc_data;
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      const arma::uword at = converters.original_idx[k];
      const std::complex<double> S(Sbase_ * point_.Pac[k], Sbase_ * point_.Qac[k]);
      const double I = point_.I_vsc[k];
      results_.vsc_Pf[at] = Sbase_ * point_.Pdc[k];
      results_.vsc_Pt[at] = S.real();
      results_.vsc_Qt[at] = S.imag();
      results_.vsc_It[at] = I;
      // The rating becomes a per unit current. Without a positive rating the loading isn't
      // written.
      if (converters.rates[k] > 0.0) results_.vsc_loading[at] = I / (converters.rates[k] / Sbase_ + no_rating);
      // The DC side has active power only, so the imaginary part is zero.
      add_to_bus(converters.F[k], results_.vsc_Pf[at]);
      add_to_bus(converters.T[k], S);
    }
  }

  void read_units() {
    const GeneratorData& generators = island_.generator_data;
    for (std::size_t k = 0; k < generators.nelm; ++k) {
      if (!generators.active[k]) continue;
      const arma::uword at = generators.original_idx[k];
      const double P = Sbase_ * point_.Pg[k];
      results_.generator_power[at] = P;
      results_.generator_reactive_power[at] = Sbase_ * point_.Qg[k];
      // The cost is a quadratic of the power in MW: with 10, 20 and 0.1 as coefficients, 50 MW
      // cost 10 + (20 + 5) * 50 = 1260.
      results_.generator_cost[at] = generators.cost_0[k] + (generators.cost_1[k] + generators.cost_2[k] * P) * P;
    }
    const BatteryData& batteries = island_.battery_data;
    for (std::size_t k = 0; k < batteries.nelm; ++k) {
      // Batteries report the power given in the island's data, which needs no scaling, and not one
      // from the point.
      if (batteries.active[k]) results_.battery_power[batteries.original_idx[k]] = batteries.p[k];
    }
    const ShuntData& shunts = island_.shunt_data;
    for (std::size_t k = 0; k < shunts.nelm; ++k) {
      if (point_.Bsh[k] == 0.0) continue;
      results_.shunt_like_reactive_power[shunts.original_idx[k]] =
          Sbase_ * point_.Bsh[k] * std::pow(point_.Vm[shunts.bus_idx[k]], 2);
    }
  }

  void read_loads() {
    const LoadData& data = island_.load_data;
    for (std::size_t k = 0; k < data.nelm; ++k) {
      if (!data.active[k] || data.bus_idx[k] < 0) continue;
      const double Vm = point_.Vm[data.bus_idx[k]];
      // A load of S = 10, I = 5 and Y = 2 takes 10 + (5 + 1.8) * 0.9 = 16.12 at a voltage of 0.9.
      results_.load_power[data.original_idx[k]] = data.S[k].real() + (data.I[k].real() + data.Y[k].real() * Vm) * Vm;
    }
  }

 private:
  void add_to_bus(arma::sword bus, std::complex<double> S) {
    // A negative index stands for an end without a bus, which has nothing to add to.
    if (bus >= 0) results_.Sbus[island_.bus_data.original_idx[bus]] += S;
  }

  const NumericalCircuit& island_;
  const OpfPoint& point_;
  const IslandOperation& operation_;
  OptimalPowerFlowResults& results_;
  const double Sbase_;
};

}  // namespace

void read_operation(const NumericalCircuit& island, const IslandOperation& operation,
                    OptimalPowerFlowResults& results) {
  Reader reader(island, operation, results);
  reader.read_buses();
  reader.read_branches();
  reader.read_links();
  reader.read_units();
  reader.read_loads();
}

}  // namespace zelk
