// The display's own post-processing: the shim and the plug-in, as libraries with their real names, and the colour
// tables that the driver has without them.
#include "driver/postfx/display/color_tables.h"
#include "driver/postfx/display/display_settings.h"
#include "driver/postfx/display/plug_in_file.h"
#include "host/companions/display_plug_in/installation.h"
#include "platform/clock.h"
#include "tests/driver/heap_failures.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/platform/processes.h"
#include "tests/resource_flags.h"

#include <fstream>
#include <random>
#include <thread>

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// At four bytes a texel a row takes 160 bytes and a picture has 960 texels. Buffers and the
// pictures made for them have to agree on this.
constexpr UINT kWidth = 40, kHeight = 24;
using Texels = std::vector<uint32_t>;

// A machine and a process whose pictures are fitted to the display, once something is there to do so.
class Display : public testing::TestWithParam<Family> {
protected:
    Display() {
        // Here the shim declines, so that the plug-in and the driver's tables can be tried without
        // it. DisplayShim takes this back. The control is reached through a reference and isn't
        // made anew with the fixture, so it has to be set for each test.
        shim = {.check = -1};
        panel.FitPictures(info);
        std::mt19937 random(1);
        // Alpha is full throughout; the other channels are random, but the same in each run.
        std::ranges::generate(drawn, [&] { return random() | 0xFF000000; });
    }
    // A device that is made afterwards starts with the value. One that already exists learns of it
    // on another thread, and a test has to wait with ExpectSoon.
    void Set(std::string_view name, uint32_t value) const { panel.SetForDisplay(name, value); }

    struct Frames {
        explicit Frames(const AdapterInfo& like) : adapter(like), device(adapter), swapChain(device, kWidth, kHeight) {
            // The display gets its mode here, before the first picture. What a test wants to go
            // wrong at this point has to be set up before it makes its Frames.
            device.dxgi.SetDisplayMode({.hResource = swapChain.BackBuffer()});
        }
        // What the display shows when the application draws this.
        Texels Shown(const Texels& texels, UINT flags = kPresentFlip) { return Shown(swapChain, texels, flags); }
        Texels Shown(host::SwapChain& buffers, const Texels& texels, UINT flags = kPresentFlip) {
            device.Update(buffers.BackBuffer(), texels.data(), kWidth * 4);
            EXPECT_EQ(buffers.Present(flags), S_OK);
            // The picture is fitted by work of the GPU, so that has to run before the surface is
            // read. The last present is the one just made.
            device.kernel.RunGpu();
            return device.Contents(device.kernel.TakePresents().back());
        }

        // The order matters: each of these is made from the one before and destroyed ahead of it.
        host::Adapter adapter;
        host::Device device;
        host::SwapChain swapChain;
    };

    // Settings reach a device soon, but on another thread.
    static void ExpectSoon(auto condition) {
        using platform::SteadyClock;
        // Returns as soon as the condition holds, and fails the test after ten seconds.
        EXPECT_TRUE(platform::PollUntil(SteadyClock::now() + std::chrono::seconds(10), condition));
    }
    static void ExpectSoon(Frames& frames, const Texels& drawn, const Texels& expected) {
        // Presents a new frame for each look, as a changed setting can be seen in a new picture
        // only.
        ExpectSoon([&] { return frames.Shown(drawn) == expected; });
    }

    const TestDrive drive;
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    const host::ControlPanel panel;
    host::ShimControl& shim = TheShim();
    Texels drawn = Texels(kWidth * kHeight);
};

ON_BOTH_FAMILIES(Display);

Texels Changed(Texels texels, auto change) {
    // The texels came by value, so the caller's picture stays as it was.
    std::ranges::transform(texels, texels.begin(), change);
    return texels;
}

// --- the shim ------------------------------------------------------------------------------------------------------

class DisplayShim : public Display {
protected:
    // Runs after the constructor of Display, and so undoes its refusal.
    DisplayShim() { shim = {}; }

    // Inverts the colours and keeps alpha: 0xFF102030 becomes 0xFFEFDFCF. The base class has
    // filled drawn by the time this is computed.
    const Texels negative = Changed(drawn, [](uint32_t texel) { return texel ^ 0xFFFFFF; });
};
ON_BOTH_FAMILIES(DisplayShim);

