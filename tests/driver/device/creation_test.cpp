// Devices come and go: through every interface version, wherever their memory lies, and whatever fails meanwhile.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/driver/cache_folder.h"
#include "tests/resource_flags.h"

#include "kernel_driver/adapter_fields.h"
#include "platform/played/process.h"
#include "platform/played/registry.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <vector>

namespace {

using testing::IsEmpty;

// How many entries each interface version has: device functions and DXGI functions.
struct TableLengths {
    uint32_t interface;
    uint32_t device, dxgi;
};
// Must have one entry for each version that the adapter offers, as the first test compares the
// counts. 0xB0021 is missing on purpose: the adapter refuses it, as a test below expects.
constexpr TableLengths kTableLengths[] = {{0xB0020, 168, 21}, {0xB0022, 170, 22}, {0xB0023, 174, 22},
                                          {0xB0024, 174, 22}, {0xB0025, 174, 22}, {0xB0026, 174, 22},
                                          {0xB0027, 176, 22}, {0xB0028, 176, 22}, {0xB0029, 176, 22},
                                          {0xB002A, 176, 22}, {0xB002B, 176, 22}, {0xB002C, 176, 22}};

// The runtime may open one as soon as the table has the functions.
void ExpectCacheSession(host::Device& device) {
    const D3D11DDI_DEVICEFUNCS& functions = *device.tables.functions;
    const D3D10DDI_HDEVICE hDevice = device.tables.hDevice;
    // The caller provides the memory, as large as the driver asks. It is filled with 0xCD rather
    // than zeros, so that a field the driver forgets to set doesn't pass for an empty one.
    std::vector<std::byte> memory(functions.pfnCalcPrivateShaderCacheSessionSize(hDevice), std::byte{0xCD});
    ASSERT_FALSE(memory.empty());
    const D3D11DDI_HSHADERCACHESESSION session{memory.data()};
    EXPECT_EQ(functions.pfnCreateShaderCacheSession(hDevice, session, {}), S_OK);
    functions.pfnSetShaderCacheSession(hDevice, session);
    // Unbound before it is destroyed, so that the device isn't left with a session whose memory
    // goes away.
    functions.pfnSetShaderCacheSession(hDevice, {});
    functions.pfnDestroyShaderCacheSession(hDevice, session);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

// Starts with an adapter alone: the tests open devices of their own and see them close again
// before they end.
class DeviceCreation : public AdapterTest {};
ON_BOTH_FAMILIES(DeviceCreation);

TEST_P(DeviceCreation, WorksAtEveryInterfaceVersionAndAlignment) {
    // Comes before the first device, so that what a device submits while it is created would be
    // counted as well.
    adapter.kernel.KeepSubmissions();
    std::vector<uint32_t> offered;
    for (const host::InterfaceVersion& version : adapter.Versions()) offered.push_back(version.interface);
    // Sorted first, since unique only drops equal neighbours, and versions may share an interface.
    std::ranges::sort(offered);
    offered.erase(std::ranges::unique(offered).begin(), offered.end());
    ASSERT_EQ(offered.size(), std::size(kTableLengths));

    for (const TableLengths& lengths : kTableLengths) {
        // With 12 interface versions this makes 48 devices, each in private memory at another
        // offset from a 16-byte boundary.
        for (const size_t misalignment : {0, 4, 8, 12}) {
            SCOPED_TRACE(testing::Message() << std::hex << lengths.interface << " at 16 n + " << misalignment);
            host::Device device(adapter, {.interface = lengths.interface, .misalignment = misalignment});
            // The first word belongs to a layer above, which writes it before.
            EXPECT_EQ(*static_cast<const uint32_t*>(device.tables.hDevice.pDrvPrivate), 0xCDCDCDCD);

            // Read as a plain array of pointers, so that slots are reached by number. With
            // 0xB0020, slots 0 to 167 belong to the version and those from 168 on must be null.
            const auto* functions = reinterpret_cast<void* const*>(device.tables.functions);
            for (uint32_t slot = lengths.device; slot < kDeviceFunctionCount; ++slot) EXPECT_FALSE(functions[slot]);

            // A slot exists if its number is below the length, so the comparison must be strict.
            if (lengths.device > DeviceSlot::SetShaderCacheSession) ExpectCacheSession(device);
            // Fences start at 1 for each new device, and a flush without any work still submits
            // exactly one batch. A submission left over from creating this device or closing the
            // last one would break the count.
            for (const uint64_t fence : {1, 2, 3}) {
                EXPECT_TRUE(device.Flush(0, 0));
                const auto submissions = adapter.kernel.TakeSubmissions();
                ASSERT_EQ(submissions.size(), 1u);
                EXPECT_EQ(submissions[0].data.fence, fence);
            }
        }
    }
}

// Each of them changes what a batch begins or ends with.
TEST_P(DeviceCreation, WorksWithEveryFeatureOfAnAdapter) {
    using namespace adapter_info;
    constexpr AdapterBit kFeatures[] = {
        kBindingTablePoolRequired, kHardwareBindingTables, kGatherPool,        kSecondNullSurface,
        kStartRegister7300,        kStartRegister7300Also, kStartRegister7308, kStartRegister7004Bit6,
        kNoStartRegister7308,      kDataFlushAroundL3,     kBaseAddressOn3D,   kNeverKeepMapped,
    };
    // Gathers the features as the loop goes on: each is tried alone, and then together with those
    // before it. The last round has all twelve.
    AdapterInfo all = host::DefaultAdapterInfo(GetParam());
    for (const AdapterBit feature : kFeatures) {
        all.Set(feature);
        for (const AdapterInfo& info : {InfoWith(GetParam(), {feature}), all}) {
            SCOPED_TRACE(testing::Message() << "bit " << int{feature.bit} << " at byte " << feature.byte);
            host::Adapter special(info);
            host::Device device(special);
            // More than one, so that a batch also begins where another has ended.
            for (int flush = 0; flush < 3; ++flush) device.Flush(0, 0);
            device.Finish();
        }
    }
}

TEST_P(DeviceCreation, RefusesOtherInterfaceVersions) {
    const auto create = [&](uint32_t interface) {
        return host::ResultOf([&] { host::Device(adapter, {.interface = interface}); });
    };
    // Below the oldest version the answer is E_INVALIDARG; for the gap between 0xB0020 and 0xB0022
    // it is E_FAIL.
    EXPECT_EQ(create(0xB001F), E_INVALIDARG);
    EXPECT_EQ(create(0xB0021), E_FAIL);
}

TEST_P(DeviceCreation, LeavesNothingBehindWhenACallFails) {
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        // A device may do without the call that failed, so a refusal isn't demanded. If it comes,
        // it must carry the result of that call and report nothing besides.
        try {
            host::Device device(adapter);
        } catch (const host::Refused& refused) {
            EXPECT_EQ(refused.result, E_OUTOFMEMORY);
            EXPECT_THAT(refused.reported, IsEmpty());
        }
    });
}

