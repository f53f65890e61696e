import inspect
import re
from functools import partial

import pytest

import pyzelk as pz

# Where a constructor argument is read back, when it is not under its own name.
RENAMED = {
    pz.Bus: {"xpos": "x", "ypos": "y", "height": "h", "width": "w"},
    pz.Generator: {"Qmin": "qmin_set", "Qmax": "qmax_set"},
    pz.Battery: {"Qmin": "qmin_set", "Qmax": "qmax_set"},
    pz.FluidNode: {"current_level": "initial_level"},
    pz.HvdcLine: {"pset": "Pset", "overload_cost": "cost"},
    pz.Upfc: {
        **{f"{z}s{n}": f"{z.upper()}{n}" for z in "rx" for n in ("", "0", "2")},
        **{f"{z}p{n}": f"{z.upper()}sh{n}" for z in "rx" for n in ("", "0", "2")},
        **{"vp": "Vsh", "Pset": "Pfset", "Qset": "Qfset"},
    },
}
INVISIBLE = {
    pz.Vsc: re.compile("overload_cost|control._(droop_)?val_(min|max)"),
    pz.ControllableShunt: re.compile("._per_step"),
}


def is_a_kind(cls):
    """Whether it is equipment that the number of time steps is enough to make. Bases need more."""
    try:
        return issubclass(cls, pz.PhysicalDevice) and bool(cls(nt=2))
    except TypeError:
        return False


CLASSES = [value for value in vars(pz).values() if inspect.isclass(value) and is_a_kind(value)]


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_every_number_given_to_a_constructor_is_read_back(cls):
    names = re.findall(r"(\w+): typing.SupportsFloat", cls.__init__.__doc__)
    given = {name: 1 + i / 64 for i, name in enumerate(names)}
    device = cls(nt=2, **given)
    for name, value in given.items():
        if name.startswith("tc_") or (cls in INVISIBLE and INVISIBLE[cls].fullmatch(name)):
            continue
        name = RENAMED.get(cls, {}).get(name, name)
        spellings = (name, name.upper(), name.capitalize(), name.lower())
        stored = getattr(device, next(filter(partial(hasattr, device), spellings)))
        assert (stored if isinstance(stored, float) else stored.get(1)) == value, name


def test_each_kind_says_its_own_type():
    types = {cls(nt=2).get_device_type() for cls in CLASSES}
    assert len(types) == len(CLASSES) and not types & {pz.DeviceType.NoDevice, pz.DeviceType.BranchDevice}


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
