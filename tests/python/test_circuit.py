import gc
from pathlib import Path

import numpy as np
import pytest

import pyzelk as pz


def ring(nt=1):
    """A slack bus, a load of 50 + j20 MVA and a bus behind a closed switch, in a ring of lines; and a bus by itself."""
    grid = pz.MultiCircuit(nt=nt)
    a, b, c, d, alone = buses = [pz.Bus(nt=nt, name=name, is_slack=name == "a") for name in ("a", "b", "c", "d", "e")]
    for bus in buses:
        grid.add_bus(bus)
    for f, t in (a, b), (b, c), (d, a):
        grid.add_line(pz.Line(nt=nt, bus_from=f, bus_to=t, r=0.01, x=0.1, rate=100.0))
    grid.add_switch(pz.Switch(nt=nt, bus_from=c, bus_to=d))
    grid.add_generator(pz.Generator(nt=nt, bus=a, idtag="feed", P=10.0))
    grid.add_load(pz.Load(nt=nt, bus=b, idtag="town", P=50.0, Q=20.0))
    return grid


@pytest.fixture
def circuit():
    return pz.compile(ring(), pz.Logger())


@pytest.mark.parametrize(
    "record, name, dtype, value",
    [
        (pz.BusData(2), "active", np.int32, 1),
        (pz.BusData(2), "angle_max", np.float64, 3.14),
        (pz.BusData(2), "areas", np.int64, 0),
        (pz.BusData(2), "Vbus", np.complex128, 0),
        (pz.BusData(2), "names", list, ""),
        (pz.BusData(2), "is_vm_controlled", list, False),
        (pz.PassiveBranchData(2, 3), "virtual_tap_f", np.float64, 1),
        (pz.PassiveBranchData(2, 3), "monitor_loading", np.int32, 1),
        (pz.PassiveBranchData(2, 3), "conn", list, pz.WindingsConnection.GG),
        (pz.VscData(2, 4), "control2", list, pz.ConverterControlType.P_ac),
        (pz.VscData(2, 4), "F_dcn", np.int64, -1),
        (pz.BatteryData(2, 4), "control_mode", list, pz.GeneratorControlMode.V),
        (pz.BatteryData(2, 4), "soc_0", np.float64, 1),
    ],
)
def test_a_new_record_has_a_first_value_in_every_column(record, name, dtype, value):
    column = getattr(record, name)
    assert list(column) == [value, value]
    assert type(column) is list if dtype is list else column.dtype == dtype


def test_records_share_the_columns_of_their_base():
    assert isinstance(pz.BatteryData(1, 1), pz.GeneratorData)
    assert isinstance(pz.HvdcData(1, 1), pz.BranchParentData)
    branches = pz.PassiveBranchData(2, 3)
    assert branches.original_idx.tolist() == [0, 1] and branches.original_idx.dtype == np.uint64
    assert branches.C_branch_bus_f.shape == (2, 3) and branches.C_branch_bus_f.nnz == 0
    branches.T = [1, 2]
    assert branches.C_branch_bus_t.toarray().tolist() == [[0, 1, 0], [0, 0, 1]]


def test_reading_copies_a_column_and_assigning_replaces_it():
    buses = pz.BusData(2)
    buses.Vmin[0] = 0.9
    assert buses.Vmin.tolist() == [0, 0]
    buses.Vmin = [0.9, 0.95, 1]
    assert buses.Vmin.tolist() == [0.9, 0.95, 1] and buses.nbus == 2
    buses.active = [1.7, 0.2]
    assert buses.active.tolist() == [1, 0]
    with pytest.raises(ValueError):
        buses.bus_types  # not set yet
    buses.bus_types = [pz.BusMode.PQ]
    assert buses.bus_types == [pz.BusMode.PQ]


@pytest.mark.parametrize(
    "name, value, error",
    [
        ("Vmin", None, TypeError),
        ("Vmin", "1.5", TypeError),
        ("Vmin", np.ones((2, 2)), RuntimeError),
        ("names", ["a", 1], TypeError),
        ("names", 5, TypeError),
        ("bus_types", [1, 2], TypeError),
        ("bus_types", [None], TypeError),
        ("nbus", -1, TypeError),
    ],
)
def test_a_column_refuses_values_of_another_kind(name, value, error):
    buses = pz.BusData(2)
    buses.bus_types = [pz.BusMode.PV]
    before = getattr(buses, name)
    with pytest.raises(error):
        setattr(buses, name, value)
    np.testing.assert_array_equal(getattr(buses, name), before)


def test_a_grid_compiles_into_arrays(circuit):
    assert circuit.Sbase == 100 and circuit.t_idx == 0
    assert circuit.bus_data.names == ["a", "b", "c", "d", "e"]
    assert circuit.bus_data.active.tolist() == [1, 1, 1, 0, 1]  # c stands for d
    np.testing.assert_allclose(circuit.get_power_injections(), [10, -50 - 20j, 0, 0, 0])
    np.testing.assert_allclose(circuit.get_power_injections_pu(), [0.1, -0.5 - 0.2j, 0, 0, 0])
    assert [limit[1] for limit in circuit.get_reactive_power_limits()] == [1e20, -1e20]

    matrices = circuit.get_admittance_matrices()
    y = 1 / (0.01 + 0.1j)
    np.testing.assert_allclose(matrices.Ybus.toarray()[:3, :3], [[2 * y, -y, -y], [-y, 2 * y, -y], [-y, -y, 2 * y]])
    incidence = circuit.get_connectivity_matrices()
    np.testing.assert_allclose((incidence.Cf.T @ matrices.Yf + incidence.Ct.T @ matrices.Yt - matrices.Ybus).data, 0)
    np.testing.assert_allclose((circuit.get_series_admittances(incidence).Yseries - matrices.Ybus).data, 0)
    assert circuit.get_fast_decoupled_admittances(None).B1[0, 1] == pytest.approx(-10)

    indices = circuit.get_simulation_indices(None)
    assert indices.vd.tolist() == [0] and indices.no_slack.tolist() == [1, 2, 3, 4]
    indices.update_bus_types([1], [2])
    indices.update_bus_types([1], [2], [3], [4])
    assert [indices.pq.tolist(), indices.pqv.tolist(), indices.p.tolist()] == [[1], [3], [4]]


