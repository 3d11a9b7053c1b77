// The profile layer's part of a device.
#pragma once

#include "driver/adapter/adapter.h"
#include "driver/applications/profile.h"
#include "driver/applications/shader_values.h"
#include "driver/common/made_objects.h"
#include "driver/core/core_interface.h"
#include "driver/layers/base/layer_device.h"
#include "driver/layers/profile/effects.h"
#include "driver/layers/profile/predicate.h"
#include "driver/layers/profile/shaders/shared_shaders.h"
#include "driver/layers/profile/trim_simulation.h"

#include <optional>
#include <unordered_map>

// What the next layer wants of the memory of objects, whatever they are like.
struct NextBytes {
    SIZE_T resource, shaderView, targetView, shader, blendState, rasterizerState, query;
};

// What else is bound that decides where draws write, and whether something of the old texels stays.
struct PassOutput {
    D3D10_DDI_VIEWPORT viewport{};
    D3D10_DDI_RECT scissor{};
    bool hasScissor = false;
    bool mayKeepTexels = false;
    bool hasDepth = false;
};

struct ResourceBlock;

// XCom 2 and Batman: Arkham Origins only (wrappers/held_copies.h). The blocks are those of textures that may stand for
// others, or null.
struct HeldCopies {
    uint64_t pixelShader = 0;                             // the bound one's hash
    ResourceBlock *target = nullptr, *texture = nullptr;  // bound to the first slots
    PassOutput output;

    // The pass that was drawn last, and whether the copy from its target to its texture waits.
    ResourceBlock *passTarget = nullptr, *passTexture = nullptr;
    bool isHeld = false;

    ReleasedObjects<ResourceBlock> released;
    bool areOver = false;  // the device goes, and the thread that draws releases the rest
};

struct ProfileDevice : LayerDevice {
    ProfileDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter& adapter)
        : LayerDevice(arguments),
          profile(adapter.profile),
          creation(arguments),
          shaderValues(adapter.info, profile.app, adapter.stageSettings) {}

    void Open(Adapter& adapter);
    void Close();
    void EndReleased();  // what other threads have released, while this one may have needed it
    bool HearOf(HRESULT) const;
    void Report(HRESULT) const;  // what the layer has kept from the runtime, or found itself
    void HearOfMove(D3D11DDI_DEVICEFUNCS* newPlace);
    void HearOfSubObject(UINT id);

    Profile profile;
    D3D11DDIARG_CREATEDEVICE creation;  // the runtime's; its tables are only there for a moment
    ShaderValues shaderValues;
    NextBytes nextBytes{};
    SharedShaders sharedShaders;
    CoreServices core{};
    Predicate predicate{};  // known if there are effects or held copies
    HeldCopies copies;
    std::unique_ptr<DeviceEffects> effects;
    std::optional<TrimSimulation> trims;
};

inline ProfileDevice& ProfileDeviceOf(D3D10DDI_HDEVICE hDevice) {
    return *LayerWordsOf(hDevice).profile;
}
inline ProfileDevice& ProfileDeviceOfCoreLayer(RuntimeHandle handle) {
    return *static_cast<ProfileDevice*>(LayerDevice::OfCoreLayer(handle));
}
