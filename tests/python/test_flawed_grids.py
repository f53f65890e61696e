"""What planners get wrong is said in words that name it, and no answer that holds it calls itself one."""

import inspect
import threading

import pytest
from test_devices import CLASSES

import pyzelk as pz

NAN = float("nan")


def village(nt=2):
    grid = pz.MultiCircuit(nt=nt)
    station, town = (pz.Bus(nt=nt, name=name, is_slack=name == "station") for name in ("station", "town"))
    for bus in (station, town):
        grid.add_bus(bus)
    grid.add_line(pz.Line(nt=nt, bus_from=station, bus_to=town, name="road", r=0.01, x=0.1))
    grid.add_load(pz.Load(nt=nt, bus=town, name="homes", P=10.0))
    grid.add_generator(pz.Generator(nt=nt, bus=station, name="plant", Cost=20.0))
    return grid


def messages(results):
    return [entry.msg for entry in results.logger.entries]


def test_a_gap_in_a_series_is_the_reason_why_a_step_has_no_solution():
    grid = village()
    grid.loads[0].P.set(1, NAN)
    reason = "Not solved: 'homes' has no number as its S"
    results = pz.multi_island_pf(grid)
    assert results.converged_values.tolist() == [1, 0] and messages(results).count(reason) == 1
    results = pz.nonlinear_optimal_power_flow(grid, t_idx=1)
    assert results.converged.tolist() == [0] and reason in messages(results)


def plan(grid):
    """Whether the road is worth its price."""
    group = pz.InvestmentGroup()
    grid.add_investment_group(group)
    grid.add_investment(pz.Investment(device_idtag=grid.lines[0].get_idtag(), group=group))
    objective = pz.InvestmentsEvaluationObjectives.TimeSeriesPowerFlow
    return pz.investments_evaluation(grid, pz.InvestmentsEvaluationOptions(objective_type=objective))


@pytest.mark.parametrize(
    "study",
    [
        pz.optimal_power_flow,
        lambda grid: pz.nonlinear_optimal_power_flow(grid, t_idx=1),
        lambda grid: pz.run_contingencies(grid, pz.ContingencyAnalysisOptions()),
        lambda grid: pz.timeseries_curtailment(grid, verbose=0),
        plan,
    ],
    ids=["dispatch", "operation", "outages", "curtailment", "planning"],
)
def test_a_gap_in_a_rating_is_no_freedom(study):
    grid = village()
    grid.lines[0].rate.init_dense([50.0, NAN])
    with pytest.raises(ValueError, match="'road' has no number as its rates at time step 1"):
        study(grid)
    assert pz.multi_island_pf(grid).converged_values.tolist() == [1, 1]
    grid.lines[0].monitor_loading.fill(False)
    study(grid)


@pytest.mark.parametrize("limit", ["Pmin", "Pmax", "Qmin", "Qmax"])
def test_an_operation_needs_the_limits_of_its_units(limit):
    grid = village()
    grid.add_generator(pz.Generator(nt=2, bus=grid.buses[1], name="wind farm", **{limit: NAN}))
    with pytest.raises(ValueError, match=f"'wind farm' has no number as its {limit.lower()} at time step 1"):
        pz.nonlinear_optimal_power_flow(grid, t_idx=1)


@pytest.mark.parametrize("study", [pz.optimal_power_flow, pz.nonlinear_optimal_power_flow])
@pytest.mark.parametrize("what", ["module", "phase"])
def test_a_tap_that_regulates_needs_its_range(what, study):
    grid = village(nt=1)
    limits = {f"tap_{what}_min": NAN, f"tap_{what}_max": NAN}
    transformer = pz.Transformer2W(nt=1, bus_from=grid.buses[0], bus_to=grid.buses[1], name="gate", x=0.1, **limits)
    grid.add_transformer(transformer)
    assert study(grid).converged.tolist() == [1]
    modes = {"module": pz.TapModuleControl.Vm, "phase": pz.TapPhaseControl.Pf}
    getattr(transformer, f"tap_{what}_control_mode").fill(modes[what])
    with pytest.raises(ValueError, match="'gate' has no number as its tap_.*_min at time step 0"):
        study(grid)


