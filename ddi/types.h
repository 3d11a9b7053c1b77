// Base types of the runtime's interface: words, handles and results, as a 32-bit runtime passes them.
#pragma once

#include <cstdint>

// Every function that passes between the runtime and the driver removes its own arguments. A 32-bit runtime aligns the
// stack to 4 bytes only, while GCC counts on 16: where such a one calls, the driver has to be built with -mstackrealign.
#define DDI_CALL __attribute__((stdcall))

using UINT8 = uint8_t;
using UINT16 = uint16_t;
using UINT = uint32_t;
using INT = int32_t;
using BOOL = int32_t;
using FLOAT = float;
using SIZE_T = uint32_t;
using HRESULT = int32_t;

// 64-bit members lie at multiples of 8 in the runtime's records; GCC alone would choose 4 here.
using UINT64 = uint64_t;
#define DDI_ALIGN8 alignas(8)

inline constexpr BOOL FALSE = 0;
inline constexpr BOOL TRUE = 1;

// A handle of the runtime's own: an opaque word that goes back to it unchanged.
using RuntimeHandle = void*;

// A driver handle is the address of the memory that the runtime keeps for the driver's object.
#define DDI_HANDLE(Name)                                        \
    struct Name {                                               \
        void* pDrvPrivate = nullptr;                            \
        friend constexpr bool operator==(Name, Name) = default; \
    }

DDI_HANDLE(D3D10DDI_HADAPTER);
DDI_HANDLE(D3D10DDI_HDEVICE);
DDI_HANDLE(D3D10DDI_HRESOURCE);
DDI_HANDLE(D3D10DDI_HSHADERRESOURCEVIEW);
DDI_HANDLE(D3D10DDI_HRENDERTARGETVIEW);
DDI_HANDLE(D3D10DDI_HDEPTHSTENCILVIEW);
DDI_HANDLE(D3D11DDI_HUNORDEREDACCESSVIEW);
DDI_HANDLE(D3D10DDI_HELEMENTLAYOUT);
DDI_HANDLE(D3D10DDI_HBLENDSTATE);
DDI_HANDLE(D3D10DDI_HDEPTHSTENCILSTATE);
DDI_HANDLE(D3D10DDI_HRASTERIZERSTATE);
DDI_HANDLE(D3D10DDI_HSAMPLER);
DDI_HANDLE(D3D10DDI_HSHADER);
DDI_HANDLE(D3D10DDI_HQUERY);
DDI_HANDLE(D3D11DDI_HCOMMANDLIST);
DDI_HANDLE(D3D11DDI_HSHADERCACHESESSION);

#undef DDI_HANDLE

// A kernel-driver handle: allocations, contexts, synchronisation objects, paging queues. 0 is none.
using D3DKMT_HANDLE = uint32_t;

constexpr HRESULT Result(uint32_t code) {
    return static_cast<HRESULT>(code);
}
constexpr bool Succeeded(HRESULT hr) {
    return hr >= 0;
}
constexpr bool Failed(HRESULT hr) {
    return hr < 0;
}

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT E_PENDING = Result(0x8000000A);  // residency, mapping: success with a fence to reach
inline constexpr HRESULT E_NOTIMPL = Result(0x80004001);
inline constexpr HRESULT E_FAIL = Result(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = Result(0x8000FFFF);
inline constexpr HRESULT E_OUTOFMEMORY = Result(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = Result(0x80070057);
inline constexpr HRESULT DXGI_ERROR_MORE_DATA = Result(0x887A0003);
inline constexpr HRESULT DXGI_DDI_ERR_WASSTILLDRAWING = Result(0x887B0001);
inline constexpr HRESULT DXGI_DDI_ERR_UNSUPPORTED = Result(0x887B0002);
inline constexpr HRESULT D3DDDIERR_WASSTILLDRAWING = Result(0x8876021C);
inline constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = Result(0x8876017C);
inline constexpr HRESULT D3DERR_NOTAVAILABLE = Result(0x8876086A);
inline constexpr HRESULT D3DDDIERR_DEVICEREMOVED = Result(0x88760870);
inline constexpr HRESULT kErrNullArgument = Result(0x88760885);  // null or unusable argument; it has no published name