TEST_P(DisplayShim, ShowsItsPicturesWhileItIsOn) {
    Frames frames(info);
    for (int frame = 0; frame < 4; ++frame) EXPECT_EQ(frames.Shown(drawn), negative) << "frame " << frame;
    EXPECT_EQ(frames.Shown(drawn, 0), drawn) << "no flip";
    // Starts as TRUE, so that the driver has to write its refusal.
    BOOL canFlip = TRUE;
    frames.device.CheckDirectFlipSupport(frames.swapChain.BackBuffer(), frames.swapChain.FrontBuffer(), 0, &canFlip);
    EXPECT_FALSE(canFlip);

    shim.present = 1;
    EXPECT_EQ(frames.Shown(drawn), drawn) << "it has no picture";
    shim.present = 0;
    Set("DisableDPPTemporarily", 1);
    ExpectSoon(frames, drawn, drawn);
    Set("DisableDPPTemporarily", 0);
    ExpectSoon(frames, drawn, negative);
    {
        const Frames others(info);
        // A second device in the process finds the shim initialized and doesn't do it again. The
        // end of that device doesn't shut it down either, as the first still uses it.
        EXPECT_EQ(std::ranges::count(shim.calls, "Initialize"), 1);
    }
    EXPECT_THAT(shim.calls, Not(Contains("UnInitialize")));
}

TEST_P(DisplayShim, MayDeclineOrFail) {
    // Each round lets another of the three answers fail and resets the control first, so that
    // failures don't add up.
    for (int32_t host::ShimControl::* answer :
         {&host::ShimControl::check, &host::ShimControl::initialization, &host::ShimControl::creation}) {
        shim = {};
        shim.*answer = -1;
        Frames frames(info);
        EXPECT_EQ(frames.Shown(drawn), drawn);
        // The shim would agree now, but this device has already given up on it.
        shim.*answer = 0;
        EXPECT_EQ(frames.Shown(drawn), drawn) << "it isn't asked again";
    }
}

TEST_P(DisplayShim, MayThrow) {
    shim.throws = true;
    EXPECT_EQ(Frames(info).Shown(drawn), drawn) << "as it is asked whether it is meant";
    shim.throws = false;
    {
        Frames frames(info);
        EXPECT_EQ(frames.Shown(drawn), negative);
        shim.throws = true;
        // The mode is set again while the shim throws, so it can't rebuild what it had for the
        // device, and the picture stays as the application drew it.
        frames.device.dxgi.SetDisplayMode({.hResource = frames.swapChain.BackBuffer()});
        EXPECT_EQ(frames.Shown(drawn), drawn) << "it has lost what it needs";
    }
    // Looked at after the device is gone: a shim that has thrown is still shut down.
    EXPECT_THAT(shim.calls, Contains("UnInitialize"));
}

// So many that another thread carries some of them out, where calls are queued.
TEST_P(DisplayShim, KeepsItsErrorsFromTheApplication) {
    Frames frames(info);
    EXPECT_EQ(frames.Shown(drawn), negative);
    shim.wrongCalls = 20'000;
    EXPECT_EQ(frames.Shown(drawn), drawn);
    shim.wrongCalls = 0;
    EXPECT_EQ(frames.Shown(drawn), drawn) << "it isn't asked again";
    EXPECT_THAT(frames.device.TakeErrors(), testing::IsEmpty());

    // Set before the device is made, so the wrong calls already fall into the setting of the mode
    // and not into a present.
    shim.wrongCalls = 20'000;
    Frames others(info);
    EXPECT_EQ(others.Shown(drawn), drawn) << "the display got its mode without what it needs";
    EXPECT_THAT(others.device.TakeErrors(), testing::IsEmpty());
}

// When the display gets another mode, the library destroys what it has, and calls of the application may still wait.
TEST_P(DisplayShim, LeavesTheApplicationItsErrors) {
    Frames frames(info);
    frames.device.bearsAllErrors = true;
    // A null query is the application's own mistake. It has to be reported exactly once, though
    // the shim tears down its objects right behind it.
    frames.device.QueryEnd({});
    frames.device.dxgi.SetDisplayMode({.hResource = frames.swapChain.BackBuffer()});
    EXPECT_THAT(frames.device.TakeErrors(), ElementsAre(kErrNullArgument));
    // The shim still works, so the application's error wasn't taken for one of its own.
    EXPECT_EQ(frames.Shown(drawn), negative);
}

