import gc

import numpy as np
import pytest

import pyzelk as pz


def test_the_reserve_of_an_area_is_a_scalar_beside_a_series():
    area = pz.Area(spinning_reserve_requirement=5.0)
    area.spinning_reserve_requirement = 7.0
    assert [area.get_spinning_reserve_requirement_at(t) for t in (0, 3)] == [7.0, 7.0]
    area.spinning_reserve_requirement_prof = pz.Profiledouble(24, 1.0, True)
    assert [area.get_spinning_reserve_requirement_at(t) for t in (0, 24)] == [1.0, 7.0]
    area.set_spinning_reserve_requirement_val(2.0)
    assert area.spinning_reserve_requirement_prof.to_list() == [2.0] * 24
    assert area.spinning_reserve_requirement == 2.0


def test_groups_are_shared_and_can_be_taken_away():
    group = pz.ContingencyGroup("N-1")
    first, second = (pz.Contingency(name=name, group=group) for name in ("a", "b"))
    del group
    gc.collect()
    assert first.group is second.group and first.group.get_name() == "N-1"
    first.group = None
    assert first.group is None and second.group is not None
    with pytest.raises(TypeError):
        second.group = pz.RemedialActionGroup()


@pytest.mark.parametrize(
    "cls, order",
    [
        (pz.Zone, ["name", "idtag", "code"]),
        (pz.ModellingAuthority, ["name", "idtag", "code"]),
        (pz.Contingency, ["idtag", "device_idtag", "name", "code"]),
        (pz.Investment, ["idtag", "device_idtag", "name", "code"]),
        (pz.MarketUnit, ["name", "code", "idtag"]),
        (pz.Owner, ["name", "code", "idtag"]),
        (pz.VoltageLevelTemplate, ["name", "code", "idtag"]),
    ],
)
def test_texts_are_taken_in_the_order_of_the_class(cls, order):
    record = cls(*order)
    for text in order:
        assert text == (record.device_idtag if text == "device_idtag" else getattr(record, f"get_{text}")())


def test_none_is_no_catalogue_record():
    fuels, link = pz.Associations(pz.DeviceType.FuelDevice), pz.Association(pz.Fuel(), 1.0)
    for refused in (
        lambda: pz.Association(None, 1.0),
        lambda: fuels.add_object(None, 1.0),
        lambda: fuels.add(None),
        lambda: setattr(link, "api_object", None),
        lambda: pz.OverheadLineType().add_wire_relationship(None),
    ):
        with pytest.raises(TypeError):
            refused()
    link.api_object = technology = pz.Technology()
    assert link.api_object is technology
    assert link != 1.0
    with pytest.raises(TypeError):
        hash(link)


def test_a_tap_changer_read_from_a_type_is_the_type_s_own():
    kind = pz.TransformerType(total_positions=9, neutral_position=4, tc_type=pz.TapChangerTypes.VoltageRegulation)
    kind.tap_changer.tap_up()
    assert kind.tap_changer.tap_position == 5
    np.testing.assert_allclose(kind.tap_changer.m_array, 1 / (1 - 0.01 * np.arange(-4, 5)))

    other = pz.TapChanger()
    kind.tap_changer = other
    other.initialize(total_positions=3, neutral_position=1)
    assert (kind.tap_changer.total_positions, other.total_positions) == (5, 3)


def test_a_tap_changer_writes_into_the_dictionary_it_is_given():
    settings = {"other": 1.0}
    pz.TapChanger(dV=0.02).to_dict(settings)
    assert len(settings) == 8 and settings["dV"] == 0.02
    del settings["dV"]
    with pytest.raises(IndexError):
        pz.TapChanger().from_dict(settings)


def test_a_tap_changer_says_what_it_does_not_take(capfd):
    changer = pz.TapChanger(3, 5)
    changer.tap_position = 3
    assert changer.tap_position == changer.neutral_position == 2
    assert capfd.readouterr().err == (
        "Neutral position exceeding total positions: 5 >= 3\nMax tap changer value exceeded: 3 > 3\n"
    )


def test_line_types_answer_in_plain_numbers():
    kind = pz.SequenceLineType(Vnom=10.0, Imax=0.5, R=0.1, X=0.2, B=100.0, n_circuits=2)
    assert kind.get_values(Sbase=100.0, length=2.0) == pytest.approx((0.2, 0.4, 0.0002, 0, 0, 0, 8.660254037844386))
    with pytest.raises(TypeError):
        kind.n_circuits = -1


def test_a_wire_in_a_tower_can_be_placed_again():
    place = pz.WireInTower("drake")
    place.wire.R = 0.07
    assert place.wire.R == 0.07
    pz.OverheadLineType().add_wire_relationship(place.wire, 1.0, 2.0, 3)


def test_a_measurement_has_one_series_under_two_names():
    bus = pz.Bus(name="B1")
    measurement = pz.VmMeasurement(nt=3, value=1.02, uncertainty=0.01, api_obj=bus)
    assert measurement.device is measurement.api_object is bus
    measurement.value.set(1, 0.98)
    assert measurement.value_prof.to_list() == [1.02, 0.98, 1.02]
    dense = pz.Profiledouble(3, 0.0, False)
    measurement.sigma = dense
    with pytest.raises(IndexError):
        measurement.get_sigma_at(3)


def test_a_bus_lies_in_a_substation_and_a_bar_belongs_to_it():
    station = pz.Substation(4)
    level = pz.VoltageLevel(Vnom=132.0, substation=station)
    bus = pz.Bus(substation=station, voltage_level=level)
    bar = pz.BusBar("bar 1")
    bar.bus, bar.voltage_level = bus, level
    assert bar.bus.voltage_level.substation is bus.substation is station
    temperature = station.temperature
    temperature.set(2, 15.0)
    assert station.temperature.to_list() == [0.0, 0.0, 15.0, 0.0]
