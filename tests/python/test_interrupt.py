import os
import pathlib
import signal
import subprocess
import sys
import time

import pytest
from test_power_flow import feeder

import pyzelk as pz


def threads_of_process():
    return len(os.listdir("/proc/self/task"))


def solve_for_ever(n_threads):
    """A load beyond what the line can carry; tells when the study ended and how many threads are left of it."""
    options = pz.PowerFlowOptions(solver_type=pz.SolverType.GAUSS, retry_with_other_methods=False, max_iter=2**31 - 1)
    grid = feeder(4)
    grid.loads[0].P.fill(1e4)
    before = threads_of_process()
    print("ready", flush=True)
    try:
        pz.multi_island_pf(grid, options, n_threads)
    except KeyboardInterrupt:
        print(time.time(), threads_of_process() - before)


@pytest.mark.parametrize("n_threads", [1, 4])
def test_ctrl_c_ends_a_study_and_its_threads(n_threads):
    code = f"import test_interrupt; test_interrupt.solve_for_ever({n_threads})"
    here = pathlib.Path(__file__).parent
    with subprocess.Popen([sys.executable, "-c", code], cwd=here, stdout=subprocess.PIPE, text=True) as child:
        assert child.stdout.readline() == "ready\n"
        time.sleep(0.2)
        sent = time.time()
        child.send_signal(signal.SIGINT)
        try:
            ended, threads_left = child.communicate(timeout=20)[0].split()
        finally:
            child.kill()
    assert float(ended) - sent < 5  # a tenth on a machine that has nothing else to do
    assert threads_left == "0"


def test_a_handler_s_own_exception_ends_the_study():
    def too_late(*_):
        raise TimeoutError("too late")

    before = signal.signal(signal.SIGALRM, too_late)
    signal.setitimer(signal.ITIMER_REAL, 0.1)
    try:
        with pytest.raises(TimeoutError, match="too late"):
            solve_for_ever(2)
    finally:
        signal.signal(signal.SIGALRM, before)
    assert pz.multi_island_pf(feeder(2)).converged