@pytest.mark.parametrize("follows_angles", [False, True])
def test_a_power_flow_asks_for_no_rating_of_a_link(follows_angles):
    grid = village(nt=1)
    mode = pz.HvdcControlType.type_0_free if follows_angles else pz.HvdcControlType.type_1_Pset
    link = pz.HvdcLine(nt=1, bus_from=grid.buses[0], bus_to=grid.buses[1], pset=5.0, angle_droop=1.0, control_mode=mode)
    grid.add_hvdc_line(link)
    expected = pz.multi_island_pf(grid).Pf_hvdc
    link.rate.fill(NAN)
    results = pz.multi_island_pf(grid)
    assert results.converged and (results.Pf_hvdc == expected).all()


def test_a_gap_counts_where_nobody_supplies_it_too():
    grid = village(nt=1)
    farm = pz.Bus(name="farm")
    grid.add_bus(farm)
    grid.add_load(pz.Load(nt=1, bus=farm, name="barn", P=NAN))
    results = pz.nonlinear_optimal_power_flow(grid)
    assert results.converged.tolist() == [0] and "Not solved: 'barn' has no number as its S" in messages(results)


def test_an_operation_of_unknown_cost_is_not_the_cheapest():
    grid = village()
    grid.generators[0].set_cost0_val(NAN)
    results = pz.nonlinear_optimal_power_flow(grid)
    assert results.converged.tolist() == [0]
    assert "Not solved: 'plant' has no number as its cost_0" in messages(results)


@pytest.mark.parametrize("Branch, unknown", [(pz.DcLine, "R"), (pz.Line, "X"), (pz.Transformer2W, "X")])
def test_a_branch_of_unknown_impedance_is_no_short_circuit(Branch, unknown):
    grid = pz.MultiCircuit()
    station, town = (pz.Bus(name=name, is_slack=name == "station", is_dc=Branch is pz.DcLine) for name in ("station", "town"))
    for bus in (station, town):
        grid.add_bus(bus)
    add = {pz.DcLine: grid.add_dc_line, pz.Line: grid.add_line, pz.Transformer2W: grid.add_transformer}[Branch]
    add(Branch(nt=1, bus_from=station, bus_to=town, name="road", **{unknown.lower(): NAN}))
    grid.add_load(pz.Load(nt=1, bus=town, P=10.0))
    results = pz.multi_island_pf(grid)
    assert results.converged_values.tolist() == [0]
    assert f"Not solved: 'road' has no number as its {unknown}" in messages(results)


@pytest.mark.parametrize("power", ["P", "Q"])
def test_endless_power_is_no_solution(power):
    grid = village()
    grid.add_load(pz.Load(nt=2, bus=grid.buses[0], name="everything", **{power: float("inf")}))
    assert pz.multi_island_pf(grid).converged_values.tolist() == [0, 0]


def test_a_grid_that_is_out_of_service_is_not_solved():
    assert not pz.multi_island_pf(pz.MultiCircuit(nt=2)).converged


def test_loads_beyond_a_broken_line_are_shed_in_both_optimal_power_flows():
    grid = village()
    grid.lines[0].active.fill(False)
    for study in (pz.optimal_power_flow, pz.nonlinear_optimal_power_flow):
        assert study(grid).load_shedding[0, 0] == pytest.approx(10)
    assert "No unit supplies the loads of an island" in messages(pz.nonlinear_optimal_power_flow(grid))


