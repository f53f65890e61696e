/*
 * Writes result matrices and vectors as CSV text in memory. Vectors go through the matrix path as
 * a single column, and unsigned ones are converted to doubles first. Sizes are checked before any
 * text is made, then the header and the rows are built separately and joined. Header fields are
 * quoted where needed; numbers never need it.
 */
#include "engine/core/csv.hpp"

#include <charconv>
#include <cmath>
#include <cstdint>
#include <stdexcept>

#include "engine/core/interrupt.hpp"

namespace zelk {

namespace {

// What "%.17g" writes in the C locale. Results are full of zeros and other whole numbers, which need no such care.
void append(std::string& csv, double value) {
  // Enough room for any double: the longest text at 17 digits has 24 characters, with sign, point
  // and a three-digit exponent.
  char digits[32];
  char* const end = digits + sizeof digits;
  // Below 1e17 a whole number has at most 17 digits, so "%.17g" would write it without an
  // exponent, just as an integer: 5.0 gives 5. Negative zero is left out because the integer would
  // lose its sign. NaN and infinity fail the first comparison and take the general path, as does
  // 0.1, which gives 0.10000000000000001.
  const bool whole = std::abs(value) < 1e17 && value == std::trunc(value) && !(value == 0.0 && std::signbit(value));
  csv.append(digits, whole ? std::to_chars(digits, end, static_cast<std::int64_t>(value)).ptr
                           : std::to_chars(digits, end, value, std::chars_format::general, 17).ptr);
}

void append_escaped(std::string& csv, const std::string& text) {
  if (text.find_first_of(",\"\n\r") == std::string::npos) {
    csv += text;
    return;
  }
  csv += '"';
  // Quotes inside the field are doubled, so a"b becomes "a""b".
  for (const char c : text) csv.append(c == '"' ? 2 : 1, c);
  csv += '"';
}

}  // namespace

std::string double_to_text(double value) {
  std::string text;
  append(text, value);
  return text;
}

void write_csv_row(std::string& csv, const std::vector<std::string>& fields) {
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (i > 0) csv += ',';
    append_escaped(csv, fields[i]);
  }
  csv += '\n';
}

// The headers here are those of the value columns only; the index column's own header is not
// counted.
void check_matrix_size(const arma::vec& row_index, const std::vector<std::string>& headers, arma::SizeMat size) {
  if (row_index.n_elem != size.n_rows) {
    throw std::runtime_error("Result row count does not match the row index array");
  }
  if (headers.size() != size.n_cols) {
    throw std::runtime_error("Result column count does not match the metadata headers");
  }
}

std::string make_csv_header(const std::string& index_header, const std::vector<std::string>& headers) {
  std::string csv;
  std::vector<std::string> header_row = {index_header};
  header_row.insert(header_row.end(), headers.begin(), headers.end());
  write_csv_row(csv, header_row);
  return csv;
}

// Sizes are not compared here, so a caller that builds the parts itself needs check_matrix_size
// first.
std::string make_csv_rows(const arma::vec& row_index, const arma::mat& values) {
  std::string csv;
  for (arma::uword row = 0; row < values.n_rows; ++row) {
    // Asked once for each row, so a long export can be stopped; the exception discards the text
    // made so far.
    check_interrupt();
    append(csv, row_index[row]);
    for (arma::uword column = 0; column < values.n_cols; ++column) {
      csv += ',';
      append(csv, values.at(row, column));
    }
    csv += '\n';
  }
  return csv;
}

std::string make_matrix_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::vector<std::string>& headers, const arma::mat& values) {
  check_matrix_size(row_index, headers, arma::size(values));
  return make_csv_header(index_header, headers) + make_csv_rows(row_index, values);
}

std::string make_vector_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::string& value_header, const arma::vec& values) {
  // Checked ahead of the matrix check so that the message speaks of a vector.
  if (row_index.n_elem != values.n_elem) {
    throw std::runtime_error("Result vector size does not match the row index array");
  }
  return make_matrix_csv(index_header, row_index, {value_header}, values);
}

std::string make_vector_csv(const std::string& index_header, const arma::vec& row_index,
                            const std::string& value_header, const arma::uvec& values) {
  return make_vector_csv(index_header, row_index, value_header, arma::conv_to<arma::vec>::from(values));
}

}  // namespace zelk
