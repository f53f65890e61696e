#pragma once

// The classes of every kind of device that a grid lists.

#include "engine/devices/associations.hpp"
#include "engine/devices/bus.hpp"
#include "engine/devices/catalogue.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/fluid.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/substation.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"
