#include "platform/played/trust.h"

#include "platform/module.h"
#include "platform/played/file.h"
#include "platform/process.h"
#include "tests/platform/processes.h"

#include <gtest/gtest.h>

namespace {

using namespace platform;

// Puts a library of the build where the path leads, whatever is there.
void Place(const char* library, const std::u16string& path) {
    const std::filesystem::path name = NativePath(path);
    std::filesystem::create_directories(name.parent_path());
    std::filesystem::remove(name);
    std::filesystem::copy_file(ExecutablePath().replace_filename(library), name);
}

TEST(Trust, HoldsForCopiesAndEndsWithAChangedByte) {
    const TestDrive drive;
    const auto open = [](const std::u16string& path) {
        File file;
        EXPECT_EQ(file.Open(path, Access::ReadWrite, Share::ReadWrite), 0u);
        return file;
    };
    Place("xda32.dll", u"C:\\first.dll");
    EXPECT_FALSE(PublisherOf(open(u"C:\\first.dll")));
    Sign(open(u"C:\\first.dll"), "US, Maker");

    Place("xda32.dll", u"C:\\Folder\\copy.dll");
    const File copy = open(u"C:\\Folder\\copy.dll");
    EXPECT_EQ(PublisherOf(copy), "US, Maker");
    size_t written;
    ASSERT_EQ(copy.Write(70'000, std::array{std::byte{0xA5}}, written), 0u);
    EXPECT_FALSE(PublisherOf(copy));
    EXPECT_FALSE(PublisherOf(File()));
}

TEST(Modules, AreLoadedFromTheFileThatIsOpen) {
    const TestDrive drive;
    const std::u16string path = u"C:\\library.dll";
    const auto load = [&](const char* opened, const char* placedLater) {
        Place(opened, path);
        File file;
        EXPECT_EQ(file.Open(path, Access::Read, Share::Read), 0u);
        Place(placedLater, path);
        return Module::Load(file);
    };
    // The first stays loaded while the second is opened, with the same number.
    const Module disassembler = load("xda32.dll", "qmdml32.dll");
    const Module metrics = load("qmdml32.dll", "xda32.dll");
    EXPECT_TRUE(metrics.Find("ContextCreate_1_0"));
    EXPECT_TRUE(disassembler);
    EXPECT_FALSE(disassembler.Find("ContextCreate_1_0"));
    EXPECT_FALSE(Module::Load(File()));
}

}  // namespace
