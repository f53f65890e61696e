import pytest

import pyzelk as pz

CASE = """mpc.baseMVA = 100;
mpc.bus = [1 3 0 0 0 0 1 1 0 230 1 1.1 0.9; 2 1 90 30 0 0 1 1 0 230 1 1.1 0.9];
mpc.bus_name = {'Zürich'; 'Bern'};
mpc.gen = [1 90 0 99 -99 1 100 1 200 0];
mpc.branch = [1 2 0.01 0.1 0 250 250 250 0 0 1 -360 360];
"""

RAW = """0, 100.0, 33, 0, 0, 60.0


1,'Zürich',230.0,3
2,'Bern',230.0,1
0 / END OF BUS DATA, BEGIN BRANCH DATA
1,2,'1',0.01,0.1,0.0,250,0,0,0,0,0,0,1
0 / END OF BRANCH DATA
Q
"""


@pytest.mark.parametrize("encoding", ["utf-8", "latin-1"])
@pytest.mark.parametrize("name, text", [("Case.M", CASE), ("case.matpower", CASE), ("m.RAW", RAW)])
def test_a_file_becomes_a_grid(tmp_path, name, text, encoding):
    file = tmp_path / name
    file.write_text(text, encoding=encoding)
    logger = pz.Logger()
    grid = pz.read_file(str(file), logger)
    assert str(grid) == name
    assert [bus.get_name() for bus in grid.buses] == ["Zürich", "Bern"]
    assert grid.lines[0].bus_to.get_name() == "Bern"
    assert not [entry for entry in logger.entries if entry.severity != pz.LogSeverity.Information]


@pytest.mark.parametrize(
    "name, message",
    [
        ("missing.m", "Unable to open MATPOWER file"),
        ("folder.m", "Unable to open MATPOWER file"),
        ("grid.zip", "Unrecognized file format :( ->grid.zip"),
        ("", "Unrecognized file format :( ->"),
    ],
)
def test_without_a_grid_the_logger_tells_why(tmp_path, monkeypatch, name, message):
    monkeypatch.chdir(tmp_path)
    (tmp_path / "folder.m").mkdir()
    logger = pz.Logger()
    assert pz.read_file(name, logger) is None
    assert [entry.msg for entry in logger.entries] == [message]


def test_a_missing_raw_file_is_no_grid(capfd):
    logger = pz.Logger()
    assert pz.read_file("missing.raw", logger) is None
    assert not logger.entries
    assert capfd.readouterr().err == "File not found! missing.raw\n"


def test_a_line_to_nowhere_ends_the_import_and_is_named(tmp_path):
    file = tmp_path / "case.raw"
    file.write_text(RAW.replace("1,2,'1'", "1,7,'1'"))
    logger = pz.Logger()
    with pytest.raises(IndexError, match="map::at") as error:
        pz.read_file(file_name=str(file), logger=logger)
    assert error.value.__notes__ == ["branch 1-7-1 names bus 7, which the file doesn't have"]
    assert (logger.entries[-1].device, logger.entries[-1].value) == ("1_7_1", "7")


def test_an_exception_carries_the_rest_as_a_note(tmp_path):
    file = tmp_path / "case.m"
    file.write_text("mpc.baseMVA = Zürich;", encoding="latin-1")
    with pytest.raises(ValueError) as error:
        pz.read_file(str(file))
    assert str(error.value) == "stod"
    assert error.value.__notes__ == ["mpc.baseMVA is no number: Zürich"]
