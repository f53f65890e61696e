"""Which voltages and taps waste least? The cheapest operation of a town's grid, hour by hour, by AC power flows."""

from pathlib import Path

import numpy as np

import pyzelk as pz

log = pz.Logger()
grid = pz.read_file(str(Path(__file__).with_name("town.tarnwick")), log)
if grid is None:
    log.print()
    raise SystemExit(1)

as_it_stands = pz.multi_island_pf(grid).losses.real.sum(axis=1)

# Only taps that regulate a voltage are free to move.
for transformer in grid.transformers:
    transformer.tap_module_control_mode.fill(pz.TapModuleControl.Vm)
    transformer.regulation_bus = transformer.bus_to

feeder = grid.buses.index(grid.generators[0].bus)
buses = [bus.get_name() for bus in grid.buses]
taps = slice(len(grid.lines), len(grid.lines) + len(grid.transformers))
best = np.zeros(len(as_it_stands))
print("\nhour  feeder at   taps at          losses, as it stands   at best   a MWh costs at most")
for hour in range(len(best)):
    results = pz.nonlinear_optimal_power_flow(grid, t_idx=hour)
    if not results.converged[0]:
        results.logger.print()
        raise SystemExit(f"NOT SOLVED: hour {hour}")
    best[hour] = results.losses[0].real.sum()
    price = results.bus_shadow_prices[0]
    print(
        f"{hour:4}  {abs(results.voltage[0, feeder]):.3f} p.u."
        f"  {'  '.join(f'{module:.3f}' for module in results.tap_module[0, taps])}"
        f"{1000 * as_it_stands[hour]:20.0f} kW{1000 * best[hour]:7.0f} kW"
        f"   {price.max():.2f} in {buses[price.argmax()]}"
    )
print(f"\nThe day's losses fall from {as_it_stands.sum():.2f} to {best.sum():.2f} MWh.")
