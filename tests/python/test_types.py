"""What editors and type checkers know of the module, once it is installed."""

import re
import subprocess
import sys
import venv
from pathlib import Path

import pyzelk as pz

BUILD = Path(pz.__file__).parents[1]
PROJECT = Path(__file__).parents[2]

PROGRAM = """
import numpy as np
import pyzelk as pz

grid = pz.MultiCircuit(nt=24)
load = pz.Load(nt=24, bus=None, P=4.5)
load.P.init_dense(np.ones(24))
grid.add_load(load)
grid.add_load(pz.Bus())
results = pz.multi_island_pf(grid, pz.PowerFlowOptions(control_q=True), time_indices=np.arange(3))
reveal_type(results.voltage)
reveal_type(grid.buses[0].get_name())
results.volts
"""


def mypy(*arguments, **kwargs):
    command = [sys.executable, "-m", "mypy", "--cache-dir", BUILD / "mypy", *arguments]
    return subprocess.run(command, capture_output=True, text=True, **kwargs).stdout


def test_the_types_of_the_module_are_consistent():
    assert mypy(BUILD / "python" / "pyzelk.pyi", cwd=PROJECT).startswith("Success")


def test_an_installed_module_starts_and_its_types_are_known(tmp_path):
    venv.create(tmp_path, system_site_packages=True)
    packages = next(tmp_path.glob("lib/*/site-packages"))
    subprocess.run(["cmake", "--install", BUILD, "--prefix", packages], check=True, capture_output=True)
    python = tmp_path / "bin" / "python"
    subprocess.run([python, "-c", "import pyzelk; pyzelk.MultiCircuit()"], check=True, env={})

    program = tmp_path / "program.py"
    program.write_text(PROGRAM)
    told = mypy("--python-executable", python, program)
    assert re.findall(r'py:(\d+): .*(arg-type|complex128|"str"|attr-defined)', told) == [
        ("9", "arg-type"),
        ("11", "complex128"),
        ("12", '"str"'),
        ("13", "attr-defined"),
    ]
