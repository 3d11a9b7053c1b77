// The process has no heap left: what is there can still be given back.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/driver/heap_failures.h"
#include "tests/resource_contents.h"
#include "tests/shaders.h"

#include <optional>
#include <vector>

namespace {

class ShortHeap : public AdapterTest {
protected:
    // Runs the steps again and again. For what they hand to their argument the heap ends at the driver's first, second,
    // ... allocation.
    template <class Steps>
    void WithTheHeapEnding(Steps steps) {
        bool hasStruck = true;
        for (uint32_t nth = 1; hasStruck && !HasFailure(); ++nth) {
            SCOPED_TRACE(testing::Message() << "the heap ends at allocation " << nth);
            steps([&](auto work) {
                const DriverHeapEnds end(nth);
                work();
                hasStruck = end.HasStruck();
            });
        }
    }
};
ON_BOTH_FAMILIES(ShortHeap);

TEST_P(ShortHeap, DevicesAreDestroyedWithoutAny) {
    std::optional<host::Device> device(std::in_place, adapter);
    const auto buffer = device->Create(host::Buffer{.size = 4096, .bind = kVertices, .usage = kDynamic});
    const auto target = device->Create(host::Texture{.width = 64, .bind = kTarget});
    const auto view = device->Create(host::RenderTargetView{target});
    const D3D10_DDI_RECT part{0, 0, 1, 1};
    device->ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, std::array{0.0f, 0.0f, 0.0f, 0.0f}.data(), &part,
                      1);
    device->Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
    device->Unmap(buffer);
    const DriverHeapEnds end;
    device.reset();
}

// Dispatches that waited need some when a resource goes, and texels that others share have still to reach its memory.
// It goes all the same: the kernel driver's device would tell of what is left.
TEST_P(ShortHeap, ResourcesAreDestroyedWithoutAny) {
    const SwitchedOn compresses("RenderCompression");
    host::Adapter compressing(GetParam());
    WithTheHeapEnding([&](auto withoutHeap) {
        host::Device device(compressing);
        device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));
        const RawBuffer from = CreateRaw(device, {1, 2, 3}), to = CreateRaw(device, {4, 5, 6});
        const auto texture =
            device.Create(host::Texture{.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{texture}), kRed.data());
        device.CsSetShaderResources(0, 1, &from.read);
        device.CsSetUnorderedAccessViews(0, 1, &to.write, nullptr);
        device.Dispatch(1, 1, 1);
        withoutHeap([&] { device.Destroy(texture); });
        device.TakeErrors();
        device.Finish();
    });
}

TEST_P(ShortHeap, AdaptersAreRefused) {
    const AdapterInfo info = InfoWith(GetParam(), {adapter_info::kThreadingLayer, adapter_info::kMetricsLayer});
    WithTheHeapEnding([&](auto withoutHeap) {
        withoutHeap([&] {
            const HRESULT hr = host::ResultOf([&] { const host::Adapter refused(info); });
            EXPECT_TRUE(hr == S_OK || hr == E_OUTOFMEMORY) << host::NameOf(hr);
        });
        EXPECT_EQ(host::ResultOf([&] { const host::Adapter another(info); }), S_OK);
    });
}

TEST_P(ShortHeap, DevicesAreRefused) {
    WithTheHeapEnding([&](auto withoutHeap) {
        withoutHeap([&] {
            const HRESULT hr = host::ResultOf([&] { host::Device(adapter).TakeErrors(); });
            EXPECT_TRUE(hr == S_OK || hr == E_OUTOFMEMORY) << host::NameOf(hr);
        });
    });
}

// What the first one failed to get, the next one gets.
TEST_P(ShortHeap, UpdatesOfBusyTexturesComeLater) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    WithTheHeapEnding([&](auto withoutHeap) {
        host::Device device(adapter);
        const auto texture = device.Create(host::Texture{.width = 64, .bind = kTarget | kSampled});
        device.ResourceCopy(device.Create(host::Texture{.width = 64, .bind = kSampled}), texture);
        std::vector<uint32_t> texels(64, 1);
        withoutHeap([&] { device.Update(texture, texels.data(), 64 * 4); });
        device.TakeErrors();
        texels.assign(64, 2);
        device.Update(texture, texels.data(), 64 * 4);
        device.Finish();
        EXPECT_EQ(device.Contents(texture), texels);
    });
}

// The contents that the GPU still reads stay the texture's until there is room for others.
TEST_P(ShortHeap, TexturesThatCannotBeMappedKeepTheirContents) {
    constexpr Rows kRows{64 * 4, 64};
    const ByteVector contents = Pattern(kRows.Size(), 1);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents.data(), kRows.bytes, 0};
    adapter.kernel.SetGpuPace(host::Pace::Late);
    WithTheHeapEnding([&](auto withoutHeap) {
        host::Device device(adapter);
        const host::Texture kind{.width = 64, .height = 64, .bind = kSampled, .usage = kDynamic};
        const auto texture = device.Create(kind, {&initial, 1}), copy = device.Create(kind);
        device.ResourceCopy(copy, texture);
        D3D10DDI_MAPPED_SUBRESOURCE mapped;
        withoutHeap([&] { mapped = device.Map(texture, D3D10_DDI_MAP_WRITE_DISCARD); });
        EXPECT_EQ(device.TakeErrors(), std::vector<HRESULT>(mapped.pData ? 0 : 1, E_OUTOFMEMORY));
        if (mapped.pData) return device.Unmap(texture);
        EXPECT_EQ(ReadMapped(device, texture, kRows), contents);
    });
}

// Maps need some, and so does what puts the texels back. The addresses that showed them are given back all the same.
TEST_P(ShortHeap, MapsLeaveNothingLocked) {
    WithTheHeapEnding([&](auto withoutHeap) {
        host::Device device(adapter);
        const auto texture =
            device.Create(host::Texture{.width = 64, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth});
        const size_t locks = device.kernel.Held().locks;
        withoutHeap([&] {
            if (device.Map(texture, D3D10_DDI_MAP_WRITE).pData) device.Unmap(texture);
        });
        EXPECT_LE(device.TakeErrors().size(), 1u);
        EXPECT_EQ(device.kernel.Held().locks, locks);
    });
}

// Their contents wait for the GPU in memory of their own.
TEST_P(ShortHeap, ProtectedTexturesAreRefused) {
    const uint32_t texel = 7;
    const D3D10_DDIARG_SUBRESOURCE_UP initial{&texel, sizeof texel, 0};
    host::Device device(adapter);
    WithTheHeapEnding([&](auto withoutHeap) {
        withoutHeap([&] {
            const auto texture =
                device.Create(host::Texture{.bind = kSampled, .misc = kResourceMiscProtected}, {&initial, 1});
            EXPECT_EQ(device.TakeErrors(), std::vector<HRESULT>(texture.pDrvPrivate ? 0 : 1, E_OUTOFMEMORY));
        });
    });
}

TEST_P(ShortHeap, SharedMemoryIsGivenBack) {
    host::Device owner(adapter), other(adapter);
    const auto shared =
        owner.Create(host::Texture{.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    const host::Holdings before = other.kernel.Held();
    WithTheHeapEnding([&](auto withoutHeap) {
        withoutHeap([&] {
            const auto opened = other.Open(owner, shared);
            EXPECT_EQ(other.TakeErrors(), std::vector<HRESULT>(opened.pDrvPrivate ? 0 : 1, E_OUTOFMEMORY));
            if (opened.pDrvPrivate) other.Destroy(opened);
        });
        other.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
        EXPECT_EQ(other.kernel.Held(), before);
    });
}

}  // namespace