// The driver has another surface beside each, which nobody else knows: the device's end would tell of what is left.
TEST_P(DisplayShim, LeavesNothingOfSharedWindows) {
    Frames frames(info);
    // Made by hand and not by a swap chain, as it has to be shared. It is a primary, so it can be
    // presented by a flip.
    const D3D10DDI_HRESOURCE window = frames.device.Create(host::Texture{.width = kWidth,
                                                                         .height = kHeight,
                                                                         .bind = kTarget | kShown,
                                                                         .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
                                                                         .primary = DXGI_DDI_PRIMARY_DESC{}});
    frames.device.Update(window, drawn.data(), kWidth * 4);
    EXPECT_EQ(frames.device.dxgi.Present({.hSurfaceToPresent = window, .Flags = kPresentFlip}), S_OK);
    frames.device.kernel.RunGpu();
    EXPECT_EQ(frames.device.Contents(frames.device.kernel.TakePresents().back()), negative);
}

// A window that another thread can't get whole ends the work for the device, but not what a plane already shows.
TEST_P(DisplayShim, LeavesPlanesWhatTheyShow) {
    // Each round lets a later allocation fail, until one has fewer than nth of them and the
    // failure is left over. A failed check ends the loop as well, or it might not end at all.
    for (uint32_t nth = 1, unused = 0; unused == 0 && !HasFailure(); ++nth) {
        Frames frames(info);
        const host::SwapChain other(frames.device, kWidth, kHeight);
        const DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 planes[] = {
            {.Enabled = TRUE, .hResource = frames.swapChain.BackBuffer()},
            {.LayerIndex = 1, .Enabled = TRUE, .hResource = other.BackBuffer()}};
        frames.device.Update(frames.swapChain.BackBuffer(), drawn.data(), kWidth * 4);
        // Called once for each plane. The first passes, so its picture is already made when the
        // failure strikes at the second. The counter belongs to the lambda and starts at 0 in each
        // round.
        shim.whilePresenting = [&, plane = 0]() mutable {
            if (plane++ == 0) return;
            frames.adapter.kernel.FailCall(host::KernelCall::Allocate, nth, E_OUTOFMEMORY);
            // Joined at once, so the other thread's swap chain has come and gone while the present
            // is still under way.
            std::thread([&] { const host::SwapChain loaded(frames.device, kWidth, kHeight); }).join();
            // Also takes back a failure that wasn't used, so it can't strike later calls.
            unused = frames.adapter.kernel.CancelFailures();
        };
        EXPECT_EQ(frames.device.dxgi.PresentMultiplaneOverlay1(
                      {.Flags = kPresentFlip, .PresentPlaneCount = 2, .pPresentPlanes = planes}),
                  S_OK);
        for (int batch = 0; batch < 40; ++batch) {  // for so long, memory may stay that nobody has any more
            frames.device.Update(frames.swapChain.FrontBuffer(), drawn.data(), kWidth * 4);
            frames.device.Finish();
        }
        // The surface that the plane shows must have outlived these batches with its picture.
        EXPECT_EQ(frames.device.Contents(frames.device.kernel.TakePresents().back()), negative);
        // The failed allocation may have left errors, which are taken away here before the device
        // ends.
        frames.device.TakeErrors();
    }
}

// --- the plug-in ---------------------------------------------------------------------------------------------------

class DisplayPlugIn : public Display {};
ON_BOTH_FAMILIES(DisplayPlugIn);

Texels Warm(const Texels& drawn, float kelvin) {
    // Red and alpha stay. Green and blue are looked up one by one, and the masks take each from
    // its own byte of the entry.
    return Changed(drawn, [&](uint32_t texel) {
        return (texel & 0xFF0000FF) | (host::WarmEntry(texel >> 8 & 0xFF, kelvin) & 0xFF00) |
               (host::WarmEntry(texel >> 16 & 0xFF, kelvin) & 0xFF0000);
    });
}

