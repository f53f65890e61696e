/*
 * Holds one fixed table of what each solver type can do and finds a type in it by linear search,
 * so that callers ask the table instead of comparing solver types.
 */
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"

#include <algorithm>

namespace zelk {

const Method& method_of(SolverType type) {
  using enum SolverType;
  static constexpr Method methods[] = {
      {.type = NR, .solves_devices = true, .solve = newton_raphson},
      {.type = LM, .solves_devices = true, .solve = levenberg_marquardt},
      {.type = PowellDogLeg, .solves_devices = true, .solve = powell_dog_leg},
      {.type = GAUSS, .solve_island = solve_gauss_seidel},
      {.type = FASTDECOUPLED, .solve_island = solve_fast_decoupled},
      {.type = HELM, .needs_start = false, .solve_island = solve_holomorphic_embedding},
      {.type = DC, .is_linear = true, .needs_start = false, .solves_devices = true},
      {.type = LACPF, .is_linear = true, .needs_start = false},
  };
  // Has no functions and is not linear, so can_solve is false for it with or without devices.
  static constexpr Method none{.type = NoSolver};
  const auto found = std::ranges::find(methods, type, &Method::type);
  return found == std::end(methods) ? none : *found;
}

}  // namespace zelk
