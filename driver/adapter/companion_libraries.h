// The driver's companion libraries: separate files that are installed with it.
#pragma once

#include "companions/surface_layout.h"
#include "kernel_driver/adapter_info.h"
#include "platform/module.h"

#include <memory>
#include <string_view>

// Loads a library by its full path, never by a search: from the driver's own directory when the adapter says that it
// may lie there, else from the system's.
platform::Module LoadCompanion(const AdapterInfo& info, std::string_view fileName);

// Gives the client back to its library, and then the library.
struct CloseLayoutClient {
    platform::Module library;
    PfnPmlAdapterDestroy destroy = nullptr;

    void operator()(SurfaceLayoutClient* client) const { destroy(&client); }
};
using LayoutClient = std::unique_ptr<SurfaceLayoutClient, CloseLayoutClient>;

// Loads the surface-layout library. The library may go on reading the adapter info, which must outlive the client.
// Null when the file, one of its entries or the client is missing.
LayoutClient OpenLayoutClient(const AdapterInfo& info);