@pytest.mark.parametrize(
    "study",
    [
        lambda grid: pz.optimal_power_flow(grid, time_indices=[7]),
        lambda grid: pz.nonlinear_optimal_power_flow(grid, t_idx=7),
    ],
)
def test_a_step_beyond_the_grid_is_named(study):
    with pytest.raises(IndexError) as error:
        study(village())
    assert error.value.__notes__ == ["Time step 7 is beyond the 2 steps of the grid"]


def test_a_capacity_node_beyond_the_grid_is_named():
    options = pz.OptimalPowerFlowOptions(dispatch_mode=pz.OpfDispatchMode.NodalCapacity, capacity_nodes_idx_in=[5])
    with pytest.raises(IndexError) as error:
        pz.optimal_power_flow(village(), options)
    assert error.value.__notes__ == ["Capacity node 5 is beyond the 2 buses of the grid"]


def test_a_grid_without_buses_has_no_dispatch_without_a_network_either():
    for grouping in (pz.ZonalGrouping.NoGrouping, pz.ZonalGrouping.All):
        options = pz.OptimalPowerFlowOptions(zonal_grouping=grouping)
        assert not pz.optimal_power_flow(pz.MultiCircuit(), options).converged.any()


def test_a_shunt_without_a_bus_takes_nothing():
    grid = village()
    grid.add_shunt(pz.Shunt(nt=2, G=float("inf")))
    assert pz.optimal_power_flow(grid).converged.all()


def test_prices_that_stand_for_never_are_no_obstacle():
    grid = pz.MultiCircuit()
    town = pz.Bus(is_slack=True)
    grid.add_bus(town)
    for cost, most in ((20.0, 50.0), (50.0, 50.0), (1e11, 500.0)):
        grid.add_generator(pz.Generator(nt=1, bus=town, Pmin=10.0, Pmax=most, Cost=cost))
    grid.add_load(pz.Load(nt=1, bus=town, P=33.0, Cost=1e11))
    options = pz.OptimalPowerFlowOptions(dispatch_mode=pz.OpfDispatchMode.UnitCommitment)
    results = pz.optimal_power_flow(grid, options)
    assert results.generator_power[0].tolist() == pytest.approx([33, 0, 0])
    assert results.bus_shadow_prices[0, 0] == pytest.approx(20)


def test_a_price_that_stands_for_always_is_none_either():
    grid = pz.MultiCircuit()
    town, island = pz.Bus(is_slack=True), pz.Bus()
    grid.buses = [town, island]
    grid.add_load(pz.Load(nt=1, bus=town, P=1.0))
    grid.add_generator(pz.Generator(nt=1, bus=town, Pmax=100.0))
    grid.add_battery(pz.Battery(nt=1, bus=island, Cost=-1e8))
    results = pz.optimal_power_flow(grid)
    assert results.converged.all() and results.battery_power[0, 0] == pytest.approx(0)


def test_a_million_threads_take_no_more_memory_than_a_few():
    grid = village(nt=3)
    grid.add_battery(pz.Battery(nt=3, bus=grid.buses[1]))
    assert pz.optimal_power_flow(grid, n_threads=2**31 - 1).converged.all()


def test_outages_of_no_step_are_none():
    assert pz.run_contingencies(village(nt=0), pz.ContingencyAnalysisOptions()).S.shape[0] == 0


def test_a_grid_may_change_while_its_investments_are_evaluated():
    grid = village(nt=24)
    group = pz.InvestmentGroup(name="road")
    grid.add_investment_group(group)
    grid.add_investment(pz.Investment(device_idtag=grid.lines[0].get_idtag(), group=group))
    options = pz.InvestmentsEvaluationOptions(objective_type=pz.InvestmentsEvaluationObjectives.TimeSeriesPowerFlow)
    expected = pz.investments_evaluation(grid, options).f
    results = []
    study = threading.Thread(target=lambda: results.append(pz.investments_evaluation(grid, options)))
    study.start()
    while study.is_alive():
        grid.loads[0].P.init_dense([10.0] * 24)
        grid.add_bus(pz.Bus(nt=24))
        grid.delete_bus_at(2)
    assert (results[0].f == expected).all()


