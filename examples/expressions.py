"""The angle at which a line carries a given power, and the most that it can carry, from one formula."""

import pyzelk as pz

angle = pz.Var("angle")
V1, V2, R, X = 1.02, 0.98, 0.01, 0.12  # per unit

# What the sending end feeds into R + jX, in per unit on 100 MVA; the angle is in radians.
power = (R * (V1**2 - V1 * V2 * pz.cos(angle)) + X * V1 * V2 * pz.sin(angle)) / (R**2 + X**2)


def solve(expression, target, at):
    """Newton's method for expression = target."""
    slope = expression.diff(angle).simplify()
    for _ in range(10):
        at -= (expression.eval(angle=at) - target) / slope.eval(angle=at)
    return at


print("power   ", power)
print("slope   ", power.diff(angle).simplify())
print(f"\n400 MW flow at {solve(power, 4.0, at=0.0):.4f} rad")

# The power is highest where its slope is zero: Newton's method differentiates the slope once more.
limit = solve(power.diff(angle), 0.0, at=1.5)
print(f"{100 * power.eval(angle=limit):.0f} MW, at {limit:.4f} rad, are the most")
