/*
 * Puts Profile<double> through its two forms: a default value with a map of the steps that differ
 * from it, or a dense list of all steps. Series are built, written and reassigned, then read back
 * through to_list, which gives the same view whichever form is in use. The share of steps that
 * read the default decides the form whenever a whole list is taken over. The later cases work on
 * the SparseArray inside the profile, both through a reference to it and on its own.
 */
#include "engine/core/profile.hpp"

#include <doctest/doctest.h>

#include <cmath>

using namespace zelk;

using Values = std::vector<double>;
using Steps = Profile<double>::Map;

namespace {

/// n steps of the default 1, the first ones differing from it.
Values steps(std::size_t n, std::size_t different) {
  // The values 5, 6, 7 and so on never equal the default 1, so every changed step needs an entry
  // of its own. The second argument must not exceed the first, or the loop writes past the vector.
  Values values(n, 1.0);
  for (std::size_t i = 0; i < different; ++i) values[i] = 5.0 + double(i);
  return values;
}

}  // namespace

TEST_CASE("a full series is kept sparse when more than 85 of 100 steps read the default") {
  struct Case {
    Values values;
    bool is_sparse;
    std::size_t entries;
  };
  // With 3 of 20 steps changed, 17/20 = 0.85 read the default, which is not more than 0.85, so the
  // list stays dense. With 2 changed it is 18/20 = 0.9 and two entries remain. NaN equals no
  // default, so that list is dense too.
  const Case cases[] = {
      {steps(20, 3), false, 0}, {steps(20, 2), true, 2},     {steps(20, 0), true, 0},
      {{}, false, 0},           {Values(20, NAN), false, 0},
  };
  // The form before the call must not influence the choice, hence both starting forms.
  for (const bool starts_sparse : {true, false}) {
    for (const Case& c : cases) {
      Profile<double> series(7, 1.0, starts_sparse);
      series.init_dense(c.values);
      CHECK(series.is_sparse() == c.is_sparse);
      CHECK(series.size() == c.values.size());
      CHECK(series.sparse_array().data().size() == c.entries);
      // A value that differs from itself is NaN, and a list of NaN would compare unequal even to
      // its exact copy.
      if (c.values.empty() || c.values[0] == c.values[0]) CHECK(series.to_list() == c.values);
      CHECK(series.dense_array().size() == (c.is_sparse ? 0 : c.values.size()));
    }
  }
}

TEST_CASE("no series is longer than memory could ever hold") {
  for (const bool is_sparse : {true, false}) {
    CHECK_THROWS_AS(Profile<double>(std::size_t{1} << 63, 0.0, is_sparse), std::length_error);
    // 2^61 doubles of 8 bytes are 2^64 bytes, a count that wraps to 0 in 64 bits. The sparse form
    // refuses the length as well, although it would need no such memory.
    CHECK_THROWS_AS(Profile<double>(std::size_t{1} << 61, 0.0, is_sparse), std::length_error);
  }
}

TEST_CASE("steps are read and written in either form") {
  for (const bool is_sparse : {true, false}) {
    CAPTURE(is_sparse);
    Profile<double> series(4, 1.5, is_sparse);
    series.set(2, 3.0);
    CHECK(series.to_list() == Values{1.5, 1.5, 3.0, 1.5});
    CHECK_THROWS_WITH_AS(series.set(4, 1.0), "Index out of bounds", std::length_error);
    // Writing the default outside the series throws too, though a sparse store would have nothing
    // to keep for it.
    CHECK_THROWS_WITH_AS(series.set(4, 1.5), "Index out of bounds", std::length_error);
    // Writing the default back removes the entry, which the empty map below confirms.
    series.set(2, 1.5);
    CHECK(series.to_list() == Values(4, 1.5));
    CHECK(series.is_sparse() == is_sparse);
    if (is_sparse) {
      // Reading past the end gives the default in the sparse form but throws in the dense one,
      // whose message is that of libstdc++'s vector::at.
      CHECK(series.get(100) == 1.5);
      CHECK(series.sparse_array().data().empty());
    } else {
      CHECK_THROWS_WITH_AS(series.get(4), "vector::_M_range_check: __n (which is 4) >= this->size() (which is 4)",
                           std::out_of_range);
    }
    series.set(1, NAN);
    CHECK(std::isnan(series.get(1)));
    // Filling leaves a sparse series of the same length in either case, with the new value as its
    // default.
    series.fill(2.0);
    CHECK((series.is_sparse() && series.size() == 4));
    CHECK(series.to_list() == Values(4, 2.0));
  }
}

