"""What a study of one step costs doesn't depend on how many steps the grid has."""

import contextlib
from pathlib import Path

import pytest

import pyzelk as pz

STEPS = 100_000
BUSES = 40


@pytest.fixture(scope="module")
def grid():
    """A ring with a wind farm and a gas plant, whose loads change at every step."""
    grid = pz.MultiCircuit(nt=STEPS)
    country = pz.Country("España")
    grid.add_country(country)
    substation = pz.Substation(nt=STEPS, name="ring")
    substation.country = country
    grid.add_substation(substation)
    demand = [1.0 + t % 3 for t in range(STEPS)]
    buses = [pz.Bus(nt=STEPS, name=f"{i}", is_slack=i == 0, substation=substation) for i in range(BUSES)]
    for i, bus in enumerate(buses):
        grid.add_bus(bus)
        grid.add_line(pz.Line(nt=STEPS, bus_from=buses[i - 1], bus_to=bus, r=0.001, x=0.01, rate=100.0))
        load = pz.Load(nt=STEPS, bus=bus)
        load.P.init_dense(demand)
        grid.add_load(load)
    for bus, kind in ((buses[0], "Natural Gas"), (buses[5], "Wind")):
        grid.add_generator(pz.Generator(nt=STEPS, bus=bus, P=40.0, Pmax=500.0, tpe=kind))
    outage = pz.ContingencyGroup(name="line 3")
    grid.add_contingency_group(outage)
    grid.add_contingency(pz.Contingency(device_idtag=grid.lines[3].get_idtag(), group=outage))
    return grid


def outages(method):
    options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), contingency_method=method)
    return lambda grid, steps: pz.run_contingencies(grid, options, time_indices=steps)


STUDIES = {
    "power flow": lambda grid, steps: pz.multi_island_pf(grid, time_indices=steps).voltage,
    "outages by power flow": outages(pz.ContingencyMethod.PowerFlow),
    "linear outages": outages(pz.ContingencyMethod.PTDF),
    "optimal power flow": lambda grid, steps: pz.optimal_power_flow(grid, time_indices=steps),
    "curtailment": lambda grid, steps: pz.timeseries_curtailment(grid, time_indices=steps, verbose=0),
}


def peak():
    status = Path("/proc/self/status").read_text()
    return int(status.partition("VmHWM:")[2].split()[0]) / 1024  # MB


@pytest.mark.parametrize("step", [7, STEPS // 2])
@pytest.mark.parametrize("study", STUDIES.values(), ids=STUDIES.keys())
def test_one_step_takes_the_memory_of_one_step(grid, study, step):
    with contextlib.suppress(OSError):
        Path("/proc/self/clear_refs").write_text("5")  # the peak begins anew
    before = peak()
    study(grid, [step])
    assert peak() - before < 20
