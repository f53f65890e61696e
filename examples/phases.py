"""A street with its houses on single phases: what one phase's evening does to the other two."""

import numpy as np

import pyzelk as pz

# Impedances are per unit on the grid's base of 0.4 MVA: with 400 V, one per unit is 0.4 ohm.
grid = pz.MultiCircuit(nt=1, name="street", Sbase=0.4)

station = pz.Bus(nt=1, name="station", Vnom=20.0, is_slack=True)
busbar = pz.Bus(nt=1, name="busbar", Vnom=0.4)
grid.add_bus(station)
grid.add_bus(busbar)

transformer = pz.Transformer2W(nt=1, bus_from=station, bus_to=busbar, name="20/0.4 kV", r=0.01, x=0.04, rate=0.4)
transformer.conn_f = pz.WindingType.Delta
transformer.conn_t = pz.WindingType.GroundedStar
grid.add_transformer(transformer)

# Five houses, 60 m apart, with their power on the phases A, B and C in kW. The third has a solar roof on phase C.
houses = {
    "house 1": (4.0, 2.0, 3.0),
    "house 2": (9.0, 0.0, 0.0),
    "house 3": (2.0, 3.0, -8.0),
    "house 4": (11.0, 1.0, 0.0),
    "house 5": (7.0, 2.0, 1.0),
}
before = busbar
for name, (a, b, c) in houses.items():
    bus = pz.Bus(nt=1, name=name, Vnom=0.4)
    grid.add_bus(bus)
    # Currents that return through the neutral and the earth meet four times the resistance.
    cable = pz.Line(nt=1, bus_from=before, bus_to=bus, name=f"to {name}", r=0.05, x=0.012, r0=0.2, x0=0.05, rate=0.14)
    grid.add_line(cable)
    grid.add_load(pz.Load(nt=1, bus=bus, name=name, p1=a / 1e3, p2=b / 1e3, p3=c / 1e3))
    before = bus

results = pz.power_flow_3ph(grid)
if not results.converged:
    results.logger.print()
    raise SystemExit(1)

# A row for each bus or branch: neutral, A, B, C.
voltage = 230.9 * abs(results.V.reshape(-1, 4))
loading = 100 * abs(results.loading.reshape(-1, 4))

print("\n              volts on A, B, C      cable loaded to")
for i, name in enumerate(houses):
    volts = "  ".join(f"{v:5.1f}" for v in voltage[2 + i, 1:])
    percent = "  ".join(f"{p:3.0f}" for p in loading[i, 1:])
    print(f"  {name}     {volts}      {percent} %")

house, phase = np.unravel_index(voltage[2:, 1:].argmin(), (len(houses), 3))
print(f"\nlowest: {voltage[2 + house, 1 + phase]:.1f} V on phase {'ABC'[phase]} of {list(houses)[house]}")
print(f"losses: {1e3 * results.losses.real.sum():.2f} kW")
