import zipfile

import numpy as np
import pytest

import pyzelk as pz

HOUR = 3600.0


def island(demand):
    """A cheap unit of 50 MW and a dear one feed a load, hour by hour."""
    nt = len(demand)
    grid = pz.MultiCircuit(nt=nt)
    bus = pz.Bus(nt=nt, name="town", is_slack=True)
    grid.add_bus(bus)
    for name, Pmax, Cost in (("cheap", 50.0, 10.0), ("dear", 100.0, 30.0)):
        grid.add_generator(pz.Generator(nt=nt, name=name, bus=bus, Pmax=Pmax, Cost=Cost, ramp_up=5.0))
    load = pz.Load(nt=nt, bus=bus)
    load.P.init_dense(list(demand))
    grid.add_load(load)
    return grid


def test_hours_are_dispatched_by_cost():
    grid = island([40.0, 80.0, 60.0])
    log = pz.Logger()
    results = pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(), logger_=log)
    np.testing.assert_allclose(results.generator_power, [[40, 0], [50, 30], [50, 10]], atol=1e-6)
    np.testing.assert_allclose(results.bus_shadow_prices[:, 0], [10, 30, 30])
    assert results.converged.tolist() == [1, 1, 1]
    assert results.study_results_type == pz.StudyResultsType.OptimalPowerFlowTimeSeries
    assert not log.entries and results.logger.entries

    one = pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(), time_indices=[1])
    np.testing.assert_allclose(one.generator_power, [[0, 0], [50, 30], [0, 0]], atol=1e-6)


@pytest.mark.parametrize("hours", [[0, 1], [0, 1, 1]])
def test_a_unit_starts_once_however_often_its_hour_is_named(hours):
    grid = island([40.0, 80.0])
    grid.generators[1].Cost0.fill(5.0)  # it stands still where it isn't needed
    options = pz.OptimalPowerFlowOptions(dispatch_mode=pz.OpfDispatchMode.UnitCommitment)
    results = pz.optimal_power_flow(grid, options, time_indices=hours)
    assert results.generator_starting_up[:, 1].tolist() == [0, 1]


def test_hours_planned_one_after_the_other_show_how_far_they_are(capfd):
    grid = island([40.0] * 10)
    grid.add_battery(pz.Battery(nt=10, bus=grid.buses[0], Pmin=-10.0, Pmax=10.0, Enom=40.0))
    pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(time_grouping=pz.TimeGrouping.Hourly), n_threads=1)
    assert " 10%" in capfd.readouterr().out


def test_a_secure_dispatch_tells_that_there_are_no_contingencies():
    results = pz.optimal_power_flow(island([40.0]), pz.OptimalPowerFlowOptions(consider_contingencies=True))
    assert any("no contingencies" in entry.msg for entry in results.logger.entries)


def empty_results(nt=3):
    """Of 1 bus, 2 branches, 3 generators, and so on."""
    return pz.OptimalPowerFlowResults(*range(1, 15), time_array=np.arange(nt) * HOUR)


def test_results_can_be_written_as_a_whole_and_by_rows():
    results = empty_results()
    arrays = [name for name, value in vars(type(results)).items() if isinstance(value, property)]
    assert len(arrays) == 54
    shapes = {name: np.shape(getattr(results, name)) for name in arrays}
    assert shapes["Sf"] == (3, 2) and shapes["load_power"] == (3, 6) and shapes["power_by_technology"] == (3, 14)
    assert shapes["nodal_capacity"] == (3, 0) and shapes["converged"] == (3,)
    for name, shape in shapes.items():
        if len(shape) < 2 or name == "nodal_capacity":
            continue
        set_row = getattr(results, f"set_{name.lower()}_row")
        row = np.arange(1, shape[1] + 1) * (1 + 2j if getattr(results, name).dtype == complex else 1)
        set_row(t=1, row=row)
        with pytest.raises(RuntimeError, match=f"1x{shape[1]} and 1x{shape[1] + 1}"):
            set_row(2, np.ones(shape[1] + 1))
        with pytest.raises(IndexError, match=r"Mat::row\(\): index out of bounds"):
            set_row(3, row)
        np.testing.assert_array_equal(getattr(results, name), [0 * row, row, 0 * row])
        setattr(results, name, np.array([row, 2 * row]))
        np.testing.assert_array_equal(getattr(results, name), [row, 2 * row])


def test_the_width_of_the_nodal_capacity_follows_its_rows():
    results = empty_results()
    results.set_nodal_capacity_row(0, [1, 2, 3])
    with pytest.raises(IndexError):
        results.set_nodal_capacity_row(3, [1])
    np.testing.assert_array_equal(results.nodal_capacity, [[1, 2, 3], [0, 0, 0], [0, 0, 0]])
    results.set_nodal_capacity_row(1, [4, 5])
    np.testing.assert_array_equal(results.nodal_capacity, [[0, 0], [4, 5], [0, 0]])


