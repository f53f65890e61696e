/*
 * Makes the curtailment of overloaded grids callable from Python, as functions for one or many
 * time steps and as an object that is asked step by step. Each setting is described once by a
 * `Setting`, which ties a member to its name and help. `define` turns a list of them into a Python
 * function: on each call it gathers the arguments in a `Request` and hands that to a small lambda,
 * which calls the engine. As `Request` derives from CurtailmentOptions, it can be passed on as the
 * options themselves. The options class must be registered first, because the help of the
 * functions is built from it.
 */
#include "engine/simulations/curtailment/curtailment.hpp"

#include "engine/simulations/time_steps.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/results_series.hpp"

namespace zelk {

namespace {

/// Everything that a function of this area may be asked for.
struct Request : CurtailmentOptions {
  // Empty means that no step was named, which differs from step 0.
  std::optional<std::uint64_t> t_idx;
  // Scripts may pass it, but `refuse_distributed_slack` turns true down.
  bool distributed_slack = false;
  int n_threads = 0;
  std::optional<std::vector<std::uint64_t>> time_indices;
  // Has the Python name `time_indices` too, but belongs to the computer, whose default is an empty
  // list and not None. A function can list only one of the two, since its arguments need distinct
  // names.
  std::vector<std::uint64_t> any_time_indices;
  std::optional<arma::vec> subir;
  std::optional<Logger> logger;

