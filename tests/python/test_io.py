import inspect
import re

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


@pytest.mark.parametrize("encoding", ["utf-8", "utf-8-sig", "latin-1"])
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



# One record of each kind. A plus marks the numbers that no grid has a place for.
MATPOWER_CASE = """mpc.bus = [1 3 20 5 1 2 1 1.01 3 230 +1 1.1 0.9 +7 +7 +7 +7 5.5 6.5
2 1 90 30 3 4 1 1.02 1 110 +1 1.1 0.9 +7 +7 +7 +7 5.5 6.5
3 2 0 0 0 0 1 1 0 110 +1 1.1 0.9 +7 +7 +7 +7 5.5 6.5
4 1 0 0 0 0 1 1 0 320 +1 1.1 0.9 +7 +7 +7 +7 5.5 6.5];
mpc.areas = [1 +5];
mpc.gen = [1 90 10 99 -99 1.02 100 1 200 5 +1 +1 +1 +1 +1 +1 +1 +1 +1 +1 +1];
mpc.gencost = [2 +10 +20 3 0.1 12 7];
mpc.branch = [1 2 0.01 0.1 0.02 250 +260 +270 1.05 3 1 +30 +30 40 +0 +0 10 +7 +7 +7 +7 +0 +0 1.2 0.8 0 +7 +7 +7 +7 -20 20 +7 +7 +7 +7 +7
2 3 0.01 0.1 0.02 250 +260 +270 1 0 1 +30 +30 0 0 0 0 +7 +7 +7 +7 0 0 +0 +0 0 +7 +7 +7 +7 +0 +0 +7 +7 +7 +7 +7
4 3 +0.01 +0.1 +0.02 +250 +260 270 +1 +0 1 +30 +30 0 0 40 0 +7 +7 +7 +7 1.02 0 +0 +0 1 +7 +7 +7 +7 +0 +0 +7 0.1 0.2 0.3 0.4];
mpc.dcbus = [1 +1 5 1.01 320 1.1 0.9 +1; 2 +1 3 1.02 320 1.1 0.9 +1];
mpc.dcconv = [1 2 1 1 -60 -40 +0 +1 +0.1 +0.1 +1 +1.1 +1 +1 +1 +1 +1 110 +1.1 +0.9 1.1 1 1.1 0.9 +2.8 4.3 0.005 +58 +1 +0 +9 +9 +5 +5
2 3 2 2 60 +40 +0 1.01 +0.1 +0.1 +1 +1.1 +1 +1 +1 +1 +1 110 +1.1 +0.9 1.1 1 1.1 0.9 2.8 +4.3 0.005 +58 +1 +0 +9 +9 +5 +5];
mpc.dcbranch = [1 2 0.052 +0.1 +0.1 100 +110 +120 1];"""
RAW_CASE = """0, 100.0, 33, 0, 0, 60.0


1,'ONE',138.0,3,1,+1,+1,1.02,30.0,+1.1,+0.9,1.2,0.8
2,'TWO',13.8,1,1,+1,+1,1.01,1.0
3,'THREE',138.0,2,1,+1,+1,1.01,1.0
0 / END OF BUS DATA, BEGIN LOAD DATA
2,'A',1,+1,+1,10.0,5.0,1.5,2.5,3.0,4.0,+1,+1,+0
0 / END OF LOAD DATA, BEGIN FIXED SHUNT DATA
2,'A',1,5.0,10.0
0 / END OF FIXED SHUNT DATA, BEGIN GENERATOR DATA
3,'A',40.0,+10.0,30.0,-20.0,1.01,1,100.0,+0.1,+0.2,+0.3,+0.4,+1.0,1,+90.0,80.0,5.0,+1,+1.0,+0,+1.0,+0,+1.0,+0,+1.0,3,0.9
0 / END OF GENERATOR DATA, BEGIN BRANCH DATA
1,3,'A',0.01,0.1,0.02,250.0,260.0,270.0,0.001,0.002,0.003,0.004,1,+1,+12.0,+1,+1.0
1,2,'B',0.01,0.1,0.02,250.0,260.0,270.0,0.001,0.002,0.003,0.004,1,+1,+12.0,+1,+1.0
0 / END OF BRANCH DATA, BEGIN TRANSFORMER DATA
1,2,0,'A',1,1,1,0.001,-0.002,+2,'T',1,+1,+1.0
0.01,0.1,+90.0
1.05,138.0,5.0,40.0,50.0,60.0,+1,+2,+1.1,+0.9,+1.2,+0.8,+33,+0,+0.0,+0.0,+0.0
0.98,13.8
1,2,3,'A',3,2,2,50000.0,0.02,+2,'T',1,+1,+1.0
0.01,0.1,90.0,0.02,0.2,80.0,0.03,0.3,70.0,1.0,0.0
1.05,132.0,5.0,40.0,50.0,60.0,+1,+2,+1.1,+0.9,+1.2,+0.8,+33,+0,+0.0,+0.0,+0.0
1.04,13.2,5.0,40.0,50.0,60.0,+1,+2,+1.1,+0.9,+1.2,+0.8,+33,+0,+0.0,+0.0,+0.0
1.03,132.0,5.0,40.0,50.0,60.0,+1,+2,+1.1,+0.9,+1.2,+0.8,+33,+0,+0.0,+0.0,+0.0
0 / END OF TRANSFORMER DATA, BEGIN AREA DATA
1,+1,+5.0,+1.0,'SOUTH'
0 / END OF AREA DATA, BEGIN TWO-TERMINAL DC DATA
'DC',1,5.0,40.0,150.0,+0.0,1.0,+0.1,'I',+0.0,+20,+1.0
1,+2,90.0,10.0,+0.0,+3.0,+138.0,+0.5,+1.0,+1.1,+0.9,+0.01,+0,+0,+0,'A',+0.0
3,+2,80.0,15.0,+0.0,+3.0,+138.0,+0.5,+1.0,+1.1,+0.9,+0.01,+0,+0,+0,'A',+0.0
0 / END OF TWO-TERMINAL DC DATA, BEGIN VSC DC LINE DATA
'VSC',1,0.5,+1,+1.0
1,1,1,150.0,1.01,+10.0,+0.1,+5.0,90.0,+1000.0,+0.5,+50.0,+50.0,+0,+100.0
3,2,1,40.0,1.02,+10.0,+0.1,+5.0,+80.0,+1000.0,+0.5,+50.0,+50.0,+0,+100.0
0 / END OF VSC DC LINE DATA, BEGIN FACTS DEVICE DATA
'F',1,3,3,+10.0,+5.0,+1.01,+99.0,+99.0,+0.9,+1.1,+1.0,+0.0,0.05,+100.0,+1,0.01,0.1,+0
0 / END OF FACTS DEVICE DATA, BEGIN SWITCHED SHUNT DATA
3,2,+0,1,1.05,0.95,1,90.0,'',20.0,2,10.0,1,-5.0
0 / END OF SWITCHED SHUNT DATA
Q"""


