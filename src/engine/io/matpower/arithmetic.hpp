#pragma once

#include <armadillo>
#include <functional>
#include <string_view>
#include <vector>

// The arithmetic that case files hold, in table cells and in program lines: "135/sqrt(3)",
// "mpc.branch(:, [BR_R BR_X]) / (Vbase^2 / Sbase)".

namespace zelk {

/// The value of a name, or its elements at the given indices. An index without elements stands for ":".
using NamedValues = std::function<arma::mat(std::string_view name, const std::vector<arma::mat>& indices)>;

/// Takes an expression off the front of the text. What is no expression raises std::invalid_argument. Within a list, a
/// blank may end it: "1 -2" are two elements, "1 - 2" is one.
arma::mat take_expression(std::string_view& text, const NamedValues& names, bool in_list = false);

/// The same in brackets, as indices are: "(:, 3)".
std::vector<arma::mat> take_indices(std::string_view& text, const NamedValues& names);

/// Whether an operator follows, so that the element of a list goes on.
bool goes_on(std::string_view text);

}  // namespace zelk
