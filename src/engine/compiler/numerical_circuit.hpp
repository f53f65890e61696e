#pragma once

#include <atomic>
#include <generator>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>

#include "engine/compiler/admittance.hpp"
#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/bus_data.hpp"
#include "engine/compiler/circuit_sizes.hpp"
#include "engine/compiler/fluid_data.hpp"
#include "engine/compiler/injection_data.hpp"
#include "engine/compiler/reduced_matrices.hpp"
#include "engine/compiler/simulation_indices.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

class Contingency;
class Logger;
class RemedialAction;

/// The record in which a device stands.
enum class DeviceKindCode { Bus, Branch, Hvdc, Generator, Battery, Load, Shunt, Vsc, NotFound };

struct DevicePosition {
  std::int64_t position = 0;
  DeviceKindCode kind = DeviceKindCode::NotFound;
};

struct NumericalCircuit;
struct IslandPlan;
struct JacobianPattern;  // of the AC power flow
struct NoLoadVoltages;

/// Something that one circuit has found and that later ones, on any thread, use where it fits them too.
template <typename T>
using Found = std::atomic<std::shared_ptr<const T>>;

/// What the circuits of an island share, or those of a whole grid.
struct IslandStructure {
  Found<AdmittanceMatrices> admittances;
  Found<JacobianPattern> jacobian;
  Found<NoLoadVoltages> no_load_voltages;
};

/// What the operations on whole circuits know of a record.
template <typename Data, typename Devices>
struct Record {
  const char* name;
  Data NumericalCircuit::* data;
  std::uint64_t CircuitSizes::* size;
  Devices devices;      // the list of a grid whose devices it holds, or a function that ties several
  DeviceKindCode kind;  // of its elements, NotFound where events find none
};

/// The grid at one time step, as arrays. Every study reads these and nothing else.
///
/// A reference to a bus or element is its position in the record, -1 for none. The records of an island say in
/// `original_idx` where each of its elements stands in the circuit it was cut from; so results map back:
/// `whole.elem(island.original_idx) = part`.
struct NumericalCircuit {
  double Sbase = 100.0;  // MVA
  int t_idx = 0;
  BusData bus_data;
  ActiveBranchData active_branch_data;
  PassiveBranchData passive_branch_data;
  HvdcData hvdc_data;
  VscData vsc_data;
  GeneratorData generator_data;
  BatteryData battery_data;
  LoadData load_data;
  ShuntData shunt_data;
  FluidNodeData fluid_node_data;
  FluidPathData fluid_path_data;
  FluidTurbineData fluid_turbine_data;
  FluidPumpData fluid_pump_data;
  FluidP2xData fluid_p2x_data;
  GroupData group_data;
  std::vector<std::int64_t> bus_map;  // the bus that stands for each one since `process_reducible_branches`
  bool branches_reduced = false;

  /// Every record. Construction, checks, islands, merging, names, events and Python walk this list. Of two devices with
  /// one idtag, the index finds the one whose record stands first.
  static constexpr auto records() {
    using C = NumericalCircuit;
    using S = CircuitSizes;
    using G = MultiCircuit;
    using enum DeviceKindCode;
    return std::tuple{
        Record{"passive_branch_data", &C::passive_branch_data, &S::nbr, &G::branch_lists, Branch},
        Record{"active_branch_data", &C::active_branch_data, &S::nbr, &G::branch_lists, Branch},
        Record{"generator_data", &C::generator_data, &S::ngen, &G::generators, Generator},
        Record{"hvdc_data", &C::hvdc_data, &S::nhvdc, &G::hvdc_lines, Hvdc},
        Record{"battery_data", &C::battery_data, &S::nbatt, &G::batteries, Battery},
        Record{"shunt_data", &C::shunt_data, &S::nshunt, &G::shunt_like_lists, Shunt},
        Record{"load_data", &C::load_data, &S::nload, &G::load_like_lists, Load},
        Record{"vsc_data", &C::vsc_data, &S::nvsc, &G::vscs, Vsc},
        Record{"bus_data", &C::bus_data, &S::nbus, &G::buses, Bus},
        Record{"fluid_node_data", &C::fluid_node_data, &S::n_fluid_node, &G::fluid_nodes, NotFound},
        Record{"fluid_path_data", &C::fluid_path_data, &S::n_fluid_path, &G::fluid_paths, NotFound},
        Record{"fluid_turbine_data", &C::fluid_turbine_data, &S::n_fluid_turbine, &G::fluid_turbines, NotFound},
        Record{"fluid_pump_data", &C::fluid_pump_data, &S::n_fluid_pump, &G::fluid_pumps, NotFound},
        Record{"fluid_p2x_data", &C::fluid_p2x_data, &S::n_fluid_p2x, &G::fluid_p2xs, NotFound},
    };
  }

  NumericalCircuit() = default;
  explicit NumericalCircuit(const CircuitSizes& sizes, double Sbase = 100.0, int t_idx = 0);

  // Devices by idtag, once `fill_idtags` has written them. Copies of a circuit share the index; it is not renewed when
  // the records change.
  void build_idtag_index();
  /// Builds the index when there is none yet.
  DevicePosition find_device_by_idtag(const std::string& idtag);

