import numpy as np
import pytest

import pyzelk as pz


def valley(nt=1, rate=100.0):
    """A sunny town in Spain that sends its power over two equal lines to the slack bus, one of which may trip."""
    grid = pz.MultiCircuit(nt=nt)
    country = pz.Country("España")
    site = pz.Substation(nt=nt, name="site")
    site.country = country
    buses = [pz.Bus(nt=nt, name=name, is_slack=name == "coast", substation=site) for name in ("coast", "town")]
    for bus in buses:
        grid.add_bus(bus)
    for name in ("north", "south"):
        grid.add_line(pz.Line(nt=nt, name=name, bus_from=buses[1], bus_to=buses[0], x=0.01, rate=rate))
    group = pz.ContingencyGroup(name="south trips")
    grid.add_contingency_group(group)
    grid.add_contingency(pz.Contingency(device_idtag=grid.lines[1].get_idtag(), group=group))
    grid.add_generator(pz.Generator(nt=nt, bus=buses[0], name="feed"))
    for name, kind, power in (("sun", "Solar", 120.0), ("coal", "Coal", 30.0)):
        unit = pz.Generator(nt=nt, bus=buses[1], name=name, code=name.upper(), P=power, Pmax=power, tpe=kind)
        grid.add_generator(unit)
    return grid


QUIET = {"verbose": 0, "use_srap": False}


def test_conventional_units_go_first():
    """With one line out the other bears 115 MW of 150."""
    results = pz.single_snapshot_curtailment(valley(), **QUIET)
    assert results.solved and results.iterations_performed == 2
    assert results.generator_codes == ["", "SUN", "COAL"]
    np.testing.assert_allclose(results.initial_dispatched_p, [0, 120, 30])
    np.testing.assert_allclose(results.redispatched_p, [0, 115, 0], atol=0.5)
    np.testing.assert_allclose(results.displacements, results.redispatched_p - results.initial_dispatched_p)
    assert results.generator_p_profiles.shape == (3, 0)
    assert not results.logger.entries


def test_overloads_count_in_grids_of_a_kilowatt_too():
    grid = valley(rate=1e-3)
    for unit in grid.generators:
        unit.P.fill(unit.P.get(0) * 1e-5)
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert results.solved
    np.testing.assert_allclose(results.redispatched_p, [0, 1.15e-3, 0], atol=5e-6)


def test_remedial_actions_make_curtailment_needless():
    results = pz.single_snapshot_curtailment(valley(rate=110.0), verbose=0)
    assert results.solved and not results.displacements.any()


@pytest.mark.parametrize(("left", "power"), [(None, 115.0), (50.0, 105.0)])
def test_what_an_outage_takes_of_a_unit_relieves_nothing_after_it(left, power):
    """Coal fails with a line, or goes down to `left` per cent: the other line still bears 115 MW."""
    grid = valley()
    sun, coal = grid.generators[1:]
    sun.P.fill(130.0)
    coal.P.fill(20.0)
    failure = pz.Contingency(device_idtag=coal.get_idtag(), group=grid.contingency_groups[0])
    if left:
        failure.prop, failure.value = pz.ContingencyOperationTypes.PowerPercentage, left
    grid.add_contingency(failure)
    results = pz.single_snapshot_curtailment(grid, **QUIET, balance_dispatch=False)
    assert results.solved
    np.testing.assert_allclose(results.redispatched_p, [0, power, 20], atol=0.5)


@pytest.mark.parametrize("rate", [10.0, 3.6])
def test_no_outage_is_lost_in_a_large_grid(rate):
    """When one of the lines between two towns trips, the other takes so much reactive power that the feeder carries 181
    of 165 MVA. Neither a thousand villages, whose outages come closer to a limit by active power alone, nor one of them
    with too weak a line (3.6 MVA) hide that."""
    grid = pz.MultiCircuit(nt=1)
    names = ("source", "near", "far", *(f"village {k}" for k in range(1000)))
    source, near, far, *villages = (pz.Bus(nt=1, name=name, is_slack=name == "source") for name in names)
    for bus in (source, near, far, *villages):
        grid.add_bus(bus)
    lines = [("feeder", source, near, 0.01, 165.0), *2 * [("", near, far, 0.3, 300.0)]]
    lines += [("", source, village, 0.1, 10.0) for village in villages for _ in range(2)]
    for name, f, t, x, limit in lines:
        grid.add_line(pz.Line(nt=1, name=name, bus_from=f, bus_to=t, x=x, rate=limit))
    grid.lines[-1].rate.fill(rate)
    for bus, power in ((far, 150.0), *((village, 7.5) for village in villages)):
        grid.add_load(pz.Load(nt=1, bus=bus, P=power))
    for line in grid.lines[1:40]:
        group = pz.ContingencyGroup()
        grid.add_contingency_group(group)
        grid.add_contingency(pz.Contingency(device_idtag=line.get_idtag(), group=group))
    results = pz.single_snapshot_curtailment(grid, line_contingency_factor=1.05, **QUIET)
    assert not results.solved
    assert "feeder@t=0" in [entry.device for entry in results.logger.entries]


