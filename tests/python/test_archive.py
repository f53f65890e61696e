import json
import os
import random
import resource
import zipfile

import numpy as np
import pytest
import write_town

import pyzelk as pz


@pytest.fixture
def read(tmp_path):
    def read(documents, logger=None, verbose=0):
        file = tmp_path / "grid.tarnwick"
        write_town.write(file, {"circuit": {}, "time": {}} | documents)
        return pz.read_file(str(file), logger or pz.Logger(), verbose)

    return read


def test_the_example_grids_are_what_their_program_writes():
    year = write_town.over_the_year(write_town.documents())
    for file, documents in ((write_town.FILE, write_town.documents()), (write_town.YEAR, year)):
        with zipfile.ZipFile(file) as archive:
            for name, document in documents.items():
                assert json.loads(archive.read(f"model_data/{name}.model")) == document


def test_the_example_grid_lives_through_its_day():
    logger = pz.Logger()
    grid = pz.read_file(str(write_town.FILE), logger)
    assert not logger.entries
    results = pz.multi_island_pf(grid)
    assert results.converged
    voltage = abs(results.voltage)
    assert voltage.shape == (24, 12)
    assert 0.95 < voltage.min() < voltage.max() < 1.05
    loading = abs(results.loading)
    hour, branch = np.unravel_index(loading.argmax(), loading.shape)
    assert (hour, grid.lines[branch].get_name()) == (18, "Oakbridge Town - Mill Lane")
    assert 0.9 < loading.max() < 1


def test_numbers_arrive_bit_for_bit(read):
    numbers = [random.uniform(-1, 1) * 10 ** random.randint(-300, 300) for _ in range(10_000)]
    series = {"is_sparse": False, "size": len(numbers), "default": 0, "dense_data": numbers}
    grid = read({"time": {"unix": list(range(len(numbers)))}, "load": [{"P_prof": series}]})
    assert grid.loads[0].P.to_list() == numbers


def test_a_faulty_document_raises_and_leaves_nothing_open(read):
    logger = pz.Logger()
    before = len(os.listdir("/proc/self/fd"))
    for _ in range(50):
        with pytest.raises(RuntimeError, match="Unrecognized GeneratorControlMode U") as error:
            read({"generator": [{"name": "G", "control_mode": "U"}]}, logger)
        assert error.value.__notes__ == ['in model_data/generator.model, device G, key "control_mode"']
    assert len(os.listdir("/proc/self/fd")) == before
    assert (logger.entries[0].device, logger.entries[0].device_class) == ("G", "model_data/generator.model")


def test_an_archive_beyond_the_memory_is_a_memory_error(tmp_path):
    file = tmp_path / "grid.tarnwick"
    write_town.write(file, {"circuit": {}, "time": {}, "bus": [0] * 5_000_000})
    with open("/proc/self/statm") as sizes:
        used = int(sizes.read().split()[0]) * resource.getpagesize()
    limits = resource.getrlimit(resource.RLIMIT_AS)
    resource.setrlimit(resource.RLIMIT_AS, (used + 60_000_000, limits[1]))
    try:
        with pytest.raises(MemoryError):
            pz.read_file(str(file))
    finally:
        resource.setrlimit(resource.RLIMIT_AS, limits)


def test_a_document_beyond_the_machine_is_refused_before_it_is_unpacked(tmp_path):
    file = tmp_path / "grid.tarnwick"
    with zipfile.ZipFile(file, "w") as archive:
        archive.writestr("model_data/bus.model", "[]")
        archive.infolist()[0].file_size = 10**15  # as the archive states it
    with pytest.raises(MemoryError, match=r"This needs 1000000.0 GB of memory"):
        pz.read_file(str(file))


def test_progress_is_shown_on_demand(read, capfd):
    read({"bus": []})
    assert capfd.readouterr().out == ""
    read({"bus": []}, verbose=-1)
    shown = capfd.readouterr().out
    assert "Parsing model_data/bus.model... done!\n" in shown
    assert "100%" in shown
    assert "Contents of" not in shown
    read({"bus": []}, verbose=2)
    assert capfd.readouterr().out.startswith("Contents of")


def test_a_file_that_is_no_archive_is_no_grid(tmp_path, capfd):
    file = tmp_path / "grid.morvane"
    file.write_text("no zip")
    assert pz.read_file(str(file)) is None
    assert pz.read_file("missing.morvane") is None
    assert capfd.readouterr().err == f"Failed to open ZIP file: {file}\nFile not found! missing.morvane\n"
