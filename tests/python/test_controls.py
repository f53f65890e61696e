"""Devices that each follow a rule of their own, and the grids in which these get in each other's way."""

import pytest

import pyzelk as pz


def line(start, end, x, r=0.0):
    return lambda grid, buses: grid.add_line(pz.Line(nt=1, bus_from=buses[start], bus_to=buses[end], r=r, x=x))


def load(at, P, Q=0.0):
    return lambda grid, buses: grid.add_load(pz.Load(nt=1, bus=buses[at], P=P, Q=Q))


def unit(at, P=0.0, holds=None, **values):
    """It holds the voltage of its own bus, or of another one."""

    def add(grid, buses):
        generator = pz.Generator(nt=1, name=f"unit {at}", bus=buses[at], P=P, **values)
        if holds is not None:
            generator.set_control_bus_val(buses[holds])
        grid.add_generator(generator)

    return add


def drooping(at, **values):
    return unit(at, control_mode=pz.GeneratorControlMode.QVDroop, **values)


def bank(at, steps, b, vmin, vmax):
    """Switched capacitors, all off at first."""
    values = dict(number_of_steps=steps, step=0, b_per_step=b, vmin=vmin, vmax=vmax)
    return lambda grid, buses: grid.add_controllable_shunt(
        pz.ControllableShunt(nt=1, bus=buses[at], control_mode=pz.ShuntControlMode.Discrete, **values)
    )


def tap(start, end, x, r=0.0, vset=None, Pset=None):
    """It holds the voltage at its end, or the power that it carries."""

    def add(grid, buses):
        transformer = pz.Transformer2W(nt=1, bus_from=buses[start], bus_to=buses[end], r=r, x=x)
        transformer.tap_module_min, transformer.tap_module_max = 0.9, 1.1
        transformer.tap_phase_min, transformer.tap_phase_max = -0.5, 0.5
        if vset:
            transformer.tap_module_control_mode.fill(pz.TapModuleControl.Vm)
            transformer.regulation_bus = buses[end]
            transformer.vset.fill(vset)
        if Pset:
            transformer.tap_phase_control_mode.fill(pz.TapPhaseControl.Pf)
            transformer.Pset.fill(Pset)
        grid.add_transformer(transformer)

    return add


def solve(*devices, **options):
    """The devices name their buses by number; 0 is the slack bus."""
    grid = pz.MultiCircuit()
    buses = [pz.Bus(nt=1, name=f"bus {i}", is_slack=i == 0) for i in range(8)]
    for bus in buses:
        grid.add_bus(bus)
    for add in devices:
        add(grid, buses)
    results = pz.multi_island_pf(grid, pz.PowerFlowOptions(ignore_single_node_islands=True, **options), n_threads=1)
    assert results.converged
    return results


def warnings(results):
    return [" ".join(entry.to_list()) for entry in results.logger.entries if entry.severity == pz.LogSeverity.Warning]


@pytest.mark.parametrize(
    "Q, voltage",
    [
        (80, 0.9690),  # below the band the droop asks for less than 50 MVAr
        (70, 0.9796),
        (50, 1.0),  # within the band it asks for none
    ],
)
def test_a_droop_never_asks_for_less_than_a_machine_must_deliver(Q, voltage):
    """V = 1 - 0.1 (Q - 50) / 100 / V with the 50 MVAr that are its lower limit."""
    droop = drooping(1, P=10, vset=1.0, Qmin=50, Qmax=100, k_droop=20, dead_band=0.01)
    results = solve(line(0, 1, 0.1), load(1, 10, Q), droop)
    assert results.gen_q[0, 0] == pytest.approx(50, abs=1e-3)
    assert abs(results.voltage[0, 1]) == pytest.approx(voltage, abs=1e-3)


def test_the_support_of_a_droop_gives_a_grid_its_solution():
    """The line carries 125 MVAr at most, and 140 are open where the machine begins with what it must deliver."""
    results = solve(line(0, 1, 0.2), load(1, 0, 150), drooping(1, vset=1.0, Qmin=10, Qmax=100, k_droop=50))
    assert abs(results.voltage[0, 1]) == pytest.approx(0.8873, abs=1e-4)


@pytest.mark.parametrize(
    "Q, b, vmin, vmax, voltage",
    [
        (50, 5, 0.97, float("inf"), 0.9080),
        (50, 5, 0.97, 1e30, 0.9080),
        (-50, -5, -float("inf"), 1.03, 1.0719),
        (50, 5, float("nan"), 0.97, 0.8873),  # nobody knows what it should do
    ],
)
def test_a_bank_with_one_limit_does_what_it_can(Q, b, vmin, vmax, voltage):
    """Both steps help, though they aren't enough."""
    results = solve(line(0, 1, 0.2), load(1, 0, Q), bank(1, 2, b, vmin, vmax))
    assert abs(results.voltage[0, 1]) == pytest.approx(voltage, abs=1e-3)


def test_units_share_what_the_slack_bus_alone_could_not_deliver():
    """250 MW are missing. The line carries 200 at most, and the unit in the town takes 10 parts of 11."""
    units = unit(0, Snom=100), unit(1, P=100, Snom=1000)
    results = solve(line(0, 1, 0.5), load(1, 350), *units, distributed_slack=True)
    assert results.gen_p[0] == pytest.approx([250 / 11, 100 + 2500 / 11], abs=0.01)