def test_steps_beyond_the_grid_do_not_compile():
    assert pz.compile(ring(2), t_idx=1).t_idx == 1
    with pytest.raises(IndexError):
        pz.compile(ring(2), t_idx=2)
    with pytest.raises(TypeError):
        pz.compile(ring(), 1)  # a step, where the logger belongs


def test_what_is_logged_without_a_logger_takes_no_memory():
    grid = ring()
    for _ in range(1000):
        grid.add_load(pz.Load(nt=1))  # without a bus, which the log tells

    def resident_megabytes():
        return int(Path("/proc/self/statm").read_text().split()[1]) * 4096 / 2**20

    for _ in range(5):
        pz.compile(grid)
    before = resident_megabytes()
    for _ in range(50):
        pz.compile(grid)
    assert resident_megabytes() - before < 5


def test_a_circuit_falls_apart_into_islands(circuit):
    (island,) = circuit.split_into_islands()
    assert island.bus_data.original_idx.tolist() == [0, 1, 2]
    assert len(circuit.split_into_islands(ignore_single_node_islands=False)) == 2
    part = circuit.get_island([1, 0], pz.Logger())
    assert part.bus_data.names == ["b", "a"] and part.passive_branch_data.F.tolist() == [1]
    for buses, error in ([0, 0], ValueError), ([5], IndexError), (np.array([-1]), IndexError):
        with pytest.raises(error):
            circuit.get_island(buses, pz.Logger())


def test_the_records_of_a_circuit_are_its_own(circuit):
    loads = circuit.load_data
    loads.S = [30]
    assert circuit.get_power_injections()[1] == -30
    del circuit
    gc.collect()
    assert loads.S.tolist() == [30]


def test_a_circuit_is_put_together_from_records():
    assert pz.NumericalCircuit(0, 0, 0, 0, 0, 0, 0, 0, 100.0, 0).get_power_injections().size == 0
    buses, branches = pz.BusData(2), pz.PassiveBranchData(1, 2)
    buses.bus_types = [pz.BusMode.Slack, pz.BusMode.PQ]
    buses.Vbus = [1, 1]
    branches.T, branches.X, branches.rates = [1], [0.1], [100]
    loads = pz.LoadData(1, 2)
    loads.bus_idx, loads.active, loads.S = [1], [1], [50]
    circuit = pz.NumericalCircuit(
        100.0, 0, buses, pz.ActiveBranchData(1, 2), branches, pz.HvdcData(0, 2), pz.VscData(0, 2),
        pz.GeneratorData(0, 2), pz.BatteryData(0, 2), loads, pz.ShuntData(0, 2),
    )  # fmt: skip
    results = pz.multi_island_pf_nc(circuit)
    assert results.converged and results.Sf[0].real == pytest.approx(50, abs=1e-3)


def test_events_find_devices_by_the_idtags_of_the_moment(circuit):
    def off(idtag):
        return [pz.Contingency(device_idtag=idtag, prop=pz.ContingencyOperationTypes.Active, value=0.0)]

    assert circuit.set_contingencies_status(off("town"), False)[1] == 50
    assert circuit.set_contingencies_status(off("town"), True)[1] == -50
    circuit.load_data.idtag = ["village"]
    assert not circuit.set_contingencies_status(off("town"), False).any()
    assert circuit.set_contingencies_status(off("village"), False)[1] == 50
    action = pz.RemedialAction(device_idtag="feed", prop=pz.ContingencyOperationTypes.Active, value=0.0)
    circuit.set_remedial_actions_status([action], False)
    assert circuit.generator_data.active.tolist() == [0]
    with pytest.raises(ValueError):
        circuit.set_contingencies_status([None], False)


@pytest.mark.parametrize(
    "record, name, value",
    [
        ("bus_data", "names", []),
        ("bus_data", "nbus", 3),
        ("bus_data", "is_vm_controlled", [True]),
        ("passive_branch_data", "reducible", []),
        ("passive_branch_data", "T", [1, 2, 10**12, 2]),
        ("generator_data", "control_mode", []),
        ("load_data", "bus_idx", [-2]),
    ],
)
def test_a_circuit_whose_columns_do_not_fit_is_refused(circuit, record, name, value):
    setattr(getattr(circuit, record), name, value)
    for operation in (
        circuit.get_admittance_matrices,
        circuit.process_reducible_branches,
        circuit.split_into_islands,
        lambda: circuit.set_contingencies_status([], False),
        lambda: pz.multi_island_pf_nc(circuit),
    ):
        with pytest.raises((ValueError, IndexError)):
            operation()


def test_linear_matrices_give_their_blocks():
    B = np.arange(9.0).reshape(3, 3)
    matrices = pz.LinearAdmittanceMatrices(B, B)
    assert matrices.get_Bred([2, 0]).toarray().tolist() == [[8, 6], [2, 0]]
    assert matrices.get_Bslack([2, 0], [1]).toarray().tolist() == [[7], [1]]
    with pytest.raises(IndexError):
        matrices.get_Bred([3])
