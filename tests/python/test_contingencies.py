import re

import numpy as np
import pytest

import pyzelk as pz


def ring(nt=1, demand=(50.0,)):
    """Three equal lines: a slack bus, a bus with the load, and one with a shunt of nothing."""
    grid = pz.MultiCircuit(nt=nt)
    buses = [pz.Bus(nt=nt, name=name, is_slack=name == "source") for name in ("source", "town", "village")]
    for bus in buses:
        grid.add_bus(bus)
    for f, t in ((0, 1), (1, 2), (2, 0)):
        grid.add_line(pz.Line(nt=nt, name=f"{f}{t}", bus_from=buses[f], bus_to=buses[t], r=0.01, x=0.1, rate=40.0))
    grid.add_generator(pz.Generator(nt=nt, bus=buses[0], name="feed"))
    load = pz.Load(nt=nt, bus=buses[1], name="demand")
    load.P.init_dense(list(demand))
    grid.add_load(load)
    for device in (*grid.lines, load):
        fail(grid, device)
    return grid


def fail(grid, *devices):
    group = pz.ContingencyGroup(name=" and ".join(device.get_name() for device in devices))
    grid.add_contingency_group(group)
    for device in devices:
        grid.add_contingency(pz.Contingency(device_idtag=device.get_idtag(), group=group, tpe=device.get_device_type()))
    return group


def linear(**settings):
    return pz.ContingencyAnalysisOptions(contingency_method=pz.ContingencyMethod.PTDF, **settings)


def test_every_outage_of_a_triangle():
    results = pz.run_contingencies_at(ring(), linear())
    flows = results.Sf.real
    # All goes one way when a line is out; two thirds take the direct one otherwise.
    np.testing.assert_allclose(flows[0], [0, -50, -50], atol=1e-9)
    np.testing.assert_allclose(flows[1], [50, 0, 0], atol=1e-9)
    np.testing.assert_allclose(flows[3], [0, 0, 0], atol=1e-9)
    assert results.voltage.shape == (4, 3) and not results.voltage.any()
    assert repr(results).startswith("<ContingencySnapshotResults elapsed=")


def test_the_worst_of_each_hour_is_kept():
    grid = ring(3, (30.0, 50.0, 10.0))
    for options in (linear(), pz.ContingencyAnalysisOptions(pf_options=pz.PowerFlowOptions())):
        results = pz.run_contingencies(grid, options, time_indices=[0, 1])
        loading = abs(results.max_loading)
        assert loading[1, 0] == pytest.approx(50 / 40, rel=0.05)
        assert loading[0, 0] == pytest.approx(30 / 40, rel=0.05)
        assert not loading[2].any() and results.S.shape == (3, 3)
        one = pz.run_contingencies(grid, options, n_threads=1, time_indices=[0, 1])
        np.testing.assert_array_equal(one.max_flows, results.max_flows)
        np.testing.assert_array_equal(one.overload_count, results.overload_count)
        assert not pz.run_contingencies(grid, options, time_indices=[]).max_loading.any()


def test_a_study_without_outages_says_so():
    grid = ring()
    grid.contingencies = grid.contingencies[1:]
    empty_group = pz.run_contingencies(grid, linear()).logger.entries[0]
    assert (empty_group.msg, empty_group.device) == ("A contingency group without contingencies is no outage", "01")
    grid.contingency_groups = grid.contingencies = []
    assert "no outage to study" in pz.run_contingencies(grid, linear()).logger.entries[0].msg


def test_overloads_are_reported_and_outages_without_a_solution_named():
    grid = ring()
    fail(grid, grid.buses[0])
    settings = {"detailed_massive_report": True}
    results = pz.run_contingencies(grid, linear(**settings))
    rows = [(row.contingency_name, row.base_name, row.msg_ov) for row in results.report.entries]
    unacceptable = "Overload not acceptable"
    assert ("01", "12", unacceptable) in rows and ("12", "01", unacceptable) in rows
    assert ("source", "", "Error") in rows
    assert [entry.device for entry in results.logger.entries if "no solution" in entry.msg] == ["source@t=0"]
    at = pz.run_contingencies_at(grid, linear(**settings))
    assert [row.base_name for row in at.report.entries] == [row[1] for row in rows]


