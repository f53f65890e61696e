// What a device is called, and what refers to it by that.

#include <doctest/doctest.h>

#include "engine/devices/associations.hpp"
#include "engine/devices/bus.hpp"
#include "engine/devices/measurements.hpp"

namespace zelk {

// The number of idtags matters less than their uniqueness: references elsewhere go by idtag, so
// two buses made alike must differ while a copy must still answer to the old one.
TEST_CASE("a device gets an idtag of its own, and a copy keeps it") {
  const Bus bus;
  const Bus other;
  CHECK(bus.idtag.size() == 32);
  CHECK(bus.idtag != other.idtag);
  CHECK(Bus(bus).idtag == bus.idtag);
  // An idtag in UUID form loses its hyphens, so both spellings lead to the same 32 characters.
  // Other text, such as "bus_7", is kept as it stands.
  CHECK(Bus({.idtag = "0f1e2d3c-4b5a-6978-8796-a5b4c3d2e1f0"}).idtag == "0f1e2d3c4b5a69788796a5b4c3d2e1f0");
  CHECK(Bus({.idtag = "bus_7"}).idtag == "bus_7");
}

TEST_CASE("a measurement follows its device by idtag into another grid") {
  const auto bus = std::make_shared<Bus>(BusArgs{.name = "B1"});
  PfMeasurement measurement(24, 50.0, 2.0, bus);
  CHECK(measurement.device_type == DeviceType::PfMeasurementDevice);
  CHECK(measurement.device_name == "B1");
  CHECK(measurement.tpe == DeviceType::BusDevice);
  // 50.0 over a base of 100.0 is 0.5, read at step 23, the last of the 24. The deviation is scaled
  // alike: 2.0 / 100.0 = 0.02.
  CHECK(measurement.get_value_pu_at(23, 100.0) == 0.5);
  CHECK(measurement.get_standard_deviation_pu_at(0, 100.0) == 0.02);

  const auto copy = std::make_shared<Bus>(*bus);
  // A fresh bus has another idtag, so it is not taken, and a null changes nothing either.
  measurement.rebind_device_references(std::make_shared<Bus>());
  measurement.rebind_device_references(nullptr);
  CHECK(measurement.device() == bus);
  // The copy is another object with the same idtag, which is enough for the measurement to move
  // over to it.
  measurement.rebind_device_references(copy);
  CHECK(measurement.device() == copy);

  measurement.set_device(nullptr);
  CHECK(measurement.device_idtag.empty());
  CHECK(measurement.device_name == "No device");
  CHECK(measurement.tpe == DeviceType::NoDevice);
}

TEST_CASE("associations hold one weight for each record, and the first one stays") {
  const auto coal = std::make_shared<Fuel>("coal");
  const auto gas = std::make_shared<Fuel>("gas");
  Associations fuels(DeviceType::FuelDevice);
  fuels.add_object(coal, 0.7);
  // The second weight for coal is dropped: the entry keeps 0.7 instead of being overwritten or
  // summed.
  fuels.add_object(coal, 0.9);
  fuels.add_object(gas, 0.3);
  REQUIRE(fuels.data().size() == 2);
  CHECK(fuels.data().at(coal->idtag).value == 0.7);

  // Assigning the associations to themselves must keep both entries; an assignment that emptied
  // its target first would lose them.
  const Associations& same = fuels;
  fuels = same;
  CHECK(fuels.data().size() == 2);

  // Removal looks at the idtag alone, so the differing weight of 123.0 does not matter. A key that
  // is not there is passed over without an exception.
  fuels.remove(Association(coal, 123.0));
  fuels.remove_by_key("unknown");
  CHECK(fuels.data().size() == 1);
  CHECK_THROWS_AS(fuels.add_object(std::shared_ptr<Fuel>(), 1.0), std::invalid_argument);
  CHECK(fuels.data().size() == 1);
}

TEST_CASE("associations are equal when idtag and weight are") {
  const auto coal = std::make_shared<Fuel>("coal");
  // Another class and another name, but the idtag of coal: equality has to ignore the first two.
  const auto twin = std::make_shared<Technology>("coal power", coal->idtag);
  CHECK(Association(coal, 1.0) == Association(twin, 1.0));
  CHECK_FALSE(Association(coal, 1.0) == Association(coal, 2.0));
  CHECK_FALSE(Association(coal, 1.0) == Association(std::make_shared<Fuel>("coal"), 1.0));
}

TEST_CASE("the starting voltage of a bus is flat or the stored one of the step") {
  Bus bus({.nt = 2, .Vm0 = 1.05, .Va0 = 0.1});
  bus.Vm0.set(1, -1.0);
  CHECK(bus.get_voltage_guess(false, 1) == std::complex(1.0, 0.0));
  // 1.05 cos 0.1 = 1.04475 and 1.05 sin 0.1 = 0.10483.
  CHECK(std::abs(bus.get_voltage_guess(true, 0) - std::complex(1.0447543735, 0.1048250875)) < 1e-9);
  // The magnitude of step 1 is -1.0, which turns the phasor round, so adding the positive one must
  // give about zero.
  CHECK(std::abs(bus.get_voltage_guess(true, 1) + std::complex(0.9950041653, 0.0998334166)) < 1e-9);
}

}  // namespace zelk
