#pragma once

#include <armadillo>
#include <string>

namespace zelk {

// A nonlinear program, as `ips_solve` takes it:
//
//     min f(x)   subject to   g(x) = 0   and   h(x) <= 0

struct NlpFunctionValues {
  double f = 0.0;
  arma::vec g;
  arma::vec h;
};

/// Rows are constraints, columns are variables.
struct NlpDerivatives {
  arma::vec df;
  arma::sp_mat Jg;
  arma::sp_mat Jh;
  arma::sp_mat H;  // of f + λᵀg + μᵀh, with both triangles
};

class NonlinearProgram {
 public:
  virtual ~NonlinearProgram() = default;

  virtual arma::vec start() const = 0;

  virtual void evaluate(const arma::vec& x, NlpFunctionValues& values) = 0;

  /// The matrices have the same pattern at every point, as `SparseAssembly` makes them: zeros are stored.
  virtual void differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu,
                             NlpDerivatives& derivatives) = 0;

  /// For whoever must tell why there is no solution: "the active power of bus North".
  virtual std::string equality_name(std::size_t k) const { return "equality " + std::to_string(k); }
  virtual std::string inequality_name(std::size_t k) const { return "inequality " + std::to_string(k); }
};

}  // namespace zelk
