// What the elements of each kind's document become.

#include <doctest/doctest.h>

#include <map>
#include <sstream>

#include "engine/grid/device_classes.hpp"
#include "tests/archives.hpp"
#include "tests/console.hpp"
#include "tests/io/log.hpp"

using namespace zelk;
using namespace zelk::test;

using Texts = std::vector<std::string>;
using Numbers = std::vector<double>;

namespace {

/// A device of these members, and one for each of the keys with its place as the value: "R X" gives "R": 1, "X": 2.
std::string device(const std::string& members, const std::string& keys = "") {
  std::string text = members;
  std::istringstream stream(keys);
  std::string key;
  // The values start at 1 and differ within a call, so a key that is read into its neighbour's
  // member shows up as a wrong number.
  for (int i = 1; stream >> key; ++i) {
    // The comma is left out before the very first member, since JSON allows none there.
    text += (text.empty() ? "\"" : ", \"") + key + "\": " + std::to_string(i);
  }
  return "[{" + text + "}]";
}

double number(double value) { return value; }
// The second step is read, so a value that reached just the first one is noticed. The grid
// therefore needs at least two steps wherever a series is passed to counted().
double number(const Profile<double>& series) { return series.get(1); }

/// Whether the members are 1, 2, 3 and so on.
bool counted(const auto&... members) {
  double place = 0;
  // The fold runs from left to right and stops at the first mismatch. The members must be passed
  // in the order of the keys given to device(), as place rises by one with each.
  return ((number(members) == ++place) && ...);
}

const std::pair<std::string, std::string> two_steps{"time", R"({"unix": [0, 3600]})"};

/// Two buses, B1 and B2, before the documents that refer to them.
MultiCircuit with_buses(Documents documents) {
  // B1 becomes buses[0] and B2 becomes buses[1], which the checks on references rely on. A caller
  // that passes a bus document of its own would have two of them.
  documents.insert(documents.begin(), {two_steps, {"bus", R"([{"idtag": "B1"}, {"idtag": "B2"}])"}});
  return read_archive(documents);
}

}  // namespace

TEST_CASE("each kind has a document, and a device without a name gets one") {
  using Names = std::map<std::string, std::string>;
  // Documents whose name is not the singular form of the kind. A kind that is absent here is
  // looked for under its own name.
  const Names other_documents = {{"controllable_shunt", "linear_shunt"},
                                 {"emission_gas", "emission"},
                                 {"hvdc_line", "hvdc"},
                                 {"investment_group", "investments_group"},
                                 {"overhead_line_type", "overhead_line_types"},
                                 {"remedial_action_group", "remedial_actions_group"},
                                 {"sequence_line_type", "sequence_line_types"},
                                 {"transformer", "transformer2w"},
                                 {"transformer_3w", "transformer3w"},
                                 {"transformer_nw", "transformernw"},
                                 {"transformer_type", "transformer_types"},
                                 {"underground_line_type", "underground_cable_types"},
                                 {"winding", "windings"},
                                 {"wire", "wires"}};
  // Default names that differ from the usual class name with its number, such as Bus2. These carry
  // no number, and the two remedial kinds stay without a name.
  const Names other_names = {{"hvdc_line", "HVDC Line"},
                             {"remedial_action", ""},
                             {"remedial_action_group", ""},
                             {"switch", "Switch"},
                             {"transformer_3w", "Branch"},
                             {"transformer_nw", "TransformerNW"},
                             {"transformer_type", "TransformerType"},
                             {"upfc", "Upfc"},
                             {"vsc", "VSC"},
                             {"winding", "Winding"}};
  const auto find = [](const Names& others, const std::string& kind, const std::string& usual) {
    return others.contains(kind) ? others.at(kind) : usual;
  };
  Documents documents;
// The list of kinds is included twice, first to write a document for each kind and then to check
// what came of it. A new kind is thus covered at once, and needs an entry above only if its
// document or default name is unusual.
#define KIND(list, Class, singular, words) \
  documents.emplace_back(find(other_documents, #singular, #singular), "[{}, {}]");
#include "engine/grid/device_kinds.def"
  const MultiCircuit grid = read_archive(documents);
  const auto check = [&](const std::string& kind, const std::string& usual_name, const auto& devices) {
    // Exactly two are required, so the empty transformers in the same archive must not add
    // windings of their own to the list.
    REQUIRE_MESSAGE(devices.size() == 2, "read_model_archive.cpp reads no document ", find(other_documents, kind, kind),
                    ".model");
    // The second device is looked at because its number shows that the names count up from the
    // place in the list.
    CHECK(devices[1]->name == find(other_names, kind, usual_name));
    CHECK(devices[1]->idtag.size() == 32);
  };
#define KIND(list, Class, singular, words) check(#singular, #Class "2", grid.list);
#include "engine/grid/device_kinds.def"
}

TEST_CASE("groups, places and the catalogue are read") {
  // Several kinds below are given this same idtag. References to X-1 must therefore be looked up
  // within the family that the key calls for.
  const std::string identity = R"("idtag": "X-1", "name": "n", "code": "c", "comment": "r", "action": "Modify")";
  // One coordinate is text and the other a number; both forms are accepted here.
  const std::string places = R"("latitude": "1.5", "longitude": 2)";
  const MultiCircuit grid = read_archive(
      {{"modelling_authority", "[{" + identity + R"(, "device_type": "Vsc"}])"},
       {"area", "[{" + identity + "," + places + R"(, "spinning_reserve_requirement": 5}])"},
       {"zone", R"([{"idtag": "Z"}])"},
       {"country", R"([{"idtag": "C"}])"},
       {"community", R"([{"idtag": "M"}])"},
       {"region", R"([{"idtag": "R"}])"},
       {"municipality", R"([{"idtag": "T"}])"},
       {"technology", R"([{"name2": "2", "name3": "3", "name4": "4", "color": "red"}])"},
       {"fuel", R"([{"color": "blue", "cost": 12}])"},
       {"emission", R"([{"color": "grey", "cost": 1.5}])"},
       {"substation", R"([{"idtag": "S", "country": "C", "community": "M", "area": "X-1", "zone": "Z", "region": "R",
                          "municipality": "T"}])"},
       {"voltage_level", R"([{"idtag": "V", "Vnom": "132 kV", "substation": "S", "modelling_authority": "None",
                             "group": "X-1", "build_status": "Planned"}])"},
       {"bus_bar", R"([{"voltage_level": "V"}])"},
       {"wires", "[{" + identity + R"(, "R": 7}])"},
       {"transformer_types", "[{" + identity + R"(, "Sn": 40}])"},
       {"sequence_line_types", "[{" + identity + "}]"},
       {"branch_group", R"([{"group_type": "Transformer group"}])"}});

  const ModellingAuthority& authority = *grid.modelling_authorities[0];
  CHECK(Texts{authority.idtag, authority.name, authority.code, authority.comment} == Texts{"X-1", "n", "c", "r"});
  CHECK(authority.action == ActionType::Modify);
  CHECK(authority.device_type == DeviceType::VscDevice);

  const Area& area = *grid.areas[0];
  CHECK(Numbers{area.latitude, area.longitude, area.spinning_reserve_requirement} == Numbers{1.5, 2, 5});
  CHECK(area.get_spinning_reserve_requirement_at(0) == 5);
  const Technology& technology = *grid.technologies[0];
  CHECK(Texts{technology.name2, technology.name3, technology.name4, technology.color} == Texts{"2", "3", "4", "red"});
  CHECK(grid.fuels[0]->cost == 12);
  CHECK(grid.emission_gases[0]->color == "grey");

  const Substation& substation = *grid.substations[0];
  // The document order matters to the reader of this test only through these indices: each place
  // has one device, so index 0 is the one that was referred to.
  CHECK(substation.country == grid.countries[0]);
  CHECK(substation.community == grid.communities[0]);
  CHECK(substation.area == grid.areas[0]);
  CHECK(substation.zone == grid.zones[0]);
  CHECK(substation.region == grid.regions[0]);
  CHECK(substation.municipality == grid.municipalities[0]);
  const VoltageLevel& level = *grid.voltage_levels[0];
  // The number is taken from the front of a text that also holds the unit.
  CHECK(level.Vnom == 132);
  CHECK(level.substation == grid.substations[0]);
  // Both "modelling_authority" and "group" can set this member. The "None" under the first key
  // does not keep the second from setting it.
  CHECK(level.modelling_authority == grid.modelling_authorities[0]);
  CHECK(level.build_status == BuildStatus::Planned);
  CHECK(grid.bus_bars[0]->voltage_level == grid.voltage_levels[0]);

  CHECK(grid.wires[0]->name == "n");
  // The document says 7, but the wire keeps its default: for this kind the identity is read and
  // the electrical data is not. The rating of 40 in the transformer type below is passed over in
  // the same way.
  CHECK(grid.wires[0]->R == 0.01);
  CHECK(grid.transformer_types[0]->sn == 0.001);
  CHECK(grid.sequence_line_types[0]->n_circuits == 1);
  CHECK(grid.branch_groups[0]->group_type == BranchGroupTypes::TransformerGroup);
}

