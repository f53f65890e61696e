/*
 * Lets Python write linear programs as formulas and solve them. Operators turn variables and
 * numbers into expressions, comparisons turn these into constraints, `add_cst` puts a constraint
 * into a model as a row, and `solve` returns a result that is read by variable or by row. Sums of
 * expressions work in place for speed, so the code must know whether a Python object owns its
 * value or is a view into another. The shared pointer that holds the value tells this, and the
 * operators that change something and `add_cst` depend on it.
 */
#include "engine/lp/model.hpp"

#include "engine/core/format.hpp"
#include "python/bind.hpp"
#include "python/enumeration_texts.hpp"

namespace zelk {

namespace {

/// Unlike the enumerations of devices, these compare with integers, and their members stand in the module too.
template <typename E>
void bind_lp_enum(py::module_& m, const char* name) {
  // The class is registered for this extension module alone, so another one can bind a type of the
  // same name without a clash. `enum_base` works on this handmade class and supplies the table of
  // members.
  py::class_<E> cls(m, name, py::module_local(), summary_of(name));
  py::detail::enum_base base(cls, m);
  base.init(/*is_arithmetic=*/false, /*is_convertible=*/true);
  const auto to_int = [](E member) { return static_cast<int>(member); };
  cls.def(py::init([](int value) { return static_cast<E>(value); }), py::arg("value"))
      .def("__int__", to_int)
      .def("__index__", to_int)
      .def(
          "__eq__",
          [to_int](E member, py::handle other) {
            return (py::isinstance<E>(other) || py::isinstance<py::int_>(other)) &&
                   py::int_(to_int(member)).equal(py::int_(py::reinterpret_borrow<py::object>(other)));
          },
          py::arg("other"))
      .def(
          "__setstate__",
          [](py::detail::value_and_holder& object, int value) { object.value_ptr() = new E(static_cast<E>(value)); },
          py::detail::is_new_style_constructor(), py::arg("state"))
      .def_property_readonly("value", to_int);
  // `enum_base` throws if a name comes twice within one enumeration.
  for (const EnumMember& member : enum_members<E>()) {
    base.value(member.name, py::cast(static_cast<E>(member.value)), text_of(name, member));
  }
  // Copies the members that exist by now into the module, so it has to follow the loop.
  // Enumerations that are exported into the same module share its names: of two equal ones, the
  // later would replace the earlier.
  base.export_values();
}

/// The pointer with which a Python object holds its value. There is none behind a view into another object.
template <typename T>
const std::shared_ptr<T>* holder_of(T& value) {
  // pybind11 looks the address up among its live objects, so a reference that came in as an
  // argument leads back to its own Python object. The pointer returned points into that object and
  // is valid only while the caller's argument lives. T must be bound with a `std::shared_ptr`
  // holder, as LpVar, LpExp and LpCst are.
  const py::object object = py::cast(value, py::return_value_policy::reference);
  auto holder = reinterpret_cast<py::detail::instance*>(object.ptr())->get_value_and_holder();
  return holder.holder_constructed() ? &holder.template holder<std::shared_ptr<T>>() : nullptr;
}

/// The left-hand side of an operation that changes it.
LpExp& changeable(LpExp& expression) {
  // Without this test, `c.expr + z` would silently add z to the constraint c. Python gets a
  // RuntimeError instead, and the expression stays as it was, because the test comes before the
  // change. `1 * c.expr + z` works, since the product is a new object with a holder.
  if (holder_of(expression)) return expression;
  throw std::runtime_error(
      "LpExp: the expression of a constraint cannot be the left-hand side of +, +=, -=, *= or /=; 1 * expr is a copy");
}

// What the operators of expressions take in place of the operands that Python hands over.
LpExp term(const LpVar& var) { return LpExp::fromVar(var); }
// By reference, so that an expression on the right-hand side is read without a copy. Where the
// left-hand side must stay unchanged, callers copy it themselves with `LpExp(term(a))`.
const LpExp& term(const LpExp& expression) { return expression; }
double term(double number) { return number; }

// The left-hand side is copied, so neither a comparison nor a subtraction changes its operands: `e
// - y` leaves e alone, unlike `e + y`. `py::is_operator` returns NotImplemented for a foreign
// type, after which Python tries the other operand: `18 >= e` ends up as `e <= 18`. `==` makes a
// constraint and not a truth value, so compare variables by `idx`.
template <typename Left, typename Right, typename Class>
void def_comparisons(Class& cls) {
  cls.def(
         "__le__", [](const Left& a, const Right& b) { return LpExp(term(a)) <= term(b); }, py::is_operator())
      .def(
          "__ge__", [](const Left& a, const Right& b) { return LpExp(term(a)) >= term(b); }, py::is_operator())
      .def(
          "__eq__", [](const Left& a, const Right& b) { return LpExp(term(a)) == term(b); }, py::is_operator())
      .def("__sub__", [](const Left& a, const Right& b) { return LpExp(term(a)) - term(b); }, py::is_operator());
}

/// The operators whose results are new, and which variables and expressions share.
template <typename Left, typename Class>
void def_operators(Class& cls) {
  def_comparisons<Left, LpVar>(cls);
  def_comparisons<Left, LpExp>(cls);
  def_comparisons<Left, double>(cls);
  // The factor can only be a number. For `x * y` both sides return NotImplemented and Python
  // raises a TypeError, which keeps the expressions linear.
  const auto times = [](const Left& a, double x) { return LpExp(term(a)) * x; };
  // `sum()` starts with 0, so its first step is `0 + e`, which comes here and makes a new
  // expression. The steps after it extend that one in place. A sum over many expressions therefore
  // copies the first and changes none of them.
  cls.def(
         "__radd__", [](const Left& a, double x) { return LpExp(term(a)) + x; }, py::is_operator())
      .def(
          "__rsub__", [](const Left& a, double x) { return x - LpExp(term(a)); }, py::is_operator())
      .def("__mul__", times, py::is_operator())
      .def("__rmul__", times, py::is_operator())
      .def(
          "__neg__", [](const Left& a) { return -LpExp(term(a)); }, py::is_operator())
      .def("__rle__", [](const Left& a, double x) { return x <= LpExp(term(a)); })
      .def("__rge__", [](const Left& a, double x) { return x >= LpExp(term(a)); })
      .def("__req__", [](const Left& a, double x) { return x == LpExp(term(a)); });
}

template <typename Right, typename Class>
void def_variable_sums(Class& cls) {
  // Sums of variables are apart from those of expressions because a variable cannot take up terms.
  // `v += 3` builds the expression v + 3 and binds the name v to it; the variable itself, and the
  // model that it belongs to, stay as they were.
  const auto add = [](const LpVar& a, const Right& b) { return term(a) + term(b); };
  cls.def("__add__", add, py::is_operator())
      .def("__iadd__", add, py::is_operator())
      .def("__isub__", [](const LpVar& a, const Right& b) { return term(a) - term(b); }, py::is_operator());
}

constexpr const char* variable_doc = R"(A variable of a model: a quantity that the solver chooses.

Variables and numbers combine with +, -, * and / into expressions, and with <=, >= and == into constraints:
3 * x + 2 * y <= 18.)";

void bind_variable(py::class_<LpVar, LpVarPtr>& cls) {
  cls.def(py::init<std::int32_t, std::string, double, double, bool>(), py::arg("i"), py::arg("name"),
          py::arg("lb") = 1e-20, py::arg("ub") = 1e20, py::arg("is_int") = true,
          "A variable of no model, which stands for the one in position i. LpModel.add_var makes those of a model.")
      .def_readwrite("name", &LpVar::name, "Name of the variable.")
      .def_readwrite("lb", &LpVar::lb, "Lower bound; -1e20 is none.")
      .def_readwrite("ub", &LpVar::ub, "Upper bound; 1e20 is none.")
      .def_readwrite("is_int", &LpVar::is_int, "Whether only integers are allowed.")
      .def_readonly("idx", &LpVar::idx, "Position in the model.")
      .def("__str__", [](const LpVar& var) { return var.name; })
      .def("__repr__", [](const LpVar& var) { return var.name; })
      .def("copy", &LpVar::copy, "A variable with the same fields that belongs to no model.");
  def_operators<LpVar>(cls);
  def_variable_sums<LpVar>(cls);
  def_variable_sums<LpExp>(cls);
  def_variable_sums<double>(cls);
  cls.def(
         "__imul__", [](const LpVar& a, double x) { return term(a) * x; }, py::is_operator())
      .def(
          "__truediv__", [](const LpVarPtr& a, double x) { return a / x; }, py::is_operator())
      .def("__itruediv__", [](const LpVar& a, double x) { return term(a) /= x; }, py::is_operator());
}

/// + changes its left-hand side as += does, so that a long sum copies nothing.
template <typename Right, typename Class>
void def_expression_sums(Class& cls) {
  constexpr auto reference = py::return_value_policy::reference;
  // The result is the left operand itself. Its address has a Python object already, and pybind11
  // returns that one instead of making a second.
  const auto add = [](LpExp& a, const Right& b) -> LpExp& { return changeable(a) += term(b); };
  cls.def("__add__", add, reference, py::is_operator())
      .def("__iadd__", add, reference, py::is_operator())
      .def(
          "__isub__", [](LpExp& a, const Right& b) -> LpExp& { return changeable(a) -= term(b); }, reference,
          py::is_operator());
}

constexpr const char* expression_doc = R"(A linear expression: offset + 3 * x + 2 * y.

For speed, + extends the expression on its left: after f = e + x, e and f are the same object and both hold x. This
makes sum() fast. All other operators return new expressions, and 1 * e is a copy.)";