def village_with(cls):
    """The village and a device of a class in it."""
    grid = village()
    station, town = grid.buses
    plant = pz.Bus(nt=2, is_dc=True)
    grid.add_bus(plant)
    buses = {"bus_from": plant if cls is pz.Vsc else station, "bus_to": town, "bus": town}
    device = cls(nt=2, **{end: bus for end, bus in buses.items() if f" {end}: " in cls.__init__.__doc__})
    for add in (member for name, member in vars(pz.Assets).items() if name.startswith("add_")):
        if f"val: pyzelk.{cls.__name__})" in add.__doc__:
            add(grid, device)
    return grid, device


def numbers_of(cls):
    """The names of those that a script can set, series among them."""
    for name, member in inspect.getmembers(cls, lambda member: isinstance(member, property)):
        if member.fset and isinstance(getattr(cls(nt=2), name), (float, pz.Profiledouble)):
            yield name


def set_number(device, name, number):
    value = getattr(device, name)
    if isinstance(value, float):
        value = number
    else:
        value.fill(number)
    setattr(device, name, value)


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_a_gap_in_any_number_changes_no_answer_unsaid(cls):
    """A power flow that reads the number reports an error; any other finds the same as before."""

    def study(gap=None):
        grid, device = village_with(cls)
        if cls is pz.HvdcLine:
            device.Pset.fill(5.0)
        if gap:
            set_number(device, gap, NAN)
        results = pz.multi_island_pf(grid)
        return results.voltage, [entry.msg for entry in results.logger.entries if entry.severity == pz.LogSeverity.Error]

    expected, known_errors = study()
    for name in numbers_of(cls):
        found, errors = study(gap=name)
        assert errors != known_errors or found == pytest.approx(expected), name


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_a_number_reaches_the_column_of_its_name(cls):
    """Several classes share a record: what the one fills in, another may forget."""
    grid, device = village_with(cls)

    def plain(name):
        return name.replace("_", "").lower()

    def columns():
        circuit = pz.compile(grid)
        for record in (getattr(circuit, name) for name in dir(circuit) if name.endswith("_data")):
            if device.get_idtag() in getattr(record, "idtag", circuit.passive_branch_data.idtag):
                yield from ((plain(name), getattr(record, name)) for name in dir(record) if name[0] != "_")

    before = dict(columns())
    for name in numbers_of(cls):
        if plain(name) not in before or (cls is pz.Switch and name in "RX"):  # closed, a switch has no impedance
            continue
        set_number(device, name, 0.625)
        after = dict(columns())
        assert (after[plain(name)] != before[plain(name)]).any(), name
        before = after


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_a_series_that_ends_too_early_is_named(cls):
    """Whichever of them the second step is compiled from."""
    grid, device = village_with(cls)
    for name, member in inspect.getmembers(cls, lambda member: isinstance(member, property)):
        series = getattr(device, name)
        if not type(series).__name__.startswith("Profile"):
            continue
        series.sparsity_threshold = 1.0  # always dense
        for steps in (1, 2):
            series.init_dense([series.get(0)] * steps)
            if member.fset:
                setattr(device, name, series)  # where it is a copy
            try:
                pz.compile(grid, t_idx=1, use_stored_guess=True, apply_temperature=True, fill_three_phase=True)
            except IndexError as error:
                assert steps == 1 and str(error).startswith("The series "), f"{name} isn't in device_series.hpp"


def test_an_object_is_refused_until_it_is_initialised():
    class Plant(pz.Generator):
        def __init__(self):
            with pytest.raises(TypeError, match="call super"):
                self.P.fill(5.0)
            with pytest.raises(TypeError, match="call super"):
                repr(self)
            super().__init__(nt=1, name="plant")

    assert repr(Plant()) == "plant"
