/*
 * Checks when devices that hold shared pointers to one another are released. Reference counts
 * alone never free such a circle, so the grid has to cut the references as it ends. It may do so
 * only for devices that nobody else reaches, whether through a pointer held outside or through
 * another grid that shares them.
 */
#include <doctest/doctest.h>

#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"

using namespace zelk;

namespace {

/// A transformer that regulates its own flow, and two converters that watch each other.
struct GridWithCircles {
  MultiCircuit grid{3, "grid", "", 100.0, 50.0};
  std::shared_ptr<Transformer2W> transformer = std::make_shared<Transformer2W>(Transformer2WArgs{.nt = 3});
  std::shared_ptr<Vsc> first = std::make_shared<Vsc>(VscArgs{.nt = 3});
  std::shared_ptr<Vsc> second = std::make_shared<Vsc>(VscArgs{.nt = 3});

  GridWithCircles() {
    // The shortest circle, a device that owns itself. The converters below form one of two, closed
    // at step 1 alone, and the second also reaches the transformer.
    transformer->regulation_branch = transformer;
    first->control1_dev.fill(second);
    second->control1_dev.set(1, first);
    second->control2_dev.fill(transformer);
    grid.add_transformer(transformer);
    grid.add_vsc(first);
    grid.add_vsc(second);
  }
};

}  // namespace

TEST_CASE("devices that only refer to one another end with their grid") {
  // Weak pointers watch the devices without keeping them alive. They cover the grid and its deep
  // copy, which has circles of its own.
  std::vector<std::weak_ptr<BranchParent>> devices;
  {
    const GridWithCircles made;
    const MultiCircuit copy = made.grid.deep_copy();
    devices = {made.transformer, made.first, made.second, copy.transformers[0], copy.vscs[0], copy.vscs[1]};
  }
  for (const auto& device : devices) CHECK(device.expired());
}

TEST_CASE("devices that somebody still reaches keep what they refer to") {
  auto made = std::make_unique<GridWithCircles>();
  SUBCASE("from outside") {
    // Holding the first converter reaches the second, and through that the transformer, so none of
    // their references may be cut.
    const std::shared_ptr<Vsc> held = made->first;
    made.reset();
    const auto second = std::dynamic_pointer_cast<Vsc>(held->control1_dev.get(0));
    REQUIRE(second);
    CHECK(second->control1_dev.get(1) == held);
    const auto transformer = std::dynamic_pointer_cast<Transformer2W>(second->control2_dev.get(2));
    REQUIRE(transformer);
    CHECK(transformer->regulation_branch == transformer);
    held->control1_dev.fill(nullptr);  // a circle that no grid holds is its holder's to cut
    transformer->regulation_branch.reset();
  }
  SUBCASE("from another grid with the same devices") {
    // A plain copy shares the devices, so the end of the first grid must leave them whole for this
    // one.
    const MultiCircuit other = made->grid;
    made.reset();
    CHECK(other.transformers[0]->regulation_branch == other.transformers[0]);
    CHECK(other.vscs[0]->control1_dev.get(0) == other.vscs[1]);
  }
}