TEST_P(DisplayPlugIn, FitsColorsToTheLight) {
    const host::PlugInControl& control = host::InstallPlugIn();
    Set("AmbientKelvin", 4000);
    {
        Frames frames(info);
        for (int frame = 0; frame < 3; ++frame) EXPECT_EQ(frames.Shown(drawn), Warm(drawn, 4000)) << frame;
        // The temperature is held at the lower end of the table, so 1000 gives the same picture as
        // 2856.
        Set("AmbientKelvin", 1000);  // less than there is
        ExpectSoon(frames, drawn, Warm(drawn, 2856));
        Set("EnabledDPP", 0);
        ExpectSoon(frames, drawn, drawn);
        // New settings and even switching off don't initialize the plug-in again. The count falls
        // back to 0 with the device.
        EXPECT_EQ(control.initializations, 1);
    }
    EXPECT_EQ(control.initializations, 0);
}

// They go to the GPU's memory when they change, in a batch like any other if it still reads the old ones.
TEST_P(DisplayPlugIn, HasItsNewColorsAfterARefusedBatch) {
    const host::PlugInControl& control = host::InstallPlugIn();
    Frames frames(info);
    // The GPU lags behind, so the frame presented next still uses the old colours when the new
    // ones arrive.
    frames.adapter.kernel.SetGpuPace(host::Pace::Late);
    EXPECT_EQ(frames.swapChain.Present(), S_OK);
    Set("AmbientKelvin", 4000);
    ExpectSoon([&] {
        // Armed anew for each attempt, so whichever present brings the new colours has its batch
        // refused.
        frames.adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
        frames.swapChain.Present();
        return control.parameters.back().values[2] == 4000;
    });
    EXPECT_FALSE(frames.device.TakeErrors().empty());
    // Expected at once, without waiting: colours lost with a refused batch have to be sent again
    // by the next frame.
    EXPECT_EQ(frames.Shown(drawn), Warm(drawn, 4000));
}

// The settings may change while several are shown.
TEST_P(DisplayPlugIn, MayHaveFewerTablesForTheNextPlane) {
    host::PlugInControl& control = host::InstallPlugIn();
    info.Set(adapter_info::kLocalMemorySize, 1 << 16);  // batches end early
    Frames frames(info);
    const host::SwapChain other(frames.device, kWidth, kHeight);
    const DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 planes[] = {
        {.Enabled = TRUE, .hResource = frames.swapChain.BackBuffer()},
        {.LayerIndex = 1, .Enabled = TRUE, .hResource = other.BackBuffer()}};
    // Switches between three tables and one at each description, so two planes of one present get
    // different numbers. The light changes each time, 3001, 3002 and so on, which gives the driver
    // a reason to ask again.
    control.whileDescribing = [&, light = 3000]() mutable {
        control.tables = control.tables == 3 ? 1 : 3;
        Set("AmbientLux", ++light);
    };
    ExpectSoon([&] {
        const size_t before = control.parameters.size();
        EXPECT_EQ(frames.device.dxgi.PresentMultiplaneOverlay1(
                      {.Flags = kPresentFlip, .PresentPlaneCount = 2, .pPresentPlanes = planes}),
                  S_OK);
        // Both planes were described in this one present, and the second had one table after the
        // first had three.
        return control.parameters.size() == before + 2 && control.tables == 1;
    });
    EXPECT_THAT(frames.device.TakeErrors(), testing::IsEmpty());
    // The lambda refers to this test, while the control belongs to the plug-in and may be used
    // until the devices are gone.
    control.whileDescribing = [] {};
}

TEST_P(DisplayPlugIn, IsOnlyLoadedAsItsMakerSignedIt) {
    host::PlugInControl& control = host::InstallPlugIn();
    const std::string file = platform::NativePath(kDisplayPlugInFile);
    control.initialization = 1;
    EXPECT_EQ(Frames(info).Shown(drawn), drawn) << "it fails";
    // The assignment also resets the initialization that failed before, so throwing is the only
    // fault left.
    control = {.throws = true};
    EXPECT_EQ(Frames(info).Shown(drawn), drawn) << "it throws";
    EXPECT_EQ(control.initializations, 0);
    control = {};
    std::filesystem::resize_file(platform::NativePath(kDisplayPlugInSignature), 1000);  // more than is read of it
    {
        Frames frames(info);
        control.frame = 1;
        EXPECT_EQ(frames.Shown(drawn), Warm(drawn, 6500)) << "as it was before the first frame";
        // Forgets the parameters seen so far, for the last check below. The plug-in is still
        // initialized here, so its count has to stay 1 for the shutdown that follows.
        control = {.initializations = 1};
    }
    // The longer file no longer matches its signature. The stream is a temporary and has written
    // and closed before the next line.
    std::ofstream(file, std::ios::binary | std::ios::app) << "more";
    EXPECT_EQ(Frames(info).Shown(drawn), drawn);
    // The plug-in wasn't merely ignored: none of its functions got parameters.
    EXPECT_TRUE(control.parameters.empty());
}