void bind_expression(py::class_<LpExp, LpExpPtr>& cls) {
  constexpr auto reference = py::return_value_policy::reference;
  // `repr()` passes nothing but the object, so the second `__repr__` answers it with the number of
  // terms. The first needs the variables of the model to write the names.
  cls.def(py::init<>())
      .def_readwrite("offset", &LpExp::offset, "The constant of the expression.")
      .def_readonly("coefficients", &LpExp::coefficients, "The factor of each variable.")
      .def("prune_zeros", &LpExp::prune_zeros, py::arg("eps"), "Removes the terms whose coefficient is at most eps.")
      .def("__str__", &LpExp::toString, "The terms as text. The first argument is the model's vars.")
      .def("__repr__", &LpExp::toString)
      .def("__repr__", [](const LpExp& e) { return zelk::format("<LpExp of {} terms>", e.coefficients.size()); });
  def_operators<LpExp>(cls);
  def_expression_sums<LpExp>(cls);
  def_expression_sums<LpVar>(cls);
  def_expression_sums<double>(cls);
  cls.def(
         "__imul__", [](LpExp& a, double x) -> LpExp& { return changeable(a) *= x; }, reference, py::is_operator())
      .def(
          "__truediv__", [](const LpExp& a, double x) { return a / x; }, py::is_operator())
      .def(
          "__itruediv__", [](LpExp& a, double x) -> LpExp& { return changeable(a) /= x; }, reference,
          py::is_operator());
}