// A shared texture doesn't go before its batch is submitted, and the runtime destroys older objects as late as that.
TEST_P(DeviceCreation, EndsBehindTheLastBatch) {
    // Set before any work, so that the GPU is still behind when the device closes.
    adapter.kernel.SetGpuPace(host::Pace::Late);
    host::Device device(adapter);
    const auto shared = device.Create(host::Texture{.bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{shared}), kRed.data());
    // No flush follows: the device closes at the end of the scope, with the clear and these
    // queries still to be dealt with.
    for (int i = 0; i < 10; ++i) device.QueryEnd(device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_EVENT}));
}

// Without a tool, which once attached stays so: hence a test of its own for both families.
TEST(DeviceCreationWithAFolder, OpensTheCachesOfTheAdapterAndApplication) {
    constexpr char16_t kFolder[] = u"C:\\me\\LocalLow\\Kalvo\\ShaderCache";
    const CacheFolder folder;
    for (const Family family : host::kFamilies) {
        AdapterInfo info = host::DefaultAdapterInfo(family);
        // The folder is there already, so only this bit can keep the files from being made.
        info.Set(adapter_info::kNoShaderCache);
        host::Adapter without(info);
        EXPECT_TRUE(host::Device(without).TakeErrors().empty());
        EXPECT_THAT(platform::FilesIn(kFolder), IsEmpty());

        info.Set(adapter_info::kNoShaderCache, false);
        info.Set(adapter_info::kPciDeviceId, 0x1234);
        info.Set(adapter_info::kPciRevisionId, 5);
        host::Adapter with(info);
        const host::Device device(with);
        const auto files = platform::FilesIn(kFolder);
        EXPECT_EQ(files.size(), 2u);  // for programs, and for what is found out about them
        for (const std::u16string& file : files) {
            const std::u16string path = kFolder + (u'\\' + file);
            std::array<char, 11> header{};
            std::ifstream(platform::NativePath(path), std::ios::binary).read(header.data(), header.size());
            // The IDs set above come back with their low byte first: 0x1234 as 34 12, then 5. The
            // literal spells ten bytes, and its own closing zero is the eleventh.
            EXPECT_THAT(header, testing::ElementsAreArray("KVSC\x34\x12\x05\0\0\x02", 11));
            // Removed, because the next family expects an empty folder before its turn.
            std::filesystem::remove(platform::NativePath(path));
        }
    }
}

