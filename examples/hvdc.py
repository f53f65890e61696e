"""A coast that is fed by an AC line and an HVDC link, with a data centre on direct current and a regulated town."""

import pyzelk as pz

HOURS = 4
grid = pz.MultiCircuit(nt=HOURS, name="coast")


def add_bus(name, Vnom, **kwargs):
    bus = pz.Bus(nt=HOURS, name=name, Vnom=Vnom, **kwargs)
    grid.add_bus(bus)
    return bus


inland = add_bus("inland", 220.0, is_slack=True)
coast = add_bus("coast", 220.0)
town = add_bus("town", 20.0)
station = add_bus("station", 40.0, is_dc=True)
data_centre = add_bus("data centre", 40.0, is_dc=True)

# The HVDC link takes 60 MW, and 8 MW more for each degree between its ends: so it relieves the line beside it.
grid.add_line(pz.Line(nt=HOURS, bus_from=inland, bus_to=coast, name="overhead line", r=0.01, x=0.12, rate=250.0))
grid.add_hvdc_line(
    pz.HvdcLine(
        nt=HOURS,
        bus_from=inland,
        bus_to=coast,
        name="sea cable",
        rate=120.0,
        pset=60.0,
        r=2.0,
        control_mode=pz.HvdcControlType.type_0_free,
        angle_droop=8.0,
    )
)

# The transformer moves its taps so that the town has 1.02 per unit.
transformer = pz.Transformer2W(nt=HOURS, bus_from=coast, bus_to=town, name="220/20 kV", x=0.15, rate=90.0)
transformer.tap_module_control_mode.fill(pz.TapModuleControl.Vm)
transformer.regulation_bus = town
transformer.vset.fill(1.02)
grid.add_transformer(transformer)

# The converter holds the voltage at the beginning of the DC cable.
grid.add_vsc(
    pz.Vsc(
        nt=HOURS,
        bus_from=station,
        bus_to=coast,
        name="converter",
        rate=50.0,
        alpha1=0.001,
        alpha2=0.005,
        alpha3=0.01,
        control1=pz.ConverterControlType.Vm_dc,
        control1_val=1.0,
        control2=pz.ConverterControlType.Q_ac,
        control2_val=0.0,
    )
)
grid.add_dc_line(pz.DcLine(nt=HOURS, bus_from=station, bus_to=data_centre, name="DC cable", r=0.05, rate=50.0))

for bus, power in ((coast, [60.0, 90.0, 140.0, 100.0]), (town, [30.0, 45.0, 70.0, 50.0]), (data_centre, [30.0] * 4)):
    load = pz.Load(nt=HOURS, bus=bus, name=bus.get_name())
    load.P.init_dense(power)
    load.Q.init_dense([0.3 * P if not bus.is_dc else 0.0 for P in power])
    grid.add_load(load)

results = pz.multi_island_pf(grid)
print("\n\nhour  sea cable  overhead line     town       taps  data centre  converter losses")
for hour in range(HOURS):
    print(
        f"{hour:4}"
        f"  {results.Pf_hvdc[hour, 0]:6.1f} MW"
        f"  {results.Sf[hour, 0].real:10.1f} MW"
        f"  {abs(results.voltage[hour, 2]):6.3f}"
        f"  {results.tap_module[hour, 2]:9.3f}"
        f"  {abs(results.voltage[hour, 4]):11.3f}"
        f"  {results.losses_vsc[hour, 0]:14.2f} MW"
    )
print("converged:", results.converged)
