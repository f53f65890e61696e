/*
 * Checks the basic power flow formulation against numerical derivatives, and the solvers against a
 * system they cannot solve. The first test compiles a small ring into an island problem and hands
 * its formulation to check_jacobian_away_from_start. The second feeds a stub with a 3 by 4
 * Jacobian to three solvers and reads what they log.
 */
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/power_flow/jacobian.hpp"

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
  add_load(grid, {.bus = d, .G = 10.0, .B = 20.0, .Ir = 30.0, .Ii = 40.0});
  // The machine stands at b but regulates c, so the controlled voltage and the bus that supports
  // it are different unknowns.
  add_generator(grid, {.bus = b, .P = 30.0})->control_bus.fill(c);
  Logger logger;
  const NumericalCircuit nc = compile(grid, logger);
  const auto admittances = std::make_shared<const AdmittanceMatrices>(nc.get_admittance_matrices());
  // The four buses form one connected ring, so the compiled grid is a single island and serves as
  // the problem without being split.
  const IslandProblem problem{nc,
                              admittances,
                              nc.get_simulation_indices(),
                              nc.get_power_injections_pu(),
                              nc.get_current_injections_pu(),
                              nc.get_admittance_injections_pu()};
  PfBasicFormulation formulation(problem, nc.bus_data.Vbus);
  // Unknown i moves by 0.3 sin(i + 1), about 0.25, 0.27 and 0.04 for the first three. With equal
  // angles, terms in the sine of a difference would vanish and their errors stay hidden.
  check_jacobian_away_from_start(formulation, 0.3);
}

namespace {

/// A problem whose Jacobian has more columns than rows.
class LopsidedFormulation : public PfFormulationTemplate {
 public:
  arma::vec get_x() const override { return arma::vec(4, arma::fill::zeros); }
  void set_x(const arma::vec& /*x*/) override {}
  // The residuals must not be zero, since a zero residual would already count as a solution
  // whatever the shape of the Jacobian.
  arma::vec compute_fx(const arma::vec& /*x*/) const override { return {1.0, 1.0, 1.0}; }
  const arma::sp_mat& compute_J() override { return J_; }
  std::vector<std::string> x_names() const override { return {"a", "b", "c", "d"}; }
  std::vector<std::string> fx_names() const override { return {"A", "B", "C"}; }

 private:
  arma::sp_mat J_ = arma::sp_mat(3, 4);
};

}  // namespace

TEST_CASE("a system that is not square is reported, not solved") {
  struct {
    const char* name;
    SolverOutcome (*solve)(PfFormulationTemplate&, const SolverSettings&, Logger&);
  } const solvers[] = {
      {"Newton-Raphson", newton_raphson},
      {"Levenberg-Marquardt", levenberg_marquardt},
      {"Powell's dog leg", powell_dog_leg},
  };
  for (const auto& solver : solvers) {
    CAPTURE(solver.name);
    LopsidedFormulation formulation;
    // A fresh logger for each solver makes the count of one entry below hold per solver.
    Logger logger;
    CHECK_FALSE(solver.solve(formulation, {.max_iter = 1}, logger).converged);
    REQUIRE(logger.entries.size() == 1);
    CHECK(logger.entries[0].msg == "Jacobian not square, check the controls!");
    CHECK(logger.entries[0].device == solver.name);
    // The value is the number of rows, the residuals; the expected value is the number of columns,
    // the unknowns.
    CHECK(logger.entries[0].value == "3");
    CHECK(logger.entries[0].expected_value == "4");
  }
}