def test_what_stays_overloaded_is_named():
    results = pz.single_snapshot_curtailment(valley(), non_curtailed_techs=["Solar", "Coal"], **QUIET)
    assert not results.solved and not results.displacements.any()
    (entry,) = results.logger.entries
    assert entry.device == "north@t=0" and entry.device_property == "after south trips"
    assert "north@t=0 150.00 MVA after south trips 115.00 MVA" in entry.toString()


def test_without_a_country_nobody_is_redispatched():
    grid = valley()
    for bus in grid.buses:
        bus.substation = None
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert not results.solved and not results.displacements.any()
    assert [entry.expected_value for entry in results.logger.entries] == ["España", "115.00 MVA"]


def test_relief_of_one_branch_after_the_other_may_ask_too_much():
    """Two lines in a row are 50 and 49 MW above their ratings. Whoever relieves the first with the unit between them
    takes 99 MW away, more than the long line to the coast can bring instead; the unit behind both does it with 50."""
    grid = pz.MultiCircuit(nt=1)
    site = pz.Substation(nt=1, name="site")
    site.country = pz.Country("España")
    coast, city, middle, end, village = (
        pz.Bus(nt=1, name=name, is_slack=name == "coast", substation=site)
        for name in ("coast", "city", "middle", "end", "village")
    )
    for bus in (coast, city, middle, end, village):
        grid.add_bus(bus)
    for start, stop, x, rate in (
        (coast, city, 1.33, 500.0),
        (middle, city, 0.01, 200.0),
        (end, middle, 0.01, 100.0),
        (coast, village, 0.01, 10.0),
    ):
        grid.add_line(pz.Line(nt=1, name=f"to {stop.get_name()}", bus_from=start, bus_to=stop, x=x, rate=rate))
    grid.add_load(pz.Load(nt=1, bus=city, P=250.0))
    grid.add_load(pz.Load(nt=1, bus=village, P=20.0))  # nobody can relieve its line
    for bus, power in ((middle, 101.0), (end, 149.0)):
        grid.add_generator(pz.Generator(nt=1, bus=bus, P=power, Pmax=200.0, tpe="Coal"))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert sum(results.displacements) == pytest.approx(-50, abs=2) and results.displacements[1] < -48
    assert [entry.device for entry in results.logger.entries] == ["to village@t=0"]


def test_contingencies_of_unknown_devices_are_told_with_every_answer():
    grid = valley()
    grid.add_contingency(pz.Contingency(device_idtag="nowhere", group=grid.contingency_groups[0]))
    given = pz.Logger()
    given.add_info("given")
    settings = {"logger_": given, **QUIET}
    for results in (
        pz.single_snapshot_curtailment(grid, **settings),
        pz.timeseries_curtailment(grid, **settings),
        pz.CurtailmentLinearComputer(grid, **settings).solve_at(0),
    ):
        assert [entry.device for entry in results.logger.entries] == ["", "nowhere"]


def test_every_hour_and_one_of_them_agree():
    grid = valley(nt=4)
    grid.generators[1].P.init_dense([0.0, 60.0, 120.0, 300.0])
    results = pz.timeseries_curtailment(grid, time_indices=[1, 2, 3], **QUIET)
    assert results.solved_values.dtype == np.int32 and results.solved_values.tolist() == [0, 1, 1, 1]
    assert results.iterations_performed.dtype == np.uint64
    assert results.displacements.shape == (4, 3) and not results.displacements[:2].any()
    computer = pz.CurtailmentLinearComputer(grid, bag_buses=False, balance_dispatch=False, **QUIET)
    del grid
    for t in (3, 1, 2, 3):
        np.testing.assert_allclose(computer.solve_at(t).redispatched_p, results.redispatched_p[t], atol=1e-6)


