#include "host/runtime/surface_reader.h"

#include "companions/surface_layout.h"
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
        if (!client_) throw std::runtime_error("Can't use the surface-layout library beside the program");
    }
    ~LayoutLibrary() { module_.Find<PfnPmlAdapterDestroy>(kPmlAdapterDestroy)(&client_); }
    LayoutLibrary(const LayoutLibrary&) = delete;

    SurfaceLayoutClient* operator->() const { return client_; }

private:
    platform::Module module_ =
        platform::Module::Load(std::filesystem::read_symlink("/proc/self/exe").parent_path() / kSurfaceLayoutLibrary);
    SurfaceLayoutClient* client_ = nullptr;
};

}  // namespace

std::vector<std::byte> ReadSurface(const Storage& storage, uint32_t mip, uint32_t slice) {
    SurfaceLayout layout;
    std::memcpy(&layout, storage.privateData.data(), sizeof layout);
    const LayoutLibrary library;
    const SubresourcePlace place = library->PlaceSubresource(layout, mip, slice);
    std::vector<std::byte> bytes(size_t{place.rowBytes} * place.rows);
    const LayoutRectangle all{.mip = mip, .slice = slice, .rowBytes = place.rowBytes, .rows = place.rows};
    if (!library->ReadRows(layout, storage.bytes.data(), all, bytes.data(), place.rowBytes))
        throw std::invalid_argument("the resource has no such subresource");
    return bytes;
}

}  // namespace host
