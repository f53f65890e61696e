"""A day-ahead market of two zones: hourly prices, and the curves of one hour's orders with what was accepted."""

import numpy as np

import pyzelk as pz

HOURS = 24
NORTH, SOUTH = 0, 1
hour = np.arange(HOURS)
demand = 700 + 250 * np.sin((hour - 9) * np.pi / 12) + 150 * np.exp(-((hour - 20) ** 2) / 6)  # MW
sun = 600 * np.clip(np.sin((hour - 6) * np.pi / 12), 0, None)

orders = []


def offer(hour, zone, is_sell, price, power, mav=0.0, block=-1, plant=-1):
    orders.append((hour, zone, is_sell, price, power, mav, block, plant))


for h in range(HOURS):
    # Towns buy at almost any price, factories as long as power is cheap.
    for zone, share in ((NORTH, 0.7), (SOUTH, 0.3)):
        offer(h, zone, False, 180, share * demand[h])
        for price in (90, 60, 35):
            offer(h, zone, False, price, 40)
    offer(h, SOUTH, True, 0, sun[h])
    offer(h, NORTH, True, 15, 250)  # rivers
    for price in (70, 85, 100, 120):
        offer(h, NORTH, True, price, 150)
        offer(h, SOUTH, True, price + 4, 80)
    # Two plants run only if the day pays for their start: at least at half power, and the rest dearer.
    for plant, (price, power) in enumerate(((48, 300), (62, 200))):
        offer(h, NORTH, True, price, power / 2, mav=power / 2, plant=plant)
        offer(h, NORTH, True, price + 6, power / 2, plant=plant)
# A reservoir sells its evening as a whole.
for h in range(18, 22):
    offer(h, SOUTH, True, 75, 120, block=0)

columns = ("period_idx", "zone", "is_sell", "price", "power", "mav", "block_idx", "sco_idx")
book = {name: np.array(column) for name, column in zip(columns, zip(*orders))}
result = pz.run_heuristic(
    **book,
    block_mar=[1.0],
    block_excl_group=[-1],
    sco_mic=[20_000, 8_000],
    periods=hour,
    import_cap=np.full(HOURS, -200),
    export_cap=np.full(HOURS, 200),
    france_fixed=np.zeros(HOURS),
    dt=1.0,
    n_excl_groups=0,
)
market = result["best_result"]
if not market["optimal"]:
    raise SystemExit(f"NOT CLEARED: {market['status']}")

print("hour  north  south   MW to the south")
for h in range(HOURS):
    print(f"{h:4} {market['prices_es'][h]:6.2f} {market['prices_pt'][h]:6.2f} {market['flow'][h]:8.0f}")
for name, accepted, income in zip(("plant 0", "plant 1", "reservoir"), market["paradox_cleared"], market["paradox_net"]):
    print(f"{name}: {f'earns {income:.0f} beside its costs' if accepted else 'stays out'}")

# Each order is a bar that begins where the better ones end: demand falls from the left, supply rises to meet it.
HOUR, MW = 20, 20
print(f"\nThe north at {HOUR}:00, a sign for each {MW} MW: # accepted, . rejected")
price, power = book["price"], book["power"]
here = np.flatnonzero((book["period_idx"] == HOUR) & (book["zone"] == NORTH))
begins = {}
for side, sign in ((True, 1), (False, -1)):
    mine = [i for i in here[np.argsort(sign * price[here], kind="stable")] if book["is_sell"][i] == side]
    begins.update(zip(mine, np.cumsum(power[mine]) - power[mine]))
for i in sorted(here, key=lambda i: (-price[i], book["is_sell"][i])):
    accepted = round(market["ratio"][i] * power[i] / MW)
    bar = "#" * accepted + "." * (round(power[i] / MW) - accepted)
    print(f"{'sells' if book['is_sell'][i] else 'buys':5} {price[i]:4.0f} |{' ' * round(begins[i] / MW)}{bar}")
