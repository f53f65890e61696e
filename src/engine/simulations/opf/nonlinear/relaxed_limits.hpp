#pragma once

#include "engine/simulations/opf/nonlinear/nonlinear_program.hpp"
#include "utils/sparse_assembly.hpp"

namespace zelk {

/// Another program whose limits may be broken. Where it has no solution, the breaches that are smallest in sum show
/// which limits clash:
///
///     min  1 + sum(s) + weight f(x)   subject to   g(x) = 0,   h(x) <= s,   s >= 0
///
/// Solvers measure what they may be off by the objective, which would be next to nothing without the 1 where a solution
/// exists. Usual term: elastic constraints.
class RelaxedLimits : public NonlinearProgram {
 public:
  /// The program must outlive this one, which starts from the same point.
  RelaxedLimits(NonlinearProgram& program, const arma::vec& start);

  /// What x says of the other program: its variables, and by how much each of its limits is broken.
  arma::vec variables(const arma::vec& x) const { return x.head(n_variables_); }
  arma::vec breaches(const arma::vec& x) const { return x.tail(n_limits_); }

  arma::vec start() const override { return start_; }
  void evaluate(const arma::vec& x, NlpFunctionValues& values) override;
  void differentiate(const arma::vec& x, const arma::vec& lambda, const arma::vec& mu,
                     NlpDerivatives& derivatives) override;

 private:
  NonlinearProgram& program_;
  arma::vec start_;
  NlpDerivatives derivatives_;
  arma::uword n_variables_;
  arma::uword n_limits_;
  SparseAssembly Jg_;
  SparseAssembly Jh_;
  SparseAssembly H_;
};

}  // namespace zelk
