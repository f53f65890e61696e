import inspect
import re
from functools import partial

import pytest

import pyzelk as pz

# Where a constructor argument is read back, when it is not under its own name.
RENAMED = {
    pz.Bus: {"xpos": "x", "ypos": "y", "height": "h", "width": "w", "active_default": "active"},
    pz.Generator: {"Qmin": "qmin_set", "Qmax": "qmax_set"},
    pz.FluidNode: {"current_level": "initial_level"},
    pz.HvdcLine: {"pset": "Pset", "overload_cost": "cost"},
    pz.LineLocation: {"lon": "long", "z": "alt"},
    pz.MeasurementTemplate: {"uncertainty": "sigma", "api_obj": "device"},
    pz.TransformerType: {
        **{"hv_nominal_voltage": "hv", "lv_nominal_voltage": "lv", "nominal_power": "sn", "copper_losses": "pcu"},
        **{"iron_losses": "pfe", "no_load_current": "i0", "short_circuit_voltage": "vsc"},
    },
    pz.Upfc: {
        **{f"{z}s{n}": f"{z.upper()}{n}" for z in "rx" for n in ("", "0", "2")},
        **{f"{z}p{n}": f"{z.upper()}sh{n}" for z in "rx" for n in ("", "0", "2")},
        **{"vp": "Vsh", "Pset": "Pfset", "Qset": "Qfset"},
    },
}
INVISIBLE = {
    pz.ControllableShunt: re.compile("._per_step|number_of_steps"),
    pz.FluidPump: re.compile("reservoir"),
    pz.Transformer2W: re.compile("tc_.*"),
    pz.Transformer3W: re.compile("w._idtag"),
    pz.TransformerType: re.compile("dV|asymmetry_angle|tc_type|.*_position.*"),
    pz.Vsc: re.compile("overload_cost|control._(droop_)?val_(min|max)|monitor_loading"),  # it is always monitored
}


def of_class(table, cls, otherwise):
    """What it has for the class or its nearest base."""
    return next((table[base] for base in cls.__mro__ if base in table), otherwise)


def has_steps(cls):
    return " nt: " in cls.__init__.__doc__


def make(cls, **arguments):
    return cls(**arguments, nt=2) if has_steps(cls) else cls(**arguments)


def is_a_kind(cls):
    """Whether the number of time steps is enough to make it. Bases need more."""
    try:
        return issubclass(cls, pz.EditableDevice) and bool(make(cls))
    except TypeError:
        return False


DEVICES = [value for value in vars(pz).values() if inspect.isclass(value) and is_a_kind(value)]
CLASSES = [cls for cls in DEVICES if issubclass(cls, pz.PhysicalDevice) and has_steps(cls)]


def other_value(kind, default, place):
    """Neither the default of an argument nor what another number or text is given."""
    if kind == "typing.SupportsFloat":
        return 1 + place / 64
    if kind == "typing.SupportsInt":
        return place
    if kind == "str":
        return f"{place:032x}"
    if kind == "bool":
        return default == "False"
    cls = getattr(pz, kind.removeprefix("pyzelk."))
    if hasattr(cls, "__members__"):
        return next(member for member in cls.__members__.values() if repr(member) != default)
    return next(make(device) for device in DEVICES if issubclass(device, cls))


@pytest.mark.parametrize("cls", DEVICES, ids=lambda cls: cls.__name__)
def test_what_is_given_to_a_constructor_is_read_back(cls):
    argument = r"\b(?!nt:)(\w+): (pyzelk\.\w+|str|bool|typing.Supports(?:Float|Int))\b[^=,]* = (.*?)(?=, \w+: |\) ->)"
    arguments = re.findall(argument, cls.__init__.__doc__.splitlines()[0])
    given = {name: other_value(kind, default, place) for place, (name, kind, default) in enumerate(arguments)}
    if cls is pz.Vsc:
        given["bus_from"].is_dc = True
    device = make(cls, **given)
    for name, value in given.items():
        if of_class(INVISIBLE, cls, re.compile("")).fullmatch(name):
            continue
        name = of_class(RENAMED, cls, {}).get(name, name)
        spellings = (f"get_{name}", name, name.upper(), name.capitalize(), name.lower())
        stored = getattr(device, next(filter(partial(hasattr, device), spellings)))
        stored = stored() if callable(stored) else stored
        assert (stored.get(1) if type(stored).__name__.startswith("Profile") else stored) == value, name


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
