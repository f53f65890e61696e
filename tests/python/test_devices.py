import re

import pyzelk as pz


def test_a_line_is_built_between_two_buses():
    a, b = pz.Bus(nt=3, Vnom=132.0), pz.Bus(nt=3, Vnom=33.0)
    line = pz.Line(nt=3, bus_from=a, bus_to=b, x=0.1)
    assert line.bus_from is a
    assert line.get_virtual_taps() == (1.0, 4.0)


def test_every_method_can_be_called_on_its_own_class():
    """One that is bound for a class that Python does not know refuses every object."""
    for owner in filter(lambda member: isinstance(member, type), vars(pz).values()):
        for name, member in vars(owner).items():
            for call in (member.fget, member.fset) if isinstance(member, property) else (member,):
                signature = (getattr(call, "__doc__", None) or "").split("\n")[0]
                assert not re.match(r"\w*\((self|arg0): zelk::", signature), f"{owner.__name__}.{name}"
