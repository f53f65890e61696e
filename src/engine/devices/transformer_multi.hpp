#pragma once

#include <array>

#include "engine/devices/transformer.hpp"

namespace zelk {

struct Transformer3WArgs {
  std::size_t nt = 1;
  std::string idtag;
  std::string code;
  std::string name = "Branch";
  std::shared_ptr<Bus> bus0;
  std::shared_ptr<Bus> bus1;
  std::shared_ptr<Bus> bus2;
  std::shared_ptr<Bus> bus3;
  std::string w1_idtag;
  std::string w2_idtag;
  std::string w3_idtag;
  double V1 = 10.0;
  double V2 = 10.0;
  double V3 = 10.0;
  bool active = true;
  double r12 = 0.0;
  double r23 = 0.0;
  double r31 = 0.0;
  double x12 = 0.0;
  double x23 = 0.0;
  double x31 = 0.0;
  double rate12 = 0.0;
  double rate23 = 0.0;
  double rate31 = 0.0;
  double x = 0.0;
  double y = 0.0;
};

/// Three-winding transformer: three windings that meet at the star bus `bus0`. The windings are what studies see, so
/// every write to a bus, a winding or a value between two windings carries over to them.
class Transformer3W : public PhysicalDevice {
 public:
  std::size_t nt;
  bool active;  // off: the windings are off as well, whatever they say themselves
  // Nameplate between two windings: copper losses in kW, short-circuit voltages in percent
  double Pcu12 = 0.0;
  double Pcu23 = 0.0;
  double Pcu31 = 0.0;
  double Vsc12 = 0.0;
  double Vsc23 = 0.0;
  double Vsc31 = 0.0;
  double Pfe = 0.0;  // kW
  double I0 = 0.0;   // percent
  double x;          // position in a diagram
  double y;

  /// Makes the three windings, and a star bus when none is given. Any star bus gets the nominal voltage of the
  /// windings' inner ends, 1 kV.
  explicit Transformer3W(Transformer3WArgs args = {});

  // Writing a bus or a winding connects the windings anew.
  const std::shared_ptr<Bus>& bus0() const { return buses_[0]; }
  const std::shared_ptr<Bus>& bus1() const { return buses_[1]; }
  const std::shared_ptr<Bus>& bus2() const { return buses_[2]; }
  const std::shared_ptr<Bus>& bus3() const { return buses_[3]; }
  void set_bus0(std::shared_ptr<Bus> bus) { set_bus(0, std::move(bus)); }
  void set_bus1(std::shared_ptr<Bus> bus) { set_bus(1, std::move(bus)); }
  void set_bus2(std::shared_ptr<Bus> bus) { set_bus(2, std::move(bus)); }
  void set_bus3(std::shared_ptr<Bus> bus) { set_bus(3, std::move(bus)); }
  const std::shared_ptr<Winding>& winding1() const { return windings_[0]; }
  const std::shared_ptr<Winding>& winding2() const { return windings_[1]; }
  const std::shared_ptr<Winding>& winding3() const { return windings_[2]; }
  void set_winding1(std::shared_ptr<Winding> winding) { set_winding(0, std::move(winding)); }
  void set_winding2(std::shared_ptr<Winding> winding) { set_winding(1, std::move(winding)); }
  void set_winding3(std::shared_ptr<Winding> winding) { set_winding(2, std::move(winding)); }

  // Rated voltages in kV; writing one sets the voltages of the windings.
  double V1() const { return V_[0]; }
  double V2() const { return V_[1]; }
  double V3() const { return V_[2]; }
  void set_V1(double kv) { set_voltage(0, kv); }
  void set_V2(double kv) { set_voltage(1, kv); }
  void set_V3(double kv) { set_voltage(2, kv); }

  // Series impedance per unit and rating in MVA between two windings; writing one computes the star anew. As long as
  // all impedances are 0, the windings keep their own.
  double r12() const { return r_[0]; }
  double r23() const { return r_[1]; }
  double r31() const { return r_[2]; }
  double x12() const { return x_[0]; }
  double x23() const { return x_[1]; }
  double x31() const { return x_[2]; }
  double rate12() const { return rate_[0]; }
  double rate23() const { return rate_[1]; }
  double rate31() const { return rate_[2]; }
  void set_r12(double pu) { set_impedance(r_[0], pu); }
  void set_r23(double pu) { set_impedance(r_[1], pu); }
  void set_r31(double pu) { set_impedance(r_[2], pu); }
  void set_x12(double pu) { set_impedance(x_[0], pu); }
  void set_x23(double pu) { set_impedance(x_[1], pu); }
  void set_x31(double pu) { set_impedance(x_[2], pu); }
  void set_rate12(double mva) { set_rating(rate_[0], mva); }
  void set_rate23(double mva) { set_rating(rate_[1], mva); }
  void set_rate31(double mva) { set_rating(rate_[2], mva); }

  using Buses = std::array<std::shared_ptr<Bus>, 4>;
  using Windings = std::array<std::shared_ptr<Winding>, 3>;
  const Buses& buses() const { return buses_; }  // the star bus first
  const Windings& windings() const { return windings_; }

