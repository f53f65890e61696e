#pragma once

// Whether an overload is acceptable, and whether the special remedial action scheme (SRAP) relieves it: some buses that
// feed the overloaded branch most shed power, the most effective ones first.

#include <armadillo>
#include <deque>
#include <functional>
#include <span>

#include "engine/compiler/text_column.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"

namespace zelk {

class ContingencyAnalysisOptions;
struct PassiveBranchData;

/// Power flows are solved to a millionth: what is beyond a limit by less is at the limit.
constexpr double as_solved = 1.0 - 1e-6;

/// Apparent powers with the direction of the active ones: reactive power overloads a branch as well.
arma::vec directed(const arma::cx_vec& S);

/// What a bus sheds, or can shed, to relieve a branch.
struct Shed {
  arma::uword bus;
  double power;  // MW
};

/// The buses that can shed power, of that which is available at each.
std::vector<Shed> find_able(const arma::vec& available);

/// Brings a flow down to a rating: the most effective buses shed power first, at most `most_buses` of them, all if that
/// is negative, and `most_power` together. Nothing where that isn't enough. `sensitivity` is the change of the flow per
/// MW at each bus: along the apparent power, and in a second column, if there is one, across.
std::vector<Shed> find_relief(double flow, double rating, const arma::mat& sensitivity, const std::vector<Shed>& able,
                              int most_buses, double most_power);

/// What the verdicts on all contingencies of a time step share. Powers and ratings are in MW, loadings per unit of
/// `rates`.
struct OverloadJudge {
  std::uint64_t t = 0;
  double t_prob = 1.0;
  arma::uvec monitored;  // branches, in the order in which they are judged
  TextColumn names;
  arma::vec rates;
  arma::vec contingency_rates;
  arma::vec srap_ratings;
  arma::uvec F;
  arma::uvec T;
  arma::uvec bus_area_indices;
  std::deque<std::string> area_names;
  double contingency_dead_band = 0.0;  // smallest rise of a flow that counts, as a share of it
  bool use_srap = false;
  int srap_top_n = 5;              // most buses that act together; negative: all
  double srap_max_power = 1400.0;  // most that they shed together
  double srap_dead_band = 10.0;    // percent of the rate above the SRAP rating
  bool srap_rever_to_nominal_rating = false;

  /// Goes by the ratings of the branches and by the options. The step and the areas are left to whoever knows them.
  static OverloadJudge of(const PassiveBranchData& branches, const ContingencyAnalysisOptions& options);

  /// A contingency. Flows are signed.
  struct Case {
    std::uint64_t position;
    std::string name;
    const arma::vec& base_flow;
    const arma::vec& base_loading;
    const arma::vec& flow;
    const arma::vec& loading;
    /// Change of the flows on some branches per MW at each bus, after the contingency: a column for each. Apparent
    /// powers change along themselves and, in as many more columns, across. Empty: SRAP is not tried.
    std::function<arma::mat(const arma::uvec& branches)> sensitivity;
    arma::vec available_power;  // that each bus can shed
    /// Whether the grid has a solution once its buses shed so much, for each column. Empty: it always has.
    std::function<std::vector<bool>(const arma::mat& shed)> can_shed = {};
  };

  /// Appends a row for every monitored branch that is overloaded before anything fails.
  void judge_base(const arma::vec& base_flow, ContingencyResultsReport& report) const;

  /// Appends a row for every overload that the contingency causes, and adds what buses shed to `srap_used_power`.
  void judge(const Case& contingency, ContingencyResultsReport& report, arma::vec& srap_used_power) const;

  /// Appends the row of a contingency for which there is no solution.
  void report_unsolved(std::uint64_t position, const std::string& name, ContingencyResultsReport& report) const;

 private:
  /// An overload that SRAP may relieve.
  struct Overload {
    std::size_t row;  // in the report
    arma::uword branch;
  };

  ContingencyTableEntry describe(arma::uword branch, double base_flow, double base_loading) const;
  void relieve(std::span<const Overload> overloads, const Case& contingency, ContingencyResultsReport& report,
               arma::vec& srap_used_power) const;
};

}  // namespace zelk