constexpr const char* constraint_doc = R"(A constraint, made by comparing: 3 * x + 2 * y <= 18.

Python reads 1 <= e <= 5 as (1 <= e) and (e <= 5), of which only the second half is left: add both on their own.)";

void bind_constraint(py::class_<LpCst, LpCstPtr>& cls) {
  // `3 * x + 2 <= 18` has the offset 2 and `val` 18, so `val_total` is 16. `expr` refers into the
  // constraint and has no holder of its own, which is how `changeable` recognises and refuses it.
  cls.def_readonly("sense", &LpCst::sense, "LEQ, GEQ or EQ.")
      .def_readonly("val", &LpCst::val, "The right-hand side.")
      .def_property_readonly("val_total", &LpCst::val_total, "The right-hand side less the offset of the left.")
      .def_readonly("expr", &LpCst::expr, "The left-hand side, as a view: 1 * expr is a copy.")
      .def_readonly("idx", &LpCst::idx, "Position in the model.")
      .def("__str__", &LpCst::toString, "The row as text. The argument is the model's vars.")
      .def("__repr__", &LpCst::toString)
      .def("__repr__", [](const LpCst& c) { return zelk::format("<LpCst of {} terms>", c.expr.coefficients.size()); });
}

/// Takes the terms and the name out of the constraint, unless a model holds it.
LpCst add_constraint(LpModel& model, LpCst& constraint, std::string name) {
  // Python names do not raise this count: after `d = c` it is still 1. It is above 1 when C++ code
  // shares the constraint, as a model does with its rows. Such a constraint, or a view, is passed
  // on without being emptied, so the model that holds it keeps its terms.
  const LpCstPtr* holder = holder_of(constraint);
  if (!holder || holder->use_count() > 1) return *model.add_cst(constraint, std::move(name));
  // A second `add_cst` with the same object would add a row without terms. Both conditions are
  // needed: a constraint that is empty but was never taken may still be added. The test precedes
  // every change, so a refused call leaves the constraint as it was.
  if (constraint.is_in_model && constraint.expr.coefficients.empty()) {
    throw std::invalid_argument("LpModel.add_cst: a model has taken the terms of this constraint already");
  }
  LpCst row = constraint;
  // Only the terms and the name go. The sense, the right-hand side and the offset remain in the
  // caller's object.
  constraint.expr.coefficients.clear();
  constraint.name.clear();
  const LpCstPtr stored = model.add_cst(std::move(row), std::move(name));
  // The model assigns the position, so it is known only now. The emptied constraint keeps it and
  // still tells which row it became; the mark makes the test above work at the next call.
  constraint.idx = stored->idx;
  constraint.is_in_model = true;
  // A copy with its terms, and not the model's own row: Python gets an object that it owns alone.
  return *stored;
}

