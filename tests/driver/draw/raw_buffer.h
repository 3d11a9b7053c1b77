// Buffers of numbers that shaders read and write as they lie in memory.
#pragma once

#include "host/runtime/device.h"
#include "tests/resource_flags.h"

#include <string_view>
#include <vector>

struct RawBuffer {
    D3D10DDI_HRESOURCE buffer;
    D3D10DDI_HSHADERRESOURCEVIEW read;
    D3D11DDI_HUNORDEREDACCESSVIEW write;
};

inline constexpr UINT kRawView = 1;

inline D3D10DDI_HSHADERRESOURCEVIEW CreateRawView(host::Device& device, D3D10DDI_HRESOURCE buffer) {
    return device.Create(
        host::ShaderResourceView{.resource = buffer, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView});
}

inline RawBuffer CreateRaw(host::Device& device, const std::vector<uint32_t>& contents, UINT moreBinds = 0) {
    const auto size = static_cast<UINT>(contents.size() * sizeof(uint32_t));
    const auto buffer = device.Create(host::Buffer{.size = size,
                                                   .bind = kSampled | kAccessed | moreBinds,
                                                   .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS},
                                      contents.data());
    return {buffer, CreateRawView(device, buffer),
            device.Create(
                host::UnorderedAccessView{.resource = buffer, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView})};
}

// Adds the numbers of t0 to those of u0, 16 a group. The second constant, if any, is mixed in, and the first is added.
inline constexpr std::string_view kAddNumbers = R"(
    cs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_resource_raw t0
    dcl_uav_raw u0
    dcl_input vThreadID.x
    dcl_thread_group 16, 1, 1
    ishl r0.x, vThreadID.x, l(2)
    ld_raw r0.y, r0.x, t0.x
    ld_raw r0.z, r0.x, u0.x
    iadd r0.y, r0.y, r0.z
    if_nz cb0[0].y
        xor r0.y, r0.y, cb0[0].y
    endif
    iadd r0.y, r0.y, cb0[0].x
    store_raw u0.x, r0.x, r0.y
    ret
)";
