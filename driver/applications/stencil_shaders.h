// Games of which is known for which pixel shaders it is worth it that the GPU tests stencil before them.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <array>
#include <cstdint>
#include <string_view>

struct StencilShaders {
    std::string_view application;
    std::array<uint32_t, 2> shaders;  // the lower halves of their hashes
    bool areExceptions = false;       // it is worth it for all others

    bool Gains(uint64_t shader) const;
};

// Null where nothing is known, or where it makes no difference. Unlike other tables, this one knows names only as they
// are written here.
const StencilShaders* FindStencilShaders(const AdapterInfo& info, std::string_view application);
