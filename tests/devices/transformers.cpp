/*
 * Checks how two-, three- and N-winding transformers turn ratings, buses and test data into the
 * voltages, taps and impedances of their branches. The larger transformers are made of windings
 * that run from a bus of their own to a shared star bus, so a setter on the transformer has to
 * reach the right winding. Values between pairs of windings are spread over the single windings,
 * and values set directly on a winding must survive where no such data exist. The last cases cover
 * how windings and buses stay paired while windings are added, replaced or removed.
 */
#include "engine/devices/transformer_multi.hpp"

#include <doctest/doctest.h>

using namespace zelk;
using doctest::Approx;

namespace {

std::shared_ptr<Bus> bus(double kv) { return std::make_shared<Bus>(BusArgs{.Vnom = kv}); }

}  // namespace

TEST_CASE("virtual taps are rated over nominal voltages, whichever way round the transformer stands") {
  struct Case {
    double HV, LV, Vf, Vt, tap_f, tap_t;
  };
  // Each tap is rated over nominal voltage, and 138 / 132 has to land on whichever side has the
  // 132 kV bus. A rating or a bus voltage of 0 gives a tap of 1.0 on that side, while the other
  // side is still computed, as in 11 / 10 = 1.1.
  for (const Case& c : {Case{138, 11, 132, 11, 138.0 / 132.0, 1.0}, Case{138, 11, 11, 132, 1.0, 138.0 / 132.0},
                        Case{132, 20, 0, 132, 1.0, 1.0}, Case{0, 0, 132, 20, 1.0, 1.0}, Case{0, 11, 132, 10, 1.0, 1.1},
                        Case{0, 11, 10, 132, 1.1, 1.0}, Case{138, 0, 132, 11, 138.0 / 132.0, 1.0}}) {
    const Transformer2W transformer({.bus_from = bus(c.Vf), .bus_to = bus(c.Vt), .HV = c.HV, .LV = c.LV});
    // The call goes through the base class, as it does for code that handles branches of any kind.
    const BranchParent& branch = transformer;
    CHECK(branch.get_virtual_taps() == std::pair(c.tap_f, c.tap_t));
  }
  // Without buses the ratings stand in for the nominal voltages, so no tap is off nominal.
  const Transformer2W unconnected({.HV = 132, .LV = 20});
  CHECK(unconnected.get_virtual_taps() == std::pair(1.0, 1.0));
  CHECK(unconnected.get_from_to_nominal_voltages() == std::pair(132.0, 20.0));
}

TEST_CASE("the rated voltage of a winding belongs to its bus, also where that has about the 1 kV of the star") {
  struct Case {
    double Vnom, rated, tap;
  };
  // Buses of 1.0, 0.95 and 0.4 kV lie at or below the voltage of the star, so the sides cannot be
  // told apart by which voltage is higher. The rating must still go to the bus side: 0.98 / 0.95
  // there, and 1.0 at the star.
  for (const Case& c : {Case{132, 138, 138.0 / 132.0}, Case{1.0, 1.05, 1.05}, Case{0.95, 0.98, 0.98 / 0.95},
                        Case{0.4, 0.42, 1.05}, Case{0.4, 0.0, 1.0}}) {
    CAPTURE(c.Vnom);
    // Only the third winding has a bus and a rating, the other two being left at their defaults.
    const Transformer3W transformer({.bus3 = bus(c.Vnom), .V3 = c.rated});
    const auto [from, to] = transformer.winding3()->get_virtual_taps();
    CHECK(from == Approx(c.tap));
    CHECK(to == 1.0);
  }
}

TEST_CASE("a rated voltage of 0 is taken from the buses") {
  Transformer2W transformer({.bus_from = bus(0.4), .bus_to = bus(10)});
  // HV is the higher of the two bus voltages, here the one of the "to" side, not simply that of
  // bus_from.
  transformer.set_hv_and_lv(0.0, 0.0);
  CHECK(transformer.HV == 10.0);
  CHECK(transformer.LV == 0.4);
  transformer.bus_to = nullptr;
  // Only 0 counts as missing, so -5.0 is stored as given. With one bus gone, LV falls back to 1.0.
  transformer.set_hv_and_lv(-5.0, 0.0);
  CHECK(transformer.HV == -5.0);
  CHECK(transformer.LV == 1.0);
}

