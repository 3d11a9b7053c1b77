#include "platform/played/trust.h"

#include "platform/loaded_modules.h"
#include "platform/module.h"
#include "platform/played/file.h"
#include "platform/process.h"
#include "tests/platform/processes.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

namespace {

using namespace platform;

// Puts a library of the build where the path leads, and reads it there.
std::vector<std::byte> Install(const char* library, const std::u16string& path) {
    constexpr size_t kMostBytes = 16 << 20;
    std::filesystem::copy_file(ExecutablePath().replace_filename(library), NativePath(path),
                               std::filesystem::copy_options::overwrite_existing);
    File file;
    EXPECT_EQ(file.Open(path, Access::Read, Share::Read), 0u);
    return file.ReadAll(kMostBytes).value();
}

TEST(Trust, HoldsForCopiesAndEndsWithAChangedByte) {
    const TestDrive drive;
    CreateFolder(u"C:\\");
    const std::vector<std::byte> library = Install("xda32.dll", u"C:\\first.dll");
    EXPECT_FALSE(PublisherOf(library));
    Sign(library, "US, Maker");

    std::vector<std::byte> copy = Install("xda32.dll", u"C:\\copy.dll");
    EXPECT_EQ(PublisherOf(copy), "US, Maker");
    copy[70'000] ^= std::byte{1};
    EXPECT_FALSE(PublisherOf(copy));
    EXPECT_FALSE(PublisherOf({}));
}

TEST(Modules, StayAsTheyWereWhenTheirFilesWereRead) {
    const TestDrive drive;
    CreateFolder(u"C:\\");
    const std::u16string path = u"C:\\library.dll";
    const auto load = [&](const char* library) { return Module::Load(path, Install(library, path)); };
    const Module metrics = load("qmdml32.dll");
    const auto* const entry = metrics.Find<const std::byte*>("ContextCreate_1_0");
    ASSERT_TRUE(entry);
    std::array<std::byte, 16> code, codeNow;
    std::memcpy(code.data(), entry, code.size());
    const std::string nothing(std::filesystem::file_size(NativePath(path)), '\0');
    std::fstream(NativePath(path), std::ios::in | std::ios::out | std::ios::binary) << nothing;
    std::memcpy(codeNow.data(), entry, code.size());
    EXPECT_EQ(codeNow, code);

    const Module disassembler = load("xda32.dll");
    EXPECT_TRUE(disassembler);
    EXPECT_FALSE(disassembler.Find("ContextCreate_1_0"));
    EXPECT_EQ(load("qmdml32.dll").Find("ContextCreate_1_0"), entry) << "it is loaded already";
    EXPECT_EQ(ModulePathOf(entry), NativePath(path));
    EXPECT_NE(metrics.Build(), disassembler.Build());
    EXPECT_TRUE(metrics.Build() && disassembler.Build());
    EXPECT_FALSE(Module::Load(path, {}));
}

}  // namespace
