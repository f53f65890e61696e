// How one congestion is relieved, with numbers worked out by hand.

#include <doctest/doctest.h>

#include "engine/simulations/curtailment/relief.hpp"

using namespace zelk;

namespace {

// The bus is an index into `effects`. Unless a case says otherwise, a unit can go anywhere from 0
// to 300 MW.
struct Unit {
  GeneratorRole role;
  arma::sword bus;
  double p;
  double pmin = 0.0;
  double pmax = 300.0;
};

/// Buses 0 to 3 load the branch by so many MW per MW that enters there.
const arma::vec effects{0.5, 0.45, 0.3, -0.5};

struct Relieved {
  std::vector<double> p;
  double left;
};

// Lets relieve() work on one branch with a limit of 100 MW that is exceeded by `excess` at the
// given powers. The slopes are per unit, each taken from the bus of the unit.
Relieved relieve_by(const std::vector<Unit>& units, double excess, const CurtailmentOptions& options) {
  GeneratorData data(units.size(), effects.n_elem);
  std::vector<GeneratorRole> roles;
  arma::vec slopes(units.size());
  for (std::size_t i = 0; i < units.size(); ++i) {
    data.active[i] = 1;
    data.control_mode[i] = GeneratorControlMode::Q;  // may go to 0 MW
    data.bus_idx[i] = units[i].bus;
    data.p[i] = units[i].p;
    data.pmin[i] = units[i].pmin;
    data.pmax[i] = units[i].pmax;
    roles.push_back(units[i].role);
    slopes[i] = effects[units[i].bus];
  }
  Fleet fleet(data, roles, options);
  arma::vec p = fleet.initial;
  // The flow at rest is what remains without the units, so that rest plus slopes times powers
  // makes 100 + excess. For one unit of 100 MW with an effect of 0.3 and an excess of 9 it is 109
  // - 30 = 79.
  const Congestion congestion{.limit = 100.0,
                              .at_rest = 100.0 + excess - arma::dot(slopes, data.p),
                              .slopes = std::make_shared<arma::sp_vec>(slopes)};
  const double left = relieve(congestion, roles, options, fleet, p);
  return {arma::conv_to<std::vector<double>>::from(p), left};
}

// Buses then act one after the other by their effect, instead of in bands of similar effect.
CurtailmentOptions bus_by_bus() {
  CurtailmentOptions options;
  options.bag_buses = false;
  return options;
}

constexpr GeneratorRole conventional{Tier::Conventional};
constexpr GeneratorRole solar_thermal{Tier::SolarThermal};
constexpr GeneratorRole renewable{Tier::Renewable};
constexpr GeneratorRole last_resort{Tier::LastResort};
constexpr GeneratorRole untouchable{Tier::Never};
// The flag is what lets a unit be raised or started: in the cases below a plain conventional unit
// at the same bus stays at 0 MW.
constexpr GeneratorRole assisting{Tier::Conventional, true};

}  // namespace

TEST_CASE("The units of a bus are lowered tier by tier, those of a tier alike") {
  const std::vector<Unit> units{{renewable, 0, 10.0},       {last_resort, 0, 10.0},  {conventional, 0, 40.0, 10.0},
                                {conventional, 0, 15.0, 5}, {solar_thermal, 0, 8.0}, {untouchable, 0, 70.0}};
  struct Case {
    double excess;
    std::vector<double> p;
    double left;
  };
  // With an effect of 0.5 each MW of excess takes 2 MW. An excess of 33 takes 66: 40 from the
  // conventional units down to their minima, 8 solar thermal, 10 renewable and 8 of the last
  // resort. All that may be lowered is 68 MW, good for 34, so 40 leaves 6.
  for (const auto& [excess, p, left] : std::vector<Case>{{10.0, {10, 10, 25, 10, 8, 70}, 0},  // half of 30 and of 10
                                                         {22.0, {10, 10, 10, 5, 4, 70}, 0},
                                                         {26.5, {5, 10, 10, 5, 0, 70}, 0},
                                                         {33.0, {0, 2, 10, 5, 0, 70}, 0},
                                                         {40.0, {0, 0, 10, 5, 0, 70}, 6}}) {
    const Relieved relieved = relieve_by(units, excess, bus_by_bus());
    CHECK(relieved.left == doctest::Approx(left));
    for (std::size_t i = 0; i < p.size(); ++i) CHECK(relieved.p[i] == doctest::Approx(p[i]));
  }
}

