/*
 * Computes how branch flows follow bus powers and outages in a linear network model. The network
 * turns powers into angles and angles into flows, so factors are its answers to unit powers or
 * transfers. Columns, transfers and flows go through apply_ptdf, which first gathers the powers of
 * merged buses and then shares out the slack; ptdf_rows undoes these steps in reverse order,
 * starting from the branches. The full PTDF and LODF matrices are made on first use and kept.
 */
#include "engine/simulations/contingencies/linear_analysis.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"

namespace zelk {

namespace {

void check_positions(const arma::uvec& positions, std::size_t count, const char* what) {
  // An empty selection has no maximum, so it has to pass before max() is asked.
  if (positions.is_empty() || positions.max() < count) return;
  throw std::out_of_range(zelk::format("{} {} is beyond the {} of the circuit", what, positions.max(), count));
}

/// Columns of the unit matrix.
arma::mat unit_columns(std::size_t n, const arma::uvec& positions) {
  arma::mat columns(n, positions.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < positions.n_elem; ++i) columns(positions[i], i) = 1.0;
  return columns;
}

/// Makes a matrix of `count` columns in blocks, so that what it takes to make them stays small.
template <typename Columns>
arma::mat make_in_blocks(std::size_t rows, std::size_t count, Columns&& columns) {
  constexpr std::size_t block = 256;
  arma::mat matrix(rows, count);
  for (std::size_t first = 0; first < count; first += block) {
    check_interrupt();
    // The last column is inclusive, as cols() wants it: 600 columns come as 0 to 255, 256 to 511
    // and 512 to 599. With a count of 0 the loop never runs, so the subtraction can't wrap around.
    const std::size_t last = std::min(first + block, count) - 1;
    matrix.cols(first, last) = columns(arma::regspace<arma::uvec>(first, last));
  }
  return matrix;
}

}  // namespace

LinearAnalysis::LinearAnalysis(const NumericalCircuit& nc, bool distributed_slack, bool correct_values,
                               bool converters_as_setpoint)
    : network_(nc, converters_as_setpoint),
      bus_map_(nc.bus_data.nbus),
      distributed_slack_(distributed_slack),
      correct_values_(correct_values),
      hvdc_F_(to_positions(nc.hvdc_data.F)),
      hvdc_T_(to_positions(nc.hvdc_data.T)),
      vsc_F_(to_positions(nc.vsc_data.F)),
      vsc_T_(to_positions(nc.vsc_data.T)) {
  // Each bus stands for itself unless the circuit was reduced; then several may map to the one
  // that remains.
  std::iota(bus_map_.begin(), bus_map_.end(), arma::uword{0});
  if (nc.branches_reduced) std::ranges::copy(nc.bus_map, bus_map_.begin());

  if (distributed_slack) {
    for (const LinearNetwork::Island& island : network_.islands) {
      std::vector<arma::uword> shares;
      for (const auto bus : island.buses) {
        const BusMode type = network_.types[bus];
        if (type == BusMode::PV || type == BusMode::Slack) shares.push_back(bus);
      }
      // One entry for each island and in the same order, because apply_ptdf and ptdf_rows pair the
      // two lists by index. Without a distributed slack the list stays empty and their loops do
      // nothing.
      slack_shares_.emplace_back(shares);
    }
  }

  // A phase shift acts like a fixed flow on its branch. With b = 10, an angle of 0.1 and an Sbase
  // of 100 it is -100 MW, noted as -100 at the from bus and +100 at the to bus.
  const arma::vec shifted = -network_.b % nc.active_branch_data.tap_angle * nc.Sbase;
  phase_shift_flows_ = shifted;
  phase_shift_injections_.zeros(nc.bus_data.nbus);
  for (std::size_t k = 0; k < shifted.n_elem; ++k) {
    phase_shift_injections_[network_.F[k]] += shifted[k];
    phase_shift_injections_[network_.T[k]] -= shifted[k];
  }
}

// Factors

arma::mat LinearAnalysis::apply_ptdf(const arma::mat& P) const {
  if (P.n_rows != bus_count()) throw std::invalid_argument("Each bus needs one power");
  arma::mat powers(P.n_rows, P.n_cols, arma::fill::zeros);
  for (std::size_t column = 0; column < P.n_cols; ++column) {
    // Adds instead of assigning, since merged buses share a row.
    for (std::size_t i = 0; i < P.n_rows; ++i) powers(bus_map_[i], column) += P(i, column);
  }
  for (std::size_t i = 0; i < slack_shares_.size(); ++i) {
    const arma::uvec& shares = slack_shares_[i];
    // Each participating bus takes an equal part of its island's surplus, which leaves the island
    // balanced: a surplus of 90 MW over three buses takes 30 from each.
    const arma::rowvec part = arma::sum(powers.rows(network_.islands[i].buses), 0) / shares.n_elem;
    for (const auto bus : shares) powers.row(bus) -= part;
  }
  return network_.flows(network_.angles(powers));
}

arma::mat LinearAnalysis::ptdf_columns(const arma::uvec& buses) const {
  check_positions(buses, bus_count(), "Bus");
  return apply_ptdf(unit_columns(bus_count(), buses));
}

arma::mat LinearAnalysis::ptdf_rows(const arma::uvec& branches) const {
  check_positions(branches, branch_count(), "Branch");
  // The matrix of the network is symmetric, so its rows follow as its columns do.
  arma::mat rows = network_.angles(network_.gradient(unit_columns(branch_count(), branches)));
  for (std::size_t i = 0; i < slack_shares_.size(); ++i) {
    // The counterpart of sharing the slack in apply_ptdf: power that enters anywhere leaves in
    // equal parts at the participating buses, so their mean is subtracted. With 0.5 and 0.3 at two
    // of them, a bus at 0.6 ends with 0.2.
    const arma::rowvec at_slack = arma::mean(rows.rows(slack_shares_[i]), 0);
    rows.rows(network_.islands[i].buses) -= arma::repmat(at_slack, network_.islands[i].buses.n_elem, 1);
  }
  // Merged buses get copies of the row of the bus that remains. The result has a row for each bus
  // and a column for each branch asked for.
  return rows.rows(bus_map_);
}

arma::mat LinearAnalysis::lodf_columns(const arma::uvec& branches) const {
  constexpr double nothing_left = 1e-10;
  constexpr double largest = 1.2;  // Promise: more counts as nothing
  check_positions(branches, branch_count(), "Branch");
  arma::mat ends(bus_count(), branches.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < branches.n_elem; ++i) {
    const auto k = branches[i];
    if (network_.b[k] == 0.0) continue;
    ends(network_.F[k], i) += 1.0;
    ends(network_.T[k], i) -= 1.0;
  }
  // Sends 1 MW from end to end of each branch. The powers of a column cancel out, so there is no
  // surplus to share among slack buses.
  arma::mat factors = network_.flows(network_.angles(ends));
  for (std::size_t i = 0; i < branches.n_elem; ++i) {
    const auto k = branches[i];
    // What does not return through the branch itself has to replace its flow. If 0.6 of the
    // transfer takes the branch and 0.2 another one, the other takes over 0.2 / 0.4 = 0.5 of the
    // lost flow. If nothing is left, the branch is the only link between its ends and its flow has
    // nowhere to go.
    const double left = 1.0 - factors(k, i);
    if (std::abs(left) > nothing_left) {
      factors.col(i) /= left;
    } else {
      factors.col(i).zeros();
    }
    if (correct_values_) factors.col(i).transform([](double x) { return std::abs(x) > largest ? 0.0 : x; });
    // Set last, over the quotient that the division left here. The factor of -1 makes the branch's
    // own flow f + (-1) f = 0 after its outage; a branch with a susceptance of 0 keeps a column of
    // zeros.
    if (network_.b[k] != 0.0) factors(k, i) = -1.0;
  }
  return factors;
}

arma::mat LinearAnalysis::transfer_factors(const arma::uvec& from, const arma::uvec& to) const {
  arma::mat transfers(bus_count(), from.n_elem, arma::fill::zeros);
  for (std::size_t k = 0; k < from.n_elem; ++k) {
    // A device without a bus at either end moves nothing, and its column stays 0. Otherwise 1 MW
    // is drawn at `from` and enters at `to`; with both at the same bus the two cancel out.
    if (from[k] == no_position || to[k] == no_position) continue;
    transfers(to[k], k) += 1.0;
    transfers(from[k], k) -= 1.0;
  }
  return apply_ptdf(transfers);
}

const arma::mat& LinearAnalysis::PTDF() const {
  // Threads that ask at the same time wait for the one that makes the matrix. If making it throws,
  // the next call tries again.
  std::call_once(ptdf_is_made_, [&] {
    ptdf_ = make_in_blocks(branch_count(), bus_count(), [&](const arma::uvec& buses) { return ptdf_columns(buses); });
  });
  return ptdf_;
}

const arma::mat& LinearAnalysis::LODF() const {
  std::call_once(lodf_is_made_, [&] {
    const auto columns = [&](const arma::uvec& branches) { return lodf_columns(branches); };
    lodf_ = make_in_blocks(branch_count(), branch_count(), columns);
  });
  return lodf_;
}

// Flows and powers

arma::vec LinearAnalysis::get_flows(const arma::cx_vec& Sbus, const std::optional<arma::vec>& P_hvdc,
                                    const std::optional<arma::vec>& P_vsc) const {
  // Both corrections for phase shifters belong together. If a shift of -100 MW sits on the only
  // path between two buses, taking its injections out sends +100 through the branch, and adding
  // its flow brings that back to 0.
  arma::vec flows = apply_ptdf(arma::real(Sbus) - phase_shift_injections_) + phase_shift_flows_;
  if (P_hvdc) flows += HvdcDF() * *P_hvdc;
  if (P_vsc) flows += VscDF() * *P_vsc;
  return flows;
}

arma::mat LinearAnalysis::get_flows2d(const arma::cx_mat& Sbus, const std::optional<arma::mat>& P_hvdc,
                                      const std::optional<arma::mat>& P_vsc) const {
  // Here each row is one case and each column a bus, the other way round than in apply_ptdf, hence
  // the transposes before and after.
  arma::mat P = arma::real(Sbus);
  P.each_row() -= phase_shift_injections_.t();
  arma::mat flows = apply_ptdf(P.t()).t();
  flows.each_row() += phase_shift_flows_.t();
  if (P_hvdc) flows += *P_hvdc * HvdcDF().t();
  if (P_vsc) flows += *P_vsc * VscDF().t();
  return flows;
}

arma::vec LinearAnalysis::get_transfer_limits(const arma::vec& flows, const arma::vec& rates) const {
  constexpr double rounding = 1e-12;  // of a factor that is 0
  arma::vec limits(branch_count(), arma::fill::zeros);
  for (std::size_t i = 0; i < branch_count(); ++i) {
    check_interrupt();
    // Makes one row at a time, so the full PTDF is never needed here.
    for (const double factor : arma::vec(ptdf_rows({i}))) {
      // The largest magnitude is kept below, so a factor that is only rounding noise would win
      // with a huge quotient.
      if (std::abs(factor) < rounding) continue;
      const double limit = (rates(i) - flows(i)) / factor;
      if (std::abs(limit) > std::abs(limits[i])) limits[i] = limit;
    }
  }
  return limits;
}

arma::vec LinearAnalysis::get_injections(const arma::vec& flows) const {
  return get_reverse_injections_2d(flows.t()).t();
}

arma::mat LinearAnalysis::get_reverse_injections_2d(const arma::mat& flows) const {
  arma::mat P;
  // PTDF is rarely square, and Armadillo then looks for the powers that fit the flows best in the
  // least-squares sense. The pseudo-inverse steps in when that solve fails.
  if (!arma::solve(P, PTDF(), flows.t())) P = arma::pinv(PTDF()) * flows.t();
  return P.t();
}

arma::uvec LinearAnalysis::slack_buses() const {
  std::vector<arma::uword> buses;
  for (std::size_t i = 0; i < network_.types.size(); ++i) {
    const BusMode type = network_.types[i];
    if (type == BusMode::Slack || (distributed_slack_ && type == BusMode::PV)) buses.push_back(i);
  }
  return buses;
}

arma::mat LinearAnalysis::get_corrected_injections2d(const arma::mat& P) const {
  const arma::uvec buses = slack_buses();
  // Has to come before the division by the number of buses.
  if (P.n_cols == 0 || buses.is_empty()) throw std::runtime_error("No slack-participating buses found");
  if (P.n_cols != bus_count()) throw std::invalid_argument("Each bus needs one power");
  arma::mat corrected = P;
  // One sum over the whole grid for each row, not for each island: a surplus of 30 MW with three
  // participating buses takes 10 from each.
  const arma::vec part = arma::sum(P, 1) / buses.n_elem;
  for (const auto bus : buses) corrected.col(bus) -= part;
  return corrected;
}

arma::vec LinearAnalysis::get_corrected_injections(const arma::vec& P) const {
  return get_corrected_injections2d(P.t()).t();
}

}  // namespace zelk
