"""Which power stations run, and what power costs: two regions, a line of 300 MW between them, and four hours."""

import pyzelk as pz

# Name, region, MW, cost of a MWh. The wind park delivers a share that changes with the hour.
STATIONS = [("wind", "north", 600, 0), ("hydro", "north", 200, 15), ("coal", "south", 500, 45), ("gas", "south", 400, 90)]
WIND = [0.9, 0.5, 0.1, 0.7]
LOAD = {"north": [250, 300, 350, 250], "south": [400, 700, 650, 900]}  # MW
LINE = 300  # MW

model = pz.LpModel("dispatch")
power, flow, balance = {}, {}, {}
cost = pz.LpExp()
for hour, wind in enumerate(WIND):
    for name, region, size, price in STATIONS:
        available = size * wind if name == "wind" else size
        power[name, hour] = model.add_var(f"{name}_{hour}", lb=0, ub=available)
        cost += price * power[name, hour]
    flow[hour] = model.add_var(f"flow_{hour}", lb=-LINE, ub=LINE)  # from north to south

    for region, arriving in (("north", -flow[hour]), ("south", flow[hour])):
        made = sum(power[name, hour] for name, where, _, _ in STATIONS if where == region)
        balance[region, hour] = model.add_cst(made + arriving == LOAD[region][hour], f"{region}_{hour}")

model.minimize(cost)
result = model.solve()
print(f"{result.status_name}: {result.objective:,.0f} for the four hours\n")

# The dual of a balance is what one more MWh would cost there: the price. Where the line is full, two prices differ.
print("hour" + "".join(f"{name:>7}" for name, *_ in STATIONS) + "   line   price north   price south")
for hour in range(len(WIND)):
    outputs = "".join(f"{result.getPrimal(power[name, hour]):7.0f}" for name, *_ in STATIONS)
    prices = [result.getCstDual(balance[region, hour]) for region in ("north", "south")]
    print(f"{hour:4}{outputs}{result.getPrimal(flow[hour]):7.0f}{prices[0]:14.2f}{prices[1]:14.2f}")