def test_units_share_losses_that_grow_as_fast_as_what_they_deliver():
    """Most of what the unit delivers beyond its plan is lost on the line."""
    units = unit(0, Snom=100), unit(1, P=1, vset=1.03, Snom=100)
    results = solve(line(0, 1, 0.191, 0.572), load(1, 8.4, 2.8), *units, distributed_slack=True)
    assert results.gen_p[0, 1] - results.gen_p[0, 0] == pytest.approx(1, abs=1e-3)


def test_the_log_names_a_slack_unit_that_delivers_more_than_it_has():
    grid = line(0, 1, 0.1), unit(0, Pmax=100, Qmin=-50, Qmax=20)
    assert warnings(solve(*grid, load(1, 90, 5), control_q=True)) == []
    (active,) = warnings(solve(*grid, load(1, 150)))
    assert "unit 0" in active and "150.0 MW" in active and "distributed_slack" in active
    (reactive,) = warnings(solve(*grid, load(1, 10, 40), control_q=True))
    assert "unit 0" in reactive and "20.0 MVAr" in reactive


@pytest.mark.parametrize(
    "control_q, devices",
    [
        pytest.param(
            True,
            [line(0, 1, 0.2), line(1, 3, 0.4), line(3, 2, 0.3)]
            + [unit(1, holds=2, Qmin=-10, Qmax=20), unit(3, P=40, holds=2, Qmin=-20, Qmax=50)],
            id="who shares a voltage changes what it takes",
        ),
        pytest.param(
            False,
            [line(0, 1, 0.07, 0.1), line(0, 2, 0.2), line(0, 3, 0.1), line(1, 4, 0.3), line(4, 5, 0.3), line(2, 5, 0.1)]
            + [unit(1, vset=0.96, holds=2, Qmin=0, Qmax=50), unit(5, holds=2, Qmin=0, Qmax=50)],
            id="a voltage is shared across a ring",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.03), line(1, 2, 0.07, 0.02), line(1, 2, 0.1, 0.01), load(1, 33, 19), load(2, 58, 11)]
            + [unit(1, P=65, vset=0.97, Qmin=-10, Qmax=10), unit(2, P=87, holds=1, vset=0.97, Qmin=6, Qmax=20)],
            id="units that share a voltage have too little for it",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.11, 0.01), line(2, 3, 0.41, 0.41), tap(1, 2, 0.4, Pset=18), tap(2, 4, 0.48, Pset=-16)]
            + [tap(3, 4, 0.19, 0.02), load(2, 1), load(3, 1), load(4, 2)]
            + [unit(1, holds=2, vset=1.04, Qmin=6, Qmax=20), unit(4, holds=2, vset=1.04, Qmin=-100, Qmax=100)],
            id="nobody knows a limit before all have their parts",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.1), line(1, 2, 0.2), line(2, 3, 0.4), line(3, 4, 0.1)]
            + [unit(3, Qmin=-50, Qmax=50), unit(4, P=20, vset=1.1, Qmin=0, Qmax=10)],
            id="two units can't go to their limits together",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.4, 0.4), line(1, 2, 0.4, 0.4), line(0, 3, 0.09, 0.01), line(3, 1, 0.3)]
            + [unit(2, holds=3, vset=1.04, Qmin=-2.5, Qmax=5)],
            id="a unit is too weak for a voltage far away",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.1), drooping(1, P=40, vset=1.04, Qmin=-100, Qmax=100, k_droop=50)],
            id="a steep droop",
        ),
        pytest.param(
            True,
            [line(0, 1, 0.27, 0.03), line(1, 2, 0.3), line(1, 3, 0.5, 0.48), bank(2, 5, 5, 0.98, 0.99)]
            + [unit(1, P=30, vset=0.96, Qmin=-5, Qmax=10), unit(3, P=49, Qmin=-5, Qmax=5)],
            id="a bank whose steps are larger than its band",
        ),
        pytest.param(
            True,
            [tap(0, 1, 0.4, vset=1.0), tap(1, 2, 0.5, 0.5, vset=1.0)]
            + [tap(1, 3, 0.2, Pset=-20), line(2, 3, 0.1), tap(2, 4, 0.2, vset=1.0)]
            + [load(2, 50), load(4, 44), unit(3, Qmin=-20, Qmax=50)],
            id="taps against each other",
        ),
        pytest.param(
            True,
            [line(1, 2, 0.1, 0.1), line(1, 4, 0.08, 0.08), tap(0, 1, 0.12, 0.01, Pset=1), tap(1, 3, 0.07, 0.01)]
            + [tap(0, 4, 0.09, 0.01, Pset=2), load(1, 41, 2), load(3, 28, 19), load(4, 28, 2)]
            + [unit(2, P=6, Qmin=-5, Qmax=5), unit(4, P=13, vset=1.01, Qmin=0, Qmax=50)]
            + [drooping(3, P=22, vset=1.01, Qmin=30, Qmax=100, k_droop=50)],
            id="phase shifters of which only one can have its way",
        ),
        pytest.param(
            True,
            [tap(0, 1, 0.06, 0.01, Pset=7)],
            id="a phase shifter that nothing flows through",
        ),
    ],
)
def test_a_grid_whose_devices_get_in_each_others_way_is_solved(control_q, devices):
    results = solve(*devices, control_q=control_q)
    voltages = abs(results.voltage[results.voltage != 0])
    assert 0.75 < voltages.min() and voltages.max() < 1.15
