"""What if a line trips? Every line and transformer of a small town's grid, one after the other, on a winter day."""

from pathlib import Path

import numpy as np

import pyzelk as pz

log = pz.Logger()
grid = pz.read_file(str(Path(__file__).with_name("town.tarnwick")), log)
if grid is None:
    log.print()
    raise SystemExit(1)

branches = [*grid.lines, *grid.transformers]
names = [branch.get_name() for branch in branches]
for branch in branches:
    group = pz.ContingencyGroup(name=branch.get_name())
    grid.add_contingency_group(group)
    grid.add_contingency(pz.Contingency(device_idtag=branch.get_idtag(), group=group))

# A power flow for each outage. With method PTDF the flows change linearly, which takes large grids seconds.
options = pz.ContingencyAnalysisOptions(pz.PowerFlowOptions(), contingency_method=pz.ContingencyMethod.PowerFlow)
worst = []
for hour in range(24):
    loading = abs(pz.run_contingencies_at(grid, options, t_idx=hour).loading)
    outage, branch = np.unravel_index(loading.argmax(), loading.shape)
    worst.append((names[outage], names[branch], loading[outage, branch]))

print(f"\n\nhour  {'worst outage':<28}{'loads most':<28}to")
for hour, (outage, branch, loading) in enumerate(worst):
    print(f"{hour:4}  {outage:<28}{branch:<28}{100 * loading:.0f} %{'  OVERLOAD' if loading > 1 else ''}")