// --- the driver's own tables ---------------------------------------------------------------------------------------

class ColorTables : public Display {
protected:
    static void Write(const std::u16string& file, const std::vector<uint32_t>& table) {
        std::ofstream(platform::NativePath(file), std::ios::binary)
            .write(reinterpret_cast<const char*>(table.data()), table.size() * 4);
    }

    // A table that exchanges red and blue, as the control panel names it for the displays. Each has a file of its own.
    void Install(std::vector<uint32_t> targets, uint32_t steps = 17, const std::string& file = R"(C:\table)") {
        std::vector<uint32_t> table = postfx::IdentityTable(steps);
        // Exchanges the outer two of the three lower bytes, 0x102030 becoming 0x302010. The
        // highest byte has to be 0, or it would end up in green.
        for (uint32_t& entry : table) entry = (entry & 0xFF00) | entry >> 16 | (entry & 0xFF) << 16;
        // Four bytes for the number of displays, then 64 for each: four for its target and 60 for
        // the name of its file. The list starts as zeros, which also end a shorter name. Number
        // and targets are written as single bytes and have to be below 256.
        std::vector<std::byte> list(4 + 64 * targets.size());
        list[0] = static_cast<std::byte>(targets.size());
        for (size_t i = 0; i < targets.size(); ++i) {
            const std::string own = i == 0 ? file : file + std::to_string(i);
            // As unsigned bytes, since a char may be signed: 0xFC has to widen to 0x00FC and not
            // to 0xFFFC in the name of the file.
            const std::span<const uint8_t> name(reinterpret_cast<const uint8_t*>(own.data()), own.size());
            Write({name.begin(), name.end()}, table);
            list[4 + 64 * i] = static_cast<std::byte>(targets[i]);
            std::ranges::copy(std::as_bytes(name), &list[8 + 64 * i]);
        }
        // The files are written before this value names them, and the tables are switched on last,
        // so a reader finds them complete.
        platform::SetRegistryValue(platform::Hive::LocalMachine, postfx::kDisplayKey,
                                   {"LutData", platform::ValueType::Binary, list});
        Set("SupportedCustomLUT", 1);
    }

    static uint32_t Farthest(const Texels& one, const Texels& other) {
        // Compares byte by byte, alpha included. The pictures must have the same size.
        uint32_t farthest = 0;
        for (size_t i = 0; i < one.size(); ++i)
            for (uint32_t shift = 0; shift < 32; shift += 8)
                farthest = std::max<uint32_t>(farthest, std::abs(static_cast<int>(one[i] >> shift & 0xFF) -
                                                                 static_cast<int>(other[i] >> shift & 0xFF)));
        return farthest;
    }

    const Texels exchanged = Changed(
        drawn, [](uint32_t texel) { return (texel & 0xFF00FF00) | (texel >> 16 & 0xFF) | (texel & 0xFF) << 16; });
};
ON_BOTH_FAMILIES(ColorTables);

TEST_P(ColorTables, AreLookedUpForTheirDisplays) {
    // Exchanging two channels is linear, so even two steps along each axis give the right colours
    // in between. What remains is rounding, hence the 2 that is allowed.
    for (const uint32_t steps : {2, 3, 4, 5, 17, 33, 65}) {
        Install({1}, steps);
        Set("CustomLUTDepth", steps);
        EXPECT_LE(Farthest(Frames(info).Shown(drawn), exchanged), 2) << steps;
    }
    Install({2});
    EXPECT_EQ(Frames(info).Shown(drawn), drawn) << "another display's";
    // No table has one step, yet the one of 17 that follows is used.
    Set("CustomLUTDepth", 1);
    Install({1});
    EXPECT_LE(Farthest(Frames(info).Shown(drawn), exchanged), 2);
    Install({1}, 17, "C:\\gr\xFCn");
    EXPECT_LE(Farthest(Frames(info).Shown(drawn), exchanged), 2) << "a name with an umlaut";
    Install({1});
    std::ofstream(platform::NativePath(u"C:\\table"), std::ios::app) << "more";
    EXPECT_LE(Farthest(Frames(info).Shown(drawn), drawn), 2) << "a table of another size is none";
}

