"""Set-ups that every engineer calls common end at the voltages at which they are run."""

from math import radians

import pytest

import pyzelk as pz


def make_grid(*devices):
    """Buses come first: the very first is the slack bus."""
    grid = pz.MultiCircuit(nt=1)
    devices[0].is_slack.fill(True)
    add = {
        pz.Bus: grid.add_bus,
        pz.DcLine: grid.add_dc_line,
        pz.Generator: grid.add_generator,
        pz.Line: grid.add_line,
        pz.Load: grid.add_load,
        pz.Transformer2W: grid.add_transformer,
        pz.Vsc: grid.add_vsc,
    }
    for device in devices:
        add[type(device)](device)
    return grid


def make_buses(*levels, **what):
    return [pz.Bus(nt=1, name=f"{i}: {Vnom} kV", Vnom=Vnom, **what) for i, Vnom in enumerate(levels)]


def make_taps(start, end, x, holds, vset):
    taps = pz.Transformer2W(nt=1, bus_from=start, bus_to=end, x=x, tap_module_min=0.9, tap_module_max=1.1, vset=vset)
    taps.tap_module_control_mode.fill(pz.TapModuleControl.Vm)
    taps.regulation_bus = holds
    return taps


def solve(*devices, **options):
    results = pz.multi_island_pf(make_grid(*devices), pz.PowerFlowOptions(**options), n_threads=1)
    assert results.converged
    return results


def voltages(*devices, **options):
    return abs(solve(*devices, **options).voltage[0])


@pytest.mark.parametrize("held", [0.5, 1.05, 1.1])
@pytest.mark.parametrize("ohm", [0.01, 0.1, 1])
def test_a_dc_grid_runs_at_whatever_a_converter_holds(held, ohm):
    """0.5 where its nominal voltage is given from pole to pole."""
    alternating, direct = make_buses(400, 400, 400), make_buses(400, 400, 400, is_dc=True)
    north, south = alternating[1:]
    control = pz.ConverterControlType
    losses = {"alpha1": 0.001, "alpha2": 0.005, "alpha3": 0.01, "control2": control.Q_ac}
    results = solve(
        *alternating,
        *direct,
        *(pz.Line(nt=1, bus_from=a, bus_to=b, r=0.005, x=0.05) for a, b in zip(alternating, alternating[1:])),
        *(pz.DcLine(nt=1, bus_from=a, bus_to=b, r=ohm / 1600) for a, b in zip(direct, direct[1:])),
        *(pz.Load(nt=1, bus=bus, P=25, Q=10) for bus in (north, south)),
        pz.Vsc(bus_from=direct[0], bus_to=north, control1=control.P_ac, control1_val=100, **losses),
        pz.Vsc(bus_from=direct[2], bus_to=south, control1=control.Vm_dc, control1_val=held, **losses),
    )
    assert abs(results.voltage[0, :3]).min() > 0.95
    assert abs(results.voltage[0, 5]) == pytest.approx(held)
    assert not [entry for entry in results.logger.entries if entry.severity == pz.LogSeverity.Warning]


def test_taps_hold_the_busbar_of_a_statcom_that_holds_the_connection():
    country, connection, busbar, turbines = buses = make_buses(110, 110, 33, 0.69)
    statcom = pz.Generator(nt=1, bus=busbar, vset=0.99, Qmin=-20, Qmax=20)
    statcom.set_control_bus_val(connection)
    park = (
        *buses,
        pz.Line(nt=1, bus_from=country, bus_to=connection, r=0.03, x=0.1, b=0.01),
        make_taps(connection, busbar, 0.13, busbar, 1.02),
        pz.Transformer2W(nt=1, bus_from=busbar, bus_to=turbines, r=0.01, x=0.1),
        pz.Generator(nt=1, bus=turbines, P=60, vset=1.01, Qmin=-10, Qmax=10),
        statcom,
    )
    assert voltages(*park, control_q=True)[1:3] == pytest.approx([0.99, 1.02], abs=1e-3)


@pytest.mark.parametrize("vset", [1.02, 1.04])
@pytest.mark.parametrize("held", [1.0, 1.03])
def test_a_region_is_solved_without_its_strongest_line(vset, held):
    """That from north to south: the plant in the south feeds its towns, and 220 kV bring the rest."""
    north, south, hills, town, plant = buses = make_buses(380, 380, 220, 220, 20)
    region = (
        *buses,
        pz.Generator(nt=1, bus=north, vset=1.05),
        make_taps(north, hills, 0.03, hills, held),
        make_taps(south, town, 0.03, town, held),
        pz.Line(nt=1, bus_from=hills, bus_to=town, r=0.01, x=0.066, b=0.11),
        pz.Transformer2W(nt=1, bus_from=plant, bus_to=south, x=0.03),
        pz.Generator(nt=1, bus=plant, P=280, vset=vset, Qmin=-100, Qmax=200),
        pz.Load(nt=1, bus=south, P=300, Q=90),
        pz.Load(nt=1, bus=town, P=150, Q=45),
    )
    assert voltages(*region, control_q=True).min() > 0.9


