#pragma once

#include <armadillo>

namespace zelk {

/// The entry of an increasing table that lies nearest to x; halfway between two it is the upper one. A table that does
/// not increase up to x is reported on standard error, and x comes back as it is.
double nearest_table_value(const arma::vec& table, double x);

}  // namespace zelk
