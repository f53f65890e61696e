"""A grid from nothing: a feeder, a transformer, a village with a solar park, and three hours of its day."""

import pyzelk as pz

HOURS = 3
grid = pz.MultiCircuit(nt=HOURS, name="village")

feeder = pz.Bus(nt=HOURS, name="feeder", Vnom=110.0, is_slack=True)
station = pz.Bus(nt=HOURS, name="station", Vnom=20.0)
village = pz.Bus(nt=HOURS, name="village", Vnom=20.0)
for bus in (feeder, station, village):
    grid.add_bus(bus)

# Impedances are per unit on the grid's base of 100 MVA.
grid.add_generator(pz.Generator(nt=HOURS, bus=feeder, name="grid connection", vset=1.02))
grid.add_transformer(pz.Transformer2W(nt=HOURS, bus_from=feeder, bus_to=station, name="110/20 kV", x=0.4, rate=25.0))
grid.add_line(pz.Line(nt=HOURS, bus_from=station, bus_to=village, name="valley road", r=0.25, x=0.3, rate=15.0))

homes = pz.Load(nt=HOURS, bus=village, name="homes", Q=2.0)
homes.P.init_dense([6.0, 4.0, 9.0])
grid.add_load(homes)

solar = pz.StaticGenerator(nt=HOURS, bus=village, name="solar park")
solar.P.init_dense([1.0, 11.0, 0.0])
grid.add_static_generator(solar)

results = pz.multi_island_pf(grid)
print("\n\nhour  village voltage  valley road")
for hour in range(HOURS):
    voltage = abs(results.voltage[hour, 2])
    flow = results.Sf[hour, 0].real
    print(f"{hour:4}  {voltage:8.4f} p.u.    {flow:6.2f} MW")
print("converged:", results.converged)