def test_only_machines_that_still_run_relieve_an_overload():
    """With the line 12 out, all that the village feeds in goes over the line 20 of 40 MW."""
    grid = ring()
    machines = [pz.Generator(nt=1, bus=grid.buses[2], name=name) for name in ("old", "new")]
    for machine, power, may_shed in zip(machines, (30.0, 45.0), (True, False)):
        machine.P.fill(power)
        machine.srap_enabled.fill(may_shed)
        grid.add_generator(machine)
    fail(grid, grid.lines[1], machines[0])
    for method in (pz.ContingencyMethod.PTDF, pz.ContingencyMethod.PowerFlow):
        options = pz.ContingencyAnalysisOptions(contingency_method=method, use_srap=True, detailed_massive_report=True)
        rows = pz.run_contingencies_at(grid, options).report.entries
        outage = {row.base_name: row for row in rows if row.contingency_name == "12 and old"}
        assert outage["20"].msg_srap == "SRAP applicable" and not outage["20"].solved_by_srap


@pytest.mark.parametrize("method", [pz.ContingencyMethod.PowerFlow, pz.ContingencyMethod.PTDF])
@pytest.mark.parametrize("order", [(0, 1, 2), (2, 1, 0)])
@pytest.mark.parametrize("who, is_relieved", [("old", True), ("new", False)])
def test_machines_behind_a_switch_that_opens_relieve_nothing(who, is_relieved, order, method):
    """The old park sends 80 MW by two lines of 60 MVA. One trips, and with it the bay of the new park."""
    grid = pz.MultiCircuit(nt=1)
    buses = [pz.Bus(nt=1, name=name, is_slack=name == "town") for name in ("town", "park", "bay")]
    for place in order:
        grid.add_bus(buses[place])
    grid.add_generator(pz.Generator(nt=1, bus=buses[0]))
    for name, bus, power in (("old", buses[1], 80.0), ("new", buses[2], 40.0)):
        grid.add_generator(pz.Generator(nt=1, name=name, bus=bus, P=power, srap_enabled=name == who))
    for _ in range(2):
        grid.add_line(pz.Line(nt=1, bus_from=buses[0], bus_to=buses[1], r=0.001, x=0.1, rate=60.0))
    switch = pz.Switch(nt=1, bus_from=buses[1], bus_to=buses[2])
    grid.add_switch(switch)
    fail(grid, grid.lines[0], switch)
    options = pz.ContingencyAnalysisOptions(
        pz.PowerFlowOptions(), use_srap=True, detailed_massive_report=True, contingency_method=method
    )
    rows = [row for row in pz.run_contingencies(grid, options).report.entries if row.contingency_name != "Base"]
    assert [row.solved_by_srap for row in rows] == [is_relieved]


def test_a_remedial_action_relieves_active_power_alone():
    """A plant sends 100 MW and draws 60 Mvar by two lines of 80 MVA. One trips: it can send less, but not draw less."""
    grid = pz.MultiCircuit(nt=1)
    station, plant = (pz.Bus(nt=1, name=name, is_slack=name == "station") for name in ("station", "plant"))
    for bus in (station, plant):
        grid.add_bus(bus)
    grid.add_generator(pz.Generator(nt=1, bus=station))
    grid.add_generator(pz.Generator(nt=1, bus=plant, P=100.0, is_controlled=False))
    grid.add_load(pz.Load(nt=1, bus=plant, Q=60.0))
    for name in ("first", "second"):
        ends = {"bus_from": station, "bus_to": plant}
        grid.add_line(pz.Line(nt=1, name=name, x=0.01, rate=80.0, protection_rating_factor=2.0, **ends))
    fail(grid, grid.lines[0])
    options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), use_srap=True, detailed_massive_report=True)
    results = pz.run_contingencies(grid, options)
    assert [row.solved_by_srap for row in results.report.entries] == [True]
    assert abs(complex(100 - results.srap_used_power.sum(), 60)) == pytest.approx(80, rel=0.02)


