/*
 * Gives Python a class of symbolic expressions, with its operators, functions, evaluation and
 * derivatives. Python objects hold the nodes through std::shared_ptr, so they share ownership of
 * them with the engine. Arguments made by `expression` refuse None at the call, while `eval`,
 * `simplify` and the text methods check their own object with `valid`. `bind_expressions` runs the
 * three steps in order: `Const` and `Var` derive from `Expr`, and pybind11 must know a base class
 * before the classes derived from it.
 */
#include "engine/symbolic/expression.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

using ExprClass = py::class_<Expr, std::shared_ptr<Expr>>;

/// An argument that is an expression: without this, None would be one too.
py::arg expression(const char* name) { return py::arg(name).none(false); }

/// The expression that a method is called on: Python can call one on None, or on an object that was never initialised.
const Expr& valid(const ExprPtr& self) {
  // Throwing here turns what would be a null dereference into a TypeError in Python.
  if (!self) throw py::type_error("None is no expression");
  return *self;
}

/// Binds `__<name>__` over two expressions or an expression and a number, and `__r<name>__` for a number on the left.
void def_operator(ExprClass& cls, const std::string& name, ExprPtr (*operation)(ExprPtr, ExprPtr)) {
  const std::string method = "__" + name + "__", reflected = "__r" + name + "__";
  // With py::is_operator, a call that fits no overload returns NotImplemented instead of raising,
  // so Python can still ask the other operand. `x + None` thus ends as Python's own TypeError,
  // since `expression` refuses None and None is no double.
  cls.def(method.c_str(), operation, expression("other"), py::is_operator());
  cls.def(
      method.c_str(), [operation](ExprPtr self, double other) { return operation(self, make_const(other)); },
      py::arg("other"), py::is_operator());
  // Python comes here for `2 - x`: int can't subtract an Expr, so `x.__rsub__(2)` is called. The
  // number has to be the first operand of `operation`, or the result would be x - 2.
  cls.def(
      reflected.c_str(), [operation](ExprPtr self, double other) { return operation(make_const(other), self); },
      py::arg("other"), py::is_operator());
}

void bind_expr(py::module_& m) {
  ExprClass cls(m, "Expr",
                "A symbolic expression, made of variables, numbers, the operators + - * / ** and functions such as "
                "sin.\n\nIt never changes: every operation returns a new one. Numbers carry no units.");
  cls.def(
         "eval",
         [](const ExprPtr& self, const py::kwargs& values) {
           // `valid` runs first, then the cast, then the evaluation: a value that doesn't convert
           // to a double throws before anything is computed.
           return valid(self).eval(values.cast<std::unordered_map<std::string, double>>());
         },
         "The value, with a number for each variable's name: (x * y).eval(x=2, y=3).")
      .def(
          "eval_ptr",
          [](ExprPtr self, const py::dict& values) {
            ExprValues bindings;
            for (const auto& [variable, value] : values) bindings[variable.cast<ExprPtr>()] = value.cast<double>();
            return sym_eval(self, bindings);
          },
          py::arg("values"),
          "The value, with a number for each variable itself: (x * y).eval_ptr({x: 2, y: 3}). Variables made apart are "
          "different ones, even if their names are equal.")
      .def("diff", &sym_diff, expression("var"), py::arg("order") = 1,
           "The derivative with respect to a variable. It is not simplified.\n\n:param var: The variable, found by its "
           "name.\n:param order: 1 for the first derivative, 2 for the second, and so on.")
      .def(
          "simplify", [](const ExprPtr& self) { return valid(self).simplify(); },
          "The expression with its constant parts computed, and without terms of 0, factors of 1, and powers of 0 and "
          "1.")
      .def("__str__", [](const ExprPtr& self) { return valid(self).to_string(); })
      .def("__repr__", [](const ExprPtr& self) { return "Expr(" + valid(self).to_string() + ")"; });

  // The type of the parameter `operation` picks the overload that takes two expressions.
  def_operator(cls, "add", operator+);
  def_operator(cls, "sub", operator-);
  def_operator(cls, "mul", operator*);
  def_operator(cls, "truediv", operator/);
  // Power gets one more overload, which takes any object. A wrong exponent therefore isn't
  // answered with NotImplemented: for `x ** "a"` the cast to double throws.
  def_operator(cls, "pow", pow);
  // Whatever else stands as an exponent must be a number.
  cls.def(
      "__pow__", [](ExprPtr self, const py::object& other) { return pow(self, make_const(other.cast<double>())); },
      py::arg("other"), py::is_operator());
}

void bind_leaves(py::module_& m) {
  // The holder is a std::shared_ptr as it is for `Expr`, so that a `Const` or `Var` can be passed
  // wherever an ExprPtr is expected.
  py::class_<Const, Expr, std::shared_ptr<Const>>(m, "Const", "A number as an expression.")
      .def(py::init<double>(), py::arg("value"))
      .def_readonly("value", &Const::value, "The number.");
  py::class_<Var, Expr, std::shared_ptr<Var>>(m, "Var", "A variable.")
      .def(py::init<std::string>(), py::arg("name"))
      .def_readonly("name", &Var::name, "The name that `eval` and `diff` know it by.");
  m.def("make_var", &make_var, py::arg("name"), "A new variable.");
  m.def("make_const", &make_const, py::arg("value"), "A number as an expression.");
}

void bind_expression_functions(py::module_& m) {
  // The type of `function` picks the overload for expressions from names that the C math library
  // has as well. `m` is captured by reference, which is enough because `def` isn't used after this
  // function returns.
  const auto def = [&m](const char* name, ExprPtr (*function)(ExprPtr), const char* doc) {
    m.def(name, function, expression("arg"), py::pos_only(), doc);
  };
  def("sin", sin, "The sine of an expression in radians.");
  def("cos", cos, "The cosine of an expression in radians.");
  def("tan", tan, "The tangent of an expression in radians.");
  def("asin", asin, "The arcsine of an expression, in radians.");
  def("acos", acos, "The arccosine of an expression, in radians.");
  def("atan", atan, "The arctangent of an expression, in radians.");
  def("sinh", sinh, "The hyperbolic sine of an expression.");
  def("cosh", cosh, "The hyperbolic cosine of an expression.");
  def("exp", exp, "e to the power of an expression.");
  def("log", log, "The natural logarithm of an expression.");
  def("sqrt", sqrt, "The square root of an expression.");
  m.def("pow", &pow, expression("base"), expression("exponent"), py::pos_only(),
        "One expression to the power of another.");
  m.def("sym_eval", &sym_eval, expression("expr"), py::arg("bindings"),
        "The value of an expression, with a number for each variable itself: sym_eval(x * y, {x: 2, y: 3}).");
  // The default order is written here and at `Expr.diff`: change both together, or the two calls
  // would give different derivatives.
  m.def("sym_diff", &sym_diff, expression("expr"), expression("var"), py::arg("order") = 1,
        "The derivative of an expression with respect to a variable, as `Expr.diff` gives it.");
}

}  // namespace

void bind_expressions(py::module_& m) {
  bind_expr(m);
  bind_leaves(m);
  bind_expression_functions(m);
}

}  // namespace zelk
