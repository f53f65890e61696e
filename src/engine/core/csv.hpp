#pragma once

#include <armadillo>
#include <string>
#include <vector>

namespace zelk {

// The CSV files of the exports: a comma between fields, a line feed after every line, numbers with 17 digits whatever
// the locale.

std::string double_to_text(double value);
/// Fields that hold a comma, a double quote or a line end stand in double quotes.
void write_csv_row(std::string& csv, const std::vector<std::string>& fields);

/// Throws when a matrix of that size has another number of rows than the index or of columns than there are headers.
void check_matrix_size(const arma::vec& row_index, const std::vector<std::string>& headers, arma::SizeMat size);

// The two parts of a matrix's file: the headers, and one line for each row, its index first.
std::string make_csv_header(const std::string& index_header, const std::vector<std::string>& headers);
std::string make_csv_rows(const arma::vec& row_index, const arma::mat& values);

// Whole files. Sizes that do not match are refused.
std::string make_matrix_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::vector<std::string>& headers, const arma::mat& values);
std::string make_vector_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::string& value_header, const arma::vec& values);
std::string make_vector_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::string& value_header, const arma::uvec& values);

}  // namespace zelk