def test_a_computer_answers_for_the_grid_as_it_is():
    """With the south line out, the others bear 115 % of their ratings."""
    grid = valley()
    computer = pz.CurtailmentLinearComputer(grid, **QUIET)
    np.testing.assert_allclose(computer.solve_at(0).redispatched_p, [0, 115, 0], atol=0.5)
    for line in grid.lines:
        line.rate.fill(40.0)
    np.testing.assert_allclose(computer.solve_at(0).redispatched_p, [0, 46, 0], atol=0.5)
    start, stop = grid.lines[0].bus_from, grid.lines[0].bus_to
    grid.add_line(pz.Line(nt=1, bus_from=start, bus_to=stop, x=0.01, rate=40.0))
    np.testing.assert_allclose(computer.solve_at(0).redispatched_p, [0, 92, 0], atol=0.5)
    grid.generators = grid.generators[:2]
    np.testing.assert_allclose(computer.solve_at(0).redispatched_p, [0, 92], atol=0.5)


def test_set_points_can_be_shifted():
    results = pz.single_snapshot_curtailment(valley(), subir=[0, -50, 0], **QUIET)
    assert results.initial_dispatched_p.tolist() == [0, 70, 30] and results.solved
    assert not results.displacements.any()
    with pytest.raises(ValueError, match="The size of 'subir' does not match the generator vector"):
        pz.single_snapshot_curtailment(valley(), subir=[1.0])


def test_wrong_settings_are_refused():
    grid = valley(nt=2)
    with pytest.raises(ValueError, match="does not support t_idx=None on multi-timestep grids"):
        pz.single_snapshot_curtailment(grid)
    for wrong, message in (
        ({"distributed_slack": True}, "only supports distributed_slack=false"),
        ({"srap_top_n": 0, "line_contingency_factor": -1.0}, "srap_top_n must be positive"),
        ({"line_contingency_factor": float("nan")}, "line_contingency_factor must be finite and positive"),
        ({"ptdf_threshold": float("nan")}, "ptdf_threshold must be a number"),
        ({"rank_by": "Absolute"}, "rank_by must be 'absolute' or 'relative'"),
    ):
        for study in (pz.timeseries_curtailment, pz.CurtailmentLinearComputer):
            with pytest.raises(ValueError, match=message):
                study(grid, **wrong)
    assert not pz.timeseries_curtailment(grid, time_indices=[], distributed_slack=True).displacements.any()
    with pytest.raises(TypeError):
        pz.timeseries_curtailment(grid, renewable_techs="Wind")


def test_options_check_what_they_are_given():
    options = pz.CurtailmentOptions()
    assert options.country_name == "España" and options.line_contingency_factor == 1.15 and options.bag_buses
    options.line_contingency_factor = None
    for name, value in (("srap_top_n", 0), ("line_contingency_factor", 0.0)):
        with pytest.raises(ValueError):
            setattr(options, name, value)
    assert options.srap_top_n == 50 and options.line_contingency_factor is None
    options.renewable_techs.append("Tides")
    assert "Tides" not in options.renewable_techs


def make_grid(buses, lines):
    """One letter a bus, the first is the slack. A line is its two buses, reactance (per unit) and rating (MVA)."""
    grid = pz.MultiCircuit(nt=1)
    site = pz.Substation(nt=1, name="site")
    site.country = pz.Country("España")
    of = {name: pz.Bus(nt=1, name=name, Vnom=220.0, is_slack=name == buses[0], substation=site) for name in buses}
    for bus in of.values():
        grid.add_bus(bus)
    for ends, x, rate in lines:
        grid.add_line(pz.Line(nt=1, name=ends, bus_from=of[ends[0]], bus_to=of[ends[1]], x=x, rate=rate))
    return grid, of


def loadings_after(grid, results):
    for unit, power in zip(grid.generators, results.redispatched_p, strict=True):
        unit.P.fill(power)
        unit.active.fill(power != 0.0)
    flows = pz.multi_island_pf(grid, pz.PowerFlowOptions(control_q=True))
    assert flows.converged
    return abs(flows.Sf[0]) / [line.rate.get(0) for line in grid.lines]