TEST_CASE("The most effective bus comes first, and alone where buses act one by one") {
  const std::vector<Unit> units{{conventional, 1, 100.0}, {renewable, 0, 100.0}, {conventional, 2, 100.0}};
  // Bus 0 has the strongest effect and gives 20 / 0.5 = 40 MW alone, although its unit is
  // renewable and the others are conventional.
  CHECK(relieve_by(units, 20.0, bus_by_bus()).p == std::vector{100.0, 60.0, 100.0});
  CurtailmentOptions in_bands;
  in_bands.within_band = "reduce_first";
  // Within the band the tier decides, not the effect: the conventional unit goes first and its 100
  // MW bring 45, then the renewable one gives 5 / 0.5 = 10 MW for the rest.
  const auto p = relieve_by(units, 50.0, in_bands).p;  // 0.5 and 0.45 differ by less than a fifth
  CHECK(p[0] == doctest::Approx(0.0));
  CHECK(p[1] == doctest::Approx(90.0));
  CHECK(p[2] == doctest::Approx(100.0));
}

TEST_CASE("Buses below the threshold take no part, one on it does") {
  CurtailmentOptions options = bus_by_bus();
  options.ptdf_threshold = 0.3;
  // Here 9 / 0.3 = 30 MW are taken off.
  CHECK(relieve_by({{conventional, 2, 100.0}}, 9.0, options).p[0] == doctest::Approx(70.0));
  options.ptdf_threshold = 0.31;
  CHECK(relieve_by({{conventional, 2, 100.0}}, 9.0, options).left == 9.0);
}

TEST_CASE("What lowering leaves is taken off by raising units on the other side") {
  struct Case {
    Unit unit;
    bool limit;
    double p;
    double left;
  };
  const Unit renewables{renewable, 0, 20.0};  // good for 10 MW
  // The renewable unit leaves 30 MW of excess, and at an effect of -0.5 that needs 60 MW more at
  // bus 3. With the limit a unit only starts at its minimum: 40 MW bring 20 and leave 10.
  for (const auto& [unit, limit, p, left] :
       std::vector<Case>{{{assisting, 3, 0.0, 40.0}, false, 60.0, 0},        // starts with what is needed,
                         {{assisting, 3, 0.0, 90.0}, false, 90.0, 0},        // but no less than its minimum
                         {{assisting, 3, 0.0, 40.0}, true, 40.0, 10},        // or just with that
                         {{assisting, 3, 100.0, 40.0}, false, 160.0, 0},     // runs already
                         {{assisting, 3, 100.0, 40.0}, true, 100.0, 30},     // and is above its minimum
                         {{assisting, 3, 0.0, 40.0, 90.0}, false, 0.0, 30},  // too small to take part
                         {{assisting, 3, 0.0, -5.0, 90.0}, false, 60.0, 0},  // unless it can also draw power
                         {{conventional, 3, 0.0, 40.0}, false, 0.0, 30}}) {
    CurtailmentOptions options = bus_by_bus();
    options.limit_subir = limit;
    const Relieved relieved = relieve_by({renewables, unit}, 40.0, options);
    CHECK(relieved.p[0] == 0.0);
    CHECK(relieved.p[1] == doctest::Approx(p));
    CHECK(relieved.left == doctest::Approx(left));
  }
}

TEST_CASE("Within a band the options say whether units are lowered or raised first") {
  struct Case {
    const char* order;
    double lowered;
    double raised;
  };
  const std::vector<Unit> units{{renewable, 0, 100.0}, {assisting, 3, 0.0, 10.0, 300.0}};  // good for 50 and 150 MW
  // Proportional shares follow what each side could relieve, 50 to 150. Of the 40 MW lowering
  // takes 10 and raising 30, which is 20 and 60 MW at the units.
  for (const auto& [order, lowered, raised] :
       std::vector<Case>{{"reduce_first", 80, 0}, {"alleviate_first", 0, 80}, {"proportional", 20, 60}}) {
    CurtailmentOptions options;
    options.limit_subir = false;
    options.within_band = order;
    const Relieved relieved = relieve_by(units, 40.0, options);
    CHECK(relieved.left == 0.0);
    CHECK(relieved.p[0] == doctest::Approx(100.0 - lowered));
    CHECK(relieved.p[1] == doctest::Approx(raised));
  }
}

TEST_CASE("No unit starts for what rounding leaves") {
  for (int excess = 1; excess < 100; ++excess) {
    // A started unit would jump to at least 150 MW, so even a tiny remainder would show. Lowering
    // can relieve 150 MW and at most about 14 are asked for.
    const std::vector<Unit> units{{renewable, 0, 300.0}, {assisting, 3, 0.0, 150.0}, {assisting, 3, 0.0, 150.0}};
    CurtailmentOptions options = bus_by_bus();
    CHECK(relieve_by(units, excess / 7.0, options).p[1] == 0.0);
    options.limit_subir = false;
    // At its minimum the first unit relieves 75 MW, so it runs somewhat above that, at up to about
    // 178 of its 300 MW, and the second must stay at exactly 0.
    CHECK(relieve_by({units[1], units[2]}, 75.0 + excess / 7.0, options).p[1] == 0.0);
  }
}