TEST_CASE("buses are read") {
  // All five places have the idtag A, so a lookup that mixed the families would return a device of
  // the wrong kind or report a duplicate.
  const MultiCircuit grid = read_archive(
      {two_steps,
       {"area", R"([{"idtag": "A"}])"},
       {"zone", R"([{"idtag": "A"}])"},
       {"country", R"([{"idtag": "A"}])"},
       {"substation", R"([{"idtag": "A"}])"},
       {"voltage_level", R"([{"idtag": "A"}])"},
       {"bus",
        device(R"("is_slack": true, "active": false, "is_dc": true, "is_internal": true, "area": "A", "zone": "A",
                         "country": "A", "substation": "A", "voltage_level": "A")",
               "Vm0 Va0 Vnom Vmin Vmax Vm_cost angle_min angle_max angle_cost r_fault x_fault x y h w longitude "
               "latitude")}});
  const Bus& bus = *grid.buses[0];
  // One plain number under Vm0 or vmin has to fill the whole series, because counted() looks at
  // step 1 of those members.
  CHECK(counted(bus.Vm0, bus.Va0, bus.Vnom, bus.vmin, bus.vmax, bus.Vm_cost, bus.angle_min, bus.angle_max,
                bus.angle_cost, bus.r_fault, bus.x_fault, bus.x, bus.y, bus.h, bus.w, bus.longitude, bus.latitude));
  // Both flags are set against what an ordinary bus would have, so a key that is passed over is
  // noticed.
  CHECK(bus.is_slack.get(1));
  CHECK_FALSE(bus.active.get(1));
  CHECK(bus.is_dc);
  CHECK(bus.is_internal);
  CHECK(bus.area == grid.areas[0]);
  CHECK(bus.zone == grid.zones[0]);
  // The bus names its country itself; the substation in this archive has none from which it could
  // be taken.
  CHECK(bus.country == grid.countries[0]);
  CHECK(bus.substation == grid.substations[0]);
  CHECK(bus.voltage_level == grid.voltage_levels[0]);
}

TEST_CASE("loads, shunts and external grids are read") {
  const std::string shared = R"("bus": "B2", "active": false, "use_kw": true, "build_status": "Candidate",
                                "facility": "F", "technologies": [{"elm": "T", "value": 0.5}])";
  // The trailing space separates these six keys from those that a kind appends. The kind's own
  // numbers therefore start at 7, which is P for a load and G for a shunt.
  const std::string numbers = "mttf mttr capex opex Cost shift_key ";
  const MultiCircuit grid = with_buses(
      {{"facility", R"([{"idtag": "F"}])"},
       {"technology", R"([{"idtag": "T"}])"},
       {"load", device(shared, numbers + "P Q G B Ir Ii")},
       {"static_generator", device(shared, numbers + "P Q")},
       {"shunt", device(shared, numbers + "G G0 B B0")},
       {"current_injection", device(shared, numbers + "Ir Ii")},
       {"external_grid", device(shared + R"(, "mode": "VD", "substituted_device_id": "x")", numbers + "P Q Vm Va")}});
  // The shared members take the places 1 to 6 and the pack goes on from there, so the arguments
  // after the device must follow the order of its own keys.
  const auto check_shared = [&](const InjectionParent& d, const auto&... members) {
    CAPTURE(d.name);
    CHECK(counted(d.mttf, d.mttr, d.capex, d.opex, d.cost, d.shift_key, members...));
    CHECK(d.bus == grid.buses[1]);
    CHECK_FALSE(d.active.get(1));
    CHECK(d.use_kw);
    CHECK(d.build_status == BuildStatus::Candidate);
    // The qualified name reaches the member of the base class even where a derived class has one
    // of the same name. Both have to hold the status that the document gives.
    CHECK(d.PhysicalDevice::build_status == BuildStatus::Candidate);
    CHECK(d.facility == grid.facilities[0]);
    // An association is stored under the idtag of its device, with the share as its weight.
    CHECK(d.technologies.data().at("T") == Association(grid.technologies[0], 0.5));
  };
  const Load& load = *grid.loads[0];
  check_shared(load, load.P, load.Q, load.G, load.B, load.Ir, load.Ii);
  check_shared(*grid.static_generators[0], grid.static_generators[0]->P, grid.static_generators[0]->Q);
  const Shunt& shunt = *grid.shunts[0];
  check_shared(shunt, shunt.G, shunt.G0, shunt.B, shunt.B0);
  check_shared(*grid.current_injections[0], grid.current_injections[0]->Ir, grid.current_injections[0]->Ii);
  const ExternalGrid& source = *grid.external_grids[0];
  check_shared(source, source.P, source.Q, source.Vm, source.Va);
  CHECK(source.mode == ExternalGridMode::VD);
  // This idtag is kept as text and not looked up: no device here is called x, and the source is
  // read all the same.
  CHECK(source.substituted_device_id == "x");
}

