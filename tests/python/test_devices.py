import pyzelk as pz


def test_a_line_is_built_between_two_buses():
    a, b = pz.Bus(nt=3, Vnom=132.0), pz.Bus(nt=3, Vnom=33.0)
    line = pz.Line(nt=3, bus_from=a, bus_to=b, x=0.1)
    assert line.bus_from is a
    assert line.get_virtual_taps() == (1.0, 4.0)