@pytest.mark.parametrize("method", [pz.ContingencyMethod.PowerFlow, pz.ContingencyMethod.PTDF])
def test_a_branch_is_judged_at_the_end_that_carries_more(method):
    """Two lines deliver 100 MW and draw more than their ratings allow at the source, whichever end that is."""
    found = []
    for ends in ((0, 1), (1, 0)):
        grid = pz.MultiCircuit()
        buses = [pz.Bus(name="source", is_slack=True), pz.Bus(name="town")]
        for bus in buses:
            grid.add_bus(bus)
        for name in ("one", "other"):
            f, t = (buses[i] for i in ends)
            grid.add_line(pz.Line(nt=1, name=name, bus_from=f, bus_to=t, r=0.05, x=0.05, rate=52.0))
        grid.add_generator(pz.Generator(nt=1, bus=buses[0]))
        grid.add_load(pz.Load(nt=1, bus=buses[1], P=103.0))
        fail(grid, grid.lines[0])
        options = pz.ContingencyAnalysisOptions(
            pz.PowerFlowOptions(), contingency_method=method, detailed_massive_report=True
        )
        results = pz.run_contingencies(grid, options)
        rows = [(row.contingency_name, row.base_name) for row in results.report.entries]
        assert rows == [("Base", "one"), ("Base", "other"), ("one", "other")]
        found.append([abs(results.max_flows), abs(results.max_loading)])
        found[-1] += [row.post_contingency_flow for row in results.report.entries]
    for first, second in zip(*found):
        np.testing.assert_allclose(first, second, rtol=1e-6)


@pytest.mark.parametrize("most_import", [300.0, 1000.0])
def test_a_remedial_action_leaves_the_grid_with_a_solution(most_import):
    """A plant would shed 350 MW to relieve a cable. The town that it feeds has to get them from elsewhere."""
    grid = pz.MultiCircuit()
    elsewhere, plant, town = (pz.Bus(is_slack=is_slack) for is_slack in (True, False, False))
    for bus in (elsewhere, plant, town):
        grid.add_bus(bus)
    for name, start, x in (("line", plant, 0.0005), ("cable", plant, 0.1), ("import", elsewhere, 100 / most_import)):
        rate = 150.0 if name == "cable" else 9999.0
        line = pz.Line(nt=1, name=name, bus_from=start, bus_to=town, x=x, rate=rate, protection_rating_factor=5.0)
        grid.add_line(line)
    for bus, power in ((elsewhere, 0.0), (plant, 500.0), (town, 0.0)):
        grid.add_generator(pz.Generator(nt=1, bus=bus, P=power))
    grid.add_load(pz.Load(nt=1, bus=town, P=600.0))
    fail(grid, grid.lines[0])
    options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), use_srap=True, detailed_massive_report=True)
    results = pz.run_contingencies(grid, options)
    (row,) = (row for row in results.report.entries if row.base_name == "cable")
    assert row.solved_by_srap == (most_import == 1000.0)
    assert results.srap_used_power.any() == row.solved_by_srap


def test_each_outage_moves_the_progress_of_an_hour(capfd):
    grid = ring()
    for settings in ({}, {"pf_options": pz.PowerFlowOptions()}):
        pz.run_contingencies(grid, pz.ContingencyAnalysisOptions(**settings), n_threads=1)
        assert re.findall(r"(\d+)%", capfd.readouterr().out) == ["25", "50", "75", "100"]