  /// Aims each reference at another bus or winding and leaves that as it is: for a copy, whose windings hold their
  /// values already.
  template <typename Aim>
  void relink(const Aim& aim) {
    for (auto& bus : buses_) aim(bus);
    for (auto& winding : windings_) aim(winding);
  }

  /// Runs each winding from its bus to the star bus.
  void connect_windings();
  void apply_winding_voltages();
  /// Impedances and ratings of the windings from those between two of them, where there are any.
  void delta_to_star();
  /// Impedances between two windings from the nameplate, then the star. A pair without test data or rating keeps its.
  void recompute(double Sbase = 100.0);

 private:
  void set_bus(std::size_t i, std::shared_ptr<Bus> bus);
  void set_winding(std::size_t i, std::shared_ptr<Winding> winding);
  void set_voltage(std::size_t i, double kv);
  void set_impedance(double& pair, double pu);
  void set_rating(double& pair, double mva);
  bool has_pair_impedances() const;
  void compute_winding_impedances();

  Buses buses_;
  Windings windings_;
  std::array<double, 3> V_;
  std::array<double, 3> r_;  // 1-2, 2-3, 3-1
  std::array<double, 3> x_;
  std::array<double, 3> rate_;
};

struct TransformerNWArgs {
  std::size_t nt = 1;
  std::string idtag;
  std::string code;
  std::string name = "TransformerNW";
  std::shared_ptr<Bus> bus0;
  std::size_t winding_count = 3;
  std::vector<std::shared_ptr<Bus>> buses;
  bool active = true;
  double Pfe = 0.0;
  double I0 = 0.0;
  double x = 0.0;
  double y = 0.0;
};

/// Transformer with any number of windings that meet at the star bus `bus0`. Its core losses stand on the first one.
class TransformerNW : public PhysicalDevice {
 public:
  std::size_t nt;
  double x;  // position in a diagram
  double y;

  explicit TransformerNW(TransformerNWArgs args = {});

  const std::shared_ptr<Bus>& bus0() const { return bus0_; }
  /// Makes the bus the star point of all windings; an empty one is replaced by a new bus.
  void set_bus0(std::shared_ptr<Bus> bus);

  bool active() const { return active_; }
  /// Switches every winding too.
  void set_active(bool active);

  double Pfe() const { return Pfe_; }  // kW
  double I0() const { return I0_; }    // percent
  // These compute the windings anew.
  void set_Pfe(double kw) { fill_from_design_values(kw, I0_); }
  void set_I0(double percent) { fill_from_design_values(Pfe_, percent); }
  void fill_from_design_values(double Pfe, double I0, double Sbase = 100.0);
  /// Impedances of each winding from its own nameplate. Without a short-circuit test a winding keeps its R and X, and
  /// without an open-circuit test of the transformer all of them keep G and B.
  void recalculate_windings_from_definition(double Sbase = 100.0);

  // Entry k of one list belongs to entry k of the other. A bus may be missing.
  const std::vector<std::shared_ptr<Bus>>& buses() const { return buses_; }
  const std::vector<std::shared_ptr<Winding>>& windings() const { return windings_; }

  std::size_t winding_count() const { return windings_.size(); }
  /// Adds default windings at the end, or drops the last ones.
  void set_winding_count(std::size_t count);

  /// Adds the winding, or a new one of the given rating and voltage (that of the bus when it is not positive).
  std::shared_ptr<Winding> add_winding(std::shared_ptr<Bus> bus = nullptr, std::shared_ptr<Winding> winding = nullptr,
                                       const std::string& w_idtag = "", double nominal_voltage = -1.0,
                                       double nominal_power = 0.0);
  std::shared_ptr<Winding> delete_winding(std::size_t index);

  /// As a `Transformer3W` does. Windings that the grid doesn't list have no copy: they go.
  template <typename Aim>
  void relink(const Aim& aim) {
    aim(bus0_);
    for (std::size_t k = winding_count(); k-- > 0;) {
      aim(buses_[k]);
      aim(windings_[k]);
      if (!windings_[k]) delete_winding(k);
    }
  }

  const std::shared_ptr<Bus>& get_bus(std::size_t index) const { return buses_.at(index); }
  const std::shared_ptr<Winding>& get_winding(std::size_t index) const { return windings_.at(index); }
  void set_bus(std::size_t index, std::shared_ptr<Bus> bus);
  /// Without a bus, the winding keeps the one it starts from.
  void set_winding(std::size_t index, std::shared_ptr<Winding> winding, std::shared_ptr<Bus> bus = nullptr);

  bool all_connected() const;

 private:
  void attach_winding(Winding& winding, const std::shared_ptr<Bus>& bus, std::size_t index) const;
  bool has_open_circuit_test() const { return Pfe_ > 0.0 && I0_ > 0.0; }

  std::shared_ptr<Bus> bus0_;
  std::vector<std::shared_ptr<Bus>> buses_;
  std::vector<std::shared_ptr<Winding>> windings_;
  bool active_;
  double Pfe_;
  double I0_;
};

}  // namespace zelk