TEST_CASE("the connection sets the winding types of both sides") {
  Transformer2W transformer({.conn = WindingsConnection::SD});
  CHECK(transformer.conn_f == WindingType::NeutralStar);
  CHECK(transformer.conn_t == WindingType::Delta);
  transformer.set_conn(WindingsConnection::GG);
  CHECK(transformer.conn_t == WindingType::GroundedStar);
}

TEST_CASE("a transformer takes its tap changer from its arguments") {
  CHECK(Transformer2W({.tc_total_positions = 9, .tc_neutral_position = 4}).tap_changer.m_array().size() == 9);
}

TEST_CASE("impedances follow from the nameplate") {
  // 50 MVA on a base of 100 MVA, r = 0.25/50 = 0.005, x = sqrt(0.1² - 0.005²) = 0.0998749 on its own rating;
  // g = 0.05/100 = 0.0005, y = 0.01 50/100 = 0.005, b = -sqrt(0.005² - 0.0005²)
  const BranchImpedance z = nameplate_to_impedance(50.0, 250.0, 50.0, 1.0, 10.0, 100.0);
  // The values on the transformer's own rating are doubled by 100 / 50: 0.005 becomes 0.01 and
  // 0.0998749 becomes 0.1997498.
  CHECK(z.R == Approx(0.01));
  CHECK(z.X == Approx(0.1997498));
  CHECK(z.G == Approx(0.0005));
  CHECK(z.B == Approx(-0.00497494));
  // A short circuit voltage of 0.1 % is an impedance of 0.001, less than the resistance of 0.005.
  // The root would be of a negative number, so X is 0.
  CHECK(nameplate_to_impedance(50.0, 250.0, 0.0, 1.0, 0.1, 100.0).X == 0.0);
  // A rating of 0 would be a divisor, and yields zero instead of infinity.
  CHECK(nameplate_to_impedance(0.0, 250.0, 50.0, 1.0, 10.0, 100.0).R == 0.0);
}

TEST_CASE("the windings of a three-winding transformer follow it") {
  Transformer3W transformer({.name = "T", .bus1 = bus(132), .r12 = 0.1, .r23 = 0.2, .r31 = 0.3});
  CHECK(transformer.bus0()->name == "T_bus");
  CHECK(transformer.winding2()->name == "T_W2");
  // Each winding gets half of its two pairs less the opposite pair: (0.1 + 0.3 - 0.2) / 2 = 0.1,
  // (0.1 + 0.2 - 0.3) / 2 = 0 and (0.2 + 0.3 - 0.1) / 2 = 0.2.
  CHECK(transformer.winding1()->R == Approx(0.1));
  CHECK(transformer.winding2()->R == Approx(0.0));
  CHECK(transformer.winding3()->R == Approx(0.2));

  transformer.set_x31(0.4);
  // With x31 as the only reactance, winding 2 gets (0 + 0 - 0.4) / 2 = -0.2. A negative share is a
  // proper result of the star and must not be clipped.
  CHECK(transformer.winding1()->X == Approx(0.2));
  CHECK(transformer.winding2()->X == Approx(-0.2));

  transformer.set_rate23(60.0);
  // A rate of 0 does not replace the 60.0 already on the winding.
  transformer.set_rate23(0.0);
  CHECK(transformer.winding2()->rate().get(0) == 60.0);
  CHECK(transformer.winding2()->nominal_power == 60.0);

  const auto other = bus(33);
  transformer.set_bus2(other);
  CHECK(transformer.winding2()->bus_from == other);
  // A rated voltage of 0 is filled from the bus, here 132 kV.
  transformer.set_V1(0.0);
  CHECK(transformer.winding1()->HV == 132.0);

  // With winding 2 gone, setting winding 3 must still work. The new winding is tied to the star
  // bus and its own r of 5.0 gives way to the 0.2 that follows from the pairs.
  transformer.set_winding2(nullptr);
  const auto replacement = std::make_shared<Winding>(WindingArgs{.r = 5.0});
  transformer.set_winding3(replacement);
  CHECK(replacement->bus_to == transformer.bus0());
  CHECK(replacement->R == Approx(0.2));
}

