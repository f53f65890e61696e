"""Which reinforcements are worth their money? A small town's grid in ten years, and all that three projects could do."""

from pathlib import Path

import pyzelk as pz

log = pz.Logger()
grid = pz.read_file(str(Path(__file__).with_name("town.tarnwick")), log)
if grid is None:
    log.print()
    raise SystemExit(1)

hours = len(grid.time_array)
growth = 1.035**10  # 3.5 % a year
for load in grid.loads:
    for power in (load.P, load.Q):
        power.init_dense([growth * value for value in power.to_list()])

bus = {bus.get_name(): bus for bus in grid.buses}


def plan(name, device, cost):
    """Investments switch devices that the grid holds already, out of service. A group of them is one decision."""
    group = pz.InvestmentGroup(name=name)
    grid.add_investment_group(group)
    grid.add_investment(pz.Investment(device_idtag=device.get_idtag(), group=group, CAPEX=cost))


def cable(start, end, km):
    """At 20 kV: 4 ohms are 1 per unit."""
    line = pz.Line(nt=hours, name=f"{start} - {end}, new", bus_from=bus[start], bus_to=bus[end], active=False,
                   r=0.125 * km / 4, x=0.11 * km / 4, b=9.0e-5 * km * 4, rate=12)  # fmt: skip
    grid.add_line(line)
    return line


capacitors = pz.Shunt(nt=hours, name="Hospital capacitors", bus=bus["Hospital"], B=3, active=False)
grid.add_shunt(capacitors)
plan("Mill Lane cable", cable("Oakbridge Town", "Mill Lane", 2.2), cost=0.7)  # million
plan("station cable", cable("Oakbridge Town", "Station", 4.1), cost=1.3)
plan("capacitors", capacitors, cost=0.2)

# With three groups the screening looks at all eight combinations, each through a whole day.
options = pz.InvestmentsEvaluationOptions(
    solver=pz.InvestmentEvaluationMethod.Independent,
    objective_type=pz.InvestmentsEvaluationObjectives.TimeSeriesPowerFlow,
)
results = pz.investments_evaluation(grid, options)

# An overload of 1 % for an hour counts 1.
print(f"{'built':<46}{'million':>8}{'losses, MWh':>13}{'overloads':>11}")
for row in sorted(results.sorting_indices, key=lambda row: results.f[row, 4]):
    built = " + ".join(name for name, value in zip(results.x_names, results.x[row]) if value)
    losses, overloads, _, _, cost, _ = results.f[row]
    mark = "  best compromise" if (results.x[row] == results.best_combination).all() else ""
    print(f"{built or 'nothing':<46}{cost:8.1f}{losses:13.2f}{overloads:11.1f}{mark}")
