// The holomorphic embedding. A parameter s leads from a state U0 with the bus powers C to the state with the powers
// that are asked for. With Y' = Ybus - Y, at every bus but the slack:
//
//     Y' U(s) = conj(C) X(s) + s (conj(S - C) + I R(s)) X(s),   X(s) = 1 / conj(U(s)),   R(s) = |U(s)|
//
// Where the reactive power is free, the real parts of S - C and I stand there, and -j s Q(s) X(s) beside them. Where
// the magnitude is held, |U(s)| = |U0|. All these are power series in s:
//
//     U(s) = U_0 + U_1 s + U_2 s² + ...
//
// U_c and Q_(c-1) solve a linear system whose matrix is the same for every order c, as X_c = -conj(U_c) / conj(U0)² +
// ... At s = 1 the series sums up to the solution. Where it does not converge its Padé approximant still may, and where
// neither does, the state at a smaller s is a better one to begin a new series from.
// See A. Trias, "The Holomorphic Embedding Load Flow Method", 2012.

#include "engine/core/interrupt.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "utils/sparse_assembly.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;

/// The diagonal Padé approximant at s = 1 from the partial sums S_0 to S_c of a series, c even, by Wynn's algorithm:
/// e(k+1, n) = e(k-1, n+1) + 1 / (e(k, n+1) - e(k, n)),   e(-1, n) = 0,   e(0, n) = S_n
Complex pade_approximant(std::vector<Complex>& sums, std::vector<Complex>& before) {
  constexpr double settled = 1e-13;  // per unit: only rounding is left
  const Complex last = sums.back();
  before.assign(sums.size() + 1, 0.0);
  for (std::size_t left = sums.size() - 1; left > 0; --left) {
    for (std::size_t n = 0; n < left; ++n) {
      const Complex difference = sums[n + 1] - sums[n];
      if (std::abs(difference) < settled) return last;
      before[n] = before[n + 1] + 1.0 / difference;
    }
    std::swap(before, sums);
  }
  return sums[0];
}

/// The series about one state. Every vector has an entry for each bus; at the slack bus only order 0 is not zero.
class Embedding {
 public:
  explicit Embedding(const IslandProblem& problem)
      : problem_(problem),
        free_(problem.indices.no_slack),
        free_Q_(arma::join_cols(problem.indices.pv, problem.indices.p)),
        held_(arma::join_cols(problem.indices.pv, problem.indices.pqv)),
        position_(problem.S.n_elem, -1) {
    for (std::size_t i = 0; i < free_.n_elem; ++i) position_[free_[i]] = static_cast<arma::sword>(i);
    matrix_.restart(2 * free_.n_elem + held_.n_elem, 2 * free_.n_elem + free_Q_.n_elem);
  }

  /// Begins new series at a state. False when it has none.
  bool begin(const arma::cx_vec& V) {
    const arma::vec Vm = arma::abs(V);
    const arma::cx_vec S0 = compute_power(problem_.admittances->Ybus, V) - arma::conj(problem_.Y) % arma::square(Vm);
    conj_C_ = arma::conj(S0);
    conj_dS_ = arma::conj(problem_.S - S0);
    I_ = problem_.I;
    for (const auto bus : free_Q_) {
      conj_dS_[bus].imag(0.0);
      I_[bus].imag(0.0);
    }
    U_ = {V};
    X_ = {1.0 / arma::conj(V)};
    R_ = {Vm};
    Q_.clear();
    return factorise();
  }

  std::size_t order() const { return U_.size() - 1; }

  void add_order() {
    const std::size_t c = U_.size();
    const arma::cx_vec& U0 = U_[0];
    const arma::cx_vec X_known = -convolve(U_, X_, c, 1, c - 1, true) / arma::conj(U0);
    arma::cx_vec current = conj_C_ % X_known + conj_dS_ % X_[c - 1] + I_ % convolve(R_, X_, c - 1, 0, c - 1);
    if (c > 1) current -= Complex(0.0, 1.0) * convolve(Q_, X_, c - 1, 0, c - 2);
    const arma::vec squares = arma::real(convolve(U_, U_, c, 1, c - 1, true));

    const arma::cx_vec at_free = current(free_);
    const arma::vec at_held = -0.5 * squares(held_);
    const arma::vec x = lu_.solve(arma::join_cols(arma::real(at_free), arma::imag(at_free), at_held));
    const arma::uword n = free_.n_elem;
    arma::cx_vec U(U0.n_elem, arma::fill::zeros);
    U(free_) = arma::cx_vec(arma::vec(x.head(n)), arma::vec(x.subvec(n, 2 * n - 1)));
    arma::vec Q(U0.n_elem, arma::fill::zeros);
    Q(free_Q_) = x.tail(free_Q_.n_elem);

    const arma::vec R_known = squares - arma::real(convolve(R_, R_, c, 1, c - 1));
    R_.push_back((R_known / 2.0 + arma::real(arma::conj(U0) % U)) / R_[0]);
    X_.push_back(X_known - arma::conj(U) % X_[0] / arma::conj(U0));
    U_.push_back(std::move(U));
    Q_.push_back(std::move(Q));
  }

