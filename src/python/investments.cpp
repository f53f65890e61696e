/*
 * Lets Python run the evaluation of investments, set it up and read what it found.
 * bind_investments first registers the two settings classes and the results class, then the
 * function investments_evaluation, which works on its own copy of the grid with the interpreter
 * lock released. The order matters: pybind11 turns a default argument into a Python object while
 * it defines the function, so the class of a default has to be known by then. For the same reason
 * the classes of the nested power flow settings have to be registered before bind_investments
 * runs.
 */
#include "engine/simulations/investments/investments_evaluation.hpp"

#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/settings.hpp"

namespace zelk {

using Options = InvestmentsEvaluationOptions;

// Defaults that are objects, as help writes them.
static auto python_argument(const Argument<Options, PowerFlowOptions, false>& argument) {
  // The default is read from a fresh Options, so it follows the initialisers of that struct. The
  // string is mere text that help shows in place of the object's repr, and nothing compares it
  // with the value.
  return py::arg_v(argument.name, Options{}.*argument.member, "PowerFlowOptions()");
}
static auto python_argument(const Argument<Options, OptimalPowerFlowOptions, false>& argument) {
  // The value again comes from Options; the text alone names the radius of 0.9. Whoever changes
  // that default in Options has to change this text too, or help shows the old number.
  return py::arg_v(argument.name, Options{}.*argument.member, "OptimalPowerFlowOptions(ips_trust_radius=0.9)");
}
static auto python_argument(const Argument<Options, Nsga3Options, false>& argument) {
  return py::arg_v(argument.name, Options{}.*argument.member, "Nsga3Options()");
}

namespace {

// Has to run before bind_investment_options, which has a default of this type in its field
// nsga3_options.
void bind_optimiser_options(py::module_& m) {
  using Args = Nsga3Options;
  auto cls = device_class<Args>(m, "Nsga3Options", "Settings of the genetic algorithm NSGA-III.");
  def_settings(
      cls, "Constructor for Nsga3Options.",
      OPTIONAL(population_size, "Combinations that live at a time; 0: one for each investment group, but at least 4."),
      OPTIONAL(n_offsprings, "Children of a generation; 0: as many as the population has."),
      OPTIONAL(normalization_epsilon, "A range of an objective up to this counts as none."),
      OPTIONAL(crossover_probability, "Probability that children mix their parents (0-1)."),
      OPTIONAL(crossover_eta, "The higher, the more children resemble their parents."),
      OPTIONAL(mutation_probability,
               "Probability that a group changes in a child (0-1); 0: one group a child on average."),
      OPTIONAL(mutation_eta, "The higher, the smaller the changes."),
      OPTIONAL(verbose, "Without effect: that of the evaluation counts."),
      OPTIONAL(seed, "Without effect: that of the evaluation counts."));
}

void bind_investment_options(py::module_& m) {
  using Args = Options;
  // Three fields hold settings objects of their own: pf_options, opf_options and nsga3_options.
  // The python_argument overloads above match exactly these types, and a further nested type would
  // need one more overload to get a readable default.
  auto cls = device_class<Args>(m, "InvestmentsEvaluationOptions", "Settings of an evaluation of investments.");
  def_settings(cls, "Constructor for InvestmentsEvaluationOptions.",
               OPTIONAL(max_eval, "Combinations that are drawn at random, or that NSGA-III tries."),
               OPTIONAL(solver, "Which combinations are looked at."),
               OPTIONAL(objective_type, "The study that scores a combination, at the first time step or at all."),
               OPTIONAL(pf_options, "Settings of the power flows."),
               OPTIONAL(opf_options, "Settings of the optimal power flows, which are linear."),
               OPTIONAL(nsga3_options, "Settings of the genetic algorithm."),
               OPTIONAL(time_indices, "Time steps to study; an empty list means all."),
               OPTIONAL(n_threads, "Worker threads; below 1: as many as the machine has."),
               OPTIONAL(verbose, "2 and more: print a line for each generation."),
               OPTIONAL(seed, "The same seed gives the same results, on any number of threads."));
}

void bind_results_class(py::module_& m) {
  using R = InvestmentsEvaluationResults;
  // pybind11 needs ResultsTemplate registered before this line, as it looks up the base class at
  // once and raises an error if it is unknown. module_local keeps the registration to this
  // extension, so another one may bind the same C++ type. There is no constructor: Python gets
  // these objects from a study.
  py::class_<R, ResultsTemplate> cls(m, "InvestmentsEvaluationResults", py::module_local(),
                                     R"(The combinations of investment groups that were scored.

All objectives are the better the smaller. A combination that cuts customers off, or for which no solution was found,
has 1e12 in each; the log says why.)");
  // Read-only here means that Python can't assign to the attribute. The rows of x and f belong
  // together, and sorting_indices refers to them by position.
  cls.def_readonly("x", &R::x, "One combination a row, one group a column: 1 where it is built.")
      .def_readonly("f", &R::f, "Objectives of each combination, one a column.")
      .def_readonly("x_names", &R::x_names, "Names of the investment groups.")
      .def_readonly("f_names", &R::f_names,
                    R"(Names of the objectives. Each is a sum over the time steps, but for prices and investments.

Power flows: "losses score" in MW; "overload score", what branches carry beyond their rating (pu of it) times their
`cost`; "voltage module_score" and "voltage angle score", what buses are beyond their limits by (pu, rad) times their own
costs; "financial score", the `CAPEX` of the investments; "Technical score", the sum of the first four.

Optimal power flows: "Average nodal price" per MWh, at most what a MWh of load shedding costs; "CAPEX"; "OPEX",
what generators and load shedding cost; "Load shedding" and "Generation shedding" in MW; "Fuel usage".)")
      .def_readonly("sorting_indices", &R::sorting_indices,
                    "Rows without repeats: first those that no other one beats in all objectives.")
      .def_readonly("best_combination", &R::best_combination, "The best compromise: 1 for each group to build.")
      .def_readonly("best_objectives", &R::best_objectives, "Its objectives.")
      .def_readonly("eval_count", &R::eval_count, "Number of rows.")
      .def_readonly("max_eval", &R::max_eval, "Number of rows that there is room for.")
      .def_readonly("plot_x_idx", &R::plot_x_idx, "Objective for the horizontal axis of a plot.")
      .def_readonly("plot_y_idx", &R::plot_y_idx, "Objective for the vertical axis.");
  // The optimiser's outcome is a nested struct, which these properties flatten into attributes
  // that begin with moo_. The inner lambda captures the member pointer by value, because it lives
  // on in the class after this function has returned. Its return type is a plain value, so each
  // read copies the member: keep a large population in a variable instead of reading it in a loop.
  const auto def_moo = [&](const char* name, auto member, const char* doc) {
    cls.def_property_readonly(name, [member](const R& results) { return results.moo.*member; }, doc);
  };
  def_moo("moo_population_X", &Nsga3Result::X, "Last population of the optimiser: a group is built from 0.5 up.");
  def_moo("moo_population_F", &Nsga3Result::F, "Its objectives.");
  def_moo("moo_n_eval", &Nsga3Result::n_eval, "Combinations that the optimiser asked for, repeats included.");
  def_moo("moo_n_gen", &Nsga3Result::n_gen, "Generations.");
  def_moo("moo_completed", &Nsga3Result::completed, "Whether the optimiser came to its end.");
  def_moo("moo_message", &Nsga3Result::message, "How it ended, or what was wrong with its settings.");
  cls.def("export_csv_zip", &R::export_csv_zip, py::arg("zip_file_path"), py::arg("grid"),
          R"(Write the results as a zip archive of CSV files.

:param zip_file_path: The file. Missing folders are made.
:param grid: The grid that was evaluated.)");
}

}  // namespace

void bind_investments(py::module_& m) {
  bind_optimiser_options(m);
  bind_investment_options(m);
  bind_results_class(m);
  // One default Options object is made here and serves every call that passes none. That works
  // because the function takes it as const. A missing logger becomes an empty one, and
  // clustering_results has no name in the lambda, so that its type is checked but its content
  // can't be read.
  m.def(
      "investments_evaluation",
      [](const MultiCircuit& grid, const Options& options, const std::optional<Logger>& logger,
         const std::optional<ClusteringResults>& /*clustering_results*/) {
        // The copy has to come before the release of the lock: as long as this thread holds it, no
        // other Python thread can change the grid halfway through the copy.
        const MultiCircuit copy = grid.deep_copy();  // Python may change the grid meanwhile
        // Other Python threads run during the study, and the signal check in interrupt.cpp takes
        // the lock back for a moment whenever it is asked. The destructor takes the lock again
        // before pybind11 turns the results into a Python object.
        const py::gil_scoped_release release;
        return investments_evaluation(copy, options, logger.value_or(Logger()));
      },
      py::arg("grid"), py::arg_v("options", Options(), "InvestmentsEvaluationOptions()"),
      py::arg("logger") = py::none(), py::arg("clustering_results") = py::none(), R"(
Evaluate investment-group portfolios.

The returned :class:`InvestmentsEvaluationResults` exposes the evaluated
decision matrix ``x``, objective matrix ``f``, sorted Pareto indices, and the
best compromise selected from the normalized objective space.

Parameters
----------
grid : MultiCircuit
    The grid with its investment groups. It stays as it is. What another thread changes in it meanwhile doesn't count.
options : InvestmentsEvaluationOptions
    Which combinations to look at, and how to score them.
logger : Logger, optional
    Its entries begin the log of the results. It stays as it is.
clustering_results : ClusteringResults, optional
    Has no effect.

Notes
-----
Each combination is scored on the grid as it would stand: with the devices of its groups switched as their investments
say. Groups that are not built leave their devices as they are.
)");
}

}  // namespace zelk
