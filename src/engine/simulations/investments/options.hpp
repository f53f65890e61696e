#pragma once

#include <cstdint>
#include <vector>

#include "engine/simulations/investments/nsga3/options.hpp"
#include "engine/simulations/opf/options.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

struct InvestmentsEvaluationOptions {
  std::uint64_t max_eval = 100;  // combinations that are drawn at random, or that NSGA-III may try
  InvestmentEvaluationMethod solver = InvestmentEvaluationMethod::NSGA3;
  InvestmentsEvaluationObjectives objective_type = InvestmentsEvaluationObjectives::PowerFlow;
  PowerFlowOptions pf_options;
  OptimalPowerFlowOptions opf_options{.ips_trust_radius = 0.9};
  Nsga3Options nsga3_options;               // its `verbose` and `seed` give way to those below
  std::vector<std::uint64_t> time_indices;  // empty: all steps
  int n_threads = 0;                        // below 1: the machine's default
  int verbose = 0;                          // above 1: a line for each generation of NSGA-III
  std::uint64_t seed = 1;
};

}  // namespace zelk