  arma::cx_vec sum_at(double s) const {
    arma::cx_vec sum = U_.back();
    for (std::size_t c = order(); c-- > 0;) sum = sum * s + U_[c];
    return sum;
  }

  /// Whether the terms fall: the sum of others leads anywhere.
  bool converges_at(double s) const { return s * arma::abs(U_.back()).max() < arma::abs(U_[order() - 1]).max(); }

  arma::cx_vec pade_at_1() const {
    arma::cx_vec V = U_[0];
    std::vector<Complex> sums;
    std::vector<Complex> before;
    for (const auto bus : free_) {
      sums.assign(1, U_[0][bus]);
      for (std::size_t c = 1; c <= order(); ++c) sums.push_back(sums.back() + U_[c][bus]);
      V[bus] = pade_approximant(sums, before);
    }
    return V;
  }

 private:
  /// The sum of a_i b_(c-i) for i from `first` to `last`, with conj(a_i) where asked for.
  template <typename A, typename B>
  static arma::cx_vec convolve(const std::vector<A>& a, const std::vector<B>& b, std::size_t c, std::size_t first,
                               std::size_t last, bool conjugate = false) {
    arma::cx_vec sum(a[0].n_elem, arma::fill::zeros);
    for (std::size_t i = first; i <= last; ++i) {
      for (std::size_t bus = 0; bus < sum.n_elem; ++bus) {
        const Complex factor = a[i][bus];
        sum[bus] += (conjugate ? std::conj(factor) : factor) * b[c - i][bus];
      }
    }
    return sum;
  }

  /// The matrix of  Y' U_c + conj(C) / conj(U0)² conj(U_c) + j Q_(c-1) X_0  and  Re(conj(U0) U_c).
  bool factorise() {
    const arma::sp_cx_mat& Ybus = problem_.admittances->Ybus;
    const arma::cx_vec& U0 = U_[0];
    matrix_.begin();
    for (arma::uword k = 0; k < Ybus.n_cols; ++k) {
      for (auto e = Ybus.col_ptrs[k]; e < Ybus.col_ptrs[k + 1]; ++e) add(Ybus.row_indices[e], k, Ybus.values[e], 0.0);
    }
    for (const auto bus : free_) add(bus, bus, -problem_.Y[bus], conj_C_[bus] / std::conj(U0[bus] * U0[bus]));
    const arma::uword n = free_.n_elem;
    for (arma::uword i = 0; i < free_Q_.n_elem; ++i) {
      const arma::sword row = position_[free_Q_[i]];
      matrix_.add(row, 2 * n + i, -X_[0][free_Q_[i]].imag());
      matrix_.add(n + row, 2 * n + i, X_[0][free_Q_[i]].real());
    }
    for (arma::uword i = 0; i < held_.n_elem; ++i) {
      const arma::sword column = position_[held_[i]];
      matrix_.add(2 * n + i, column, U0[held_[i]].real());
      matrix_.add(2 * n + i, n + column, U0[held_[i]].imag());
    }
    return lu_.factorise(matrix_.end());
  }

  /// Adds A U + D conj(U).
  void add(arma::uword row, arma::uword column, Complex A, Complex D) {
    const arma::sword i = position_[row];
    const arma::sword k = position_[column];
    if (i < 0 || k < 0) return;
    const auto n = static_cast<arma::sword>(free_.n_elem);
    matrix_.add(i, k, A.real() + D.real());
    matrix_.add(i, n + k, D.imag() - A.imag());
    matrix_.add(n + i, k, A.imag() + D.imag());
    matrix_.add(n + i, n + k, A.real() - D.real());
  }

  const IslandProblem& problem_;
  arma::uvec free_;                    // buses whose voltage is to be found
  arma::uvec free_Q_;                  // those of them whose reactive power is, too
  arma::uvec held_;                    // and those whose magnitude is not
  std::vector<arma::sword> position_;  // of each bus in `free_`, -1: none
  SparseAssembly matrix_;
  SparseLu<double> lu_;

  arma::cx_vec conj_C_;
  arma::cx_vec conj_dS_;
  arma::cx_vec I_;
  std::vector<arma::cx_vec> U_;  // the coefficients, order by order
  std::vector<arma::cx_vec> X_;
  std::vector<arma::vec> R_;
  std::vector<arma::vec> Q_;
};

