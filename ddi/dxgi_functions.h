// DXGI's side of the driver: presentation, residency and display functions, each with one record as its argument.
#pragma once

#include "ddi/resource_records.h"
#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <string_view>

struct DXGI_DDI_ARG_PRESENT {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hSurfaceToPresent;
    UINT SrcSubResourceIndex;
    D3D10DDI_HRESOURCE hDstResource;
    UINT DstSubResourceIndex;
    void* pDXGIContext;
    UINT Flags;
    UINT FlipInterval;
};

inline constexpr UINT kPresentFlip = 0x2;
inline constexpr UINT kPresentFlipWithNoWait = 0x40;

struct DXGI_DDI_GAMMA_CONTROL_CAPS {
    BOOL ScaleAndOffsetSupported;
    FLOAT MaxConvertedValue, MinConvertedValue;
    UINT NumGammaControlPoints;
    FLOAT ControlPointPositions[1025];
};

struct DXGI_DDI_ARG_GET_GAMMA_CONTROL_CAPS {
    D3D10DDI_HDEVICE hDevice;
    DXGI_DDI_GAMMA_CONTROL_CAPS* pGammaCapabilities;
};

struct DXGI_DDI_ARG_SETDISPLAYMODE {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hResource;
    UINT SubResourceIndex;
};

struct DXGI_DDI_ARG_SETRESOURCEPRIORITY {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hResource;
    UINT Priority;
};

struct DXGI_DDI_ARG_QUERYRESOURCERESIDENCY {
    D3D10DDI_HDEVICE hDevice;
    const D3D10DDI_HRESOURCE* phResources;
    UINT* pStatus;
    UINT Resources;
};

struct DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES {
    D3D10DDI_HDEVICE hDevice;
    const D3D10DDI_HRESOURCE* phResources;
    UINT Resources;
};

inline constexpr UINT kBltResolve = 0x1;
inline constexpr UINT kBltConvert = 0x2;
inline constexpr UINT kBltStretch = 0x4;
inline constexpr UINT kBltPresent = 0x8;

struct DXGI_DDI_ARG_BLT {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hDstResource;
    UINT DstSubresource;
    UINT DstLeft, DstTop, DstRight, DstBottom;
    D3D10DDI_HRESOURCE hSrcResource;
    UINT SrcSubresource;
    UINT Flags;
    DXGI_DDI_MODE_ROTATION Rotate;
};

struct DXGI_DDI_ARG_RESOLVESHAREDRESOURCE {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hResource;
};

struct DXGI_DDI_ARG_BLT1 {
    D3D10DDI_HDEVICE hDevice;
    D3D10DDI_HRESOURCE hDstResource;
    UINT DstSubresource;
    UINT DstLeft, DstTop, DstRight, DstBottom;
    D3D10DDI_HRESOURCE hSrcResource;
    UINT SrcSubresource;
    UINT SrcLeft, SrcTop, SrcRight, SrcBottom;
    UINT Flags;
    DXGI_DDI_MODE_ROTATION Rotate;
};

// From interface 0xB0022 on the record has Flags, and slot 9 is pfnOfferResources1.
struct DXGI_DDI_ARG_OFFERRESOURCES1 {
    D3D10DDI_HDEVICE hDevice;
    const D3D10DDI_HRESOURCE* phResources;
    UINT Resources;
    UINT Priority;
    UINT Flags;
};
inline constexpr UINT kOfferPriorityAuto = 4;
inline constexpr UINT kOfferAllowDecommit = 1;

struct DXGI_DDI_ARG_RECLAIMRESOURCES {
    D3D10DDI_HDEVICE hDevice;
    const D3D10DDI_HRESOURCE* phResources;
    BOOL* pDiscarded;
    UINT Resources;
};

enum D3DDDI_RECLAIM_RESULT : uint32_t {
    D3DDDI_RECLAIM_RESULT_OK = 0,
    D3DDDI_RECLAIM_RESULT_DISCARDED = 1,
    D3DDDI_RECLAIM_RESULT_NOT_COMMITTED = 2,
};

