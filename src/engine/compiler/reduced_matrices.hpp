#pragma once

// The network matrices of the methods that leave something out.

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/two_ports.hpp"

namespace zelk {

/// Branch by bus: 1 where a branch in service begins (`Cf`) and ends (`Ct`).
struct ConnectivityMatrices {
  arma::SpMat<std::int32_t> Cf;
  arma::SpMat<std::int32_t> Ct;

  ConnectivityMatrices() = default;
  /// Takes the incidence of all branches and drops the rows of those out of service.
  ConnectivityMatrices(const arma::SpMat<std::int32_t>& Cf0, const arma::SpMat<std::int32_t>& Ct0,
                       const Flags& branch_active);

  BranchEnds ends() const;
};

/// The bus admittance matrix without shunts, and the shunts of the branches and buses by themselves.
struct SeriesAdmittanceMatrices {
  arma::sp_cx_mat Yseries;
  arma::cx_vec Yshunt;
};
SeriesAdmittanceMatrices compute_series_admittances(const PassiveBranchData& branches, const ActiveBranchData& taps,
                                                    const ConnectivityMatrices& conn, const arma::cx_vec& Yshunt_bus);

/// B' and B'' of the fast-decoupled method.
struct FastDecoupledAdmittanceMatrices {
  arma::sp_mat B1;
  arma::sp_mat B2;
};
FastDecoupledAdmittanceMatrices compute_fast_decoupled_admittances(const PassiveBranchData& branches,
                                                                   const ActiveBranchData& taps,
                                                                   const ConnectivityMatrices& conn);

/// The DC power flow: P = Bbus · angles, flows = Bf · angles.
struct LinearAdmittanceMatrices {
  arma::sp_mat Bbus;
  arma::sp_mat Bf;

  arma::sp_mat get_Bred(const arma::uvec& pqpv) const;
  arma::sp_mat get_Bslack(const arma::uvec& pqpv, const arma::uvec& vd) const;
};
LinearAdmittanceMatrices compute_linear_admittances(const arma::vec& susceptances, const ConnectivityMatrices& conn);

/// What each branch carries per radian: 1 / (tap_module X), and 1 / R where the branch is of direct current. A branch
/// without reactance would make every system singular, so that one of 1e-6 takes its place.
arma::vec compute_linear_susceptances(const PassiveBranchData& branches, const arma::vec& tap_module);

}  // namespace zelk
