#pragma once

#include <map>
#include <set>
#include <string>

#include "engine/io/matpower/arithmetic.hpp"
#include "engine/io/matpower/case.hpp"

namespace zelk {

/// The lines of a case file that compute with its tables, as in
///
///   Vbase = mpc.bus(1, BASE_KV) * 1e3;
///   mpc.branch(:, [BR_R BR_X]) = mpc.branch(:, [BR_R BR_X]) / (Vbase^2 / Sbase);
struct CaseProgram {
  MatpowerCase& data;
  std::map<std::string, arma::mat, std::less<>> variables;
  std::set<std::string, std::less<>> changed_tables;

  /// How many elements the file may still read and write. A real one needs few; nonsense could go on for hours.
  std::size_t budget = 30'000'000;

  /// What expressions can refer to: variables, the names of columns, the base power and the elements of tables.
  NamedValues names();

  /// Carries out an assignment to a variable or to elements of a table, or leaves it out when it can't be.
  void assign(std::string_view target, std::string_view expression);

  /// Goes on without an assignment. One that changes the case is an error in the case's log.
  void leave_out(std::string_view target, std::string reason);
};

}  // namespace zelk