// However often the display gets another profile, old windows and new ones show it.
TEST_P(ColorTables, FollowTheirFiles) {
    Install({1});
    Frames frames(info);
    EXPECT_LE(Farthest(frames.Shown(drawn), exchanged), 2);
    for (int profile = 0; profile < 5; ++profile) {
        const std::string file = R"(C:\profile)" + std::to_string(profile);
        Install({1}, 17, file);
        // Even profiles get a table that changes nothing, so each switch can be seen in the
        // picture. It is written before the new version is announced.
        if (profile % 2 == 0) Write({file.begin(), file.end()}, postfx::IdentityTable(17));
        Set("CustomLUTVersion", profile);
        const Texels& expected = profile % 2 == 0 ? drawn : exchanged;
        ExpectSoon([&] { return Farthest(frames.Shown(drawn), expected) <= 2; });
        // Made after the old window has changed, so it has to show the new profile at once.
        host::SwapChain others(frames.device, kWidth, kHeight);
        EXPECT_LE(Farthest(frames.Shown(others, drawn), expected), 2) << "profile " << profile;
    }
}

// A window whose display has another table than those before it shows its picture as it is, if there is no room for that.
TEST_P(ColorTables, MayBeMissing) {
    // As above, with allocations of the driver itself: the loop ends when one fails too late to
    // strike.
    for (uint32_t nth = 1, unused = 0; unused == 0 && !HasFailure(); ++nth) {
        Install({1});
        Frames frames(info);
        frames.Shown(drawn);
        // The table for display 1 is now the second in the list and has another file, so the next
        // window can't use the one already loaded.
        Install({2, 1});
        host::SwapChain others(frames.device, kWidth, kHeight);
        // Armed after the window is made, so it meets the loading of the table.
        const DriverAllocationFails failure(nth);
        const Texels shown = frames.Shown(others, drawn);
        unused = !failure.HasStruck();
        // Either picture will do, but not a mixture: the smaller of the two distances has to be
        // small over the whole picture.
        EXPECT_LE(std::min(Farthest(shown, drawn), Farthest(shown, exchanged)), 2) << "allocation " << nth;
        frames.device.TakeErrors();
    }
}

// What is brighter than white would be cut off.
TEST_P(ColorTables, LeaveSurfacesOfFloatsAlone) {
    // Halves, from the top: alpha 1.0, then 2.0 for each colour. An exact comparison shows whether
    // anything was cut off or looked up.
    constexpr uint64_t kTwiceWhite = 0x3C00'4000'4000'4000;
    const std::vector<uint64_t> bright(kWidth * kHeight, kTwiceWhite);
    for (const uint32_t kind : {1, 2, 3}) {
        Install({1});
        Set("SupportedCustomLUT", kind);
        Frames frames(info);
        host::SwapChain buffers(frames.device, kWidth, kHeight, DXGI_FORMAT_R16G16B16A16_FLOAT);
        frames.device.Update(buffers.BackBuffer(), bright.data(), kWidth * 8);
        EXPECT_EQ(buffers.Present(), S_OK);
        frames.device.kernel.RunGpu();
        EXPECT_EQ(frames.device.Contents<uint64_t>(frames.device.kernel.TakePresents().back()), bright) << kind;
    }
}

TEST_P(ColorTables, ComeWithAFilter) {
    Set("SupportedCustomLUT", 2);
    Set("SharpnessLevel", 0);
    Frames frames(info);
    EXPECT_EQ(frames.Shown(drawn), drawn);
    // Left half 0x80, right half 0x40, with a sharp edge between columns 19 and 20.
    Texels step(kWidth * kHeight, 0xFF404040);
    for (UINT y = 0; y < kHeight; ++y) std::fill_n(&step[y * kWidth], kWidth / 2, 0xFF808080);
    Set("SharpnessLevel", 25);
    Texels sharp = step;
    for (UINT y = 0; y < kHeight; ++y) {
        // Just the two columns at the edge move, away from each other by 16, a quarter of the step
        // of 64. Flat parts stay exactly as they were.
        sharp[y * kWidth + kWidth / 2 - 1] = 0xFF909090;
        sharp[y * kWidth + kWidth / 2] = 0xFF303030;
    }
    ExpectSoon(frames, step, sharp);
}

