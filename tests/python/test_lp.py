"""The modelling layer for linear programs, as Python programs use it."""

import math
import multiprocessing
import pickle
import random
import signal
import subprocess
import sys

import pytest

import pyzelk as pz


@pytest.fixture
def model():
    model = pz.LpModel("m")
    model.add_var("x", lb=0)
    model.add_var("y", lb=0)
    return model


def text(expression, model):
    return expression.__str__(model.vars, True)


def test_a_textbook_program_has_its_optimum_and_prices(model):
    x, y = model.vars
    plants = [model.add_cst(c) for c in (x <= 4, 2 * y <= 12, 3 * x + 2 * y <= 18)]
    model.maximize(3 * x + 5 * y)
    result = model.solve()
    assert result.optimal and result.isAcceptable()
    assert result.status_name == "Optimal"
    assert result.objective == pytest.approx(36)
    assert [result.getPrimal(v) for v in (x, y)] == pytest.approx([2, 6])
    assert [result.getCstDual(plant) for plant in plants] == pytest.approx([0, 1.5, 1])
    assert result.getExpValue(x + y + 1) == pytest.approx(9)
    assert result.row_primal == pytest.approx([2, 12, 18])


def test_plus_extends_the_expression_on_its_left(model):
    x, y = model.vars
    e = x + y
    assert e + x is e and e + 1 is e
    assert text(e, model) == " 2.000000 x + y" and e.offset == 1
    for new in (1 + e, e - 1, e * 1, -e, e / 2):
        assert new is not e
    assert e.offset == 1
    before = e
    e -= y
    e *= 3
    assert e is before and text(e, model) == " 6.000000 x"
    assert text(sum(model.vars), model) == " x + y"
    v = x
    v += 1
    assert isinstance(v, pz.LpExp) and model.vars[0] is x


def test_comparisons_are_constraints(model):
    x, y = model.vars
    for constraint, sense, val, left in (
        (3 <= x, pz.GEQ, 3, " x"),
        (3 >= x + y, pz.LEQ, 3, " x + y"),
        (x == y, pz.EQ, 0, " x - y"),
        (2 * x >= y, pz.GEQ, 0, " 2.000000 x - y"),
        (x.__rle__(3), pz.GEQ, 3, " x"),
        (1 <= x <= 5, pz.LEQ, 5, " x"),  # Python keeps the second half
    ):
        assert (constraint.sense, constraint.val, text(constraint.expr, model)) == (sense, val, left)
    assert x in [y]  # any constraint is true


def test_a_row_takes_the_terms_of_its_constraint(model):
    x, y = model.vars
    model.add_cst(x <= 9)
    c = x + y + 1 <= 3
    row = model.add_cst(c, "c1")
    assert row.idx == 1 and row.val_total == 2
    assert row.__str__(model.vars) == "c1:  x + y <= 2.000000"
    assert text(c.expr, model) == "" and c.val == 3
    with pytest.raises(ValueError, match="taken the terms"):
        model.add_cst(c)
    model.maximize(x + y)
    result = model.solve()
    assert result.getCstDual(c) == result.getCstDual(row) == pytest.approx(1)

    stored = model.constraints[1]
    model.add_cst(stored, "again")
    assert [text(r.expr, model) for r in model.constraints] == [" x", " x + y", " x + y"]


def test_rows_outlive_their_replacement(model):
    x, y = model.vars
    rows = [model.add_cst(x <= bound, str(bound)) for bound in (1, 2, 3)]
    views = model.constraints
    left = views[2].expr
    model.constraints = [views[2], rows[0]]
    assert [row.val for row in model.constraints] == [3, 1]
    assert [row.idx for row in model.constraints] == [0, 1]
    del rows, views
    assert text(left, model) == " x"
    with pytest.raises(RuntimeError, match="copy"):
        left + y
    assert text(left - y, model) == " x - y"


def test_wrong_use_is_an_exception(model):
    x, y = model.vars
    model.add_cst(x + y <= 1)
    result = model.solve()
    stranger = pz.LpVar(7, "stranger")
    nan = math.nan
    for error, wrong in (
        (TypeError, lambda: x * y),
        (TypeError, lambda: 2 / x),
        (TypeError, lambda: x + None),
        (TypeError, lambda: {x}),
        (TypeError, lambda: str(x + y)),
        (TypeError, lambda: model.add_cst(None)),
        (TypeError, lambda: model.set_var_bounds(None, 0, 1)),
        (TypeError, lambda: result.getPrimal(None)),
        (ValueError, lambda: (x + y).__str__([x, None], True)),
        (ValueError, lambda: setattr(model, "constraints", [None])),
        (ValueError, lambda: x / 0),
        (ValueError, lambda: x <= nan),
        (ValueError, lambda: model.minimize(x * nan)),
        (ValueError, lambda: model.add_var("z", ub=nan)),
        (IndexError, lambda: result.getPrimal(stranger)),
        (IndexError, lambda: result.getCstDual(x <= 1)),
        (IndexError, lambda: result.getExpValue(x + stranger)),
        (IndexError, lambda: model.set_var_bounds(stranger, 0, 1)),
        (IndexError, lambda: text(x + stranger, model)),
        (IndexError, lambda: [model.add_cst(stranger <= 1), model.solve()]),
    ):
        with pytest.raises(error):
            wrong()