def test_an_area_that_only_an_hvdc_line_still_feeds_has_its_own_angles():
    """Beside converters, which the power flow solves together with the line."""
    grid = pz.MultiCircuit(nt=1)
    names = ("source", "town", "port", "cable", "cable end")
    buses = [pz.Bus(nt=1, name=name, is_slack=name == "source", is_dc="cable" in name) for name in names]
    for bus in buses:
        grid.add_bus(bus)
    for f, t in ((0, 1), (0, 2)):
        grid.add_line(pz.Line(nt=1, name=f"{f}{t}", bus_from=buses[f], bus_to=buses[t], r=0.01, x=0.2))
    grid.add_dc_line(pz.DcLine(nt=1, bus_from=buses[3], bus_to=buses[4], r=0.02))
    control = pz.ConverterControlType
    for f, t, mode, value in ((3, 0, control.Vm_dc, 1.0), (4, 1, control.P_ac, -6.0)):
        ends = {"bus_from": buses[f], "bus_to": buses[t]}
        grid.add_vsc(pz.Vsc(**ends, control1=mode, control1_val=value, control2=control.Q_ac, control2_val=0.0))
    free = pz.HvdcControlType.type_0_free
    grid.add_hvdc_line(pz.HvdcLine(bus_from=buses[1], bus_to=buses[2], rate=50.0, control_mode=free, angle_droop=2.0))
    for bus, power in ((0, 0.0), (2, 5.0)):
        grid.add_generator(pz.Generator(nt=1, bus=buses[bus], P=power))
    for bus in (1, 2):
        grid.add_load(pz.Load(nt=1, bus=buses[bus], P=30.0))
    fail(grid, grid.lines[1])
    power_flow = pz.PowerFlowOptions()
    results = pz.run_contingencies_at(grid, pz.ContingencyAnalysisOptions(power_flow))
    grid.lines[1].active.fill(False)
    np.testing.assert_allclose(results.Sf[0], pz.multi_island_pf(grid, power_flow).Sf[0], atol=1e-5)


def test_taps_that_are_left_say_how_much_a_load_takes():
    grid = ring()
    source, town, _ = grid.buses
    for HV in (10.3, 10.0):
        grid.add_transformer(pz.Transformer2W(nt=1, bus_from=source, bus_to=town, HV=HV, LV=10.0, x=0.1))
        fail(grid, grid.transformers[-1])
    for line in grid.lines:
        line.active.fill(False)
    grid.add_load(pz.Load(nt=1, bus=town, G=30.0))
    results = pz.run_contingencies_at(grid, pz.ContingencyAnalysisOptions())
    for outage, transformer in zip(results.Sf[-2:], grid.transformers):
        transformer.active.fill(False)
        expected = pz.multi_island_pf(grid, pz.PowerFlowOptions(solver_type=pz.SolverType.DC)).Sf[0]
        transformer.active.fill(True)
        np.testing.assert_allclose(outage, expected, atol=1e-9)


@pytest.mark.parametrize("method", (pz.ContingencyMethod.PTDF, pz.ContingencyMethod.PowerFlow))
def test_a_transformer_fails_with_all_its_windings(method):
    grid = ring()
    transformer = pz.TransformerNW(buses=list(grid.buses))
    for winding in transformer.windings:
        winding.X = 0.05
    grid.add_transformer_nw(transformer)
    fail(grid, transformer)
    solver = pz.SolverType.DC if method == pz.ContingencyMethod.PTDF else pz.SolverType.NR
    power_flow = pz.PowerFlowOptions(solver_type=solver)
    options = pz.ContingencyAnalysisOptions(contingency_method=method, pf_options=power_flow)
    outage = pz.run_contingencies_at(grid, options).Sf[-1]
    assert np.all(abs(pz.multi_island_pf(grid, power_flow).Sf[0, 3:5]) > 1)
    transformer.active = False
    np.testing.assert_allclose(outage, pz.multi_island_pf(grid, power_flow).Sf[0], atol=1e-5)


def test_a_power_that_is_no_number_is_no_solution():
    grid = ring()
    grid.contingencies[-1].prop = pz.ContingencyOperationTypes.PowerPercentage
    grid.contingencies[-1].value = float("nan")
    for method in (pz.ContingencyMethod.PTDF, pz.ContingencyMethod.PowerFlow):
        results = pz.run_contingencies_at(grid, pz.ContingencyAnalysisOptions(contingency_method=method))
        assert [entry.device for entry in results.logger.entries if "no solution" in entry.msg] == ["demand@t=0"]


def test_a_branch_ends_in_the_area_of_its_own_bus_where_a_closed_switch_joins_it_to_another():
    grid = ring()
    for bus, name in zip(list(grid.buses)[:2], ("north", "south")):
        bus.area = pz.Area(name=name)
        grid.add_area(bus.area)
    border = pz.Bus(nt=1, name="border", area=grid.buses[1].area)
    grid.add_bus(border)
    grid.add_switch(pz.Switch(nt=1, bus_from=grid.buses[0], bus_to=border, rate=1000.0))
    grid.lines[0].bus_from = border
    rows = pz.run_contingencies(grid, linear(detailed_massive_report=True)).report.entries
    assert {(row.area_from, row.area_to) for row in rows if row.base_name == "01"} == {("south", "south")}


