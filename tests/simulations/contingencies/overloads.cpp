/*
 * Checks how a judge rates the flow of a branch after an outage, and how shedding power at buses
 * may relieve it. The judge compares the flow with the normal rating, the one for contingencies
 * and the one for remedial actions. It then sheds at the most effective buses first, within their
 * power and the scheme's limits. Findings go to a report, and the power used at each bus to a
 * vector that outlives the call. A small fixture holds all of this for one branch, so each case
 * changes just the value that it is about.
 */
#include "engine/simulations/contingencies/overloads.hpp"

#include <doctest/doctest.h>

using namespace zelk;

namespace {

/// One branch of 100 MW, which two buses with 40 MW each can relieve.
struct Branch {
  OverloadJudge judge{.monitored = {0},
                      .names = std::vector<std::string>{"line"},
                      .rates = {100},
                      .contingency_rates = {100},
                      .srap_ratings = {140},
                      .F = {0},
                      .T = {1},
                      .bus_area_indices = {1, 0},
                      .area_names = {"south", "north"},
                      .use_srap = true,
                      .srap_max_power = 1000};
  arma::vec available_power{40, 40};
  arma::mat sensitivity = arma::vec{0.5, 0.25};
  ContingencyResultsReport report;
  // Filled by the judge for each bus, and left at zero when the overload can't be solved.
  arma::vec used{0, 0};
  // Left empty, it puts no further condition on shedding.
  std::function<std::vector<bool>(const arma::mat&)> can_shed;

  ContingencyTableEntry verdict(double before, double after) {
    // Both loadings refer to the normal rating of 100 MW, even where a test sets another rating
    // for contingencies.
    const arma::vec base_flow{before}, flow{after}, base_loading = base_flow / 100, loading = flow / 100;
    judge.judge({.position = 3,
                 .name = "outage",
                 .base_flow = base_flow,
                 .base_loading = base_loading,
                 .flow = flow,
                 .loading = loading,
                 .sensitivity = [&](const arma::uvec&) { return sensitivity; },
                 .available_power = available_power,
                 .can_shed = can_shed},
                report, used);
    // Entries pile up over several calls. After a call that reports nothing, this would be the row
    // of an earlier one.
    return report.entries.empty() ? ContingencyTableEntry{.msg_ov = "none"} : report.entries.back();
  }
};

bool same(const arma::vec& a, const arma::vec& b) { return arma::approx_equal(a, b, "absdiff", 1e-9); }

}  // namespace

TEST_CASE("An overload is judged by the ratings in contingencies and for remedial actions") {
  struct Case {
    double before, after;
    const char *overload, *srap;
  };
  // With ratings of 100, 110 and 120 the size of the flow decides, not its sign: up to 100 there
  // is no entry, up to 110 it is acceptable, up to 120 remedial actions could apply, and beyond
  // that they can't.
  for (const auto& [before, after, overload, srap] :
       {Case{50, 99, "none", ""},    // within the rating
        Case{130, 120, "none", ""},  // relieved by the contingency
        Case{50, 109, "Overload acceptable", "SRAP not needed"},
        Case{50, -109, "Overload acceptable", "SRAP not needed"},
        Case{50, 119, "Overload not acceptable", "SRAP applicable"},
        Case{50, 125, "Overload not acceptable", "SRAP not applicable"},
        Case{50, 150, "Overload not acceptable", "SRAP not applicable"}}) {
    Branch branch;
    // The messages on SRAP appear all the same, but no power is shed.
    branch.judge.use_srap = false;
    branch.judge.contingency_rates = {110};
    branch.judge.srap_ratings = {120};
    const ContingencyTableEntry row = branch.verdict(before, after);
    CAPTURE(after);
    CHECK(row.msg_ov == overload);
    CHECK(row.msg_srap == srap);
    CHECK(row.srap_power == 0.0);
  }
}

TEST_CASE("A flow at its limit is within it, whichever method has found it") {
  // Puts the flows a hair above their limits, as numerical noise would. A strict comparison would
  // report 100.0000001 MW on a rating of 100.
  constexpr double rounding = 1.0 + 1e-9;
  for (const auto& [before, after, overload] :
       {std::tuple(50.0, 100.0, "none"), std::tuple(50.0, 110.0, "Overload acceptable"),
        std::tuple(120.0, 120.0, "none")}) {  // the outage changes nothing
    Branch branch;
    branch.judge.contingency_rates = {110};
    CHECK(branch.verdict(before, after * rounding).msg_ov == overload);
  }
  Branch branch;
  branch.judge.judge_base({100.0 * rounding}, branch.report);
  CHECK(branch.report.entries.empty());
}

TEST_CASE("A dead band that nobody knows hides no overload") {
  Branch branch;
  // Every ordered comparison with NaN is false, so the judge must treat such a band as if it hid
  // nothing.
  branch.judge.contingency_dead_band = std::numeric_limits<double>::quiet_NaN();
  CHECK(branch.verdict(50, 150).msg_ov == "Overload not acceptable");
}

