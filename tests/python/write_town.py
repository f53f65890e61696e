"""Writes the grids of the examples: an invented town, fed at 66 kV and supplied at 20 kV, on a day and over a year."""

import json
import math
import uuid
import zipfile
from pathlib import Path

FILE = Path(__file__).parents[2] / "examples" / "town.tarnwick"
YEAR = FILE.with_name("town_year.tarnwick")
HOURS = range(24)
MIDNIGHT = 1736899200  # 15 January 2025, UTC
NEW_YEAR = 1735689600
SBASE = 100.0  # MVA

# Share of the highest demand by hour: people at home, shops and offices, a hospital.
HOMES = [42, 36, 33, 32, 34, 42, 58, 72, 66, 56, 52, 54, 58, 54, 52, 56, 68, 88, 100, 98, 90, 76, 60, 50]
SHOPS = [25, 24, 24, 24, 26, 32, 48, 70, 90, 98, 100, 98, 94, 96, 98, 96, 92, 84, 66, 46, 36, 30, 27, 25]
HOSPITAL = [70, 68, 68, 68, 70, 76, 86, 94, 100, 100, 98, 98, 96, 96, 96, 94, 92, 90, 88, 86, 82, 78, 74, 72]
WIND = [62, 66, 70, 72, 70, 64, 56, 48, 40, 34, 30, 28, 30, 32, 30, 26, 22, 18, 16, 18, 24, 32, 42, 52]
SUN = [round(100 * max(0.0, math.sin(math.pi * (hour - 8) / 8))) if 8 < hour < 16 else 0 for hour in HOURS]

VOLTAGES = {  # kV
    "Longfield": 66, "Ravenhill": 66, "Saltmarsh": 66, "Oakbridge": 66,
    "Oakbridge Town": 20, "Harbour": 20, "Old Town": 20, "Market Square": 20, "Station": 20, "Riverside": 20,
    "Mill Lane": 20, "Hospital": 20,
}  # fmt: skip
LINES = [  # from, to, km, MVA
    ("Longfield", "Oakbridge", 18, 60),
    ("Longfield", "Ravenhill", 12, 60),
    ("Ravenhill", "Saltmarsh", 15, 60),
    ("Saltmarsh", "Oakbridge", 9, 60),
    ("Oakbridge Town", "Harbour", 2.5, 16),
    ("Harbour", "Old Town", 1.2, 12),
    ("Old Town", "Market Square", 0.8, 12),
    ("Market Square", "Station", 1.1, 12),
    ("Station", "Riverside", 1.9, 12),
    ("Oakbridge Town", "Mill Lane", 2.2, 9.5),
    ("Mill Lane", "Hospital", 1.6, 12),
    ("Hospital", "Riverside", 2.4, 12),
]
TRANSFORMERS = [("Oakbridge", "Oakbridge Town", 40), ("Saltmarsh", "Riverside", 25)]  # from, to, MVA
LOADS = [  # at, MW, by hour
    ("Harbour", 8.0, SHOPS),
    ("Old Town", 5.5, HOMES),
    ("Market Square", 4.5, SHOPS),
    ("Station", 5.0, HOMES),
    ("Riverside", 6.0, HOMES),
    ("Mill Lane", 6.5, HOMES),
    ("Hospital", 3.0, HOSPITAL),
]
PARKS = [("Ravenhill", "Wind", 24.0, WIND), ("Saltmarsh", "Solar", 12.0, SUN)]  # at, technology, MW, by hour


def device(name, **fields):
    return {"idtag": idtag(name), "name": name} | fields


def idtag(name):
    return uuid.uuid5(uuid.NAMESPACE_URL, f"town/{name}").hex


def over_the_day(key, highest, shares):
    """An attribute's value and its series."""
    values = [round(highest * share / 100, 3) for share in shares]
    series = {"is_sparse": False, "size": len(values), "default": values[0], "dense_data": values}
    return {key: values[0], f"{key}_prof": series}


def bus(name, kv):
    return device(name, Vnom=kv, is_slack=name == "Longfield", Vmin=0.95, Vmax=1.05)


def line(start, end, km, mva):
    overhead = VOLTAGES[start] == 66
    ohms = VOLTAGES[start] ** 2 / SBASE
    r, x, siemens = (0.12, 0.39, 2.9e-6) if overhead else (0.125, 0.11, 9.0e-5)  # by km
    return device(f"{start} - {end}", bus_from=idtag(start), bus_to=idtag(end), length=km, rate=mva,
                  R=round(r * km / ohms, 6), X=round(x * km / ohms, 6), B=round(siemens * km * ohms, 6))  # fmt: skip


def transformer(start, end, mva):
    return device(f"{start} transformer", bus_from=idtag(start), bus_to=idtag(end), HV=66, LV=20, Sn=mva, rate=mva,
                  R=0.005 * SBASE / mva, X=0.1 * SBASE / mva, tap_module=0.98)  # fmt: skip


def load(place, mw, shares):
    name = f"{place} demand"
    return device(name, bus=idtag(place)) | over_the_day("P", mw, shares) | over_the_day("Q", 0.3 * mw, shares)


def park(place, technology, mw, shares):
    share = [{"elm": idtag(technology), "value": 1.0}]
    park = device(f"{place} {technology.lower()} park", bus=idtag(place), control_mode="Q", Snom=mw, technologies=share)
    return park | {"Cost": 0} | over_the_day("P", mw, shares) | over_the_day("Pmax", mw, shares)


def documents():
    feeder = device("Longfield feeder", bus=idtag("Longfield"), Vset=1.02, Snom=80, Pmin=-80, Pmax=80, Cost=60)
    return {
        "circuit": {"Sbase": SBASE, "fBase": 50.0, "idtag": idtag("")},
        "time": {"unix": [MIDNIGHT + 3600 * hour for hour in HOURS]},
        "technology": [device(technology) for _, technology, _, _ in PARKS],
        "bus": [bus(*item) for item in VOLTAGES.items()],
        "load": [load(*item) for item in LOADS],
        "generator": [feeder] + [park(*item) for item in PARKS],
        "shunt": [device("Harbour capacitors", bus=idtag("Harbour"), B=4.0)],
        "transformer2w": [transformer(*item) for item in TRANSFORMERS],
        "line": [line(*item) for item in LINES],
    }


def over_the_year(documents):
    """The same town through 2025. Demand is highest in winter, as on that day; sun and wind have half of it then."""
    hours = range(24 * 365)
    documents["time"] = {"unix": [NEW_YEAR + 3600 * hour for hour in hours]}
    for kind, winter, summer in (("load", 1.0, 0.6), ("generator", 0.5, 1.0)):
        season = [winter + (summer - winter) * math.sin(math.pi * (hour // 24) / 365) ** 2 for hour in hours]
        for series in (value for item in documents[kind] for key, value in item.items() if key.endswith("_prof")):
            day = series["dense_data"]
            series |= {"size": len(hours), "dense_data": [round(day[hour % 24] * season[hour], 1) for hour in hours]}
    return documents


def write(file, documents):
    """Writes a model archive; the same documents always give the same bytes."""
    texts = {"config.csv": "key,value\nVersion,5\n"}
    texts |= {f"model_data/{name}.model": json.dumps(document) for name, document in documents.items()}
    with zipfile.ZipFile(file, "w", zipfile.ZIP_DEFLATED) as archive:
        for name, text in texts.items():
            archive.writestr(zipfile.ZipInfo(name), text, zipfile.ZIP_DEFLATED)


if __name__ == "__main__":
    write(FILE, documents())
    write(YEAR, over_the_year(documents()))