TEST_CASE("the star bus of a three-winding transformer fits its windings, whatever voltage it came with") {
  const auto taps = [](const Transformer3W& transformer) { return transformer.winding1()->get_virtual_taps(); };
  // The star bus comes with 132 kV, and later one with 33 kV takes its place. Neither may leave a
  // ratio at the star end of the winding.
  Transformer3W transformer({.bus0 = bus(132), .bus1 = bus(132), .V1 = 132});
  CHECK(taps(transformer) == std::pair(1.0, 1.0));
  transformer.set_bus0(bus(33));
  CHECK(taps(transformer) == std::pair(1.0, 1.0));
}

TEST_CASE("a three-winding transformer computes the pairs that have test data, and keeps the others") {
  Transformer3W transformer({.V1 = 132, .V2 = 33, .V3 = 0, .r23 = 0.5, .x31 = 0.7, .rate12 = 100, .rate23 = 100});
  // Only pair 12 has losses, voltage and rate: r = 0.1 MW / 100 MVA = 0.001 and x = sqrt(0.1² -
  // 0.001²), rounded to 0.099995. Pair 23 has a rate but no test data, and pair 31 a voltage but
  // no rate, so both keep what they were given.
  transformer.Pcu12 = 100.0;
  transformer.Vsc12 = 10.0;
  transformer.Vsc31 = 10.0;
  transformer.recompute();
  CHECK(transformer.r12() == 0.001);
  CHECK(transformer.x12() == 0.099995);
  CHECK(transformer.r23() == 0.5);
  CHECK(transformer.x31() == 0.7);
}

TEST_CASE("without values between its windings, a three-winding transformer leaves theirs") {
  Transformer3W transformer({.bus1 = bus(132)});
  Winding& winding = *transformer.winding1();
  CHECK(winding.X == 0.0);
  const auto set = [&] { winding.R = 0.01, winding.X = 0.1, winding.G = 0.002, winding.B = -0.02; };
  const auto is_kept = [&] {
    return winding.R == 0.01 && winding.X == 0.1 && winding.G == 0.002 && winding.B == -0.02;
  };
  set();
  // None of these calls gives a value between windings, so the winding's own impedance must
  // outlast them all, even though the rate does pass through.
  transformer.set_rate12(50.0);
  transformer.set_x23(0.0);
  transformer.set_winding1(transformer.winding1());
  transformer.recompute();
  CHECK(is_kept());
  CHECK(winding.nominal_power == 50.0);

  // From the first pair value on, the star decides: X is 0.3 / 2 = 0.15, and the hand-set B is
  // overwritten with the rest.
  transformer.set_x12(0.3);
  CHECK(winding.X == 0.15);
  CHECK(winding.B == 0.0);
  // Going back to 0 has to clear X too; keeping 0.15 would leave a trace of the earlier value.
  transformer.set_x12(0.0);
  CHECK(winding.X == 0.0);
}

TEST_CASE("a copied transformer is linked to other windings without touching either") {
  const Transformer3W source({.bus1 = bus(132), .r12 = 0.1});
  const auto winding = std::make_shared<Winding>(*source.winding1());
  winding->R = 7.0;
  Transformer3W copy = source;
  // relink hands each reference to the callable, whatever its type. Only windings are changed
  // here: the first is swapped for its copy and the others become null, while the buses stay
  // shared with the source.
  copy.relink([&]<typename Device>(std::shared_ptr<Device>& reference) {
    if constexpr (std::same_as<Device, Winding>) reference = reference == source.winding1() ? winding : nullptr;
  });
  CHECK(copy.winding1() == winding);
  // Relinking must not compute the impedances anew, or r12 would replace the 7.0.
  CHECK(winding->R == 7.0);
  CHECK(source.winding1()->bus_from == source.bus1());
}

