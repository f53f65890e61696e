/*
 * Checks the LP text of models: its exact layout, how numbers are shortened, and whether HiGHS
 * reads a written file back to the same optimum. toString renders a model, an expression or a
 * constraint, while writeLP puts the model into a file and tells by its result whether that
 * worked. The round trip uses names and numbers that are hard to write.
 */
#include <Highs.h>
#include <doctest/doctest.h>

#include <filesystem>

#include "engine/core/format.hpp"
#include "engine/lp/model.hpp"
#include "tests/folder.hpp"

using namespace zelk;

namespace {

/// The optimum that a reader of the file finds.
double optimum_of_file(const std::string& file) {
  Highs highs;
  highs.setOptionValue("output_flag", false);
  highs.setOptionValue("presolve", "off");
  REQUIRE(highs.readModel(file) == HighsStatus::kOk);
  highs.run();
  REQUIRE(highs.getModelStatus() == HighsModelStatus::kOptimal);
  return highs.getInfo().objective_function_value;
}

}  // namespace

TEST_CASE("a model reads like its mathematics") {
  LpModel model("m");
  const LpVarPtr x0 = model.add_var("x0", 0.0);
  const LpVarPtr x1 = model.add_var("x1", 0.0, 5.0);
  model.add_cst(x0 - x1 >= 1.0, "c1");
  model.minimize(x0 + 2.0 * x1);
  // A coefficient of 1 is left out, and a missing upper bound is written as 1e+20.
  CHECK(model.toString() ==
        "\\* m made with ZELK *\\ \n"
        "\n"
        "Minimize\n"
        " obj: x0 + 2.000000 x1\n"
        "Subject To\n"
        " c1:  x0 - x1 >= 1.000000\n"
        "Bounds\n"
        " 0 <= x0 <= 1e+20\n"
        " 0 <= x1 <= 5\n"
        "End\n");
  CHECK(LpModel().toString() == "\\*  made with ZELK *\\ \n\nMinimize\n obj:\nSubject To\nBounds\nEnd\n");
}

TEST_CASE("terms and rows show their numbers as exactly as needed") {
  const std::vector<LpVarPtr> vars = {std::make_shared<LpVar>(0, "x", 0.0, 1.0, false),
                                      std::make_shared<LpVar>(1, "y", 0.0, 1.0, false)};
  const LpVarPtr& x = vars[0];
  const LpVarPtr& y = vars[1];
  struct Case {
    LpExp expression;
    const char* text;
  };
  // Six decimals are used where they tell enough. A factor within about 1e-9 of 1 vanishes,
  // whereas 1e-9 itself and 1.23456789 would lose their digits and are written differently.
  // Constants are not part of the terms, so 7.0 gives an empty text.
  for (const Case& c : {
           Case{-2.5 * y, " -2.500000 y"},
           Case{x + 3.0 * y, " x + 3.000000 y"},
           Case{-x - y, " - x - y"},
           Case{x * 1.000000001, " x"},
           Case{x * 1.0001, " 1.000100 x"},
           Case{x * 1e-9, " 1e-09 x"},
           Case{x * 1.23456789, " 1.23456789 x"},
           Case{x + 0.0 * y, " x + 0.000000 y"},
           Case{7.0, ""},
       }) {
    CHECK(c.expression.toString(vars, true) == c.text);
  }
  // The offset moves to the right: 10 - 4 = 6.
  CHECK((2.0 * x + 4.0 <= 10.0).toString(vars) == " 2.000000 x <= 6.000000");
  // y has index 1, but the list of names holds one variable.
  CHECK_THROWS_AS((x + y).toString({x}, true), std::out_of_range);
}

TEST_CASE("other solvers read the file and find the same optimum") {
  // The name goes into the comment at the top; its line break and "End" must not be read as part
  // of the model.
  LpModel model("a \\ b\nEnd");
  LpExp sum;
  LpExp cost = 1234.5;
  // Among these are duplicates, names that could become equal once brackets are replaced, words
  // and numbers of the format itself, and an empty name.
  for (const char* name :
       {"p[1]", "p_1_", "A/B", "A/B", "free", "infeed", "e5", "2nd", "Köln", "constant", "x y", ""}) {
    // Bounds such as 1234567.125 need more than six digits, and each column gets a different one.
    const LpVarPtr var = model.add_var(name, 0.0, 1234567.0 + 0.125 * static_cast<double>(model.vars().size()));
    sum += 0.1234567891 * var;
    // Costs differ by 1e-7 from one column to the next, so rounding them would move the optimum.
    cost += (1.0 + 1e-7 * var->idx) * var;
  }
  const LpVarPtr units = model.add_int("units", 0.0, 9.0);
  // These terms make the row thousands of characters long.
  for (int i = 0; i < 300; ++i) sum += 1e-3 * model.add_var(zelk::format("with a long name {}", i), 0.0, 1.0);
  // The first twelve columns at their bounds would reach about 1.8 million, so this limit binds
  // and its digits count.
  model.add_cst(sum + 0.4 * units <= 1e6 + 1.0 / 3.0, "limit");
  model.add_cst(units <= 7.5, "limit");
  model.add_cst(LpExp(1.0) <= 2.0, "no terms");
  model.maximize(cost + 3.0 * units);

  const test::Folder folder;
  std::filesystem::create_directories(folder.path);
  const std::string file = folder.file("model.lp");
  REQUIRE(model.writeLP(file));
  const LpResult result = model.solve();
  REQUIRE(result.optimal);
  // The constant 1234.5 has to be in the file too, or the two optima would differ by it.
  CHECK(optimum_of_file(file) == doctest::Approx(result.objective).epsilon(1e-12));
}

TEST_CASE("a file that cannot be written is told") {
  const test::Folder folder;
  CHECK_FALSE(LpModel().writeLP(folder.file("missing/model.lp")));
  // On Linux this device can be opened, but writing to it fails, so the error shows only once the
  // text is written out.
  CHECK_FALSE(LpModel().writeLP("/dev/full"));
}
