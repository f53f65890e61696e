/*
 * Turns a saved archive into a grid. read_model_archive checks the file, its version and the
 * folder of its documents, makes a grid with the archive's base values and time stamps, and then
 * walks a table of documents in a fixed order. For each JSON element a device is first listed in
 * the grid, then filled, then registered in a lookup through which later devices resolve their
 * references. One DeviceReader carries this lookup and the budget of devices across all documents.
 * Windings are joined to their N-winding transformers last.
 */
#include "engine/io/archive/read_model_archive.hpp"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <functional>
#include <iostream>
#include <sstream>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"
#include "engine/core/parallel.hpp"
#include "engine/io/archive/model_archive.hpp"
#include "engine/io/archive/read_device.hpp"

namespace zelk {

namespace {

/// The format version that "config.csv" states in its lines "key,value" below a heading. Lines without a comma end it.
std::string format_version(const std::string& config) {
  // Stays "0" when no line states a version, and the caller refuses that.
  std::string version = "0";
  std::istringstream lines(config);
  std::string line;
  std::getline(lines, line);
  while (std::getline(lines, line)) {
    const std::size_t comma = line.find(',');
    if (comma == std::string::npos) return version;
    if (line.substr(0, comma) == "Version") version = line.substr(comma + 1);
  }
  if (version.ends_with('\r')) version.pop_back();
  return version;
}

bool has_known_version(const ModelArchive& archive) {
  // Only a stated version is checked: an archive without this entry passes.
  if (!archive.has("config.csv")) return true;
  const auto config = archive.read_text("config.csv");
  if (!config) return false;
  if (format_version(*config) == "5") return true;
  std::cerr << "Only Tarnwick models formatted from 5 and up are supported :/ \n"
               "Open the file in Tarnwick 5.x.x and save it for the ultimate conversion greatness.\n";
  std::cout << std::endl;  // Promise: this line, and the text above
  return false;
}

/// Where an exception comes from.
std::string place_text(const std::string& entry, const std::string& device = "", std::string_view key = "") {
  std::string text = "in " + entry;
  if (!device.empty()) text += ", device " + device;
  if (!key.empty()) text += zelk::format(", key \"{}\"", key);
  return text;
}

struct BaseValues {
  double Sbase = 100.0;  // MVA
  double fBase = 50.0;   // Hz
  std::string idtag;
};

/// Reads a document that holds one object, when it is there.
template <typename Read>
void read_object(const ModelArchive& archive, const std::string& entry, Logger& logger, const Read& read) {
  // read_json has logged a damaged document already. Absent or damaged, it leaves the caller's
  // values as they were.
  const auto document = archive.read_json(entry, logger);
  if (!document) return;
  try {
    read(JsonObject(*document));
  } catch (const std::exception&) {
    rethrow_with_note(place_text(entry));
  }
}

/// From the circuit's own document or, without one, from the settings of the application.
BaseValues read_base_values(const ModelArchive& archive, const std::string& folder, Logger& logger) {
  BaseValues base;
  const std::string circuit = folder + "/circuit.model";
  // Presence alone decides between the two sources: a circuit document that is there but cannot be
  // parsed leaves the defaults of BaseValues, and the settings are not consulted.
  if (archive.has(circuit)) {
    read_object(archive, circuit, logger, [&](const JsonObject& object) {
      object.read("Sbase", base.Sbase);
      object.read("fBase", base.fBase);
      object.read("idtag", base.idtag);
    });
  } else {
    read_object(archive, "gui_config.json", logger, [&](const JsonObject& settings) {
      const JsonValue* general = settings.find("general");
      if (!general) return;
      const JsonObject object(*general);
      object.read("base_power", base.Sbase);
      object.read("frequency", base.fBase);
    });
  }
  return base;
}

/// A grid without devices, with the archive's time stamps.
MultiCircuit read_circuit(const ModelArchive& archive, const std::string& folder, Logger& logger) {
  const BaseValues base = read_base_values(archive, folder, logger);
  MultiCircuit grid(1, "", "", base.Sbase, base.fBase);
  read_object(archive, folder + "/time.model", logger, [&](const JsonObject& time) {
    const JsonValue* stamps = time.find("unix");
    if (!stamps) return;
    if (!stamps->IsArray()) throw std::runtime_error("Field 'unix' is not an array");
    const std::size_t steps = stamps->Size();
    // The step count is given at construction, so the grid of one step is replaced. An empty array
    // still gives one step, as for a grid without stamps, and the loop below then sets no time.
    grid = {std::max<std::size_t>(steps, 1), "", "", base.Sbase, base.fBase};
    // Must follow the replacement, which would discard an idtag set before it.
    if (!base.idtag.empty()) grid.idtag = base.idtag;
    for (std::size_t i = 0; i < steps; ++i) {
      const JsonValue& stamp = (*stamps)[static_cast<rapidjson::SizeType>(i)];
      if (!stamp.IsInt64()) {
        throw Noted(std::runtime_error("Array contains non-integer elements"), "in the array \"unix\"");
      }
      grid.set_time_at(i, static_cast<double>(stamp.GetInt64()));
    }
  });
  return grid;
}

/// The steps that a series was written with, when it changes at all and their number is not the grid's.
std::optional<std::uint64_t> other_step_count(const JsonValue& series, std::size_t nt) {
  // Zero means that the series gives no step count. A dense series is as long as its array. A
  // sparse one states a size, but a key of its map can lie beyond it: size 24 with the keys "3"
  // and "30" gives max(24, 4, 31) = 31 steps.
  std::uint64_t steps = 0;
  if (const JsonValue* is_sparse = find_member(series, "is_sparse"); !is_sparse || !is_sparse->IsTrue()) {
    const JsonValue* values = find_member(series, "dense_data");
    if (values && values->IsArray()) steps = values->Size();
  } else if (const JsonValue* entries = find_member(series, "sparse_data")) {
    const JsonValue* map = find_member(*entries, "map");
    const JsonValue* size = find_member(series, "size");
    // A sparse series without map entries does not change over the steps, so its size is not
    // compared with the grid's.
    if (!map || !map->IsObject() || map->ObjectEmpty() || !size || !size->IsUint64()) return std::nullopt;
    steps = size->GetUint64();
    for (const auto& [name, value] : map->GetObject()) {
      std::uint64_t step = 0;
      // A key that is no number leaves the step at 0 and so counts as the first step.
      std::from_chars(name.GetString(), name.GetString() + name.GetStringLength(), step);
      steps = std::max(steps, step + 1);
    }
  }
  if (steps == 0 || steps == nt) return std::nullopt;
  return steps;
}

/// Everything that the kinds of an archive share while they are read.
class DeviceReader {
 public:
  // The room is the file's size in bytes but at least most_alike: a file of 2000 bytes may hold
  // 100000 devices, one of 5000000 bytes as many as it has bytes. Archive, grid and logger are
  // kept by reference and must outlive the reader.
  DeviceReader(const ModelArchive& archive, std::string folder, MultiCircuit& grid, Logger& logger, bool verbose)
      : archive_(archive),
        folder_(std::move(folder)),
        grid_(grid),
        logger_(logger),
        verbose_(verbose),
        room_(std::max(archive.size(), most_alike)) {}