TEST_CASE("Buses that feed an overload relieve it when they can, the most effective ones first") {
  Branch branch;
  SUBCASE("All that they have is just enough") {
    const ContingencyTableEntry row = branch.verdict(90, 130);
    CHECK(row.solved_by_srap);
    CHECK(row.msg_ov == "Overload acceptable");
    // This is the relief on the branch, 40 * 0.5 + 40 * 0.25 = 30 MW, not the 80 MW shed at the
    // buses.
    CHECK(row.srap_power == 30.0);
    CHECK(row.post_srap_flow == 100.0);
    CHECK(same(branch.used, {40, 40}));
    CHECK(row.area_from == "north");
  }
  SUBCASE("The second one gives what is left") {
    CHECK(branch.verdict(90, 125).solved_by_srap);
    // The first bus relieves 40 * 0.5 = 20 of the 25 MW. The other 5 need 5 / 0.25 = 20 MW from
    // the second one.
    CHECK(same(branch.used, {40, 20}));
  }
  SUBCASE("Negative flows are relieved by the others") {
    branch.sensitivity = arma::vec{0.5, -0.5};
    CHECK(branch.verdict(-90, -110).solved_by_srap);
    // Shedding at the first bus would push the flow further below -100. The second one takes off
    // 20 * 0.5 = 10 MW.
    CHECK(same(branch.used, {0, 20}));
  }
  SUBCASE("They may shed no more together than the scheme allows") {
    // The relief of 30 MW needs 80 MW shed, and a partial solution isn't booked either.
    branch.judge.srap_max_power = 50;
    CHECK_FALSE(branch.verdict(90, 130).solved_by_srap);
    CHECK(same(branch.used, {0, 0}));
  }
  SUBCASE("They shed nothing where the grid would have no solution") {
    branch.can_shed = [](const arma::mat& shed) { return std::vector{arma::accu(shed) < 50}; };
    CHECK_FALSE(branch.verdict(90, 130).solved_by_srap);
    CHECK(same(branch.used, {0, 0}));
    // Here 40 MW at the first bus are enough, which stays below the 50 that the grid can bear.
    CHECK(branch.verdict(90, 120).solved_by_srap);
    CHECK(same(branch.used, {40, 0}));
  }
  SUBCASE("No more may take part than the scheme allows") {
    // The best bus alone relieves 20 of the 30 MW.
    branch.judge.srap_top_n = 1;
    CHECK_FALSE(branch.verdict(90, 130).solved_by_srap);
  }
  SUBCASE("In the dead band the power is found, but the overload stays") {
    branch.judge.srap_ratings = {120};
    // The 25 MW can be found, as the buses could relieve up to 30. But 125 is above the rating of
    // 120 for remedial actions, so the verdict stays.
    const ContingencyTableEntry row = branch.verdict(90, 125);
    CHECK(row.solved_by_srap);
    CHECK(row.msg_ov == "Overload not acceptable");
  }
}

TEST_CASE("What is overloaded before any outage is reported too") {
  Branch branch;
  branch.judge.judge_base({-120}, branch.report);
  // Exactly at its rating, this adds no second entry.
  branch.judge.judge_base({100}, branch.report);
  REQUIRE(branch.report.size() == 1);
  CHECK(branch.report.entries[0].contingency_name == "Base");
  CHECK(branch.report.entries[0].base_loading == doctest::Approx(1.2));
}

TEST_CASE("A report is a text table") {
  ContingencyResultsReport report;
  const std::string empty = report.to_string(2);
  CHECK(std::ranges::count(empty, '\n') == 3);
  // The line break in the name must become a space, or it would tear the row apart.
  report.add_entry({.base_name = "Straße\nnach Süd", .base_rating = 100, .base_flow = {-2.25, -0.5}});
  // Merging a report into itself must double its rows, so it has to cope with a source that grows.
  report.merge(report);
  const std::string table = report.to_string(2);
  CHECK(table.contains("| Straße nach Süd |"));
  CHECK(table.contains("| 100.00 "));
  CHECK(table.contains("| -2.250000 - 0.500000j |"));
  // An empty table has three line breaks and each row adds two: 3 + 2 * 2 = 7.
  CHECK(std::ranges::count(table, '\n') == 7);
  CHECK(report.to_string(-1).contains("| 100 "));
  const std::string names = table.substr(0, table.find("\n|", table.find("\n|") + 1));
  CHECK(std::ranges::count(names, '|') == report.nCols());  // one more than columns, as headers count the time stamp
}

TEST_CASE("Reactive power that stays on a branch is not relieved") {
  Branch branch;
  const std::complex<double> S(-100, 60);
  const std::complex<double> per_MW = std::conj(S) / std::abs(S);  // turned with the flow onto the real axis
  // The first column acts along the flow and the second one across it. Only the first bus has any
  // effect.
  branch.sensitivity = arma::mat{{per_MW.real(), per_MW.imag()}, {0, 0}};
  SUBCASE("It leaves room for 80 MW") {
    CHECK(branch.verdict(-90, -std::abs(S)).solved_by_srap);
    // With 60 MVAr left, a rating of 100 has room for sqrt(100² - 60²) = 80 MW, so 20 of the 100
    // MW must go. Going by the first column alone, about 19.4 MW would seem enough.
    CHECK(same(branch.used, {20, 0}));
  }
  SUBCASE("It leaves no room") {
    // The 60 MVAr alone are above this rating, so even 200 MW to shed can't help.
    branch.judge.contingency_rates = {59};
    branch.available_power = {200, 0};
    CHECK_FALSE(branch.verdict(-90, -std::abs(S)).solved_by_srap);
  }
}
