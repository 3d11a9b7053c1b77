// How a device function, which has no result, tells the runtime that it failed; and what happens when the GPU is gone.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

#include <atomic>
#include <cstdint>

namespace CORE {

struct Device;

// Where a failure arose. The numbers are part of the event trace.
enum class ErrorSite : uint8_t {
    BlendState = 1,
    BlendStateRequest = 2,  // "request": by an application, of what the runtime's interface doesn't have
    Flush = 3,
    Present = 4,
    ComputeExtension = 6,
    Replay = 9,
    DepthStencilState = 10,
    DepthStencilStateRequest = 11,
    DepthStencilView = 13,
    DomainShader = 14,
    DomainShaderRequest = 15,
    ElementLayout = 16,
    GeometryShader = 18,
    SecondLevelBatch = 18,
    GeometryShaderStreamOutput = 19,
    GeometryShaderRequest = 20,
    HullShader = 21,
    HullShaderRequest = 22,
    PixelShader = 23,
    PixelShaderRequest = 24,
    CreateQuery = 25,
    Memory = 26,
    QueryRequest = 27,
    CreateCounter = 28,
    QueryBegin = 29,
    QueryEnd = 30,
    QueryData = 31,
    Predication = 32,
    RasterizerState = 33,
    RasterizerStateRequest = 34,
    RenderTargetView = 35,
    RenderTargetViewRequest = 36,
    TilePool = 37,
    TilePoolMemory = 38,
    CreateResource = 39,
    OpenResource = 40,
    MapNoOverwrite = 43,
    MapDiscard = 44,
    UpdateSubresource = 45,
    UpdateConstantBuffer = 47,
    Map = 48,
    StagingMap = 49,
    MapNullRecord = 50,
    ExtensionUpdate = 52,
    UpdateTexture = 53,
    UpdateTiles = 55,
    UpdateBufferTiles = 56,
    ShaderResourceView = 58,
    Sampler = 59,
    SamplerRequest = 60,
    TileMappings = 62,
    CopyTileMappings = 63,
    UnorderedAccessView = 66,
    VertexShader = 67,
    VertexShaderRequest = 68,
    QueryPending = 120,
    ToolQuery = 120,
    AllocationReference = 123,
    Blt = 124,
    Request = 129,
};

// Part of ordinary work: the application asks again later.
constexpr bool IsStillDrawing(HRESULT hr) {
    return hr == DXGI_DDI_ERR_WASSTILLDRAWING || hr == D3DDDIERR_WASSTILLDRAWING;
}

// When the GPU is gone, step after step of a call fails for that, and the runtime hears of it once a call. Several
// threads may be making calls.
class LossReports {
public:
    // For calls that are made though the loss is known.
    static void BeginCall();

    bool IsFirstOfCall() const;

private:
    static std::atomic<uint32_t> devices_;
    static thread_local uint32_t reported_;  // number of the device whose loss this thread has reported in its call
    const uint32_t number_ = ++devices_;
};

// For what the runtime doesn't bear, and nobody loses work by: only the submission log and the trace have it.
void LogError(Device& device, HRESULT hr, ErrorSite site);

// Reports a failure once: to the submission log, the trace and the runtime. "Still drawing" reaches only the runtime.
// A removed device gets its stubs here.
void ReportError(Device& device, HRESULT hr, ErrorSite site);

}  // namespace CORE