// What the control panel has set for an application goes to the kernel driver, which may refuse the device for it.
TEST_P(DeviceCreation, WorksForApplicationsWhoseNameIsNoText) {
    // The bytes FF and FE occur nowhere in valid UTF-8, so the name can't be converted as text.
    platform::SetExecutablePath("/games/\xFF\xFE.exe");
    EXPECT_THAT(host::Device(adapter).TakeErrors(), IsEmpty());
    // The path holds for the whole process, so it is reset for the tests that follow.
    platform::SetExecutablePath({});
}

TEST_P(DeviceCreation, TellsTheKernelDriverOfASetting) {
    constexpr char kKey[] = R"(Software\Kalvo\Display\tovxcui\3D)";
    platform::SetExecutablePath("/games/game.exe");
    platform::SetRegistryValue(platform::Hive::LocalMachine, kKey, "globalN", std::array<uint32_t, 3>{1, 0, 0});
    platform::SetRegistryValue(platform::Hive::LocalMachine, kKey, "game.exe", std::array<uint32_t, 2>{0, 7});
    host::Adapter withSetting(GetParam());
    // Cleared before the device is created: the adapter must have read the setting when it was
    // opened.
    platform::ClearRegistry();
    platform::SetExecutablePath({});

    std::vector<uint32_t> words(90);
    HRESULT answer = S_OK;
    // Keeps references to words and answer, so the change of answer below takes effect without a
    // new handler. It must be in place before the device is created, which is when the data
    // arrives.
    withSetting.kernel.OnEscape([&](std::span<std::byte> data) {
        EXPECT_EQ(data.size(), 360u);
        std::memcpy(words.data(), data.data(), data.size());
        return answer;
    });
    host::Device device(withSetting);
    // The whole block is compared, 90 words or 360 bytes, so that all words but these four must be
    // 0. The 7 is the one from the entry for game.exe.
    std::vector<uint32_t> expected(90);
    expected[0] = 344;
    expected[2] = 6;
    expected[4] = 9;
    expected[17] = 7;
    EXPECT_EQ(words, expected);

    answer = E_FAIL;
    // The result of the kernel driver becomes the result of creating the device.
    EXPECT_EQ(host::ResultOf([&] { host::Device refused(withSetting); }), E_FAIL);
}

}  // namespace