struct DXGI_DDI_ARG_RECLAIMRESOURCES1 {
    D3D10DDI_HDEVICE hDevice;
    const D3D10DDI_HRESOURCE* phResources;
    D3DDDI_RECLAIM_RESULT* pResults;
    UINT Resources;
};

struct DXGI_DDI_ARG_GETMULTIPLANEOVERLAYCAPS {
    D3D10DDI_HDEVICE hDevice;
    UINT VidPnSourceId, MaxPlanes, NumCapabilityGroups;
};

struct DXGI_DDI_ARG_GETMULTIPLANEOVERLAYGROUPCAPS {
    D3D10DDI_HDEVICE hDevice;
    UINT VidPnSourceId, GroupIndex, MaxPlanes;
    FLOAT MaxStretchFactor, MaxShrinkFactor;
    UINT OverlayCaps;
};

struct DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY {
    UINT LayerIndex;
    BOOL Enabled;
    D3D10DDI_HRESOURCE hResource;
    UINT SubResourceIndex;
    std::byte NotRead[96];
};
static_assert(sizeof(DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY) == 112);

struct DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 {
    UINT LayerIndex;
    BOOL Enabled;
    D3D10DDI_HRESOURCE hResource;
    UINT SubResourceIndex;
    std::byte NotRead[100];
};
static_assert(sizeof(DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1) == 116);

template <class Plane>
struct DxgiPresentPlanes {
    D3D10DDI_HDEVICE hDevice;
    void* pDXGIContext;
    UINT VidPnSourceId, Flags, FlipInterval, PresentPlaneCount;
    const Plane* pPresentPlanes;
};
using DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY = DxgiPresentPlanes<DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY>;
using DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY1 = DxgiPresentPlanes<DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1>;

struct DXGI_DDI_PRESENT_SURFACE {
    D3D10DDI_HRESOURCE hSurface;
    UINT SubResourceIndex;
};

struct DXGI_DDI_ARG_PRESENT1 {
    D3D10DDI_HDEVICE hDevice;
    const DXGI_DDI_PRESENT_SURFACE* phSurfacesToPresent;
    UINT SurfacesToPresent;
    D3D10DDI_HRESOURCE hDstResource;
    UINT DstSubResourceIndex;
    void* pDXGIContext;
    UINT Flags;
    UINT FlipInterval;
    UINT Reserved;
    const D3D10_DDI_RECT* pDirtyRects;
    UINT DirtyRects;
};

struct DXGI_DDI_ARG_CHECKPRESENTDURATIONSUPPORT {
    D3D10DDI_HDEVICE hDevice;
    UINT VidPnTargetId, DesiredPresentDuration;
    UINT ClosestSmallerDuration, ClosestLargerDuration;  // out
};

struct DXGI_DDI_ARG_TRIMRESIDENCYSET {
    D3D10DDI_HDEVICE hDevice;
    UINT TrimFlags;
    DDI_ALIGN8 UINT64 NumBytesToTrim;  // in and out
};
static_assert(offsetof(DXGI_DDI_ARG_TRIMRESIDENCYSET, NumBytesToTrim) == 8);

inline constexpr UINT kTrimPeriodic = 1;
inline constexpr UINT kTrimRestartPeriodic = 2;
inline constexpr UINT kTrimToBudget = 4;

struct DXGI_DDI_ARG_CHECKMULTIPLANEOVERLAYCOLORSPACESUPPORT {
    D3D10DDI_HDEVICE hDevice;
    UINT VidPnSourceId;
    DXGI_FORMAT Format;
    UINT ColorSpace;
    BOOL Supported;  // out
};

