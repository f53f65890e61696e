import pytest

import pyzelk as pz


def test_taps_are_those_of_the_actual_class():
    a, b = pz.Bus(Vnom=132), pz.Bus(Vnom=11)
    transformer = pz.Transformer2W(nt=1, bus_from=a, bus_to=b, HV=138, LV=11)
    assert pz.BranchParent.get_virtual_taps(transformer) == (138 / 132, 1.0)
    assert pz.TransformerNW().windings[0].get_virtual_taps() == (1.0, 1.0)


def test_series_belong_to_the_device_but_for_the_temperature_of_a_dc_line():
    reactance, line = pz.SeriesReactance(nt=2, r=1), pz.DcLine(nt=2, r=1)
    for device in (reactance, line):
        temperature = device.temp_oper
        temperature.fill(120)
        assert device.get_r_corrected(1) == (1.33 if device is reactance else 1)
        device.temp_oper = temperature
        assert device.get_r_corrected(1) == 1.33


def test_a_three_winding_transformer_has_two_names_for_its_pairs():
    transformer = pz.Transformer3W(nt=2)
    transformer.R12 = 0.2
    transformer.rate2 = 60
    assert (transformer.r12, transformer.rate23) == (0.2, 60)
    assert transformer.winding1.R == 0.1
    assert transformer.winding2.rate.to_list() == [60, 60]
    assert transformer.central_node is transformer.winding3.bus_to


def test_lists_refuse_none():
    transformer = pz.TransformerNW(buses=[pz.Bus(), None])
    assert transformer.buses[1:] == [None, None]
    locations = pz.LineLocations()
    locations.add_location(1, 2)
    for refused in (
        lambda: transformer.set_winding(0, None),
        lambda: transformer.get_bus(-1),
        lambda: setattr(locations, "data", [None]),
        lambda: locations.remove(None),
    ):
        with pytest.raises(TypeError):
            refused()
    assert len(locations) == 1 and locations.data[0].long == 2


def flows_to_town(Branch, study, *resistances):
    grid = pz.MultiCircuit()
    station, source, town = buses = [pz.Bus(nt=1, Vnom=200, is_slack=i == 0, is_dc=i > 0) for i in range(3)]
    for bus in buses:
        grid.add_bus(bus)
    held = {"control1": pz.ConverterControlType.Vm_dc, "control1_val": 1.0, "control2": pz.ConverterControlType.Q_ac}
    grid.add_vsc(pz.Vsc(nt=1, bus_from=source, bus_to=station, alpha1=0, alpha2=0, alpha3=0, **held))
    grid.add_generator(pz.Generator(nt=1, bus=station, Pmax=99.0))
    add = {pz.DcLine: grid.add_dc_line, pz.SeriesReactance: grid.add_series_reactance, pz.Transformer2W: grid.add_transformer}
    for r in resistances:
        branch = Branch(nt=1, bus_from=source, bus_to=town, r=r)
        if Branch is not pz.DcLine:
            branch.X = 0.04 - r
        if Branch is pz.Transformer2W:
            branch.tap_phase.fill(0.1)
        add.get(Branch, grid.add_line)(branch)
    grid.add_load(pz.Load(nt=1, bus=town, P=40.0))
    if study == "dispatch":
        results = pz.optimal_power_flow(grid)
    else:
        results = pz.multi_island_pf(grid, pz.PowerFlowOptions(solver_type=getattr(pz.SolverType, study)))
        assert results.converged
    return -results.St[0].real


@pytest.mark.parametrize("study", ["NR", "DC", "dispatch"])
@pytest.mark.parametrize("Branch", [pz.DcLine, pz.Line, pz.SeriesReactance, pz.Transformer2W])
def test_direct_current_divides_by_resistances_alone(Branch, study):
    """A smoothing reactor drops no voltage: of 40 MW, the branch with a third of the resistance carries 30."""
    assert flows_to_town(Branch, study, 0.01, 0.03) == pytest.approx([30, 10], rel=0.01)
    if Branch is not pz.DcLine:  # without a reactance it would be a closed switch
        assert flows_to_town(Branch, study, 0.0) == pytest.approx([40], rel=0.01)


def town_behind(*transformers):
    """10 MW at 20 kV, that all these transformers feed from 110 kV."""
    grid = pz.MultiCircuit()
    source, town = pz.Bus(Vnom=110, is_slack=True), pz.Bus(Vnom=20)
    grid.add_bus(source)
    grid.add_bus(town)
    grid.add_generator(pz.Generator(nt=1, bus=source, Pmax=99.0))
    grid.add_load(pz.Load(nt=1, bus=town, P=10.0))
    for transformer in transformers:
        transformer.bus_from, transformer.bus_to = source, town
        grid.add_transformer(transformer)
    return grid


def warnings(results):
    return [(entry.msg, entry.device) for entry in results.logger.entries if entry.severity == pz.LogSeverity.Warning]


@pytest.mark.parametrize("study", [pz.multi_island_pf, pz.optimal_power_flow])
def test_a_tap_ratio_of_0_counts_as_1(study):
    """Results have 0 for a transformer out of service, and who hands them on has it in service later."""
    grid = town_behind(*(pz.Transformer2W(nt=1, name=f"ratio {m}", x=0.1, tap_module=m) for m in (1, 0)))
    results = study(grid)
    assert results.Sf[0].real == pytest.approx([5, 5])
    assert warnings(results) == [("A tap ratio of 0 counts as 1", "ratio 0")]
    grid.transformers[1].active.fill(False)
    assert warnings(study(grid)) == []


@pytest.mark.parametrize(
    "what, is_told", [({}, False), ({"tap_module": 1.05}, True), ({"tap_phase": 0.1}, True), ({"HV": 115, "LV": 20}, True)]
)
def test_a_transformer_without_impedance_tells_what_it_loses(what, is_told):
    grid = town_behind(pz.Transformer2W(nt=1, name="T", r=0, x=0, **what))
    lost = ("A transformer without impedance is a closed switch: its ratio and phase shift are lost", "T")
    assert (lost in warnings(pz.multi_island_pf(grid))) == is_told


@pytest.mark.parametrize("ratio", [1.0, 1.05])
def test_linear_flows_that_are_far_off_say_so(ratio):
    grid = town_behind(pz.Transformer2W(nt=1, x=0.001, tap_module=ratio))
    country = pz.Bus(Vnom=110, is_slack=True)
    grid.add_bus(country)
    grid.buses[0].is_slack.fill(False)
    grid.add_line(pz.Line(nt=1, bus_from=country, bus_to=grid.buses[0], r=0.01, x=0.1))
    results = pz.multi_island_pf(grid, pz.PowerFlowOptions(solver_type=pz.SolverType.LACPF))
    is_far_off = ratio != 1.0
    assert (abs(results.Sf[0, 1].real - 10) > 5) == is_far_off
    assert any("linear flows are far off" in message for message, _ in warnings(results)) == is_far_off