def test_values_of_the_whole_grid_are_written_by_step():
    results = empty_results()
    results.set_system_energy_cost_row(t=2, val=7.5)
    with pytest.raises(IndexError, match=r"Mat::operator\(\): index out of bounds"):
        results.set_system_energy_cost_row(3, 1.0)
    assert results.system_energy_cost.tolist() == [0, 0, 7.5]
    results.contingency_flows_list = [[1.0], [2.0, 3.0]]
    assert [flows.tolist() for flows in results.contingency_flows_list] == [[1], [2, 3]]


def test_every_setting_is_an_argument_and_a_property():
    options = pz.OptimalPowerFlowOptions()
    group = pz.ContingencyGroup(name="north")
    given = {
        "dispatch_mode": pz.OpfDispatchMode.UnitCommitment,
        "contingency_groups_used": [group],
        "inter_aggregation_info": pz.InterAggregationInfo(up_buses={1}, down_buses={0, 2}),
        "capacity_nodes_idx_in": np.array([2, 0]),
        "acopf_v0": np.array([1, 1j, 0.5]),
        "verbose": 2,
        "quadratic_costs": True,
    }
    assert (options.ips_tolerance, options.ips_iterations, options.lodf_threshold) == (1e-4, 100, 0.01)
    built = pz.OptimalPowerFlowOptions(**given)
    for name, value in given.items():
        default = getattr(options, name)
        setattr(options, name, value)
        for holder in (options, built):
            if name == "inter_aggregation_info":
                assert getattr(holder, name).down_buses == {0, 2}
            else:
                np.testing.assert_array_equal(getattr(holder, name), value)
        setattr(options, name, default)
        assert getattr(options, name) == default


def test_steps_and_buses_that_do_not_exist_are_refused():
    grid = island([40.0])
    with pytest.raises(IndexError):
        pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(), time_indices=[1])
    capacity = pz.OptimalPowerFlowOptions(dispatch_mode=pz.OpfDispatchMode.NodalCapacity, capacity_nodes_idx_in=[10**6])
    with pytest.raises(IndexError):
        pz.optimal_power_flow(grid, capacity)


def test_a_gap_in_a_series_is_named():
    grid = island([40.0, 80.0, 60.0])
    grid.generators[1].cost.set(2, float("nan"))
    for grouping in (pz.TimeGrouping.NoGrouping, pz.TimeGrouping.Hourly):
        with pytest.raises(ValueError) as error:
            pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(time_grouping=grouping))
        assert error.value.__notes__ == ["'dear' has no number as its cost_1 at time step 2"]
    grid.add_area(pz.Area(spinning_reserve_requirement=float("nan")))
    with pytest.raises(ValueError, match=r"areas\[0\] has no number as its spinning_reserve_requirement at time step 0"):
        pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions(area_spinning_reserve=True))


def test_a_step_is_printed_and_results_go_to_a_file(tmp_path, capfd):
    grid = island([40.0, 80.0])
    results = pz.optimal_power_flow(grid, pz.OptimalPowerFlowOptions())
    lines = results.get_generators_table(t_idx=1).splitlines()
    assert lines[0].startswith("Generator     P (MW)") and lines[2].split()[:2] == ["1", "30.000000"]
    capfd.readouterr()
    results.print(1)
    assert results.get_generators_table(1) in capfd.readouterr().out
    results.export_csv_zip(str(tmp_path / "results.zip"), grid)
    with zipfile.ZipFile(tmp_path / "results.zip") as archive:
        rows = archive.read("results/converged.csv").decode().split()
    assert rows == ["time,converged", "0,1", "3600,1"]


def test_an_operation_has_voltages_and_losses():
    grid = island([40.0, 80.0])
    town = grid.buses[0]
    village = pz.Bus(nt=2, name="village")
    grid.add_bus(village)
    grid.add_line(pz.Line(nt=2, bus_from=town, bus_to=village, r=0.02, x=0.1))
    grid.add_load(pz.Load(nt=2, bus=village, P=10.0, Q=5.0))
    log = pz.Logger()
    results = pz.nonlinear_optimal_power_flow(grid, pz.OptimalPowerFlowOptions(ips_tolerance=1e-8), t_idx=1, logger_=log)
    assert results.converged.tolist() == [1] and not log.entries
    assert results.generator_power[0, 0] == pytest.approx(50)
    assert results.generator_power[0].sum() == pytest.approx(90 + results.losses[0, 0])
    assert abs(results.voltage[0, 1]) < abs(results.voltage[0, 0]) <= 1.1 + 1e-6
    with pytest.raises(IndexError):
        pz.nonlinear_optimal_power_flow(grid, pz.OptimalPowerFlowOptions(), t_idx=2)