def everything(grid):
    """All that a script can read of its devices."""
    kinds = (getattr(grid, name) for name, member in vars(pz.Assets).items() if isinstance(member, property))
    for device in (device for devices in kinds if isinstance(devices, list) for device in devices):
        yield device.get_name()
        for name, _ in inspect.getmembers(type(device), lambda member: isinstance(member, property)):
            value = getattr(device, name)
            value = value.get(0) if type(value).__name__.startswith("Profile") else value
            if isinstance(value, pz.EditableDevice):
                yield value.get_name()
            elif isinstance(value, (bool, int, float)) or hasattr(value, "__members__"):
                yield value


@pytest.mark.parametrize("name, text", [("case.m", MATPOWER_CASE), ("case.raw", RAW_CASE)])
def test_each_number_of_a_file_counts_unless_marked(tmp_path, name, text):
    def read(text):
        (tmp_path / name).write_text(text)
        try:
            return list(everything(pz.read_file(str(tmp_path / name))))
        except (IndexError, ValueError, RuntimeError):
            return []  # it was the number of a bus

    expected = read(text)
    wrong = []
    for record in re.finditer(r"^(?!0 /|0, ).*$", text, flags=re.M):
        for number in re.compile(r"(?<![\w.+])\+?[\d.]+").finditer(text, *record.span()):
            others = (text[: number.start()] + other + text[number.end() :] for other in "012")
            if number[0].startswith("+") == any(read(other) != expected for other in others):
                wrong.append(text[record.start() : number.end()])
    assert wrong == []