// --- settings ------------------------------------------------------------------------------------------------------

TEST_P(Display, HasItsSettingsHoweverEarlyTheyChange) {
    Set("Brightness", 1);
    const auto key = platform::RegistryKey::Open(platform::Hive::LocalMachine, postfx::kDisplayKey);
    const postfx::WatchedSettings<uint32_t> settings(*key, [this](const auto& read, uint32_t before) {
        const uint32_t brightness = postfx::ReadNumber(read, "Brightness").value_or(0);
        // The first reading still returns the 1 it has found. The change made behind its back must
        // lead to a second reading, where before is 1 and nothing is set again.
        if (before == 0) Set("Brightness", 2);  // just after they were read for the first time
        return brightness;
    });
    ExpectSoon([&] { return settings.Get() == 2; });
}

TEST_P(Display, NeverWaitsForItsSettings) {
    Set("Brightness", 1);
    const auto key = platform::RegistryKey::Open(platform::Hive::LocalMachine, postfx::kDisplayKey);
    // Declared ahead of the settings, whose other thread uses them, so they outlive it. They are
    // atomic for the same reason.
    std::atomic<bool> isReading = false, isAsked = false;
    // The first reading returns 1 at once. The second announces itself and then stays until
    // isAsked is set, which happens after Get has returned.
    const postfx::WatchedSettings<uint32_t> settings(*key, [&](const auto&, uint32_t before) {
        isReading = before != 0;
        if (isReading) ExpectSoon([&] { return isAsked.load(); });
        return before + 1;
    });
    Set("Brightness", 2);
    ExpectSoon([&] { return isReading.load(); });
    // Has to give the old value while the second reading is held up. If Get waited for it, the
    // reading would run out of time and the answer would be 2.
    EXPECT_EQ(settings.Get(), 1);
    isAsked = true;
    ExpectSoon([&] { return settings.Get() == 2; });
}

// --- files ---------------------------------------------------------------------------------------------------------

TEST(PlugInSignatures, CoverTheFile) {
    using Regions = std::vector<postfx::PlugInSignature::Region>;
    // Plain bytes without the headers of a library, so regions have to cover them from end to end.
    const std::vector<std::byte> plain(1000);
    std::vector<std::byte> library(1000);
    const auto put = [&](size_t at, uint32_t value) { std::memcpy(&library[at], &value, sizeof value); };
    // The least of a PE file that matters here: its two marks, the place of the second header at
    // 60, and in that header where the certificates lie, 100 bytes from 900 on.
    put(0, 0x5A4D);
    put(60, 128);
    put(128, 0x4550);
    put(128 + 152, 900);
    put(128 + 156, 100);  // of certificates
    // Regions are an offset and a length. In the plain file a gap, an overlap or an end past the
    // file is refused, also where 1000 + 0xFFFFFFFF would wrap to 999 in 32 bits. In the library
    // three places may be left out: the checksum at 216, the entry for the certificates at 280 and
    // the certificates themselves. One byte less than that is too little.
    const struct {
        const std::vector<std::byte>& file;
        Regions regions;
        bool areEnough;
    } kCases[] = {
        {plain, {{0, 1000}}, true},
        {plain, {{0, 400}, {400, 600}}, true},
        {plain, {}, false},
        {plain, {{0, 999}}, false},
        {plain, {{0, 400}, {401, 599}}, false},
        {plain, {{0, 500}, {400, 600}}, false},
        {plain, {{0, 1001}}, false},
        {plain, {{0, 1000}, {1000, 0xFFFFFFFF}}, false},
        {library, {{0, 216}, {220, 60}, {288, 612}}, true},
        {library, {{0, 216}, {220, 60}, {288, 611}}, false},
        {library, {{0, 215}, {220, 60}, {288, 612}}, false},
        {library, {{0, 1000}}, true},
    };
    for (const auto& [file, regions, areEnough] : kCases)
        EXPECT_EQ(postfx::CoverFile(regions, file), areEnough) << regions.size() << " regions";
}

}  // namespace
