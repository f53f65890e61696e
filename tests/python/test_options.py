"""Whoever changes an option gets another answer, or is told: no study forgets one in silence."""

import numpy as np
import pytest

import pyzelk as pz

NT = 3
MODES = pz.OpfDispatchMode


def town(has_converters=True):
    """A ring with all that options speak of. Its last hour asks for more than there is."""
    grid = pz.MultiCircuit(nt=NT)
    area = pz.Area(name="south", spinning_reserve_requirement=60.0)
    grid.add_area(area)
    names = ("port", "market", "hill", "pier", "island")
    buses = [pz.Bus(nt=NT, name=name, area=area, is_slack=name == "port", Vm0=1.01, Va0=0.01) for name in names]
    port, market, hill, pier, island = buses
    for bus in buses:
        grid.add_bus(bus)

    for start, end, rate in ((port, market, 50.0), (market, hill, 20.0), (port, hill, 40.0), (port, pier, 9.0)):
        line = pz.Line(nt=NT, name=f"to {end.get_name()}", bus_from=start, bus_to=end, r=0.01, x=0.1, rate=rate,
                       tolerance=10.0, temp_oper=70.0, contingency_factor=1.1)  # fmt: skip
        grid.add_line(line)
        group = pz.ContingencyGroup(name=line.get_name())
        grid.add_contingency_group(group)
        grid.add_contingency(pz.Contingency(device_idtag=line.get_idtag(), group=group))
    plan = pz.InvestmentGroup(name="line")
    grid.add_investment_group(plan)
    grid.add_investment(pz.Investment(device_idtag=grid.lines[0].get_idtag(), CAPEX=3.0, group=plan))
    regulates = {"tap_module_control_mode": pz.TapModuleControl.Vm, "vset": 1.02}
    shifts = {"tap_phase_control_mode": pz.TapPhaseControl.Pf, "Pset": 5.0, "tap_phase_min": -0.5, "tap_phase_max": 0.5}
    for control in (regulates, shifts):
        grid.add_transformer(pz.Transformer2W(nt=NT, bus_from=port, bus_to=market, HV=10.0, LV=10.0, r=0.005, x=0.2,
                                              rate=30.0, **control))  # fmt: skip
    if has_converters:
        direct = [pz.Bus(nt=NT, is_dc=True) for _ in range(2)]
        for bus in direct:
            grid.add_bus(bus)
        grid.add_dc_line(pz.DcLine(nt=NT, bus_from=direct[0], bus_to=direct[1], r=0.01, rate=100.0))
        grid.add_vsc(pz.Vsc(nt=NT, bus_from=direct[0], bus_to=port, rate=8.0))
        grid.add_vsc(pz.Vsc(nt=NT, bus_from=direct[1], bus_to=hill, rate=8.0, control2=pz.ConverterControlType.P_ac,
                            control2_val=-10.0))  # fmt: skip

    units = ((port, 10.0, 60.0, 10.0), (hill, 50.0, 60.0, 20.0), (market, 20.0, 200.0, 50.0), (pier, 1.0, 5.0, 5.0),
             (island, 1.0, 5.0, 5.0))  # fmt: skip
    for bus, P, Pmax, Cost in units:
        unit = pz.Generator(nt=NT, name=f"{bus.get_name()} plant", bus=bus, P=P, Pmin=0.2 * Pmax, Pmax=Pmax, Qmin=-2.0,
                            Qmax=20.0, Snom=Pmax, vset=1.01, Cost=Cost, Cost0=5.0, Cost2=0.1, ramp_up=15.0, ramp_down=15.0)  # fmt: skip
        if bus in (port, market, hill):
            unit.control_bus.fill(market)
        grid.add_generator(unit)
    grid.generators[1].P.set(1, 58.0)
    load = pz.Load(nt=NT, name="homes", bus=market, Q=15.0)
    load.P.init_dense([60.0, 110.0, 400.0])
    grid.add_load(load)
    for bus in (pier, island):
        grid.add_load(pz.Load(nt=NT, name="huts", bus=bus, P=1.0))
    return grid


def content(value):
    """What an answer says, but for how long it took."""
    if isinstance(value, np.ndarray):
        return value.shape, value.tobytes()
    if isinstance(value, (list, tuple)):
        return [content(item) for item in value]
    if isinstance(value, pz.LogEntry):
        return value.msg, value.device, value.value
    if type(value).__module__ != "pyzelk" or hasattr(type(value), "__members__"):
        return repr(value)
    names = (name for cls in type(value).__mro__ for name, item in vars(cls).items() if isinstance(item, property))
    return {name: content(getattr(value, name)) for name in names if name != "elapsed"}