TEST_CASE("generators and batteries are read") {
  // The entries try the less usual forms: a fuel without a value, a fuel "None", which stands for
  // no device, and an emission whose value is text.
  const std::string shared = R"("bus": "B1", "control_bus": "B2", "srap_enabled": false, "control_mode": "QVDroop",
      "is_controlled": false, "use_reactive_power_curve": true, "fuels": [{"elm": "F"}, {"elm": "None"}],
      "emissions": [{"elm": "E", "value": "0.5"}])";
  const std::string numbers =
      "P Pmin Pmax Pf Q Vset k_droop dead_band Snom Qmin Qmax R1 X1 R0 X0 R2 X2 Cost0 Cost2 StartupCost ShutdownCost "
      "MinTimeUp MinTimeDown RampUp RampDown";
  const MultiCircuit grid =
      with_buses({{"fuel", R"([{"idtag": "F"}])"},
                  {"emission", R"([{"idtag": "E"}])"},
                  {"generator", device(shared, numbers)},
                  {"battery", device(shared, numbers + " Enom max_soc min_soc soc_0 charge_efficiency "
                                                       "discharge_efficiency discharge_per_cycle")}});
  // A battery passes as a generator, so one check serves both. Its own keys follow the 25 shared
  // ones and start at 26 with Enom.
  const auto check_shared = [&](const Generator& g, const auto&... members) {
    CAPTURE(g.name);
    CHECK(counted(g.P, g.Pmin, g.Pmax, g.power_factor, g.Q, g.Vset, g.k_droop, g.dead_band, g.Snom, g.qmin_set,
                  g.qmax_set, g.R1, g.X1, g.R0, g.X0, g.R2, g.X2, g.Cost0, g.Cost2, g.startup_cost, g.shutdown_cost,
                  g.min_time_up, g.min_time_down, g.ramp_up, g.ramp_down, members...));
    // The control bus is B2 while the generator stands at B1, so the two references cannot be
    // confused.
    CHECK(g.control_bus.get(1) == grid.buses[1]);
    CHECK_FALSE(g.srap_enabled.get(1));
    CHECK(g.control_mode == GeneratorControlMode::QVDroop);
    CHECK(g.use_reactive_power_curve);
    // Snom is key 9 and Qmax key 11. At zero active power the whole rating is free for reactive
    // power, and the smaller of the two, 9, is what remains.
    CHECK(g.q_curve.get_qmax(0.0) == 9);  // the rating is below the limit
    // Without a value the weight is 1. The same holds for the emission below, whose "0.5" is text
    // and is not taken as a number.
    CHECK(g.fuels.data().at("F") == Association(grid.fuels[0], 1.0));
    CHECK(g.emissions.data().at("E").value == 1.0);
  };
  check_shared(*grid.generators[0]);
  const Battery& b = *grid.batteries[0];
  check_shared(b, b.Enom, b.max_soc, b.min_soc, b.soc_0, b.charge_efficiency, b.discharge_efficiency,
               b.discharge_per_cycle);
  // The stored energies must follow from what was read and not from the defaults. Enom is 26,
  // min_soc 28 and soc_0 29, which gives 29 * 26 = 754 here and 28 * 26 = 728 for the minimum.
  CHECK(b.energy == b.soc_0 * b.Enom);
  CHECK(b.min_energy == b.min_soc * b.Enom);
}

