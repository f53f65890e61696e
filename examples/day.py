"""A day of power flows of a small town's grid, and what a planner looks at first: a table, and a picture of it."""

from pathlib import Path

import numpy as np

import pyzelk as pz

log = pz.Logger()
grid = pz.read_file(str(Path(__file__).with_name("town.tarnwick")), log)
if grid is None:
    log.print()
    raise SystemExit(1)

results = pz.multi_island_pf(grid)
print(f"\n{len(grid.buses)} buses, {len(results.time_array)} hours")
print("every hour solved" if results.converged else "NOT SOLVED: hours", end=" ")
print(*np.flatnonzero(results.converged_values == 0))


def extreme(values, names, pick):
    """The hour and the name at which `pick` finds the extreme value."""
    hour, column = np.unravel_index(pick(values), values.shape)
    return f"{values[hour, column]:.3f} at {names[column]}, hour {hour}"


voltage = abs(results.voltage)
buses = [bus.get_name() for bus in grid.buses]
print("lowest voltage  ", extreme(voltage, buses, np.argmin), "(per unit)")
print("highest voltage ", extreme(voltage, buses, np.argmax), "(per unit)")

# The results list the branches kind by kind, in this order.
kinds = (
    grid.lines,
    grid.dc_lines,
    grid.transformers,
    grid.windings,
    grid.upfcs,
    grid.series_reactances,
    grid.switches,
)
branches = [branch.get_name() for kind in kinds for branch in kind]
loading = abs(results.loading)
print("\nmost loaded branches")
for k in np.argsort(-loading.max(axis=0))[:5]:
    print(f"  {100 * loading[:, k].max():5.1f} %  {branches[k]}, hour {loading[:, k].argmax()}")

losses = results.losses.real.sum(axis=1)
demand = sum(np.array(load.P.to_list()) for load in grid.loads)
print(f"\nlosses {losses.sum():.2f} MWh, {100 * losses.sum() / demand.sum():.1f} % of the {demand.sum():.0f} MWh used")

try:
    from matplotlib import pyplot
except ImportError:
    print("Where matplotlib is installed, this ends in a picture.")
    raise SystemExit

figure, (top, bottom) = pyplot.subplots(2, sharex=True, figsize=(10, 7), layout="constrained")
for axes, series, names, highlights in (
    (top, 100 * loading, branches, np.argsort(-loading.max(axis=0))[:3]),
    (bottom, voltage, buses, [voltage.min(axis=0).argmin(), voltage.max(axis=0).argmax()]),
):
    axes.plot(series, color="lightgray")
    for k in highlights:
        axes.plot(series[:, k], label=names[k])
    axes.legend(loc="center left", bbox_to_anchor=(1, 0.5), frameon=False)
for axes, limit in (
    (top, 100),
    (bottom, max(bus.vmin for bus in grid.buses)),
    (bottom, min(bus.vmax for bus in grid.buses)),
):
    axes.axhline(limit, color="firebrick", linestyle="--")
top.set(title="Branches and their limit", ylabel="loading, %", ylim=(0, None))
bottom.set(title="Buses and their limits", ylabel="voltage, per unit", xlabel="hour", xlim=(0, len(voltage) - 1))
pyplot.savefig("day.png")
print("The day as a picture: day.png")
