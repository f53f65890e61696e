#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

TEST_CASE("the Jacobian is the derivative of the residual, remote regulation included") {
  MultiCircuit grid = empty_grid();
  const auto a = add_bus(grid, {.is_slack = true});
  const auto b = add_bus(grid, {});
  const auto c = add_bus(grid, {});
  const auto d = add_bus(grid, {});
  add_line(grid, {.bus_from = a, .bus_to = b, .r = 0.01, .x = 0.1, .b = 0.02});
  add_line(grid, {.bus_from = b, .bus_to = c, .r = 0.02, .x = 0.2});
  add_line(grid, {.bus_from = c, .bus_to = d, .r = 0.03, .x = 0.3});
  add_line(grid, {.bus_from = d, .bus_to = a, .r = 0.04, .x = 0.4});
  add_load(grid, {.bus = c, .P = 40.0, .Q = 10.0});
  add_generator(grid, {.bus = b, .P = 30.0})->control_bus.fill(c);
  Logger logger;
  const NumericalCircuit nc = compile(grid, logger);
  const AdmittanceMatrices admittances = nc.get_admittance_matrices();
  const PowerFlowOptions options;
  PfBasicFormulation formulation(
      nc.bus_data.Vbus,
      {nc.get_power_injections_pu(), nc.get_current_injections_pu(), nc.get_admittance_injections_pu()}, nc,
      admittances, nc.get_simulation_indices(), options);

  arma::vec x = formulation.get_x();
  for (std::size_t i = 0; i < x.n_elem; ++i) x[i] += 0.05 * static_cast<double>(i + 1) - 0.1;
  const arma::vec f = formulation.update_x(x, 0.0).fx;
  const arma::mat J(formulation.compute_J());
  REQUIRE(J.n_rows == J.n_cols);
  REQUIRE(J.n_cols == formulation.x_names().size());
  constexpr double h = 1e-7;
  for (std::size_t i = 0; i < x.n_elem; ++i) {
    arma::vec moved = x;
    moved[i] += h;
    const arma::vec slope = (formulation.update_x(moved, 0.0).fx - f) / h;
    CHECK(arma::abs(slope - J.col(i)).max() < 1e-4);
  }
}

namespace {

/// A problem whose Jacobian has more columns than rows.
class LopsidedFormulation : public PfFormulationTemplate {
 public:
  explicit LopsidedFormulation(const PowerFlowOptions& options) : PfFormulationTemplate(arma::cx_vec(1), options) {
    fx = {1.0, 1.0, 1.0};
    error = 1.0;
  }
  arma::vec get_x() const override { return arma::vec(4, arma::fill::zeros); }
  const arma::sp_mat& compute_J() override { return J_; }

 private:
  arma::sp_mat J_ = arma::sp_mat(3, 4);
};

}  // namespace

TEST_CASE("a system that is not square is reported, not solved") {
  const PowerFlowOptions options;
  struct {
    const char* name;
    void (*solve)(PfFormulationTemplate&, Logger&);
  } const solvers[] = {
      {"Newton-Raphson", [](auto& f, auto& log) { newton_raphson(f, 25, log, 1e-6, 1.0); }},
      {"Levenberg-Marquardt", [](auto& f, auto& log) { levenberg_marquardt(f, 25, log); }},
      {"Powell's dog leg", [](auto& f, auto& log) { powell_dog_leg(f, 25, log, 1.0); }},
  };
  for (const auto& solver : solvers) {
    CAPTURE(solver.name);
    LopsidedFormulation formulation(options);
    Logger logger;
    solver.solve(formulation, logger);
    REQUIRE(logger.entries.size() == 1);
    CHECK(logger.entries[0].msg == "Jacobian not square, check the controls!");
    CHECK(logger.entries[0].device == solver.name);
    CHECK(logger.entries[0].value == "3");
    CHECK(logger.entries[0].expected_value == "4");
  }
}

TEST_CASE("a shunt step that cancels a bus admittance keeps its place in the matrix") {
  MultiCircuit grid = empty_grid();
  const auto a = add_bus(grid, {.is_slack = true});
  const auto b = add_bus(grid, {});
  add_line(grid, {.bus_from = a, .bus_to = b, .r = 0.0, .x = 0.125});  // -8j at both ends
  add(grid, grid.controllable_shunts,
      ControllableShuntArgs{
          .bus = b, .number_of_steps = 2, .b_per_step = 400.0, .B = 400.0, .control_mode = ShuntControlMode::Discrete});
  Logger logger;
  const NumericalCircuit nc = compile(grid, logger);
  AdmittanceMatrices admittances = nc.get_admittance_matrices();
  ShuntControlData shunts(nc);
  CHECK(update_controlled_shunts(shunts, {1.0, 0.5}, admittances));
  CHECK(std::abs(std::complex<double>(admittances.Ybus(1, 1))) < 1e-12);
  CHECK(admittances.Ybus.n_nonzero == 4);
}
