import os
import signal
import threading
import time

import numpy as np
import pytest

import pyzelk as pz


def book(**changes):
    """The block brings 40 where 30 are wanted at 100 and the rest at 5: it is worth its cost, and sells at a loss."""
    columns = {
        "period_idx": [0, 0, 0, 0],
        "zone": [0, 0, 0, 0],
        "is_sell": [False, False, True, True],
        "price": [100, 5, 80, 10],
        "power": [[30, 50], [60, 40]],
        "mav": np.zeros(4),
        "block_idx": [-1, -1, -1, 0],
        "sco_idx": np.full(4, -1),
        "block_mar": 1.0,
        "block_excl_group": [-1],
        "sco_mic": [],
        "periods": [0],
        "import_cap": [0.0],
        "export_cap": [0.0],
        "france_fixed": [0.0],
        "dt": 0.5,
        "n_excl_groups": 0,
    }
    return columns | changes


def day(seed, orders=4000, blocks=100, periods=24):
    """An order book that takes the solver some time."""
    random = np.random.default_rng(seed)
    n = orders + blocks
    is_sell = np.arange(n) >= orders // 2
    return book(
        period_idx=random.integers(0, periods, n),
        zone=random.integers(0, 2, n),
        is_sell=is_sell,
        price=random.uniform(0, 100, n),
        power=random.uniform(10, 100, n),
        mav=np.zeros(n),
        block_idx=np.where(np.arange(n) < orders, -1, np.arange(n) - orders),
        sco_idx=np.full(n, -1),
        block_mar=np.ones(blocks),
        block_excl_group=np.full(blocks, -1),
        periods=np.arange(periods),
        import_cap=np.full(periods, -50.0),
        export_cap=np.full(periods, 50.0),
        france_fixed=np.zeros(periods),
    )


def test_a_candidate_is_cleared_into_arrays():
    model = pz.ClearingModel(**book())
    assert model.n_cols == 6
    result = model.solve_candidate([], [1], use_hint=True)
    assert list(result) == [
        *("optimal", "status", "welfare", "prices_es", "prices_pt", "flow", "ratio", "paradox_net", "paradox_ratio"),
        *("paradox_energy", "paradox_cleared", "income_ok", "n_losers", "t_milp_s", "t_lp_s"),
    ]
    assert result["status"] == "Optimal"
    assert result["welfare"] == pytest.approx(2650)
    np.testing.assert_allclose(result["ratio"], [1, 0.2, 0, 1], atol=1e-9)
    np.testing.assert_allclose(result["prices_es"], [5])
    np.testing.assert_array_equal(result["prices_pt"], [np.nan])
    np.testing.assert_allclose([result["paradox_net"], result["paradox_energy"]], [[-100], [20]])
    assert result["paradox_cleared"].dtype == np.uint8
    assert (result["income_ok"], result["n_losers"]) == (False, 1)
    assert model.solve_candidate([], np.array([False]), use_hint=True)["welfare"] == pytest.approx(600)


def test_the_search_returns_the_best_clearing_and_all_it_tried():
    result = pz.run_heuristic(**book(), n_threads=2)
    assert list(result) == ["best", "best_result", "iterations", "t_total_s"]
    assert result["best"] == 1
    assert result["best_result"]["income_ok"]
    assert [list(iteration["block_allowed"]) for iteration in result["iterations"]] == [[1], [0]]
    assert [iteration["n_losers"] for iteration in result["iterations"]] == [1, 0]


@pytest.mark.parametrize(
    ("changes", "message"),
    [
        ({"price": [100, np.nan, 80, 10]}, r"price\[1\] is nan"),
        ({"period_idx": [0, 0, 0, 2**32]}, r"period_idx\[3\] is 4294967296"),
        ({"block_idx": [-1, np.nan, -1, 0]}, r"block_idx\[1\] is nan"),
        ({"block_idx": [-1, -1, -1, 0.5]}, r"block_idx\[3\] is 0.5"),
        ({"sco_idx": [-1, -1, -1, 10**6]}, r"sco_idx\[3\] is 1000000, but there are 0"),
        ({"zone": [0, 0]}, "zone has 2 entries, but there are 4 prices"),
        ({"france_fixed": []}, "france_fixed has 0 entries"),
        ({"block_mar": 100}, r"block_mar\[0\] is 100, but a share is 1 at most"),
    ],
)
def test_a_wrong_array_is_named(changes, message):
    for clear in (pz.ClearingModel, pz.run_heuristic):
        with pytest.raises(ValueError, match=message):
            clear(**book(**changes))


@pytest.mark.parametrize("name", book().keys() - {"dt", "n_excl_groups"})
def test_no_array_has_a_gap_or_a_length_of_its_own(name):
    values = np.ravel(book()[name]).astype(float)
    with pytest.raises(ValueError, match=rf"{name}\[0\] is nan"):
        pz.ClearingModel(**book(**{name: [np.nan, *values[1:]]}))
    if name != "sco_mic":  # nothing else has an entry for each complex order
        with pytest.raises(ValueError, match="entries, but there are"):
            pz.ClearingModel(**book(**{name: [*values, values[0]]}))


def test_masks_of_a_wrong_length_and_refused_markets():
    with pytest.raises(ValueError, match="allowed-mask sizes do not match the input"):
        pz.ClearingModel(**book()).solve_candidate([1], [])
    with pytest.raises(RuntimeError, match="HiGHS rejected the clearing model") as error:
        pz.ClearingModel(**book(import_cap=[1.0]))
    assert error.value.__notes__ == ["the least flow import_cap[0] is 1, above the largest, export_cap[0], of 0"]


def test_threads_share_a_model_one_after_the_other():
    model = pz.ClearingModel(**day(seed=1))
    welfare = []
    solve = lambda: welfare.append(model.solve_candidate([], np.ones(100))["welfare"])
    threads = [threading.Thread(target=solve) for _ in range(4)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert len(welfare) == 4
    assert len(set(welfare)) == 1


def test_other_threads_go_on_while_the_search_runs():
    market = day(seed=1)
    searches = 20
    thread = threading.Thread(target=lambda: [pz.run_heuristic(**market) for _ in range(searches)])
    thread.start()
    moments = set()
    while thread.is_alive():
        moments.add(int(1000 * time.monotonic()))
    assert len(moments) > 3 * searches  # one or two could be caught between them


@pytest.mark.parametrize("n_threads", [1, 4])
def test_ctrl_c_ends_the_search_and_its_threads(n_threads):
    threads = len(os.listdir("/proc/self/task"))
    before = signal.signal(signal.SIGALRM, signal.default_int_handler)
    signal.setitimer(signal.ITIMER_REAL, 0.1)
    start = time.monotonic()
    try:
        with pytest.raises(KeyboardInterrupt):
            pz.run_heuristic(**day(seed=1, blocks=300), max_iter=10**6, patience=10**6, n_threads=n_threads)
    finally:
        signal.setitimer(signal.ITIMER_REAL, 0)
        signal.signal(signal.SIGALRM, before)
    assert time.monotonic() - start < 10  # a second on a machine that has nothing else to do
    assert len(os.listdir("/proc/self/task")) == threads