  // Meant to run before any work is done. pybind11 turns the exception into a ValueError in
  // Python. The message carries the name given by the caller, which need not be the one that
  // Python knows the function by.
  void refuse_distributed_slack(const char* function) const {
    if (distributed_slack)
      throw std::invalid_argument(std::string(function) + " only supports distributed_slack=false");
  }
};

// Carries the type of the member along, so that the argument of the Python function gets the same
// type. The texts are plain pointers and not copied; string literals or other constants that last
// are needed here.
template <typename Owner, typename Member>
struct Setting {
  Member Owner::* member;
  const char* name;
  const char* doc;  // null: that of `CurtailmentOptions`
};

/// A member of the request, or of the options that it begins with.
template <typename Owner = Request, typename Member, typename Declarer>
Setting<Owner, Member> setting(Member Declarer::* member, const char* name, const char* doc = nullptr) {
  // A pointer to an inherited member has the type of the class that declares it:
  // `&Request::ptdf_threshold` belongs to CurtailmentOptions. Returning it as a member of `Owner`
  // converts it, so inherited and own members can stand in one list.
  return {member, name, doc};
}

/// Gives `define` the help of a function, the function, which makes a request of Python's arguments and answers it, and
/// those arguments.
template <typename Answer, typename Define, typename... Members>
void define(const Request& defaults, const char* summary, Answer answer, Define&& define_function,
            Setting<Request, Members>... settings) {
  // `py::type::of` throws if CurtailmentOptions isn't registered yet. A setting without a text of
  // its own is passed on with null, and takes its help from the property of the same name in that
  // class.
  const std::string doc = constructor_doc(
      py::type::of<CurtailmentOptions>(), summary,
      {{"grid", "The grid, with its contingencies. It stays as it is."}, {settings.name, settings.doc}...});
  // `define_function` gets the help text first and the arguments last, as their number varies. The
  // text lives only until `define` returns, so the callback has to register the function at once.
  // The function itself copies what it uses, since Python calls it much later.
  define_function(
      doc.c_str(),
      [=](const MultiCircuit& grid, Members... values) {
        // Starts from the defaults of `Request`, not from `defaults`: those reach a call only as
        // default values of the Python arguments. A member changed in `defaults` but missing from
        // `settings` would thus have no effect.
        Request request;
        ((request.*settings.member = std::move(values)), ...);
        return answer(grid, request);
      },
      py::arg("grid"), (py::arg(settings.name) = defaults.*settings.member)...);
}

/// The same for a function whose arguments are `first`, the settings that all functions share, and `last`.
template <typename Answer, typename Define, typename... First, typename... Last>
void define(const Request& defaults, const char* summary, Answer answer, Define&& define_function,
            std::tuple<First...> first, std::tuple<Last...> last) {
  using R = Request;
  // Scripts may pass these by position, so their order is part of the interface; a new setting
  // belongs in `end`, behind the others. Most have no text here and take that of
  // CurtailmentOptions.
  const auto shared = std::tuple{setting(&R::ptdf_threshold, "ptdf_threshold"),
                                 setting(&R::max_iter, "max_iter"),
                                 setting(&R::distributed_slack, "distributed_slack", "Not supported."),
                                 setting(&R::bag_buses, "bag_buses"),
                                 setting(&R::bag_pct, "bag_pct"),
                                 setting(&R::non_curtailed_techs, "non_curtailed_techs"),
                                 setting(&R::renewable_techs, "renewable_techs"),
                                 setting(&R::solar_thermal_techs, "solar_thermal_techs"),
                                 setting(&R::last_resort_techs, "last_resort_techs"),
                                 setting(&R::assisting_techs, "assisting_techs"),
                                 setting(&R::verbose, "verbose"),
                                 setting(&R::limit_subir, "limit_subir"),
                                 setting(&R::base_first, "base_first"),
                                 setting(&R::rank_by, "rank_by"),
                                 setting(&R::balance_dispatch, "balance_dispatch"),
                                 setting(&R::within_band, "within_band"),
                                 setting(&R::revert_blocked, "revert_blocked"),
                                 setting(&R::use_srap, "use_srap"),
                                 setting(&R::security_margin, "security_margin")};
  const auto end = std::tuple{
      setting(&R::logger, "logger_", "Its entries begin the log of the results. It stays as it is."),
      setting(&R::srap_top_n, "srap_top_n"), setting(&R::line_contingency_factor, "line_contingency_factor")};
  // Joins the groups and calls the overload above, which takes single settings and no tuples. For
  // `single_snapshot_curtailment` the order is `grid`, `t_idx`, `ptdf_threshold` to
  // `security_margin`, `subir`, and then `logger_`, `srap_top_n` and `line_contingency_factor`.
  std::apply([&](auto... settings) { define(defaults, summary, answer, define_function, settings...); },
             std::tuple_cat(first, shared, last, end));
}

void bind_curtailment_options(py::module_& m) {
  using O = CurtailmentOptions;
  // A generic lambda, so that the types of all members are at hand as a pack: the constructor
  // below needs them to declare its parameters. It registers the class itself and may therefore
  // run only once.
  const auto bind = [&]<typename... Members>(Setting<O, Members>... settings) {
    auto cls = device_class<O>(m, "CurtailmentOptions", R"(Settings of a curtailment study.

No function takes them together: `single_snapshot_curtailment` and others take them one by one, and have other defaults
for `bag_buses`, `bag_pct` and `balance_dispatch`.)");
    const auto def_checked = [&]<typename Member>(const Setting<O, Member>& setting) {
      const auto set = [member = setting.member](O& options, Member value) {
        // The change is made and checked on a copy. If `check_numbers` throws, the options keep
        // their old values, and a script that catches the error goes on with a valid object.
        O changed = options;
        changed.*member = std::move(value);
        changed.check_numbers();
        options = std::move(changed);
      };
      // The getter returns by value, so changing in place what it gives back doesn't touch the
      // options. A list of classes has to be assigned as a whole, which also sends it through the
      // check.
      cls.def_property(
          setting.name, [member = setting.member](const O& options) { return options.*member; }, set, setting.doc);
    };
    (def_checked(settings), ...);
    // Builds the object completely and checks it before Python sees it, so bad numbers give an
    // exception and no object. It returns a shared pointer, which the class must use as its
    // holder. The defaults are those of a new CurtailmentOptions. The properties are defined
    // before this, because the help here names the settings without texts.
    cls.def(py::init([=](Members... values) {
              auto options = std::make_shared<O>();
              ((options.get()->*settings.member = std::move(values)), ...);
              options->check_numbers();
              return options;
            }),
            (py::arg(settings.name) = O().*settings.member)..., constructor_doc(cls, "", {{settings.name}...}).c_str());
  };
  // The order of this list is that of the constructor's arguments. It includes settings that the
  // functions don't take, such as `country_name`, and its texts also appear in the help of the
  // functions, so a change of wording here shows there too.
  bind(setting<O>(&O::ptdf_threshold, "ptdf_threshold",
                  "Units take part where each of their MW changes the flow on the overloaded branch by this much at "
                  "least (MW)."),
       setting<O>(&O::max_iter, "max_iter", "Most dispatches that are tried, each with all outages."),
       setting<O>(&O::bag_buses, "bag_buses", "Let buses that have about the same effect act together."),
       setting<O>(&O::bag_pct, "bag_pct", "With `bag_buses`: how much their effects may differ (0-1 of the largest)."),
       setting<O>(&O::non_curtailed_techs, "non_curtailed_techs",
                  "Classes of generators that are never lowered. \"Other\" are those with neither a technology nor a "
                  "`tpe`."),
       setting<O>(&O::renewable_techs, "renewable_techs", "Classes that are lowered after conventional ones."),
       setting<O>(&O::solar_thermal_techs, "solar_thermal_techs", "Classes that are lowered between the two."),
       setting<O>(
           &O::last_resort_techs, "last_resort_techs",
           "Classes that are lowered last at their own bus, or among buses that act together: units elsewhere that "
           "have less effect don't go before them."),
       setting<O>(&O::assisting_techs, "assisting_techs",
                  "Classes that may be raised: units with a `Pmax` above 100 MW, and those that can draw power."),
       setting<O>(&O::country_name, "country_name",
                  "Without effect: the studies redispatch units in the country \"España\" alone."),
       setting<O>(&O::assisting_generator_min_pmax, "assisting_generator_min_pmax",
                  "Without effect: the limit for `assisting_techs` is always 100 MW."),
       setting<O>(&O::limit_subir, "limit_subir", "Raise units to `Pmin` at most, not to `Pmax`."),
       setting<O>(&O::base_first, "base_first", "Relieve the intact grid before any outage."),
       setting<O>(&O::rank_by, "rank_by",
                  "Which overload is relieved first: \"absolute\", the one with the most MW, or \"relative\" to the "
                  "rating."),
       setting<O>(&O::balance_dispatch, "balance_dispatch",
                  "Scale the loads to what is generated at first. The result holds for the loads as they are."),
       setting<O>(&O::within_band, "within_band",
                  "What buses that act together do first: \"reduce_first\", \"alleviate_first\" (raise units) or "
                  "\"proportional\" to what either can do."),
       setting<O>(&O::revert_blocked, "revert_blocked",
                  "Leave out of the first dispatch what does not relieve a branch completely."),
       setting<O>(&O::use_srap, "use_srap",
                  "Accept overloads after outages, up to the protection rating, where the special remedial action "
                  "scheme (SRAP) relieves them: units with `srap_enabled` shed power."),
       setting<O>(&O::security_margin, "security_margin",
                  "Branches that exceed their rating are relieved down to this share of it (0-1)."),
       setting<O>(&O::verbose, "verbose", "Above 0: print what is done. Progress bars are always shown."),
       setting<O>(&O::linear_factor_ptdf_threshold, "linear_factor_ptdf_threshold",
                  "Without effect: effects on a flow up to 0.001 MW per MW always count as none."),
       setting<O>(&O::linear_factor_lodf_threshold, "linear_factor_lodf_threshold", "Without effect."),
       setting<O>(&O::srap_top_n, "srap_top_n", "With `use_srap`: most buses that shed power after an outage."),
       setting<O>(&O::line_contingency_factor, "line_contingency_factor",
                  "What lines may carry after an outage, as a share of their rating. None: their `contingency_factor` "
                  "says it, as it does for all other branches."));
}

// Neither class gets a constructor: Python receives these objects from a study and cannot make
// them. The members are read-only as well. In a single step, a generator that goes from 80 to 50
// MW has a displacement of -30.
void bind_curtailed_dispatch(py::module_& m) {
  using R = CurtailmentResults;
  py::class_<R>(m, "CurtailmentResults", "The dispatch of one time step before and after curtailment.")
      .def_readonly("time_index", &R::time_index, "The time step.")
      .def_readonly("time_value", &R::time_value, "Its time stamp.")
      .def_readonly("generator_codes", &R::generator_codes, "Code of each generator.")
      .def_readonly("initial_dispatched_p", &R::initial_dispatched_p, "Power of each generator before (MW).")
      .def_readonly(
          "redispatched_p", &R::redispatched_p,
          "Power of each generator afterwards (MW). Units that the voltages feel keep a thousandth of theirs at least, "
          "and with it stay in service.")
      .def_readonly("displacements", &R::displacements, "What that changes (MW): negative where less is generated.")
      .def_property_readonly(
          "generator_p_profiles", [](const R& results) { return arma::mat(results.generator_codes.size(), 0); },
          "Without columns: kept for scripts that read it.")
      .def_readonly("solved", &R::solved,
                    "Whether AC power flows of the new dispatch, with `control_q`, overload no branch, neither in the "
                    "intact grid nor after any outage that remedial actions don't relieve.")
      .def_readonly("iterations_performed", &R::iterations_performed, "How many times the grid was looked at.")
      .def_readonly("logger", &R::logger, "Names what stays overloaded, and why.");

  using T = CurtailmentTimeSeriesResults;
  py::class_<T> over_time(m, "CurtailmentTimeSeriesResults",
                          "The dispatch over time before and after curtailment. Steps that were not studied are zero.");
  over_time.def_readonly("time_array", &T::time_array, "Time stamps.")
      .def_readonly("generator_codes", &T::generator_codes, "Code of each generator.");
  def_results(over_time);
  // Here it is a number for each step instead of one flag. As steps that were not studied are
  // zero, a 0 may mean an overload that remains or a step that nobody asked for.
  over_time.def_readonly("solved_values", &T::solved_values, "1 where a step is `solved`, as in `CurtailmentResults`.")
      .def_readonly("iterations_performed", &T::iterations_performed, "How many times the grid was looked at.")
      .def_readonly("logger", &T::logger, "Names what stays overloaded, and why.");
}

// The functions differ from CurtailmentOptions in these three settings. The computer doesn't use
// this: it takes the defaults of `Request()`, so the same grid and step can give another dispatch
// there unless the settings are passed explicitly.
Request defaults_of_functions() {
  Request defaults;
  defaults.bag_buses = false;
  // Counts only once a caller turns on `bag_buses`, which is off by default here. If the largest
  // effect is 0.5, others may then differ from it by 0.1 * 0.5 = 0.05.
  defaults.bag_pct = 0.1;
  defaults.balance_dispatch = false;
  return defaults;
}

// A constant with static lifetime, as `Setting` keeps only the pointer. It is shared by both
// functions and by `solve_at`, so that their help agrees.
constexpr const char* subir_doc =
    "Power that is added to the set point and the minimum power of each generator first (MW). None: nothing.";

void bind_curtailment_functions(py::module_& m) {
  using R = Request;
  // Makes the callback that `define` expects: it takes the help first and passes it to pybind11
  // last. `name` is captured by value because the inner lambda outlives the call that made it; `m`
  // may be a reference, since everything is used before this function ends.
  const auto define_function = [&](const char* name) {
    return [&m, name](const char* doc, auto function, auto... arguments) { m.def(name, function, arguments..., doc); };
  };
  define(
      defaults_of_functions(), R"(
Relieve the overloaded branches of one time step: lower generators, down to `Pmin`, and raise others. The slack bus feeds in
what is missing then.

Only generators whose substation is in the country "España" are redispatched. Their class says who goes first: the name
of their technology, else their `tpe`. Those with neither are "Other", which are never lowered unless
`non_curtailed_techs` says so.

Its limits are not those of an outage study. After an outage, lines may carry 115 % of their rating unless
`line_contingency_factor` says otherwise, and machines keep to their reactive limits. An outage study reports what exceeds
100 %, and machines keep to these limits with `control_q` alone.

`distributed_slack=True` is currently not supported.
`t_idx=None` is only supported for true single-snapshot grids; on imported multi-timestep
models ZELK cannot reconstruct Tarnwick's separate base snapshot state.)",
      [](const MultiCircuit& grid, const R& request) {
        // Comes before the engine is called, so a request that isn't supported fails without a
        // study being run.
        request.refuse_distributed_slack("single_snapshot_curtailment_pmin_implementation");
        // `request` goes in as the options, while the step, the added power and the log are
        // arguments of their own. The caller's log is copied, or replaced by an empty one for
        // None.
        return single_snapshot_curtailment(grid, request.t_idx, request, request.subir,
                                           request.logger.value_or(Logger()));
      },
      define_function("single_snapshot_curtailment"),
      std::tuple{setting(&R::t_idx, "t_idx", "The time step. None: the only one of the grid.")},
      std::tuple{setting(&R::subir, "subir", subir_doc)});
  define(
      defaults_of_functions(), R"(
Run the Pmin-aware curtailment for multiple explicit time indices.

Steps run in parallel:
the snapshot worker is reused for each requested *t_idx*, and parallelism is
across time steps only.

Each step is relieved by itself, by the rules of `single_snapshot_curtailment`.)",
      [](const MultiCircuit& grid, const R& request) {
        // The setting is turned down only if there is a step to study. With an empty list the call
        // goes through even with `distributed_slack=True`. `distinct_steps` serves this check
        // alone; the engine gets the list as the caller gave it.
        if (!distinct_steps(grid, request.time_indices).empty()) {
          request.refuse_distributed_slack("timeseries_curtailment_pmin_implementation");
        }
        return timeseries_curtailment(grid, request, request.n_threads, request.time_indices, request.subir,
                                      request.logger.value_or(Logger()));
      },
      define_function("timeseries_curtailment"), std::tuple{},
      std::tuple{setting(&R::n_threads, "n_threads", "Number of threads; 0 means all."),
                 setting(&R::time_indices, "time_indices", "Time steps to study. None: all."),
                 setting(&R::subir, "subir", subir_doc)});
}

void bind_computer(py::module_& m) {
  using C = CurtailmentLinearComputer;
  // No holder is named, so pybind11 keeps the object in a unique pointer, which is what the
  // factory below returns.
  py::class_<C> cls(m, "CurtailmentLinearComputer",
                    "Curtailment of one time step after the other, each time of the grid as it then is.");
  // Uses the same machinery as the functions, except that the callback defines a constructor. The
  // settings are fixed when the object is made; `solve_at` takes only the step and the added
  // power.
  define(
      Request(), "It works by the rules of `single_snapshot_curtailment`, with other defaults.",
      [](const MultiCircuit& grid, const Request& request) {
        request.refuse_distributed_slack("CurtailmentLinearComputer");
        return std::make_unique<C>(grid, request, request.logger.value_or(Logger()));
      },
      [&](const char* doc, auto make, auto... arguments) {
        // Ties the grid (argument 2) to the new object (argument 1): Python may not free the grid
        // while the computer exists. Without it, a script that drops its own reference could leave
        // `solve_at` working on a grid that is gone. The numbers count the object itself as the
        // first argument.
        cls.def(py::init(make), arguments..., py::keep_alive<1, 2>(), doc);
      },
      std::tuple{},
      std::tuple{setting(&Request::any_time_indices, "time_indices", "Without effect: `solve_at` takes any step.")});
  // `subir` applies to this call and has to be given again for the next step. None adds nothing.
  cls.def("solve_at", &C::solve_at, py::arg("t_idx"), py::arg("subir") = py::none(),
          constructor_doc(cls, "Relieve the overloaded branches of a time step.",
                          {{"t_idx", "The time step."}, {"subir", subir_doc}})
              .c_str());
}

}  // namespace

// The options must come first: building the help of the functions and of the computer looks up
// their class and throws if it isn't registered. The results come before the functions so that
// signatures show their Python names.
void bind_curtailment(py::module_& m) {
  bind_curtailment_options(m);
  bind_curtailed_dispatch(m);
  bind_curtailment_functions(m);
  bind_computer(m);
}

}  // namespace zelk