  /// Makes a device of each element in the kind's document; `create` lists a new one in the grid.
  template <typename ReadAs, typename Create>
  void read(const char* name, const Create& create) {
    const std::string entry = folder_ + "/" + name;
    if (!archive_.has(entry)) return;
    if (verbose_) std::cout << "Parsing " << entry << "...";
    const auto document = archive_.read_json(entry, logger_);
    if (!document) return;
    if (document->IsArray()) {
      bool steps_match = true;
      for (const JsonValue& object : document->GetArray()) {
        // The device is listed in the grid before its element is read, so it already has a default
        // name for the error report when the reading fails early.
        read_element<ReadAs>(entry, object, std::invoke(create, grid_));
        // Once a series does not fit, the rest of the document is not checked: a document gives
        // one such warning at most, however many of its devices are affected.
        steps_match = steps_match && check_steps(entry, object);
      }
    }
    if (verbose_) std::cout << " done!\n";
  }

 private:
  template <typename ReadAs, typename T>
  void read_element(const std::string& entry, const JsonValue& object, const std::shared_ptr<T>& device) {
    // Declared outside the try, and handed to the element, so that the handler can name the key at
    // which the reading stopped.
    const char* key = "";
    try {
      take_room(1);
      // The cast picks the overload of read_device: with a base as ReadAs, such as LoadParent for
      // static generators, only the base's fields are filled, although the device has its full
      // class.
      read_device({JsonObject(object), lookup_, logger_, grid_.nt, grid_.Sbase, key}, static_cast<ReadAs&>(*device));
      // Windings take room as well: a transformer that states 3 windings uses 4 places in all, and
      // a count beyond the remaining room is refused here.
      if constexpr (std::is_same_v<T, TransformerNW>) take_room(device->winding_count());
      if constexpr (std::is_same_v<T, Transformer3W>) add_missing_star(*device);
    } catch (const std::exception& error) {
      // The exception goes on to the caller with the place added, so one unreadable device ends
      // the whole reading, not just that of its document.
      logger_.add_error("The archive cannot be read beyond this device", device->name, error.what(), "", entry, "",
                        key);
      rethrow_with_note(place_text(entry, device->name, key));
    }
    // Registered only after it is read: an element cannot find itself through the lookup, and a
    // reference finds only devices that were read before.
    lookup_.register_device(device, logger_);
  }