def test_scripts_make_rows_as_they_always_did():
    """Whatever columns come later: these 20 are given by their place, and suffice."""
    given = [3, 0.5, 1, 2, "north", "south", "line", "outage", 100.0, 110.0, 120.0, 50 + 1j, 115 + 0j, 100 + 0j]
    given += [0.5, 1.15, 1.0, "Overload not acceptable", "SRAP applicable", 15.0]
    names = """time_index t_prob mon_idx con_group_idx area_from area_to base_name contingency_name base_rating
        contingency_rating srap_rating base_flow post_contingency_flow post_srap_flow base_loading
        post_contingency_loading post_srap_loading msg_ov msg_srap srap_power""".split()
    report = pz.ContingencyResultsReport()
    report.add(*given)
    for row in (pz.ContingencyTableEntry(*given), pz.ContingencyTableEntry(**dict(zip(names, given))), *report.entries):
        assert [getattr(row, name) for name in names] == given and not row.solved_by_srap
    assert pz.ContingencyTableEntry(*given, True).solved_by_srap
    with pytest.raises(TypeError):
        pz.ContingencyTableEntry(*given[:-1])


def test_a_script_judges_outages_as_the_study_does():
    """The village feeds in 80 MW. Without a line at either side, it has to send less over the other."""
    grid = ring()
    grid.add_generator(pz.Generator(nt=1, bus=grid.buses[2], P=80.0))
    areas = [pz.Area(name="north"), pz.Area(name="south")]
    for area in areas:
        grid.add_area(area)
    for bus, i in zip(grid.buses, (0, 1, 1)):
        bus.area = areas[i]
    for line in grid.lines:
        line.protection_rating_factor.fill(2.0)
    grid.contingency_groups = grid.contingency_groups[:3]
    study = pz.run_contingencies_at(grid, linear(detailed_massive_report=True, use_srap=True, srap_top_n=1))

    nc = pz.compile(grid)
    branches, buses = nc.passive_branch_data, nc.bus_data
    lin = pz.LinearAnalysis(nc)
    contingencies = pz.LinearMultiContingencies(grid, grid.contingency_groups)
    contingencies.compute(lin, 0.0, 0.0)
    base = lin.get_flows(nc.get_power_injections().real)
    report = pz.ContingencyResultsReport()
    for i, (group, factors) in enumerate(zip(grid.contingency_groups, contingencies.multi_contingencies)):
        flows = factors.get_contingency_flows(base)
        report.analyze(
            t=0,
            t_prob=1.0,
            mon_idx=np.arange(3, dtype=np.uint64),
            nc=nc,
            base_flow=base,
            base_loading=base / branches.rates,
            contingency_flows=flows,
            contingency_loadings=flows / branches.rates,
            contingency_idx=i,
            contingency_group=group,
            contingency_dead_band=0.0,
            F=branches.F,
            T=branches.T,
            bus_area_indices=buses.areas.astype(np.uint64),
            area_names=["north", "south"],
            detailed_massive_report=True,
            top_n=1,
            using_srap=True,
            srap_ratings=branches.protection_rates,
            srap_dead_band=10.0,
            srap_max_power=1400.0,
            srap_rever_to_nominal_rating=False,
            multi_contingency=factors,
            PTDF=lin.PTDF,
            available_power=buses.srap_available_power,
            srap_used_power=np.zeros((3, 3)),
        )
    assert report.to_string(6) == study.report.to_string(6)
    assert {row.solved_by_srap for row in report.entries} == {True, False}


