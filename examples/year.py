"""A year of a town's power flows, shared among the workers of a Dask cluster.

    year.py                      the workers are processes on this machine
    year.py tcp://ADDRESS:8786   those of that scheduler, which find the file at the same place

Workers are silent while they solve. Where that takes longer than five minutes, the scheduler must not mind: start it
with DASK_DISTRIBUTED__SCHEDULER__WORKER_TTL=null.
"""

import sys
from pathlib import Path

import dask
import numpy as np
from dask.distributed import Client, get_worker

import pyzelk as pz

FILE = Path(__file__).resolve().with_name("town_year.tarnwick")
HOURS = 8760


def read():
    log = pz.Logger()
    grid = pz.read_file(str(FILE), log)
    if grid is None:
        raise RuntimeError(log.entries[0].msg)
    return grid


def solve(hours):
    """What is kept of these hours: a row for each."""
    results = pz.multi_island_pf(read(), n_threads=get_worker().state.nthreads, time_indices=hours)
    return {
        "solved": results.converged_values[hours] != 0,
        "voltage": abs(results.voltage[hours]),
        "loading": abs(results.loading[hours]),
        "losses": results.losses[hours].real.sum(axis=1),
    }


def solve_year(client):
    """Each worker reads the grid; only hours and results travel. Where a worker ends, the others take its hours."""
    workers = client.nthreads()
    parts = []
    for worker, hours in zip(workers, np.array_split(np.arange(HOURS), len(workers))):
        parts.append(client.submit(solve, hours, workers=worker, allow_other_workers=True))
    parts = client.gather(parts)
    return {name: np.concatenate([part[name] for part in parts]) for name in parts[0]}


if __name__ == "__main__":
    dask.config.set({"distributed.scheduler.worker-ttl": None})
    with Client(*sys.argv[1:]) as client:
        year = solve_year(client)
        print(f"\n\n{len(year['solved'])} hours on {len(client.nthreads())} workers, {sum(~year['solved'])} not solved")

    month = np.arange("2025-01-01", "2026-01-01", dtype="M8[h]").astype("M8[M]")
    print("\nmonth    lowest voltage   highest loading   losses")
    for name in np.unique(month):
        mine = month == name
        print(
            f"{name} {year['voltage'][mine].min():11.3f} p.u. {100 * year['loading'][mine].max():14.0f} %"
            f"{year['losses'][mine].sum():9.0f} MWh"
        )
