#pragma once

// What devices are gathered in (places, branch groups, owners) and the records that name a device by its idtag:
// contingencies, remedial actions and investments.

#include <optional>
#include <unordered_set>

#include "engine/core/profile.hpp"
#include "engine/devices/editable_device.hpp"

namespace zelk {

/// Base of the geographic and administrative groups that buses, substations and other equipment lie in.
class GenericAreaGroup : public EditableDevice {
 public:
  double latitude = 0.0;
  double longitude = 0.0;

  explicit GenericAreaGroup(DeviceType dtype, std::string name = "", const std::string& idtag = "",
                            std::string code = "");
};

/// The groups that differ by their type alone.
template <DeviceType type>
class AreaGroup : public GenericAreaGroup {
 public:
  explicit AreaGroup(std::string name = "", const std::string& idtag = "", std::string code = "")
      : GenericAreaGroup(type, std::move(name), idtag, std::move(code)) {}
};

class Zone : public AreaGroup<DeviceType::ZoneDevice> {
  using AreaGroup::AreaGroup;
};
class Country : public AreaGroup<DeviceType::CountryDevice> {
  using AreaGroup::AreaGroup;
};
class Community : public AreaGroup<DeviceType::CommunityDevice> {
  using AreaGroup::AreaGroup;
};
class Region : public AreaGroup<DeviceType::RegionDevice> {
  using AreaGroup::AreaGroup;
};
class Municipality : public AreaGroup<DeviceType::MunicipalityDevice> {
  using AreaGroup::AreaGroup;
};
class Facility : public AreaGroup<DeviceType::FacilityDevice> {
  using AreaGroup::AreaGroup;
};

class Area : public GenericAreaGroup {
 public:
  double spinning_reserve_requirement;                // MW
  Profile<double> spinning_reserve_requirement_prof;  // one step until a whole series is assigned

  explicit Area(std::string name = "", const std::string& idtag = "", std::string code = "",
                double spinning_reserve_requirement = 0.0);

  void set_spinning_reserve_requirement_val(double val);
  /// The value of the step; beyond the end of the series the scalar holds.
  double get_spinning_reserve_requirement_at(std::size_t t) const;
};

class BranchGroup : public EditableDevice {
 public:
  BranchGroupTypes group_type;

  explicit BranchGroup(std::string name = "", const std::string& idtag = "", std::string code = "",
                       BranchGroupTypes group_type = BranchGroupTypes::GenericGroup);
};

/// Events that happen together.
class ContingencyGroup : public EditableDevice {
 public:
  std::string category;
  bool active;  // takes part in studies

  explicit ContingencyGroup(std::string name = "", const std::string& idtag = "", std::string code = "",
                            std::string category = "", bool active = true);
};

/// The share of its power that an event leaves a device, given what its `value` means. None: it switches the device.
std::optional<double> remaining_share(ContingencyOperationTypes prop, double value);

struct ContingencyArgs {
  std::string idtag;
  std::string device_idtag;
  std::string name;
  std::string code;
  ContingencyOperationTypes prop = ContingencyOperationTypes::Active;
  double value = 0.0;
  std::shared_ptr<ContingencyGroup> group;
  DeviceType tpe = DeviceType::NoDevice;
};

/// One event on one device.
class Contingency : public EditableDevice {
 public:
  std::string device_idtag;
  ContingencyOperationTypes prop;  // what `value` means
  double value;
  std::shared_ptr<ContingencyGroup> group;
  DeviceType tpe;  // kind of the device that it acts on

  explicit Contingency(ContingencyArgs args = {});
};

/// Changes that are made together.
template <DeviceType type>
class ChangeGroup : public EditableDevice {
 public:
  std::string category;

  explicit ChangeGroup(std::string name = "", const std::string& idtag = "", std::string code = "",
                       std::string category = "")
      : EditableDevice(std::move(name), idtag, std::move(code), type), category(std::move(category)) {}
};

class RemedialActionGroup : public ChangeGroup<DeviceType::RemedialActionGroupDevice> {
  using ChangeGroup::ChangeGroup;
};
class InvestmentGroup : public ChangeGroup<DeviceType::InvestmentsGroupDevice> {
  using ChangeGroup::ChangeGroup;
};

struct RemedialActionArgs {
  std::string idtag;
  std::string device_idtag;
  std::string name;
  std::string code;
  ContingencyOperationTypes prop = ContingencyOperationTypes::Active;
  double value = 0.0;
  std::shared_ptr<RemedialActionGroup> group;
};

/// One corrective change on one device.
class RemedialAction : public EditableDevice {
 public:
  std::string device_idtag;
  ContingencyOperationTypes prop;  // what `value` means
  double value;
  std::shared_ptr<RemedialActionGroup> group;

  explicit RemedialAction(RemedialActionArgs args = {});
};

struct InvestmentArgs {
  std::string idtag;
  std::string device_idtag;
  std::string name;
  std::string code;
  double CAPEX = 0.0;
  double OPEX = 0.0;
  bool status = true;
  std::shared_ptr<InvestmentGroup> group;
};

/// One candidate change on one device, with its cost.
class Investment : public EditableDevice {
 public:
  std::string device_idtag;
  double CAPEX;
  double OPEX;
  std::shared_ptr<InvestmentGroup> group;
  bool status;

  explicit Investment(InvestmentArgs args = {});
};

/// The body that maintains a part of the model.
class ModellingAuthority : public EditableDevice {
 public:
  explicit ModellingAuthority(std::string name = "", const std::string& idtag = "", std::string code = "");
};

/// A trading unit that generators belong to with a share.
class MarketUnit : public EditableDevice {
 public:
  std::string color;

  explicit MarketUnit(std::string name = "", std::string code = "", const std::string& idtag = "",
                      std::string color = "#00aad4");
};

class Owner : public EditableDevice {
 public:
  std::string address;
  std::string color;

  explicit Owner(std::string name = "", std::string code = "", const std::string& idtag = "",
                 std::string color = "#00aad4");
};

/// Where generation may go up and where down when power is redispatched between areas.
class InterAggregationInfo : public EditableDevice {
 public:
  std::unordered_set<std::size_t> up_buses;  // positions of buses in the grid
  std::unordered_set<std::size_t> down_buses;

  explicit InterAggregationInfo(std::unordered_set<std::size_t> up_buses = {},
                                std::unordered_set<std::size_t> down_buses = {}, std::string name = "",
                                const std::string& idtag = "", std::string code = "");
};

}  // namespace zelk