def test_what_is_overloaded_now_comes_before_what_an_outage_would_overload():
    """11 MW less wind relieve AS. When one of the lines SD trips the others carry too much, and then a little more."""
    grid, bus = make_grid("SAD", [("AS", 0.1, 175), ("AD", 0.1, 999)] + 5 * [("SD", 0.25, 18)])
    for line in grid.lines[2:]:
        group = pz.ContingencyGroup(name="one trips")
        grid.add_contingency_group(group)
        grid.add_contingency(pz.Contingency(device_idtag=line.get_idtag(), group=group))
    grid.add_generator(pz.Generator(nt=1, bus=bus["A"], P=400, tpe="Wind"))
    grid.add_load(pz.Load(nt=1, bus=bus["D"], P=300))
    results = pz.single_snapshot_curtailment(grid, line_contingency_factor=1.1, **QUIET)
    assert not results.solved and loadings_after(grid, results)[0] < 1.001


@pytest.mark.parametrize("rate", [105, 149.8])
@pytest.mark.parametrize("bag_buses", [False, True])
def test_units_rise_where_lowering_alone_leaves_an_overload(bag_buses, rate):
    """XA can't take 50 of 200 MW of wind. Without them X draws too much over SY and YX, be it a hair, unless its gas unit
    starts: with its minimum at least."""
    grid, bus = make_grid("SYXA", [("SY", 0.01, rate), ("YX", 0.01, rate), ("XA", 0.01, 150)])
    grid.add_generator(pz.Generator(nt=1, bus=bus["A"], P=200, tpe="Wind"))
    grid.add_generator(pz.Generator(nt=1, bus=bus["X"], P=0, Pmin=60, Pmax=200, tpe="Natural Gas"))
    grid.add_load(pz.Load(nt=1, bus=bus["X"], P=300))
    results = pz.single_snapshot_curtailment(grid, bag_buses=bag_buses, limit_subir=False, **QUIET)
    np.testing.assert_allclose(results.displacements, [-50, 60], atol=1)
    assert results.solved and max(loadings_after(grid, results)) < 1.001


def test_relief_leaves_the_reactive_power_that_the_grid_needs():
    """115 MW want to leave over a line of 100 MVA, and the gas unit covers the reactive load: it may not stop."""
    grid, bus = make_grid("SX", [("SX", 0.1, 100)])
    grid.add_generator(pz.Generator(nt=1, bus=bus["X"], P=110, tpe="Wind", is_controlled=False))
    grid.add_generator(pz.Generator(nt=1, bus=bus["X"], P=5, Qmin=-300, Qmax=300, tpe="Natural Gas"))
    grid.add_load(pz.Load(nt=1, bus=bus["X"], Q=120))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert results.solved and results.redispatched_p[1] > 0
    assert sum(results.displacements) == pytest.approx(-15, abs=2)
    assert max(loadings_after(grid, results)) < 1.001


def test_relief_goes_as_far_as_the_grid_has_a_solution():
    """X takes 200 MW of wind over a line of 60 MVA. Nothing else but the line from S could bring the rest: 125 MW."""
    grid, bus = make_grid("SXW", [("SX", 0.4, 500), ("WX", 0.05, 60)])
    grid.add_generator(pz.Generator(nt=1, bus=bus["W"], P=200, tpe="Wind", is_controlled=False))
    grid.add_load(pz.Load(nt=1, bus=bus["X"], P=200))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert not results.solved and max(loadings_after(grid, results)) < 2


def fail(grid, device):
    group = pz.ContingencyGroup(name="one trips")
    grid.add_contingency_group(group)
    grid.add_contingency(pz.Contingency(device_idtag=device.get_idtag(), group=group))


def test_a_line_that_nobody_can_relieve_keeps_no_other_relief_away():
    """The line to the town is a hair above its rating, whatever the wind does. Where one line to the wind park trips, the
    other would carry 200 of 138 MVA."""
    grid, bus = make_grid("SPT", [("SP", 0.05, 120), ("SP", 0.05, 120), ("PT", 0.06, 51.6)])
    for line in grid.lines[:2]:
        fail(grid, line)
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], P=250, tpe="Wind", is_controlled=False))
    grid.add_load(pz.Load(nt=1, bus=bus["T"], P=50, Q=13))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert not results.solved and results.displacements[0] == pytest.approx(-62, abs=7)


def test_relief_ends_where_no_dispatch_is_safe():
    """Without the wind park its town draws 30 MW over a line for 10. A gas unit there delivers 45 MW at least, 15 of which
    flow the other way."""
    grid, bus = make_grid("ST", [("ST", 0.05, 10)])
    grid.add_generator(pz.Generator(nt=1, bus=bus["T"], P=30, tpe="Wind", is_controlled=False))
    grid.add_generator(pz.Generator(nt=1, bus=bus["T"], P=0, Pmin=45, Pmax=150, tpe="Natural Gas"))
    grid.add_load(pz.Load(nt=1, bus=bus["T"], P=30))
    fail(grid, grid.generators[0])
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert not results.solved and results.iterations_performed < 15