constexpr const char* model_doc = R"(A linear program, with integers or without.

    model = LpModel("farm")
    wheat = model.add_var("wheat", lb=0, ub=40)
    maize = model.add_var("maize", lb=0)
    land = model.add_cst(wheat + maize <= 100, "land")
    model.maximize(2 * wheat + 1.5 * maize)
    result = model.solve()
    result.getPrimal(wheat)    # 40
    result.getCstDual(land)    # 1.5: what one more hectare is worth

An expression grows with +: after total + z, total holds z as well, and 1 * total is a copy.)";

void bind_model(py::class_<LpModel>& cls) {
  // `minimize` and `maximize` have a second overload for a bare variable, because LpVar is not
  // converted to LpExp implicitly. `add_cst` is the function above and not the method of LpModel,
  // which would leave the caller's constraint full. The default solver is converted to Python
  // here, so MIPSolvers must be known to pybind11 before this runs.
  cls.def(py::init<std::string>(), py::arg("name") = "")
      .def_readwrite("name", &LpModel::name, "Name of the model.")
      .def("add_var", &LpModel::add_var, py::arg("name"), py::arg("lb") = -lp_infinity, py::arg("ub") = lp_infinity,
           "Adds a continuous variable. Bounds of 1e20 are none.")
      .def("add_int", &LpModel::add_int, py::arg("name"), py::arg("lb") = -lp_infinity, py::arg("ub") = lp_infinity,
           "Adds an integer variable. Narrow bounds help the solver much.")
      .def("add_bin", &LpModel::add_bin, py::arg("name"), "Adds a variable that is 0 or 1.")
      .def_property_readonly("vars", &LpModel::vars, "The variables, in a new list.")
      .def("set_var_bounds", &LpModel::set_var_bounds, py::arg("var"), py::arg("lb"), py::arg("ub"),
           "Replaces the bounds of a variable. Bounds of 1e20 are none.")
      .def("add_cst", &add_constraint, py::arg("c"), py::arg("name") = "",
           R"(Adds a constraint as the next row, and returns a copy of this row.

For speed the row takes the terms out of c, which is empty afterwards: go on with the constraint that is returned.)")
      .def_property("constraints", &LpModel::constraints, &LpModel::set_constraints,
                    "The rows, in a new list. Assigning a list makes copies of its constraints the rows.")
      .def_static(
          "col", [](const LpVar& var) { return static_cast<std::uint64_t>(var.idx); }, py::arg("var"),
          "The position of a variable.")
      .def("objective", py::overload_cast<LpExp>(&LpModel::objective), py::arg("expr"),
           "Sets what is minimised or maximised, and leaves which of the two.")
      .def("minimize", &LpModel::minimize, py::arg("expr"), "Sets what is minimised.")
      .def(
          "minimize", [](LpModel& model, const LpVar& var) { model.minimize(term(var)); }, py::arg("var"),
          "Sets the variable that is minimised.")
      .def("maximize", &LpModel::maximize, py::arg("expr"), "Sets what is maximised.")
      .def(
          "maximize", [](LpModel& model, const LpVar& var) { model.maximize(term(var)); }, py::arg("var"),
          "Sets the variable that is maximised.")
      .def(
          "solve", [](const LpModel& model, MIPSolvers solver, bool verbose) { return model.solve(solver, verbose); },
          py::arg("solver") = MIPSolvers::HIGHS, py::arg("verbose") = false,
          R"(Solves the model with HiGHS, whichever solver is named.

A model without a solution is told by the status of the result, not by an exception. The duals of a model with integers
are those that hold once the integers are fixed at their best values.)")
      .def("print", &LpModel::print, "Prints the model in the LP format.")
      .def("writeLP", &LpModel::writeLP, py::arg("filename"),
           "Writes the model in the LP format, which other solvers read. False if the file cannot be written.")
      .def("__str__", &LpModel::toString)
      .def("__repr__", [](const LpModel& model) { return model.name; })
      .def("copy", &LpModel::copy, "A model with variables and rows of its own.");
}

