"""A week of a town, planned hour by hour: a solar field with a battery, a gas plant, and a price that varies."""

import numpy as np

import pyzelk as pz

DAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"]
HOURS = 24 * len(DAYS)
hour = np.arange(HOURS) % 24


def around(peak, width):
    return np.exp(-(((hour - peak) / width) ** 2))


# Days differ in their weather, and in how many people work.
sun = np.repeat([1.0, 0.9, 0.2, 0.5, 1.0, 0.9, 0.7], 24)
work = np.repeat([1.0, 1.0, 1.0, 1.0, 1.0, 0.8, 0.7], 24)
sunshine = 45 * sun * around(13, 4) * (abs(hour - 13) < 8)  # MW
demand = work * (20 + 10 * around(9, 3) + 18 * around(19, 3))  # MW
price = work * (45 + 20 * around(8, 2) + 60 * around(19, 2.5)) - 30 * sun * around(13, 3)  # of a MWh from outside

grid = pz.MultiCircuit(nt=HOURS)
station = pz.Bus(nt=HOURS, name="station", is_slack=True)
town = pz.Bus(nt=HOURS, name="town")
field = pz.Bus(nt=HOURS, name="field")
for bus in (station, town, field):
    grid.add_bus(bus)
for name, end, rate in (("station - town", station, 25.0), ("field - town", field, 25.0)):
    grid.add_line(pz.Line(nt=HOURS, name=name, bus_from=end, bus_to=town, x=0.1, rate=rate, cost=1000.0))

homes = pz.Load(nt=HOURS, bus=town, name="homes")
homes.P.init_dense(list(demand))
grid.add_load(homes)

outside = pz.Generator(nt=HOURS, bus=station, name="outside", Pmin=-100.0, Pmax=100.0)  # buys and sells
outside.cost.init_dense(list(price))
solar = pz.Generator(nt=HOURS, bus=field, name="solar", Cost=0.0)
most = solar.Pmax  # a copy
most.init_dense(list(sunshine))
solar.Pmax = most
gas = pz.Generator(nt=HOURS, bus=town, name="gas", Pmax=20.0, Cost=130.0)
for unit in (outside, solar, gas):
    grid.add_generator(unit)
# It begins the week as empty as it may be, so that nothing in the table comes from the week before.
battery = pz.Battery(nt=HOURS, bus=field, Pmin=-12.0, Pmax=12.0, Enom=50.0, min_soc=0.1, max_soc=1.0, soc=0.1)
grid.add_battery(battery)

results = pz.optimal_power_flow(grid)
if not results.converged.all():
    results.logger.print()
    raise SystemExit(1)

print("\nMWh   demand = outside + solar + gas - lost in battery   solar unused     cost   price in town")
for day, name in enumerate(DAYS):
    hours = slice(24 * day, 24 * day + 24)
    from_outside, from_solar, from_gas = results.generator_power[hours].sum(axis=0)
    town_price = results.bus_shadow_prices[hours, 1]
    print(
        f"{name}{results.load_power[hours].sum():9.0f}{from_outside:10.0f}{from_solar:8.0f}{from_gas:6.0f}"
        f"{-results.battery_power[hours].sum():18.0f}{sunshine[hours].sum() - from_solar:15.0f}"
        f"{results.system_total_energy_cost[hours].sum():9.0f}{town_price.min():7.0f} to {town_price.max():.0f}"
    )

# Where a line is full, power costs more behind it. The difference is what one more MW would save in that hour.
print("\nwhere the grid was the limit   hours   one more MW would save")
for k, line in enumerate(grid.lines):
    ends = [grid.buses.index(bus) for bus in (line.bus_from, line.bus_to)]
    saving = abs(np.diff(results.bus_shadow_prices[:, ends])).sum()
    full = (abs(results.loading[:, k]) > 0.999).sum()
    print(f"{line.get_name():28}{full:8}{saving:16.0f}")

cost = results.system_total_energy_cost.sum()
battery.set_active_val(False)
without = pz.optimal_power_flow(grid).system_total_energy_cost.sum()
print(f"\nThe week costs {cost:,.0f}. Without the battery it would cost {without:,.0f}.")
