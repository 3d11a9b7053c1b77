#include "host/runtime/surface_reader.h"

#include "companions/surface_layout.h"
#include "platform/module.h"

#include <cstring>
#include <filesystem>
#include <stdexcept>

namespace host {
namespace {

SurfaceLayoutClient& Client() {
    static SurfaceLayoutClient& client = *[] {
        const auto path = std::filesystem::read_symlink("/proc/self/exe").parent_path() / kSurfaceLayoutLibrary;
        static const platform::Module module = platform::Module::Load(path);
        const auto initialize = module.Find<PfnInitializePml>(kInitializePml);
        const SurfaceLayoutInit init{.clientKind = kLayoutClientDirect3D};
        SurfaceLayoutClient* created = nullptr;
        if (initialize) initialize(&init, &created);
        if (!created) throw std::runtime_error("Can't use the surface-layout library: " + path.string());
        return created;
    }();
    return client;
}

}  // namespace

std::vector<std::byte> ReadSurface(const Storage& storage, uint32_t mip, uint32_t slice) {
    SurfaceLayout layout;
    std::memcpy(&layout, storage.privateData.data(), sizeof layout);
    const SubresourcePlace place = Client().PlaceSubresource(layout, mip, slice);
    std::vector<std::byte> bytes(size_t{place.rowBytes} * place.rows);
    const LayoutRectangle all{.mip = mip, .slice = slice, .rowBytes = place.rowBytes, .rows = place.rows};
    if (!Client().ReadRows(layout, storage.bytes.data(), all, bytes.data(), place.rowBytes))
        throw std::invalid_argument("the resource has no such subresource");
    return bytes;
}

}  // namespace host
