// Tracing tools know the driver's events by the manifest that its file carries.
#include "driver/adapter/tracing.h"
#include "host/runtime/driver_module.h"
#include "tests/driver/event_providers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

namespace {

// Finds the driver's file beside the running test program and cuts the manifest out of its bytes,
// from the opening tag up to, but without, the closing one. The result is empty when there is no
// manifest.
std::string ManifestInTheDriver() {
    std::ifstream file(std::filesystem::read_symlink("/proc/self/exe").parent_path() / host::kDriverFile,
                       std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    const size_t begin = bytes.find("<instrumentationManifest");
    return begin == bytes.npos ? "" : bytes.substr(begin, bytes.find("</instrumentationManifest>") - begin);
}

// Gives what lies between the first before and the next behind. It is empty without before;
// without behind it reaches to the end of the text, because substr cuts the huge length that npos
// gives.
std::string Between(const std::string& text, const std::string& before, const std::string& behind) {
    const size_t at = text.find(before);
    if (at == text.npos) return {};
    const size_t begin = at + before.size();
    return text.substr(begin, text.find(behind, begin) - begin);
}

TEST(Manifest, DescribesWhatTheDriverWrites) {
    constexpr uint64_t kChannelKeyword = uint64_t{1} << 63;
    const std::map<std::string, uint8_t> levels = {{"win:Critical", 1}, {"win:Error", 2}};
    const std::map<std::string, size_t> sizes = {
        {"win:UInt8", 1}, {"win:UInt16", 2}, {"win:UInt32", 4}, {"win:HexInt32", 4}, {"win:UInt64", 8}};

    // Throws away what earlier tests have recorded, so that the loop below sees these three events
    // and no others.
    platform::TakeRecordedEvents();
    platform::EnableProvider(kDriverEvents, 0, ~uint64_t{0});
    const DriverProviderUse use;
    Trace(kDeviceErrorEvent, 0, 0);
    Trace(kResidencyFailureEvent, 0, 0, 0, 0, 0);
    Trace(kGeneralErrorEvent, 0, 0);
    platform::DisableProvider(kDriverEvents);

    const std::string manifest = ManifestInTheDriver();
    // Looks up a number in the manifest, which works only when the attribute directly follows the
    // name. A missing one counts as 0, and base 0 lets stoull read 0x masks as well as decimal
    // values.
    const auto number = [&](const std::string& element, const std::string& name, const std::string& attribute) {
        const std::string digits =
            Between(manifest, "<" + element + " name=\"" + name + "\" " + attribute + "=\"", "\"");
        return digits.empty() ? 0 : std::stoull(digits, nullptr, 0);
    };
    for (const auto& [provider, event, fields] : platform::TakeRecordedEvents()) {
        SCOPED_TRACE(event.id);
        const std::string described = Between(manifest, "<event value=\"" + std::to_string(event.id) + "\"", "/>");
        const auto named = [&](const std::string& attribute) { return Between(described, attribute + "=\"", "\""); };
        ASSERT_TRUE(levels.contains(named("level")));
        EXPECT_EQ(levels.at(named("level")), event.level);
        EXPECT_EQ(number("opcode", named("opcode"), "value"), event.opcode);
        EXPECT_EQ(number("task", named("task"), "value"), event.task);
        EXPECT_EQ(number("keyword", named("keywords"), "mask") | kChannelKeyword, event.keyword);

        std::string types = Between(manifest, "<template tid=\"" + named("template") + "\">", "</template>");
        for (const auto& field : fields) {
            const std::string type = Between(types, "inType=\"", "\"");
            ASSERT_TRUE(sizes.contains(type));
            EXPECT_EQ(sizes.at(type), field.size());
            // Drops the element just compared, so the next search finds the type of the following
            // field. What is left at the end would be a field that the event lacks.
            types.erase(0, types.find("/>") + 2);
        }
        EXPECT_EQ(types.find("<data"), types.npos) << "the event has fewer fields";
    }
}

}  // namespace
