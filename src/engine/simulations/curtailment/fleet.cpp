#include "engine/simulations/curtailment/fleet.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

std::string upper_case(std::string text) {
  std::ranges::transform(text, text.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; });
  return text;
}

std::string class_of(const Generator& generator) {
  const std::string code = upper_case(generator.code);
  if (code.starts_with("AGG-CONV")) return "Aggregator generator (conventional)";
  if (code.starts_with("AGG-RENEW")) return "Aggregator generator (renewable)";
  if (!generator.technologies.data().empty()) return generator.technology_name();
  return generator.tpe.empty() ? "Other" : generator.tpe;
}

std::string country_of(const Generator& generator) {
  const auto site = generator.bus ? generator.bus->substation : nullptr;
  return site && site->country ? site->country->name : "";
}

Tier tier_of(const std::string& kind, const CurtailmentOptions& options) {
  if (std::ranges::contains(options.non_curtailed_techs, kind)) return Tier::Never;
  if (std::ranges::contains(options.last_resort_techs, kind)) return Tier::LastResort;
  if (std::ranges::contains(options.solar_thermal_techs, kind)) return Tier::SolarThermal;
  if (std::ranges::contains(options.renewable_techs, kind)) return Tier::Renewable;
  return Tier::Conventional;
}

}  // namespace

std::vector<GeneratorRole> find_roles(const MultiCircuit& grid, const CurtailmentOptions& options) {
  std::vector<GeneratorRole> roles;
  for (const auto& generator : grid.generators) {
    const std::string kind = class_of(*generator);
    GeneratorRole& role = roles.emplace_back();
    const Tier tier = tier_of(kind, options);
    role.sheds = tier != Tier::Never;
    role.is_in_country = country_of(*generator) == options.country_name;
    if (!role.is_in_country) continue;
    role.tier = tier;
    role.assists =
        std::ranges::contains(options.assisting_techs, kind) && !upper_case(generator->code).starts_with("AGG-");
  }
  return roles;
}

Fleet::Fleet(const GeneratorData& generators, const std::vector<GeneratorRole>& roles,
             const CurtailmentOptions& options, const std::optional<arma::vec>& shift)
    : initial(generators.p), least(generators.pmin), is_in_service(generators.active) {
  // Half as much again as the least effective unit that takes part gives for it, as relief of one branch may load
  // another. Far more would cost a grid that nobody can save much power for next to nothing.
  constexpr double least_effect = 1e-3;
  overload_cost = 1.5 / std::max(options.ptdf_threshold, least_effect);
  if (shift) {
    if (shift->n_elem != initial.n_elem) {
      throw std::invalid_argument("The size of 'subir' does not match the generator vector");
    }
    if (!shift->is_finite()) throw std::invalid_argument("'subir' holds a power that is not finite");
    initial += *shift;
    least += *shift;
  }
  lowest = highest = cost = initial;
  for (std::size_t i = 0; i < initial.n_elem; ++i) {
    constexpr double cost_of_tier = 0.01;  // later tiers cost a little more
    cost[i] = 1.0 + cost_of_tier * static_cast<double>(roles[i].tier);
    if (!is_in_service[i] && std::isnan(initial[i])) initial[i] = 0.0;  // nobody measures what is out
    if (!is_in_service[i]) continue;
    // At 0 MW a unit may go out of service, and the grid lose reactive power that it needs: those that are felt by the
    // voltages are left a little power.
    constexpr double least_share = 1e-3;
    const bool affects_voltage = !generators.has_given_q(i) || generators.q[i] != 0.0;
    if (affects_voltage && least[i] == 0.0 && initial[i] > 0.0) least[i] = least_share * initial[i];
    if (roles[i].tier != Tier::Never) lowest[i] = std::min(initial[i], least[i]);

    const double pmax = generators.pmax[i];
    const bool is_large = pmax > options.assisting_generator_min_pmax;
    if (!roles[i].assists || !(is_large || least[i] < 0.0)) continue;
    highest[i] = std::max(initial[i], options.limit_subir && pmax > 0.0 ? least[i] : pmax);
  }
}

}  // namespace zelk
