// A resource's own memory may be behind: blocks of it are compressed or only marked as cleared. Whoever reads or writes
// that memory without knowing of its auxiliary surface or its hierarchical depth settles it first: the CPU, copies that
// move bytes, other devices, the display.
#pragma once

#include "driver/core/resources/views/views.h"

namespace CORE {

// A failure is reported already.
HRESULT SettleMemory(Device& device, Resource& resource);

// Settles the blocks of all textures that other devices share: these read the memory once the application has flushed.
// A copy that still waits there is for this device alone.
void SettleShared(Device& device);

// The same for contents that the application gives up.
HRESULT ForgetContents(Device& device, Resource& resource);

// The same while all of a texture is overwritten: what it had is forgotten only at the end, should that not come.
class Replacement {
public:
    Replacement(Device& device, Resource& resource) : device_(device), resource_(resource) {}
    ~Replacement();
    Replacement(const Replacement&) = delete;
    Replacement& operator=(const Replacement&) = delete;

    // Before the first write, and after the last one, which has to succeed.
    HRESULT Begin();
    HRESULT End();

private:
    Device& device_;
    Resource& resource_;
    bool holdsClear_ = false;
};

// For targets and internal passes whose surface has the auxiliary surface with it. What cleared blocks stand for may
// not exist in its format.
HRESULT SettleForSurface(Device& device, Resource& resource, const SurfaceState& state);

// For samplers, which see through auxiliary surfaces as far as they can.
HRESULT SettleForSampling(Device& device, Resource& resource, const View& view);

}  // namespace CORE