  /// Windings of the archive may end at a star that it leaves out, and that the transformer has made itself.
  void add_missing_star(const Transformer3W& transformer) {
    const auto& star = transformer.bus0();
    const auto is_listed = [&](const auto& winding) { return winding && lookup_.get<Winding>(winding->idtag); };
    // A registered star came from the archive and is in the grid already; adding it again would
    // list it twice.
    if (!star || lookup_.get<Bus>(star->idtag)) return;
    // The star is needed only where windings of the archive end at it. "windings.model" is read
    // before "transformer3w.model", so those windings are registered by now.
    if (std::ranges::any_of(transformer.windings(), is_listed)) grid_.add_bus(star);
  }

  void take_room(std::size_t devices) {
    // Compared before the subtraction, since the unsigned room would wrap around to a huge value.
    if (devices > room_) throw std::runtime_error("No archive of this size has so many devices");
    room_ -= devices;
  }

  bool check_steps(const std::string& entry, const JsonValue& object) {
    for (const auto& [name, value] : object.GetObject()) {
      if (!std::string_view(name.GetString(), name.GetStringLength()).ends_with("_prof")) continue;
      const auto steps = other_step_count(value, grid_.nt);
      if (!steps) continue;
      logger_.add_warning("The series do not have the steps of the grid", entry, std::to_string(*steps),
                          std::to_string(grid_.nt));
      return false;
    }
    return true;
  }

  // An idtag takes 16 bytes of the file, however well it is packed: there are fewer devices than bytes, unless a small
  // file repeats one without an idtag. That costs nothing there, and up to 4 kB a device in the memory.
  static constexpr std::size_t most_alike = 100'000;

