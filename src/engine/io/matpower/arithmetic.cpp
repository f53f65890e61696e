/*
 * Evaluates the arithmetic of case files while parsing it, without building a tree first. Parser
 * has a method for each level of the grammar below, from comparisons down to operands. Each takes
 * its part off the front of the caller's text and returns the value as a matrix, a plain number
 * being 1 by 1. Names that are neither built-in functions nor constants go to the caller's lookup.
 * Text outside the grammar raises std::invalid_argument through refuse. A flag tells whether
 * blanks separate elements, and brackets switch it while they are open.
 */
#include "engine/io/matpower/arithmetic.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <stdexcept>
#include <utility>

#include "engine/io/text.hpp"

// expression = sum [ (== | ~= | != | <= | >= | < | >) sum ]
// sum        = term { (+ | -) term }
// term       = { + | - } power { (* | / | .* | ./) { + | - } power }
// power      = operand { (^ | .^) { + | - } operand }
// operand    = number | name | name(index, ...) | function(expression) | (expression) | [expression ...] | (~ | !)
// power

namespace zelk {

namespace {

[[noreturn]] void refuse(const char* reason) { throw std::invalid_argument(reason); }

struct Function {
  std::string_view name;
  double (*apply)(double);
};

// The lambdas capture nothing, so they turn into plain function pointers and the table can be
// constexpr.
constexpr Function functions[] = {
    {"sqrt", [](double x) { return std::sqrt(x); }}, {"abs", [](double x) { return std::abs(x); }},
    {"exp", [](double x) { return std::exp(x); }},   {"log", [](double x) { return std::log(x); }},
    {"sin", [](double x) { return std::sin(x); }},   {"asin", [](double x) { return std::asin(x); }},
    {"cos", [](double x) { return std::cos(x); }},   {"acos", [](double x) { return std::acos(x); }},
    {"tan", [](double x) { return std::tan(x); }},   {"atan", [](double x) { return std::atan(x); }}};

constexpr std::pair<std::string_view, double> constants[] = {{"pi", std::numbers::pi},
                                                             {"Inf", std::numeric_limits<double>::infinity()},
                                                             {"inf", std::numeric_limits<double>::infinity()},
                                                             {"NaN", std::numeric_limits<double>::quiet_NaN()},
                                                             {"nan", std::numeric_limits<double>::quiet_NaN()}};

struct Comparison {
  std::string_view sign;
  bool (*holds)(double, double);
};

// The first sign that matches wins, so "<=" and ">=" must stand before "<" and ">". Otherwise "a
// <= b" would be taken as "<" and leave "= b" behind.
constexpr Comparison comparisons[] = {
    {"==", [](double a, double b) { return a == b; }}, {"~=", [](double a, double b) { return a != b; }},
    {"!=", [](double a, double b) { return a != b; }}, {"<=", [](double a, double b) { return a <= b; }},
    {">=", [](double a, double b) { return a >= b; }}, {"<", [](double a, double b) { return a < b; }},
    {">", [](double a, double b) { return a > b; }}};

double apply(char operation, double a, double b) {
  switch (operation) {
    case '+':
      return a + b;
    case '-':
      return a - b;
    case '*':
      return a * b;
    case '/':
      return a / b;
    // This is '^', the one other character that next_operator yields.
    default:
      return std::pow(a, b);
  }
}

struct Operator {
  char operation = 0;      // 0: none follows
  std::size_t length = 0;  // with the blanks in front
};

// Looks ahead without taking anything. For " .* b" it gives '*' and a length of 3: the blank, the
// dot and the star.
Operator next_operator(std::string_view text, bool in_list) {
  const std::size_t blanks = std::ranges::find_if_not(text, is_space) - text.begin();
  text.remove_prefix(blanks);
  const std::size_t dot = text.starts_with('.') ? 1 : 0;
  if (text.size() <= dot) return {};
  const char c = text[dot];
  if (c == '*' || c == '/' || c == '^') return {c, blanks + dot + 1};
  if (dot != 0 || (c != '+' && c != '-')) return {};
  // A sign with a blank before it and none after it starts the next element, so "[a -b]" has two
  // and "[a-b]" has one. The operators above need no such rule, as no element can start with them.
  const bool is_sign = in_list && blanks > 0 && text.size() > 1 && !is_space(text[1]);
  return is_sign ? Operator{} : Operator{c, blanks + 1};
}

class Parser {
 public:
  Parser(std::string_view& text, const NamedValues& names, bool in_list)
      : text_(text), names_(names), in_list_(in_list) {}

