/*
 * Checks the CSV text of rows, numbers and tables, and the archive entries that results are turned
 * into. Tables have a row for each time step, whereas the result matrices have a row for each
 * device, so they are transposed on the way. An entry carries functions that produce its text
 * piece by piece, which whole_text calls in order.
 */
#include "engine/core/csv.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <locale>
#include <random>

#include "engine/core/results_export.hpp"

using namespace zelk;

namespace {

std::string whole_text(const ZipEntry& entry) {
  std::string text;
  for (const auto& part : entry.parts) text += part();
  return text;
}

}  // namespace

TEST_CASE("fields are quoted only where they need it") {
  // A comma, a quote or a line end calls for quotes, and blanks at the ends do not. A quote inside
  // is doubled.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""}, {"  plain text ", "  plain text "}, {"a,b", "\"a,b\""}, {"a\"b", "\"a\"\"b\""}, {"\r", "\"\r\""},
  };
  for (const auto& [text, field] : cases) {
    std::string row;
    write_csv_row(row, {text});
    CHECK(row == std::string(field) + "\n");
  }
  std::string csv;
  write_csv_row(csv, {"a", "", "b,c"});
  // A row without fields is still a line.
  write_csv_row(csv, {});
  CHECK(csv == "a,,\"b,c\"\n\n");
}

TEST_CASE("numbers have 17 digits, as printf writes them in the C locale") {
  // A locale that would write 1234.5 as 1.234,5 wherever a stream formats the number.
  struct Comma : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  // The new locale owns the facet and deletes it, so there is no delete here.
  const std::locale before = std::locale::global(std::locale(std::locale(), new Comma));
  // The powers of ten lie on both sides of a change in %.17g: 1e16 is written out in 17 digits,
  // 1e17 becomes 1e+17. 5e-324 is the smallest double above zero.
  std::vector<double> numbers = {
      0.0, -0.0, 1,    3,     0.1,    1e20,     1.5e-7,    1e16, 1e17, -1e17, 123456789012345678.0,
      -7,  2.5,  1e-5, 1e300, 5e-324, INFINITY, -INFINITY, NAN,  -NAN};
  std::mt19937_64 random(1);
  for (int i = 0; i < 10'000; ++i) {
    // Random bits reach every exponent, subnormal numbers and NaN, which a uniform distribution
    // would hardly do.
    const std::uint64_t bits = random();
    std::memcpy(&numbers.emplace_back(), &bits, sizeof bits);
  }
  for (const double number : numbers) {
    // The longest text has 24 characters, as in -1.7976931348623157e+308.
    char expected[32];
    std::snprintf(expected, sizeof expected, "%.17g", number);
    REQUIRE(double_to_text(number) == expected);
  }
  // The global locale belongs to the whole process, so later cases need the old one back.
  std::locale::global(before);
}

TEST_CASE("a matrix is a table with an index") {
  const arma::mat values = {{1, 0.5, 3}, {4, -5, 6}};
  CHECK(make_matrix_csv("time", {0, 1}, {"a", "b,c", "d"}, values) == "time,a,\"b,c\",d\n0,1,0.5,3\n1,4,-5,6\n");
  CHECK(make_vector_csv("time", {0.5, 1.5}, "v", arma::uvec{7, 12}) == "time,v\n0.5,7\n1.5,12\n");
  // Two rows of values against one time, and below three columns against one name.
  CHECK_THROWS_WITH(make_matrix_csv("time", {0}, {"a"}, values), "Result row count does not match the row index array");
  CHECK_THROWS_WITH(make_matrix_csv("time", {0, 1}, {"a"}, values),
                    "Result column count does not match the metadata headers");
  CHECK_THROWS_WITH(make_vector_csv("time", {0}, "v", arma::vec{7, 12}),
                    "Result vector size does not match the row index array");
}

TEST_CASE("results become the entries of an archive") {
  const arma::vec time = {0, 1};
  const std::vector<std::string> devices = {"a"};
  const std::vector<std::string> nobody;
  // One device over two steps, 1+3i and 2+4i. The real and imaginary parts go to separate files,
  // ending in _r and _i.
  const arma::cx_rowvec S = {{1, 3}, {2, 4}};
  const arma::urowvec on = {1, 0};
  std::vector<ZipEntry> entries;
  add_results(entries, "bus_s", time, devices, S);
  add_results(entries, "on", time, devices, on);
  // Results without devices add no entry, and neither does the empty vector below.
  add_results(entries, "hvdc", time, nobody, arma::mat(0, 2));
  add_results(entries, "error", time, arma::vec{0.5, 0.25});
  add_results(entries, "converged", time, arma::uvec());
  // Three steps against two times. The count of entries below shows that the refused result left
  // nothing behind.
  CHECK_THROWS_AS(add_results(entries, "bad", time, devices, arma::mat(1, 3)), std::runtime_error);

  const std::pair<const char*, const char*> expected[] = {
      {"results/bus_s_r.csv", "time,a\n0,1\n1,2\n"},
      {"results/bus_s_i.csv", "time,a\n0,3\n1,4\n"},
      {"results/on.csv", "time,a\n0,1\n1,0\n"},
      {"results/error.csv", "time,error\n0,0.5\n1,0.25\n"},
  };
  REQUIRE(entries.size() == std::size(expected));
  for (std::size_t i = 0; i < entries.size(); ++i) {
    CHECK(entries[i].name == expected[i].first);
    CHECK(entries[i].parts.size() == 1);  // each part may start a thread
    CHECK(whole_text(entries[i]) == expected[i].second);
  }
}

TEST_CASE("a long series is made in parts") {
  const arma::vec time = arma::regspace(0, 19'999);
  const std::vector<std::string> devices = {"a", "b"};
  const arma::mat values(devices.size(), time.n_elem, arma::fill::randu);
  std::vector<ZipEntry> entries;
  add_results(entries, "values", time, devices, values);
  CHECK(entries.at(0).parts.size() > 2);
  // The joined parts must equal the table made in one go, so the header comes once and no row is
  // lost or repeated where two parts meet. The transpose gives make_matrix_csv its row for each
  // step.
  CHECK(whole_text(entries[0]) == make_matrix_csv("time", time, devices, values.t()));
}
