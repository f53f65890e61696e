#include "engine/simulations/curtailment/fleet.hpp"

#include <algorithm>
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
    role.sheds = !std::ranges::contains(options.non_curtailed_techs, kind);
    role.is_in_country = country_of(*generator) == options.country_name;
    if (!role.is_in_country) continue;
    role.tier = tier_of(kind, options);
    role.assists =
        std::ranges::contains(options.assisting_techs, kind) && !upper_case(generator->code).starts_with("AGG-");
  }
  return roles;
}

Fleet::Fleet(const GeneratorData& generators)
    : p(generators.p),
      pmin(generators.pmin),
      pmax(generators.pmax),
      bus(generators.bus_idx),
      is_in_service(generators.active),
      is_touched(generators.nelm),
      is_started(generators.nelm) {}

void Fleet::shift(const arma::vec& power) {
  if (power.n_elem != p.n_elem) {
    throw std::invalid_argument("The size of 'subir' does not match the generator vector");
  }
  if (!power.is_finite()) throw std::invalid_argument("'subir' holds a power that is not finite");
  p += power;
  pmin += power;
}

void Fleet::keep_running(const GeneratorData& generators) {
  constexpr double least_share = 1e-3;
  for (std::size_t i = 0; i < p.n_elem; ++i) {
    const bool affects_voltage = generators.control_mode[i] != GeneratorControlMode::Q || generators.q[i] != 0.0;
    if (affects_voltage && pmin[i] == 0.0 && p[i] > 0.0) pmin[i] = least_share * p[i];
  }
}

double Fleet::top(std::size_t i, const GeneratorRole& role, const CurtailmentOptions& options) const {
  const bool may_rise = role.assists && (pmax[i] > options.assisting_generator_min_pmax || pmin[i] < 0.0);
  if (!may_rise) return p[i];
  return options.limit_subir && pmax[i] > 0.0 ? pmin[i] : pmax[i];
}

}  // namespace zelk
