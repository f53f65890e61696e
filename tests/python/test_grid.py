import gc

import numpy as np
import pytest

import pyzelk as pz


def test_a_new_grid_has_hourly_steps_and_no_devices():
    grid = pz.MultiCircuit()
    assert isinstance(grid, pz.Assets)
    assert str(grid) == repr(grid) == ""
    assert grid.time_array.tolist() == [0.0]
    assert grid.buses == []
    assert pz.MultiCircuit(2, "n", 50.0, 60.0, "x").time_array.tolist() == [0.0, 3600.0]
    assert str(pz.MultiCircuit(name="Südring")) == "Südring"
    for nt in (-1, 1.5):
        with pytest.raises(TypeError):
            pz.Assets(nt=nt)


def test_lists_hold_the_very_devices():
    grid = pz.MultiCircuit()
    bus = pz.Bus()
    grid.buses.append(bus)  # a list that was read is a snapshot
    assert grid.buses == []
    grid.add_bus(bus)
    del grid
    gc.collect()
    assert bus.Vnom == 10.0

    grid = pz.MultiCircuit()
    grid.buses = (bus, bus)
    assert grid.buses[0] is grid.buses[1] is bus
    grid.delete_bus(bus)
    assert grid.buses == []


def test_a_device_is_read_back_as_its_own_class():
    grid = pz.MultiCircuit()
    grid.generators = [pz.Battery(nt=1), pz.Generator(nt=1)]
    assert [type(g) for g in grid.generators] == [pz.Battery, pz.Generator]


def test_refused_calls_change_nothing():
    grid = pz.MultiCircuit()
    bus = pz.Bus()
    grid.add_bus(bus)
    with pytest.raises(IndexError, match="^The number of time steps must match the circuit.$"):
        grid.add_bus(pz.Bus(nt=24))
    with pytest.raises(IndexError, match="^Index out of range for buses.$"):
        grid.delete_bus_at(1)
    for refused in (
        lambda: grid.delete_bus_at(-1),
        lambda: grid.add_bus(None),
        lambda: grid.add_bus(pz.Area()),
        lambda: grid.delete_bus(None),
        lambda: grid.add_transformer_nw(None),
        lambda: grid.delete_transformer_nw(None),
        lambda: setattr(grid, "buses", [pz.Bus(), None]),
        lambda: setattr(grid, "buses", [pz.Bus(), pz.Area()]),
        lambda: setattr(grid, "buses", None),
    ):
        with pytest.raises(TypeError):
            refused()
    for name in ("time_array", "fluid_nodes"):
        with pytest.raises(AttributeError):
            setattr(grid, name, [])
    assert grid.buses == [bus]


def test_a_transformer_with_n_windings_brings_its_star_bus_unless_told_otherwise():
    grid = pz.MultiCircuit()
    transformer = pz.TransformerNW(buses=[pz.Bus(), pz.Bus()])
    grid.add_transformer_nw(transformer, add_middle_bus=False)
    assert (len(grid.buses), len(grid.windings)) == (0, 2)
    grid.add_transformer_nw(transformer)
    assert grid.buses == [transformer.bus0]
    grid.delete_transformer_nw_at(0)
    assert grid.transformers_nw == grid.buses == grid.windings == transformer.windings == []


def test_every_kind_has_its_operations():
    lists = [name for name, member in vars(pz.Assets).items() if isinstance(member, property) and name != "time_array"]
    grid = pz.Assets()
    assert all(getattr(grid, name) == [] for name in lists)
    changeable = [name for name in lists if not name.startswith("fluid_")]
    for verb, methods in {"add_": 1, "delete_": 2}.items():
        assert sum(name.startswith(verb) for name in vars(pz.Assets)) == methods * len(changeable) > 0
    assert pz.Assets.transformer_3ws.__doc__ == (
        "Sequence of Transformer3w objects.\n\nThe list is a copy: `add_transformer_3w` adds to the grid."
    )
    assert pz.Assets.delete_area_at.__doc__.endswith(
        "Remove a(n) Area by its positional index.\n\nParameters\n----------\nindex : int\n"
        "    Zero-based position of the element to delete.\n"
    )


def test_time_stamps_are_a_copy():
    grid = pz.MultiCircuit(nt=3)
    stamps = grid.time_array
    assert stamps.dtype == np.float64 and stamps.shape == (3,)
    stamps[0] = 7.0
    assert grid.time_array[0] == 0.0