TEST_CASE("lines, switches and links are read") {
  const std::string shared = R"("bus_from": "B1", "bus_to": "B2", "group": "G", "build_status": "Planned",
                                "reducible": true, "active": false, "monitor_loading": false)";
  // Eight shared keys, so the numbers of each kind start at 9, for instance with R of a line or
  // Pset of an HVDC link.
  const std::string numbers = "mttf mttr capex opex contingency_factor protection_rating_factor Cost rate ";
  const MultiCircuit grid = with_buses(
      {{"branch_group", R"([{"idtag": "G"}])"},
       {"line", device(shared, numbers + "R X B R0 X0 B0 R2 X2 B2 tolerance length r_fault x_fault fault_pos temp_base "
                                         "alpha temp_oper")},
       {"dc_line", device(shared, numbers + "R length r_fault fault_pos")},
       {"hvdc", device(shared + R"(, "dispatchable": false, "control_mode": "0:Free")",
                       numbers + "Pset r dc_link_voltage angle_droop Vset_f Vset_t min_firing_angle_f "
                                 "max_firing_angle_f min_firing_angle_t max_firing_angle_t length")},
       {"upfc", device(shared, numbers + "R X Rsh Xsh R0 X0 Rsh0 Xsh0 R2 X2 Rsh2 Xsh2 Vsh Pfset Qfset Rs Xs2")},
       {"series_reactance", device(shared, numbers + "R X R0 X0 R2 X2 tolerance r_fault x_fault fault_pos temp_base "
                                                     "alpha temp_oper")},
       {"switch", device(shared + R"(, "retained": false, "normal_open": true)", numbers + "R X rated_current")}});
  const auto check_shared = [&](const BranchParent& d, const auto&... members) {
    CAPTURE(d.name);
    // The rating is reached through a function, unlike its neighbours, but takes its place in the
    // count, as key 8, in the same way.
    CHECK(counted(d.mttf, d.mttr, d.capex, d.opex, d.contingency_factor, d.protection_rating_factor, d.cost, d.rate(),
                  members...));
    CHECK(d.bus_from == grid.buses[0]);
    CHECK(d.bus_to == grid.buses[1]);
    CHECK(d.group == grid.branch_groups[0]);
    CHECK(d.build_status == BuildStatus::Planned);
    CHECK(d.PhysicalDevice::build_status == BuildStatus::Planned);
    CHECK(d.reducible);
    CHECK_FALSE(d.active.get(1));
    // The key is a single false, and the second step shows that it fills the series.
    CHECK_FALSE(d.monitor_loading.get(1));
  };
  const Line& l = *grid.lines[0];
  check_shared(l, l.R, l.X, l.B, l.R0, l.X0, l.B0, l.R2, l.X2, l.B2, l.tolerance, l.length, l.r_fault, l.x_fault,
               l.fault_pos, l.temp_base, l.alpha, l.temp_oper);
  const DcLine& dc = *grid.dc_lines[0];
  check_shared(dc, dc.R, dc.length, dc.r_fault, dc.fault_pos);
  const HvdcLine& h = *grid.hvdc_lines[0];
  check_shared(h, h.Pset, h.r, h.dc_link_voltage, h.angle_droop, h.Vset_f, h.Vset_t, h.min_firing_angle_f,
               h.max_firing_angle_f, h.min_firing_angle_t, h.max_firing_angle_t, h.length);
  // The same names again, now looked up in HvdcLine itself. Inside check_shared the link is a
  // BranchParent, so a member that the derived class declares anew would not have been seen there.
  CHECK(counted(h.mttf, h.mttr, h.capex, h.opex));
  CHECK(h.build_status == BuildStatus::Planned);
  CHECK_FALSE(h.dispatchable);
  // The text of this mode carries a number and a colon in front of the word, and has to match in
  // full form.
  CHECK(h.control_mode == HvdcControlType::type_0_free);
  const Upfc& u = *grid.upfcs[0];
  // The document goes on with Rs and Xs2, numbers 24 and 25, which are not compared. Were they
  // read into one of these members, its number would be too high.
  check_shared(u, u.R, u.X, u.Rsh, u.Xsh, u.R0, u.X0, u.Rsh0, u.Xsh0, u.R2, u.X2, u.Rsh2, u.Xsh2, u.Vsh, u.Pfset,
               u.Qfset);
  const SeriesReactance& r = *grid.series_reactances[0];
  check_shared(r, r.R, r.X, r.R0, r.X0, r.R2, r.X2, r.tolerance, r.r_fault, r.x_fault, r.fault_pos, r.temp_base,
               r.alpha, r.temp_oper);
  const Switch& s = *grid.switches[0];
  check_shared(s, s.R, s.X, s.rated_current);
  CHECK_FALSE(s.retained);
  CHECK(s.normal_open);
}

TEST_CASE("converters are read and turned") {
  const Captured console(std::cout);
  Logger logger;
  // The converter is given from its AC bus to its DC bus, the opposite of the direction in which
  // it is kept. Its controls point to devices of two kinds, a line and a bus, and the second one
  // changes from step to step.
  const auto read = read_archive(
      {two_steps,
       {"bus", R"([{"idtag": "AC"}, {"idtag": "P", "is_dc": true}, {"idtag": "N", "is_dc": true}])"},
       {"line", R"([{"idtag": "L"}])"},
       {"vsc", device(R"("bus_from": "AC", "bus_to": "P", "bus_dc_n": "N", "control1": "P_dc", "control2": "Q_ac",
                         "control1_dev": "L", "control2_dev_prof": {"is_sparse": false, "default": "None",
                         "dense_data": ["None", "AC"]})",
                      "alpha1 alpha2 alpha3 kdp control1_val_min control1_val_max control1_droop_val_min "
                      "control1_droop_val_max control2_val_min control2_val_max control2_droop_val_min "
                      "control2_droop_val_max min_ac_voltage ysvs control1_val control2_val control1_val_droop "
                      "control1_droop_val control2_val_droop control2_droop_val")}},
      logger);
  REQUIRE(read);
  // The correction is told through the logger alone and must not reach the console as well.
  CHECK(console.text().empty());
  CHECK(log_of(logger, LogSeverity::Information) == Texts{"Corrected the connection direction of the Vsc device|VSC"});
  const MultiCircuit& grid = *read;
  const Vsc& v = *grid.vscs[0];
  CHECK(counted(v.alpha1, v.alpha2, v.alpha3, v.kdp, v.control1_val_min, v.control1_val_max, v.control1_droop_val_min,
                v.control1_droop_val_max, v.control2_val_min, v.control2_val_max, v.control2_droop_val_min,
                v.control2_droop_val_max, v.min_ac_voltage, v.ysvs, v.control1_val, v.control2_val,
                v.control1_val_droop, v.control1_droop_val, v.control2_val_droop, v.control2_droop_val));
  // The ends have been exchanged: the DC bus P is now the start and the AC bus the end. The
  // negative pole N has its own member and stays where it was.
  CHECK(v.bus_from == grid.buses[1]);
  CHECK(v.bus_to == grid.buses[0]);
  CHECK(v.bus_dc_n == grid.buses[2]);
  CHECK(v.control1.get(1) == ConverterControlType::P_dc);
  CHECK(v.control2.get(1) == ConverterControlType::Q_ac);
  CHECK(v.control1_dev.get(1) == grid.lines[0]);
  // In a series of references "None" gives a null pointer for its step, and the step after it can
  // still refer to a device.
  CHECK(v.control2_dev.get(0) == nullptr);
  CHECK(v.control2_dev.get(1) == grid.buses[0]);
}

TEST_CASE("a converter that joins no AC to a DC bus is told, and costs nothing else") {
  Logger logger;
  // A and B are both AC buses, so the first converter has no DC side. The second runs from DC to
  // AC as required, and therefore adds no note about a corrected direction.
  const auto grid = read_archive({{"bus", R"([{"idtag": "A"}, {"idtag": "B"}, {"idtag": "D", "is_dc": true}])"},
                                  {"vsc", R"([{"name": "wrong", "bus_from": "A", "bus_to": "B"},
                                              {"name": "right", "bus_from": "D", "bus_to": "B"}])"},
                                  {"switch", "[{}]"}},
                                 logger);
  REQUIRE(grid);
  REQUIRE(logger.entries.size() == 1);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"Vsc devices must be connected between AC and DC buses.|wrong"});
  // The refused converter stays in the list with the bus it was given, so places in the list still
  // match the document. Code that uses the converters cannot assume that each of them joins AC to
  // DC.
  CHECK(grid->vscs[0]->bus_to == grid->buses[1]);
  CHECK(grid->vscs.size() == 2);
  // The switch document shows that reading goes on after the error.
  CHECK(grid->switches.size() == 1);
}

