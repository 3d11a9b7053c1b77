// What may stand between the runtime and a core: layers that are stacked when an adapter opens.
#pragma once

#include "ddi/adapter_functions.h"

#include <array>

struct Adapter;

// From the core outward.
enum class Layer : uint8_t { Threading, Profile, Metrics, Bindings };
inline constexpr uint32_t kLayers = 4;

// What each layer forwards to. Kept per adapter, since both families may be open at once.
using LayerTables = std::array<D3D10_2DDI_ADAPTERFUNCS, kLayers>;

// Each layer's folder defines its function, which replaces entries of the table. One that isn't there is left out.
[[gnu::weak]] void InstallThreadingLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions);
[[gnu::weak]] void InstallProfileLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions);
[[gnu::weak]] void InstallMetricsLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions);
[[gnu::weak]] void InstallBindingsLayer(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions);

// Puts the layers that this adapter wants on the core's functions, and returns what the runtime shall call.
D3D10_2DDI_ADAPTERFUNCS StackLayers(Adapter& adapter, const D3D10_2DDI_ADAPTERFUNCS& core);
