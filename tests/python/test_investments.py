import threading
import zipfile

import numpy as np
import pytest

import pyzelk as pz


def planned_grid(nt=1):
    """80 MW through a line rated 50, and two groups: a second line, and a costly one that leads back to its start."""
    grid = pz.MultiCircuit(nt=nt)
    source, town = (pz.Bus(nt=nt, name=name, is_slack=name == "source") for name in ("source", "town"))
    grid.add_bus(source)
    grid.add_bus(town)
    grid.add_generator(pz.Generator(nt=nt, bus=source, name="feed"))
    grid.add_load(pz.Load(nt=nt, bus=town, name="demand", P=80.0))
    grid.add_line(pz.Line(nt=nt, name="old", bus_from=source, bus_to=town, r=0.01, x=0.1, rate=50.0))
    for name, end, capex in (("second", town, 3.0), ("loop", source, 5.0)):
        line = pz.Line(nt=nt, name=name, bus_from=source, bus_to=end, r=0.01, x=0.1, rate=50.0, active=False)
        grid.add_line(line)
        group = pz.InvestmentGroup(name=name)
        grid.add_investment_group(group)
        grid.add_investment(pz.Investment(device_idtag=line.get_idtag(), CAPEX=capex, group=group))
    return grid


def test_best_compromise():
    results = pz.investments_evaluation(planned_grid())
    assert results.x_names == ["second", "loop"]
    assert results.best_combination.tolist() == [1, 0]
    best = dict(zip(results.f_names, results.best_objectives))
    assert best["overload score"] == 0
    assert best["financial score"] == 3
    assert results.x.shape == (results.eval_count, 2)
    assert results.f.shape == (results.eval_count, 6)
    assert set(map(tuple, results.x[results.sorting_indices])) == {(0, 0), (0, 1), (1, 0), (1, 1)}
    assert results.moo_completed
    assert results.moo_population_X.shape == (92, 2)
    assert results.moo_population_F.shape == (92, 6)
    assert results.moo_n_eval == 184
    assert isinstance(results, pz.ResultsTemplate)


def test_screening_by_dispatch():
    options = pz.InvestmentsEvaluationOptions(
        solver=pz.InvestmentEvaluationMethod.Independent,
        objective_type=pz.InvestmentsEvaluationObjectives.OptimalPowerFlow,
    )
    results = pz.investments_evaluation(planned_grid(), options)
    assert results.x.tolist()[:4] == [[0, 0], [1, 1], [1, 0], [0, 1]]
    assert results.f_names[:2] == ["Average nodal price", "CAPEX"]
    assert results.f[:4, 1].tolist() == [0, 8, 3, 5]
    assert (results.moo_n_eval, results.moo_completed, results.moo_message) == (0, False, "")


def test_options():
    options = pz.InvestmentsEvaluationOptions()
    assert (options.max_eval, options.n_threads, options.verbose, options.seed) == (100, 0, 0, 1)
    assert options.solver == pz.InvestmentEvaluationMethod.NSGA3
    assert options.opf_options.ips_trust_radius == 0.9
    nsga3 = pz.Nsga3Options()
    assert (nsga3.population_size, nsga3.n_offsprings, nsga3.crossover_eta, nsga3.mutation_eta) == (92, 92, 30, 20)
    options.nsga3_options.population_size = 40
    assert options.nsga3_options.population_size == 40
    options.time_indices.append(3)
    assert options.time_indices == []
    options.time_indices = [3]
    with pytest.raises(IndexError):
        pz.investments_evaluation(planned_grid(), options)
    with pytest.raises(TypeError):
        pz.InvestmentsEvaluationOptions(max_eval=-1)


def test_log_goes_into_the_results(tmp_path):
    grid = planned_grid()
    grid.investments[0].device_idtag = "nowhere"
    log = pz.Logger()
    log.add_info("before")
    results = pz.investments_evaluation(grid, logger=log)
    assert [entry.msg for entry in results.logger.entries] == [
        "before",
        "An investment changes nothing: the grid has no such device to switch",
    ]
    assert len(log.entries) == 1
    file = tmp_path / "new" / "results.zip"
    results.export_csv_zip(str(file), grid)
    with zipfile.ZipFile(file) as archive:
        x = np.loadtxt(archive.open("results/x.csv"), delimiter=",", skiprows=1)
        assert len(archive.read("reports/logs.csv").splitlines()) == 3
    np.testing.assert_array_equal(x[:, 1:], results.x)


def test_other_threads_go_on():
    options = pz.InvestmentsEvaluationOptions(
        objective_type=pz.InvestmentsEvaluationObjectives.TimeSeriesPowerFlow, n_threads=1
    )
    study = threading.Thread(target=pz.investments_evaluation, args=(planned_grid(nt=2000), options))
    study.start()
    steps = 0
    while study.is_alive():
        steps += 1
    assert steps > 100