TEST_CASE("transformers and windings are read") {
  // The one text "conn" holds both ends: S becomes the star at the from side and D the delta at
  // the to side.
  const std::string text = R"("bus_from": "B1", "bus_to": "B2", "conn": "SD", "regulation_bus": "B2",
      "regulation_branch": "T0", "template": "TT", "tap_phase_control_mode": "Pt",
      "tap_module_control_mode_prof": {"size": 2, "is_sparse": false, "default": "Qf", "dense_data": ["Vm", "Qt"]})";
  const std::string numbers =
      "tolerance R X G B R0 X0 G0 B0 R2 X2 G2 B2 temp_base alpha tap_module_max tap_module_min tap_phase_max "
      "tap_phase_min temp_oper tap_module Pset Qset Vset tap_phase HV LV Sn Pcu Pfe I0 Vsc";
  std::string transformers = device(text, numbers);
  // Only the opening bracket is replaced, which puts T0 in front of the device. The transformer
  // under test moves to index 1, and its regulation_branch can refer to index 0.
  transformers.replace(0, 1, R"([{"idtag": "T0"}, )");
  const MultiCircuit grid = with_buses({{"transformer_types", R"([{"idtag": "TT"}])"},
                                        {"transformer2w", transformers},
                                        {"windings", device(text, numbers)}});
  // A winding is a Transformer2W, so the same text and the same checks serve both documents. The
  // cast makes the two pointers one type for the list.
  for (const Transformer2W* t : {grid.transformers[1].get(), static_cast<Transformer2W*>(grid.windings[0].get())}) {
    CAPTURE(t->name);
    // The nameplate values at the end of the keys are given too, yet R stays 2 and X stays 3:
    // impedances that the document states are not computed anew.
    CHECK(counted(t->tolerance, t->R, t->X, t->G, t->B, t->R0, t->X0, t->G0, t->B0, t->R2, t->X2, t->G2, t->B2,
                  t->temp_base, t->alpha, t->tap_module_max, t->tap_module_min, t->tap_phase_max, t->tap_phase_min,
                  t->temp_oper, t->tap_module, t->Pset, t->Qset, t->vset, t->tap_phase, t->HV, t->LV, t->nominal_power,
                  t->copper_losses, t->iron_losses, t->no_load_current, t->short_circuit_voltage));
    CHECK(t->conn_f == WindingType::NeutralStar);
    CHECK(t->conn_t == WindingType::Delta);
    CHECK(t->regulation_bus == grid.buses[1]);
    CHECK(t->regulation_branch == grid.transformers[0]);
    CHECK(t->template_ == grid.transformer_types[0]);
    CHECK(t->tap_phase_control_mode.get(1) == TapPhaseControl::Pt);
    // The default Qf appears at neither step, because the dense data gives a value for both.
    CHECK(t->tap_module_control_mode.to_list() == std::vector{TapModuleControl::Vm, TapModuleControl::Qt});
  }
}

TEST_CASE("a transformer with three windings sets them, and computes them from a nameplate alone") {
  const std::string buses =
      R"([{"idtag": "A", "Vnom": 132}, {"idtag": "B", "Vnom": 20}, {"idtag": "C"}, {"idtag": "0"}])";
  // The transformer data mixes old and plain spellings of the same quantities: rate1 stands beside
  // rate12, and rate23 is there without a rate2. V2 is a text with zero in it.
  const std::string parts = R"("bus0": "0", "bus1": "A", "bus2": "B", "bus3": "C", "winding1": "W1", "winding2": "W2",
      "winding3": "W3", "V1": 132, "V2": "0", "V3": 10, "r12": 0.01, "r23": 0.02, "r31": 0.03, "x12": 0.1, "x23": 0.1,
      "x31": 0.1, "rate1": 100, "rate12": 50, "rate23": 60, "active_prof": {"size": 1, "is_sparse": true,
      "default": true, "sparse_data": {"map": {"0": false}}}, )";
  // The shared part ends in a comma, so the nameplate must hold at least one member for the
  // document to stay valid.
  const auto read = [&](const std::string& nameplate) {
    return read_archive({{"bus", buses},
                         {"windings", R"([{"idtag": "W1"}, {"idtag": "W2"}, {"idtag": "W3"}])"},
                         {"transformer3w", "[{" + parts + nameplate + "}]"}});
  };
  // Zeros in the nameplate count as not given. The pair values r12, r23 and r31 therefore decide
  // the resistances.
  const MultiCircuit grid = read(R"("Pcu12": 0, "Vsc12": 0, "Pfe": 0, "I0": 0, "x": 1, "y": 2)");
  const Transformer3W& transformer = *grid.transformer_3ws[0];
  CHECK(transformer.winding1() == grid.windings[0]);
  // The windings' own document names no buses. The transformer joins each winding from its bus to
  // the star, here C and 0.
  CHECK(transformer.winding3()->bus_from == grid.buses[2]);
  CHECK(transformer.winding3()->bus_to == grid.buses[3]);
  // V2 gives no usable voltage, so the winding has the 20 kV of its bus B.
  CHECK(transformer.winding2()->HV == 20);
  // Winding 1 keeps the 100 of rate1 although rate12 says 50. Winding 2 gets its 60 from rate23.
  CHECK(transformer.winding1()->rate().get(0) == 100);
  CHECK(transformer.winding2()->rate().get(0) == 60);
  // The pair values are split into a star: (r12 + r31 - r23) / 2 = (0.01 + 0.03 - 0.02) / 2 =
  // 0.01. For winding 3 it is (r23 + r31 - r12) / 2 = (0.02 + 0.03 - 0.01) / 2 = 0.02.
  CHECK(grid.windings[0]->R == doctest::Approx(0.01));
  CHECK(grid.windings[2]->R == doctest::Approx(0.02));
  // The series is on by default and off at step 0 by its one sparse entry. The transformer has a
  // single flag, which takes the value of that first step.
  CHECK_FALSE(transformer.active);
  CHECK(transformer.y == 2);

  // x12 = 10 % of 100 MVA; winding 1 = (x12 + x31 - x23) / 2
  CHECK(read(R"("Vsc12": "20")").windings[0]->X == doctest::Approx(0.1));
}