def test_every_outcome_is_a_status(model):
    x, y = model.vars
    assert pz.LpModel().solve().status_name == "Model empty"
    model.maximize(x)
    assert model.solve().status_name == "Unbounded"
    model.add_cst(x <= -1)
    assert model.solve().status_name == "Infeasible"
    model.constraints = [x == math.inf]
    assert model.solve().status_name == "Model error"


def commitment(most=300, second=1, money=1):
    """Six power stations start where that pays, and one of them has a lake.

    A station that runs may deliver `most`, and less where its capacity says so. `second` is the unit of the water's time.
    """
    numbers = random.Random(4)
    model = pz.LpModel()
    loads = [numbers.uniform(300, 900) for _ in range(12)]
    cost = pz.LpExp()
    for station in range(6):
        capacity, price, start = numbers.randint(50, 300), numbers.uniform(10, 90), numbers.uniform(500, 5000)
        lake, ran = capacity * second, 1
        for hour in range(12):
            power, runs, starts = model.add_var("", lb=0), model.add_bin(""), model.add_bin("")
            model.add_cst(power <= capacity)
            model.add_cst(power <= most * runs)
            model.add_cst(power >= 0.4 * capacity * runs)
            model.add_cst(runs - ran <= starts)
            if station == 0:
                level = model.add_var("", lb=0)
                model.add_cst(level + second * power == lake + 0.3 * capacity * second)
                lake = level
            ran = runs
            loads[hour] = loads[hour] - power
            cost = cost + money * (price * power + 300 * runs + start * starts)
    for load in loads:
        missing = model.add_var("", lb=0)
        model.add_cst(load <= missing)
        cost = cost + money * 3000 * missing
    model.minimize(cost)
    return model


@pytest.mark.parametrize("written", [{"most": 1e8}, {"second": 3600}, {"money": 1e-8}, {"money": 1e6}], ids=str)
def test_units_and_a_generous_limit_change_no_answer(written):
    least = commitment().solve().objective
    result = commitment(**written).solve()
    assert result.status_name == "Optimal"
    assert result.objective / written.get("money", 1) == pytest.approx(least, rel=2e-4)


def test_names_of_the_layer():
    assert pz.LpConstraintType.EQ == 2 == pz.EQ and pz.LEQ != pz.GEQ and pz.LEQ != "LEQ"
    assert pz.LpSense(1) == pz.MAXIMIZE and pz.LpSense(1).name == "MAXIMIZE"
    assert repr(pickle.loads(pickle.dumps(pz.GEQ))) == "<LpConstraintType.GEQ: 1>"
    assert {pz.LpConstraintType(2): "equal"}[pz.EQ] == "equal"
    free = pz.LpVar(3, "")
    assert (str(free), free.lb, free.ub, free.is_int) == ("x3", 1e-20, 1e20, True)
    assert pz.LpResult(n_col=2, n_row=3).row_dual == [0, 0, 0]
    assert repr(pz.LpModel("m")) == "m"
    assert (repr(free + 1.0), repr(free <= 1.0)) == ("<LpExp of 1 terms>", "<LpCst of 1 terms>")


def test_a_talkative_solve_prints_its_steps_in_order():
    script = "import pyzelk as pz; m = pz.LpModel(); m.minimize(m.add_var('x', lb=2)); m.solve(verbose=True); m.print()"
    output = subprocess.run([sys.executable, "-c", script], capture_output=True, text=True, check=True).stdout
    steps = ["initializing highs...", "creating model...", "loading model...", "Solving...", "Collecting results...",
             "status: ok...", "status: optimal...", "Done!", "Minimize", " obj: x"]
    lines = output.splitlines()
    assert [line for line in lines if line in steps] == steps


def test_a_signal_ends_an_endless_solve():
    def too_late(*_):
        raise TimeoutError("too late")

    # Goods that hardly any split halves exactly, by four measures at once.
    numbers = random.Random(1)
    model = pz.LpModel()
    goods = [model.add_bin("") for _ in range(40)]
    for _ in range(4):
        sizes = [numbers.randrange(100) for _ in goods]
        model.add_cst(sum(size * good for size, good in zip(sizes, goods)) == sum(sizes) // 2)

    before = signal.signal(signal.SIGALRM, too_late)
    signal.setitimer(signal.ITIMER_REAL, 0.3)
    try:
        with pytest.raises(TimeoutError, match="too late"):
            model.solve()
    finally:
        signal.signal(signal.SIGALRM, before)


@pytest.mark.filterwarnings("ignore:.*multi-threaded:DeprecationWarning")
def test_a_forked_process_solves_as_its_parent_has():
    def solve():
        model = pz.LpModel()
        x = model.add_int("x", lb=0, ub=9)
        model.add_cst(2 * x <= 7)
        model.maximize(1 * x)
        assert model.solve().objective == 3

    solve()
    worker = multiprocessing.get_context("fork").Process(target=solve)
    worker.start()
    worker.join(timeout=20)
    worker.kill()
    assert worker.exitcode == 0
    solve()