  // Per bus. Generation is positive; powers are in MW and MVAr, or per unit with `_pu`.
  arma::cx_vec get_power_injections() const;
  arma::cx_vec get_power_injections_pu() const;
  arma::cx_vec get_current_injections() const;
  arma::cx_vec get_current_injections_pu() const;
  arma::cx_vec get_admittance_injections() const;
  arma::cx_vec get_admittance_injections_pu() const;
  arma::cx_vec get_yshunt_bus_pu() const;
  /// (Qmax, Qmin) per unit: the sums over the devices that hold a voltage, ±1e20 where there is none.
  std::pair<arma::vec, arma::vec> get_reactive_power_limits() const;

  /// Without a slack bus the source with the most power `P` becomes it: see bus_types.hpp. Uses the active power
  /// injections where no `P` is given.
  SimulationIndices get_simulation_indices(const std::optional<arma::vec>& P = {}) const;

  /// 1 where an element is in service between two different buses that are in service.
  Flags get_joining_elements(const BranchParentData& elements) const;

  /// 1 where a branch is in service and has a part in the matrices: all but closed switches. What lies beside one
  /// charges the bus at which both its ends are, and its taps may drive a current around.
  Flags get_conducting_branches() const;

  /// What each branch admits at the present taps: nothing unless it conducts.
  std::vector<PiModel> get_branch_models() const;

  // Matrices of the branches that conduct.
  ConnectivityMatrices get_connectivity_matrices() const;
  AdmittanceMatrices get_admittance_matrices() const { return *share_admittance_matrices(); }
  /// Those of an earlier step, where its branches and shunts had the same values.
  std::shared_ptr<const AdmittanceMatrices> share_admittance_matrices() const;
  SeriesAdmittanceMatrices get_series_admittances(const std::optional<ConnectivityMatrices>& conn = {}) const;
  FastDecoupledAdmittanceMatrices get_fast_decoupled_admittances(
      const std::optional<ConnectivityMatrices>& conn = {}) const;

  /// Refuses a circuit whose columns differ in length or name buses that it does not have. Python can assign any
  /// column, so the operations that Python can call begin with this.
  void check() const;

  /// Buses by buses: how many elements join two buses, and on the diagonal how many end at each.
  arma::SpMat<std::int32_t> get_adjacency(bool consider_hvdc_as_island_links) const;
  /// The sets of buses that branches join, each ascending: AC areas and DC grids.
  std::vector<arma::uvec> get_areas() const;

  /// Buses joined by branches without impedance become one: the first of them. Gives the number of such branches.
  int process_reducible_branches();

  /// The circuit of these buses, in this order, with the elements in service between and at them.
  NumericalCircuit get_island(const arma::uvec& bus_idx, Logger& logger) const;
  /// One circuit for each set of connected buses.
  std::vector<NumericalCircuit> split_into_islands(Logger& logger, bool ignore_single_node_islands,
                                                   bool consider_hvdc_as_island_links) const;
  /// The same circuits one by one, for this circuit's lifetime; it stands for itself where it is one island. A grid may
  /// hold thousands of dead buses, whose circuits would fill hundreds of megabytes together.
  std::generator<const NumericalCircuit&> islands(Logger& logger, bool ignore_single_node_islands,
                                                  bool consider_hvdc_as_island_links) const;

  /// Switches and scales devices, or takes that back. Gives the change of the power injected at each bus, in MW.
  arma::vec set_contingencies_status(const std::vector<std::shared_ptr<Contingency>>& contingencies, bool revert);
  arma::vec apply_contingencies(const std::vector<std::shared_ptr<Contingency>>& contingencies) {
    return set_contingencies_status(contingencies, false);
  }
  void set_remedial_actions_status(const std::vector<std::shared_ptr<RemedialAction>>& remedial_actions, bool revert);

  /// Lets the circuit use, and leave for others, the division into islands and the patterns of their matrices. Most
  /// steps of a time series share them.
  void share_structure(std::shared_ptr<Found<IslandPlan>> islands) {
    found_islands_ = std::move(islands);
    if (!structure_) structure_ = std::make_shared<IslandStructure>();
  }
  /// Where a circuit finds what earlier steps have left, and leaves it for others; null where it shares nothing.
  IslandStructure* structure() const { return structure_.get(); }

 private:
  friend class IslandCutter;
  std::shared_ptr<const IslandPlan> plan_islands(bool ignore_single_node_islands,
                                                 bool consider_hvdc_as_island_links) const;

  std::shared_ptr<Found<IslandPlan>> found_islands_;
  std::shared_ptr<IslandStructure> structure_;
  using IdtagIndex = std::unordered_map<std::string, DevicePosition>;
  std::shared_ptr<const IdtagIndex> idtag_index_;
};

/// Calls `visit` with the description of every record.
template <typename Visit>
void for_each_record(Visit&& visit) {
  std::apply([&](const auto&... record) { (visit(record), ...); }, NumericalCircuit::records());
}

/// The lists of the devices that a record holds, in their order.
template <typename Data, typename Devices>
auto device_lists(const MultiCircuit& grid, const Record<Data, Devices>& record) {
  if constexpr (std::is_member_function_pointer_v<Devices>) {
    return (grid.*record.devices)();
  } else {
    return std::tie(grid.*record.devices);
  }
}

/// The sets of connected buses in service, each ascending.
std::vector<arma::uvec> find_islands(const arma::SpMat<std::int32_t>& adjacency, const Flags& bus_active);

}  // namespace zelk