TEST_CASE("a transformer with three windings brings the star that its archive leaves out") {
  const std::string windings = R"("bus1": "A", "winding1": "W1", "x12": 0.1)";
  // A document without the key bus0 gets a star bus added to the grid. One that has the key gets
  // none, whether it names a bus or says "None".
  for (const auto& [star, n_buses] : {std::pair{"", 2}, {R"(, "bus0": "A")", 1}, {R"(, "bus0": "None")", 1}}) {
    const MultiCircuit grid = read_archive({{"bus", R"([{"idtag": "A"}])"},
                                            {"windings", R"([{"idtag": "W1"}])"},
                                            {"transformer3w", "[{" + windings + star + "}]"}});
    CHECK(grid.buses.size() == n_buses);
    // The added bus comes after those of the document, and the winding has to end at it and not at
    // A.
    if (n_buses == 2) CHECK(grid.windings[0]->bus_to == grid.buses[1]);
  }
}

TEST_CASE("windings keep their own values where their transformer has none") {
  const std::string star = R"("bus0": "0", "bus1": "A", "bus2": "B", "bus3": "C", "winding1": "W1", "winding2": "W2",
                              "winding3": "W3", "V1": 10, "V2": 10, "V3": 10, "rate1": 50)";
  // All four values are non-zero and are given per winding, so a transformer that overwrites them,
  // even with zeros, is noticed.
  const auto winding = [](const std::string& name, const std::string& bus) {
    return R"({"idtag": ")" + name + R"(", "bus_from": ")" + bus +
           R"(", "bus_to": "0", "R": 0.01, "X": 0.1, "G": 0.002, "B": -0.02})";
  };
  const std::string windings = "[" + winding("W1", "A") + "," + winding("W2", "B") + "," + winding("W3", "C") + "]";
  for (const auto& [document, text] : {
           // Three transformers without usable impedances: one with no electrical data but
           // voltages and a rate, one whose pair values and short-circuit tests are zero, and one
           // that merely names its star. In the second Pfe and I0 are not zero, and still G and B
           // of the windings have to stay.
           std::pair<std::string, std::string>{"transformer3w", star},
           {"transformer3w", star + R"(, "r12": 0, "r23": 0, "x12": 0, "Pcu12": 0, "Vsc12": 0, "Pfe": 10, "I0": 1)"},
           {"transformernw", R"("bus0": "0", "winding_count": 3)"},
       }) {
    CAPTURE(text);
    const MultiCircuit grid =
        read_archive({{"bus", R"([{"idtag": "0"}, {"idtag": "A"}, {"idtag": "B"}, {"idtag": "C"}])"},
                      {"windings", windings},
                      {document, "[{" + text + "}]"}});
    for (const auto& w : grid.windings) {
      CHECK(w->bus_to == grid.buses[0]);
      // The values are compared exactly, since they must come straight from the document and not
      // through a calculation.
      CHECK(Numbers{w->R, w->X, w->G, w->B} == Numbers{0.01, 0.1, 0.002, -0.02});
    }
  }
}

TEST_CASE("a transformer of several windings is on or off as a whole") {
  const auto read = [](const std::string& active, Logger& logger) {
    // The winding says nothing about being active and is tied to the transformer by its star bus
    // alone.
    return read_archive({two_steps,
                         {"bus", R"([{"idtag": "0"}])"},
                         {"windings", R"([{"bus_to": "0"}])"},
                         {"transformernw", R"([{"name": "T", "bus0": "0", )" + active + "}]"}},
                        logger);
  };
  Logger logger;
  const auto off = read(R"("active": false)", logger);
  CHECK_FALSE(off->transformers_nw[0]->active());
  // A single false on the transformer switches its winding off at both steps.
  CHECK(off->windings[0]->active.to_list() == std::vector{false, false});
  CHECK_FALSE(logger.has_logs());

  const std::string outage = R"("active_prof": {"size": 2, "is_sparse": false, "default": true, "dense_data": )";
  CHECK(read(outage + "[true, true]}", logger)->windings[0]->active.get(1));
  // The logger is shared by the three reads, so the two that must stay silent have to come before
  // the one that warns.
  CHECK_FALSE(logger.has_logs());
  // The document switches the transformer off at step 1, but the winding is still on there: the
  // first step decides for the whole series, and the difference is told as a warning.
  CHECK(read(outage + "[true, false]}", logger)->windings[0]->active.get(1));
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"A transformer of several windings is on, or off, at every step as at the first|T"});
}

TEST_CASE("a transformer with N windings finds those at its star") {
  const auto read = [](const std::string& winding, const std::string& transformer) {
    // The first winding has no buses and must not be picked up. The other two end at the star 0.
    // The second one has a series of its own and the extra text; the third has just a reactance.
    return read_archive(
        {two_steps,
         {"bus", R"([{"idtag": "A"}, {"idtag": "0"}])"},
         {"windings", R"([{}, {"bus_from": "A", "bus_to": "0", "R": 0.01, "X": 0.1, "active_prof": {"size": 2,
                             "is_sparse": false, "default": true, "dense_data": [true, false]}, "Sn": 100)" +
                          winding + R"(}, {"bus_from": "A", "bus_to": "0", "X": 0.3}])"},
         {"transformernw", R"([{"bus0": "0")" + transformer + "}]"}});
  };
  // The count of 1 is below the two windings that end at the star, and both are still found. The
  // zero Pfe and I0 must not change them.
  const MultiCircuit grid = read("", R"(, "winding_count": 1, "Pfe": 0, "I0": 0)");
  const TransformerNW& transformer = *grid.transformers_nw[0];
  REQUIRE(transformer.winding_count() == 2);
  // The transformer numbers its windings by their order in the document but leaves out the
  // unconnected one, so its winding 0 is the grid's winding 1.
  CHECK(transformer.get_winding(0) == grid.windings[1]);
  CHECK(transformer.get_winding(1) == grid.windings[2]);
  // The transformer has no active key, so the outage of this one winding is kept and not levelled
  // by the first step.
  CHECK(grid.windings[1]->active.to_list() == std::vector{true, false});
  CHECK(grid.windings[1]->X == 0.1);

  // A count above the number found is filled up with further windings: two are found at the star
  // and two are added.
  CHECK(read("", R"(, "winding_count": 4)").transformers_nw[0]->winding_count() == 4);
  // The text closes the first transformer and opens a second one at the same star. A winding
  // belongs to one transformer, so the second must not get windings[1], which the first has
  // already taken.
  const MultiCircuit two_at_a_star = read("", R"(}, {"bus0": "0")");
  CHECK(two_at_a_star.transformers_nw[1]->get_winding(0) != two_at_a_star.windings[1]);
  const MultiCircuit tested = read(R"(, "Vsc": 20)", "");
  // Vsc is 20 % on the winding's own 100 MVA, which gives 0.2 in place of the stated 0.1. The
  // neighbour below has no test data and keeps 0.3.
  CHECK(tested.windings[1]->X == doctest::Approx(0.2));
  CHECK(tested.windings[2]->X == 0.3);
}