def test_options_hold_their_own_settings():
    power_flow = pz.PowerFlowOptions(max_iter=7)
    options = pz.ContingencyAnalysisOptions(power_flow, srap_max_power=100)
    power_flow.max_iter = 8
    assert options.pf_options.max_iter == 7 and options.srap_max_power == 100.0
    options.pf_options.max_iter = 9
    assert options.pf_options.max_iter == 9
    assert pz.ContingencyAnalysisOptions().pf_options.solver_type == pz.SolverType.DC
    for method in (pz.ContingencyMethod.HELM, pz.ContingencyMethod.OptimalPowerFlow):
        options.contingency_method = method
        with pytest.raises(RuntimeError, match="not implemented"):
            pz.run_contingencies(ring(), options)
    with pytest.raises(TypeError):
        pz.ContingencyAnalysisOptions(srap_top_n=2.0)


def test_sensitivities_are_arrays():
    grid = ring()
    lin = pz.LinearAnalysis(pz.compile(grid))
    np.testing.assert_allclose(lin.PTDF[0], [0, -2 / 3, -1 / 3], atol=1e-12)
    np.testing.assert_allclose(lin.LODF, -1, atol=1e-12)
    np.testing.assert_allclose(lin.get_flows([0, -50, 0])[0], 100 / 3)
    contingencies = pz.LinearMultiContingencies(grid, grid.contingency_groups)
    contingencies.compute(lin, 0.0, 0.0)
    first = contingencies.multi_contingencies[0]
    contingencies.compute(lin, 0.5, 0.5)
    np.testing.assert_allclose(first.get_contingency_flows([30.0, 0.0, 0.0]), [0, -30, -30], atol=1e-9)
    assert first.mlodf_factors.shape == (3, 1)
    with pytest.raises(IndexError):
        first.get_contingency_flows([])


def test_results_can_be_filled_by_a_script():
    results = pz.ContingencyAnalysisResults(3, 2, 9, 9, 9, 9, 9, np.zeros(5), None)
    results.setContingency([1.0, 2.0], [0.1, 0.2], 0)
    results.setContingency([1.0, 3.0], [0.1, 0.3], 0)
    assert results.overload_count[0].tolist() == [1, 2]
    assert results.max_flows[0].tolist() == [1, 3]
    with pytest.raises(IndexError):
        results.setContingency([1.0], [1.0], 5)
    snapshot = pz.ContingencySnapshotResults(3, 2, 0, 0, 4)
    snapshot.set_contingency([1.5, -2.0], [1.0, 1.0], 0)
    assert snapshot.St[0].tolist() == [-1.5, 2.0]
    with pytest.raises(ValueError):
        snapshot.set_contingency([1.5], [1.0], 0)


METHODS = pytest.mark.parametrize("method", [pz.ContingencyMethod.PTDF, pz.ContingencyMethod.PowerFlow])


def radial(*demands, x=(0.1, 0.1), nt=1):
    """A source, a town behind it and a village behind the town, with lines of 50 MW."""
    grid = pz.MultiCircuit(nt=nt)
    buses = [pz.Bus(nt=nt, name=name, is_slack=name == "source") for name in ("source", "town", "village")]
    for bus in buses:
        grid.add_bus(bus)
    grid.add_generator(pz.Generator(nt=nt, bus=buses[0]))
    for f, t in ((0, 1), (1, 2)):
        grid.add_line(pz.Line(nt=nt, name=f"{f}{t}", bus_from=buses[f], bus_to=buses[t], x=x[f], rate=50.0))
        load = pz.Load(nt=nt, name=f"load {t}", bus=buses[t])
        load.P.init_dense([float(power) for power in np.broadcast_to(demands[f], nt)])
        grid.add_load(load)
    return grid


def warnings_about(what, results):
    return [(entry.device, entry.value) for entry in results.logger.entries if what in entry.msg]


@METHODS
def test_the_intact_grid_is_judged_once_whatever_becomes_of_the_outages(method):
    grid = radial(100, 0, nt=2)
    options = pz.ContingencyAnalysisOptions(contingency_method=method, detailed_massive_report=True)
    for device in (None, grid.buses[0], grid.lines[1]):
        if device:
            fail(grid, device)
        rows = pz.run_contingencies(grid, options).report.entries
        base = [(row.time_index, row.base_name) for row in rows if row.contingency_name == "Base"]
        assert base == [(0, "01"), (1, "01")]


