import copy
import gc
import pickle
import subprocess
import sys

import numpy as np
import pytest

import pyzelk as pz


def test_the_module_loads_quickly_and_once():
    # NumPy and SciPy take longer to load than the module: only the first array may ask for them.
    code = """import sys, pyzelk
assert not {'numpy', 'scipy'} & set(sys.modules)
del sys.modules['pyzelk']
import pyzelk as again
assert again is pyzelk and again.get_version() == '0.8.7'"""
    subprocess.run([sys.executable, "-c", code], check=True)


def test_enumerations_are_classes_of_members():
    assert (pz.BusMode.PQ.value, int(pz.BusMode.PQ), pz.BusMode.PQ.name) == (1, 1, "PQ")
    assert pz.BusMode(2) == pz.BusMode.PV and pz.BusMode(0).name == "???"
    assert {int(kind) for kind in pz.DeviceType.__members__.values()} >= set(range(105))
    assert pz.DeviceType.StabilizerDevice.value == 104
    assert pz.SolverType.Linear == pz.SolverType.DC and pz.SolverType.Linear.name == "DC"
    assert len(pz.SolverType.__members__) == 26
    assert {pz.BusMode.PV: "kept"}[pickle.loads(pickle.dumps(pz.BusMode.PV))] == "kept"
    assert copy.deepcopy([pz.BusMode.PV]) == [pz.BusMode.PV]
    assert repr(pz.TapModuleControl.fixed) == "<TapModuleControl.fixed: 0>"
    assert not hasattr(pz, "PQ")


def test_members_equal_only_their_like():
    member = pz.BusMode.PQ
    for other in (1, None, "PQ", pz.ExternalGridMode.PV, pz.BusMode.PV):
        assert member != other and not member == other
    for misuse in (lambda: member < pz.BusMode.PV, lambda: pz.BusMode("PQ"), lambda: pz.BusMode.__int__(5),
                   lambda: int(pz.BusMode.__new__(pz.BusMode))):  # fmt: skip
        with pytest.raises(TypeError):
            misuse()


def test_a_logger_tells_what_happened():
    log = pz.Logger()
    assert not log.has_logs() and log.to_dict() == {}
    log.add_warning("slow", "L1", comment="dropped")
    log.add_warning("slow", "L2", device_class="Line", device_property="r")
    log.add_error("bad", value="1", expected_value="2")
    log.add_divergence("off", "L3", value=1.6, expected_value=1.0, tol=0.5)
    log.add_divergence("off", "L3", value=1.5, expected_value=1.0, tol=0.5)
    log.append("note")

    assert list(log.to_dict()) == ["Divergence", "Error", "Information", "Warning"]
    assert [entry[1:] for entry in log.to_dict()["Warning"]["slow"]] == [("", "", "L1"), ("Line", "r", "L2")]
    assert log.entries[2].toString().endswith(" Error: bad  1 2")
    assert (log.entries[3].value, log.entries[3].expected_value) == ("1.600000", "1.000000")
    log.entries[0].msg = "changed"
    assert log.entries[0].msg == "slow"


def test_errors_name_the_property():
    with pytest.raises(TypeError, match=r"^Vnom\(\): "):
        pz.Bus().Vnom = "20 kV"
    with pytest.raises(TypeError, match=r"fill\(value\)"):
        pz.Load(nt=1).P = 5.0
    with pytest.raises(AttributeError, match="'time_array'"):
        pz.MultiCircuit().time_array = [0.0]


def test_a_log_entry_lists_its_fields():
    entry = pz.LogEntry("T", "M", pz.LogSeverity.Error, "D", "V", "E", "C", "P")
    assert entry.to_list() == ["T", "Error", "M", "C", "P", "D", "V", "E"]
    assert entry.to_list_reduced() == ["T", "C", "P", "D", "V", "E"]
    assert str(entry) == entry.toString() == "T Error: M D V E"
    assert len(pz.LogEntry().time) == 19


def test_results_keep_their_own_time_axis():
    steps = np.array([0.0, 1.0, 2.0])
    clustering = pz.ClusteringResults([0, 2], [0, 2], [0, 1], [0.7, 0.3])
    results = pz.ResultsTemplate("study", steps, pz.StudyResultsType.PowerFlow, clustering)
    steps[0] = 9
    results.time_array[1] = 9
    assert results.time_array.tolist() == [0, 1, 2]
    assert results.clustering_results.time_indices.tolist() == [0, 2]
    assert pz.ResultsTemplate("study", steps, pz.StudyResultsType.PowerFlow).clustering_results is None
    results.tic()
    results.toc()
    assert 0 <= results.elapsed < 1
    with pytest.raises(AttributeError):
        results.name = "other"


class Skips(pz.Battery):
    """Calls the constructor of a class further up."""

    def __init__(self):
        pz.Generator.__init__(self, nt=1)


@pytest.mark.parametrize(
    "misuse, message",
    [
        (lambda: pickle.dumps(pz.Bus(), 0), "cannot pickle"),
        (pz.Bus().__reduce__, "cannot pickle"),
        (pz.Bus.__mro__[-2], "cannot pickle"),
        (Skips, r"super\(\).__init__"),
        (lambda: pz.Transformer2W.get_from_to_nominal_voltages(None), "None"),
        (lambda: pz.TapChanger.tap_position.fget(None), "None"),
        (lambda: pz.Load(nt=1, power=5), "has no argument 'power'"),
        (lambda: pz.read_file("x.m", log=None), "has no argument 'log'"),
        (lambda: pz.Load(P=5), "needs the argument 'nt'"),
    ],
)
def test_calls_that_cannot_be_meant_are_answered(misuse, message):
    with pytest.raises(TypeError, match=message):
        misuse()


def test_options_are_devices_of_their_own_kind():
    options = pz.OptionsTemplate(name="mine")
    assert isinstance(options, pz.EditableDevice)
    assert options.get_device_type() == pz.DeviceType.SimulationOptionsDevice


def test_the_sparse_store_of_a_series_is_seen_in_place():
    store = pz.Profileint(3, 0, True).sparse_array
    gc.collect()
    store.set(1, 7)
    assert store.get(1) == 7 and store.data == {1: 7} and store.to_list() == [0, 7, 0]

    series = pz.Profiledouble(4, 0.0, False)
    assert len(series.sparse_array) == 0
    with pytest.raises(RuntimeError, match="Uninitialized profile!"):
        series.sparse_array.set(9, 1.0)
    with pytest.raises(IndexError):
        series.get(4)
    with pytest.raises(ValueError, match="Index out of bounds"):
        series.set(4, 1.0)
    with pytest.raises(TypeError):
        series.init_dense(arr=[1.0])
    with pytest.raises(TypeError):
        pz.Bus().set_active_val(val=False)
    series.init_sparse(0.0, {7: 5.0})
    assert series.get(7) == 5.0 and series.to_list() == [0.0] * 4


def test_a_series_of_buses_compares_by_identity():
    bus, twin = pz.Bus(name="A", idtag="a"), pz.Bus(name="A", idtag="a")
    series = pz.ProfileBus(3, bus, True)
    series.set(0, twin)
    series.set(1, bus)
    assert series.get(0) is twin and series.sparse_array.data == {0: twin}
    series.fill(None)
    assert series.to_list() == [None] * 3