// DXGI_FUNCTION(slot, name, recorded, loss, record): as in device_functions.def. Stubs answer
// D3DDDIERR_DEVICEREMOVED.
// clang-format off
#define DXGI_FUNCTIONS(DXGI_FUNCTION)                                                                                 \
    DXGI_FUNCTION(0,  Present,                                Behind, Stub,  DXGI_DDI_ARG_PRESENT)                    \
    DXGI_FUNCTION(1,  GetGammaCaps,                           Apart,  Stays, DXGI_DDI_ARG_GET_GAMMA_CONTROL_CAPS)     \
    DXGI_FUNCTION(2,  SetDisplayMode,                         Apart,  Stays, DXGI_DDI_ARG_SETDISPLAYMODE)             \
    DXGI_FUNCTION(3,  SetResourcePriority,                    Apart,  Stays, DXGI_DDI_ARG_SETRESOURCEPRIORITY)        \
    DXGI_FUNCTION(4,  QueryResourceResidency,                 Behind, Stays, DXGI_DDI_ARG_QUERYRESOURCERESIDENCY)     \
    DXGI_FUNCTION(5,  RotateResourceIdentities,               Behind, Stays, DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES) \
    DXGI_FUNCTION(6,  Blt,                                    Behind, Stub,  DXGI_DDI_ARG_BLT)                        \
    DXGI_FUNCTION(7,  ResolveSharedResource,                  Behind, Stub,  DXGI_DDI_ARG_RESOLVESHAREDRESOURCE)      \
    DXGI_FUNCTION(8,  Blt1,                                   Behind, Stub,  DXGI_DDI_ARG_BLT1)                       \
    DXGI_FUNCTION(9,  OfferResources1,                        Behind, Stub,  DXGI_DDI_ARG_OFFERRESOURCES1)            \
    DXGI_FUNCTION(10, ReclaimResources,                       Behind, Stays, DXGI_DDI_ARG_RECLAIMRESOURCES)           \
    DXGI_FUNCTION(11, GetMultiplaneOverlayCaps,               Apart,  Stays, DXGI_DDI_ARG_GETMULTIPLANEOVERLAYCAPS)   \
    DXGI_FUNCTION(12, GetMultiplaneOverlayGroupCaps,          Apart,  Stays, DXGI_DDI_ARG_GETMULTIPLANEOVERLAYGROUPCAPS) \
    DXGI_FUNCTION(13, Reserved13,                             Apart,  Stays, void)                                    \
    DXGI_FUNCTION(14, PresentMultiplaneOverlay,               Behind, Stub,  DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY)   \
    DXGI_FUNCTION(15, Reserved15,                             Apart,  Stays, void)                                    \
    DXGI_FUNCTION(16, Present1,                               Behind, Stub,  DXGI_DDI_ARG_PRESENT1)                   \
    DXGI_FUNCTION(17, CheckPresentDurationSupport,            Apart,  Stays, DXGI_DDI_ARG_CHECKPRESENTDURATIONSUPPORT) \
    DXGI_FUNCTION(18, TrimResidencySet,                       Apart,  Stays, DXGI_DDI_ARG_TRIMRESIDENCYSET)           \
    DXGI_FUNCTION(19, CheckMultiplaneOverlayColorSpaceSupport, Apart,  Stays, DXGI_DDI_ARG_CHECKMULTIPLANEOVERLAYCOLORSPACESUPPORT) \
    DXGI_FUNCTION(20, PresentMultiplaneOverlay1,              Behind, Stub,  DXGI_DDI_ARG_PRESENTMULTIPLANEOVERLAY1)  \
    DXGI_FUNCTION(21, ReclaimResources1,                      Behind, Stays, DXGI_DDI_ARG_RECLAIMRESOURCES1)
// clang-format on

struct DXGI_DDI_BASE_FUNCTIONS {
#define DXGI_FUNCTION(slot, name, recorded, loss, record) HRESULT(DDI_CALL* pfn##name)(record*);
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
};

inline constexpr uint32_t kDxgiFunctionCount = sizeof(DXGI_DDI_BASE_FUNCTIONS) / sizeof(void*);
static_assert(kDxgiFunctionCount == 22);

struct DxgiFunctionInfo {
    std::string_view name;
    bool stubAfterLoss;
};
inline constexpr std::array<DxgiFunctionInfo, kDxgiFunctionCount> kDxgiFunctions = {{
#define DXGI_FUNCTION(slot, name, recorded, loss, record) {"pfn" #name, std::string_view(#loss) == "Stub"},
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
}};
