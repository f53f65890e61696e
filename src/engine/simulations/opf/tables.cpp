/*
 * Prints one time step of the results as aligned text. A `Table` keeps one string for each line
 * and appends a column to all of them at a time, so a column's width is known before it is
 * written. Each device family has a function that chains its columns in the order shown, with a
 * small function that turns the stored value into the printed one. `print` runs through these
 * functions and writes to standard output.
 */
#include "engine/simulations/opf/tables.hpp"

#include <algorithm>
#include <complex>
#include <iostream>
#include <numbers>

#include "engine/core/format.hpp"

namespace zelk {

namespace {

// What a column shows of a value.
constexpr auto value = [](auto x) { return x; };
// Loadings are stored as fractions: 0.85 becomes 85.
constexpr auto percent = [](double x) { return 100.0 * x; };
constexpr auto real_part = [](const arma::cx_double& x) { return x.real(); };
constexpr auto imaginary_part = [](const arma::cx_double& x) { return x.imag(); };
constexpr auto modulus = [](const arma::cx_double& x) { return std::abs(x); };
// `std::arg` gives radians between -π and π, so the angles shown lie between -180 and 180 degrees,
// however far a bus lags.
constexpr auto degrees = [](const arma::cx_double& x) { return std::arg(x) * 180.0 / std::numbers::pi; };

// The two overloads choose the format by the type of the value: measured quantities get six
// decimals, while flags and positions stay whole numbers.
std::string to_cell(double x) { return zelk::format("{:.6f}", x); }
std::string to_cell(arma::uword x) { return std::to_string(x); }

/// The table of a time step, which grows column by column.
class Table {
 public:
  // One line more than there are devices, for the header. The first column is the position of the
  // device, which is also its row in the results.
  Table(const char* device, std::size_t count, std::uint64_t t) : t_(t), lines_(count + 1) {
    add_column(device, [](arma::uword i) { return i; });
  }

  /// `series` may have been replaced from outside: Armadillo checks that it has the values.
  template <typename Value, typename Shown = decltype(value)>
  Table& add(const char* header, const arma::Mat<Value>& series, Shown shown = value) {
    // The lambda refers to `series` and `shown` without copying them, which holds because
    // `add_column` calls it before it returns.
    add_column(header, [&](arma::uword i) { return shown(series(i, t_)); });
    return *this;
  }

  std::string text() const {
    std::string text;
    for (const std::string& line : lines_) text += line + "\n";
    return text;
  }

 private:
  // Collects the cells first, header included, then pads them to the widest and appends them to
  // the lines.
  template <typename ValueOf>
  void add_column(const char* header, ValueOf value_of) {
    std::vector<std::string> cells{header};
    // Written as `i + 1 <` because the first line is the header; without devices the loop does not
    // run and the header stands alone.
    for (arma::uword i = 0; i + 1 < lines_.size(); ++i) cells.push_back(to_cell(value_of(i)));
    // The header counts too: under "Bus" the position 7 is padded to three characters.
    const std::size_t width = std::ranges::max(cells, {}, &std::string::size).size();
    for (std::size_t i = 0; i < cells.size(); ++i) {
      // A line is empty only before its first column, so the two spaces stand between columns and
      // never at the start.
      lines_[i] += zelk::format("{}{:>{}}", lines_[i].empty() ? "" : "  ", cells[i], width);
    }
  }

  std::uint64_t t_;
  std::vector<std::string> lines_;
};

}  // namespace

// The line count comes from `voltage`, so `Sbus` must have as many rows. The other tables likewise
// take it from their first matrix.
std::string get_buses_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("Bus", results.voltage.n_rows, t_idx)
      .add("Voltage (p.u.)", results.voltage, modulus)
      .add("Angle (deg)", results.voltage, degrees)
      .add("P (MW)", results.Sbus, real_part)
      .add("Q (MVAr)", results.Sbus, imaginary_part)
      .text();
}

std::string get_branches_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("Branch", results.Sf.n_rows, t_idx)
      .add("Pf (MW)", results.Sf, real_part)
      .add("Qf (MVAr)", results.Sf, imaginary_part)
      .add("Pt (MW)", results.St, real_part)
      .add("Qt (MVAr)", results.St, imaginary_part)
      .add("Loading (%)", results.loading, percent)
      .add("Losses (MW)", results.losses)
      .add("tap module (p.u.)", results.tap_module)
      .add("tap angle (rad)", results.tap_angle)
      .text();
}

std::string get_hvdc_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("HVDC Link", results.hvdc_Pf.n_rows, t_idx)
      .add("Pf (MW)", results.hvdc_Pf)
      .add("Loading (%)", results.hvdc_loading, percent)
      .text();
}

std::string get_vsc_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("VSC", results.vsc_Pf.n_rows, t_idx)
      .add("Pf (MW)", results.vsc_Pf)
      .add("Loading (%)", results.vsc_loading, percent)
      .text();
}

// Mixes real and unsigned matrices; `add` deduces the element type for each column, and the cell
// format follows from it.
std::string get_generators_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("Generator", results.generator_power.n_rows, t_idx)
      .add("P (MW)", results.generator_power)
      .add("Q (MVAr)", results.generator_reactive_power)
      .add("Pshedding (MW)", results.generator_shedding)
      .add("Cost (Curr)", results.generator_cost)
      .add("Producing", results.generator_producing)
      .add("Starting up", results.generator_starting_up)
      .add("Shutting down", results.generator_shutting_down)
      .add("Invested", results.generator_invested)
      .text();
}

std::string get_batteries_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("Battery", results.battery_power.n_rows, t_idx)
      .add("P (MW)", results.battery_power)
      .add("E (MWh)", results.battery_energy)
      .add("Invested", results.battery_invested)
      .text();
}

std::string get_shunts_table(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  return Table("Shunt", results.shunt_like_reactive_power.n_rows, t_idx)
      .add("Q (MVAr)", results.shunt_like_reactive_power)
      .text();
}

void print(const OptimalPowerFlowResults& results, std::uint64_t t_idx) {
  // The first pair is spelled out so that the list has a type; the braced ones after it are
  // converted to that type.
  for (const auto& [title, get_table] : {std::pair{"Buses", &get_buses_table},
                                         {"Branches", &get_branches_table},
                                         {"HVDC", &get_hvdc_table},
                                         {"VSC", &get_vsc_table},
                                         {"Generators", &get_generators_table},
                                         {"Batteries", &get_batteries_table},
                                         {"Shunts", &get_shunts_table}}) {
    // Flushed before the table is built, so the title is already out if reading the values throws.
    std::cout << "\n" << title << ":\n" << std::flush;
    std::cout << get_table(results, t_idx) << "\n" << std::flush;
  }
}

}  // namespace zelk