@pytest.mark.parametrize("km", [1, 6])
@pytest.mark.parametrize("kva", [25, 250])
def test_a_farm_behind_a_turned_transformer_starts_at_its_angle(km, kva):
    """Beside two plants whose set points differ, nobody notices how little power the farm leaves open."""
    station, junction, west, east, pole = buses = make_buses(20, 20, 20, 20, 0.4)
    feeder = (
        *buses,
        *(pz.Line(nt=1, bus_from=junction, bus_to=bus, r=0.04 * km, x=0.09 * km) for bus in (station, west, east)),
        pz.Generator(nt=1, bus=station, vset=1.02),
        pz.Generator(nt=1, bus=west, P=0.5, vset=0.98),
        pz.Generator(nt=1, bus=east, P=0.5, vset=1.02),
        pz.Transformer2W(nt=1, bus_from=east, bus_to=pole, r=2000 / kva, x=4000 / kva, tap_phase=radians(150)),
        pz.Load(nt=1, bus=pole, P=1e-4 * kva, Q=2e-5 * kva),
    )
    assert voltages(*feeder, control_q=True).min() > 0.9


def test_two_regulators_in_series_hold_their_buses():
    """A try that fails leaves none of them at its last tap."""
    station, mill, bridge, village, dairy, quarry, hamlet, school = buses = make_buses(*[20] * 8)
    lines = (station, mill, 2, 2), (mill, bridge, 1, 0.4), (village, dairy, 0.1, 0.1), (dairy, quarry, 0.5, 0.3)
    feeder = (
        *buses,
        *(pz.Line(nt=1, bus_from=a, bus_to=b, r=r, x=x) for a, b, r, x in (*lines, (hamlet, school, 0.1, 0.1))),
        make_taps(bridge, village, 0.1, village, 1.02),
        make_taps(quarry, hamlet, 0.1, hamlet, 1.0),
        pz.Generator(nt=1, bus=mill, P=0.3, Qmin=-0.2, Qmax=0.2),
        pz.Generator(nt=1, bus=dairy, P=0.9, Qmin=-0.3, Qmax=0.3),
        pz.Generator(nt=1, bus=quarry, P=0.1, Qmin=-0.5, Qmax=0.5),
        pz.Generator(nt=1, bus=school, P=0.1, Qmin=-0.2, Qmax=0.2),
    )
    assert voltages(*feeder, control_q=True)[[3, 6]] == pytest.approx([1.02, 1.0], abs=1e-3)


@pytest.mark.parametrize("solver", [pz.SolverType.NR, pz.SolverType.DC])
def test_transformers_a_whole_turn_apart_share_their_load(solver):
    """One is given with 330 degrees, the other one with -30."""
    high, low = buses = make_buses(110, 20)
    results = solve(
        *buses,
        *(pz.Transformer2W(nt=1, bus_from=high, bus_to=low, x=0.1, tap_phase=radians(a)) for a in (330, -30)),
        pz.Generator(nt=1, bus=high),
        pz.Load(nt=1, bus=low, P=20),
        distributed_slack=True,
        solver_type=solver,
    )
    assert results.Sf[0].real == pytest.approx([10, 10], abs=0.01)


@pytest.mark.parametrize("r, losses", [(1e-4, 104), (2e-4, 218)])
def test_all_units_share_the_losses_that_their_plan_leaves_out(r, losses):
    """Alone, the small plant at the slack bus can't deliver them over its line."""
    hills, city, mine = buses = make_buses(110, 380, 380)
    results = solve(
        *buses,
        pz.Transformer2W(nt=1, bus_from=hills, bus_to=city, r=0.07, x=0.7),
        pz.Line(nt=1, bus_from=mine, bus_to=city, r=r, x=10 * r),
        pz.Generator(nt=1, bus=hills, P=50, Snom=100),
        pz.Generator(nt=1, bus=mine, P=9950, Snom=10000),
        pz.Load(nt=1, bus=city, P=10000),
        distributed_slack=True,
    )
    assert results.gen_p[0] == pytest.approx([50 + losses / 101, 9950 + losses * 100 / 101], abs=1)


@pytest.mark.parametrize("is_flagged", [True, False])
def test_the_log_names_a_machine_at_the_slack_bus_that_cannot_hold_another_bus(is_flagged):
    plant, town = buses = make_buses(20, 110)
    machine = pz.Generator(nt=1, name="G1", bus=plant, P=100, vset=1.03)
    machine.set_control_bus_val(town)
    transformer = pz.Transformer2W(nt=1, bus_from=plant, bus_to=town, x=0.1)
    grid = make_grid(*buses, machine, transformer, pz.Load(nt=1, bus=town, P=100, Q=50))
    plant.is_slack.fill(is_flagged)
    results = pz.multi_island_pf(grid)
    assert abs(results.voltage[0, 0]) == pytest.approx(1.03)
    [warning] = [entry for entry in results.logger.entries if entry.severity == pz.LogSeverity.Warning]
    assert warning.device == "G1"
