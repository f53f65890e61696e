/*
 * Describes a water or gas network that is tied to the electrical grid. Nodes hold the volume,
 * paths join two nodes, and turbines, pumps and power-to-X units join a node to a generator. The
 * links are shared pointers that run from paths and units to nodes, so a node does not know what
 * is attached to it. Each device is built from an argument struct whose defaults allow an empty
 * call.
 */
#pragma once

#include "engine/core/profile.hpp"
#include "engine/devices/editable_device.hpp"

namespace zelk {

// Declarations are enough for shared pointers to these types; code that creates one or looks
// inside it must include the full definition.
class Facility;
class Generator;
class LineLocations;

struct FluidNodeArgs {
  std::size_t nt = 1;
  std::string name;
  std::string idtag;
  std::string code;
  double min_level = 0.0;
  double max_level = 0.0;
  double min_soc = 0.0;
  double max_soc = 1.0;
  double current_level = 0.0;
  double spillage_cost = 1000.0;
  double inflow = 0.0;
  std::shared_ptr<Bus> bus;
  BuildStatus build_status = BuildStatus::Commissioned;
  std::string color = "#00aad4";
};

/// Reservoir or junction. Volumes are in hm³, flows in m³/s, states of charge are fractions of `max_level`.
class FluidNode : public PhysicalDevice {
 public:
  double min_level;
  double max_level;
  // A fraction, not a volume: with a `max_level` of 50, a value of 0.2 stands for 10 hm³.
  Profile<double> min_soc;
  Profile<double> max_soc;
  // Filled from the argument `current_level`.
  double initial_level;
  Profile<double> spillage_cost;
  Profile<double> inflow;
  std::shared_ptr<Bus> bus;
  std::string color;

  explicit FluidNode(FluidNodeArgs args = {});
};

struct FluidPathArgs {
  std::string name;
  std::string idtag;
  std::string code;
  std::shared_ptr<FluidNode> source;
  std::shared_ptr<FluidNode> target;
  double min_flow = 0.0;
  double max_flow = 0.0;
  std::string color = "#00aad4";
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// River or channel from one node to another.
class FluidPath : public PhysicalDevice {
 public:
  std::shared_ptr<FluidNode> source;
  std::shared_ptr<FluidNode> target;
  double min_flow;  // m³/s
  double max_flow;  // m³/s
  std::string color;
  // Set by the constructor, but a copied path shares the object with its source, so a change
  // through one shows in both.
  std::shared_ptr<LineLocations> locations;

  explicit FluidPath(FluidPathArgs args = {});
};

struct FluidInjectionArgs {
  std::size_t nt = 1;
  std::string name;
  std::string idtag;
  std::string code;
  double efficiency = 1.0;
  double max_flow_rate = 0.0;
  std::shared_ptr<FluidNode> plant;
  std::shared_ptr<Generator> generator;
};

/// Base of the units between a fluid node and the generator that stands for their electrical side.
class FluidInjectionTemplate : public PhysicalDevice {
 public:
  Profile<bool> active;
  double efficiency;
  double max_flow_rate;  // m³/s
  std::shared_ptr<FluidNode> plant;
  std::shared_ptr<Generator> generator;
  // Not among the constructor arguments; null until it is assigned.
  std::shared_ptr<Facility> facility;

 protected:
  // Protected, so that a unit is created through a derived class, which supplies the matching
  // device type.
  FluidInjectionTemplate(FluidInjectionArgs args, DeviceType device_type);
};

class FluidTurbine : public FluidInjectionTemplate {
 public:
  explicit FluidTurbine(FluidInjectionArgs args = {})
      : FluidInjectionTemplate(std::move(args), DeviceType::FluidTurbineDevice) {}
};

class FluidPump : public FluidInjectionTemplate {
 public:
  explicit FluidPump(FluidInjectionArgs args = {})
      : FluidInjectionTemplate(std::move(args), DeviceType::FluidPumpDevice) {}
};

/// Power to X.
class FluidP2x : public FluidInjectionTemplate {
 public:
  explicit FluidP2x(FluidInjectionArgs args = {})
      : FluidInjectionTemplate(std::move(args), DeviceType::FluidP2XDevice) {}
};

}  // namespace zelk