# For options that are neither numbers nor names.
OTHERS = {
    "contingency_groups_used": [],
    "inter_aggregation_info": pz.InterAggregationInfo({0}, {2}),
    "capacity_nodes_idx_in": [0],
    "acopf_v0": np.full(7, 1.02 + 0j),
    "acopf_s0": np.full(7, 0.1 + 0j),
    "pf_options": pz.PowerFlowOptions(solver_type=pz.SolverType.HELM),
    "lin_options": pz.LinearAnalysisOptions(distribute_slack=True),
    "opf_options": pz.OptimalPowerFlowOptions(zonal_grouping=pz.ZonalGrouping.All),
    "nsga3_options": pz.Nsga3Options(population_size=4),
    "time_indices": [1],
}


def others(name, value):
    """Values that an option may have instead."""
    if name in OTHERS:
        return [OTHERS[name]]
    if hasattr(type(value), "__members__"):
        return [other for other in type(value).__members__.values() if other != value]
    if isinstance(value, bool):
        return [not value]
    if value is None:
        pytest.fail(f"Give {name} another value than None in OTHERS")
    return [0, 2, 5] if isinstance(value, int) else [-1.0, 0.0, 0.5, 5.0, value / 10]


def answer(study, grid, options):
    try:
        return content(study(grid, options))
    except (RuntimeError, ValueError) as error:
        return str(error)


def has_effect(name, study, cls, cases):
    for grid, settings, usual in cases:
        for other in others(name, getattr(cls(**settings), name)):
            options = cls(**settings)
            setattr(options, name, other)
            if answer(study, grid, options) != usual:
                return True
    return False


def outages(grid, options):
    settings = pz.ContingencyAnalysisOptions(pf_options=options, detailed_massive_report=True)
    return pz.run_contingencies(grid, settings, n_threads=1)


def plans(grid, options):
    return pz.investments_evaluation(grid, pz.InvestmentsEvaluationOptions(pf_options=options, **SCREENING))


def operations(grid, options):
    return [pz.nonlinear_optimal_power_flow(grid, options, t) for t in range(NT)]


SCREENING = {"solver": pz.InvestmentEvaluationMethod.Independent, "n_threads": 1}
POWER_FLOWS = [{}, {"control_q": True}, {"solver_type": pz.SolverType.GAUSS, "max_iter": 6}]
DISPATCHES = [
    {},
    {"consider_contingencies": True},
    {"dispatch_mode": MODES.UnitCommitment, "ramp_constraints": True},
    {"dispatch_mode": MODES.NodalCapacity, "capacity_nodes_idx_in": [1]},
    {"dispatch_mode": MODES.InterAreaRedispatch, "inter_aggregation_info": pz.InterAggregationInfo({0}, {1})},
]
REMEDIAL = {"detailed_massive_report": True, "use_srap": True}
OUTAGES = [{}, REMEDIAL, {"contingency_method": pz.ContingencyMethod.PTDF, **REMEDIAL}]
INVESTMENTS = [{}, {"objective_type": pz.InvestmentsEvaluationObjectives.TimeSeriesOptimalPowerFlow, **SCREENING}]

HOW_ALONE = {"verbose", "n_threads"}  # not what comes out
OF_OPERATIONS = {name for name in vars(pz.OptimalPowerFlowOptions) if name.startswith(("acopf", "ips"))}
# They say more about others, of which an operation tells that it leaves them out; and it has all losses and costs.
OF_DISPATCHES = {"time_grouping", "contingency_groups_used", "lodf_threshold", "inter_aggregation_info",
                 "nodal_capacity_sign", "capacity_nodes_idx_in", "add_losses_approximation", "quadratic_costs"}  # fmt: skip


@pytest.mark.parametrize(
    ("study", "cls", "settings", "not_meant"),
    [
        (pz.multi_island_pf, pz.PowerFlowOptions, POWER_FLOWS, set()),
        (outages, pz.PowerFlowOptions, POWER_FLOWS, set()),
        (plans, pz.PowerFlowOptions, POWER_FLOWS, set()),
        (pz.optimal_power_flow, pz.OptimalPowerFlowOptions, DISPATCHES, OF_OPERATIONS),
        (operations, pz.OptimalPowerFlowOptions, [{}, {"ips_init_with_pf": True}], OF_DISPATCHES),
        (pz.run_contingencies, pz.ContingencyAnalysisOptions, OUTAGES, set()),
        (pz.investments_evaluation, pz.InvestmentsEvaluationOptions, INVESTMENTS, set()),
    ],
    ids=["power flow", "power flows of outages", "power flows of plans", "dispatch", "operation", "outages", "plans"],
)
def test_an_option_changes_the_answer_unless_its_help_says_that_it_does_not(study, cls, settings, not_meant):
    grids = [town(), town(has_converters=False)] if study is not pz.optimal_power_flow else [town(has_converters=False)]
    cases = [(grid, case, answer(study, grid, cls(**case))) for grid in grids for case in settings]
    options = {name: option for name, option in vars(cls).items() if isinstance(option, property)}
    wrong = []
    for name in options.keys() - not_meant - HOW_ALONE:
        is_said_to_have_none = options[name].__doc__.startswith(("Without effect", "Only stored"))
        if has_effect(name, study, cls, cases) == is_said_to_have_none:
            wrong.append(name)
    assert wrong == []
