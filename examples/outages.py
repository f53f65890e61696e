"""What if a line trips? Every line and transformer of a small town's grid, one after the other, on a winter day."""

from pathlib import Path

import numpy as np

import pyzelk as pz

log = pz.Logger()
grid = pz.read_file(str(Path(__file__).with_name("town.tarnwick")), log)
if grid is None:
    log.print()
    raise SystemExit(1)

branches = [*grid.lines, *grid.transformers, *grid.transformer_3ws]
for branch in branches:
    group = pz.ContingencyGroup(name=branch.get_name())
    grid.add_contingency_group(group)
    grid.add_contingency(pz.Contingency(device_idtag=branch.get_idtag(), group=group))

# A power flow for each outage. With method PTDF the flows change linearly, which takes large grids seconds.
options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), contingency_method=pz.ContingencyMethod.PowerFlow)
names = pz.compile(grid).passive_branch_data.names
worst = []
for hour in range(len(grid.time_array)):
    study = pz.run_contingencies_at(grid, options, t_idx=hour)
    unsolved = [entry.device for entry in study.logger.entries if entry.msg == "An outage has no solution"]
    loading = abs(study.loading)
    loading[[f"{branch.get_name()}@t={hour}" in unsolved for branch in branches]] = np.inf  # nothing is worse
    outage, branch = np.unravel_index(loading.argmax(), loading.shape)
    worst.append((branches[outage].get_name(), names[branch], loading[outage, branch]))

print(f"\n\nhour  {'worst outage':<28}{'loads most':<28}to")
for hour, (outage, branch, loading) in enumerate(worst):
    if np.isinf(loading):
        print(f"{hour:4}  {outage:<28}HAS NO SOLUTION")
    else:
        print(f"{hour:4}  {outage:<28}{branch:<28}{100 * loading:.0f} %{'  OVERLOAD' if loading > 1 else ''}")