def test_outages_are_judged_by_themselves_where_the_intact_grid_has_no_solution():
    """The village wants 400 MW over a line that can't carry more than 200. The grid has no solution until it trips."""
    grid = radial(100, 400, x=(0.1, 0.5))
    fail(grid, grid.loads[1])
    options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), detailed_massive_report=True)
    results = pz.run_contingencies(grid, options)
    assert ("The intact grid has no solution", "t=0") in [(entry.msg, entry.device) for entry in results.logger.entries]
    intact, outage = results.report.entries
    assert (intact.contingency_name, intact.msg_ov, intact.base_flow) == ("Base", "Error", 0)
    assert (outage.contingency_name, outage.base_name) == ("load 2", "01")
    assert outage.post_contingency_loading == pytest.approx(2, rel=0.05)


@METHODS
def test_the_log_names_contingencies_that_change_nothing(method):
    """Half a line means nothing, half a power does. Who leaves a group out on purpose need not be told."""
    grid = radial(20, 10)
    grid.add_current_injection(pz.CurrentInjection(nt=1, bus=grid.buses[0], Ir=5))
    for device in (grid.lines[0], grid.buses[1], grid.current_injections[0], grid.loads[0]):
        fail(grid, device)
        grid.contingencies[-1].prop = pz.ContingencyOperationTypes.PowerPercentage
        grid.contingencies[-1].value = 50.0
    fail(grid, grid.lines[1]).active = False
    results = pz.run_contingencies_at(grid, pz.ContingencyAnalysisOptions(contingency_method=method))
    np.testing.assert_allclose(results.Sf.real, [[30, 10], [30, 10], [30, 10], [20, 10]])
    named = [device for device, _ in warnings_about("changes nothing", results)]
    assert named == [device.get_idtag() for device in (grid.lines[0], grid.buses[1], grid.current_injections[0])]
    assert not warnings_about("is not studied", results)
    grid.contingency_groups = grid.contingency_groups[:4]
    results = pz.run_contingencies_at(grid, pz.ContingencyAnalysisOptions(contingency_method=method))
    assert warnings_about("is not studied", results) == [(grid.lines[1].get_idtag(), "")]


@METHODS
def test_a_load_without_power_at_the_first_step_loses_its_share_at_the_next(method):
    """It draws a constant current beside it, at all hours."""
    grid = radial((0, 20), 10, nt=2)
    grid.loads[0].Ir.fill(5)
    fail(grid, grid.loads[0])
    grid.contingencies[-1].prop = pz.ContingencyOperationTypes.PowerPercentage
    grid.contingencies[-1].value = 50.0
    results = pz.run_contingencies(grid, pz.ContingencyAnalysisOptions(contingency_method=method))
    np.testing.assert_allclose(results.max_flows.real, [[15, 10], [25, 10]])
    assert not warnings_about("changes nothing", results)


@METHODS
@pytest.mark.parametrize("solver", [pz.SolverType.DC, pz.SolverType.NR])
def test_the_log_names_outages_that_cut_off_loads(method, solver):
    """With the step at which they are most. A load that trips by itself is not cut off, nor one that was dark before."""
    grid = radial((20, 20, 20), (5, 9, 7), nt=3)
    hut = pz.Bus(nt=3, name="hut")
    grid.add_bus(hut)
    grid.add_load(pz.Load(nt=3, name="of the hut", bus=hut, P=6))
    for device in (grid.lines[0], grid.lines[1], grid.loads[1], grid.buses[2]):
        fail(grid, device)
    fail(grid, grid.lines[1], grid.loads[1])
    fail(grid, grid.lines[1], grid.loads[2])
    options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(solver_type=solver), contingency_method=method)
    expected = [("01@t=1", "29 MW"), ("12@t=1", "9 MW"), ("village@t=1", "9 MW"), ("12 and of the hut@t=1", "9 MW")]
    for n_threads in (1, 4):
        assert warnings_about("cuts off", pz.run_contingencies(grid, options, n_threads=n_threads)) == expected
    at = pz.run_contingencies_at(grid, options, t_idx=2)
    assert [value for _, value in warnings_about("cuts off", at)] == ["27 MW", "7 MW", "7 MW", "7 MW"]