@pytest.mark.parametrize("revert_blocked", [False, True])
def test_a_weak_line_takes_what_it_can(revert_blocked):
    """Much of 150 MW over a line for 10 MVA is reactive power at first."""
    grid, bus = make_grid("SP", [("SP", 0.12, 10)])
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], P=150, tpe="Wind"))
    results = pz.single_snapshot_curtailment(grid, revert_blocked=revert_blocked, **QUIET)
    assert results.solved and 8 < results.redispatched_p[0] < 10.01


def test_remedial_actions_take_what_they_can():
    """Where one of two lines trips, the other may carry 140 of its 100 MVA until the park sheds power: 250 MW are 110 too
    much, not 135."""
    grid, bus = make_grid("SP", 2 * [("SP", 0.01, 100)])
    fail(grid, grid.lines[0])
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], P=250, tpe="Wind", srap_enabled=True))
    results = pz.single_snapshot_curtailment(grid, verbose=0, use_srap=True)
    assert results.solved and results.displacements[0] == pytest.approx(-110, abs=2)


@pytest.mark.parametrize("rate", [84, 86])
def test_remedial_actions_leave_reactive_power_as_it_is(rate):
    """The wind park draws all the reactive power that it may. After an outage the coal unit sheds its 30 MW, and 90 MW
    with 40 MVAr are left: 98.5 MVA."""
    grid, bus = make_grid("SP", 2 * [("SP", 0.1, rate)])
    for line in grid.lines:
        line.R = 0.05
        line.protection_rating_factor.fill(2.0)
    fail(grid, grid.lines[0])
    park = {"P": 90, "Qmin": -40, "Qmax": 40, "vset": 0.9, "tpe": "Wind", "srap_enabled": False}
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], **park))
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], P=30, tpe="Coal", is_controlled=False, srap_enabled=True))
    results = pz.single_snapshot_curtailment(grid, verbose=0, balance_dispatch=False)
    assert (not results.displacements.any()) == (1.15 * rate > 98.5)


def test_where_remedial_actions_take_too_little_units_are_lowered_before():
    """After an outage the coal unit sheds its 50 MW, which seems to be enough. But the 110 MW of wind that are left ask
    for reactive power: 118 MVA on a line for 115."""
    grid, bus = make_grid("SP", 2 * [("SP", 0.3, 100)])
    for line in grid.lines:
        line.protection_rating_factor.fill(2.0)
    fail(grid, grid.lines[0])
    for power, kind in ((110, "Wind"), (50, "Coal")):
        unit = {"P": power, "tpe": kind, "is_controlled": False, "srap_enabled": kind == "Coal"}
        grid.add_generator(pz.Generator(nt=1, bus=bus["P"], **unit))
    results = pz.single_snapshot_curtailment(grid, verbose=0, balance_dispatch=False)
    alone = pz.single_snapshot_curtailment(grid, verbose=0, balance_dispatch=False, use_srap=False)
    assert results.solved and sum(results.displacements) > sum(alone.displacements) - 0.1


def test_an_outage_gets_a_solution_again():
    """No line is overloaded. But where one trips, the other brings no more than 100 of the 150 MW to the coast."""
    grid = valley(rate=9999.0)
    for line in grid.lines:
        line.X = 1.0
    results = pz.single_snapshot_curtailment(grid, **QUIET, balance_dispatch=False)
    assert results.solved and 95 < sum(results.redispatched_p) < 100


def test_no_more_is_lowered_for_an_outage_without_a_solution_where_parks_hold_their_voltages():
    """The line that is left brings 191 of 200 MW to the coast."""
    grid, bus = make_grid("SPT", [("SP", 0.5, 9999), ("SP", 0.5, 9999), ("PT", 1.0, 9999)])
    fail(grid, grid.lines[0])
    for name in "PT":
        grid.add_generator(pz.Generator(nt=1, bus=bus[name], P=100, Qmin=-200, Qmax=200, tpe="Wind"))
    results = pz.single_snapshot_curtailment(grid, **QUIET, balance_dispatch=False)
    assert results.solved and sum(results.redispatched_p) == pytest.approx(191, abs=1)


