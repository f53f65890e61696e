"""A MATPOWER or RAW file holds one hour. Here it becomes a day, with loads that rise and fall and a new solar park."""

from pathlib import Path

import numpy as np

import pyzelk as pz

HOURS = 24


def with_hours(grid, hours):
    """A grid of the same devices with more time steps. Each of their series goes on as it begins."""
    longer = pz.MultiCircuit(nt=hours, Sbase=pz.compile(grid).Sbase)
    for kind in dir(grid):
        devices = getattr(grid, kind)
        if not isinstance(devices, list) or not devices:
            continue
        for device in devices:
            for name in dir(device):
                series = getattr(device, name)
                if hasattr(series, "init_dense"):
                    series.init_dense([series.get(0)] * hours)
                    if len(getattr(device, name)) != hours:  # it was a copy
                        setattr(device, name, series)
        setattr(longer, kind, devices)
    return longer


log = pz.Logger()
evening = pz.read_file(str(Path(__file__).with_name("valley.m")), log)
if evening is None:
    log.print()
    raise SystemExit(1)
grid = with_hours(evening, HOURS)

hour = np.arange(HOURS)
demand = 0.55 + 0.25 * np.exp(-(((hour - 9) / 3) ** 2)) + 0.45 * np.exp(-(((hour - 19) / 3) ** 2))
for load in grid.loads:
    for power in (load.P, load.Q):
        power.init_dense(list(power.get(0) * demand))

sunshine = 60 * np.clip(np.sin((hour - 7) / 12 * np.pi), 0, None)  # MW
solar = pz.Generator(nt=HOURS, bus=grid.buses[3], name="solar park", Cost=0.0, is_controlled=False)
most = solar.Pmax  # a copy
most.init_dense(list(sunshine))
solar.Pmax = most
grid.add_generator(solar)

# Beyond its rating a line costs 100 a MWh, if nobody says more. Redispatch may be dearer than that.
for line in grid.lines:
    line.cost.fill(1000.0)

plan = pz.optimal_power_flow(grid)
if not plan.converged.all():
    plan.logger.print()
    raise SystemExit(1)

# What the plan decided goes into the power flow, which knows voltages and losses.
for unit, power in zip(grid.generators, plan.generator_power.T):
    unit.P.init_dense(list(power))
flow = pz.multi_island_pf(grid)

print("\n\nhour  demand = station 1 + station 2 + sun   price in the far town   its voltage   losses")
for h in range(0, HOURS, 2):
    first, second, sun = plan.generator_power[h]
    print(
        f"{h:4}{plan.load_power[h].sum():8.0f}{first:12.0f}{second:12.0f}{sun:6.0f}"
        f"{plan.bus_shadow_prices[h, 3]:24.0f}{abs(flow.voltage[h, 3]):14.3f}{flow.losses[h].real.sum():9.2f} MW"
    )
print(f"\nThe day costs {plan.system_total_energy_cost.sum():,.0f}. Power flows solved: {flow.converged}")
