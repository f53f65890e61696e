/*
 * Prints the vectors and the Jacobian of any formulation as tab-separated text on standard output,
 * labelled with the names that the derived class gives. Sizes are compared with the names first,
 * so a mismatch throws before anything is printed.
 */
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

#include <cstdio>
#include <stdexcept>

namespace zelk {

namespace {

void print_named(const arma::vec& values, const std::vector<std::string>& names, const std::string& title) {
  if (values.n_elem != names.size()) throw std::logic_error("A formulation's values and their names do not match");
  std::printf("%s\n", title.c_str());
  for (std::size_t i = 0; i < names.size(); ++i) std::printf("%s\t%f\n", names[i].c_str(), values[i]);
}

}  // namespace

void PfFormulationTemplate::print_x(const arma::vec& x, const std::string& title) const {
  print_named(x, x_names(), title);
}

void PfFormulationTemplate::print_fx(const arma::vec& fx, const std::string& title) const {
  print_named(fx, fx_names(), title);
}

void PfFormulationTemplate::print_J(const arma::sp_mat& J, const std::string& title) const {
  const std::vector<std::string> columns = x_names();
  const std::vector<std::string> rows = fx_names();
  // Rows are equations and columns are unknowns, so each side is checked against its own list.
  if (J.n_rows != rows.size() || J.n_cols != columns.size()) {
    throw std::logic_error("A formulation's Jacobian and its names do not match");
  }
  // The tab after the title leaves a blank corner above the row names.
  std::printf("%s\n\t", title.c_str());
  for (const std::string& column : columns) std::printf("%s\t", column.c_str());
  std::printf("\n");
  for (std::size_t i = 0; i < rows.size(); ++i) {
    std::printf("%s\t", rows[i].c_str());
    // Places outside the sparse pattern are printed as zeros, so the output grows with rows times
    // columns.
    for (std::size_t j = 0; j < columns.size(); ++j) std::printf("%f\t", static_cast<double>(J(i, j)));
    std::printf("\n");
  }
}

}  // namespace zelk
