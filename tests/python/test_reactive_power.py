"""Units that hold voltages within their reactive ranges."""

import pytest

import pyzelk as pz


def make_buses(*names, nt=1):
    """The first one is the slack bus."""
    return [pz.Bus(nt=nt, name=name, is_slack=name == names[0]) for name in names]


def make_grid(buses, *devices, **settings):
    grid = pz.MultiCircuit(**settings)
    add = {
        pz.Battery: grid.add_battery,
        pz.Generator: grid.add_generator,
        pz.Line: grid.add_line,
        pz.Load: grid.add_load,
        pz.Transformer2W: grid.add_transformer,
    }
    for bus in buses:
        grid.add_bus(bus)
    for device in devices:
        add[type(device)](device)
    return grid


def regulating(bus, unit):
    """The unit, which from now on holds the voltage of this bus in place of its own."""
    unit.set_control_bus_val(bus)
    return unit


def solve(grid, **options):
    results = pz.multi_island_pf(grid, pz.PowerFlowOptions(**options), n_threads=1)
    assert results.converged
    return results


@pytest.mark.parametrize("r, x, P, Qmin", [(0.259, 0.216, 290, -80), (0.268, 0.273, 260, -60)])
def test_a_unit_out_of_range_stands_at_the_limit_that_its_voltage_asks_for(r, x, P, Qmin):
    """A unit whose voltage is too low delivers all the reactive power that it can, and never absorbs any."""
    town, plant = buses = make_buses("town", "plant")
    grid = make_grid(
        buses,
        pz.Line(nt=1, bus_from=town, bus_to=plant, r=r, x=x),
        pz.Generator(nt=1, bus=plant, P=P, vset=1.0, Qmin=Qmin, Qmax=80),
    )
    results = solve(grid, control_q=True)
    is_low = abs(results.voltage[0, 1]) < 1.0
    assert results.gen_q[0, 0] == pytest.approx(80 if is_low else Qmin, abs=0.01)


@pytest.mark.parametrize("P, voltage, Sbase", [(5, 0.8727, 100), (4, 0.9192, 1)])
def test_a_battery_too_weak_for_its_set_point_does_what_it_can(P, voltage, Sbase):
    """It charges at the end of 20 km of a 20 kV line, where no reactive power at all would hold 1.03 per unit."""
    station, end = buses = make_buses("station", "end")
    ohm = Sbase / 20**2  # per unit
    grid = make_grid(
        buses,
        pz.Generator(nt=1, bus=station, vset=1.03),
        pz.Line(nt=1, bus_from=station, bus_to=end, r=12.8 * ohm, x=7.2 * ohm),
        pz.Battery(nt=1, bus=end, P=-P, vset=1.03, Qmin=-2, Qmax=2),
        Sbase=Sbase,
    )
    results = solve(grid, control_q=True)
    assert results.battery_q[0, 0] == pytest.approx(2, abs=1e-3)
    assert abs(results.voltage[0, 1]) == pytest.approx(voltage, abs=1e-3)


def make_plant(*ranges):
    """Units with these reactive ranges, each behind its own transformer, hold 1.03 per unit at a station."""
    source, station, *terminals = buses = make_buses("source", "station", *(f"unit {k}" for k in range(len(ranges))))
    return make_grid(
        buses,
        pz.Line(nt=1, bus_from=source, bus_to=station, r=0.01, x=0.08),
        pz.Load(nt=1, bus=station, P=60, Q=20),
        *(pz.Transformer2W(nt=1, bus_from=station, bus_to=bus, r=0.002, x=0.12) for bus in terminals),
        *(
            regulating(station, pz.Generator(nt=1, bus=bus, P=60, vset=1.03, Qmin=Qmin, Qmax=Qmax))
            for bus, (Qmin, Qmax) in zip(terminals, ranges)
        ),
    )


@pytest.mark.parametrize("control_q", [False, True])
def test_equal_units_that_hold_one_voltage_deliver_the_same(control_q):
    results = solve(make_plant((-30, 40), (-30, 40)), control_q=control_q)
    assert abs(results.voltage[0, 1]) == pytest.approx(1.03, abs=1e-4)
    assert results.gen_q[0, 0] == pytest.approx(results.gen_q[0, 1], abs=0.1)


def test_a_small_unit_leaves_to_a_large_one_what_it_cannot_deliver():
    results = solve(make_plant((-5, 5), (-80, 80)), control_q=True)
    assert abs(results.voltage[0, 1]) == pytest.approx(1.03, abs=1e-4)
    assert abs(results.gen_q[0, 0]) < 5.01


def test_a_unit_without_influence_leaves_a_voltage_to_one_that_has_it():
    """Whatever the first unit does ends at the source, whose voltage is fixed: the town doesn't feel it."""
    source, behind, town = buses = make_buses("source", "behind", "town")
    grid = make_grid(
        buses,
        pz.Line(nt=1, bus_from=source, bus_to=behind, x=0.1),
        pz.Line(nt=1, bus_from=source, bus_to=town, x=0.1),
        regulating(town, pz.Generator(nt=1, bus=behind, vset=1.02)),
        pz.Generator(nt=1, bus=town, vset=1.02),
        pz.Load(nt=1, bus=town, P=40, Q=60),
    )
    assert abs(solve(grid).voltage[0, 2]) == pytest.approx(1.02, abs=1e-4)


@pytest.mark.parametrize("names", [("source", "behind", "plant", "town"), ("source", "plant", "behind", "town")])
def test_a_unit_without_influence_takes_no_part(names):
    """The plant alone holds the voltage of the town, whoever of the two comes first."""
    buses = make_buses(*names)
    at = dict(zip(names, buses))
    grid = make_grid(
        buses,
        pz.Line(nt=1, bus_from=at["source"], bus_to=at["behind"], x=0.1),
        pz.Line(nt=1, bus_from=at["source"], bus_to=at["town"], x=0.1),
        pz.Line(nt=1, bus_from=at["town"], bus_to=at["plant"], x=0.1),
        *(regulating(at["town"], pz.Generator(nt=1, bus=at[name], vset=1.02)) for name in names[1:3]),
        pz.Load(nt=1, bus=at["town"], P=40, Q=60),
    )
    results = solve(grid)
    assert abs(results.voltage[0, names.index("town")]) == pytest.approx(1.02, abs=1e-4)
    assert abs(results.voltage[0, names.index("behind")]) == pytest.approx(1.02, abs=1e-4)
    assert "behind" in [entry.device for entry in results.logger.entries]


def test_units_share_a_voltage_that_one_of_them_hardly_moves():
    """Alone, the far unit would need 700 Mvar and 1.24 per unit at its bus."""
    source, far, middle, near, town = buses = make_buses("source", "far", "middle", "near", "town")
    grid = make_grid(
        buses,
        pz.Line(nt=1, bus_from=source, bus_to=far, x=0.046),
        pz.Line(nt=1, bus_from=far, bus_to=middle, x=0.24),
        pz.Line(nt=1, bus_from=middle, bus_to=near, r=0.09, x=0.09),
        pz.Line(nt=1, bus_from=near, bus_to=town, r=0.09, x=0.09),
        pz.Load(nt=1, bus=town, P=80),
        pz.Load(nt=1, bus=near, P=46, Q=12),
        *(regulating(town, pz.Generator(nt=1, bus=bus, P=15, vset=1.0, Qmin=-50, Qmax=50)) for bus in (far, near)),
    )
    results = solve(grid)
    assert abs(results.voltage[0, 4]) == pytest.approx(1.0, abs=1e-4)
    assert results.gen_q[0, 0] == pytest.approx(results.gen_q[0, 1], abs=0.1)
