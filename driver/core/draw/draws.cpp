// The runtime's draws: each brings the bound state into the batch, writes one primitive and looks after the batch.
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/argument_records.h"
#include "driver/core/draw/multi_draws.h"
#include "driver/core/draw/validation.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {

// --- arguments from the application ----------------------------------------------------------------------------------

namespace {

// Takes one of two ways. When IsPlainDraw finds nothing to bring, room for a single primitive is
// promised and the primitive goes straight into the stream. Otherwise ValidateDrawState has to
// succeed before WriteDraw, and when it fails the draw is dropped.
[[gnu::always_inline]] inline void DrawPrimitive(Device& device, Primitive primitive) {
    if (IsPlainDraw(device, primitive.instances == 1)) [[likely]] {
        device.commands.stream.Promise(kPrimitiveBytes);
        // The entry points leave this field out, so that the short way has to fill it in before
        // the primitive is written.
        primitive.predicated = device.predicationEnabled;
        device.commands.stream.Write(primitive);
        return ForgetBarriers(device);
    }
    if (ValidateDrawState(device, primitive.instances == 1)) WriteDraw(device, primitive);
}

}  // namespace

void DDI_CALL Draw(D3D10DDI_HDEVICE hDevice, UINT vertexCount, UINT startVertex) {
    // Returns before the device is touched, so that whatever is marked stays marked for the next
    // draw that has vertices.
    if (vertexCount == 0) return;
    DrawPrimitive(DeviceFrom(hDevice), {.vertices = vertexCount, .start = startVertex});
}

void DDI_CALL DrawIndexed(D3D10DDI_HDEVICE hDevice, UINT indexCount, UINT startIndex, INT baseVertex) {
    if (indexCount == 0) return;
    // The first index goes into the same field as the first vertex of Draw. What is added to the
    // indices is separate and signed, so it may be negative.
    DrawPrimitive(DeviceFrom(hDevice),
                  {.vertices = indexCount, .start = startIndex, .baseVertex = baseVertex, .indexed = true});
}

void DDI_CALL DrawInstanced(D3D10DDI_HDEVICE hDevice, UINT vertexCountPerInstance, UINT instanceCount, UINT startVertex,
                            UINT startInstance) {
    // Either count alone makes the draw empty. They are tested one by one and never multiplied, so
    // no product can overflow.
    if (vertexCountPerInstance == 0 || instanceCount == 0) return;
    DrawPrimitive(DeviceFrom(hDevice), {.vertices = vertexCountPerInstance,
                                        .start = startVertex,
                                        .instances = instanceCount,
                                        .startInstance = startInstance});
}

void DDI_CALL DrawIndexedInstanced(D3D10DDI_HDEVICE hDevice, UINT indexCountPerInstance, UINT instanceCount,
                                   UINT startIndex, INT baseVertex, UINT startInstance) {
    if (indexCountPerInstance == 0 || instanceCount == 0) return;
    DrawPrimitive(DeviceFrom(hDevice), {.vertices = indexCountPerInstance,
                                        .start = startIndex,
                                        .instances = instanceCount,
                                        .startInstance = startInstance,
                                        .baseVertex = baseVertex,
                                        .indexed = true});
}

// --- arguments from memory -------------------------------------------------------------------------------------------

void DDI_CALL DrawInstancedIndirect(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hArgsBuffer, UINT byteOffset) {
    Device& device = DeviceFrom(hDevice);
    // A multi-draw that was run takes the place of this draw: the buffer and offset of the call
    // are then left unused.
    if (!RunMultiDraw(device)) DrawIndirect(device, hArgsBuffer, byteOffset, false);
}

void DDI_CALL DrawIndexedInstancedIndirect(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hArgsBuffer, UINT byteOffset) {
    // RunMultiDraw isn't asked here, so a waiting request, even one of an indexed kind, is left
    // for DrawInstancedIndirect.
    DrawIndirect(DeviceFrom(hDevice), hArgsBuffer, byteOffset, true);
}

namespace {

// The GPU divides all that was written. It can't leave out what lies before the vertices, and the CPU has to wait.
void DrawAutoBehindOffset(Device& device, Resource& source) {
    const uint32_t offset = device.facts.drawAutoOffset, stride = device.facts.drawAutoStride;
    const uint32_t filled = ReadForDraw(device, source.filledSize->memory, 0, ErrorSite::Memory);
    // With 1000 bytes filled, an offset of 100 and a stride of 12 this gives 900 / 12 = 75
    // vertices; a partial vertex at the end is rounded away. The comparison comes first because
    // the unsigned difference would wrap if less was written than the offset, and a stride of 0
    // must not divide.
    const uint32_t vertices = filled > offset && stride != 0 ? (filled - offset) / stride : 0;
    // Goes through DrawPrimitive, so that the state is looked at again after the read.
    if (vertices != 0) DrawPrimitive(device, {.vertices = vertices});
}

}  // namespace

// As many vertices as stream output has written to the buffer in slot 0, which may only be bound by validation.
void DDI_CALL DrawAuto(D3D10DDI_HDEVICE hDevice) {
    Device& device = DeviceFrom(hDevice);
    // Has to come before the facts are read below, since they describe the buffer that is bound
    // after it.
    if (!ValidateDrawState(device, true)) return;
    Resource* const source = ResourceFrom(device.facts.drawAutoSource);
    if (!source) return;
    if (device.facts.drawAutoOffset != 0) return DrawAutoBehindOffset(device, *source);
    // The register has to be loaded before the primitive that takes its vertex count from there;
    // that is why the primitive names no count itself.
    LoadArguments(device, {.memory = &source->filledSize->memory}, std::array{Register::DrawAutoVertices});
    WriteDraw(device, {.verticesFromRegister = true});
}

}  // namespace CORE
