/*
 * Judges and reads surfaces by the SurfaceLayout at the beginning of their private data.
 * ReadSurface loads the layout library for the length of one call, asks it how large the
 * subresource is and lets it copy the rows into a packed vector. IsForEveryGpu needs only the
 * layout's fields and no library.
 */
#include "host/runtime/surface_reader.h"

#include "companions/surface_layout.h"
#include "ddi/resource_records.h"
#include "platform/module.h"

#include <cstring>
#include <filesystem>
#include <stdexcept>

namespace host {
namespace {

// The library, loaded for as long as this lives: the driver's own loads and unloads must stay as they are.
class LayoutLibrary {
public:
    LayoutLibrary() {
        const SurfaceLayoutInit init{.clientKind = kLayoutClientDirect3D};
        if (const auto initialize = module_.Find<PfnInitializePml>(kInitializePml)) initialize(&init, &client_);
        // A missing entry and a failed initialization both leave the client null, so one check
        // covers them.
        if (!client_) throw std::runtime_error("Can't use the surface-layout library beside the program");
    }
    // Runs before the members go, so the library is still loaded while its client is destroyed.
    ~LayoutLibrary() { module_.Find<PfnPmlAdapterDestroy>(kPmlAdapterDestroy)(&client_); }
    LayoutLibrary(const LayoutLibrary&) = delete;

    SurfaceLayoutClient* operator->() const { return client_; }

private:
    platform::Module module_ =
        platform::Module::Load(std::filesystem::read_symlink("/proc/self/exe").parent_path() / kSurfaceLayoutLibrary);
    SurfaceLayoutClient* client_ = nullptr;
};

// Copied, since plain bytes needn't be aligned for a SurfaceLayout. The private data has to be at
// least that long.
SurfaceLayout LayoutOf(const Storage& storage) {
    SurfaceLayout layout;
    std::memcpy(&layout, storage.privateData.data(), sizeof layout);
    return layout;
}

}  // namespace

bool IsForEveryGpu(const Storage& storage) {
    const SurfaceLayout layout = LayoutOf(storage);
    const bool hasRows = layout.request.type != LayoutType::Buffer;
    // Buffers have no rows, so their pitch doesn't count.
    return layout.IsLinear() && (!hasRows || layout.rowPitch % kCrossAdapterPitchStep == 0) &&
           !layout.request.flags.Has(LayoutFlag::LocalMemory);
}

std::vector<std::byte> ReadSurface(const Storage& storage, uint32_t mip, uint32_t slice) {
    const SurfaceLayout layout = LayoutOf(storage);
    const LayoutLibrary library;
    SurfaceLayout contents = layout;  // without what fills the rows up
    // With a width of 100 and an extra width of 4, rows are measured as 96 texels.
    contents.request.width -= layout.request.extraWidth;
    const SubresourcePlace place = library->PlaceSubresource(contents, mip, slice);
    std::vector<std::byte> bytes(size_t{place.rowBytes} * place.rows);
    const LayoutRectangle all{.mip = mip, .slice = slice, .rowBytes = place.rowBytes, .rows = place.rows};
    // Takes the full layout, because the stored rows still include the extra width; `contents`
    // only gave the size of the result. A destination pitch of rowBytes leaves no gaps.
    if (!library->ReadRows(layout, storage.bytes.data(), all, bytes.data(), place.rowBytes))
        throw std::invalid_argument("the resource has no such subresource");
    return bytes;
}

}  // namespace host
