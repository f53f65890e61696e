"""Which line is worth an upgrade? A week of wind and sun in a valley, and the MWh that each line makes it waste."""

import math

import pyzelk as pz

hours = 24 * 7
grid = pz.MultiCircuit(nt=hours)
spain = pz.Country("España")
grid.add_country(spain)
valley = pz.Substation(nt=hours, name="valley")
valley.country = spain
grid.add_substation(valley)

bus = {}
for name in ("coast", "hill", "plain", "town"):
    bus[name] = pz.Bus(nt=hours, name=name, Vnom=132.0, is_slack=name == "coast", substation=valley)
    grid.add_bus(bus[name])

lines = ("coast", "hill", 120), ("coast", "plain", 100), ("hill", "plain", 60), ("hill", "town", 80), ("plain", "town", 70)
for f, t, rate in lines:
    line = pz.Line(nt=hours, name=f"{f} - {t}", bus_from=bus[f], bus_to=bus[t], r=0.01, x=0.06, rate=rate)
    grid.add_line(line)
    group = pz.ContingencyGroup(name=f"{line.get_name()} trips")
    grid.add_contingency_group(group)
    grid.add_contingency(pz.Contingency(device_idtag=line.get_idtag(), group=group))


def add_unit(place, kind, power):
    unit = pz.Generator(nt=hours, bus=bus[place], name=f"{kind} of the {place}", tpe=kind)
    unit.P.init_dense(power)
    grid.add_generator(unit)


days = [hour / 24 for hour in range(hours)]
add_unit("hill", "Wind", [90 + 70 * math.sin(4 * day) + 20 * math.sin(29 * day) for day in days])
add_unit("plain", "Solar", [max(0.0, -170 * math.cos(2 * math.pi * day)) for day in days])
add_unit("coast", "Natural Gas", [0.0] * hours)  # delivers or takes what is missing
demand = pz.Load(nt=hours, bus=bus["town"], name="town")
demand.P.init_dense([45 - 20 * math.cos(2 * math.pi * day) for day in days])
grid.add_load(demand)


def curtailed():
    """MWh of the week that the grid cannot take, with all lines in service or any one of them out."""
    results = pz.timeseries_curtailment(grid, use_srap=False, verbose=0)
    if not results.solved_values.all():
        results.logger.print()
    return -results.displacements.sum()


wasted = curtailed()
rows = []
for line in grid.lines:
    rate = line.rate.get(0)
    line.rate.fill(rate * 4 / 3)
    rows.append((line.get_name(), rate, wasted - curtailed()))
    line.rate.fill(rate)

produced = sum(sum(unit.P.to_list()) for unit in grid.generators)
print(f"\n\nWind and sun could deliver {produced:.0f} MWh in a week; {wasted:.0f} MWh of them are curtailed.\n")
print(f"{'A third more on the line':<28}{'rating':>8}{'saves':>14}")
for name, rate, saved in sorted(rows, key=lambda row: -row[2]):
    text = f"{saved:.0f} MWh" if saved > 0.01 * wasted else "next to none"
    print(f"{name:<28}{rate:>5.0f} MW{text:>14}")