  // Takes at most one comparison: "a < b < c" leaves "< c" in the text for the caller. The bool of
  // a comparison is stored as 1 or 0 for each element.
  arma::mat expression() {
    const arma::mat value = sum();
    const std::string_view rest = trim_front(text_);
    for (const auto& [sign, holds] : comparisons) {
      if (!rest.starts_with(sign)) continue;
      text_ = rest.substr(sign.size());
      return combine(holds, value, sum());
    }
    return value;
  }

  /// Between round brackets.
  std::vector<arma::mat> indices() {
    // The text must start with the opening bracket. The loop drops its first character unseen,
    // which is the bracket at first and a comma after that.
    const Nesting nesting(*this, false);
    std::vector<arma::mat> values;
    do {
      text_.remove_prefix(1);
      skip_blanks();
      if (text_.starts_with(':')) {
        text_.remove_prefix(1);
        values.emplace_back();
      } else {
        values.push_back(expression());
        skip_blanks();
        // A second colon is not taken, so "1:2:9" fails in close.
        if (text_.starts_with(':')) {
          text_.remove_prefix(1);
          values.back() = range(values.back(), expression());
        }
      }
      skip_blanks();
    } while (text_.starts_with(','));
    close(')');
    return values;
  }

 private:
  /// Blanks mean something in lists only. Nobody nests brackets as deep as the stack could bear.
  class Nesting {
   public:
    // Keeps the outer flag for the destructor: in "[a (b -c) d]" the round brackets subtract, and
    // after them blanks separate again. The 51st open level is refused.
    Nesting(Parser& parser, bool in_list) : parser_(parser), outer_(std::exchange(parser.in_list_, in_list)) {
      if (++parser_.depth_ > 50) refuse("too many brackets");
    }
    ~Nesting() {
      parser_.in_list_ = outer_;
      --parser_.depth_;
    }

   private:
    Parser& parser_;
    bool outer_;
  };

  void skip_blanks() {
    while (!text_.empty() && is_space(text_.front())) text_.remove_prefix(1);
  }

  void close(char bracket) {
    skip_blanks();
    if (!text_.starts_with(bracket)) refuse("a bracket is missing");
    text_.remove_prefix(1);
  }

  static arma::mat range(const arma::mat& first, const arma::mat& last) {
    // The comparisons are negated so that NaN is refused too. "3:1" fails the first of them, an
    // infinite end the second.
    if (first.n_elem != 1 || last.n_elem != 1 || !(last(0) >= first(0)) || !(last(0) - first(0) < 1e5))
      refuse("no range");
    // regspace gives a column, hence the transposition: "2:4" becomes the row 2 3 4.
    return arma::regspace(first(0), last(0)).t();
  }

  char take_operator(std::string_view wanted) {
    const auto [operation, length] = next_operator(text_, in_list_);
    // An operator of another level stays in the text with its blanks. In "1 * 2 + 3", term stops
    // after the 2 and sum then finds " + 3".
    if (operation == 0 || !wanted.contains(operation)) return 0;
    text_.remove_prefix(length);
    return operation;
  }

  static arma::mat combine(char operation, const arma::mat& a, const arma::mat& b) {
    return combine([operation](double x, double y) { return apply(operation, x, y); }, a, b);
  }

  template <typename Operation>
  static arma::mat combine(Operation operation, const arma::mat& a, const arma::mat& b) {
    // A single value goes with each element of the other side: "[2 4] / 2" is 1 2. Otherwise the
    // shapes must agree, and '*' and '/' pair up elements just as ".*" and "./" do.
    if (a.n_elem != 1 && b.n_elem != 1 && arma::size(a) != arma::size(b)) refuse("the sizes differ");
    arma::mat result(arma::size(a.n_elem == 1 ? b : a));
    for (arma::uword i = 0; i < result.n_elem; ++i) {
      result(i) = operation(a(a.n_elem == 1 ? 0 : i), b(b.n_elem == 1 ? 0 : i));
    }
    return result;
  }

  /// True for a minus.
  bool take_signs() {
    bool negative = false;
    for (skip_blanks(); text_.starts_with('-') || text_.starts_with('+'); skip_blanks()) {
      negative ^= text_.front() == '-';
      text_.remove_prefix(1);
    }
    return negative;
  }

  arma::mat sum() {
    arma::mat value = term();
    while (const char operation = take_operator("+-")) value = combine(operation, value, term());
    return value;
  }

