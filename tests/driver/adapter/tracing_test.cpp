#include "driver/adapter/tracing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr platform::Guid kDriver = {0xAD367E62, 0x97EF, 0x4B20, {0x82, 0x35, 0xE8, 0xAB, 0x49, 0xDB, 0x0C, 0x23}};
constexpr platform::Guid kTracker = {0xA688EE40, 0xD8D9, 0x4736, {0xB6, 0xF9, 0x6B, 0x74, 0x93, 0x5B, 0xA3, 0xB1}};
constexpr uint64_t kDiagnostic = 0x100000;

std::vector<int> IdsWritten() {
    std::vector<int> ids;
    for (const platform::RecordedEvent& event : platform::TakeRecordedEvents()) ids.push_back(event.event.id);
    return ids;
}

TEST(DriverEvents, ReachSessionsThatWantThem) {
    const auto first = std::make_unique<DriverProviderUse>();
    auto second = std::make_unique<DriverProviderUse>();
    const auto writeBoth = [] {
        Trace(kDeviceErrorEvent, -1, 39);
        Trace(kGeneralErrorEvent, 7, 8);
        return IdsWritten();
    };
    EXPECT_THAT(writeBoth(), testing::IsEmpty());
    platform::EnableProvider(kDriver, 1, kDiagnostic);
    EXPECT_THAT(writeBoth(), testing::ElementsAre(68));
    platform::EnableProvider(kDriver, 0, kDiagnostic);
    second.reset();
    EXPECT_THAT(writeBoth(), testing::ElementsAre(68, 72)) << "the driver is still in use";
    platform::EnableProvider(kDriver, 4, kDiagnostic << 1);
    EXPECT_THAT(writeBoth(), testing::IsEmpty());
    platform::DisableProvider(kDriver);
}

TEST(TrackedObjects, AreThereForSessionsThatComeLate) {
    ObjectTracker tracker;
    tracker.Track(1, {.handle = 1, .kind = 5});
    tracker.Track(2, {.handle = 2});
    tracker.Track(1, {.handle = 1, .kind = 6});  // known: the entry is used again
    EXPECT_THAT(IdsWritten(), testing::IsEmpty());

    platform::EnableProvider(kTracker, 0, 0);
    tracker.Untrack(2);
    tracker.Untrack(2);
    platform::CaptureProviderState(kTracker);
    const auto events = platform::TakeRecordedEvents();
    ASSERT_EQ(events.size(), 2);
    EXPECT_EQ(events[0].event.id, 3);
    EXPECT_EQ(events[1].event.id, 2);
    EXPECT_EQ(events[1].fields.back(), (std::vector{std::byte{6}, std::byte{}, std::byte{}, std::byte{}}));
    platform::DisableProvider(kTracker);
}

}  // namespace
