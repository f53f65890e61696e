import types

import numpy as np
import pytest

import pyzelk as pz

x, y = pz.Var("x"), pz.Var("y")


@pytest.mark.parametrize(
    "expr, text",
    [
        (x + 2, "(x) + (2)"),
        (2 - x, "(2) - (x)"),
        (x - y, "(x) - (y)"),
        (0.5 * x, "(0.5) * (x)"),
        (x / y, "(x) / (y)"),
        (1 / x, "(1) / (x)"),
        (2**x, "(2) ** (x)"),
        (x**2, "(x) ** (2)"),
        (x**y, "(x) ** (y)"),
        (pz.pow(x, y), "(x) ** (y)"),
        (np.float64(2) * x, "(2) * (x)"),
        (pz.sin(x), "sin(x)"),
    ],
)
def test_expressions_are_written_as_mathematics(expr, text):
    assert str(expr) == text
    assert repr(expr) == f"Expr({text})"
    assert type(expr) is pz.Expr


def test_variables_and_constants_are_classes_of_their_own():
    assert type(pz.make_var("x")) is pz.Var and x.name == "x"
    assert type(pz.make_const(1.5)) is pz.Const and pz.Const(2).value == 2.0
    assert type((x * 1).simplify()) is pz.Var
    for item, name in (x, "name"), (pz.Const(1), "value"):
        with pytest.raises(AttributeError):
            setattr(item, name, getattr(item, name))
    with pytest.raises(TypeError):
        pz.Expr()


def test_values_are_given_by_name_or_by_variable():
    assert (x * 2 + 1).eval(x=3, y=5) == 7.0
    assert (pz.Var("self") + pz.Var("V [kV]")).eval(**{"self": 1, "V [kV]": 20}) == 21
    namesake = pz.Var("x")
    for given in {x: 4, namesake: 3}, {x.simplify(): 4, namesake: 3}:
        assert (x * namesake).eval_ptr(given) == 12
        assert pz.sym_eval(x * namesake, types.MappingProxyType(given)) == 12
    assert x.eval_ptr({x: 1, x.simplify(): 2}) == 2


@pytest.mark.parametrize(
    "name", ["sin", "cos", "tan", "asin", "acos", "atan", "sinh", "cosh", "exp", "log", "sqrt"]
)
def test_functions_are_those_of_numpy(name):
    numpy_name = {"asin": "arcsin", "acos": "arccos", "atan": "arctan"}.get(name, name)
    assert getattr(pz, name)(x).eval(x=0.3) == pytest.approx(getattr(np, numpy_name)(0.3), rel=1e-15)


def test_derivatives():
    assert str((x * x).diff(x)) == "((1) * (x)) + ((x) * (1))"
    assert str((x * x).diff(x).simplify()) == "(x) + (x)"
    assert pz.sym_diff(x * x, x, 2).eval(x=7) == (x * x).diff(var=x, order=2).eval(x=7) == 2
    assert pz.tan(x).diff(x, 2).eval(x=0.5) == pytest.approx(2 * np.tan(0.5) / np.cos(0.5) ** 2)


@pytest.mark.parametrize(
    "misuse, error, message",
    [
        (lambda: (x + 1).eval(), RuntimeError, "No value for variable 'x'."),
        (lambda: x.eval_ptr({pz.Var("x"): 1}), RuntimeError, "No value for uid '"),
        (lambda: x.eval(x="1"), RuntimeError, "cast"),
        (lambda: x.diff(pz.Const(1)), ValueError, "diff: second argument must be a Var expression pointer"),
        (lambda: (x * x).diff(x, 0), ValueError, "order must be >= 1"),
        (lambda: pz.sin(x).diff(x, order=0), ValueError, "order>=1"),
        (lambda: x + "1", TypeError, "unsupported operand"),
        (lambda: x ** "1", RuntimeError, "cast"),
        (lambda: x.eval_ptr([]), TypeError, "eval_ptr"),
        (lambda: pz.sin(1), TypeError, "sin"),
    ],
)
def test_misuse_is_told(misuse, error, message):
    with pytest.raises(error) as raised:
        misuse()
    assert message in str(raised.value)



def test_none_is_no_expression():
    calls = [
        *(lambda name=name: getattr(pz, name)(None) for name in ("sin", "exp", "make_var", "make_const", "Var", "Const")),
        *(lambda operator=operator: eval(f"x {operator} None") for operator in ("+", "-", "*", "/", "**")),
        *(lambda operator=operator: eval(f"None {operator} x") for operator in ("+", "-", "*", "/", "**")),
        *(lambda args=args: pz.pow(*args) for args in ((x, None), (None, x))),
        *(lambda args=args: pz.sym_eval(*args) for args in ((None, {}), (x, None), (x, {None: 1}), (x, {x: None}))),
        *(lambda args=args: pz.sym_diff(*args) for args in ((None, x), (x, None), (x, x, None))),
        *(lambda values=values: x.eval_ptr(values) for values in (None, {None: 1}, {x: None})),
        lambda: x.eval(x=None),
        lambda: x.diff(None),
    ]  # fmt: skip
    for call in calls:
        with pytest.raises((TypeError, ValueError, RuntimeError)):
            call()


@pytest.mark.parametrize("self", [None, pz.Var.__new__(pz.Var), pz.Expr.__new__(pz.Expr)])
def test_methods_refuse_what_is_no_expression(self):
    for name, *arguments in (
        ("eval",),
        ("eval_ptr", {}),
        ("diff", x),
        ("simplify",),
        ("__str__",),
        ("__repr__",),
        ("__pow__", x),
        ("__rpow__", "2"),
    ):
        with pytest.raises((TypeError, RuntimeError)):
            if getattr(pz.Expr, name)(self, *arguments) is NotImplemented:
                raise TypeError


def test_a_long_sum_is_built_evaluated_and_released():
    total = pz.Const(0)
    for _ in range(300_000):
        total = total + x
    assert total.eval(x=2) == 600_000
    assert total.diff(x).eval() == 300_000
    del total
