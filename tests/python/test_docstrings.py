"""What `help` shows: every class, function and attribute says what it is, in Python's terms."""

import inspect
import re

import pytest

import pyzelk as pz

CLASSES = [value for value in vars(pz).values() if inspect.isclass(value)]
# Their arrays are named in the docstring of the class.
RECORDS = [cls for cls in CLASSES if cls.__name__.endswith("Data")]
CONSTRUCTED = [cls for cls in CLASSES if ":param " in (cls.__init__.__doc__ or "")]
ENUMERATIONS = [cls for cls in CLASSES if hasattr(cls, "__members__")]


def members(owner):
    """The functions and properties of the class, or of the module itself, by their full name."""
    for name, value in vars(owner).items():
        is_special = name.startswith("_") and name != "__init__"
        if is_special or inspect.isclass(value) or not (callable(value) or isinstance(value, property)):
            continue
        yield f"{owner.__name__}.{name}", value


def all_members():
    yield from members(pz)
    for cls in CLASSES:
        if not hasattr(cls, "__members__"):
            yield from members(cls)


def signatures():
    """Those of operators, getters and setters too."""
    for owner in [pz, *CLASSES]:
        for name, value in vars(owner).items():
            for function in (value.fget, value.fset) if isinstance(value, property) else (value,):
                if callable(function) and not inspect.isclass(function):
                    for line in (function.__doc__ or "").splitlines():
                        if re.match(r"(\d+\. )?\w*\(", line):
                            yield f"{owner.__name__}.{name}", line


def texts(value):
    """The docstring without signatures: a text for each overload."""
    doc = re.sub(r"^.*\nOverloaded function\.\n", "", value.__doc__ or "")
    parts = re.split(r"^(?:\d+\. )?\w+\(.*\)(?: -> .*)?$", doc, flags=re.M)
    return [part.strip() for part in parts[1:] or parts]


def test_everything_has_a_docstring():
    bare = [cls.__name__ for cls in CLASSES if not cls.__doc__]
    for name, value in all_members():
        is_column = isinstance(value, property) and name.split(".")[0] in {cls.__name__ for cls in RECORDS}
        says_it_with_its_class = is_column or name.endswith(".__init__")
        if not says_it_with_its_class and not all(texts(value)):
            bare.append(name)
    assert bare == []


def test_signatures_name_python_classes():
    odd = re.compile(r"::|\b0x[0-9a-f]+")
    assert [name for name, signature in signatures() if odd.search(signature)] == []


def test_arguments_have_names():
    functions = [(name, value.__doc__) for name, value in all_members() if callable(value)]
    assert [name for name, doc in functions if "arg0" in doc and not name.endswith("__init__")] == []


def test_units_are_those_of_the_engine():
    line = pz.Line.__init__.__doc__
    assert "resistance of the whole branch (pu)" in line and "Rating (MVA" in line
    assert "Ω/km" not in line and "kA" not in line
    assert "MW/deg" in pz.HvdcLine.angle_droop.__doc__
    assert "(rad)" in pz.PowerFlowResults.tap_angle.__doc__
    assert "One row a time step, one column a bus." in pz.PowerFlowResults.voltage.__doc__


@pytest.mark.parametrize("cls", CONSTRUCTED, ids=lambda cls: cls.__name__)
def test_an_argument_and_its_property_say_the_same(cls):
    signature = cls.__init__.__doc__.splitlines()[0]
    arguments = dict(re.findall(r"^:param (\S+): ((?:.|\n(?!:))*)", cls.__init__.__doc__, flags=re.M))
    assert set(re.findall(r"[(,] (\w+): ", signature)) - {"self"} <= set(arguments)
    for name, text in arguments.items():
        if isinstance(member := getattr(cls, name, None), property):
            assert text.strip() == member.__doc__.split("\n\n")[0].strip()


@pytest.mark.parametrize("cls", ENUMERATIONS, ids=lambda cls: cls.__name__)
def test_each_member_of_an_enumeration_has_a_sentence(cls):
    assert not cls.__doc__.startswith("Members:")
    assert [name for name in cls.__members__ if f"\n  {name} : " not in cls.__doc__] == []
