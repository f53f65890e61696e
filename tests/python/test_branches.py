import re

import pytest
import pyzelk as pz

# Where a constructor argument is read back, when it is not under its own name.
RENAMED = {
    pz.HvdcLine: {"pset": "Pset", "overload_cost": "cost"},
    pz.Upfc: {
        **{f"{z}s{n}": f"{z.upper()}{n}" for z in "rx" for n in ("", "0", "2")},
        **{f"{z}p{n}": f"{z.upper()}sh{n}" for z in "rx" for n in ("", "0", "2")},
        **{"vp": "Vsh", "Pset": "Pfset", "Qset": "Qfset"},
    },
}
INVISIBLE = {pz.Vsc: re.compile("overload_cost|control._(droop_)?val_(min|max)")}
CLASSES = [
    pz.Line,
    pz.DcLine,
    pz.HvdcLine,
    pz.SeriesReactance,
    pz.Switch,
    pz.Transformer2W,
    pz.Winding,
    pz.Transformer3W,
    pz.Upfc,
    pz.Vsc,
]


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_every_number_given_to_a_constructor_is_read_back(cls):
    names = re.findall(r"(\w+): typing.SupportsFloat", cls.__init__.__doc__)
    given = {name: 1 + i / 64 for i, name in enumerate(names)}
    device = cls(nt=2, **given)
    for name, value in given.items():
        if name.startswith("tc_") or (cls in INVISIBLE and INVISIBLE[cls].fullmatch(name)):
            continue
        attribute = RENAMED.get(cls, {}).get(name, name)
        stored = getattr(device, attribute if hasattr(device, attribute) else attribute.upper())
        assert (stored if isinstance(stored, float) else stored.get(1)) == value, name


def test_taps_are_those_of_the_actual_class():
    a, b = pz.Bus(Vnom=132), pz.Bus(Vnom=11)
    transformer = pz.Transformer2W(nt=1, bus_from=a, bus_to=b, HV=138, LV=11)
    assert pz.BranchParent.get_virtual_taps(transformer) == (138 / 132, 1.0)
    assert pz.TransformerNW().windings[0].get_virtual_taps() == (1.0, 1.0)


def test_series_belong_to_the_device_but_for_the_temperature_of_a_dc_line():
    reactance, line = pz.SeriesReactance(nt=2, r=1), pz.DcLine(nt=2, r=1)
    for device in (reactance, line):
        temperature = device.temp_oper
        temperature.fill(120)
        assert device.get_r_corrected(1) == (1.33 if device is reactance else 1)
        device.temp_oper = temperature
        assert device.get_r_corrected(1) == 1.33


def test_a_three_winding_transformer_has_two_names_for_its_pairs():
    transformer = pz.Transformer3W(nt=2)
    transformer.R12 = 0.2
    transformer.rate2 = 60
    assert (transformer.r12, transformer.rate23) == (0.2, 60)
    assert transformer.winding1.R == 0.1
    assert transformer.winding2.rate.to_list() == [60, 60]
    assert transformer.central_node is transformer.winding3.bus_to


def test_lists_refuse_none():
    transformer = pz.TransformerNW(buses=[pz.Bus(), None])
    assert transformer.buses[1:] == [None, None]
    locations = pz.LineLocations()
    locations.add_location(1, 2)
    for refused in (
        lambda: transformer.set_winding(0, None),
        lambda: transformer.get_bus(-1),
        lambda: setattr(locations, "data", [None]),
        lambda: locations.remove(None),
    ):
        with pytest.raises(TypeError):
            refused()
    assert len(locations) == 1 and locations.data[0].long == 2