/// A vector of the result as a property, and as the methods get<name> and set<name>.
template <typename Class, typename T>
void def_values(Class& cls, const char* property, const std::string& getter, const std::string& setter,
                T LpResult::* values, const char* doc) {
  // The property and both methods work on the same member. The getter returns a copy: to change
  // one element of a vector, change the copy and hand the whole vector to the setter.
  cls.def_readwrite(property, values, doc)
      .def(
          getter.c_str(), [values](const LpResult& result) { return result.*values; }, doc)
      .def(
          setter.c_str(), [values](LpResult& result, T value) { result.*values = std::move(value); }, py::arg("value"),
          ("Replaces `" + std::string(property) + "`.").c_str());
}

constexpr const char* result_doc = R"(What the solver answered.

Values and duals are 0 unless the result is optimal. The dual of a row is the change of the objective for one unit more
on its right-hand side; the dual of a variable is its reduced cost.)";

void bind_result(py::class_<LpResult>& cls) {
  using R = LpResult;
  // In the farm example of the model, wheat is 40 and maize 60, so the objective is 80 + 90 = 170.
  // With 101 hectares maize is 61 and the objective 171.5, which gives the row the dual 1.5. The
  // reduced cost of wheat is 2 - 1.5 = 0.5, the gain from one more unit of its upper bound.
  cls.def(py::init<std::size_t, std::size_t>(), py::arg("n_col"), py::arg("n_row"))
      .def_readonly("status_name", &R::status_name, "The solver's words: \"Optimal\", \"Infeasible\", \"Unbounded\".");
  def_values(cls, "acceptable", "isAcceptable", "setAcceptable", &R::acceptable, "Whether there is a solution to use.");
  def_values(cls, "optimal", "isOptimal", "setOptimal", &R::optimal, "Whether there is no better solution.");
  def_values(cls, "objective", "getObjective", "setObjective", &R::objective, "The objective, its offset included.");
  def_values(cls, "col_primal", "getColPrimal", "setColPrimal", &R::col_primal, "The value of each variable.");
  def_values(cls, "col_dual", "getColDual", "setColDual", &R::col_dual, "The reduced cost of each variable.");
  def_values(cls, "row_primal", "getRowPrimal", "setRowPrimal", &R::row_primal,
             "The left-hand side of each row, without its offset.");
  def_values(cls, "row_dual", "getRowDual", "setRowDual", &R::row_dual, "The dual of each row.");
  // For the row `3 * x + 2 <= 18` at x = 4, `getCstPrimal` gives 12 and `getCstValue` 14. The
  // second also takes a constraint that is no row of the model.
  cls.def("getPrimal", &R::getPrimal, py::arg("x"), "The value of a variable.")
      .def("getDual", &R::getDual, py::arg("x"), "The reduced cost of a variable.")
      .def("getCstPrimal", &R::getCstPrimal, py::arg("cst"), "The left-hand side of a row, without its offset.")
      .def("getCstDual", &R::getCstDual, py::arg("cst"), "The dual of a row.")
      .def("getCstValue", &R::getCstValue, py::arg("cst"), "The left-hand side of any constraint, offset included.")
      .def("getExpValue", &R::getExpValue, py::arg("e"), "The value of an expression.");
}

}  // namespace

void bind_lp_layer(py::module_& m) {
  // The enumerations come first, so that the classes can name them in their signatures.
  bind_lp_enum<LpSense>(m, "LpSense");
  bind_lp_enum<LpConstraintType>(m, "LpConstraintType");
  // They refer to each other: signatures name the classes that stand already.
  py::class_<LpVar, LpVarPtr> variable(m, "LpVar", py::module_local(), variable_doc);
  py::class_<LpExp, LpExpPtr> expression(m, "LpExp", py::module_local(), expression_doc);
  py::class_<LpCst, LpCstPtr> constraint(m, "LpCst", py::module_local(), constraint_doc);
  // LpResult and LpModel keep the default holder, a unique pointer, so `holder_of` must not be
  // used on them.
  py::class_<LpResult> result(m, "LpResult", py::module_local(), result_doc);
  py::class_<LpModel> model(m, "LpModel", py::module_local(), model_doc);
  // With all classes declared, these calls can stand in any order; a new class of this layer
  // should be declared above them as well.
  bind_variable(variable);
  bind_expression(expression);
  bind_constraint(constraint);
  bind_result(result);
  bind_model(model);
}

}  // namespace zelk
