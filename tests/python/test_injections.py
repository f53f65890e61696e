import gc

import pytest

import pyzelk as pz


def test_a_series_read_from_a_device_is_the_device_s_own():
    load = pz.Load(nt=3, P=10)
    load.Ir.fill(2.0)
    load.P.set(0, 5.0)
    assert load.Ir.to_list() == [2.0] * 3
    P = load.P
    del load
    gc.collect()
    assert P.to_list() == [5.0, 10.0, 10.0]


def test_the_limits_of_a_generator_are_changed_by_assignment_alone():
    generator = pz.Generator(nt=2, Pmin=1, Pmax=8, Qmin=-3, Qmax=4)
    for name, value in ("Pmin", 1), ("Pmax", 8), ("qmin_set", -3), ("qmax_set", 4), ("enabled_dispatch", True):
        copy = getattr(generator, name)
        copy.fill(0)
        assert getattr(generator, name).to_list() == [value] * 2
        setattr(generator, name, copy)
        assert getattr(generator, name).to_list() == [0] * 2


def test_power_factor_has_two_names():
    generator = pz.Generator(nt=2, Q=1)
    generator.Pf.fill(0.9)
    assert generator.power_factor.to_list() == [0.9, 0.9]
    assert generator.Q.to_list() == [1, 1]


def test_one_step_of_a_generator_can_be_read():
    generator = pz.Generator(nt=24)
    with pytest.raises(IndexError):
        generator.get_P_at(24)
    generator.set_P_val(3)
    assert generator.get_P_at(1000) == 3


def test_the_control_flag_of_a_generator_writes_its_mode():
    generator = pz.Generator(nt=1, control_mode=pz.GeneratorControlMode.QVDroop)
    assert not generator.is_controlled
    generator.is_controlled = True
    assert generator.control_mode == pz.GeneratorControlMode.V


def test_a_capability_curve_belongs_to_its_generator():
    generator = pz.Generator(nt=1, q_points=[[100, -30, 30], [0, -50, 50]])
    assert generator.custom_q_points
    assert generator.q_curve.get_data() == [[100, -30, 30], [0, -50, 50]]
    generator.q_curve.make_default_q_curve(100, -50, 80)
    assert generator.q_curve.get_q_limits(40) == (-50, 70)

    curve = pz.GeneratorQCurve()
    curve.make_default_q_curve(Snom=100, Qmin=-20, Qmax=30, n=1)
    generator.q_curve = curve
    curve.make_default_q_curve(Snom=100, Qmin=-1, Qmax=1, n=1)
    assert generator.q_curve.get_data_by_type() == ([0], [-20], [30])
    assert generator.q_curve != curve and curve != "curve"
    with pytest.raises(TypeError):
        pz.Generator(nt=1, q_points=[[0, 1]])


def test_a_battery_is_a_generator_of_another_kind():
    battery = pz.Battery(nt=2)
    assert isinstance(battery, pz.Generator)
    assert battery.device_type == battery.get_device_type() == pz.DeviceType.BatteryDevice
    battery.charge_efficiency = 0.8
    assert battery.avg_efficiency == pytest.approx(0.85)


def test_a_switched_shunt_controls_a_bus():
    bus = pz.Bus()
    shunt = pz.ControllableShunt(nt=2, number_of_steps=4, b_per_step=0.5, control_bus=bus)
    assert shunt.control_bus.get(1) is bus
    shunt.set_control_bus_val(None)
    assert shunt.control_bus.get(1) is None
    shunt.set_step_val(3)
    assert shunt.step.to_list() == [3, 3]
    shunt.b_steps.append(99)
    assert (shunt.bmin, shunt.bmax) == (0.5, 2.0)
    shunt.b_steps = [-1, -2, -3]
    shunt.bmax = 7
    assert (shunt.bmin, shunt.bmax) == (-3, 7)
    shunt.Vax = 1.05
    assert shunt.Vmax == 1.05
    with pytest.raises(ValueError):
        pz.ControllableShunt(nt=1, number_of_steps=-1)


def test_the_phase_series_of_a_shunt_cannot_be_replaced_but_edited():
    shunt = pz.Shunt(nt=2)
    shunt.Ga.fill(1)
    assert shunt.Ga.to_list() == [1, 1]
    with pytest.raises(AttributeError):
        shunt.Ga = shunt.Gb


def test_fluid_units_join_a_reservoir_and_a_generator():
    lake, sea = pz.FluidNode(nt=2, current_level=5), pz.FluidNode(nt=2)
    pump = pz.FluidPump(nt=2, reservoir=lake, generator=pz.Generator(nt=2, name="motor"))
    assert pump.plant is lake and pump.plant.initial_level == 5
    assert str(pump.generator) == "motor"
    with pytest.raises(TypeError):
        pz.FluidPump(nt=2, plant=lake)
    with pytest.raises(TypeError):
        pz.FluidInjectionTemplate()
    river = pz.FluidPath(source=lake, target=sea)
    assert river.target is sea
    assert river.locations is not pz.FluidPath().locations
    lake.set_inflow(12.5)
    assert lake.inflow.to_list() == [12.5, 12.5]