/// The voltages at which nothing is fed into any bus but the slack: Y V = 0 in their rows and V = V in the others.
/// Nothing where Y leaves them open.
std::optional<arma::cx_vec> unloaded_voltages(const IslandProblem& problem, const arma::cx_vec& V) {
  const arma::sp_cx_mat Y = problem.circuit.get_series_admittances().Yseries;
  const std::vector<BusMode>& types = problem.indices.types;
  std::vector<arma::uword> places;
  std::vector<Complex> values;
  const auto add = [&](arma::uword row, arma::uword column, Complex value) {
    places.insert(places.end(), {row, column});
    values.push_back(value);
  };
  for (auto entry = Y.begin(); entry != Y.end(); ++entry) {
    if (types[entry.row()] != BusMode::Slack) add(entry.row(), entry.col(), *entry);
  }
  for (const arma::uword bus : problem.indices.vd) add(bus, bus, 1.0);
  arma::cx_vec rhs(V.n_elem, arma::fill::zeros);
  rhs(problem.indices.vd) = V(problem.indices.vd);
  return solve(arma::sp_cx_mat(arma::umat(places.data(), 2, values.size()), arma::cx_vec(values), V.n_elem, V.n_elem),
               rhs);
}

struct State {
  arma::cx_vec V;
  double error;
};

/// Looks for the best state that series can lead to.
class Search {
 public:
  Search(const IslandProblem& problem, const arma::cx_vec& V, double target, bool jumps)
      : problem_(problem),
        held_(arma::join_cols(problem.indices.pv, problem.indices.pqv)),
        set_points_(arma::abs(V)),
        target_(target),
        jumps_(jumps),
        embedding_(problem),
        best_{V, ac_mismatch(problem, V).error} {}

  const State& best() const { return best_; }
  bool is_done() const { return best_.error <= target_; }

  /// Goes on from the unloaded grid: its state belongs to the solution at which grids run.
  void restart_unloaded() {
    if (auto V = unloaded_voltages(problem_, best_.V)) best_ = state_at(std::move(*V));
  }

  /// Expands up to an order. Gives the order at which the state was found that is now the best, 0 for none.
  std::size_t expand(std::size_t highest_order) {
    const arma::cx_vec start = best_.V;
    std::size_t found = 0;
    if (!embedding_.begin(start)) return found;
    while (embedding_.order() < highest_order && !is_done()) {
      check_interrupt();
      embedding_.add_order();
      if (look_around(start)) found = embedding_.order();
    }
    return found;
  }

 private:
  /// The magnitudes that are held, and what the state leaves open.
  State state_at(arma::cx_vec V) const {
    for (const auto bus : held_) V[bus] = std::polar(set_points_[bus], std::arg(V[bus]));
    const double error = ac_mismatch(problem_, V).error;
    return {std::move(V), error};
  }

  bool look_around(const arma::cx_vec& start) {
    bool is_better = false;
    const auto try_state = [&](arma::cx_vec V) {
      State state = state_at(std::move(V));
      if (!(state.error < best_.error) || !is_voltage_sane(state.V) || has_turned_over(start, state.V)) return false;
      best_ = std::move(state);
      return is_better = true;
    };
    if (embedding_.order() >= 4 && embedding_.order() % 2 == 0) try_state(embedding_.pade_at_1());
    for (const double s : {1.0, 0.5, 0.25, 0.1, 0.05, 0.01, 0.001}) {
      if (!jumps_ && !embedding_.converges_at(s)) continue;
      if (try_state(embedding_.sum_at(s)) || is_better) break;
    }
    return is_better;
  }

  /// Beyond a quarter of a turn from where it began, no bus has got by a series that converges.
  static bool has_turned_over(const arma::cx_vec& from, const arma::cx_vec& to) {
    return arma::any(arma::real(to % arma::conj(from)) <= 0.0);
  }

  const IslandProblem& problem_;
  arma::uvec held_;
  arma::vec set_points_;
  double target_;
  bool jumps_;  // also to sums that diverge: they may lead to a solution that nothing else finds
  Embedding embedding_;
  State best_;
};

}  // namespace

SolverOutcome solve_holomorphic_embedding(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                          Logger& logger) {
  constexpr double far = 0.1;  // per unit, from a solution
  constexpr std::int64_t orders_of_a_series = 6;
  Search search(problem, V, std::min(settings.tolerance, balanced), settings.is_last_resort);
  SolverOutcome outcome;
  if (!(search.best().error <= far)) search.restart_unloaded();
  while (!search.is_done() && outcome.iterations < settings.max_iter) {
    const std::int64_t left = settings.max_iter - outcome.iterations;
    const std::size_t orders = search.expand(std::min(left, orders_of_a_series));
    if (orders == 0) break;
    outcome.iterations += static_cast<std::int64_t>(orders);
  }
  V = search.best().V;
  outcome.error = search.best().error;
  outcome.converged = outcome.error <= settings.tolerance;
  if (!outcome.converged && outcome.iterations < settings.max_iter) {
    logger.add_error("The holomorphic embedding does not converge");
  }
  return outcome;
}

}  // namespace zelk
