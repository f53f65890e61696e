#pragma once

#include <memory>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

struct CompileOptions {
  bool use_stored_guess = false;       // start from the buses' stored voltages and leave them as they are
  bool control_remote_voltage = true;  // an injection may regulate the voltage of another bus
  bool apply_temperature = false;      // correct resistances for the operating temperature
  BranchImpedanceMode branch_tolerance_mode = BranchImpedanceMode::Specified;
  bool control_taps_modules = true;
  bool control_taps_phase = true;
  bool fill_three_phase = false;
};

/// The grid at one time step, as arrays. Buses that a branch without impedance joins are merged.
///
/// A device without a bus is out of service. Data that contradict each other or make no sense go to the logger. A step
/// beyond the last one of the grid or of a dense series, and a branch at a bus that the grid does not hold, raise
/// std::out_of_range.
NumericalCircuit compile(const MultiCircuit& grid, Logger& logger, std::size_t t_idx = 0,
                         const CompileOptions& options = {});

/// Writes the idtags of the devices into a compiled circuit, so that events find them. Nobody needs them to solve it,
/// and copying them takes nearly half as long as `compile`.
void fill_idtags(const MultiCircuit& grid, NumericalCircuit& circuit);

struct Compilation;

/// What is left of a device after an event.
struct DeviceLoss {
  DevicePosition device;
  bool is_off = false;
  double remaining = 1.0;  // share of its power, where it is not off

  double lost_share() const { return is_off ? 1.0 : 1.0 - remaining; }
};

/// Compiles one step after the other, for a study that needs many:
///
///     StepCompiler compiler(grid, options);
///     ... compiler.compile(logger, t) ...
///
/// It gives what `compile` gives, but reads once what no step changes: names, positions, and the devices whose series
/// are constant. Its circuits share what they find of their islands and matrices. Neither devices nor lists of the grid
/// may change meanwhile. Each thread needs its own; copies are cheap.
class StepCompiler {
 public:
  explicit StepCompiler(const MultiCircuit& grid, const CompileOptions& options = {});
  StepCompiler(const StepCompiler& other);
  StepCompiler(StepCompiler&& other) noexcept;
  ~StepCompiler();

  NumericalCircuit compile(Logger& logger, std::size_t t_idx);
  /// The same, written over another circuit, whose memory serves again.
  void compile(Logger& logger, std::size_t t_idx, NumericalCircuit& circuit);

  /// Until the next step is compiled, the generators deliver these powers (MW), those that are not active are out of
  /// service, and the constant power of all that `load_data` holds is scaled. Who was out of service from the beginning
  /// stays out.
  void redispatch(const arma::vec& P, const Flags& active, double load_factor = 1.0);

  /// The step compiled last once more, as if these devices had been out of service or scaled from the beginning. Any
  /// number of threads may ask for it.
  NumericalCircuit compile_without(Logger& logger, const std::vector<DeviceLoss>& losses) const;

 private:
  std::unique_ptr<Compilation> compilation_;
  double load_factor_ = 1.0;
};

}  // namespace zelk