TEST_CASE("a transformer of N windings keeps windings and buses together") {
  // A count of 0 is taken from the three buses, and each winding gets its HV from its bus.
  TransformerNW transformer({.name = "T", .winding_count = 0, .buses = {bus(132), bus(33), bus(11)}});
  CHECK(transformer.all_connected());
  CHECK(transformer.windings()[1]->HV == 33.0);
  CHECK(transformer.windings()[1]->nominal_power == 9999.0);

  const auto last = transformer.get_bus(2);
  transformer.delete_winding(1);
  // Bus and winding move down together, and the winding keeps the name it was made with, T_W3.
  CHECK(transformer.get_bus(1) == last);
  CHECK(transformer.get_winding(1)->name == "T_W3");
  CHECK_THROWS_WITH_AS(transformer.delete_winding(2), "Index out of range for transformer windings.",
                       std::out_of_range);

  CHECK_THROWS_WITH_AS(transformer.set_winding_count(1'000'000), "No transformer has 1000000 windings",
                       std::invalid_argument);
  transformer.set_winding_count(3);
  // The winding that was added has no bus yet.
  CHECK_FALSE(transformer.all_connected());
  const auto winding = std::make_shared<Winding>(WindingArgs{.bus_from = last});
  CHECK_THROWS_AS(transformer.set_winding(3, winding), std::out_of_range);
  // The position is checked before the winding is touched, so a refused one is not left tied to
  // the star.
  CHECK(winding->bus_to == nullptr);
  transformer.set_winding(2, winding);
  // The winding brings its own bus along, and takes its name from its position.
  CHECK(transformer.get_bus(2) == last);
  CHECK(winding->name == "T_W3");

  const auto star = bus(220);
  transformer.set_bus0(star);
  // The star bus is set to 1.0 kV whatever it had, and the windings are moved over to it.
  CHECK(star->Vnom == 1.0);
  CHECK(winding->bus_to == star);
  transformer.set_active(false);
  CHECK_FALSE(winding->active.get(0));

  // With neither count nor buses there are three windings. A count that is given wins over a
  // shorter list of buses.
  CHECK(TransformerNW({.winding_count = 0}).winding_count() == 3);
  CHECK(TransformerNW({.winding_count = 4, .buses = {bus(132)}}).winding_count() == 4);
}

TEST_CASE("the core losses of N windings stand on the first, and impedances without test data stay") {
  TransformerNW transformer({.winding_count = 2});
  for (const auto& winding : transformer.windings()) winding->nominal_power = 10.0;
  transformer.get_winding(1)->B = -0.02;
  transformer.recalculate_windings_from_definition();
  // There is no test data yet, so the value set by hand stays.
  CHECK(transformer.get_winding(1)->B == -0.02);
  transformer.get_winding(0)->X = 0.3;
  transformer.get_winding(1)->short_circuit_voltage = 10.0;
  transformer.fill_from_design_values(10.0, 1.0);
  CHECK(transformer.get_winding(0)->X == 0.3);
  // 10 % on 10 MVA is 0.1 · 100 / 10 = 1.0 on the base of 100 MVA. Winding 0 has no short circuit
  // voltage and keeps 0.3.
  CHECK(transformer.get_winding(1)->X == 1.0);
  // G = 0.01 MW / 100 = 0.0001 and y = 0.01 · 10 / 100 = 0.001, so B = -sqrt(0.001² - 0.0001²) =
  // -0.000995. Carrying this on more than one winding would count the core twice.
  CHECK(transformer.get_winding(0)->G == 0.0001);
  CHECK(transformer.get_winding(0)->B == -0.000995);
  CHECK(transformer.get_winding(1)->G == 0.0);
  CHECK(transformer.get_winding(1)->B == 0.0);
  transformer.set_Pfe(0.0);
  CHECK(transformer.get_winding(0)->B == 0.0);
}