TEST_CASE("fluid devices are read") {
  // "plant" and "reservoir" lead to the same member, and the "None" under the second does not
  // clear the node found under the first. The efficiency is text and is read as a number.
  const std::string unit = R"([{"efficiency": "0.9", "max_flow_rate": 2, "plant": "N", "reservoir": "None",
                               "generator": "G", "facility": "F", "active": false}])";
  const MultiCircuit grid = with_buses(
      {{"facility", R"([{"idtag": "F"}])"},
       {"generator", R"([{"idtag": "G"}])"},
       {"fluid_node", device(R"("idtag": "N", "bus": "B1", "color": 255)",
                             "min_level max_level current_level min_soc max_soc spillage_cost inflow initial_level")},
       {"fluid_turbine", unit},
       {"fluid_pump", unit},
       {"fluid_p2x", unit},
       {"fluid_path", R"([{"source": "N", "target": "N", "min_flow": 1, "max_flow": 2, "color": "red"}])"}});
  const FluidNode& node = *grid.fluid_nodes[0];
  // The third place shows that initial_level is set from the key current_level. The key
  // initial_level is given as well, as number 8, and does not count.
  CHECK(counted(node.min_level, node.max_level, node.initial_level, node.min_soc, node.max_soc, node.spillage_cost,
                node.inflow));
  CHECK(node.bus == grid.buses[0]);
  // A colour has to be text. The document gives the number 255, so the node keeps its default,
  // while the path below takes "red".
  CHECK(node.color == "#00aad4");
  // Turbine, pump and P2X are read from the same text and compared through their common base
  // class.
  for (const FluidInjectionTemplate* device : std::initializer_list<const FluidInjectionTemplate*>{
           grid.fluid_turbines[0].get(), grid.fluid_pumps[0].get(), grid.fluid_p2xs[0].get()}) {
    CAPTURE(device->name);
    CHECK(device->efficiency == 0.9);
    CHECK(device->max_flow_rate == 2);
    CHECK(device->plant == grid.fluid_nodes[0]);
    CHECK(device->generator == grid.generators[0]);
    CHECK(device->facility == grid.facilities[0]);
    CHECK_FALSE(device->active.get(1));
  }
  const FluidPath& path = *grid.fluid_paths[0];
  // Both ends may be the same node; the reader does not object to such a path.
  CHECK(path.source == grid.fluid_nodes[0]);
  CHECK(path.target == grid.fluid_nodes[0]);
  CHECK(Numbers{path.min_flow, path.max_flow} == Numbers{1, 2});
  CHECK(path.color == "red");
}

TEST_CASE("contingencies, investments and remedial actions are read") {
  // One text serves for contingencies and remedial actions. Its group G exists in three families,
  // so the group found must be of the kind that belongs to the event.
  const std::string event = R"([{"device_idtag": "x", "prop": "%", "value": 50, "group": "G", "tpe": "Line"}])";
  const std::string group = R"([{"idtag": "G", "category": "single"}])";
  const MultiCircuit grid =
      read_archive({{"contingency_group", group},
                    {"contingency", event},
                    {"investments_group", group},
                    {"investment", R"([{"device_idtag": "x", "CAPEX": 1, "OPEX": 2, "status": false, "group": "G"}])"},
                    {"remedial_actions_group", group},
                    {"remedial_action", event}});
  const auto check = [](const auto& event, const auto& group) {
    // The device is kept by its idtag and not resolved, so an event can be read although no device
    // x is in the archive.
    CHECK(event.device_idtag == "x");
    CHECK(event.prop == ContingencyOperationTypes::PowerPercentage);
    CHECK(event.value == 50);
    CHECK(event.group == group);
    CHECK(group->category == "single");
  };
  check(*grid.contingencies[0], grid.contingency_groups[0]);
  CHECK(grid.contingencies[0]->tpe == DeviceType::LineDevice);
  check(*grid.remedial_actions[0], grid.remedial_action_groups[0]);
  const Investment& investment = *grid.investments[0];
  CHECK(investment.device_idtag == "x");
  CHECK(Numbers{investment.CAPEX, investment.OPEX} == Numbers{1, 2});
  CHECK_FALSE(investment.status);
  CHECK(investment.group == grid.investment_groups[0]);
  CHECK(grid.investment_groups[0]->category == "single");
}

TEST_CASE("controllable shunts are read, and the later of two keys counts") {
  // The steps for G and B may differ in number: one list is empty while the other has two entries.
  const MultiCircuit grid = with_buses(
      {{"linear_shunt", device(R"("control_mode": "Discrete", "is_controlled": true, "g_steps": [], "b_steps": [1, 2.5],
                                  "control_bus": "B2", "step_prof": {"size": 2, "is_sparse": false, "default": 1,
                                  "dense_data": [1, 2]})",
                               "G G0 B B0 Vset Vmin Vmax")}});
  const ControllableShunt& s = *grid.controllable_shunts[0];
  // G and B keep the numbers of the document, 1 and 3; they are not worked out from the steps or
  // the position given beside them.
  CHECK(counted(s.G, s.G0, s.B, s.B0, s.Vset, s.Vmin, s.Vmax));
  CHECK(s.control_mode == ShuntControlMode::Discrete);
  CHECK(s.g_steps.empty());
  CHECK(s.b_steps == Numbers{1, 2.5});
  CHECK(s.control_bus.get(1) == grid.buses[1]);
  CHECK(s.step.to_list() == std::vector<std::int64_t>{1, 2});
  // The flag is_controlled acts on the mode: false by itself gives Locked, and true after
  // "Discrete" leaves Discrete.
  CHECK(read_archive({{"linear_shunt", R"([{"is_controlled": false}])"}}).controllable_shunts[0]->control_mode ==
        ShuntControlMode::Locked);
}