TEST_CASE("entries are taken as they stand, and the profile keeps its own default") {
  Profile<double> series(10, 0.0, false);
  // Entry 4 is kept although it equals the map's default, and entry 30 although the series has 10
  // steps; to_list leaves the latter out.
  series.init_sparse(9.0, Steps{{3, 1.0}, {4, 9.0}, {30, 7.0}});
  CHECK(series.get(3) == 1.0);
  CHECK(series.get(5) == 9.0);
  CHECK(series.get(30) == 7.0);
  CHECK(series.sparse_array().data().size() == 3);
  CHECK(series.to_list().size() == 10);
  // These ten steps become dense because the profile still measures against its own default 0. Had
  // it taken over the 9 of the map, all of them would read the default and the result would be
  // sparse.
  series.init_dense(Values(10, 9.0));
  CHECK_FALSE(series.is_sparse());
  CHECK_THROWS_WITH(series.set_sparse_data({}), "Trying to set data onto uninitialized sparse array :(");
}

TEST_CASE("computed values choose their most frequent one as the default") {
  Profile<double> series(3, 0.0);
  series.set_sparsity_threshold(0.5);
  // Nine of ten values are 5, so 5 becomes the default and only step 9 keeps an entry. The call
  // also puts the threshold back to 0.85.
  series.init_from_values({5, 5, 5, 5, 5, 5, 5, 5, 5, 7});
  CHECK(series.default_value() == 5);
  CHECK(series.is_sparse());
  CHECK(series.sparse_array().data() == Steps{{9, 7}});
  CHECK(series.sparsity_threshold() == 0.85);
  series.init_from_values({1, 1, 2, 3});
  CHECK_FALSE(series.is_sparse());
  CHECK(series.to_list() == Values{1, 1, 2, 3});
  series.init_from_values({});
  CHECK((series.size() == 0 && series.default_value() == 0));
}

TEST_CASE("copies are independent, and a view of the store outlives every change") {
  Profile<double> series(3, 1.0);
  // This reference must stay valid through fill, copy assignment and move assignment, so each of
  // them has to write into the existing store instead of replacing it.
  SparseArray<double>& store = series.sparse_array();
  store.set(0, 4.0);
  Profile<double> copy = series;
  copy.set(1, 8.0);
  CHECK(series.to_list() == Values{4, 1, 1});

  series.fill(2.0);
  CHECK(store.to_list() == Values(3, 2.0));
  series = copy;
  CHECK(store.to_list() == Values{4, 8, 1});
  series = Profile<double>(2, 6.0);
  CHECK(store.to_list() == Values{6, 6});
  store.set(1, 7.0);
  CHECK(series.get(1) == 7.0);
  CHECK(copy.to_list() == Values{4, 8, 1});
}

TEST_CASE("a sparse store knows whether it has a length") {
  SparseArray<double> store(10, 0.0);
  for (std::size_t i = 0; i < 10; i += 3) store.set(i, 1.0);
  // Entries 0, 3, 6 and 9 are set. Shrinking to 5 drops 6 and 9 for good, so growing again leaves
  // two entries and a sparsity of 8/10.
  store.resize(5);
  store.resize(10);
  CHECK(store.to_list() == Values{1, 0, 0, 1, 0, 0, 0, 0, 0, 0});
  CHECK(store.sparsity() == 0.8);

  // Without init the store has no length: writing and resizing throw, while reading still answers
  // with 0.
  SparseArray<double> none;
  CHECK_THROWS_WITH(none.set(9, 1.0), "Uninitialized profile!");
  CHECK_THROWS_WITH(none.fill(1.0), "Uninitialized profile!");
  CHECK_THROWS_WITH(none.resize(1), "Uninitialized profile!");
  CHECK(none.get(3) == 0.0);
  none.init(4, 0.0, {{1, 2.0}, {7, 5.0}});
  CHECK(none.to_list() == Values{0, 2, 0, 0});
}
