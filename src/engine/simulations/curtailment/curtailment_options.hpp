#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/simulations/options_template.hpp"

namespace zelk {

using Technologies = std::vector<std::string>;

/// Settings of a curtailment study. Generators are told apart by their class: that of their code where it begins with
/// "AGG-", else their main technology. Python's functions take each setting as an argument of their own.
class CurtailmentOptions : public OptionsTemplate {
 public:
  double ptdf_threshold = 0.05;  // smallest effect of a bus on a flow with which its generators take part
  std::uint64_t max_iter = 50;   // most times that the grid is looked at and relieved
  bool bag_buses = true;         // buses of about the same effect act together
  double bag_pct = 0.2;          // how much their effects may differ, as a share of the largest
  Technologies non_curtailed_techs{"Nuclear", "Other", "International Exchange", "Hydro", "Pumping"};
  Technologies renewable_techs{"Solar", "Solar Thermal", "Wind", "Aggregator generator (renewable)"};
  Technologies solar_thermal_techs{"Solar Thermal"};
  Technologies last_resort_techs;
  Technologies assisting_techs{"Natural Gas", "Nuclear"};  // may be raised
  std::string country_name = "España";                     // whose generators may be redispatched
  double assisting_generator_min_pmax = 100.0;             // MW above which such a unit is a large one
  bool limit_subir = true;                                 // raise units to their minimum at most
  bool base_first = false;                                 // relieve the intact grid before any outage
  std::string rank_by = "absolute";                        // or "relative" to the rating
  bool balance_dispatch = true;                            // scale the loads to what is generated
  std::string within_band = "proportional";                // or "reduce_first" or "alleviate_first"
  bool revert_blocked = false;                             // take back what has not relieved a congestion
  bool use_srap = true;          // accept overloads after outages that remedial actions relieve
  double security_margin = 1.0;  // share of the rating down to which branches are relieved
  int verbose = 1;
  double linear_factor_ptdf_threshold = 0.001;
  double linear_factor_lodf_threshold = 0.001;
  int srap_top_n = 50;                                   // most buses that a remedial action takes
  std::optional<double> line_contingency_factor = 1.15;  // rating of lines after outages, as a share of their rating

  CurtailmentOptions() : OptionsTemplate("CurtailmentOptions") {}

  /// Refuses settings that no study can work with.
  void check() const;
  /// The part of it that is done at once.
  void check_numbers() const;
};

}  // namespace zelk
