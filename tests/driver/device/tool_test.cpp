// An instrumentation tool that attaches to the driver sees its devices, and gets buffers from them.
#include "tests/device_test.h"
#include "tests/platform/processes.h"
#include "tests/shaders.h"

#include "companions/instrumentation.h"
#include "kernel_driver/adapter_fields.h"

#include <atomic>
#include <cstring>
#include <vector>

namespace {

// What the driver tells at a device's creation. The record is copied here, so the checks need not
// lean on the pointer that the callback got.
struct Seen {
    TrazoDevice device;
    TrazoDeviceRecord record;
};
std::vector<Seen> created;
std::vector<TrazoDevice> destroyed;
// Atomic, so that a callback from another thread would be counted rightly too.
std::atomic<uint32_t> builtKernels = 0;
// Handed out at the end of each batch. While it is all zero it names no buffer.
TrazoBatchRecord batchRecord{};

// The callbacks capture nothing, as function pointers must, so what they learn goes into the
// globals above.
constexpr TrazoToolCallbacks kTool = {
    .deviceCreated = [](TrazoDevice device, TrazoDeviceRecord* record, uint32_t*)
                         DDI_CALL { created.push_back({device, *record}); },
    .deviceDestroyed = [](TrazoDevice device) DDI_CALL { destroyed.push_back(device); },
    .kernelBuilt = {[](TrazoDevice, const TrazoKernelRecord*, TrazoKernelAnswer*) DDI_CALL { ++builtKernels; }},
    .batchEnds = [](TrazoDevice, TrazoBatchRecord* record) DDI_CALL { *record = batchRecord; },
};

// Equal shaders are one to the driver, but not to a tool.
void ExpectEachShaderBuilt(host::Adapter& adapter) {
    // Three equal shaders at three kernels each: nine builds are expected, where a driver that
    // shares equal shaders would report three.
    constexpr uint32_t kShaders = 3, kKernels = 3;
    host::Device device(adapter);
    builtKernels = 0;
    for (uint32_t i = 0; i < kShaders; ++i) {
        UINT length = 0;
        // Nothing is drawn here. Asking for the length of its comment is the one use made of each
        // shader before the builds are counted.
        device.RetrieveShaderComment(device.Create(PixelShader(0)), nullptr, &length);
    }
    EXPECT_EQ(builtKernels, kShaders * kKernels);
}

// Returns nothing because ASSERT_EQ leaves the function at a failure. The caller learns of that
// from HasFailure.
void AttachAndUse() {
    // Opened before the tool attaches and used afterwards: its shaders have to be reported as
    // well.
    host::Adapter earlier(host::DefaultAdapterInfo(Family::Kin9));
    const auto init = host::DriverModule().Find<PfnTrazoInit>(kTrazoInit);
    uint32_t version = 0;
    // Without callbacks and interface, the call only tells the version and attaches nothing, so
    // the next one can still succeed.
    EXPECT_EQ(init(nullptr, nullptr, &version), TrazoResult::Done);
    EXPECT_EQ(version, 0x10000u);
    TrazoDriverInterface driver{};
    ASSERT_EQ(init(&kTool, &driver, nullptr), TrazoResult::Done);
    EXPECT_EQ(init(&kTool, &driver, nullptr), TrazoResult::AlreadyAttached);
    ExpectEachShaderBuilt(earlier);

    for (const Family family : host::kFamilies) {
        AdapterInfo info = host::DefaultAdapterInfo(family);
        info.Set(adapter_info::kPlatformWord540, 77);
        host::Adapter adapter(info);
        {
            host::Device device(adapter);
            // A reference into the vector: creating another device within this block could leave
            // it dangling.
            const Seen& seen = created.back();
            EXPECT_EQ(seen.record.platform, family == Family::Kin9 ? 2u : 4u);
            EXPECT_EQ(seen.record.platformWord, 77u);

            TrazoBuffer buffer = nullptr;
            void* bytes = nullptr;
            ASSERT_EQ(driver.allocateBuffer(seen.device, 10000, &buffer), TrazoResult::Done);
            ASSERT_EQ(driver.mapBuffer(seen.device, buffer, &bytes), TrazoResult::Done);
            // Bytes of 7, so that the 1 expected below can't have been there before.
            std::memset(bytes, 7, 10000);

            // Behind 24 bytes of its own, the tool finds the end of the batch.
            batchRecord = {buffer, 24};
            // The callback copies the record when the batch ends, so it has to be set before the
            // flush.
            device.Flush(0, 0);
            device.Finish();
            // Cleared before the buffer is freed, or later batches would still name it.
            batchRecord = {};
            uint64_t done = 0;
            // The tool's 24 bytes are followed by a gap: the value is at 32 + 136 = 168, not at 24
            // + 136 = 160.
            std::memcpy(&done, static_cast<std::byte*>(bytes) + 32 + 136, sizeof done);
            EXPECT_EQ(done, 1u);

            EXPECT_EQ(driver.unmapBuffer(seen.device, buffer), TrazoResult::Done);
            EXPECT_EQ(driver.freeBuffer(seen.device, buffer), TrazoResult::Done);
        }
        EXPECT_EQ(destroyed.back(), created.back().device);

        // Other products have no such services.
        info.Set(adapter_info::kProductFamily, 21);
        host::Adapter other(info);
        host::Device device(other);
        TrazoBuffer buffer = nullptr;
        void* bytes = nullptr;
        EXPECT_EQ(driver.allocateBuffer(created.back().device, 10000, &buffer), TrazoResult::NoBuffer);
        EXPECT_EQ(driver.mapBuffer(created.back().device, buffer, &bytes), TrazoResult::NotMapped);
    }
}

// It stays attached for the life of its process.
TEST(InstrumentationTool, SeesDevicesAndUsesTheirMemory) {
    // The comma runs the checks first and then makes their outcome the one result of the other
    // process.
    EXPECT_TRUE(InAnotherProcess([] { return AttachAndUse(), !HasFailure(); }));
}

}  // namespace
