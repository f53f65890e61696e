/*
 * Reads the names and idtags of a grid's devices once and copies them into circuits later.
 * Constructor and `name_elements` walk the same records in the same order, which alone ties an
 * entry of `texts_` to its record.
 */
#include "engine/compiler/grid_texts.hpp"

#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

/// Calls `visit` with each record whose elements have names.
template <typename Visit>
void for_each_named_record(Visit&& visit) {
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    if constexpr (requires { &Data::names; }) visit(record);
  });
}

}  // namespace

GridTexts::GridTexts(const MultiCircuit& grid) {
  for_each_named_record([&](const auto& record) {
    std::vector<std::string> names;
    std::vector<std::string> idtags;
    const auto add = [&](const auto& devices) {
      for (const auto& device : devices) {
        names.push_back(device->name);
        idtags.push_back(device->idtag);
      }
    };
    std::apply([&](const auto&... lists) { (add(lists), ...); }, device_lists(grid, record));
    texts_.push_back({std::move(names), std::move(idtags)});
  });
}

void GridTexts::name_elements(NumericalCircuit& circuit) const {
  auto texts = texts_.begin();
  for_each_named_record([&](const auto& record) {
    auto& data = circuit.*record.data;
    // A record without names keeps none, so that its columns still match its element count.
    if (!data.names.empty()) {
      data.names = texts->names;
      data.idtag = texts->idtags;
    }
    // Steps past unnamed records too, or later ones would get another record's texts.
    ++texts;
  });
}

}  // namespace zelk