@pytest.mark.parametrize("dead_band", [0, 0.02])
def test_parks_that_answer_to_the_voltage_are_lowered_no_more_than_needed(dead_band):
    """Each of two feeders brings 14 of 20 MW to a station. Its transformer holds the voltage and is overloaded as well,
    until the feeders are not."""
    grid, bus = make_grid("CSAB", [("SA", 0.2, 14), ("SB", 0.2, 14)])
    transformer = pz.Transformer2W(nt=1, bus_from=bus["C"], bus_to=bus["S"], x=0.4, rate=29)
    transformer.tap_module_control_mode.fill(pz.TapModuleControl.Vm)
    transformer.regulation_bus = bus["S"]
    grid.add_transformer(transformer)
    droop = {"control_mode": pz.GeneratorControlMode.QVDroop, "k_droop": 30, "dead_band": dead_band}
    for line in grid.lines:
        line.R = 0.2
        grid.add_generator(pz.Generator(nt=1, bus=line.bus_to, P=20, Qmin=-3.3, Qmax=3.3, tpe="Solar", **droop))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert results.solved and sum(results.displacements) == pytest.approx(-12, abs=0.5)
    for unit, power in zip(grid.generators, results.redispatched_p, strict=True):
        unit.P.fill(power)
    flows = pz.multi_island_pf(grid)
    assert max(abs(flows.St[0]) / [14, 14, 29]) < 1.001


@pytest.mark.parametrize("village", [0, 8.5])
@pytest.mark.parametrize(
    ("x", "order", "starts"), [(0.01, None, False), (0.0115, "reduce_first", False), (0.0085, "alleviate_first", True)]
)
def test_no_plant_starts_where_lowering_is_enough_unless_it_shall(x, order, starts, village):
    """PT takes 100 of 150 MW, and a MW at T changes that as much as one at P, or 15 % more or less. The line to a village
    may carry a little too much, which nobody can relieve."""
    grid, bus = make_grid("SPTV", [("SP", 0.01, 900), ("ST", x, 900), ("PT", 0.01, 100), ("SV", 0.01, 8)])
    grid.add_load(pz.Load(nt=1, bus=bus["V"], P=village))
    grid.add_generator(pz.Generator(nt=1, bus=bus["P"], P=200, tpe="Wind"))
    grid.add_generator(pz.Generator(nt=1, bus=bus["T"], P=0, Pmin=150, Pmax=200, tpe="Natural Gas"))
    grid.add_load(pz.Load(nt=1, bus=bus["T"], P=250))
    bands = {"bag_buses": True, "bag_pct": 0.2, "within_band": order} if order else {}
    results = pz.single_snapshot_curtailment(grid, **bands, **QUIET)
    assert results.solved == (not village) and max(loadings_after(grid, results)[:3]) < 1.001
    assert results.displacements[1] == (150 if starts else 0)
    assert results.displacements[0] == pytest.approx(0 if starts else -150, abs=30)


def test_a_second_plant_starts_where_one_is_not_enough():
    """Two towns draw 250 MW over two lines for 80, and each has a gas plant that stands still."""
    grid, bus = make_grid("SAB", [("SA", 0.03, 80), ("SB", 0.01, 80), ("AB", 0.01, 60)])
    for town, demand in (("A", 150), ("B", 100)):
        grid.add_load(pz.Load(nt=1, bus=bus[town], P=demand))
        grid.add_generator(pz.Generator(nt=1, bus=bus[town], P=0, Pmin=120, Pmax=300, tpe="Natural Gas"))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert results.solved and max(loadings_after(grid, results)) < 1.001


@pytest.mark.parametrize("least", [(60, 30), (30, 60)])
def test_the_smaller_of_two_plants_starts_where_it_is_enough(least):
    grid, bus = make_grid("ST", [("ST", 0.01, 80)])
    grid.add_load(pz.Load(nt=1, bus=bus["T"], P=100))
    for power in least:
        grid.add_generator(pz.Generator(nt=1, bus=bus["T"], P=0, Pmin=power, Pmax=200, tpe="Natural Gas"))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert results.solved and sorted(results.displacements) == pytest.approx([0, 30])


def test_a_unit_whose_power_is_not_a_number_is_named():
    """Measured series have gaps. They matter to nobody where the unit is out of service."""
    grid = valley()
    grid.generators[2].P.fill(float("nan"))
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    assert not results.solved and not results.displacements.any()
    assert any("'coal'" in entry.toString() for entry in results.logger.entries)
    grid.generators[2].active.fill(False)
    results = pz.single_snapshot_curtailment(grid, **QUIET)
    np.testing.assert_allclose(results.displacements, [0, -5, 0], atol=0.5)