TEST_CASE("reactive power follows from the power factor unless it is given") {
  const std::string factors = R"("Pf_prof": {"size": 2, "is_sparse": false, "default": 1, "dense_data": [0.8, -0.8]})";
  // Q = P * sqrt(1 - 0.8 * 0.8) / 0.8 = 100 * 0.6 / 0.8 = 75, with the sign of the factor. A Q in
  // the document wins over this, and without a factor Q is 0.
  const std::pair<std::string, Numbers> cases[] = {
      {R"("Pf": 0.8)", {75, 75}}, {factors, {75, -75}}, {factors + R"(, "Q": 5)", {5, 5}}, {R"("Vset": 1)", {0, 0}}};
  for (const auto& [members, Q] : cases) {
    CAPTURE(members);
    // P stands last in the text, after the factor, so Q can be worked out only once the whole
    // device is read.
    const MultiCircuit grid = read_archive({two_steps, {"generator", "[{" + members + R"(, "P": 100}])"}});
    CHECK(grid.generators[0]->Q.get(0) == doctest::Approx(Q[0]));
    CHECK(grid.generators[0]->Q.get(1) == doctest::Approx(Q[1]));
  }
}

TEST_CASE("what is wrong with an association is told, and the others stay") {
  // Three entries: one without a device, one whose idtag is unknown and one that is right. The
  // first is a warning and the second an error, and neither costs the third its place.
  const Documents documents = {{"technology", R"([{"idtag": "W", "name": "wind"}, {"idtag": "S", "name": "solar"}])"},
                               {"load", R"([{"name": "D", "technologies": [{}, {"elm": "x"}, {"elm": "W"}]}])"}};
  Logger logger;
  const auto grid = read_archive(documents, logger);
  CHECK(grid->loads[0]->technologies.data().size() == 1);
  CHECK(log_of(logger, LogSeverity::Warning) == Texts{"Skipping invalid association|D"});
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"UUID not found|technologies"});

  Logger of_generators;
  const auto with_generators =
      read_archive({documents[0], {"generator", R"([{"name": "G", "technologies": [{}, {"elm": "W", "value": 0.7},
                                       {"elm": "S", "value": 0.3}]}, {}])"}},
                   of_generators);
  // Wind is the first valid entry and has the larger share, 0.7 against 0.3. A generator without
  // technologies is called "Other".
  CHECK(with_generators->generators[0]->technology_name() == "wind");
  CHECK(with_generators->generators[1]->technology_name() == "Other");
  // For a generator the one empty entry is told twice, under the device's name and under the key,
  // where the load above logs it once.
  CHECK(log_of(of_generators, LogSeverity::Warning) ==
        Texts{"Skipping invalid association|G", "Skipping malformed technology association|technologies"});
}

TEST_CASE("of two devices with one idtag, references find the first") {
  Logger logger;
  const auto grid = read_archive(
      {{"bus", R"([{"idtag": "B"}, {"idtag": "B", "name": "second"}])"}, {"load", R"([{"bus": "B"}])"}}, logger);
  REQUIRE(grid->buses.size() == 2);
  // The second bus stays in the grid, but the idtag still leads to the first, so a duplicate
  // cannot redirect references that are already made.
  CHECK(grid->loads[0]->bus == grid->buses[0]);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"UUID existing already|second"});
}

TEST_CASE("the group of a branch may be a modelling authority") {
  // The key "group" is looked up in two families, and the family that has the idtag decides which
  // member is set. The other member must stay null.
  const MultiCircuit grid = read_archive({{"modelling_authority", R"([{"idtag": "A"}])"},
                                          {"branch_group", R"([{"idtag": "G"}])"},
                                          {"line", R"([{"group": "A"}, {"group": "G"}])"}});
  CHECK(grid.lines[0]->modelling_authority == grid.modelling_authorities[0]);
  CHECK(grid.lines[0]->group == nullptr);
  CHECK(grid.lines[1]->modelling_authority == nullptr);
  CHECK(grid.lines[1]->group == grid.branch_groups[0]);
}

TEST_CASE("a line's template belongs to the first family that has it") {
  // The same idtag lies in two families of line types. The sequence types come first, and the
  // search ends there, so a line gets one template and not two.
  const MultiCircuit grid = read_archive({{"sequence_line_types", R"([{"idtag": "T"}])"},
                                          {"underground_cable_types", R"([{"idtag": "T"}])"},
                                          {"line", R"([{"template": "T"}])"}});
  CHECK(grid.lines[0]->sequence_template == grid.sequence_line_types[0]);
  CHECK(grid.lines[0]->underground_template == nullptr);
}

TEST_CASE("references that lead nowhere are logged") {
  const std::string none = R"("None")";
  struct Case {
    const char* document;
    const char* key;
    const char* family;
  };
  for (const Case& c : {
           // The family is the name that the log gives, not the document's name. For keys that may
           // refer to several kinds it is a collective name, such as line_template or
           // physical_device.
           Case{"substation", "area", "areas"},
           {"voltage_level", "substation", "substations"},
           {"voltage_level", "group", "modelling_authorities"},
           {"bus", "modelling_authority", "modelling_authorities"},
           {"load", "bus", "buses"},
           {"load", "facility", "facilities"},
           {"line", "bus_to", "buses"},
           {"line", "group", "branch_groups"},
           {"line", "template", "line_template"},
           {"transformer2w", "regulation_branch", "BranchParent"},
           {"transformer2w", "template", "transformer_types"},
           {"transformer3w", "winding1", "windings"},
           {"vsc", "control1_dev", "physical_device"},
           {"fluid_path", "source", "fluid_nodes"},
           {"fluid_pump", "generator", "generators"},
           {"investment", "group", "investment_groups"},
       }) {
    CAPTURE(c.document);
    CAPTURE(c.key);
    // S is the idtag of a switch that does exist, so the error shows that a reference is not
    // satisfied by a device of the wrong kind.
    const auto log = [&](const std::string& value, LogSeverity severity) {
      Logger logger;
      read_archive(
          {{"switch", R"([{"idtag": "S"}])"}, {c.document, "[{\"" + std::string(c.key) + "\": " + value + "}]"}},
          logger);
      // One bad reference gives one entry and no further ones. The converter in the table has no
      // buses at all, and this must not be told as a wrong connection.
      CHECK(logger.entries.size() <= 1);
      return log_of(logger, severity);
    };
    CHECK(log(R"("S")", LogSeverity::Error) == Texts{"UUID not found|" + std::string(c.family)});
    // "None" states that there is no device, so it must not be logged as an idtag that was not
    // found.
    CHECK(log(none, LogSeverity::Error).empty());
  }
}
