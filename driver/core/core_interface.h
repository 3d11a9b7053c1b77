// All that the rest of the driver knows of a core: its tables. Both families offer the same ones.
#pragma once

#include "ddi/adapter_functions.h"
#include "ddi/device_functions.h"
#include "kernel_driver/adapter_info.h"

#include <string_view>

struct CoreInterface {
    SIZE_T(DDI_CALL* pfnCalcPrivateDeviceSize)(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*);
    HRESULT(DDI_CALL* pfnCreateDevice)(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE*);
};

// Functions that a core exchanges between draws, and within them: nobody may keep those of the moment.
constexpr bool IsExchanged(uint32_t slot) {
    const std::string_view name = kDeviceFunctions[slot].name;
    return name.ends_with("SetShader") || name.ends_with("SetShaderWithIfaces") || name.ends_with("SetSamplers") ||
           name.ends_with("SetInputLayout");
}

// A copy flag of layers that know what comes next: nobody will read the source's texels again.
inline constexpr UINT kCopyGivesSourceUp = 0x8000'0000;

// A flag of theirs for a query's data: they can't go on without, and wait for the GPU.
inline constexpr UINT kAwaitsData = 0x8000'0000;

// Who finds contents that were kept elsewhere in their old place again.
enum class GivenBackTo : uint8_t { Nobody, ThisDevice, Everybody };

// What a core may ask of a layer's queue, on any thread.
class QueuedCalls {
public:
    // Whether all calls were that this thread can know of.
    virtual bool AreCarriedOut() const = 0;

protected:
    ~QueuedCalls() = default;
};

// What layers may ask of a core's device beside the runtime's tables. `memory` is what the runtime keeps for it.
struct CoreServices {
    // No layer asks for these yet, up to isRequest.
    uint32_t (*firstWord)(void* memory);  // of the device
    void* (*subObject)(const D3D10DDI_HDEVICE* hDevice);
    bool (*hasRecords)(const D3D10DDI_HDEVICE* hDevice);
    void* (*recordAt)(const D3D10DDI_HDEVICE* hDevice, uint32_t index);
    HRESULT(*acquireAllocationForId)
    (void* memory, D3D10DDI_HRESOURCE hResource, uint32_t reserved, uint32_t mode, uint32_t reserved2, uint32_t id,
     void* output);
    uint32_t (*tailWord)(void* memory);
    void (*waitForResourceIdle)(void* memory, D3D10DDI_HRESOURCE hResource, uint32_t reserved, uint32_t mode,
                                uint32_t reserved2);

    // Whether a creation is a request of the application to the driver (extensions/), and makes no resource.
    bool (*isRequest)(const D3D11DDIARG_CREATERESOURCE& creation);

    // Whether this thread's next shader may be the same object as the given one, or as any. Not if the application has
    // asked something for it alone or a tool sees each, nor if the other one has no program because of a failure.
    bool (*mayShareShader)(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader);

    // How many batches the kernel driver has refused so far. Nothing in them has happened.
    uint32_t (*refusedBatches)(D3D10DDI_HDEVICE hDevice);

    // How many bytes of commands the device has written so far; it begins again behind 4 GB.
    uint32_t (*commandBytes)(D3D10DDI_HDEVICE hDevice);

    // Whether a resource gives its memory back while it is destroyed, so that only the thread that draws may do that.
    bool (*endsAtOnce)(D3D10DDI_HRESOURCE hResource);

    // A core ends released objects by itself, but not while a layer queues calls that may name them. Then the layer has
    // that done where none are left, once much memory waits for it. Null: nothing is queued.
    void (*noteQueue)(D3D10DDI_HDEVICE hDevice, const QueuedCalls* queue);
    bool (*holdsMuch)(D3D10DDI_HDEVICE hDevice);
    void (*endReleased)(D3D10DDI_HDEVICE hDevice);

    // Does what mapping a buffer for a discard, writing it and unmapping it do, but waits for the GPU and uses the old
    // memory when there is none for new contents.
    void (*refill)(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, const void* contents);
    // How many bytes it takes for a buffer that has been mapped; 0 for what can't be refilled, as others know it by its
    // memory. Nobody else may be calling the device.
    uint32_t (*refilledBytes)(D3D10DDI_HRESOURCE hResource);

    // For whoever is about to change a texture that isn't his: what it holds is copied to another one like it. Once it
    // is given back, it is there again before the texture is next used, whatever becomes of batches and predicates.
    bool (*keepContents)(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTexture, D3D10DDI_HRESOURCE hPlace);
    // False if the texture has them already, as after a refused batch that was to keep them.
    bool (*giveContentsBack)(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTexture, GivenBackTo whom);

    // For work that makes no sense in part. While it lasts, no batch is submitted behind one that is refused.
    void (*setSeries)(D3D10DDI_HDEVICE hDevice, bool lasts);
};

namespace kin9 {
extern const CoreInterface kCoreInterface;
extern const CoreServices kCoreServices;
}  // namespace kin9
namespace kin11 {
extern const CoreInterface kCoreInterface;
extern const CoreServices kCoreServices;
}  // namespace kin11

inline const CoreInterface& CoreOf(Family family) {
    return family == Family::Kin9 ? kin9::kCoreInterface : kin11::kCoreInterface;
}
inline const CoreServices& CoreServicesOf(Family family) {
    return family == Family::Kin9 ? kin9::kCoreServices : kin11::kCoreServices;
}