@pytest.mark.parametrize("solver", [pz.SolverType.DC, pz.SolverType.NR])
def test_the_log_names_a_wind_park_that_becomes_the_slack(solver):
    """Cut off without any load, it takes what the others feed in. A single one stands still."""
    grid = pz.MultiCircuit()
    for name in ("country", "hub", "north", "south", "alone"):
        grid.add_bus(pz.Bus(name=name, is_slack=name == "country"))
    country, hub, *sites = grid.buses
    for start, end in ((country, hub), (hub, sites[0]), (hub, sites[1]), (country, sites[2])):
        grid.add_line(pz.Line(nt=1, name=end.get_name(), bus_from=start, bus_to=end, r=0.001, x=0.01))
    grid.add_generator(pz.Generator(nt=1, bus=country, name="feed", Pmin=0.0, Pmax=999.0))  # that takes power back
    for site, P in zip(sites, (120.0, 110.0, 50.0)):
        grid.add_generator(pz.Generator(nt=1, bus=site, name=site.get_name(), P=P, Pmin=10.0, Pmax=125.0))
    for line in grid.lines:
        fail(grid, line)
    options = pz.PowerFlowOptions(solver_type=solver)

    def named(results):
        entries = [entry for entry in results.logger.entries if "distributed_slack shares" in entry.msg]
        return [(entry.device, entry.device_property, round(float(entry.value.split()[0]), -1)) for entry in entries]

    assert named(pz.run_contingencies(grid, pz.ContingencyAnalysisOptions(options))) == [("hub@t=0", "", 110)]
    assert named(pz.multi_island_pf(grid, options)) == []
    for line in grid.lines[0], grid.lines[3]:
        line.active.fill(False)
    assert named(pz.multi_island_pf(grid, options)) == [("north@t=0", "", -110)]


@METHODS
@pytest.mark.parametrize("solver", [pz.SolverType.DC, pz.SolverType.NR])
def test_the_log_names_outages_that_the_slack_bus_makes_up_for(method, solver):
    """The harbour feeds 60 of 100 MW, and has 10 more. Its bus goes on feeding in without it, or beyond that."""
    grid = pz.MultiCircuit()
    for name in ("harbour", "town", "mine"):
        grid.add_bus(pz.Bus(name=name, is_slack=name == "harbour"))
    harbour, town, mine = grid.buses
    for name, ends in {"coast": (harbour, town), "valley": (town, mine)}.items():
        grid.add_line(pz.Line(nt=1, name=name, bus_from=ends[0], bus_to=ends[1], x=0.1))
    grid.add_generator(pz.Generator(nt=1, name="plant", bus=harbour, P=60, Pmax=70))
    grid.add_generator(pz.Generator(nt=1, name="pit", bus=mine, P=40, Pmax=50))
    grid.add_load(pz.Load(nt=1, name="demand", bus=town, P=100))
    for device in (*grid.generators, grid.lines[1], *grid.loads):
        fail(grid, device)

    def named(**settings):
        options = pz.PowerFlowOptions(solver_type=solver, **settings)
        results = pz.run_contingencies(grid, pz.ContingencyAnalysisOptions(options, contingency_method=method))
        return warnings_about("slack bus delivers", results)

    assert named() == [("plant@t=0", "60 MW"), ("pit@t=0", "30 MW"), ("valley@t=0", "30 MW")]
    assert not named(distributed_slack=True)
    grid.generators[0].active.fill(False)  # its bus stands for another grid then, as each power flow tells
    assert not named()
    told = pz.multi_island_pf(grid, pz.PowerFlowOptions(solver_type=solver)).logger.entries
    assert [entry.device for entry in told if "without a unit" in entry.msg] == ["harbour"]


def test_the_log_tells_who_wanted_to_close_a_line():
    grid = ring()
    grid.contingencies[0].value = grid.contingencies[1].value = 1.0
    grid.lines[1].active.fill(False)
    results = pz.run_contingencies(grid, linear())
    assert warnings_about("closes nothing", results) == [(grid.lines[1].get_idtag(), "")]