  // Signs are taken before the power and applied after it, so "-2^2" is -4.
  arma::mat term() {
    const auto factor = [&] {
      const bool negative = take_signs();
      const arma::mat value = power();
      return negative ? arma::mat(-value) : value;
    };
    arma::mat value = factor();
    while (const char operation = take_operator("*/")) value = combine(operation, value, factor());
    return value;
  }

  // Goes from left to right: "2^3^2" is 8^2 = 64. The signs of an exponent, as in "2^-1", are
  // taken here because operand knows none.
  arma::mat power() {
    arma::mat value = operand();
    while (take_operator("^")) {
      const bool negative = take_signs();
      const arma::mat exponent = operand();
      value = combine('^', value, negative ? arma::mat(-exponent) : exponent);
    }
    return value;
  }

  arma::mat operand() {
    skip_blanks();
    if (text_.empty()) refuse("a value is missing");
    const char c = text_.front();
    if (c == '[') return list();
    if (c == '~' || c == '!') {
      // This is no bracket, but "~~~x" recurses as brackets do and so counts towards the same
      // limit.
      const Nesting nesting(*this, in_list_);
      text_.remove_prefix(1);
      // Armadillo fills the new matrix with zero, so an element of 0 gives 1 and others give 0. As
      // power is called rather than expression, "~a == b" means (~a) == b.
      return combine([](double x, double y) { return x == y; }, power(), arma::mat(1, 1));
    }
    if (c == '(') {
      const Nesting nesting(*this, false);
      text_.remove_prefix(1);
      const arma::mat value = expression();
      close(')');
      return value;
    }
    if (c == '.' || (c >= '0' && c <= '9')) {
      const std::optional<double> number = take_number(text_);
      if (!number) refuse("no number");
      return arma::mat(1, 1, arma::fill::value(*number));
    }
    return named_value();
  }

  /// A row of values.
  arma::mat list() {
    const Nesting nesting(*this, true);
    text_.remove_prefix(1);
    arma::mat row;
    // At the end of the text expression refuses, so a list that isn't closed can't loop on.
    for (skip_blanks(); !text_.starts_with(']'); skip_blanks()) {
      const arma::mat value = expression();
      if (value.n_rows != 1) refuse("a list of columns");
      row = arma::join_rows(row, value);
      if (row.n_cols > 100) refuse("a long list");
      skip_blanks();
      // The comma is optional, but of two in a row the second is refused, as no value starts with
      // it.
      if (text_.starts_with(',')) text_.remove_prefix(1);
    }
    close(']');
    if (row.is_empty()) refuse("an empty list");
    return row;
  }

  arma::mat named_value() {
    const auto belongs = [](char c) {
      return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    };
    std::size_t end = 0;
    // A dot belongs to the name when a name character follows: "mpc.bus" is one name, while "a.*b"
    // ends it after the a.
    while (end < text_.size() &&
           (belongs(text_[end]) || (text_[end] == '.' && end + 1 < text_.size() && belongs(text_[end + 1])))) {
      ++end;
    }
    if (end == 0) refuse("no value");
    const std::string_view name = text_.substr(0, end);
    text_.remove_prefix(end);
    // "[a (1)]" has two elements, whereas outside a list "a (1)" is an element of a.
    if (!in_list_) skip_blanks();
    const std::vector<arma::mat> arguments = text_.starts_with('(') ? indices() : std::vector<arma::mat>{};
    // Functions and constants come before the caller's names, so a variable called pi can't
    // replace the constant.
    for (const Function& function : functions) {
      if (function.name != name || arguments.size() != 1) continue;
      arma::mat value = arguments.front();
      value.transform(function.apply);
      return value;
    }
    for (const auto& [constant, value] : constants) {
      if (constant == name && arguments.empty()) return arma::mat(1, 1, arma::fill::value(value));
    }
    return names_(name, arguments);
  }

  // The caller's own view: what is taken here is gone there too, even when a later step throws.
  std::string_view& text_;
  // Must outlive the parser. A temporary passed to take_expression does, as it lasts until the
  // call is over.
  const NamedValues& names_;
  bool in_list_;
  int depth_ = 0;
};

}  // namespace

arma::mat take_expression(std::string_view& text, const NamedValues& names, bool in_list) {
  return Parser(text, names, in_list).expression();
}

std::vector<arma::mat> take_indices(std::string_view& text, const NamedValues& names) {
  return Parser(text, names, false).indices();
}

// Comparison signs don't count as operators here.
bool goes_on(std::string_view text) { return next_operator(text, true).operation != 0; }

}  // namespace zelk
