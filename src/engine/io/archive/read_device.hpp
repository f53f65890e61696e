/*
 * Declares how each class of device is filled from one JSON element, by overloads of read_device
 * that the archive reader picks through the static type of its argument. A class has an overload
 * of its own or must be cast to a base first. Transformers with N windings need a second step,
 * attach_windings, after all documents are read.
 */
#pragma once

#include "engine/io/archive/element.hpp"

namespace zelk {

// A declaration is enough, as the grid is only taken by reference.
class MultiCircuit;

// Fills a device from its element.

/// A class is read as its base only where read_model_archive.cpp says so.
template <typename Device>
void read_device(const Element& element, Device& device) = delete;

// For a class without its own overload the deleted template is an exact match and wins over a
// base's overload, so the call does not compile. Naming the base in a cast, as for "wires.model"
// with EditableDevice, calls this one.
void read_device(const Element& element, EditableDevice& device);
void read_device(const Element& element, GenericAreaGroup& device);
void read_device(const Element& element, PhysicalDevice& device);

void read_device(const Element& element, Area& device);
void read_device(const Element& element, Technology& device);
void read_device(const Element& element, Fuel& device);
void read_device(const Element& element, EmissionGas& device);
void read_device(const Element& element, Substation& device);
void read_device(const Element& element, VoltageLevel& device);
void read_device(const Element& element, Bus& device);
void read_device(const Element& element, BusBar& device);
void read_device(const Element& element, SequenceLineType& device);

void read_device(const Element& element, InjectionParent& device);
void read_device(const Element& element, LoadParent& device);
void read_device(const Element& element, ShuntParent& device);
void read_device(const Element& element, Load& device);
void read_device(const Element& element, ExternalGrid& device);
void read_device(const Element& element, CurrentInjection& device);
void read_device(const Element& element, ControllableShunt& device);
void read_device(const Element& element, Generator& device);
void read_device(const Element& element, Battery& device);

void read_device(const Element& element, BranchGroup& device);
void read_device(const Element& element, BranchParent& device);
void read_device(const Element& element, Line& device);
void read_device(const Element& element, DcLine& device);
void read_device(const Element& element, HvdcLine& device);
void read_device(const Element& element, Vsc& device);
void read_device(const Element& element, Upfc& device);
void read_device(const Element& element, SeriesReactance& device);
void read_device(const Element& element, Switch& device);

// Windings are read through this one too, as their base.
void read_device(const Element& element, Transformer2W& device);
void read_device(const Element& element, Transformer3W& device);
// Reads the stated number of windings but not the windings themselves, which attach_windings adds
// later.
void read_device(const Element& element, TransformerNW& device);

void read_device(const Element& element, FluidNode& device);
void read_device(const Element& element, FluidPath& device);
// Serves the documents of turbines, pumps and "fluid_p2x.model" alike.
void read_device(const Element& element, FluidInjectionTemplate& device);

void read_device(const Element& element, ContingencyGroup& device);
void read_device(const Element& element, Contingency& device);
void read_device(const Element& element, InvestmentGroup& device);
void read_device(const Element& element, Investment& device);
void read_device(const Element& element, RemedialActionGroup& device);
void read_device(const Element& element, RemedialAction& device);

/// Gives every transformer with N windings those that end at its star bus, once all of them are read.
void attach_windings(MultiCircuit& grid);

}  // namespace zelk