  const ModelArchive& archive_;
  const std::string folder_;
  MultiCircuit& grid_;
  Logger& logger_;
  const bool verbose_;
  std::size_t room_;  // for further devices
  AssetsLookup lookup_;
};

/// Lists a new device that is named by its class and place in the list.
template <auto list>
auto numbered(MultiCircuit& grid) {
  auto& devices = grid.*list;
  using Device = std::remove_reference_t<decltype(*devices.front())>;
  // The size is taken before the device is listed: in a list of two, the new device gets the
  // number 3.
  const std::string name = DeviceKind<Device>::name + std::to_string(devices.size() + 1);
  // The first form that compiles is used. This one must come before the form with the name alone,
  // or a class that accepts both would be made without the grid's number of steps.
  if constexpr (requires { Device({.nt = grid.nt, .name = name}); }) {
    // The shared pointer is returned as a copy, so the result stays valid when the list grows.
    return devices.emplace_back(std::make_shared<Device>(Device({.nt = grid.nt, .name = name})));
  } else if constexpr (requires { Device({.name = name}); }) {
    return devices.emplace_back(std::make_shared<Device>(Device({.name = name})));
  } else if constexpr (requires { Device(grid.nt, name); }) {
    return devices.emplace_back(std::make_shared<Device>(grid.nt, name));
  } else {
    return devices.emplace_back(std::make_shared<Device>(name));
  }
}

/// Lists a new device with its class's own name.
template <auto list>
auto plain(MultiCircuit& grid) {
  auto& devices = grid.*list;
  using Device = std::remove_reference_t<decltype(*devices.front())>;
  if constexpr (requires { Device({.nt = grid.nt}); }) {
    return devices.emplace_back(std::make_shared<Device>(Device({.nt = grid.nt})));
  } else {
    return devices.emplace_back(std::make_shared<Device>());
  }
}

// The device class behind the shared pointer that `create` returns. It must return the pointer by
// value, since a reference type has no element_type.
template <auto create>
using Created = std::invoke_result_t<decltype(create), MultiCircuit&>::element_type;

/// Where archives hold nothing beyond the values of a base, devices are read as that.
template <auto create, typename ReadAs = Created<create>>
void read_kind(DeviceReader& reader, const char* document) {
  reader.read<ReadAs>(document, create);
}

// One row of the table below. Each read_kind has its create function and class bound at compile
// time, so a plain function pointer can hold it, but it does not know its document: the caller
// passes `name` back to it.
struct Document {
  const char* name;
  void (*read)(DeviceReader& reader, const char* document);
};

// The order is part of the format: a device can refer to kinds above its own alone. Each kind has a document, also if
// no application writes it yet.
constexpr Document documents[] = {
    {"modelling_authority.model", read_kind<numbered<&MultiCircuit::modelling_authorities>, EditableDevice>},
    {"area.model", read_kind<numbered<&MultiCircuit::areas>>},
    {"zone.model", read_kind<numbered<&MultiCircuit::zones>, GenericAreaGroup>},
    {"country.model", read_kind<numbered<&MultiCircuit::countries>, GenericAreaGroup>},
    {"community.model", read_kind<numbered<&MultiCircuit::communities>, GenericAreaGroup>},
    {"region.model", read_kind<numbered<&MultiCircuit::regions>, GenericAreaGroup>},
    {"municipality.model", read_kind<numbered<&MultiCircuit::municipalities>, GenericAreaGroup>},
    {"facility.model", read_kind<numbered<&MultiCircuit::facilities>, GenericAreaGroup>},
    {"technology.model", read_kind<numbered<&MultiCircuit::technologies>>},
    {"fuel.model", read_kind<numbered<&MultiCircuit::fuels>>},
    {"emission.model", read_kind<numbered<&MultiCircuit::emission_gases>>},
    {"substation.model", read_kind<numbered<&MultiCircuit::substations>>},
    {"voltage_level.model", read_kind<numbered<&MultiCircuit::voltage_levels>>},
    {"bus.model", read_kind<&MultiCircuit::create_bus>},
    {"bus_bar.model", read_kind<&MultiCircuit::create_bus_bar>},
    {"load.model", read_kind<numbered<&MultiCircuit::loads>>},
    {"static_generator.model", read_kind<numbered<&MultiCircuit::static_generators>, LoadParent>},
    {"battery.model", read_kind<&MultiCircuit::create_battery>},
    {"generator.model", read_kind<numbered<&MultiCircuit::generators>>},
    {"shunt.model", read_kind<numbered<&MultiCircuit::shunts>, ShuntParent>},
    {"linear_shunt.model", read_kind<&MultiCircuit::create_controllable_shunt>},
    {"external_grid.model", read_kind<numbered<&MultiCircuit::external_grids>>},
    {"current_injection.model", read_kind<numbered<&MultiCircuit::current_injections>>},
    {"wires.model", read_kind<numbered<&MultiCircuit::wires>, EditableDevice>},
    {"overhead_line_types.model", read_kind<numbered<&MultiCircuit::overhead_line_types>, EditableDevice>},
    {"underground_cable_types.model", read_kind<numbered<&MultiCircuit::underground_line_types>, EditableDevice>},
    {"sequence_line_types.model", read_kind<numbered<&MultiCircuit::sequence_line_types>>},
    {"transformer_types.model", read_kind<plain<&MultiCircuit::transformer_types>, EditableDevice>},
    {"branch_group.model", read_kind<numbered<&MultiCircuit::branch_groups>>},
    {"transformer2w.model", read_kind<numbered<&MultiCircuit::transformers>>},
    {"windings.model", read_kind<&MultiCircuit::create_winding, Transformer2W>},
    {"transformer3w.model", read_kind<plain<&MultiCircuit::transformer_3ws>>},
    {"transformernw.model", read_kind<plain<&MultiCircuit::transformers_nw>>},
    {"line.model", read_kind<numbered<&MultiCircuit::lines>>},
    {"dc_line.model", read_kind<&MultiCircuit::create_dc_line>},
    {"hvdc.model", read_kind<plain<&MultiCircuit::hvdc_lines>>},
    {"vsc.model", read_kind<plain<&MultiCircuit::vscs>>},
    {"upfc.model", read_kind<plain<&MultiCircuit::upfcs>>},
    {"series_reactance.model", read_kind<numbered<&MultiCircuit::series_reactances>>},
    {"switch.model", read_kind<plain<&MultiCircuit::switches>>},
    {"fluid_node.model", read_kind<numbered<&MultiCircuit::fluid_nodes>>},
    {"fluid_turbine.model", read_kind<numbered<&MultiCircuit::fluid_turbines>, FluidInjectionTemplate>},
    {"fluid_pump.model", read_kind<numbered<&MultiCircuit::fluid_pumps>, FluidInjectionTemplate>},
    {"fluid_p2x.model", read_kind<numbered<&MultiCircuit::fluid_p2xs>, FluidInjectionTemplate>},
    {"fluid_path.model", read_kind<numbered<&MultiCircuit::fluid_paths>>},
    {"contingency_group.model", read_kind<&MultiCircuit::create_contingency_group>},
    {"contingency.model", read_kind<numbered<&MultiCircuit::contingencies>>},
    {"investments_group.model", read_kind<&MultiCircuit::create_investment_group>},
    {"investment.model", read_kind<numbered<&MultiCircuit::investments>>},
    {"remedial_actions_group.model", read_kind<plain<&MultiCircuit::remedial_action_groups>>},
    {"remedial_action.model", read_kind<plain<&MultiCircuit::remedial_actions>>},
};

}  // namespace

std::optional<MultiCircuit> read_model_archive(const std::string& file_name, Logger& logger, int verbose) {
  // With an error code, a path that cannot be examined counts as missing instead of throwing.
  std::error_code error;
  if (!std::filesystem::exists(file_name, error)) {
    std::cerr << "File not found! " << file_name << std::endl;
    return std::nullopt;
  }
  const ModelArchive archive(file_name);
  if (!archive.is_open()) {
    std::cerr << "Failed to open ZIP file: " << file_name << std::endl;  // Promise: the log says nothing
    return std::nullopt;
  }
  if (verbose >= 2) {
    std::cout << "Contents of " << file_name << '\n';
    for (const std::string& entry : archive.entries()) std::cout << entry << '\n';
  }
  if (!has_known_version(archive)) return std::nullopt;
  const auto folder = find_document_folder(archive, logger);
  if (!folder) return std::nullopt;

  MultiCircuit grid = read_circuit(archive, *folder, logger);
  DeviceReader reader(archive, *folder, grid, logger, verbose != 0);
  ProgressBar progress(std::size(documents), "", verbose == 0);
  for (const Document& document : documents) {
    document.read(reader, document.name);
    // Absent documents tick too, so the count reaches the size of the table.
    progress.tick();
  }
  // Needs the buses, windings and N-winding transformers of three different documents, so it runs
  // after the loop.
  attach_windings(grid);
  return grid;
}

}  // namespace zelk
